// Debug commands for what a player does outside the game: keys and clicks in the window, speed, menus, network play. The rewind
// menu can be opened by `host_key`, but not moved, because it only looks at keys that are really held.
#include "runtime/debug_server/commands.h"
#include "runtime/input/push_events.h"
#include "runtime/menu/disc_menu.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/menu.h"
#include "runtime/netplay/session.h"

#include <cstring>

// --- Input ---

// Presses or releases a key or button. If the request has no "down", the key or button is pressed and released.
static void push(const DebugRequest& request, DebugReply& reply, bool (*push_one)(const char* name, bool down)) {
    char name[64] = "";
    request.text("name", name, sizeof name);
    const int down = request.flag("down");
    reply.set_ok(down < 0 ? push_one(name, true) && push_one(name, false) : push_one(name, down));
}
static void push_key(const DebugRequest& request, DebugReply& reply) { push(request, reply, psx_debug_push_host_key); }
static void push_button(const DebugRequest& request, DebugReply& reply) { push(request, reply, psx_debug_push_host_button); }
// Answers requests for hotkeys that show the machine's state over the picture. This program has no such hotkeys.
static void push_debug_hotkey(const DebugRequest& request, DebugReply& reply) {
    const int key = request.number("key", -1);
    const bool is_one = (key >= 0 && key <= 9) || (key >= 110 && key <= 112);
    reply.set_ok(false);
    reply.text("state", is_one ? "unavailable (debug tools not built)" : "");
}
static void push_mouse(const DebugRequest& request, DebugReply& reply) {
    const int x = request.number("x", 0), y = request.number("y", 0), wheel = request.number("wheel", 0);
    reply.set_ok(psx_debug_push_host_mouse(float(x), float(y), wheel));
}

// --- Speed ---

static void set_speed(const DebugRequest& request, DebugReply& reply) {
    const int enabled = request.flag("enabled"), on = enabled < 0 ? request.flag("on") : enabled;
    if (on < 0) return reply.fail("missing enabled");
    g_unlimited_speed = on;
    reply.number("enabled", on);
}
static void tell_speed(const DebugRequest&, DebugReply& reply) { reply.number("enabled", g_unlimited_speed); }

// --- Menus ---

static void tell_menu_host(const DebugRequest&, DebugReply& reply) { reply.members(psx_debug_menu_host_json().c_str()); }

static void use_disc_menu(const DebugRequest& request, DebugReply& reply) {
    static const struct {
        const char* name;
        bool (*run)(const DebugRequest& request);
    } operations[] = {
        {"status", [](const DebugRequest&) { return true; }},
        {"open", [](const DebugRequest&) { return psx_runtime_menu_open(); }},
        {"close", [](const DebugRequest&) { return psx_runtime_menu_close(), true; }},
        {"select", [](const DebugRequest& r) { return psx_runtime_menu_select_disc(r.number("n", 0)); }},
        {"insert", [](const DebugRequest&) { return psx_runtime_menu_insert(); }},
        {"input", [](const DebugRequest& r) { return psx_runtime_menu_input(u32(r.number("button", -1)), false), true; }},
    };
    char wanted[32] = "status";
    request.text("op", wanted, sizeof wanted);
    bool done = false;
    for (const auto& operation : operations)
        if (!strcmp(wanted, operation.name)) done = operation.run(request);
    const PsxDiscTrayLogEntry* log;
    const u64 events = psx_disc_tray_log(&log);
    reply.set_ok(done);
    reply.flag("open", psx_runtime_menu_is_open()).number("selected", psx_runtime_menu_selected_disc());
    reply.number("mounted", psx_disc_tray_mounted_disc()).number("tray_events", i64(events));
    reply.number("last_result", events ? log[(events - 1) % DISC_TRAY_LOG_ENTRIES].result : 0);
}

// --- Network play ---

static void tell_netplay(const DebugRequest&, DebugReply& reply) {
    char kind[32] = "", stall[64] = "";
    i32 most_players = 0, players = 0, lead = 0;
    u32 tick = 0, desync_tick = 0, local_hash = 0, remote_hash = 0;
    psx_netplay_diag_snapshot(kind, sizeof kind, &most_players, &players);
    psx_netplay_admit_wait_info(stall, sizeof stall, &tick, &lead);
    const int desync = psx_netplay_input_desync(&desync_tick, &local_hash, &remote_hash);
    reply.number("active", psx_netplay_active()).number("host", psx_netplay_is_host());
    reply.number("rollback", psx_netplay_rollback_mode()).text("architecture", kind);
    reply.number("max_players", most_players).number("players", players).number("tick", tick);
    reply.number("resolved_through", psx_netplay_resolved_through()).text("stall", stall);
    reply.number("remote_lead", lead).number("desync", desync).number("desync_tick", desync_tick);
    reply.hex("local_hash", local_hash).hex("remote_hash", remote_hash);
}

static const DebugCommand s_commands[] = {
    {"host_key", push_key},        {"host_button", push_button},     {"host_mouse", push_mouse},
    {"turbo", set_speed},          {"debug_key", push_debug_hotkey}, {"turbo_state", tell_speed},
    {"menu_host", tell_menu_host}, {"runtime_menu", use_disc_menu},  {"netplay_status", tell_netplay},
};
const DebugFamily HOST_COMMANDS = s_commands;
