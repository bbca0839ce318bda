// Records what the movie decoder does, for reports and debuggers.
#include "runtime/core/events.h"
#include "runtime/devices/mdec/mdec_debug.h"
#include "runtime/devices/mdec/mdec_local.h"

static Ring<MdecEvent> s_events;

Ring<MdecEvent>& mdec_debug_events() { return s_events; }

bool mdec_debug_arm(bool on) {
    if (on) return s_events.arm(4096);
    s_events.disarm();
    return true;
}

MdecDebugState mdec_debug_state() {
    constexpr u32 STATUS_PORT = 0x1F801824;
    const MdecState& s = g_mdec;
    return {s.command, mdec_read(STATUS_PORT), s.codes_expected, s.codes_received, s.out_len,       s.out_pos,
            s.depth,   s.out_signed,           s.out_bit15,      s.dma_in_enable,  s.dma_out_enable};
}

void mdec_trace(MdecEventKind kind, u32 value) {
    if (!s_events.armed()) return;
    const MdecReport& report = mdec_report();
    s_events.push({kind, value, u32(interrupts_vblank_count()), mdec_debug_state(), report.blocks_done, report.blocks_started,
                   report.result, report.underflows});
}
