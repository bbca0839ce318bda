// Tests plugins in a running machine: when the guest calls them, and what they may do to it.
#include "config/game_config.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gte/view.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/immediates.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/netplay_plan.h"
#include "runtime/mods/options.h"
#include "runtime/mods/texture_banks.h"
#include "runtime/state/state_file.h"
#include "runtime/widescreen/tags.h"
#include "runtime/widescreen/widescreen.h"
#include "tests/guest_rig.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

namespace {
using namespace mips;

enum : u32 { MAIN = 0x80010000, FUNCTION = 0x80011100, DATA = 0x80020000, STACK = 0x801FFF00, PLUGIN_CODE = 0x8F000100 };
constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }

std::vector<std::string> s_log;
void log(const std::string& what) { s_log.push_back(what); }

struct ModPluginsTest : testing::Test, ModsFolder {
    CPUState* cpu = power_on();

    ModPluginsTest() {
        mod_clear_plugins_for_tests();
        s_log.clear();
        cpu->gpr[SP] = STACK;
        place(FUNCTION, {addiu(V0, A0, 1), jr(RA), NOP});
        place(MAIN, {jal(FUNCTION), NOP, jr(ZERO), NOP});
    }
    ~ModPluginsTest() override { // removes the test's mods from the machine
        mod_runtime_initialize(folder.path / "none", "", 0, {}, nullptr);
        mod_runtime_activate_plugins();
    }
    // Adds and activates a package that uses these plugins in this order.
    void activate(std::initializer_list<const char*> plugins, const std::string& rules = "") {
        std::string text = manifest_head("p") + feature("f", true) + integer_option("f", "n", 0, 9, 4) + rules;
        for (const char* id : plugins) text += "[[plugin]]\nfeature = \"f\"\nid = \"" + std::string(id) + "\"\n";
        add("p", text);
        ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
        ASSERT_TRUE(mod_runtime_commit("", &error, true)) << error;
        mod_runtime_activate_plugins();
        ASSERT_EQ(mod_runtime_activation_error(), nullptr);
    }
    u32 run() {
        run_from(cpu, MAIN);
        return cpu->gpr[V0];
    }
};

TEST_F(ModPluginsTest, ObserveAndSkipFunctions) {
    cpu->gpr[A0] = 5;
    mod_register_activation_plugin("a", [] {
        char value[8];
        psx_mod_current_option_value("n", value, sizeof value);
        log(std::string("a is on with ") + value);
    });
    mod_register_function_entry_plugin("a", FUNCTION, [](CPUState*, u32) { log("a sees it"); });
    mod_register_function_filter_plugin("b", FUNCTION & 0x1FFFFFFF, [](CPUState* ctx, u32) {
        log("b does it");
        ctx->gpr[V0] = 77;
        return int(ctx->gpr[A0] == 5);
    });
    mod_register_function_entry_plugin("c", FUNCTION, [](CPUState* ctx, u32) {
        log("c leaves it out");
        ctx->gpr[V0] = 99;
        EXPECT_TRUE(psx_mod_finish_function(ctx));
    });
    EXPECT_EQ(run(), 6u) << "nobody was chosen";
    activate({"a", "b", "c"});
    EXPECT_EQ(run(), 77u);
    EXPECT_EQ(s_log, (std::vector<std::string>{"a is on with 4", "a sees it", "b does it"}));
    cpu->gpr[A0] = 6;
    EXPECT_EQ(run(), 99u);
}

