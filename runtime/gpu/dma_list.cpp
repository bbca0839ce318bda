#include "runtime/gpu/dma_list.h"

#include <algorithm>

namespace {

enum Phase : u8 { INACTIVE, HEADER, PACKET, PAYLOAD };

} // namespace

constexpr u32 LIST_END = 0xFFFFFF, BEYOND_RAM = 0x800000;

void dma_gpu_ll_start(DmaGpuLinkedList* walk, u32 addr, u32 node_cap) {
    *walk = {};
    walk->active = 1;
    walk->phase = HEADER;
    walk->start_addr = walk->node_addr = addr;
    walk->wait = 1;
    walk->node_cap = node_cap;
    walk->empty_nodes = -1;
}

void dma_gpu_ll_cancel(DmaGpuLinkedList* walk) { *walk = {}; }

u32 dma_gpu_ll_cycles_to_event(const DmaGpuLinkedList* walk) {
    if (!walk->active) return 0xFFFFFFFF;
    return walk->wait ? walk->wait : 1;
}

static u32 mapped(const DmaGpuLlOps* ops, void* ctx, u32 addr) { return ops->map_addr ? ops->map_addr(ctx, addr) : addr; }

static int wanted(const DmaGpuLinkedList* walk, const DmaGpuLlOps* ops, void* ctx) {
    return !ops->begin_packet || ops->begin_packet(ctx, walk->node_addr, walk->node_words);
}

static void end_walk(DmaGpuLinkedList* walk, const DmaGpuLlOps* ops, void* ctx, u8 failed) {
    walk->active = 0;
    walk->phase = INACTIVE;
    walk->wait = 0;
    walk->failed = failed;
    if (ops->on_done) ops->on_done(ctx, failed);
}

static void next_node(DmaGpuLinkedList* walk, const DmaGpuLlOps* ops, void* ctx) {
    if (walk->next_addr == LIST_END) return end_walk(walk, ops, ctx, 0);
    const u32 next = mapped(ops, ctx, walk->next_addr);
    // A link beyond RAM ends the list, unless it is mapped to the host's memory.
    if (walk->next_addr & ~next & BEYOND_RAM) return end_walk(walk, ops, ctx, 0);
    walk->phase = HEADER;
    walk->node_addr = next;
    walk->wait = 1;
}

// A callback may cancel the walk or start another one. Either changes the phase, which each step checks after the call.

static void read_header(DmaGpuLinkedList* walk, const DmaGpuLlOps* ops, void* ctx) {
    if (walk->nodes >= walk->node_cap) return end_walk(walk, ops, ctx, 1);
    const u32 addr = mapped(ops, ctx, walk->node_addr);
    const u32 header = ops->read_word(ctx, addr);
    walk->nodes++;
    walk->words++;
    walk->node_words = header >> 24;
    walk->word_index = 0;
    walk->next_addr = header & LIST_END;
    walk->phase = PACKET;
    walk->emit = 1;
    if (ops->on_header) ops->on_header(ctx, addr, header);
    if (walk->phase != PACKET || walk->node_words) return; // the packet begins in the same cycle as its header

    walk->empty_nodes++;
    const int emit = wanted(walk, ops, ctx);
    if (walk->phase != PACKET) return;
    walk->emit = u8(emit != 0);
    next_node(walk, ops, ctx);
}

static void begin_packet(DmaGpuLinkedList* walk, const DmaGpuLlOps* ops, void* ctx) {
    const int emit = wanted(walk, ops, ctx);
    if (walk->phase != PACKET) return;
    walk->emit = u8(emit != 0);
    walk->phase = PAYLOAD;
    walk->wait = 1;
}

static void hand_on_word(const DmaGpuLlOps* ops, void* ctx, u32 unmapped) {
    const u32 addr = mapped(ops, ctx, unmapped), word = ops->read_word(ctx, addr);
    if (ops->on_word) ops->on_word(ctx, addr, word);
}

// Reads payload words. The cycle of the first word has already been counted. Returns how many of the remaining `cycles` the
// other words took.
static u32 read_payload(DmaGpuLinkedList* walk, u32 cycles, const DmaGpuLlOps* ops, void* ctx) {
    const u32 addr = walk->node_addr + 4 + 4 * walk->word_index;
    u32 further = std::min(cycles, walk->node_words - walk->word_index - 1);
    if (walk->emit) {
        if (!ops->on_words || !ops->on_words(ctx, addr, 1 + further)) {
            further = 0;
            hand_on_word(ops, ctx, addr);
        }
        if (walk->phase != PAYLOAD) return further;
    }
    walk->word_index += 1 + further;
    walk->words += 1 + further;
    walk->wait = 1;
    if (walk->word_index >= walk->node_words) next_node(walk, ops, ctx);
    return further;
}

// Runs the next step. `cycles` are the cycles that are left after the one for which this step has waited. Returns how many of
// them the step used.
static u32 step(DmaGpuLinkedList* walk, u32 cycles, const DmaGpuLlOps* ops, void* ctx) {
    walk->wait = 0;
    switch (walk->phase) {
    case HEADER: read_header(walk, ops, ctx); break;
    case PACKET: begin_packet(walk, ops, ctx); break;
    case PAYLOAD: return read_payload(walk, cycles, ops, ctx);
    default: end_walk(walk, ops, ctx, 1);
    }
    return 0;
}

void dma_gpu_ll_advance(DmaGpuLinkedList* walk, u32 cycles, const DmaGpuLlOps* ops, void* ctx) {
    if (!cycles || !ops || !ops->read_word) return;
    while (walk->active) {
        if (cycles < walk->wait) {
            walk->wait -= cycles;
            return;
        }
        cycles -= walk->wait;
        cycles -= step(walk, cycles, ops, ctx);
    }
}
