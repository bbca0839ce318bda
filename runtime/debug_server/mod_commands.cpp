// Debug commands for mods, translated text, and the game's own options.
#include "common/json.h"
#include "runtime/debug_server/commands.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/kept_options.h"
#include "runtime/mods/resident.h"
#include "runtime/translation/text_xlate.h"

#include <climits>
#include <cstring>

static void tell_game_options(const DebugRequest&, DebugReply& reply) {
    reply.members(("\"go\":" + game_options_debug_json()).c_str());
}

static void tell_counters(const DebugRequest&, DebugReply& reply) {
    enum { MOST = 128 };
    const char* names[MOST];
    u64 values[MOST], vblanks[MOST], overflow;
    const int count = psx_mod_counters_snapshot(names, values, vblanks, MOST, &overflow);
    reply.number("frame", i64(g_mod_vblanks)).array("counters");
    for (int i = 0; i < count && i < MOST; i++) {
        reply.object().text("name", names[i]).number("count", i64(values[i]));
        reply.number("last_frame", i64(vblanks[i])).close();
    }
    reply.close().number("overflow", i64(overflow));
}

static void run_command(const DebugRequest& request, DebugReply& reply) {
    char name[64], arguments[1024] = "", answer[1024];
    if (!request.text("name", name, sizeof name)) return reply.fail("name required");
    request.text("args", arguments, sizeof arguments);
    const int result = psx_mod_run_command(name, arguments, answer, sizeof answer);
    if (result == -1 && !*answer) return reply.fail("unknown mod command");
    reply.number("result", result).text("reply", answer);
}

static void tell_texts(const DebugRequest& request, DebugReply& reply) {
    char what[32];
    if (!request.text("sub", what, sizeof what)) strcpy(what, "stats");
    reply.members(("\"xlate\":" + text_xlate_debug_json(what)).c_str());
}

static void tell_resident(const DebugRequest&, DebugReply& reply) {
    reply.members(("\"packs\":" + psx_resident_status_json()).c_str());
}

static void list_resident_reads(const DebugRequest& request, DebugReply& reply) {
    const int most = request.number("count", 4096);
    if (most <= 0) return reply.fail("count must be positive");
    const std::string events =
        psx_resident_events_json(request.number("frame_lo", 0, 0, INT_MAX), request.number("frame_hi", -1), most);
    reply.members(events.substr(1, events.size() - 2).c_str());
}

static const DebugCommand s_commands[] = {
    {"game_options", tell_game_options},
    {"mod_counters", tell_counters},
    {"mod_cmd", run_command},
    {"xlate", tell_texts},
    {"resident_status", tell_resident},
    {"resident_events", list_resident_reads},
};
const DebugFamily MOD_COMMANDS = s_commands;