// In a netplay session, plugins that the other players don't have may only read.
TEST_F(ModPluginsTest, MayOnlyReadInNetplay) {
    const ModImmediateSite site = {FUNCTION, addiu(V0, A0, 1), 3, {10}};
    psx_mod_immediate_set_sites(&site, 1);
    mod_register_activation_plugin("a", [] {
        EXPECT_FALSE(psx_mod_set_immediate_selector(3, 1));
        EXPECT_FALSE(psx_mod_set_disc_speed(4, 0));
        EXPECT_FALSE(psx_mod_set_fixed_display_aspect(16, 9));
        EXPECT_FALSE(psx_mod_set_adaptive_display_aspect(0, 0));
        psx_ws_set_native_wide(1);
        psx_mod_set_draw_distance_clamp(1);
        gpu_ws_set_local_view_only(1);
        psx_mod_set_widescreen_view_anchor(1, 0);
        EXPECT_FALSE(psx_mod_set_widescreen_hud_size(1));
        const u32 site = FUNCTION;
        EXPECT_FALSE(gpu_ws_set_slti_lower_cull_sites(&site, 1));
        EXPECT_FALSE(gpu_ws_set_masked_reject_sites(&site, &site, &site, 1));
        psx_mod_set_main_ram_8mb(1);
    });
    mod_register_activation_plugin("c", [] { psx_mod_write_word(DATA, 1); });
    mod_register_function_entry_plugin("a", FUNCTION, [](CPUState* ctx, u32) {
        log("a sees " + std::to_string(psx_mod_read_word(DATA)) + " and " + std::to_string(ctx->read_half(DATA)));
        ctx->gpr[A0] = 50;
        ctx->write_word(DATA, 1);
        psx_mod_write_word(DATA, 1);
        EXPECT_FALSE(psx_mod_finish_function(ctx));
        EXPECT_EQ(psx_mod_alloc_guest_memory(16, 4), 0u);
        EXPECT_EQ(psx_mod_alloc_texture_packet_memory(80, 4), 0u);
        const u8 byte = 1;
        EXPECT_FALSE(psx_mod_host_write_ram(DATA, &byte, 1));
        EXPECT_FALSE(psx_mod_spu_upload(0x1008, DATA, 8, 1));
        EXPECT_FALSE(psx_mod_psyq_load_image(3, 4, 3, 1, DATA));
        gte_ws_set_suppress(1);
        psx_mod_anchor_hud_primitive(DATA + 4, 1);
    });
    mod_register_function_entry_plugin("b", FUNCTION, [](CPUState*, u32) { log("b"); });
    const auto plugin = [](const char* id) { return "[[plugin]]\nfeature = \"f\"\nid = \"" + std::string(id) + "\"\n"; };
    add("looks", manifest_head("looks") + feature("f", true) + plugin("a") + "netplay = \"host_output\"\n" + plugin("c") +
                     "netplay = \"input\"\n");
    add("changes", manifest_head("changes") + feature("f", true) + plugin("b"));
    ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
    ASSERT_TRUE(mod_runtime_commit_netplay_view("", &error)) << error;
    psx_write_word(DATA, 7);
    psx_write_word(DATA + 8, 0x60000000); // a rectangle
    mod_runtime_activate_plugins();
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    EXPECT_EQ(psx_ws_x_margin(), 43);
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    cpu->gpr[A0] = 5;
    EXPECT_EQ(run(), 6u);
    EXPECT_FALSE(g_ws_tags.used);
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
    EXPECT_EQ(s_log, std::vector<std::string>{"a sees 7 and 7"});
    EXPECT_EQ(psx_read_word(DATA), 7u);
    EXPECT_FALSE(psx_ws_get_native_wide() || psx_mod_draw_distance_clamp_enabled());
    EXPECT_FALSE(gpu_ws_local_view_only() || g_gte_view.suppress);
    EXPECT_EQ(g_psx_ram_size, 0x200000u);
    psx_mod_immediate_set_sites(nullptr, 0);

    // Changes that the player makes during the session are saved in their own selection.
    EXPECT_FALSE(mods().catalog().feature_enabled("changes", "f"));
    EXPECT_TRUE(psx_mod_feature_enable("looks", "f", 0));
    EXPECT_TRUE(psx_mod_save_selection());
    manager.scan(&error);
    ASSERT_TRUE(manager.load_state(&error)) << error;
    EXPECT_TRUE(manager.feature_enabled("changes", "f"));
    EXPECT_FALSE(manager.feature_enabled("looks", "f"));
    mod_runtime_end_netplay();
    EXPECT_TRUE(mods().catalog().feature_enabled("changes", "f"));
}

TEST_F(ModPluginsTest, HookOnlyTheExpectedInstructions) {
    cpu->gpr[A0] = 5;
    mod_register_instruction_plugin("a", FUNCTION, addiu(V0, A0, 1), [](CPUState* ctx, u32) { ctx->gpr[A0] = 100; });
    mod_register_memory_address_plugin("a", FUNCTION + 8, lw(V0, 0, A0),
                                       [](const CPUState*, u32, u32, u32 address) { return address + 4; });
    activate({"a"});
    EXPECT_EQ(run(), 101u);
    place(FUNCTION, {addiu(V0, A0, 2)});
    cpu->gpr[A0] = 5;
    EXPECT_EQ(run(), 7u);
    place(FUNCTION, {NOP, jr(RA), lw(V0, 0, A0)});
    place(DATA, {1, 2});
    cpu->gpr[A0] = DATA;
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[V0], 2u);
}

