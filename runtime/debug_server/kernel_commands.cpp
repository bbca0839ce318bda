// The guest's kernel: which one it is, its threads, events and console, and what was called most.
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/thread_trace.h"
#include "runtime/frame/guest_tty.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/include/bios_backend.h"
#include "runtime/memory/memory.h"

#include <map>
#include <vector>

static void tell_image(const DebugRequest&, DebugReply& reply) {
    const PsxBiosImage& image = psx_bios_image;
    reply.text("image_id", image.image_id).text("sha256", image.sha256).hex("crc32", image.crc32);
    reply.number("size", image.size).number("bundled", image.bundled).hex("kbless_ram_lo", image.kbless_ram_lo);
    reply.hex("kbless_ram_hi", image.kbless_ram_hi).hex("kbless_rom_off", image.kbless_rom_off);
    reply.hex("shell_entry_phys", image.shell_entry_phys).hex("deliver_event_ret", image.deliver_event_ret);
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

// How often the guest called each function of the kernel's tables, as far as hle_dump still has the calls.
static void count_calls(const DebugRequest& request, DebugReply& reply) {
    psx_hle_ring_arm();
    const int index = request.number("index", -1), table = request.number("table", -1);
    const u64 total = psx_hle_ring_seq();
    std::map<std::pair<u32, u32>, u64> counts;
    for (u64 n = total - std::min<u64>(total, BIOS_CALL_RECORDS); n < total; n++) {
        const BiosCall* call = psx_hle_ring_entry(n);
        const bool wanted =
            call && (index < 0 || call->function == u32(index)) && (table < 0 || call->vector == u32(table));
        if (wanted) counts[{call->vector, call->function}] += 1 + call->repeat;
    }
    reply.number("total", i64(total)).number("unique", i64(counts.size())).array("counts");
    for (const auto& [call, count] : counts)
        reply.object().hex("table", call.first, 2).hex("index", call.second, 2).number("count", i64(count)).close();
}

static void tell_events(const DebugRequest&, DebugReply& reply) {
    enum : u32 { TABLE = 0x120, BYTES = 0x124, BLOCK_BYTES = 28, MOST = 32 };
    const u32 base = psx_guest_read_word(TABLE), bytes = psx_guest_read_word(BYTES);
    const u32 count = std::min<u32>(bytes / BLOCK_BYTES, MOST);
    reply.object("snapshot").hex("evcb_base", base).number("evcb_total_bytes", bytes).number("entry_count", count);
    reply.number("frame", i64(interrupts_vblank_count())).array("entries");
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

// --- Threads: recorded from the first question on ---------------------------------------------------------------------

static void show_thread_event(DebugReply& reply, u64 n, const ThreadEvent& e) {
    reply.object().number("seq", i64(n)).number("cycle", i64(e.cycle)).number("kind", e.kind);
    reply.text("name", thread_event_name(e.kind)).hex("current_tcb", e.current).hex("target_tcb", e.target);
    reply.hex("target_pc", e.pc).hex("func", e.function).hex("store_pc", e.store_pc).hex("ra", e.ra).hex("sp", e.sp);
    reply.hex("a0", e.a0).hex("a1", e.a1).hex("sr", e.status).hex("epc", e.epc).hex("istat", e.i_stat);
    reply.hex("imask", e.i_mask).number("frame", e.frame).number("in_exc", e.in_exception).close();
}

void add_latest_thread_events(DebugReply& reply, const char* key, int count) {
    add_latest(reply, key, thread_trace(), count, show_thread_event);
}

static void list_threads(const DebugRequest& request, DebugReply& reply) {
    thread_trace_arm();
    const DebugRange frames = frames_wanted(request);
    const int kind = request.number("kind", -1);
    u32 thread = 0;
    request.word("tcb", &thread);
    list_latest(reply, thread_trace(), request.number("count", 200, 0, THREAD_EVENTS),
                [&](u64 n, const ThreadEvent& e) {
                    const bool is_it = !thread || e.current == thread || e.target == thread;
                    if (!is_it || (kind >= 0 && u32(kind) != e.kind) || !frames.holds(e.frame)) return false;
                    show_thread_event(reply, n, e);
                    return true;
                });
}

static void list_contexts(const DebugRequest& request, DebugReply& reply) {
    thread_trace_arm();
    list_backwards(reply, thread_trace(), request.number("count", 64, 0, 256), [&](u64 n, const ThreadEvent& e) {
        if (e.kind != THREAD_SAVE && e.kind != THREAD_RESTORE) return false;
        reply.object().number("seq", i64(n)).number("frame", e.frame).text("op", thread_event_name(e.kind));
        reply.hex("tcb", e.target).hex("resume_pc", e.pc).hex("sp", e.sp).hex("ra", e.ra).hex("sr", e.status);
        reply.hex("epc", e.epc).close();
        return true;
    });
}

static void clear_threads(const DebugRequest&, DebugReply&) { empty_ring(thread_trace()); }

static const DebugCommand s_commands[] = {{"bios_info", tell_image},
                                          {"guest_tty_dump", tell_console},
                                          {"bioscall_dump", count_calls},
                                          {"evcb_snapshot", tell_events},
                                          {"thread_trace", list_threads},
                                          {"thread_ctx_ring", list_contexts},
                                          {"thread_trace_clear", clear_threads}};
const DebugFamily KERNEL_COMMANDS = s_commands;
