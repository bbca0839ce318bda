// What the execution core does beside running the guest: waits that it skips, host functions in the guest's
// place, and its recorders. Those are armed by the first question.
#include "runtime/core/idle_skip.h"
#include "runtime/debug_server/commands.h"
#include "runtime/diagnostics/cycle_profile.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/hooks/data_shards.h"
#include "runtime/hooks/overrides.h"
#include "runtime/hooks/vsync_query.h"
#include "runtime/interpreter/lockstep.h"

#include <unordered_map>
#include <vector>

// --- Waits ---

static void idle_skip(const DebugRequest& request, DebugReply& reply) {
    const int enable = request.number("enable", -1);
    if (enable == 0 || enable == 1) psx_idle_skip_enable(enable);
    const IdleSkipStats& stats = psx_idle_skip_stats();
    reply.number("enabled", psx_idle_skip_is_enabled()).number("skips", i64(stats.skips));
    reply.number("cycles_skipped", i64(stats.cycles))
        .hex("last_pc", stats.last_pc)
        .number("last_quantum", stats.last_period);
}

static void vsync_query(const DebugRequest& request, DebugReply& reply) {
    const struct {
        const char* key;
        void (*set)(i32);
    } switches[] = {{"enable", psx_vsync_query_hle_set_enabled},
                    {"horizon", psx_vsync_query_hle_set_horizon_enabled},
                    {"extra", psx_vsync_query_hle_set_extra_horizon_enabled}};
    for (const auto& s : switches)
        if (const int on = request.number(s.key, -1); on == 0 || on == 1) s.set(on);
    char text[1024];
    psx_vsync_query_hle_stats_json(text, sizeof text);
    reply.members(text);
}

// --- Host functions ---

static void list_overrides(const DebugRequest&, DebugReply& reply) {
    char name[64];
    u32 physical;
    u64 calls, guard_misses;
    int guarded, credit;
    reply.number("count", func_override_count()).array("overrides");
    for (int i = 0;
         func_override_get_ex(i, name, sizeof name, &physical, &calls, &guard_misses, &guarded, &credit);
         i++) {
        reply.object().text("id", name).hex("addr", physical).number("calls", i64(calls));
        reply.number("guard_misses", i64(guard_misses)).number("guarded", guarded);
        credit < 0 ? reply.text("credit", "self") : reply.number("credit", credit);
        reply.close();
    }
}

static void list_bios_calls(const DebugRequest& request, DebugReply& reply) {
    psx_hle_ring_arm();
    const u64 total = psx_hle_ring_seq();
    const int tail = request.number("tail", 0), fn = request.number("fn", -1),
              route = request.number("route", -1);
    const i64 since = request.number("since", -1);
    if (tail <= 0) {
        reply.text("backend", psx_bios_hle_backend_name())
            .number("boot_skip", psx_bios_hle_boot_skip_enabled());
        reply.number("boot_turbo_active", psx_bios_hle_boot_turbo_active()).number("total", i64(total));
        return;
    }
    u64 start = since >= 0 ? u64(since) : total - std::min<u64>(total, u64(tail));
    if (total > BIOS_CALL_RECORDS) start = std::max(start, total - BIOS_CALL_RECORDS);
    reply.number("total", i64(total)).number("start", i64(start)).array("entries");
    for (u64 n = start; n < total && !reply.is_full(); n++) {
        const BiosCall* call = psx_hle_ring_entry(n);
        if (!call || (fn >= 0 && u32(fn) != call->function) || (route >= 0 && route != call->kind)) continue;
        reply.object().number("seq", i64(call->sequence)).number("cycle", i64(call->cycle));
        reply.number("cycle_last", i64(call->cycle_last))
            .hex("vec", call->vector, 1)
            .hex("fn", call->function, 2);
        reply.hex("a0", call->a0)
            .hex("a1", call->a1)
            .hex("a2", call->a2)
            .hex("a3", call->a3)
            .hex("ra", call->ra);
        reply.hex("v0", call->v0).number("repeat", call->repeat).hex("tcb", call->thread);
        reply.number("exc", call->in_exception).number("route", call->kind).close();
    }
    reply.close().number("truncated", reply.is_full());
}

static void data_shards(const DebugRequest& request, DebugReply& reply) {
    const int enable = request.number("enable", -1);
    if (enable == 0 || enable == 1) ds_set_enabled(enable);
    u32 function;
    if (request.word("func", &function) && !ds_remember_function(function))
        return reply.fail("already overridden");
    char text[1024];
    ds_stats_json(text, sizeof text);
    reply.members(text);
}

// --- Recorders ---

static void tail_events(const DebugRequest& request, DebugReply& reply) {
    event_ring_arm();
    const int count = request.number("n", 64, 1, 4000);
    std::string text(size_t(count + 4) * 256, 0);
    text.resize(size_t(event_ring_dump_json(text.data(), i32(text.size()), count)));
    reply.members(("\"ring\":" + text).c_str());
}

static void dump_events(const DebugRequest& request, DebugReply& reply) {
    event_ring_arm();
    char path[256] = "event_ring.json";
    request.text("path", path, sizeof path);
    const int count = event_ring_dump_file(path);
    if (count < 0) return reply.fail("event_ring file open failed");
    reply.text("file", path).number("entries", count);
}

static void clear_events(const DebugRequest&, DebugReply& reply) {
    event_ring_clear();
    reply.flag("cleared", true);
}

static u32 CycleSample::*sample_field(char key) {
    switch (key) {
    case 'b': return &CycleSample::block;
    case 'r': return &CycleSample::ra;
    case 'n': return &CycleSample::native;
    case 'd': return &CycleSample::disp;
    default: return &CycleSample::fn;
    }
}

