// Starts and ends sessions, and runs the host's frame of a session at the right place in the guest's time.
#include "runtime/netplay/session.h"
#include "common/log.h"
#include "config/keybinds.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/interrupts.h"
#include "runtime/gpu/gpu.h"
#include "runtime/include/plugin_api.h"
#include "runtime/netplay/netplay.h"
#include "runtime/reports/quit.h"

#include <cstring>

static bool s_from_lobby;
static const char* s_end_text = "";

// Runs the host's frame at the first block end that allows it, so that it runs at the same block end on every machine. While a
// frame is pending, this function asks to be called again at the next block end, and doesn't rely on other code to do so.
static void poll(CPUState* cpu, u32 pc) {
    if (!g_netplay_active) return;
    if (gpu_vblank_flush_present()) psx_poll_soon();
    if (g_netplay_active) psx_netplay_poll_snap(cpu, pc);
}

int psx_netplay_start(const PsxNetplayConfig* config) {
    static bool s_polls;
    s_from_lobby = config && config->via_lobby;
    if (psx_mod_netplay_requires_texture_banks() && !psx_mod_texture_banks_supported()) {
        log_error("this game can only be played online with the OpenGL renderer");
        return 1;
    }
    const int failure = config ? g_netplay_layer.start(config) : -1;
    if (failure) return failure;
    if (!s_polls) psx_poll_add(poll);
    s_polls = true;
    g_netplay_active = 1;
    psx_idle_skip_witness(WITNESS_SESSION, true);
    psx_netplay_release_pads();
    return 0;
}

void psx_netplay_shutdown() {
    if (!g_netplay_active) return;
    g_netplay_active = 0;
    psx_idle_skip_witness(WITNESS_SESSION, false);
    g_netplay_layer.shutdown();
    gpu_vblank_clear_deferred_present();
    psx_keybinds_clear_session_players();
}

static const char* explain(const char* reason) {
    static constexpr struct {
        const char *reason, *text;
    } REASONS[] = {
        {"netplay_start_failed", "the session couldn't be started"},
        {"netplay_peer_disconnect", "the other player has left"},
        {"netplay_boot_mismatch", "the players' games differ. Everyone needs the same disc, game.toml and translations"},
        {"netplay_load_failed", "the save state couldn't be loaded for every player"},
        {"netplay_load_stall", "the other players didn't load the save state"},
        {"netplay_admit_stall", "no more input arrived from the other players"},
        {"netplay_link_stall", "no connection could be established"},
        {"netplay_barrier_escape", "you left while waiting for the other players"},
        {"netplay_escape", "you left"},
    };
    for (const auto& known : REASONS)
        if (!strcmp(known.reason, reason)) return known.text;
    return reason;
}

const char* netplay_end_text() { return s_end_text; }

void netplay_soft_exit(const char* reason) {
    if (!strcmp(reason, "netplay_peer_disconnect") && g_netplay_layer.boot_mismatch_ms()) reason = "netplay_boot_mismatch";
    s_end_text = explain(reason);
    if (s_from_lobby)
        log_error("netplay ended (%s) — returning to lobby", s_end_text);
    else
        log_error("%s", s_end_text);
    psx_netplay_shutdown();
    session_quit(reason, s_from_lobby ? AFTER_SESSION_LAUNCHER : AFTER_SESSION_EXIT);
}
