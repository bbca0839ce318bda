#include "runtime/core/traps.h"

#include "common/log.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/misses.h"
#include "runtime/core/threads.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"

#include "runtime/diagnostics/dispatch_trace.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

enum : u32 { SR_MODE_STACK = 0x3F, SR_INTERRUPTS_ON = 1, SR_IM2 = 0x400, SR_ROM_VECTORS = 1 << 22 };
enum : u32 { CAUSE_DELAY_SLOT = 1u << 31, CAUSE_COPROCESSOR = 3 << 28, CAUSE_CODE = 0x7C };

const CPUState* debug_cpu_ptr;

// --- Fatal errors ---

const char* g_psx_fatal_reason;
void (*g_psx_report_halt)(const char* reason);
void (*g_psx_stop_drawing)();
void (*g_psx_show_halt)(HaltCause cause);

void psx_fatal_halt(const char* message, HaltCause cause) {
    static bool s_halted;
    if (!s_halted) {
        s_halted = true;
        g_psx_fatal_reason = message ? message : "(fatal)";
        log_error("%s", g_psx_fatal_reason);
        if (g_psx_report_halt) g_psx_report_halt(g_psx_fatal_reason);
        if (g_psx_stop_drawing) g_psx_stop_drawing();
        if (g_psx_show_halt) g_psx_show_halt(cause);
    }
    exit(1);
}

void trap_crash(const char* text, HaltCause cause) {
    write_report_file("psx_crash.txt", {text, "\n"});
    psx_fatal_halt(text, cause);
}

