// Walks the linked list of drawing packets that the guest hands to DMA channel 2, in step with guest time:
// one cycle for each header, one for each payload word. The walker only depends on its callbacks.
#pragma once

#include "common/types.h"

// The state of a walk. The caller owns it, and may copy or save it, because every field is plain data.
struct DmaGpuLinkedList {
    u8 active;
    // What the next step does: 1 reads a header, 2 begins the node's packet, 3 reads payload words.
    u8 phase;
    u8 emit; // set if the payload of the current node is read and passed on
    u8 failed;
    u32 start_addr;
    u32 node_addr;
    u32 next_addr; // 24 bits; 0xFFFFFF ends the list
    u32 node_words;
    u32 word_index;
    u32 wait; // number of guest cycles until the next step
    u32 nodes;
    u32 node_cap;
    u32 words; // number of words read so far, including headers
    i32 empty_nodes;
};

// The callbacks of a walk. Only read_word is required.
//
// begin_packet returns whether the payload of the node is wanted. on_words gets as many words of payload at once as there are
// cycles for, with their address before mapping. If it returns 0, the next word goes through read_word and on_word instead.
struct DmaGpuLlOps {
    u32 (*map_addr)(void* ctx, u32 addr);
    u32 (*read_word)(void* ctx, u32 addr);
    void (*on_header)(void* ctx, u32 addr, u32 header);
    int (*begin_packet)(void* ctx, u32 addr, u32 word_count);
    void (*on_word)(void* ctx, u32 addr, u32 word);
    void (*on_done)(void* ctx, int failed);
    int (*on_words)(void* ctx, u32 addr, u32 count) = nullptr;
};

// Starts a walk at `addr`. It fails after node_cap nodes, because a list may be linked in a circle.
void dma_gpu_ll_start(DmaGpuLinkedList* walk, u32 addr, u32 node_cap);
void dma_gpu_ll_cancel(DmaGpuLinkedList* walk);
// Returns the number of cycles until the next step, or 0xFFFFFFFF if there is no active walk.
u32 dma_gpu_ll_cycles_to_event(const DmaGpuLinkedList* walk);
// Continues the walk for this many cycles. Callbacks may cancel or restart it. The function then returns after the step in
// progress.
void dma_gpu_ll_advance(DmaGpuLinkedList* walk, u32 cycles, const DmaGpuLlOps* ops, void* ctx);
