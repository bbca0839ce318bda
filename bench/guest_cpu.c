/* The workload that bench/guest_cpu times on four machines. It does in plain C what games spend their processor time on, and
 * prints a checksum for each part, so that the machines' results can be compared as well. */
#include "common/types.h"

int putchar(int c);

#ifndef ROUNDS
#define ROUNDS 100
#endif

static void say_result(const char* name, u32 value) {
    while (*name) putchar(*name++);
    putchar(' ');
    for (int shift = 28; shift >= 0; shift -= 4) putchar("0123456789abcdef"[value >> shift & 15]);
    putchar('\n');
}

static u32 s_seed = 1;
static u32 next_random(void) { return s_seed = s_seed * 1664525 + 1013904223; }

enum { BYTES = 4096 };
static u8 s_plain[BYTES], s_packed[2 * BYTES], s_unpacked[BYTES];

static u32 crc32(const u8* data, u32 size) {
    u32 crc = ~0u;
    while (size--) {
        crc ^= *data++;
        for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (0xEDB88320 & -(crc & 1));
    }
    return ~crc;
}

/* --- Compression: match a hash of three bytes against its last place --- */

static u32 pack(const u8* from, u32 size, u8* to) {
    static u16 last[1024];
    u32 at = 0, out = 0;
    for (u32 i = 0; i < 1024; i++) last[i] = 0;
    while (at + 3 < size) {
        u32 hash = (from[at] * 33u ^ from[at + 1] * 5u ^ from[at + 2]) & 1023, match = last[hash], length = 0;
        last[hash] = (u16)at;
        while (match < at && length < 255 && at + length < size && from[match + length] == from[at + length]) length++;
        if (length > 3) {
            to[out++] = 255;
            to[out++] = (u8)length;
            to[out++] = (u8)(at - match);
            to[out++] = (u8)((at - match) >> 8);
            at += length;
        } else {
            to[out++] = from[at++];
        }
    }
    while (at < size) to[out++] = from[at++];
    return out;
}

static u32 unpack(const u8* from, u32 size, u8* to) {
    u32 out = 0;
    for (u32 at = 0; at < size;) {
        if (from[at] != 255) {
            to[out++] = from[at++];
            continue;
        }
        u32 length = from[at + 1], distance = from[at + 2] | from[at + 3] << 8;
        for (at += 4; length--; out++) to[out] = to[out - distance];
    }
    return out;
}

/* --- Sorting, by a comparison function as libraries do it --- */

enum { COUNT = 512 };
struct Item {
    i32 depth;
    u16 kind, next;
};
static struct Item s_items[COUNT];

static int nearer(const struct Item* a, const struct Item* b) { return a->depth < b->depth; }
static int (*volatile s_order)(const struct Item*, const struct Item*) = nearer;

static void sort(struct Item* from, struct Item* to, int (*before)(const struct Item*, const struct Item*)) {
    while (from < to) {
        struct Item *low = from, *high = to, middle = from[(to - from) / 2];
        while (low <= high) {
            while (before(low, &middle)) low++;
            while (before(&middle, high)) high--;
            if (low > high) break;
            struct Item item = *low;
            *low++ = *high;
            *high-- = item;
        }
        sort(from, high, before);
        from = low;
    }
}

/* --- Fixed-point geometry --- */

struct Vector {
    i32 x, y, z;
};
struct Matrix {
    i16 m[3][3];
};

static struct Vector transform(const struct Matrix* m, const struct Vector* v) {
    struct Vector out;
    out.x = (m->m[0][0] * v->x + m->m[0][1] * v->y + m->m[0][2] * v->z) >> 12;
    out.y = (m->m[1][0] * v->x + m->m[1][1] * v->y + m->m[1][2] * v->z) >> 12;
    out.z = (m->m[2][0] * v->x + m->m[2][1] * v->y + m->m[2][2] * v->z) >> 12;
    return out;
}

