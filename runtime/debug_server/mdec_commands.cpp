// Debug commands for the movie decoder: its state, and what it did recently.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/mdec/mdec_debug.h"

static void tell_state(const DebugRequest&, DebugReply& reply) {
    const MdecDebugState state = mdec_debug_state();
    const MdecReport& report = mdec_report();
    reply.hex("command", state.command).number("expected_halfwords", state.codes_expected);
    reply.number("input_count", state.codes_received).number("output_size", state.output_bytes);
    reply.number("output_pos", state.output_position).number("output_depth", state.depth);
    reply.number("output_signed", state.is_signed).number("output_bit15", state.bit15);
    reply.number("busy", state.status >> 29 & 1).number("input_full", state.status >> 30 & 1);
    reply.number("enable_dma_in", state.dma_in).number("enable_dma_out", state.dma_out);
    reply.hex("last_status", state.status).number("decode_macroblocks", report.blocks_done);
    reply.number("decode_blocks", report.blocks_started).number("decode_stop_reason", report.result);
    reply.number("decode_input_pos", report.codes_used).number("decode_input_end", report.codes);
    reply.number("dma_in_words", report.dma_in_words).number("dma_out_words", report.words_read);
    reply.number("dma_read_underflows", report.underflows);
    reply.number("trace_total", i64(mdec_debug_events().total()));
}

static const char* name_of(MdecEventKind kind) {
    switch (kind) {
    case MDEC_RESET: return "reset";
    case MDEC_CONTROL: return "ctrl_write";
    case MDEC_COMMAND_BEGINS: return "cmd_begin";
    case MDEC_COMMAND_DONE: return "cmd_done";
    case MDEC_DECODED: return "decode_done";
    case MDEC_DMA_IN_START: return "dma_in_start";
    case MDEC_DMA_IN_END: return "dma_in_end";
    case MDEC_DMA_OUT_START: return "dma_out_start";
    case MDEC_DMA_OUT_END: return "dma_out_end";
    case MDEC_DRAINED: return "output_drained";
    case MDEC_UNDERFLOW: return "read_underflow";
    }
    return "unknown";
}

static void list_events(const DebugRequest& request, DebugReply& reply) {
    Ring<MdecEvent>& ring = mdec_debug_events();
    const u64 total = ring.total();
    RingList how = {request.number("count", 256, 1, 4096), FIRST_ONES};
    how.first = std::max(request.big_number("seq_lo", total - std::min<u64>(total, 256)), ring.oldest());
    how.end = std::min(request.big_number("seq_hi", total), total);
    reply.number("seq_lo", i64(how.first)).number("seq_hi", i64(how.end));
    list_ring(reply, ring, how, EVERY_ENTRY, [](DebugReply& to, u64 n, const MdecEvent& e) {
        to.object().number("seq", i64(n)).number("frame", e.frame).text("kind", name_of(e.kind));
        to.hex("value", e.value).hex("command", e.state.command);
        to.number("input_count", e.state.codes_received).number("expected_halfwords", e.state.codes_expected);
        to.number("output_size", e.state.output_bytes).number("output_pos", e.state.output_position);
        to.number("macroblocks", e.macroblocks).number("blocks", e.blocks).number("stop_reason", e.result);
        to.number("underruns", e.underflows).close();
    });
}

static void clear_events(const DebugRequest&, DebugReply&) { empty_ring(mdec_debug_events()); }

static const DebugCommand s_commands[] = {
    {"mdec_state", tell_state}, {"mdec_trace", list_events}, {"mdec_trace_clear", clear_events}};
const DebugFamily MDEC_COMMANDS = s_commands;
