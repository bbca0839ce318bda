#include "runtime/reports/crash_report.h"
#include "runtime/core/traps.h"

#include "common/bytes.h"
#include "platform/files.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/misses.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/stack_profile.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/compiler.h"
#include "runtime/overlay/overlay.h"
#include "runtime/reports/crash_report_local.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <span>

const char* g_psx_build = __DATE__ " " __TIME__;

static const char* s_exit_origin = "unknown";
void psx_crash_trace_set_exit_origin(const char* origin) {
    if (origin) s_exit_origin = origin;
}

static char s_buffer[1 << 20];
using ull = unsigned long long;

void report_text(JsonText& out, const char* text, size_t limit) {
    char plain[1024];
    size_t length = 0;
    for (; text && *text && length + 1 < std::min(limit, sizeof plain); text++)
        if (u8(*text) >= ' ') plain[length++] = *text;
    plain[length] = 0;
    out.string(plain);
}

// --- The run ---

// Adds the current time. Doesn't call gmtime, which may take locks.
static void add_time(JsonText& out) {
    using namespace std::chrono;
    const i64 now = time(nullptr);
    const sys_seconds at{seconds(now)};
    const year_month_day date{floor<days>(at)};
    const i64 second = now % 86400;
    out.format("  \"timestamp\": \"%04d-%02u-%02uT%02d:%02d:%02dZ\",\n", int(date.year()), unsigned(date.month()),
               unsigned(date.day()), int(second / 3600), int(second / 60 % 60), int(second % 60));
}

static void add_header(JsonText& out, const char* reason) {
    out.raw("{\n  \"reason\": ");
    report_text(out, reason && *reason ? reason : "(unknown)", 384);
    out.format(",\n  \"exit_origin\": \"%s\",\n", s_exit_origin);
    const char* degraded = autocompile_degraded_reason();
    out.format("  \"autocompile_degraded\": %d,\n  \"autocompile_degraded_reason\": ", degraded != nullptr);
    report_text(out, degraded ? degraded : "", 384);
    out.raw(",\n");
    out.format("  \"build\": \"%s\",\n", g_psx_build);
    add_time(out);
    out.format("  \"frame\": %llu,\n  \"dispatch_depth\": %d,\n", ull(interrupts_vblank_count()), g_psx_dispatch_depth);
    out.format("  \"last_func_addr\": \"0x%08X\",\n  \"last_store_pc\": \"0x%08X\",\n", g_guest_place.function,
               g_debug_last_store_pc);
    const UnsupportedInstruction& unsupported = g_interpreter_unsupported;
    out.format("  \"interp_unsupported\": {\"midblock_count\": %llu, \"pc\": \"0x%08X\", \"insn\": \"0x%08X\", "
               "\"reason\": \"%s\", ",
               ull(unsupported.count), unsupported.pc, unsupported.word, unsupported.reason ? unsupported.reason : "(none)");
    out.format("\"block_entry\": \"0x%08X\", \"entry_ra\": \"0x%08X\", \"entry_sp\": \"0x%08X\", \"insns_into_block\": 0},\n",
               unsupported.pc, unsupported.ra, unsupported.sp);
}

// --- The guest ---

static void add_processor(JsonText& out, const CPUState* cpu) {
    if (!cpu) return out.raw("  \"cpu\": null,\n");
    const u32* c = cpu->cop0;
    const u32 pc = cpu->pc ? cpu->pc : g_debug_block_pc; // while code runs, only g_debug_block_pc is up to date
    out.format("  \"cpu\": {\n    \"pc\": \"0x%08X\",\n    \"hi\": \"0x%08X\",\n    \"lo\": \"0x%08X\",\n", pc, cpu->hi,
               cpu->lo);
    out.format("    \"sr\": \"0x%08X\",\n    \"cause\": \"0x%08X\",\n    \"epc\": \"0x%08X\",\n", c[COP0_SR], c[COP0_CAUSE],
               c[COP0_EPC]);
    out.format("    \"iec\": %u,\n    \"im2\": %u,\n    \"gpr\": [", c[COP0_SR] & 1, c[COP0_SR] >> 10 & 1);
    for (u32 i = 0; i < 32; i++) out.format("%s\"0x%08X\"", i ? "," : "", cpu->gpr[i]);
    out.raw("]\n  },\n");
}

