/* Two heaps of the same kind: the kernel's own at 0xE000, and the program's, which is wherever InitHeap put it.
 *
 * A heap is a row of blocks. The word in front of each block holds the block's size, and bit 0 is set while the block is in
 * use. Free neighbors are joined when the search for space passes over them. */
#include "guest/kernel/kernel.h"

typedef struct Heap {
    u32* start;
    u32* end;
} Heap;

static Heap s_kernel_heap;
static Heap s_program_heap;

enum { USED = 1, HEADER = 4 };

static u32* block_after(u32* block) { return (u32*)((u8*)block + (*block & ~3u)); }

static void heap_lay_out(Heap* heap, void* start, u32 size) {
    heap->start = (u32*)(((u32)start + 3) & ~3u);
    heap->end = (u32*)(((u32)start + size) & ~3u);
    if (heap->end > heap->start)
        *heap->start = (u8*)heap->end - (u8*)heap->start;
    else
        heap->end = heap->start;
}

static void* allocate(Heap* heap, u32 size) {
    if (size > 0x7FFFFFFF) return 0;
    u32 needed = ((size + 3) & ~3u) + HEADER;
    for (u32* block = heap->start; block < heap->end; block = block_after(block)) {
        if (*block & USED) continue;
        for (u32* next = block_after(block); next < heap->end && !(*next & USED); next = block_after(block)) {
            if (!*next) break;
            *block += *next;
        }
        if (*block < HEADER) return 0; /* the size was overwritten */
        if (*block < needed) continue;
        if (*block > needed) *(u32*)((u8*)block + needed) = *block - needed;
        *block = needed | USED;
        return block + 1;
    }
    return 0;
}

static void release(void* memory) {
    if (memory) ((u32*)memory)[-1] &= ~(u32)USED;
}

void kernel_heap_init(void* start, u32 size) { heap_lay_out(&s_kernel_heap, start, size); }
void* kernel_allocate(u32 size) { return allocate(&s_kernel_heap, size); }
void kernel_free(void* memory) { release(memory); }

void heap_init(void* start, u32 size) { heap_lay_out(&s_program_heap, start, size); }
void* heap_allocate(u32 size) { return allocate(&s_program_heap, size); }
void heap_free(void* memory) { release(memory); }

void* heap_allocate_clear(u32 count, u32 size) {
    if (size && count > 0x7FFFFFFF / size) return 0;
    void* memory = heap_allocate(count * size);
    fill_bytes(memory, 0, count * size);
    return memory;
}

void* heap_resize(void* memory, u32 size) {
    if (!memory) return heap_allocate(size);
    if (!size) {
        heap_free(memory);
        return 0;
    }
    u32 old = (((u32*)memory)[-1] & ~3u) - HEADER;
    if (size <= old) return memory;
    void* larger = heap_allocate(size);
    if (!larger) return 0;
    copy_bytes(larger, memory, old);
    heap_free(memory);
    return larger;
}
