// Debug commands for guest memory, registers, and watched bytes.
#include "common/log.h"
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/memory/memory.h"

// --- Memory ---
// Memory is read in the same way as by the guest, so reading a device register has its side effects.

static void read_ram(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    const int length = request.number("len", 1, 1, int(g_psx_ram_size));
    reply.hex("addr", address).number("len", length);
    reply.bytes("hex", size_t(length), [=](size_t i) { return u8(psx_guest_read_byte(address + u32(i))); });
}

static void write_ram(const DebugRequest& request, DebugReply& reply) {
    u32 address, value;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    if (!request.word("val", &value)) return reply.fail("missing val");
    psx_host_write_byte(address, value & 0xFF);
}

static void read_words(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    const int count = request.number("count", 16, 1, 256);
    address &= ~3u;
    reply.hex("addr", address).array("words");
    for (int i = 0; i < count; i++) reply.hex(nullptr, psx_guest_read_word(address + 4 * u32(i)));
}

// --- Registers ---

static void read_registers(const DebugRequest& request, DebugReply& reply) {
    const CPUState& cpu = *request.cpu;
    reply.number("frame", i64(interrupts_vblank_count())).array("gpr");
    for (u32 i = 0; i < 32; i++) reply.hex(nullptr, cpu.gpr[i]);
    reply.close().hex("hi", cpu.hi).hex("lo", cpu.lo).hex("cop0_sr", cpu.cop0[COP0_SR]);
    reply.hex("cop0_cause", cpu.cop0[COP0_CAUSE]).hex("cop0_epc", cpu.cop0[COP0_EPC]).hex("i_stat", i_stat);
    reply.hex("i_mask", i_mask).hex("pc", request.pc);
}

// --- Watchpoints: compared once a frame, changes go to standard error ---

static struct Watchpoint {
    u32 address;
    u8 value;
    bool active;
} s_watchpoints[8];

void check_watchpoints(u32 frame) {
    for (Watchpoint& point : s_watchpoints) {
        if (!point.active) continue;
        const u8 now = u8(psx_guest_read_byte(point.address));
        if (now == point.value) continue;
        log_plain_error(R"({"event":"watchpoint","addr":"0x%08X","old":"0x%02X","new":"0x%02X","frame":%u})", point.address,
                        point.value, now, frame);
        point.value = now;
    }
}

static void watch(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    for (Watchpoint& point : s_watchpoints) {
        if (point.active) continue;
        point = {address, u8(psx_guest_read_byte(address)), true};
        reply.number("slot", &point - s_watchpoints).hex("addr", address);
        return;
    }
    reply.fail("all watchpoint slots full (max 8)");
}

static void unwatch(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    for (Watchpoint& point : s_watchpoints) {
        if (!point.active || point.address != address) continue;
        point.active = false;
        return;
    }
    reply.fail("watchpoint not found");
}

static const DebugCommand s_commands[] = {
    {"read_ram", read_ram},
    {"dump_ram", read_ram},
    {"write_ram", write_ram},
    {"mem_words", read_words},
    {"get_registers", read_registers},
    {"watch", watch},
    {"unwatch", unwatch},
};
const DebugFamily MEMORY_COMMANDS = s_commands;