struct SampleChoice {
    u32 first_frame, last_frame;
    int phase; // -1: any
    bool holds(const CycleSample& s) const {
        return s.frame >= first_frame && s.frame <= last_frame && (phase < 0 || phase == s.phase);
    }
};

static void list_top_samples(DebugReply& reply, const char* key, const SampleChoice& choice, int top) {
    std::unordered_map<u32, u64> weights;
    u64 rows = 0, sum = 0;
    Ring<CycleSample>& samples = guest_cycle_profile();
    for (u64 n = samples.oldest(); n < samples.total(); n++) {
        const CycleSample& s = *samples.get(n);
        if (!choice.holds(s)) continue;
        weights[s.*sample_field(key[0])] += s.weight;
        sum += s.weight;
        rows++;
    }
    std::vector<std::pair<u64, u32>> order;
    for (auto [address, weight] : weights) order.push_back({weight, ~address}); // the lower address first
    std::sort(order.rbegin(), order.rend());
    if (order.size() > size_t(top)) order.resize(size_t(top));
    reply.text("key", key)
        .number("rows", i64(rows))
        .number("weight", i64(sum))
        .number("drops", 0)
        .array("top");
    for (auto [weight, address] : order)
        reply.object()
            .hex("addr", ~address)
            .number("weight", i64(weight))
            .real("share", double(weight) / double(sum), 4)
            .close();
}

static void cycle_profile(const DebugRequest& request, DebugReply& reply) {
    guest_cycle_profile_install();
    Ring<CycleSample>& samples = guest_cycle_profile();
    const int low = request.number("frame_lo", 0), high = request.number("frame_hi", -1);
    const u32 first = u32(std::max(low, 0)), last = high < 0 ? ~0u : u32(high);
    char path[512] = "", key[16] = "";
    request.text("path", path, sizeof path);
    request.text("key", key, sizeof key);

    u64 rows = 0, weight = 0;
    if (path[0] && !guest_cycle_profile_write_csv(path, first, last, &rows, &weight))
        return reply.fail("cannot open path");
    const CycleSample none = {}, *oldest = samples.get(samples.oldest()),
                      *newest = samples.get(samples.total() - 1);
    if (!oldest || !newest) oldest = newest = &none;
    reply.number("period", guest_cycle_profile_period())
        .number("total", i64(samples.total()))
        .number("capacity", CYCLE_SAMPLES);
    reply.number("oldest_frame", oldest->frame).number("newest_frame", newest->frame);
    reply.number("oldest_cycle", i64(oldest->cycle)).number("newest_cycle", i64(newest->cycle));
    if (path[0])
        reply.number("rows", i64(rows)).number("weight", i64(weight));
    else if (key[0])
        list_top_samples(reply, key, {first, last, -1}, request.number("top", 32, 1, 256));
}

// How much of the last seconds of guest time went to translated code, to the interpreter, and to interrupts in either.
static void tell_phases(const DebugRequest& request, DebugReply& reply) {
    constexpr u64 CYCLES_PER_SECOND = 33868800;
    guest_cycle_profile_install();
    Ring<CycleSample>& samples = guest_cycle_profile();
    const int seconds = request.number("window", 10, 1, 62);
    const u64 span = u64(seconds) * CYCLES_PER_SECOND, start = psx_cycle_count - std::min<u64>(psx_cycle_count, span);
    u64 all = 0, interpreted = 0, in_handlers = 0;
    for (u64 n = samples.total(); n-- > samples.oldest() && samples.get(n)->cycle >= start;) {
        const CycleSample& s = *samples.get(n);
        all += s.weight;
        interpreted += s.phase ? s.weight : 0;
        in_handlers += s.flags & 1 ? s.weight : 0;
    }
    const auto share = [&](const char* count_key, const char* share_key, u64 count) {
        reply.number(count_key, i64(count)).real(share_key, all ? double(count) / double(all) : 0, 4);
    };
    reply.number("window_s", seconds).number("samples", i64(all));
    share("interp_samples", "interp_share", interpreted);
    share("static_samples", "static_share", all - interpreted);
    share("exc_samples", "exc_share", in_handlers);
}

static void tell_hot_code(const DebugRequest& request, DebugReply& reply) {
    guest_cycle_profile_install();
    char set[16] = "interp";
    request.text("set", set, sizeof set);
    const bool translated = set[0] == 's';
    reply.text("set", translated ? "static" : "interp");
    list_top_samples(reply, "block", {0, ~0u, !translated}, request.number("top", 20, 1, 64));
}

// --- Both engines against each other ---

static void check_lockstep(const DebugRequest& request, DebugReply& reply) {
    const int first = request.number("lo", -1), last = request.number("hi", -1);
    if (first >= 0 && last >= 0) ls_set_window(u32(first), u32(last));
    char text[1024];
    ls_get_diverge_json(text, sizeof text);
    reply.members((std::string("\"lockstep\":") + text).c_str());
}

static const DebugCommand s_commands[] = {
    {"idle_skip", idle_skip},         {"vsync_query_hle", vsync_query},   {"func_override", list_overrides},
    {"hle_dump", list_bios_calls},    {"data_shards", data_shards},       {"event_ring_tail", tail_events},
    {"event_ring_dump", dump_events}, {"event_ring_clear", clear_events}, {"gcp_ring", cycle_profile},
    {"phase_profile", tell_phases},   {"phase_hot", tell_hot_code},       {"lockstep", check_lockstep}};
const DebugFamily CORE_COMMANDS = s_commands;
