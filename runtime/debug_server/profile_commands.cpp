// Debug commands that show where the guest's time goes, and how deep the host's stack gets. Recording starts with the first
// request.
//
// phase_profile tells how much time was spent in native code. gcp_ring with key=fn lists functions, and phase_hot with
// set=interp lists interpreted code.
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/debug_server/commands.h"
#include "runtime/devices/dma/dma_debug.h"
#include "runtime/diagnostics/cycle_profile.h"
#include "runtime/diagnostics/stack_profile.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

static u32 CycleSample::*sample_field(char key) {
    switch (key) {
    case 'b': return &CycleSample::block;
    case 'r': return &CycleSample::ra;
    case 'n': return &CycleSample::native;
    default: return &CycleSample::fn; // also used for the key "disp"
    }
}

namespace {

enum Phase { INTERPRETED, NATIVE, STATIC, GPU, PHASES, ANY_PHASE = PHASES };

} // namespace

// Returns which kind of code ran. NATIVE is translated code of overlays, and STATIC is that of the program itself.
static Phase phase_of(const CycleSample& s) { return s.phase ? INTERPRETED : s.native ? NATIVE : STATIC; }

struct SampleChoice {
    u32 first_frame, last_frame;
    Phase phase;
    bool holds(const CycleSample& s) const {
        return s.frame >= first_frame && s.frame <= last_frame && (phase == ANY_PHASE || phase == phase_of(s));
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
    // For equal weights, the lower address comes first.
    for (auto [address, weight] : weights) order.push_back({weight, ~address});
    std::sort(order.rbegin(), order.rend());
    if (order.size() > size_t(top)) order.resize(size_t(top));
    reply.text("key", key).number("rows", i64(rows)).number("weight", i64(sum)).number("drops", 0);
    reply.array("top");
    for (auto [weight, address] : order) {
        reply.object().hex("addr", ~address).number("weight", i64(weight));
        reply.real("share", double(weight) / double(sum), 4).close();
    }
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
    if (path[0] && !guest_cycle_profile_write_csv(path, first, last, &rows, &weight)) return reply.fail("cannot open path");
    const CycleSample none = {}, *oldest = samples.get(samples.oldest()), *newest = samples.get(samples.total() - 1);
    if (!oldest || !newest) oldest = newest = &none;
    reply.number("period", guest_cycle_profile_period()).number("total", i64(samples.total()));
    reply.number("capacity", CYCLE_SAMPLES).number("oldest_frame", oldest->frame);
    reply.number("newest_frame", newest->frame).number("oldest_cycle", i64(oldest->cycle));
    reply.number("newest_cycle", i64(newest->cycle));
    if (path[0])
        reply.number("rows", i64(rows)).number("weight", i64(weight));
    else if (key[0])
        list_top_samples(reply, key, {first, last, ANY_PHASE}, request.number("top", 32, 1, 256));
}

// Reports how much of the last seconds of guest time was spent in the interpreter, in native code for what the game loaded, in
// the translated program, and waiting for drawing lists. Also reports how much of all that was spent in interrupt handlers.
static void tell_phases(const DebugRequest& request, DebugReply& reply) {
    const u32 period = guest_cycle_profile_install();
    if (!period) return reply.fail("oom");
    Ring<CycleSample>& samples = guest_cycle_profile();
    Ring<DmaHold>& holds = dma_debug_rings().holds;
    const int seconds = request.number("window", 10, 1, 62);
    const u64 span = u64(seconds) * CYCLES_PER_SECOND, start = psx_cycle_count - std::min<u64>(psx_cycle_count, span);
    u64 all = 0, in_handlers = 0, spent[PHASES] = {}, hold = holds.total();
    for (u64 n = samples.total(); n-- > samples.oldest() && samples.get(n)->cycle >= start;) {
        const CycleSample& s = *samples.get(n);
        const u64 cycles = u64(s.weight) * period;
        u64 held = 0;
        for (; hold > holds.oldest() && holds.get(hold - 1)->cycle + cycles >= s.cycle; hold--)
            held += holds.get(hold - 1)->held_cycles;
        held = std::min(held, cycles);
        spent[GPU] += held;
        spent[phase_of(s)] += cycles - held;
        in_handlers += s.flags & 1 ? cycles : 0;
        all += cycles;
    }
    const auto share = [&](const char* count_key, const char* share_key, u64 cycles) {
        reply.number(count_key, i64(cycles / period));
        reply.real(share_key, all ? double(cycles) / double(all) : 0, 4);
    };
    reply.number("window_s", seconds).number("samples", i64(all / period));
    share("interp_samples", "interp_share", spent[INTERPRETED]);
    share("native_samples", "native_share", spent[NATIVE]);
    share("static_samples", "static_share", spent[STATIC]);
    share("gpu_samples", "gpu_share", spent[GPU]);
    share("other_samples", "other_share", 0);
    share("exc_samples", "exc_share", in_handlers);
    reply.number("samples_total", i64(samples.total()));
    reply.number("interp_total", i64(spent[INTERPRETED] / period));
}

// Lists the blocks that took most of the time. "set" is static, interp, or native.
static void tell_hot_code(const DebugRequest& request, DebugReply& reply) {
    guest_cycle_profile_install();
    char set[16] = "native";
    request.text("set", set, sizeof set);
    const Phase phase = set[0] == 's' ? STATIC : set[0] == 'i' ? INTERPRETED : NATIVE;
    reply.text("set", phase == STATIC ? "static" : phase == INTERPRETED ? "interp" : "native");
    reply.number("phase_samples_total", i64(guest_cycle_profile().total())).number("hash_drops", 0);
    list_top_samples(reply, "block", {0, ~0u, phase}, request.number("top", 20, 1, 64));
}

// --- The host's stack ---

static void tell_stack(const DebugRequest&, DebugReply& reply) {
    if (!g_stack_profile.armed() && !g_stack_profile.arm(STACK_PROFILE_RECORDS)) return reply.fail("oom");
    reply.object("sp").object("now").number("f", g_stack_now.frame).number("kb", g_stack_now.kib).close();
    reply.number("max_kb", g_stack_deepest.kib).number("stride", STACK_PROFILE_STRIDE);
    reply.number("count", i64(g_stack_profile.total() - g_stack_profile.oldest())).array("samples");
    for (u64 n = g_stack_profile.oldest(); n < g_stack_profile.total(); n++)
        if (const StackDepth* depth = g_stack_profile.get(n))
            reply.object().number("f", depth->frame).number("kb", depth->kib).close();
    reply.close().close();
}

static const DebugCommand s_commands[] = {
    {"gcp_ring", cycle_profile}, {"phase_profile", tell_phases}, {"phase_hot", tell_hot_code}, {"stack_profile", tell_stack}};
const DebugFamily PROFILE_COMMANDS = s_commands;