// Copies guest memory from `address` on. Returns the number of bytes, which is smaller than `size` where memory ends.
static u32 crash_peek_guest(u32 address, u8* to, u32 size) {
    const u32 physical = physical_address(address), offset = physical - SCRATCHPAD;
    const u8* from = memory_get_ram_ptr();
    u32 at = physical & g_psx_ram_mask, end = g_psx_ram_size;
    if (offset < SCRATCHPAD_BYTES) {
        from = memory_get_scratchpad_ptr();
        at = offset;
        end = SCRATCHPAD_BYTES;
    } else if (physical & SCRATCHPAD) {
        return 0;
    }
    size = std::min(size, end - at);
    memcpy(to, from + at, size);
    return size;
}

// Returns the function that was called with this return address, or 0 if it is unknown.
static u32 called_function(u32 ra) {
    u8 bytes[4];
    if (crash_peek_guest(ra - 8, bytes, 4) != 4) return 0;
    const u32 word = load_le32(bytes), opcode = word >> 26;
    const bool is_jump = opcode == 2 || opcode == 3;
    return is_jump ? ((ra - 8) & 0xF0000000) | (word & 0x3FFFFFF) << 2 : 0;
}

static void add_memory(JsonText& out, const CPUState* cpu, bool has_scratchpad) {
    const auto before = [](u32 address, u32 distance) { return address < distance ? address : address - distance; };
    const u32 ra = cpu ? cpu->gpr[31] & ~3u : 0, s0 = cpu ? cpu->gpr[16] & ~3u : 0;
    const u32 function = cpu ? called_function(ra) : 0;
    const struct {
        const char* name;
        u32 address, size;
    } peeks[] = {{"ra", before(ra, 32), 64},
                 {"s0", before(s0, 16), 48},
                 {"jal_target", function, function ? 64u : 0},
                 {"overlay_80165000", 0x80165000, 64},
                 {"scratchpad", 0x1F800000, SCRATCHPAD_BYTES}};
    const char* separator = "  \"ram_peeks\": {";
    for (const auto& peek : std::span(peeks, std::size(peeks) - !has_scratchpad)) {
        u8 bytes[SCRATCHPAD_BYTES];
        const u32 got = crash_peek_guest(peek.address, bytes, peek.size);
        out.format("%s\"%s\":{\"addr\":\"0x%08X\",\"len\":%u,\"hex\":", separator, peek.name, peek.address, got);
        out.hex(bytes, got);
        out.raw("}");
        separator = ",";
    }
    out.raw("},\n");
}

void report_guest(JsonText& out, const CPUState* cpu, bool scratchpad_apart) {
    add_processor(out, cpu);
    if (scratchpad_apart) {
        out.raw("  \"scratchpad\": ");
        out.hex(memory_get_scratchpad_ptr(), SCRATCHPAD_BYTES);
        out.raw(",\n");
    }
    add_memory(out, cpu, !scratchpad_apart);
}

// --- How the guest got there ---

// Adds "name": {"total", "count", and a list of the latest `count` entries}.
template <typename Entry>
static void add_tail(JsonText& out, const char* name, const char* list, u64 total, u64 count, Entry entry) {
    out.format("  \"%s\": {\n    \"total\": %llu,\n    \"count\": %llu,\n    \"%s\": [", name, ull(total), ull(count), list);
    for (u64 i = total - count; i < total; i++) {
        if (i != total - count) out.raw(",");
        entry(i);
    }
    out.raw("]\n  }");
}

static void add_dispatches(JsonText& out) {
    const u64 total = g_disp_tail_seq;
    add_tail(out, "dispatch_tail", "addrs", total, std::min<u64>(total, DISPATCH_TAIL_ENTRIES),
             [&](u64 i) { out.format("\"0x%08X\"", g_disp_tail[i % DISPATCH_TAIL_ENTRIES].address); });
    out.raw(",\n");
}

