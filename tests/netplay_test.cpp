// Tests the parts of netplay that need no session: the configuration, identical pads, the lobby, and the trace of the Start
// button.
#include "runtime/frame/admission.h"
#include "runtime/netplay/for_layers/lobby.h"
#include "runtime/netplay/for_layers/machine.h"
#include "runtime/netplay/for_layers/rollback.h"
#include "runtime/netplay/for_layers/scheduler.h"
#include "runtime/netplay/for_layers/session.h"
#include "runtime/netplay/netplay.h"
#include "runtime/netplay/rollback.h"
#include "runtime/netplay/session.h"
#include "runtime/netplay/start_trace.h"
#include "runtime/reports/quit.h"

#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <string>

namespace {

struct Variable {
    const char* name;
    Variable(const char* name, const char* value) : name(name) { setenv(name, value, 1); }
    ~Variable() { unsetenv(name); }
};

TEST(NetplayConfig, StartsFromTheSameBytesEverywhere) {
    PsxNetplayConfig config;
    memset(static_cast<void*>(&config), 0xAA, sizeof config);
    psx_netplay_config_defaults(&config);
    const char* bytes = reinterpret_cast<const char*>(&config);
    std::string expected(312, '\0');
    const auto number = [&](size_t offset, i32 value) { memcpy(&expected[offset], &value, 4); };
    number(60, 2), number(72, -1), number(76, 2), number(80, 4), number(180, 1);
    expected.replace(184, 12, "0.0.0.0:7777");
    EXPECT_EQ(std::string(bytes, sizeof config), expected);
}

TEST(NetplayConfig, ComesFromTheEnvironment) {
    using Config = PsxNetplayConfig;
    const struct {
        const char *name, *value;
        i32 Config::*field;
        i32 before, after;
    } cases[] = {
        {"PSX_NETPLAY", "yes", &Config::enabled, 0, 1},
        {"PSX_NETPLAY", "0", &Config::enabled, 1, 1},
        {"PSX_NET_SLOTS", "-3x", &Config::slots, 2, -3},
        {"PSX_NET_SLOTS", "", &Config::slots, 2, 2},
        {"PSX_NET_TRANSPORT", "LAN", &Config::transport, 0, NETPLAY_LAN},
        {"PSX_NET_TRANSPORT", "Lan", &Config::transport, NETPLAY_ICE, NETPLAY_ICE},
        {"PSX_NET_FORCE_TURN", "0", &Config::force_turn, 1, 1},
        {"PSX_NET_MODE", "rb", &Config::mode, 0, NETPLAY_ROLLBACK},
        {"PSX_NET_MODE", "Rollback", &Config::mode, 0, 0},
        {"PSX_NET_MODE", "delay-sync", &Config::mode, 1, 0},
        {"PSX_NET_GUEST_MEMCARD", "0", &Config::guest_memcard, 1, 0},
        {"PSX_NET_GUEST_MEMCARD", "", &Config::guest_memcard, 1, 1},
        {"PSX_NET_HOST_SPECTATES", "1", &Config::host_spectates, 0, 1},
    };
    for (const auto& c : cases) {
        const Variable variable(c.name, c.value);
        Config config;
        config.*c.field = c.before;
        psx_netplay_apply_env(&config);
        EXPECT_EQ(config.*c.field, c.after) << c.name << '=' << c.value;
    }

    const std::string long_text(100, 'x');
    const Variable bind("PSX_NET_BIND", long_text.c_str()), session("PSX_NET_SESSION_ID", "4000000000");
    Config config;
    psx_netplay_apply_env(&config);
    EXPECT_EQ(config.bind, long_text.substr(0, 63));
    EXPECT_EQ(config.session_id, 4000000000u);
}

TEST(NetplayPads, AreNormalized) {
    const struct {
        u8 type, axis[4], new_type, new_axis[4];
    } cases[] = {
        {PAD_ANALOG, {104, 105, 151, 152}, PAD_ANALOG, {104, 128, 128, 152}},
        {PAD_JOGCON, {0, 140, 255, 128}, PAD_JOGCON, {0, 128, 255, 128}},
        {PAD_NEGCON, {130, 130, 105, 0}, PAD_NEGCON, {128, 130, 105, 0}},
        {PAD_DIGITAL, {0, 255, 1, 2}, PAD_DIGITAL, {128, 128, 128, 128}},
        {7, {0, 255, 1, 2}, PAD_DIGITAL, {128, 128, 128, 128}},
    };
    for (const auto& c : cases) {
        PsxNetPad pad, expected;
        pad.type = c.type, memcpy(pad.axis, c.axis, 4);
        expected.type = c.new_type, memcpy(expected.axis, c.new_axis, 4), expected.valid = 1;
        psx_netplay_normalize_pad(&pad);
        EXPECT_EQ(memcmp(&pad, &expected, 8), 0) << int(c.type);
    }
}

TEST(NetplaySession, DoesntBlockIfItCantStart) {
    const PsxNetplayConfig config;
    EXPECT_NE(psx_netplay_start(&config), 0);
    EXPECT_FALSE(psx_netplay_active());
    EXPECT_TRUE(psx_netplay_poll_admit());
    char stall[3];
    u32 sim = 7;
    psx_netplay_admit_wait_info(stall, sizeof stall, &sim, nullptr);
    EXPECT_STREQ(stall, "of");
    EXPECT_EQ(sim, 0u);
}

TEST(NetplaySession, ReturnsToTheLauncherIfItCantStart) {
    PsxNetplayConfig config;
    for (const int via_lobby : {1, 0}) {
        config.via_lobby = via_lobby;
        EXPECT_NE(psx_netplay_start(&config), 0);
        netplay_soft_exit("netplay_start_failed");
        EXPECT_TRUE(session_quit_requested());
        EXPECT_EQ(session_next(), via_lobby ? AFTER_SESSION_LAUNCHER : AFTER_SESSION_EXIT);
    }
}

TEST(NetplaySession, ShowsFramesOnlyOnce) {
    static u32 s_tick;
    static int s_outdated;
    g_netplay_active = 1;
    g_netplay_layer.sim_tick = [] { return s_tick; };
    g_netplay_layer.is_resimulating = [] { return s_outdated; };
    const auto shown = [](u32 from, u32 to, bool behind) {
        std::string ticks;
        s_outdated = behind;
        for (s_tick = from; s_tick <= to; s_tick++) ticks += netplay_shows_frame() ? char('0' + s_tick) : '-';
        return ticks;
    };
    EXPECT_EQ(shown(1, 5, false), "12345");
    EXPECT_EQ(shown(3, 7, true), "---67"); // only ticks 6 and 7 haven't been shown yet
    EXPECT_EQ(shown(8, 9, false), "89");
    g_netplay_active = 0;
    g_netplay_layer = {};
}

TEST(NetplayLobby, AgreesOnTheBundledBios) {
    char name[9] = "before", text[4] = "abc";
    i32 crc = 5;
    EXPECT_EQ(psx_lobby_settle_session_bios(name, 8, &crc, text, sizeof text), -1);
    EXPECT_STREQ(name, "before");
    EXPECT_EQ(crc, 5);
    EXPECT_EQ(psx_lobby_settle_session_bios(name, 9, &crc, text, sizeof text), 0);
    EXPECT_STREQ(name, "openbios");
    EXPECT_STREQ(text, "");
    EXPECT_EQ(crc, 0);
}

TEST(NetplayLobby, UrlComesFromTheEnvironment) {
    const std::string usual = psx_lobby_default_url();
    EXPECT_TRUE(usual.starts_with("ws://") && usual.ends_with(":8765")) << usual;
    for (const char* url : {"", "wss://lobby.example"}) {
        const Variable variable("PSX_NET_LOBBY_URL", url);
        EXPECT_EQ(psx_lobby_default_url(), *url ? url : usual);
    }
}

// --- The Start button ---

// The variables are read once per process, so each of these tests has a process of its own.
using StartTraceDeathTest = testing::Test;

TEST(StartTraceDeathTest, IsOffUnlessTheVariableIsOne) {
    const auto trace = [](const char* value) {
        const Variable bisect("PSX_START_BISECT", value), consumer("PSX_START_CONSUMER", value);
        psx_start_bisect_log("offline", 1, 1, 1, -1, 1, 0, 0, 0);
        psx_start_consumer_note(0, psx_start_consumer_offline_frame(), 0xFFFF);
        exit(0);
    };
    for (const char* value : {"11", "true", ""}) EXPECT_EXIT(trace(value), testing::ExitedWithCode(0), "^$") << value;
    EXPECT_EXIT(trace("1"), testing::ExitedWithCode(0),
                "start-bisect ON.*\n.*n=1 mode=offline path=offline wall_ms=[0-9]+ sim=1 sdl=1 cap=1 deb=na "
                "sio=1 latch=0 tip_hold=0 resim=0\n.*start-consumer ON.*\n.*n=1 mode=offline sim=1 slot=0 "
                "start=0 edge=- buttons=ffff");
}

TEST(StartTraceDeathTest, LogsOnlyChanges) {
    constexpr u16 HELD = u16(~PAD_START), FREE = PAD_NO_BUTTONS;
    const auto trace = [] {
        const Variable consumer("PSX_START_CONSUMER", "1");
        const struct {
            u32 slot, sim;
            u16 buttons;
        } notes[] = {{0, 1, HELD}, {0, 1, HELD}, {0, 1, FREE}, {0, 2, FREE}, {0, 3, HELD}, {2, 3, FREE}, {3, 3, HELD}};
        for (const auto& note : notes) psx_start_consumer_note(note.slot, note.sim, note.buttons);
        exit(0);
    };
    EXPECT_EXIT(trace(), testing::ExitedWithCode(0),
                "n=1 .*sim=1 slot=0 start=1 edge=- .*\n.*n=2 .*sim=1 slot=0 start=0 edge=↑ .*\n"
                ".*n=3 .*sim=2 slot=0 start=0 edge=- .*\n.*n=4 .*sim=3 slot=0 start=1 edge=↓ .*\n"
                ".*n=5 .*sim=3 slot=2 start=0 edge=- [^\n]*\n$");
}

} // namespace
