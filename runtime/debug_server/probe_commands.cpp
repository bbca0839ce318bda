// Debug commands that record when the guest reaches chosen addresses, and with which registers. Code elsewhere runs at full
// speed.
#include "common/log.h"
#include "common/ring.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/include/console.h"

#include <cstdlib>
#include <cstring>

// --- How long it takes from one place to another, or from one visit to the next ---

namespace {

struct Visit {
    u32 address;
    // Guest time of the visit. If there is an end address, this is the time since the guest was at the anchor.
    u64 cycles;
};
struct {
    u32 anchor, end; // if `end` is 0, each visit to the anchor is recorded
    int most;
    u64 start;
    bool armed, inside;
    Ring<Visit> visits;
} s_watch;

void stop_watching();

void note_visit(u32 address, u64 cycles) {
    s_watch.visits.push({address, cycles});
    if (s_watch.visits.total() >= u64(s_watch.most)) stop_watching();
}

void come_to_anchor(CPUState* cpu, void*) {
    if (!s_watch.end) return note_visit(cpu->pc, psx_cycle_count);
    s_watch.inside = true;
    s_watch.start = psx_cycle_count;
}

void come_to_end(CPUState* cpu, void*) {
    if (!s_watch.inside) return;
    s_watch.inside = false;
    note_visit(cpu->pc, psx_cycle_count - s_watch.start);
}

void stop_watching() {
    if (!s_watch.armed) return;
    dispatch_cancel_call_at(s_watch.anchor, come_to_anchor, nullptr);
    if (s_watch.end) dispatch_cancel_call_at(s_watch.end, come_to_end, nullptr);
    s_watch.armed = s_watch.inside = false;
}

void tell_watch(DebugReply& reply) {
    reply.hex("anchor", s_watch.anchor).hex("anchor_phys", physical_address(s_watch.anchor));
    reply.hex("end", s_watch.end).hex("end_phys", physical_address(s_watch.end));
    reply.number("region", s_watch.end != 0).number("armed", s_watch.armed).number("max_hits", s_watch.most);
}

} // namespace

enum { USUAL_VISITS = 16, MOST_VISITS = 1024 };

static bool watch_places(u32 anchor, u32 end, int visits) {
    stop_watching();
    if (!s_watch.visits.arm(MOST_VISITS)) return false;
    s_watch.most = std::clamp(visits, 1, int(MOST_VISITS));
    s_watch.anchor = anchor;
    s_watch.end = end;
    s_watch.armed = true;
    dispatch_call_at(anchor, come_to_anchor, nullptr);
    if (end) dispatch_call_at(end, come_to_end, nullptr);
    return true;
}

static void watch_cycles(const DebugRequest& request, DebugReply& reply) {
    u32 anchor, end = 0;
    if (!request.word("pc", &anchor)) return reply.fail("cyc_watch requires pc");
    request.word("end", &end);
    if (!watch_places(anchor, end, request.number("n", USUAL_VISITS))) return reply.fail("oom");
    tell_watch(reply);
}

static void list_cycles(const DebugRequest&, DebugReply& reply) {
    tell_watch(reply);
    reply.number("hits", i64(s_watch.visits.total())).array("entries");
    for (u64 n = 0; n < s_watch.visits.total(); n++) {
        const Visit& visit = *s_watch.visits.get(n);
        reply.object().number("hit_index", i64(n)).hex("pc", visit.address);
        reply.number("cycles", i64(visit.cycles)).close();
    }
}

static void forget_cycles(const DebugRequest&, DebugReply&) {
    stop_watching();
    s_watch.visits.arm(MOST_VISITS);
    s_watch.anchor = s_watch.end = 0;
}

// --- Registers at up to 16 places ---

