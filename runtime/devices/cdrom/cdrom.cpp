// The CD-ROM drive's registers and interrupts, and what the drive does as guest time passes.
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/cdrom/cdrom_local.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/event_ring.h"

CdState g_cd;

namespace {

enum : u32 { ANSWER_DELAY = 5000, DEFERRED_DELAY = 500 };

// Bits of the status register at 0x1F801800. The lowest bits of that register contain the bank.
enum Ready : u8 {
    READY_PARAMETERS_EMPTY = 1 << 3,
    READY_PARAMETERS_FREE = 1 << 4,
    READY_ANSWER = 1 << 5,
    READY_DATA = 1 << 6,
    READY_BUSY = 1 << 7,
};

// --- Interrupts ---

bool irq_may_rise() { return g_cd.irq_flag & g_cd.irq_enable & 7 && !g_cd.irq_raised; }

void raise_due_interrupt() {
    if (!irq_may_rise() || psx_cycle_count < g_cd.irq_due) return;
    g_cd.irq_raised = true;
    psx_irq_raise(IRQ_CDROM, g_cd.irq_flag);
    cd_timing_raised();
    cd_trace('F', g_cd.irq_flag, 0);
}

void run_queued_command() {
    g_cd.queued.valid = false;
    g_cd.parameters = g_cd.queued.parameters;
    cd_execute(g_cd.queued.command);
}

bool second_answer_is_due() { return g_cd.second.active && psx_cycle_count >= g_cd.second.due; }

// Reports the next event that had to wait until the guest acknowledged the last interrupt.
void report_next() {
    if (g_cd.irq_flag) return;
    if (g_cd.lid.irq_pending)
        cd_report_lid_open();
    else if (second_answer_is_due())
        cd_finish_command();
    else if (g_cd.queued.valid)
        run_queued_command();
}

void present_deferred_sector() {
    if (!g_cd.deferred.due || psx_cycle_count < g_cd.deferred.due) return;
    g_cd.deferred.due = 0;
    // If another interrupt is pending, this one is scheduled again when the guest acknowledges that.
    if (g_cd.irq_flag || !g_cd.deferred.waiting) return;
    g_cd.deferred.waiting = false;
    cd_present_sector(g_cd.deferred.status, g_cd.deferred.slot);
}

void signal_end_of_sound() {
    for (bool* pending : {&g_cd.xa.end_pending, &g_cd.cdda.end_pending}) {
        if (!*pending || g_cd.irq_flag) continue;
        *pending = false;
        cd_interrupt(CD_DATA_END);
    }
}

// --- Registers ---

u8 read_status() {
    u8 ready = g_cd.bank;
    if (g_cd.parameters.count == 0) ready |= READY_PARAMETERS_EMPTY;
    if (g_cd.parameters.count < 16) ready |= READY_PARAMETERS_FREE;
    if (g_cd.answer_read < g_cd.answer.count) ready |= READY_ANSWER;
    if (cd_fifo_ready()) ready |= READY_DATA;
    if (g_cd.queued.valid) ready |= READY_BUSY;
    return ready;
}

u8 read_answer() { return g_cd.answer_read < g_cd.answer.count ? g_cd.answer.bytes[g_cd.answer_read++] : 0; }

u8 read_data() { return cd_fifo_ready() ? g_cd.fifo.data[g_cd.fifo.position++] : 0; }

void write_command(u8 command) {
    if (!g_cd.irq_flag) return cd_execute(command);
    g_cd.queued = {command, g_cd.parameters, true};
    g_cd.parameters.count = 0;
    cd_trace('Q', command, 0);
    cd_trace_command('Q', command, g_cd.queued.parameters);
    cd_log_command("QUEUE", command, g_cd.queued.parameters);
}

void write_request(u8 value) {
    g_cd.request = value;
    if (value & REQUEST_DATA)
        cd_fifo_load();
    else
        cd_fifo_empty();
}

void acknowledge(u8 value) {
    enum { CLEAR_PARAMETERS = 1 << 6 };
    g_cd.irq_flag &= ~(value & 0x1F);
    if (value & CLEAR_PARAMETERS) g_cd.parameters.count = 0;
    if (g_cd.deferred.waiting && !g_cd.deferred.due) g_cd.deferred.due = psx_cycle_count + DEFERRED_DELAY;
    report_next();
}

void write_register(u32 reg, u8 value) {
    switch (g_cd.bank << 4 | reg) {
    case 0x01: return write_command(value);
    case 0x02: return g_cd.parameters.add(value);
    case 0x03: return write_request(value);
    case 0x12: g_cd.irq_enable = value & 0x1F; return;
    case 0x13: return acknowledge(value);
    case 0x22: g_cd.volume_pending.left_to_left = value; return;
    case 0x23: g_cd.volume_pending.left_to_right = value; return;
    case 0x31: g_cd.volume_pending.right_to_right = value; return;
    case 0x32: g_cd.volume_pending.right_to_left = value; return;
    case 0x33:
        if (value & 0x20) g_cd.volume = g_cd.volume_pending;
    }
}

u32 cycles_until(u64 due) { return due > psx_cycle_count ? u32(std::min<u64>(due - psx_cycle_count, 0x7FFFFFFF)) : 0; }

} // namespace

