// Debug commands for guest functions that host code replaces, or whose results are remembered.
#include "runtime/debug_server/commands.h"
#include "runtime/hooks/data_shards.h"
#include "runtime/hooks/overrides.h"

static void list_overrides(const DebugRequest&, DebugReply& reply) {
    char name[64];
    u32 physical;
    u64 calls, guard_misses;
    int guarded, credit;
    reply.number("count", func_override_count()).array("overrides");
    for (int i = 0; func_override_get_ex(i, name, sizeof name, &physical, &calls, &guard_misses, &guarded, &credit); i++) {
        reply.object().text("id", name).hex("addr", physical).number("calls", i64(calls));
        reply.number("guard_misses", i64(guard_misses)).number("guarded", guarded);
        credit < 0 ? reply.text("credit", "self") : reply.number("credit", credit);
        reply.close();
    }
}

static void data_shards(const DebugRequest& request, DebugReply& reply) {
    const int enable = request.number("enable", -1);
    if (enable == 0 || enable == 1) ds_set_enabled(enable);
    u32 function;
    if (request.word("func", &function) && !ds_remember_function(function)) return reply.fail("already overridden");
    char text[1024];
    ds_stats_json(text, sizeof text);
    reply.members(text);
}

static const DebugCommand s_commands[] = {{"func_override", list_overrides}, {"data_shards", data_shards}};
const DebugFamily HOOK_COMMANDS = s_commands;
