// Debug commands that record every access of the processor to memory during one chosen frame. Only that frame runs slower.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/memory.h"

#include <cstdlib>

namespace {

enum Kind : u8 { RAM_WRITE, SCRATCHPAD_WRITE, REGISTER_WRITE, REGISTER_READ, RAM_READ, SCRATCHPAD_READ, KINDS };
const char* const KIND_NAMES[KINDS] = {"ramw", "spw", "mmiow", "mmior", "ramr", "spr"};

struct Access {
    Kind kind;
    u32 address, value;
    u32 pc; // address of the instruction
    u32 ra;
    u64 cycle;
};
enum : size_t { MOST_ACCESSES = 400000 };

Access* s_accesses;
size_t s_count, s_missed;
i64 s_wanted_frame = -1;
CPUState* s_watched;           // the processor while its accesses are recorded; otherwise null
TraceRange s_reads = {0, ~0u}; // the part of main memory whose reads are recorded

struct Kinds {
    Kind ram, scratchpad, registers;
};
constexpr Kinds READS = {RAM_READ, SCRATCHPAD_READ, REGISTER_READ};
constexpr Kinds WRITES = {RAM_WRITE, SCRATCHPAD_WRITE, REGISTER_WRITE};

Kind kind_at(u32 address, const Kinds& kinds) {
    const u32 physical = physical_address(address);
    if (physical < RAM_BYTES_MAX) return kinds.ram;
    if (physical - 0x1F800000 < SCRATCHPAD_BYTES) return kinds.scratchpad;
    if (physical - 0x1F801000 < 0x3000) return kinds.registers;
    return KINDS;
}

void note(u32 address, u32 value, const Kinds& kinds) {
    const Kind kind = kind_at(address, kinds);
    if (kind == KINDS || (kind == RAM_READ && !s_reads.holds(physical_address(address)))) return;
    if (s_count == MOST_ACCESSES) {
        s_missed++;
        return;
    }
    const u32 pc = &kinds == &WRITES ? g_debug_last_store_pc : g_load_pc;
    s_accesses[s_count++] = {kind, address, value, pc, s_watched->gpr[31], psx_get_cycle_count()};
}

template <u32 (*READ)(u32)> u32 noted_read(u32 address) {
    const u32 value = READ(address);
    note(address, value, READS);
    return value;
}

template <void (*WRITE)(u32, u32)> void noted_write(u32 address, u32 value) {
    note(address, value, WRITES);
    WRITE(address, value);
}

void watch(CPUState* cpu, bool on) {
    cpu->read_word = on ? noted_read<psx_read_word> : psx_read_word;
    cpu->read_half = on ? noted_read<psx_read_half> : psx_read_half;
    cpu->read_byte = on ? noted_read<psx_read_byte> : psx_read_byte;
    cpu->write_word = on ? noted_write<psx_write_word> : psx_write_word;
    cpu->write_half = on ? noted_write<psx_write_half> : psx_write_half;
    cpu->write_byte = on ? noted_write<psx_write_byte> : psx_write_byte;
    g_psx_slow_access = on ? g_psx_slow_access | SLOW_WATCH : g_psx_slow_access & ~SLOW_WATCH;
    s_watched = on ? cpu : nullptr;
}

} // namespace

void record_accesses_of(u32 frame, CPUState* cpu) {
    const bool wanted = frame == s_wanted_frame;
    if (wanted != (s_watched != nullptr)) watch(cpu, wanted);
}

static bool want_frame(i64 frame) {
    if (!s_accesses) s_accesses = static_cast<Access*>(calloc(MOST_ACCESSES, sizeof *s_accesses));
    s_count = s_missed = 0;
    s_wanted_frame = s_accesses ? std::max<i64>(frame, -1) : -1;
    return s_accesses;
}

static void read_watched_reads() {
    const std::vector<u32> range = env_addresses("PSX_READ_WATCH");
    if (range.empty()) return;
    if (range.size() != 2 || range[0] >= range[1])
        return log_warn("invalid PSX_READ_WATCH='%s' (expected LOW-HIGH)", env_text("PSX_READ_WATCH"));
    s_reads = {physical_address(range[0]), physical_address(range[1])};
}

void read_recorded_frame() {
    read_watched_reads();
    if (const int frame = env_number("PSX_RECORD_FRAME", -1, -1); frame >= 0) want_frame(frame);
}

static void record_frame_accesses(const DebugRequest& request, DebugReply& reply) {
    const u32 frame = u32(interrupts_vblank_count());
    if (!want_frame(request.number("frame", -1))) return reply.fail("oom");
    record_accesses_of(frame, request.cpu);
    reply.number("armed_frame", s_wanted_frame).number("cur_frame", frame);
}

// Lists up to `count` accesses, beginning at index `first`. Only lists the given kind, unless `kind` is -1, and leaves out the
// first `skip` matches.
static void list_accesses(DebugReply& reply, size_t first, int skip, int count, int kind) {
    reply.array("entries");
    for (size_t i = first; i < s_count && count > 0; i++) {
        const Access& access = s_accesses[i];
        if ((kind >= 0 && access.kind != kind) || skip-- > 0) continue;
        reply.object().number("i", i64(i)).text("kind", KIND_NAMES[access.kind]).hex("addr", access.address);
        reply.hex("val", access.value).hex("pc", access.pc).hex("ra", access.ra);
        reply.number("cyc", i64(access.cycle)).close();
        count--;
    }
}

static void list_all(const DebugRequest& request, DebugReply& reply) {
    const int offset = request.number("offset", 0, 0, MOST_ACCESSES);
    reply.number("frame", s_wanted_frame).number("total", i64(s_count)).number("overflow", i64(s_missed));
    reply.number("offset", offset);
    list_accesses(reply, size_t(offset), 0, request.number("count", 1500, 1, 4000), request.number("kind", -1));
}

static void list_register_reads(const DebugRequest& request, DebugReply& reply) {
    const int offset = request.number("offset", 0, 0, MOST_ACCESSES);
    reply.number("frame", s_wanted_frame).number("total", i64(s_count)).number("offset", offset);
    list_accesses(reply, 0, offset, request.number("count", 1500, 1, 4000), REGISTER_READ);
}

static const DebugCommand s_commands[] = {
    {"record_frame", record_frame_accesses}, {"record_frame_dump", list_all}, {"record_reads_dump", list_register_reads}};
const DebugFamily ACCESS_COMMANDS = s_commands;