void cd_interrupt(CdIrq kind, const u8* answer, i32 count) {
    g_cd.answer.count = g_cd.answer_read = 0;
    for (i32 i = 0; i < count; i++) g_cd.answer.add(answer[i]);
    if (g_cd.irq_flag) cd_trace('O', g_cd.irq_flag, kind);
    g_cd.irq_flag = kind;
    g_cd.irq_raised = false;
    g_cd.irq_due = psx_cycle_count + ANSWER_DELAY;
    cd_trace('I', kind, 0);
    if (!(kind & g_cd.irq_enable)) cd_trace('f', kind, g_cd.irq_enable);
    event_ring_record_aux(EVENT_DEQ, EVENT_CD_ANSWER, kind);
}

void cd_stop() {
    cd_read_stop();
    cd_play_stop();
    cd_xa_reset();
    g_cd.xa.end_pending = false;
    spu_cd_audio_reset();
}

void cdrom_init(const char* disc_path) {
    g_cd = {};
    g_cd.irq_enable = 0x1F;
    g_cd.target = g_cd.read.lba = -LEAD_IN;
    g_cd.last.lba = -1;
    g_cd.volume = g_cd.volume_pending = {0x80, 0, 0, 0x80};
    g_cd.divisor = g_cd.game_divisor = 1;
    g_cd.instant_rate = 32;
    cd_xa_reset();
    spu_cd_audio_reset();
    cd_warm_init();
    cd_disc_init(disc_path);
    cd_bursts_init();
    cd_debug_init();
    g_cd.status = cdrom_has_disc() ? STATUS_MOTOR : STATUS_LID_OPEN;
    cd_trace('N', 0, 0);
}

u32 cdrom_read(u32 address) {
    u8 value = 0;
    switch (address & 3) {
    case 0: value = read_status(); break;
    case 1: value = read_answer(); break;
    case 2: value = read_data(); break;
    case 3: value = g_cd.bank & 1 ? g_cd.irq_flag | 0xE0 : g_cd.irq_enable; break;
    }
    cd_trace('R', address, value);
    return value;
}

void cdrom_write(u32 address, u32 value) {
    cd_trace('W', address, value & 0xFF);
    if ((address & 3) == 0)
        g_cd.bank = value & 3;
    else
        write_register(address & 3, u8(value));
}

void cdrom_advance(u32 cycles) {
    cd_lid_advance();
    raise_due_interrupt();
    report_next();
    present_deferred_sector();
    cd_read_advance(cycles);
    cd_play_advance(cycles);
    signal_end_of_sound();
}

u32 cdrom_cycles_to_irq(u32 mask) {
    if (!(mask >> IRQ_CDROM & 1)) return NEVER;
    u32 next = std::min(cd_read_cycles_to_event(), g_cd.cdda.playing ? u32(std::max(g_cd.cdda.delay, 0)) : NEVER);
    const auto at = [&](u64 due) { next = std::min(next, cycles_until(due)); };
    if (irq_may_rise()) at(g_cd.irq_due);
    if (g_cd.deferred.due) at(g_cd.deferred.due);
    if (g_cd.lid.open) at(g_cd.lid.close_due);
    if (second_answer_is_due() ? !g_cd.irq_flag : g_cd.second.active) at(g_cd.second.due);
    const bool can_speak =
        !g_cd.irq_flag && (g_cd.queued.valid || g_cd.lid.irq_pending || g_cd.xa.end_pending || g_cd.cdda.end_pending);
    return can_speak ? 0 : next;
}
