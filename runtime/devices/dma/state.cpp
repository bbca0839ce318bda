// The DMA controller's section of a savestate.
#include "common/bytes.h"
#include "runtime/devices/dma/dma_local.h"

#include <initializer_list>

template <typename Io, typename State> static void fields(Io& io, State& dma) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    for (auto& c : dma.channels) each(c.madr, c.bcr, c.chcr);
    each(dma.dpcr, dma.dicr);
    for (int ch : {MDEC_IN, MDEC_OUT, CDROM}) {
        u8 reserved = 0;
        auto& t = dma.paced[ch];
        each(t.active, reserved, t.total, t.remaining, t.credit, t.start);
    }
    auto& l = dma.list;
    each(l.active, l.phase, l.emit, l.failed, l.start_addr, l.node_addr, l.next_addr, l.node_words, l.word_index, l.wait,
         l.nodes, l.node_cap, l.words, l.empty_nodes);
    for (auto& c : dma.countdown) each(c.active, c.words, c.cycles);
}

static bool parse(const u8* data, u32 size, DmaState& dma) {
    ByteReader in(data, size);
    dma = {};
    fields(in, dma);
    const DmaGpuLinkedList& list = dma.list;
    const bool in_packet = list.phase >= 2;
    const bool list_is_valid = list.active < 2 && list.phase < 4 && list.word_index + in_packet <= list.node_words &&
                               list.node_words < 256 && list.wait < 2 && list.node_cap <= DMA_MOST_NODES;
    return in.finished() && list_is_valid;
}

static u32 write_fields(u8* out, u32 capacity) {
    ByteWriter writer(out, capacity);
    fields(writer, g_dma);
    return u32(writer.size());
}

u32 dma_snapshot_bytes() { return write_fields(nullptr, 0); }
void dma_snapshot_write(u8* out) { write_fields(out, ~0u); }

bool dma_snapshot_validate(const u8* data, u32 size) {
    DmaState scratch;
    return parse(data, size, scratch);
}

bool dma_snapshot_read(const u8* data, u32 size) {
    DmaState loaded;
    if (!parse(data, size, loaded)) return false;
    dma_list_cancel();
    g_dma = loaded;
    return true;
}
