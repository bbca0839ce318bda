// Debug commands for savestates and rewind, including whether a state could be saved right now.
#include "runtime/core/interrupts.h"
#include "runtime/debug_server/commands.h"
#include "runtime/netplay/session.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"

#include <cstdio>
#include <cstring>

static void request_savestate(const DebugRequest& request, DebugReply& reply) {
    const int slot = request.number("slot", -1);
    char operation[16];
    if (slot < 0) return reply.fail("missing slot");
    if (slot >= STATE_SLOTS) {
        char message[64];
        snprintf(message, sizeof message, "slot %d out of range (0..%d)", slot, STATE_SLOTS - 1);
        return reply.fail(message);
    }
    if (!request.text("op", operation, sizeof operation)) return reply.fail("missing op");
    const bool save = !strcmp(operation, "save"), load = !strcmp(operation, "load");
    if (!save && !load) return reply.fail("op must be save|load");
    if (psx_netplay_active() && !psx_netplay_is_host()) return reply.fail("savestate refused (netplay guest; host-only)");
    if (!(save ? savestate_request_save(slot) : savestate_request_load(slot)))
        return reply.fail("savestate request refused (LLE run cannot load states; check slot / configuration / netplay host)");
    reply.text("op", operation).number("slot", slot);
}

static void tell_savestate_status(const DebugRequest&, DebugReply& reply) { reply.members(savestate_status_json().c_str()); }

static void tell_rewind_status(const DebugRequest&, DebugReply& reply) {
    reply.flag("enabled", psx_rewind_enabled()).flag("open", psx_rewind_is_open());
    reply.flag("title_blocked", psx_rewind_title_blocked()).number("snaps", psx_rewind_snap_count());
}

// Reports whether a state could be saved at the guest's current position.
static void tell_place(const DebugRequest& request, DebugReply& reply) {
    const u32 host_calls = psx_snapshot_host_call_depth();
    const bool in_handler = psx_get_in_exception() != 0;
    reply.flag("callback_active", host_calls != 0).number("host_call_depth", host_calls).number("site", 0);
    reply.flag("in_exception", in_handler).hex("pc", request.pc).flag("safe", !in_handler && !host_calls);
}

static const DebugCommand s_commands[] = {
    {"snapshot_status", tell_place},
    {"savestate", request_savestate},
    {"savestate_status", tell_savestate_status},
    {"rewind_status", tell_rewind_status},
};
const DebugFamily STATE_COMMANDS = s_commands;
