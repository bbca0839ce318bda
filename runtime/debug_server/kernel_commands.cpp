// Debug commands for the guest's kernel: which kernel it is, its console and events, and what the guest calls.
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/guest_tty.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/include/bios_backend.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"

#include <map>
#include <vector>

static void tell_image(const DebugRequest&, DebugReply& reply) {
    const PsxBiosImage& image = psx_bios_image;
    reply.text("image_id", image.image_id).text("sha256", image.sha256).hex("crc32", image.crc32);
    reply.number("size", image.size).number("bundled", image.bundled);
    reply.hex("kbless_ram_lo", image.kbless_ram_lo).hex("kbless_ram_hi", image.kbless_ram_hi);
    reply.hex("kbless_rom_off", image.kbless_rom_off).hex("shell_entry_phys", image.shell_entry_phys);
    reply.hex("deliver_event_ret", image.deliver_event_ret);
    const u32 loaded = memory_get_bios_checksum();
    reply.hex("image_wordsum", image.image_wordsum).hex("loaded_wordsum", loaded);
    reply.number("match", image.image_wordsum == loaded);
}

static void tell_console(const DebugRequest& request, DebugReply& reply) {
    std::vector<u8> text(size_t(request.number("tail", 4096, 0, 65536)));
    u64 total = 0;
    text.resize(size_t(psx_guest_tty_snapshot(text.data(), text.size(), &total)));
    reply.number("total", i64(total)).number("tail", i64(text.size())).bytes("hex", text.data(), text.size());
}

// --- Calls of kernel functions: recorded from the first request on ---

static RingView<const BiosCall* (*)(u64)> calls() { return {psx_hle_ring_seq(), BIOS_CALL_RECORDS, psx_hle_ring_entry}; }

// Selects the latest `tail` calls. The other conditions of the request then filter these.
static RingList latest_calls(int tail) {
    RingList how = {BIOS_CALL_RECORDS};
    how.first = calls().total() - std::min(calls().total(), u64(tail));
    return how;
}

static void list_calls(const DebugRequest& request, DebugReply& reply) {
    psx_hle_ring_arm();
    const int tail = request.number("tail", 0, 0, BIOS_CALL_RECORDS);
    const int fn = request.number("fn", -1), route = request.number("route", -1);
    const i64 since = request.number("since", -1);
    if (!tail) {
        reply.text("backend", psx_bios_hle_backend_name());
        reply.number("boot_skip", psx_bios_hle_boot_skip_enabled());
        reply.number("boot_turbo_active", psx_bios_hle_boot_turbo_active());
        reply.number("total", i64(calls().total()));
        return;
    }
    RingList how = latest_calls(tail);
    if (since >= 0) how.first = std::max(u64(since), calls().oldest());
    reply.number("start", i64(how.first));
    list_ring(
        reply, calls(), how,
        [=](u64, const BiosCall& call) { return (fn < 0 || u32(fn) == call.function) && (route < 0 || route == call.kind); },
        [](DebugReply& to, u64 n, const BiosCall& call) {
            to.object().number("seq", i64(n)).number("cycle", i64(call.cycle));
            to.number("cycle_last", i64(call.cycle_last)).hex("vec", call.vector, 1);
            to.hex("fn", call.function, 2).hex("a0", call.a0).hex("a1", call.a1).hex("a2", call.a2);
            to.hex("a3", call.a3).hex("ra", call.ra).hex("v0", call.v0).number("repeat", call.repeat);
            to.hex("tcb", call.thread).number("exc", call.in_exception).number("route", call.kind).close();
        });
    reply.number("truncated", reply.is_full());
}

