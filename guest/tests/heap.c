/* Tests the program's heap: no block may overlap another, and freed space must become available again. */
#include "guest/lib/kernel.h"

enum { HEAP_SIZE = 0x3000, BLOCKS = 64 };
static u32 s_heap[HEAP_SIZE / 4];
static u8* s_blocks[BLOCKS];
static u32 s_sizes[BLOCKS];

static int intact(int i) {
    for (u32 at = 0; at < s_sizes[i]; at++)
        if (s_blocks[i][at] != (u8)(i * 3 + 1)) return 0;
    return 1;
}

int main(void) {
    InitHeap(s_heap, HEAP_SIZE);
    int damaged = 0, refused = 0, unaligned = 0;
    srand(5);
    for (int turn = 0; turn < 3000; turn++) {
        int i = rand() % BLOCKS;
        if (s_blocks[i]) {
            damaged += !intact(i);
            free(s_blocks[i]);
            s_blocks[i] = 0;
            continue;
        }
        s_sizes[i] = rand() % 900;
        s_blocks[i] = malloc(s_sizes[i]);
        if (!s_blocks[i])
            refused++;
        else
            memset(s_blocks[i], i * 3 + 1, s_sizes[i]);
        unaligned += (u32)s_blocks[i] % 4 != 0;
    }
    for (int i = 0; i < BLOCKS; i++) free(s_blocks[i]);
    printf("damaged %d, unaligned %d, some refused %d\n", damaged, unaligned, refused > 0);

    void* all = malloc(HEAP_SIZE - 4);
    printf("whole again %d, full %d\n", all != 0, malloc(1) == 0);
    free(all);
    u8* zeros = calloc(10, 10);
    int sum = 0;
    for (int i = 0; i < 100; i++) sum += zeros[i];
    memset(zeros, 7, 100);
    zeros = realloc(zeros, 200);
    printf("zeros %d, kept %d, too large %d\n", sum == 0, zeros[99] == 7, malloc(0x7FFFFFF0) == 0);
    return 0;
}
