/* The routines for memory and text that programs call most often. They do nothing if a pointer
 * is null or a length is absurd. */
#include "guest/kernel/kernel.h"

enum { LONGEST = 0x7FFFFFFF };

static int same_phase(const void* a, const void* b) { return (((u32)a ^ (u32)b) & 3) == 0; }

static void copy_forward(u8* to, const u8* from, u32 count) {
    if (count >= 16 && same_phase(to, from)) {
        for (; (u32)to & 3; count--) *to++ = *from++;
        u32* word = (u32*)to;
        const u32* source = (const u32*)from;
        for (; count >= 16; count -= 16, word += 4, source += 4) {
            u32 a = source[0], b = source[1], c = source[2], d = source[3];
            word[0] = a, word[1] = b, word[2] = c, word[3] = d;
        }
        to = (u8*)word;
        from = (const u8*)source;
    }
    while (count--) *to++ = *from++;
}

void* copy_bytes(void* to, const void* from, u32 count) {
    if (!to) return 0;
    if (count <= LONGEST) copy_forward(to, from, count);
    return to;
}

void* move_bytes(void* to, const void* from, u32 count) {
    if (!to) return 0;
    if (count > LONGEST) return to;
    if ((u32)to - (u32)from >= count) {
        copy_forward(to, from, count);
        return to;
    }
    u8* end = (u8*)to + count;
    const u8* source = (const u8*)from + count;
    while (count--) *--end = *--source;
    return to;
}

void* copy_bytes_from(const void* from, void* to, u32 count) {
    if (from && count <= LONGEST) copy_forward(to, from, count);
    return (void*)from;
}

void* fill_bytes(void* to, int value, u32 count) {
    if (!to || !count || count > LONGEST) return 0;
    u8* byte = to;
    value &= 0xFF;
    if (count >= 16) {
        for (; (u32)byte & 3; count--) *byte++ = value;
        u32 four = value | value << 8;
        four |= four << 16;
        u32* word = (u32*)byte;
        for (; count >= 16; count -= 16, word += 4) word[0] = four, word[1] = four, word[2] = four, word[3] = four;
        byte = (u8*)word;
    }
    while (count--) *byte++ = value;
    return to;
}

void* clear_bytes(void* to, u32 count) { return fill_bytes(to, 0, count); }

int compare_bytes(const u8* a, const u8* b, u32 count) {
    if (!a || !b) return 0;
    for (; count; count--, a++, b++)
        if (*a != *b) return *a - *b;
    return 0;
}

u32 text_length(const char* text) {
    const char* end = text;
    if (text)
        while (*end) end++;
    return end - text;
}

/* Compares characters as signed bytes. */
int text_compare_within(const char* a, const char* b, u32 count) {
    if (!a || !b) return a == b ? 0 : a ? 1 : -1;
    for (; count; count--, a++, b++) {
        int difference = *(const i8*)a - *(const i8*)b;
        if (difference || !*a) return difference;
    }
    return 0;
}

int text_compare(const char* a, const char* b) { return text_compare_within(a, b, ~0u); }

char* text_copy(char* to, const char* from) {
    if (!to || !from) return 0;
    char* end = to;
    while ((*end++ = *from++)) {
    }
    return to;
}

char* text_append(char* to, const char* from) {
    if (!to || !from) return 0;
    text_copy(to + text_length(to), from);
    return to;
}

/* The compiler calls these functions by their usual names to copy structures. */
void* memcpy(void* to, const void* from, size_t count) __attribute__((alias("copy_bytes")));
void* memset(void* to, int value, size_t count) __attribute__((alias("fill_bytes")));