// Counts how often the guest called each function. If the request has "tail", lists the latest calls instead.
static void count_calls(const DebugRequest& request, DebugReply& reply) {
    psx_hle_ring_arm();
    const int index = request.number("index", -1), table = request.number("table", -1);
    const int tail = request.number("tail", 0, 0, BIOS_CALL_RECORDS);
    const auto wanted = [=](u64, const BiosCall& call) {
        return (index < 0 || call.function == u32(index)) && (table < 0 || call.vector == u32(table));
    };
    if (tail) {
        const RingList how = latest_calls(tail);
        reply.number("tail", i64(calls().total() - how.first));
        list_ring(reply, calls(), how, wanted, [](DebugReply& to, u64 n, const BiosCall& call) {
            to.object().number("seq", i64(n)).hex("table", call.vector, 2);
            to.hex("index", call.function, 2).hex("a0", call.a0).hex("a1", call.a1);
            to.hex("a2", call.a2).hex("a3", call.a3).hex("ra", call.ra).hex("current_func", call.caller);
            to.number("in_exc", call.in_exception).number("frame", call.frame).number("repeat", call.repeat).close();
        });
        return;
    }
    std::map<std::pair<u32, u32>, u64> counts;
    for (u64 n = calls().oldest(); n < calls().total(); n++)
        if (const BiosCall* call = psx_hle_ring_entry(n); call && wanted(n, *call))
            counts[{call->vector, call->function}] += 1 + call->repeat;
    reply.number("total", i64(calls().total())).number("unique", i64(counts.size())).array("counts");
    for (const auto& [call, count] : counts) {
        reply.object().hex("table", call.first, 2).hex("index", call.second, 2).number("count", i64(count));
        reply.close();
    }
}

// --- The kernel's state in memory ---

static void tell_events(const DebugRequest& request, DebugReply& reply) {
    enum : u32 { TABLE = 0x120, BYTES = 0x124, BLOCK_BYTES = 28, MOST = 32 };
    // Addresses in the kernel of the original console. Tools know the values by these names.
    enum : u32 { COUNTER_7514 = 0x7514, FLAG_755A = 0x755A, FLAG_75C0 = 0x75C0 };
    constexpr char TAKEN_BY_REQUEST[] = "\"seq\":18446744073709551615,\"fn_entry_seq\":18446744073709551615,\"tag\":\"entry\"";
    const u32 base = psx_guest_read_word(TABLE), bytes = psx_guest_read_word(BYTES);
    const u32 count = std::min<u32>(bytes / BLOCK_BYTES, MOST);
    const u32* gpr = request.cpu->gpr;
    reply.object("snapshot").members(TAKEN_BY_REQUEST).hex("evcb_base", base).number("evcb_total_bytes", bytes);
    reply.number("entry_count", count).hex("a0", gpr[4]).hex("a1", gpr[5]).hex("v0", gpr[2]);
    reply.number("counter_7514", psx_guest_read_word(COUNTER_7514)).hex("flag_755A", psx_guest_read_byte(FLAG_755A));
    reply.hex("flag_75C0", psx_guest_read_word(FLAG_75C0)).number("frame", i64(interrupts_vblank_count())).array("entries");
    for (u32 i = 0; i < count; i++) {
        reply.object().number("i", i);
        u32 at = base + i * BLOCK_BYTES;
        for (const char* key : {"class", "status", "spec", "mode", "fhandler"}) {
            reply.hex(key, psx_guest_read_word(at));
            at += 4;
        }
        reply.close();
    }
}

static void tell_kernel_code(const DebugRequest&, DebugReply& reply) {
    KernelBlessStats s;
    psx_kernel_bless_stats(&s);
    reply.number("entries", s.bodies).number("clean", i64(s.blessed)).number("mismatch", i64(s.mismatches));
    reply.number("native_hits", i64(s.native_hits)).number("verifies", i64(s.verifies));
    reply.number("invalidations", i64(s.invalidations)).number("patch_ranges", s.patch_ranges);
    reply.number("patch_skips", i64(s.patch_skips));
}

static const DebugCommand s_commands[] = {{"bios_info", tell_image},      {"guest_tty_dump", tell_console},
                                          {"bioscall_dump", count_calls}, {"evcb_snapshot", tell_events},
                                          {"hle_dump", list_calls},       {"kernel_bless", tell_kernel_code}};
const DebugFamily KERNEL_COMMANDS = s_commands;