void trap_crashf(const char* format, ...) {
    static char text[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    trap_crash(text);
}

void trap_jump_to_null(const CPUState* ctx) {
    g_debug_block_pc = 0; // so that reports show 0 as the guest's address
    trap_crashf("jump to address 0, ra 0x%08X", ctx->gpr[31]);
}

// --- Exceptions ---

u32 psx_enter_exception(CPUState* ctx, ExceptionCode code, u32 epc, bool in_delay_slot) {
    u32 &sr = ctx->cop0[COP0_SR], &cause = ctx->cop0[COP0_CAUSE];
    ctx->cop0[COP0_EPC] = epc;
    cause =
        (cause & ~(CAUSE_DELAY_SLOT | CAUSE_COPROCESSOR | CAUSE_CODE)) | code << 2 | (in_delay_slot ? CAUSE_DELAY_SLOT : 0u);
    u32 vector = sr & SR_ROM_VECTORS ? 0xBFC00180 : 0x80000080;
    sr = (sr & ~SR_MODE_STACK) | (sr << 2 & 0x3C);
    // A load's shadow ends here, because its length is only known for the code that would have followed.
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_pending = NO_LOAD;
    // If the handler itself faults, the guest is in an endless loop, but guest time still has to pass.
    if (epc == vector) psx_cyc_charge(1);
    return vector;
}

u32 psx_enter_no_coprocessor(CPUState* ctx, u32 number, u32 epc, bool in_delay_slot) {
    u32 vector = psx_enter_exception(ctx, NO_COPROCESSOR, epc, in_delay_slot);
    ctx->cop0[COP0_CAUSE] |= number << 28;
    return vector;
}

// --- The program's own fault handlers ---

// Returns whether the address is in a program's memory. The kernel has the ROM and the first 64 KiB, except for some room that
// it leaves to programs that hook into it.
static bool is_program_memory(u32 address) {
    enum : u32 { HOOKS = 0xDF80, HOOKS_END = 0xE000, USER_RAM = 0x10000 };
    u32 p = physical_address(address);
    return (p >= HOOKS && p < HOOKS_END) || (p >= USER_RAM && p < BIOS_ROM);
}

static bool vector_is_replaced() {
    enum : u32 { VECTOR = 0x80000080, LUI_K0 = 0x3C1A };
    u32 high = psx_guest_read_word(VECTOR), low = psx_guest_read_word(VECTOR + 4);
    return high && (high >> 16 != LUI_K0 || is_program_memory((high << 16) + (u32)(i32)(i16)low));
}

static bool chain_has_programs_handler() {
    enum : u32 { CHAINS = 0x80000100, CHECK = 8, LONGEST = 16 };
    u32 element = psx_guest_read_word(psx_guest_read_word(CHAINS));
    for (u32 i = 0; element && i < LONGEST; i++, element = psx_guest_read_word(element))
        if (is_program_memory(psx_guest_read_word(element + CHECK))) return true;
    return false;
}

static bool has_exception_event() {
    enum : u32 { EVENTS = 0x80000120, SIZE = EVENTS + 4, EVENT_BYTES = 0x1C, MOST = 0x10000 };
    enum : u32 { CLASS_EXCEPTION = 0xF0000010, WAITING = 0x2000, SPEC_HANDLER = 0x1000 };
    u32 event = psx_guest_read_word(EVENTS), size = std::min<u32>(psx_guest_read_word(SIZE), MOST);
    for (u32 end = event + size; event != end && end - event >= EVENT_BYTES; event += EVENT_BYTES)
        if (psx_guest_read_word(event) == CLASS_EXCEPTION && psx_guest_read_word(event + 4) == WAITING &&
            psx_guest_read_word(event + 8) == SPEC_HANDLER)
            return true;
    return false;
}

bool psx_program_handles_faults() {
    enum : u32 { UNRESOLVED_EXCEPTION = 0x80000300 }; // entry 0x40 of table A, called if nothing handles an exception
    return vector_is_replaced() || is_program_memory(psx_guest_read_word(UNRESOLVED_EXCEPTION)) ||
           chain_has_programs_handler() || has_exception_event();
}

// --- SYSCALL and BREAK ---

static int enter_kernel(CPUState* ctx) {
    if (psx_guest_read_word(0x80000080) == 0) trap_crashf("SYSCALL %u with no handler @ PC=0x%08X", ctx->gpr[4], ctx->pc);
    ctx->pc = psx_enter_exception(ctx, SYSTEM_CALL, ctx->pc, false);
    return 1;
}

// Handles entering and leaving a critical section, and changing threads. All other calls go to the guest's kernel.
int psx_syscall(CPUState* ctx) {
    u32 &sr = ctx->cop0[COP0_SR], function = vector_is_replaced() ? 0 : ctx->gpr[4];
    if (function == 3 && psx_can_change_thread(ctx, ctx->gpr[5])) return psx_change_thread(ctx, ctx->gpr[5]);
    if (function != 1 && function != 2) return enter_kernel(ctx);
    if (function == 1) {
        ctx->gpr[2] = sr & SR_INTERRUPTS_ON;
        sr &= ~SR_INTERRUPTS_ON;
    } else {
        sr |= SR_INTERRUPTS_ON | SR_IM2;
        psx_next_service_cycle = 0; // an interrupt may have been waiting until interrupts are enabled
    }
    ctx->pc = 0;
    return 0;
}

void psx_break(CPUState* ctx, u32 code, u32 pc) {
    ctx->pc = pc;
    trap_crashf("BREAK @ PC=0x%08X, code=0x%05X", pc, code);
}

// --- Addresses without code ---

// Raises the exception that the instruction at the address, or the one in its delay slot, causes. Returns the next address.
static u32 enter_fault(CPUState* ctx, u32 address) {
    u32 word = 0;
    bool is_code = psx_peek_code(address, &word);
    bool in_slot = is_code && is_control_transfer({word});
    if (in_slot) psx_peek_word(address + 4, &word);
    if (!is_code) return psx_enter_exception(ctx, FETCH_ERROR, address, false);
    psx_icache_fetch(ctx, address); // translated code has already done so if a block begins here
    if (in_slot) psx_icache_fetch(ctx, address + 4);

    // Coprocessors 1 and 3 don't exist. When they are switched on, their instructions do nothing, except that they still
    // cause an exception in a delay slot.
    u32 kind = word >> 28, coprocessor = word >> 26 & 3;
    bool is_theirs = (kind == 4 || kind == 0xC || kind == 0xE) && (coprocessor & 1); // COPn, LWCn, SWCn
    if (!is_theirs) return psx_enter_exception(ctx, UNKNOWN_INSTRUCTION, address, in_slot);
    if (ctx->cop0[COP0_SR] >> 28 >> coprocessor & 1 && !in_slot) return address + 4;
    return psx_enter_no_coprocessor(ctx, coprocessor, address, in_slot);
}

namespace {

struct Report {
    char text[16 * 1024];
    size_t at;
    __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
        va_list args;
        va_start(args, format);
        int written = vsnprintf(text + at, sizeof text - at, format, args);
        va_end(args);
        at = std::min(at + (size_t)std::max(written, 0), sizeof text - 1);
    }
};
Report s_report;

void add_places_in_ram(u32 value) {
    s_report.add("\n  RAM scan for 0x%08X:\n", value);
    u32 found = 0;
    for (u32 at = 0, word; at < g_psx_ram_size && found < 16; at += 4) {
        memcpy(&word, g_psx_ram + at, 4);
        if (word == value && ++found) s_report.add("    RAM[0x%08X] = 0x%08X\n", 0x80000000 | at, word);
    }
    if (!found) s_report.add("    (not found in live PSX RAM)\n");
}

[[noreturn]] void misaligned_target(const CPUState* ctx, u32 address, u32 physical) {
    const u32* r = ctx->gpr;
    const struct {
        const char* name;
        u32 value;
    } rows[] = {{"aligned form: ", address & ~3u},
                {"physical:     ", physical},
                {"cpu->pc:      ", ctx->pc},
                {"$ra:          ", r[31]},
                {"$t9:          ", r[25]},
                {"$v0:          ", r[2]},
                {"$a0:          ", r[4]},
                {"$a1:          ", r[5]},
                {"$a2:          ", r[6]},
                {"$a3:          ", r[7]},
                {"COP0_EPC:     ", ctx->cop0[COP0_EPC]},
                {"COP0_SR:      ", ctx->cop0[COP0_SR]},
                {"COP0_Cause:   ", ctx->cop0[COP0_CAUSE]}};
    s_report.at = 0;
    s_report.add("DISPATCH FATAL: misaligned target 0x%08X\n", address);
    for (auto& row : rows) s_report.add("  %s0x%08X\n", row.name, row.value);
    int count = (int)std::min<u64>(g_disp_tail_seq, 32);
    s_report.add("\n  dispatch_tail (last %d of %llu):\n", count, (unsigned long long)g_disp_tail_seq);
    for (int i = 0; i < count; i++)
        s_report.add("    [%3d] 0x%08X\n", i, g_disp_tail[(g_disp_tail_seq - count + i) % DISPATCH_TAIL_ENTRIES].address);
    add_places_in_ram(address);
    add_places_in_ram(address & ~3u);
    fputs(s_report.text, stderr);
    trap_crash(s_report.text);
}

bool unknown_addresses_are_fatal() {
    static const bool fatal = env_on("PSX_FAIL_FAST_UNKNOWN_DISPATCH", true);
    return fatal;
}

} // namespace

void psx_unknown_dispatch(CPUState* ctx, u32 address, u32 physical) {
    const u32* r = ctx->gpr;
    ctx->pc = address; // for reports
    if (address & 3) misaligned_target(ctx, address, physical);
    if (psx_program_handles_faults()) {
        const u32 next = enter_fault(ctx, address);
        psx_block_end(ctx, next);
        ctx->pc = next;
        return;
    }
    psx_unknown_dispatch_record(address, physical, r[31], r[4], r[5]);
    if (unknown_addresses_are_fatal()) {
        static char text[512];
        snprintf(text, sizeof text,
                 "FAIL-FAST unknown dispatch: addr=0x%08X phys=0x%08X ra=0x%08X a0=0x%08X a1=0x%08X — see "
                 "psx_last_run_report.json\n(toveliler discovery gap: if addr is BIOS ROM, seed it — toveliler/seeds/ — and "
                 "regen; PSX_FAIL_FAST_UNKNOWN_DISPATCH=0 to survive-and-log instead)\n",
                 address, physical, r[31], r[4], r[5]);
        text[255] = 0;
        trap_crash(text);
    }
    ctx->pc = r[31] == address ? 0 : r[31]; // as if a function had returned; 0 ends the run
}