TEST_F(ModPluginsTest, ProvideFunctionsForTheGuest) {
    mod_register_guest_function_plugin("a", PLUGIN_CODE, [](CPUState* ctx, u32) { ctx->gpr[V0] = 1234; });
    activate({"a"});
    place(MAIN, {lui(T0, i32(PLUGIN_CODE >> 16)), ori(T0, T0, i32(PLUGIN_CODE & 0xFFFF)), T0 << 21 | RA << 11 | 9, NOP,
                 jr(ZERO), NOP});
    EXPECT_EQ(run(), 1234u);
}

TEST_F(ModPluginsTest, OptionsChangeWhileTheGameRunsIfAPluginHandlesThem) {
    static int s_takes;
    mod_register_activation_plugin("a", [] {});
    activate({"a"});
    EXPECT_FALSE(psx_mod_set_option_live("p", "f", "n", "5")) << "nobody listens";
    psx_mod_register_option_changed_plugin("a", [](const char*, const char*) { return s_takes; });
    char value[8];
    EXPECT_FALSE(psx_mod_set_option_live("p", "f", "n", "5"));
    psx_mod_option_value("p", "f", "n", value, sizeof value);
    EXPECT_STREQ(value, "4");
    s_takes = 1;
    EXPECT_TRUE(psx_mod_set_option_live("p", "f", "n", "5"));
    psx_mod_option_value("p", "f", "n", value, sizeof value);
    EXPECT_STREQ(value, "5");
    EXPECT_FALSE(psx_mod_option_value("p", "f", "n", value, 1)) << "no room for the end";

    EXPECT_FALSE(mod_runtime_choose_option("b", "n", "6"));
    EXPECT_TRUE(mod_runtime_choose_option("a", "n", "6"));
    psx_mod_option_value("p", "f", "n", value, sizeof value);
    EXPECT_STREQ(value, "6");
    EXPECT_TRUE(psx_mod_save_selection());
    EXPECT_NE(read_all(folder.path / "mods/state.toml").find("\"n\" = \"6\""), std::string::npos) << "the next run's as well";
}

TEST_F(ModPluginsTest, RequestTheGamesOtherDiscs) {
    mod_register_activation_plugin(
        "a", [] { EXPECT_TRUE(psx_mod_set_disc_request_provider([](u32* flags) { return int(*flags = 2); })); });
    activate({"a"});
    u32 flags;
    EXPECT_EQ(mod_runtime_disc_request(&flags), 0) << "the game hasn't started";
    game_start_restore(true);
    EXPECT_FALSE(psx_mod_set_disc_request_provider([](u32*) { return 3; })) << "too late";
    EXPECT_EQ(mod_runtime_disc_request(&flags), 2) << "the refused provider hasn't replaced the first one";
    EXPECT_EQ(flags, 2u);
    EXPECT_TRUE(psx_mod_set_disc_request_provider(nullptr));
    EXPECT_EQ(mod_runtime_disc_request(&flags), 0);
    game_start_restore(false);
}

TEST_F(ModPluginsTest, SelectTheTitlesAlternativeNumbers) {
    const ModImmediateSite sites[] = {{FUNCTION, addiu(V0, A0, 1), 3, {10, 20}}, {FUNCTION, NOP, 64, {1}}};
    EXPECT_EQ(psx_mod_immediate_set_sites(sites, 2), 1);
    EXPECT_FALSE(psx_mod_set_immediate_selector(3, 2)) << "too late, or too early";
    mod_register_activation_plugin("a", [] { EXPECT_TRUE(psx_mod_set_immediate_selector(3, 2)); });
    mod_register_instruction_plugin("a", FUNCTION, addiu(V0, A0, 1), [](CPUState*, u32) { log("hook"); });
    activate({"a"});
    cpu->gpr[A0] = 5;
    EXPECT_EQ(run(), 25u);
    EXPECT_EQ(s_log.size(), 1u) << "hooks know the instruction as the game has it";
    EXPECT_EQ(psx_mod_immediate_patch(FUNCTION, addiu(V0, A0, 2)), addiu(V0, A0, 2)) << "another instruction";
    mod_register_activation_plugin("b", [] { EXPECT_TRUE(psx_mod_set_immediate_selector(3, 3)); });
    activate({"b"});
    EXPECT_EQ(run(), 6u) << "there is no third value";
    psx_mod_immediate_set_sites(nullptr, 0);
}

// --- Changes to the program ---

const std::string PATCHES = patch("f", std::to_string(DATA), "03", "replace = \"09\"") +
                            patch("f", std::to_string(DATA + 4), "1111", "replace = \"2222\"");

TEST_F(ModPluginsTest, PatchesApplyEvenIfPartlyPresent) {
    place(DATA, {9, 0x1111});
    activate({}, PATCHES);
    mod_runtime_set_apply_address(MAIN);
    run();
    EXPECT_EQ(psx_read_word(DATA + 4), 0x2222u);
}