static void add_unknown_dispatches(JsonText& out) {
    const u64 total = psx_unknown_dispatch_total();
    add_tail(out, "unknown_dispatch_tail", "entries", total, std::min<u64>(total, 50), [&](u64 i) {
        const UnknownDispatch& d = *psx_unknown_dispatch_get(i);
        out.format("{\"seq\":%llu,\"addr\":\"0x%08X\",\"phys\":\"0x%08X\",\"ra\":\"0x%08X\",\"a0\":\"0x%08X\","
                   "\"a1\":\"0x%08X\",\"frame\":%u}",
                   ull(d.sequence), d.address, d.physical, d.ra, d.a0, d.a1, d.frame);
    });
    out.raw(",\n");
}

static void add_segment_misses(JsonText& out) {
    enum : u32 { MOST = 50 };
    u32 address[MOST], home[MOST], kind[MOST];
    u64 count[MOST];
    const u32 listed = psx_segment_miss_summary(address, home, count, kind, MOST);
    out.format("  \"segment_misses\": {\n    \"total\": %llu,\n    \"unique\": %u,\n    \"top\": [",
               ull(psx_segment_miss_total()), psx_segment_miss_unique());
    for (u32 i = 0; i < listed; i++)
        out.format("%s{\"pc\":\"0x%08X\",\"home\":\"0x%08X\",\"count\":%llu,\"kind\":\"%s\"}", i ? "," : "", address[i],
                   home[i], ull(count[i]), psx_segment_miss_kind_name(kind[i]));
    out.raw("]\n  },\n");
}

// --- The host's side ---

static void add_stack_profile(JsonText& out) {
    Ring<StackDepth>& ring = g_stack_profile;
    if (!ring.armed()) return;
    out.format("  \"stack_profile\": {\"now\":{\"f\":%u,\"kb\":%u},\"max_kb\":%u,", g_stack_now.frame, g_stack_now.kib,
               g_stack_deepest.kib);
    out.format("\"stride\":%u,\"count\":%llu,\"samples\":[", STACK_PROFILE_STRIDE, ull(ring.total() - ring.oldest()));
    for (u64 n = ring.oldest(); n < ring.total(); n++)
        out.format("%s{\"f\":%u,\"kb\":%u}", n == ring.oldest() ? "" : ",", ring.get(n)->frame, ring.get(n)->kib);
    out.raw("]},\n");
}

// Adds members that readers of the report expect, but that stay empty. Interpreted blocks aren't recorded, and functions are in
// dispatch_tail.
static void add_unrecorded(JsonText& out) {
    out.raw("  \"recursion_func\": \"0x00000000\",\n");
    out.raw("  \"recent_fn\": {\"total\":0,\"count\":0,\"addrs\":[]},\n");
    out.format("  \"dirty_block_tail\": {\"total\":%llu,\"count\":0,\"entries\":[]},\n", ull(g_dirty_ram_blocks_run));
}

static void add_overlays(JsonText& out) {
    const OverlayCounters c = overlay_loader_get_counters();
    out.format("  \"overlay_loader\": {\"active\":%d,\"registered\":%llu,\"valid_count\":%llu,",
               overlay_loader_get_native_exec(), ull(c.functions), ull(c.loaded));
    out.format("\"regions_checked\":%llu,\"invalidations\":%llu,\"disp_native\":%llu,", ull(c.compared), ull(c.replaced),
               ull(c.found));
    out.format("\"disp_interp\":%llu,\"loads\":%u}\n", ull(c.unfit), overlay_loader_library_count(true));
}

// --- The whole report ---

static void write_last_run(const JsonText& out) { write_report_file("psx_last_run_report.json", {{out.text(), out.length()}}); }

void psx_crash_trace_dump(const char* reason, const CrashInfo* crash) {
    JsonText out(s_buffer, sizeof s_buffer);
    add_header(out, reason);
    if (crash) report_fault(out, *crash);
    report_guest(out, debug_cpu_ptr, false);

    // Reading a broken stack may crash the program again, so what is known by now is written first.
    const size_t known = out.length();
    out.raw("  \"native_stack\": null\n}\n");
    write_last_run(out);
    out.rewind(known);
    report_native_stack(out, crash);
    add_dispatches(out);
    add_unknown_dispatches(out);
    add_segment_misses(out);
    add_stack_profile(out);
    add_unrecorded(out);
    add_overlays(out);
    out.raw("}\n");
    write_last_run(out);
}