namespace {

enum : u32 { PLACES = 16, SAMPLES = 64, V0 = 2, T0 = 8, FP = 30 };
struct Place {
    u32 address;
    u64 count;
    u32 last_frame;
    u32 t0_zero, t0_nonzero, last_t0, last_fp, last_v0;
};
struct Sample {
    u32 pc, frame;
    u32 gpr[32];
};
Place s_places[PLACES];
u32 s_place_count, s_sample_limit;
Ring<Sample> s_samples; // only the first s_sample_limit visits are kept

void come_to_place(CPUState* cpu, void* user) {
    Place& place = *static_cast<Place*>(user);
    place.count++;
    place.last_frame = u32(interrupts_vblank_count());
    place.last_t0 = cpu->gpr[T0];
    place.last_fp = cpu->gpr[FP];
    place.last_v0 = cpu->gpr[V0];
    (place.last_t0 ? place.t0_nonzero : place.t0_zero)++;
    if (s_samples.total() >= s_sample_limit) return;
    Sample sample = {cpu->pc, place.last_frame, {}};
    memcpy(sample.gpr, cpu->gpr, sizeof sample.gpr);
    s_samples.push(sample);
}

void forget_places() {
    for (u32 i = 0; i < s_place_count; i++) dispatch_cancel_call_at(s_places[i].address, come_to_place, &s_places[i]);
    s_place_count = 0;
    s_samples.arm(SAMPLES);
}

void add_place(u32 address) {
    address = physical_address(address);
    for (u32 i = 0; i < s_place_count; i++)
        if (s_places[i].address == address) return;
    if (!address || s_place_count == PLACES) return;
    Place& place = s_places[s_place_count++] = {address, 0, 0, 0, 0, 0, 0, 0};
    dispatch_call_at(address, come_to_place, &place);
}

} // namespace

static void probe(const DebugRequest& request, DebugReply& reply) {
    constexpr char BETWEEN[] = ", \t\n";
    char text[512] = "";
    request.text("pcs", text, sizeof text);
    forget_places();
    s_sample_limit = u32(request.number("n", 32, 1, SAMPLES));
    for (const char* at = text; *(at += strspn(at, BETWEEN)); at += strcspn(at, BETWEEN))
        add_place(u32(strtoul(at, nullptr, 16)));
    if (!s_place_count) return reply.fail("no addresses: pass pcs=ADDRESS,...");
    reply.number("armed", 1).number("n_pcs", s_place_count).number("sample_max", s_sample_limit);
}

static void list_probes(const DebugRequest&, DebugReply& reply) {
    reply.number("armed", s_place_count != 0).number("n_pcs", s_place_count);
    reply.number("sample_max", s_sample_limit).number("samples_n", i64(s_samples.total())).array("slots");
    for (u32 i = 0; i < s_place_count; i++) {
        const Place& place = s_places[i];
        reply.object().hex("pc", place.address).number("count", i64(place.count));
        reply.number("t0_zero", place.t0_zero).number("t0_nonzero", place.t0_nonzero);
        reply.hex("last_t0", place.last_t0).hex("last_fp", place.last_fp).hex("last_v0", place.last_v0);
        reply.number("last_frame", place.last_frame).close();
    }
    reply.close().array("samples");
    for (u64 n = 0; n < s_samples.total(); n++) {
        const Sample& sample = *s_samples.get(n);
        reply.object().hex("pc", sample.pc).number("frame", sample.frame).hex("t0", sample.gpr[T0]);
        reply.hex("fp", sample.gpr[FP]).hex("v0", sample.gpr[V0]).registers("regs", sample.gpr).close();
    }
}

static void forget_probes(const DebugRequest&, DebugReply&) { forget_places(); }

// --- Settings from the environment ---

void read_initial_probes() {
    constexpr u32 SAMPLES_FROM_START = 48;
    if (const std::vector<u32> places = env_addresses("PSX_PC_PROBE"); !places.empty()) {
        forget_places();
        s_sample_limit = SAMPLES_FROM_START;
        for (const u32 place : places) add_place(place);
    }
    if (s_place_count) log_warn("pc_probe armed (%u pcs)", s_place_count);
    std::vector<u32> way = env_addresses("PSX_CYC_WATCH");
    way.resize(2);
    const u32 anchor = way[0], end = way[1];
    if (anchor && watch_places(anchor, end, env_number("PSX_CYC_WATCH_N", USUAL_VISITS)))
        log_warn("cyc_watch armed from boot pc=0x%08X end=0x%08X n=%d", anchor, end, s_watch.most);
}

static const DebugCommand s_commands[] = {{"cyc_watch", watch_cycles},        {"cyc_watch_dump", list_cycles},
                                          {"cyc_watch_clear", forget_cycles}, {"pc_probe_arm", probe},
                                          {"pc_probe_dump", list_probes},     {"pc_probe_clear", forget_probes}};
const DebugFamily PROBE_COMMANDS = s_commands;