TEST_F(ModPluginsTest, LoadedStatesKeepTheGamesOwnChanges) {
    mod_register_savestate_plugin("a", [] { log("loaded"); });
    place(DATA, {3, 0x1111});
    activate({"a"}, PATCHES);
    mod_runtime_set_apply_address(MAIN); // normally, this address is known from the disc
    game_start_restore(true);
    run();
    EXPECT_EQ(psx_read_word(DATA), 9u);
    EXPECT_EQ(psx_read_word(DATA + 4), 0x2222u);

    place(DATA, {5, 0x2222}); // the loaded state has fewer lives
    mod_runtime_on_savestate_loaded();
    EXPECT_EQ(psx_read_word(DATA), 5u);
    EXPECT_EQ(psx_read_word(DATA + 4), 0x2222u);
    place(DATA, {5, 0x1111}); // this state was saved without the mod
    mod_runtime_on_savestate_loaded();
    EXPECT_EQ(psx_read_word(DATA), 5u);
    EXPECT_EQ(psx_read_word(DATA + 4), 0x2222u);
    EXPECT_EQ(s_log, (std::vector<std::string>{"loaded", "loaded"}));
    game_start_restore(false);
}

// Loading a state applies the current mods, no matter which ones were active when it was saved or in the previous run.
TEST_F(ModPluginsTest, LoadedStatesUseTheCurrentMods) {
    const auto adds = [](const std::string& number) {
        return patch("f", std::to_string(FUNCTION), "01008224", "replace = \"" + number + "008224\"");
    };
    const std::string adds_more = patch("f", std::to_string(FUNCTION + 8), "00000000", "replace = \"01004224\"");
    const std::string lives = patch("f", std::to_string(DATA), "0300", "replace = \"0902\"");
    const struct {
        std::string rules;
        u32 result;
    } runs[] = {{"", 6}, {adds("04"), 9}, {adds("05") + lives, 10}, {adds_more + adds("04"), 10}};
    const auto start = [&](const std::string& rules) {
        cpu = power_on();
        place(FUNCTION, {addiu(V0, A0, 1), jr(RA), NOP});
        place(MAIN, {jr(ZERO), NOP});
        place(DATA, {3});
        activate({}, rules);
        mod_runtime_set_apply_address(MAIN);
        game_start_restore(true);
    };
    const auto load = [&](const StateBytes& state, const std::string& rules) {
        start(rules);
        EXPECT_TRUE(boot_state_load_buffer(state.data(), state.size(), 0, 0, cpu));
        mod_runtime_on_savestate_loaded();
    };
    const auto call_function = [&] {
        cpu->gpr[A0] = 5, cpu->gpr[RA] = 0;
        run_from(cpu, FUNCTION);
        return cpu->gpr[V0];
    };
    for (const auto& then : runs) {
        start(then.rules);
        run();
        EXPECT_EQ(call_function(), then.result);
        psx_host_write_half(DATA, 0x205); // lives were lost
        StateBytes state;
        boot_state_save_raw(cpu, 0, 0, state);
        for (const auto& now : runs) {
            load(state, now.rules);
            EXPECT_EQ(call_function(), now.result) << then.rules << now.rules;
            EXPECT_EQ(psx_read_half(DATA), 0x205u);
            StateBytes later;
            boot_state_save_raw(cpu, 0, 0, later);
            load(later, "");
            EXPECT_EQ(call_function(), 6u) << then.rules << now.rules;
        }
    }
    game_start_restore(false);
}

TEST_F(ModPluginsTest, RefusedPlansStayOutWhenStatesAreLoaded) {
    mod_register_savestate_plugin("a", [] { log("loaded"); });
    place(DATA, {3, 0x7777}); // another revision of the game has other bytes here
    activate({"a"}, PATCHES);
    mod_runtime_set_apply_address(MAIN);
    game_start_restore(true);
    run();
    EXPECT_EQ(psx_read_word(DATA), 3u);
    mod_runtime_on_savestate_loaded();
    EXPECT_EQ(psx_read_word(DATA), 3u) << "half a plan";
    EXPECT_EQ(psx_read_word(DATA + 4), 0x7777u);
    game_start_restore(false);
}

// --- Services ---

