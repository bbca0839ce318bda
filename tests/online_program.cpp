// The program with a fake session layer. The layer also plays the other player, who agrees to everything and is disconnected
// after two hundred ticks. TEST_THEIR_STATE is the state in which the other player's machine has started. The launcher finds both
// players in a room, and the match begins.
#include "platform/environment.h"
#include "runtime/host/program/start_steps.h"
#include "runtime/netplay/digest.h"
#include "runtime/netplay/netplay.h"
#include "tests/session_layer.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

constexpr u32 LAST_TICK = 200;
static u32 s_tick;
static bool s_differs;
static SessionLayer s_pages;

static void attach_session() {
    NetplayLayer& layer = g_netplay_layer;
    layer.pages = &s_pages.table;
    s_pages.table.lobby_url_set = [](void*, const char* url) { printf("lobby server %s\n", url); };
    layer.start = [](const PsxNetplayConfig* config) {
        printf("session %u begins\n", config->session_id);
        return env_number("TEST_START_FAILURE", 0);
    };
    layer.uses_retail_bios = [] { return env_number("TEST_RETAIL_BIOS", 0); };
    layer.shutdown = [] { printf("session ends at tick %u\n", s_tick); };
    layer.is_running = layer.is_host = layer.needs_local_sample = [] { return 1; };
    layer.sim_tick = [] { return s_tick; };
    layer.catchup_budget = [] { return 1; }; // lets the session run as fast as possible
    layer.poll_admit = [] { return int(++s_tick != 0); };
    layer.poll_snap = [](CPUState* cpu, u32) { // may be called several times in a tick
        static u32 s_told;
        if ((s_tick != 1 && s_tick != LAST_TICK) || std::exchange(s_told, s_tick) == s_tick) return;
        const u32 state = netplay_digest(cpu);
        printf(s_tick == 1 ? "first state %08x\n" : "last state %08x\n", state);
        const char* theirs = env_text("TEST_THEIR_STATE");
        s_differs = *theirs && state != strtoul(theirs, nullptr, 16);
    };
    layer.boot_mismatch_ms = [] { return s_differs ? 3000 : 0; };
    layer.peer_disconnected = [] { return int(s_tick >= LAST_TICK); };
}

int main(int argc, char** argv) {
    attach_session();
    if (const char* end = env_text("PSX_MATCH_END"); *end) { // the program was restarted after the match
        printf("back from the match: %s\n", end);
        setenv("RAZ_SCRIPT", "wait:5; quit", 1);
    } else {
        s_pages.enter_room(true);
        s_pages.launches = true;
    }
    return run_program(argc, argv);
}
