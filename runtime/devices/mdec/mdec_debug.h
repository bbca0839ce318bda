// The movie decoder's current state and its latest events, for reports and debuggers.
#pragma once

#include "common/ring.h"

struct MdecDebugState {
    u32 command, status;
    u32 codes_expected, codes_received; // halfwords of parameters that the command needs, and has received
    u32 output_bytes, output_position;
    u8 depth; // 0: 4 bits gray, 1: 8 bits gray, 2: 24 bits, 3: 15 bits
    bool is_signed, bit15;
    bool dma_in, dma_out; // whether DMA is enabled
};
MdecDebugState mdec_debug_state();

enum MdecEventKind : u8 {
    MDEC_RESET = 1,
    MDEC_CONTROL,
    MDEC_COMMAND_BEGINS,
    MDEC_COMMAND_DONE,
    MDEC_DECODED,
    MDEC_DMA_IN_START,
    MDEC_DMA_IN_END,
    MDEC_DMA_OUT_START,
    MDEC_DMA_OUT_END,
    MDEC_DRAINED,
    MDEC_UNDERFLOW // the guest read more words than there were
};
struct MdecEvent {
    MdecEventKind kind;
    u32 value; // depends on `kind`: a written value, a number of decoded bytes, or a number of words
    u32 frame;
    MdecDebugState state;
    u32 macroblocks, blocks, result, underflows; // results of the latest decode, as in MdecReport
};
// Starts or stops recording. Returns false if memory is short. Starting again empties the ring.
bool mdec_debug_arm(bool on);
Ring<MdecEvent>& mdec_debug_events();
void mdec_trace(MdecEventKind kind, u32 value); // also called by the DMA controller
