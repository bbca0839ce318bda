// Tests a title that has a netplay profile of its own.
#include "launcher/mod_provider.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/netplay_plan.h"
#include "runtime/mods/netplay_profile.h"
#include "runtime/netplay/lobby.h"
#include "runtime/netplay/netplay.h"
#include "tests/guest_rig.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

namespace {
using namespace mips;

std::string s_seen;

struct NetplayProfile : testing::Test, ModsFolder {
    PsxLobbyModPackage offer = {};
    PsxLobbyMatchCaps host = {};

    NetplayProfile() {
        static constexpr PSXModNetplayProfile PROFILE = {
            "duel", "duel.rules", "duel.wide", "duel", "rules", "speed", "9", 1, 0, 0, 1};
        static const bool once = psx_mod_register_netplay_profile(&PROFILE);
        EXPECT_TRUE(once);
        EXPECT_FALSE(psx_mod_register_netplay_profile(&PROFILE)) << "there is one";
        mod_clear_plugins_for_tests();
        for (const char* id : {"duel.rules", "duel.wide"}) mod_register_vblank_plugin(id, [] {});
        add("duel", manifest_head("duel") + feature("rules") + integer_option("rules", "speed", 0, 9, 4));
        EXPECT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
        snprintf(offer.id, sizeof offer.id, "duel");
        snprintf(offer.version, sizeof offer.version, "1.0.0");
        host.valid = host.package_count = 1;
        host.packages = &offer;
    }
    ~NetplayProfile() override { g_netplay_layer = {}; }

    bool join(const char* features, const std::string& fingerprint) {
        snprintf(offer.features, sizeof offer.features, "%s", features);
        snprintf(host.plan_fingerprint, sizeof host.plan_fingerprint, "%s", fingerprint.c_str());
        g_netplay_layer.match_caps = &host;
        return mod_runtime_commit_for_netplay("", &error);
    }
    std::vector<std::string> plugins() const {
        std::vector<std::string> ids;
        for (const auto& plugin : mods().plan.plugins) ids.push_back(plugin.id);
        return ids;
    }
};

TEST_F(NetplayProfile, TakesItsOptionsFromTheHost) {
    std::string usual, fast;
    ASSERT_TRUE(mod_runtime_netplay_settings_fingerprint(usual, &error)) << error;
    ASSERT_TRUE(mods().change_catalog().set_feature_option("duel", "rules", "speed", "9", &error)) << error;
    ASSERT_TRUE(mod_runtime_netplay_settings_fingerprint(fast, &error)) << error;
    EXPECT_NE(usual, fast);

    ASSERT_TRUE(join("rules", usual)) << error << ": this player's own choice doesn't count";
    EXPECT_EQ(plugins(), std::vector<std::string>{"duel.rules"});
    EXPECT_TRUE(psx_mod_netplay_is_active());
    EXPECT_FALSE(psx_mod_netplay_savestates_supported());
    EXPECT_TRUE(psx_mod_netplay_requires_texture_banks());
    const std::string plan = mod_runtime_fingerprint();
    ASSERT_TRUE(join("rules=speed~9", fast)) << error;
    EXPECT_EQ(plugins(), (std::vector<std::string>{"duel.rules", "duel.wide"}));
    EXPECT_NE(mod_runtime_fingerprint(), plan);

    const struct {
        const char* features;
        std::string fingerprint;
        const char* error;
    } refused[] = {
        {"rules", fast, "Title netplay settings fingerprint does not match the host offer"},
        {"rules,more", usual, "Title netplay profile accepts only its declared settings feature"},
        {"rules=~1", usual, "duel/rules: malformed option in netplay mod plan"},
    };
    for (const auto& r : refused) {
        EXPECT_FALSE(join(r.features, r.fingerprint));
        EXPECT_EQ(error, r.error);
    }
    EXPECT_FALSE(psx_mod_netplay_is_active());
    EXPECT_FALSE(mod_runtime_launcher_provider()->commit_netplay(nullptr, "")) << "players learn it before the match begins";

    PsxNetplayConfig config;
    setenv("PSX_NET_MODE", "rollback", 1);
    psx_netplay_apply_env(&config);
    unsetenv("PSX_NET_MODE");
    EXPECT_EQ(config.mode, NETPLAY_DELAY);
}

TEST_F(NetplayProfile, HooksTheGuestOnlyInSessions) {
    enum : u32 { MAIN = 0x80010000, FUNCTION = 0x80011100 };
    CPUState* cpu = power_on();
    place(FUNCTION, {addiu(V0, ZERO, 1), jr(RA), NOP});
    place(MAIN, {3u << 26 | (FUNCTION >> 2 & 0x3FFFFFF), NOP, jr(ZERO), NOP});
    EXPECT_FALSE(psx_game_register_netplay_function_entry(FUNCTION, nullptr));
    ASSERT_TRUE(psx_game_register_netplay_function_entry(FUNCTION, [](CPUState*, u32) { s_seen += "seen"; }));
    ASSERT_TRUE(psx_game_register_netplay_function_filter(FUNCTION, [](CPUState* ctx, u32) { return int(ctx->gpr[V0] = 2); }));
    for (const u32 session : {0u, 1u}) {
        g_netplay_active = int(session);
        run_from(cpu, MAIN);
        EXPECT_EQ(cpu->gpr[V0], session + 1);
    }
    g_netplay_active = 0;
    EXPECT_EQ(s_seen, "seen");
}

} // namespace