TEST_F(ModPluginsTest, CallGuestFunctions) {
    cpu->gpr[A0] = 1, cpu->gpr[V0] = 2, cpu->gpr[RA] = 3, cpu->hi = 4;
    const CPUState before = *cpu;
    const u64 start = psx_cycle_count;
    int aborted = 7;
    u64 counted = 0;
    EXPECT_EQ(psx_mod_call_guest_uncharged_counted(cpu, FUNCTION, 0x80000004, 41, 0, 0, 0, 1000, &aborted, &counted), 42u);
    EXPECT_EQ(psx_cycle_count, start);
    EXPECT_EQ(aborted, 0);
    EXPECT_GT(counted, 2u);
    EXPECT_EQ(psx_mod_call_guest(cpu, FUNCTION, 0x80000004, 41, 0, 0, 0), 42u);
    EXPECT_GT(psx_cycle_count, start);
    EXPECT_TRUE(std::equal(before.gpr, before.gpr + 32, cpu->gpr));
    EXPECT_EQ(cpu->hi, before.hi);
}

TEST_F(ModPluginsTest, WriteMemorySoundAndPicture) {
    const u8 bytes[] = {1, 2, 3, 4, 5, 6, 7, 8};
    EXPECT_TRUE(psx_mod_host_write_ram(DATA + 1, bytes, 7));
    EXPECT_EQ(psx_mod_read_word(DATA), 0x03020100u);
    EXPECT_FALSE(psx_mod_host_write_ram(0x80200000 - 4, bytes, 5));
    EXPECT_FALSE(psx_mod_host_write_ram(0xC0000000, bytes, 1));

    psx_mod_host_write_ram(DATA, bytes, 8);
    EXPECT_FALSE(psx_mod_spu_upload(0x1004, DATA, 8, 1));
    EXPECT_TRUE(psx_mod_spu_upload(0x1008, DATA, 8, 1));
    u8 heard[8];
    spu_ram_peek(0x1008, heard, 8);
    EXPECT_TRUE(std::equal(bytes, bytes + 8, heard));

    EXPECT_FALSE(psx_mod_psyq_load_image(1024, 0, 1, 1, DATA));
    EXPECT_TRUE(psx_mod_psyq_load_image(3, 4, 3, 1, DATA));
    EXPECT_EQ(gpu_vram_peek(3, 4), 0x0201);
    EXPECT_EQ(gpu_vram_peek(5, 4), 0x0605);
    EXPECT_EQ(gpu_vram_peek(6, 4), 0);
}

TEST_F(ModPluginsTest, TextureBanksCantBeRedefined) {
    u16 pixels[] = {1, 2, 3, 4};
    int w, h;
    psx_mod_set_texture_bank_resolver([](u32 bank) {
        const u16 one = u16(bank);
        log("asked for " + std::to_string(bank));
        if (bank == 9) psx_mod_define_texture_bank(bank, 1, 1, &one);
    });
    EXPECT_EQ(mod_texture_bank_pixels(8, &w, &h), nullptr);
    ASSERT_NE(mod_texture_bank_pixels(0x10009, &w, &h), nullptr);
    EXPECT_EQ(s_log, (std::vector<std::string>{"asked for 8", "asked for 9"}));
    EXPECT_FALSE(psx_mod_define_texture_bank(0x10000, 2, 2, pixels));
    EXPECT_TRUE(psx_mod_define_texture_bank(5, 2, 2, pixels));
    EXPECT_TRUE(psx_mod_define_texture_bank(5, 2, 2, pixels));
    pixels[3] = 5;
    EXPECT_FALSE(psx_mod_define_texture_bank(5, 2, 2, pixels));
    EXPECT_EQ(mod_texture_bank_pixels(5, &w, &h)[3], 4);

    EXPECT_EQ(psx_mod_alloc_texture_packet_memory(39, 4), 0u);
    const u32 packet = psx_mod_alloc_texture_packet_memory(80, 4);
    ASSERT_NE(packet, 0u);
    const u32 words[9] = {0x34000000, 0, 0, 0x05000000, 0, 0, 0x01000000, 0, 0};
    EXPECT_EQ(mod_texture_packet_bank(packet, words), 0x105u);
    EXPECT_EQ(mod_texture_packet_bank(packet + 48, words), 0u);
    EXPECT_EQ(mod_texture_packet_bank(DATA, words), 0u);
    const auto put = [&](u32 at, float value) { psx_host_write_word(packet + at, std::bit_cast<u32>(value)); };
    psx_host_write_word(packet + 36, 0x48545031);
    for (u32 i = 0; i < 9; i++) put(40 + 4 * i, i < 3 ? 1.0f : 10.5f);
    float weights[3], corners[6];
    EXPECT_TRUE(mod_texture_packet_precision(packet, weights, corners));
    EXPECT_EQ(corners[5], 10.5f);
    put(40, NAN);
    EXPECT_FALSE(mod_texture_packet_precision(packet, weights, corners));
    mod_texture_banks_reset();
}

} // namespace