static u32 project_all(void) {
    struct Matrix turn = {{{3547, -2048, 0}, {2048, 3547, 0}, {0, 0, 4096}}};
    u32 sum = 0;
    for (int i = 0; i < COUNT; i++) {
        struct Vector v = {s_items[i].depth >> 20, (i16)s_items[i].kind, i * 8 + 64};
        v = transform(&turn, &v);
        i32 x = v.x * 320 / v.z, y = v.y * 320 / v.z;
        if (x >= -160 && x < 160 && y >= -120 && y < 120) sum += (u32)(x * 3 + y);
    }
    return sum;
}

/* --- Small calls, a linked list, a bit field --- */

static u32 fibonacci(u32 n) { return n < 2 ? n : fibonacci(n - 1) + fibonacci(n - 2); }

static u32 follow(void) {
    u32 sum = 0, at = 0;
    for (int i = 0; i < 4 * COUNT; i++) {
        sum = sum * 5 + s_items[at].kind;
        at = s_items[at].next;
    }
    return sum;
}

static u32 sieve(void) {
    static u32 bits[8192 / 32];
    u32 count = 0;
    for (u32 i = 0; i < 8192 / 32; i++) bits[i] = 0;
    for (u32 n = 2; n < 8192; n++) {
        if (bits[n / 32] >> n % 32 & 1) continue;
        count++;
        for (u32 m = n * n; n < 91 && m < 8192; m += n) bits[m / 32] |= 1u << m % 32;
    }
    return count;
}

/* --- Functions without loops, more of them than an instruction cache holds --- */

#define STRAIGHT(n)                                                                                                            \
    static __attribute__((noinline)) u32 straight_##n(struct Item* item, u32 x) {                                              \
        u32 y = x ^ item[n].kind, z = y + (u32)item[n + 1].next * 5;                                                           \
        item[n + 2].kind += (u16)z;                                                                                            \
        x += z << (n % 13) ^ y >> 3;                                                                                           \
        if (x & 64) y += item[n + 3].next;                                                                                     \
        z = (z & 0xFF00FF) + (x | n) - (y ^ (u32)item[n + 4].depth);                                                           \
        y = (i32)y < (i32)z ? y - x : z + n;                                                                                   \
        item[n + 5].depth ^= (i32)(y & 0xFFF);                                                                                 \
        return (x ^ z >> 7) + (y << 2) + item[n + 6].kind;                                                                     \
    }
#define CALL_STRAIGHT(n) x = straight_##n(s_items, x);
#define EIGHT(what, n) what(n##0) what(n##1) what(n##2) what(n##3) what(n##4) what(n##5) what(n##6) what(n##7)
#define ALL(what)                                                                                                              \
    EIGHT(what, 1) EIGHT(what, 2) EIGHT(what, 3) EIGHT(what, 4) EIGHT(what, 5) EIGHT(what, 6) EIGHT(what, 7) EIGHT(what, 8)

ALL(STRAIGHT)
static u32 run_straight(u32 x) {
    ALL(CALL_STRAIGHT)
    return x;
}

int main(void) {
    u32 packing = 0, sorting = 0, geometry = 0, calls = 0, lists = 0, primes = 0, straight = 0;
    for (int round = 0; round < ROUNDS; round++) {
        for (u32 i = 0; i < BYTES; i++) s_plain[i] = (u8)(i % 61 < 40 ? i / 61 : next_random() >> 24 & 0x7F);
        u32 size = pack(s_plain, BYTES, s_packed);
        packing += crc32(s_packed, size) ^ crc32(s_unpacked, unpack(s_packed, size, s_unpacked));
        for (u32 i = 0; i < COUNT; i++) {
            u32 random = next_random();
            s_items[i] = (struct Item){(i32)random, (u16)(random >> 3), (u16)(random >> 20 & (COUNT - 1))};
        }
        sort(s_items, s_items + COUNT - 1, s_order);
        sorting = sorting * 31 + (u32)s_items[round % COUNT].depth;
        geometry += project_all();
        calls += fibonacci(15);
        lists ^= follow();
        primes += sieve();
        for (int i = 0; i < 8; i++) straight += run_straight(straight);
    }
    say_result("packing", packing);
    say_result("sorting", sorting);
    say_result("geometry", geometry);
    say_result("calls", calls);
    say_result("lists", lists);
    say_result("primes", primes);
    say_result("straight", straight);
    return 0;
}
