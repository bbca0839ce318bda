/* Plain computation whose results are the same on every machine. It is built as a guest program, as a Linux program for the
 * same processor family, and for the machine that builds it. All three must print the same. */
#include "common/types.h"

int putchar(int c);

static void say(const char* text) {
    while (*text) putchar(*text++);
}

static void say_result(const char* name, u32 value) {
    say(name);
    putchar(' ');
    for (int shift = 28; shift >= 0; shift -= 4) putchar("0123456789abcdef"[value >> shift & 15]);
    putchar('\n');
}

/* Keeps the compiler from computing results in advance. */
static u32 hidden(u32 value) {
    __asm__ volatile("" : "+r"(value));
    return value;
}

static u32 s_seed = 1;
static u32 next_random(void) { return s_seed = s_seed * 1664525 + 1013904223; }

enum { COUNT = 1000 };
static u32 s_words[COUNT];

static void fill(void) {
    for (int i = 0; i < COUNT; i++) s_words[i] = next_random();
}

static u32 crc32(const u8* data, u32 size) {
    u32 crc = ~0u;
    while (size--) {
        crc ^= *data++;
        for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (0xEDB88320 & -(crc & 1));
    }
    return ~crc;
}

static u32 sum_of(const u32* words) {
    u32 sum = 0;
    for (int i = 0; i < COUNT; i++) sum = (sum << 5 | sum >> 27) ^ words[i];
    return sum;
}

static void sort(i32* from, i32* to) {
    while (from < to) {
        i32 *low = from, *high = to, middle = from[(to - from) / 2];
        while (low <= high) {
            while (*low < middle) low++;
            while (*high > middle) high--;
            if (low > high) break;
            i32 word = *low;
            *low++ = *high;
            *high-- = word;
        }
        sort(from, high);
        from = low;
    }
}

static void check_division(void) {
    static const i32 numbers[] = {0, 1, -1, 2, -2, 3, 7, -7, 10, -10, 255, 65535, -65536, 0x7FFFFFFF, -0x7FFFFFFF};
    enum { NUMBERS = sizeof numbers / sizeof *numbers };
    u32 sum = 0;
    for (int a = 0; a < NUMBERS; a++) {
        for (int b = 1; b < NUMBERS; b++) {
            i32 x = hidden(numbers[a]), y = hidden(numbers[b]);
            sum = sum * 31 + x / y;
            sum = sum * 31 + x % y;
            sum = sum * 31 + (u32)x / (u32)y;
            sum = sum * 31 + (u32)x % (u32)y;
        }
    }
    say_result("division", sum);
}

static void check_multiplication(void) {
    u32 sum = 0;
    for (int i = 0; i < COUNT - 1; i++) {
        i64 product = (i64)(i32)s_words[i] * (i32)s_words[i + 1];
        u64 unsigned_product = (u64)s_words[i] * s_words[i + 1];
        sum = sum * 33 + (u32)product;
        sum = sum * 33 + (u32)((u64)product >> 32);
        sum = sum * 33 + (u32)(unsigned_product >> 32);
    }
    say_result("multiplication", sum);
}

static void check_shifts(void) {
    u32 sum = 0;
    for (u32 i = 0; i < COUNT; i++) {
        u32 word = s_words[i], count = hidden(i & 31);
        sum = sum * 37 + (word << count);
        sum = sum * 37 + (word >> count);
        sum = sum * 37 + (u32)((i32)word >> count);
        sum = sum * 37 + ((i32)word < (i32)sum) + 2 * (word < sum);
    }
    say_result("shifts", sum);
}

struct __attribute__((packed)) Unaligned {
    u32 word;
    u16 half;
    i16 signed_half;
};

static void check_unaligned(void) {
    static u8 memory[64];
    u32 sum = 0;
    for (u32 offset = 0; offset < 8; offset++) {
        for (u32 i = 0; i < sizeof memory; i++) memory[i] = i * 11 + 200;
        struct Unaligned* at = (struct Unaligned*)(memory + hidden(16 + offset));
        sum = sum * 41 + at->word;
        sum = sum * 41 + at->half;
        sum = sum * 41 + at->signed_half;
        at->word = 0x12345678 + offset;
        at->half = 0x9ABC;
        sum = sum * 41 + crc32(memory, sizeof memory);
    }
    say_result("unaligned", sum);
}

static u32 fibonacci(u32 n) { return n < 2 ? n : fibonacci(n - 1) + fibonacci(n - 2); }

int main(void) {
    fill();
    say_result("crc", crc32((const u8*)s_words, sizeof s_words));
    say_result("sum", sum_of(s_words));
    check_multiplication();
    check_shifts();
    check_division();
    check_unaligned();
    sort((i32*)s_words, (i32*)s_words + COUNT - 1);
    say_result("sorted", sum_of(s_words));
    say_result("recursion", fibonacci(20));
    return 0;
}
