/* The rest of the C library that programs find in table A. */
#include "guest/kernel/kernel.h"

/* ---- Numbers ---- */

int to_upper(int c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }
int to_lower(int c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
int absolute(int value) { return value < 0 ? -value : value; }

enum { NO_DIGIT = 9999999 };

u32 to_digit(int c) {
    c = to_upper(c & 0xFF);
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'Z') return c - 'A' + 10;
    return NO_DIGIT;
}

static int is_space(int c) { return c == ' ' || (c >= 9 && c <= 13); }

/* Parses a number. A prefix such as 0x overrides the base that the caller asks for. */
static u32 parse_number(const char* text, const char** end, u32 base) {
    const char* at = text;
    if (at[0] == '0' && to_lower(at[1]) == 'x')
        base = 16, at += 2;
    else if (at[0] == '0' && to_lower(at[1]) == 'b')
        base = 2, at += 2;
    else if (to_lower(at[0]) == 'o')
        base = 8, at++;
    u32 value = 0;
    for (u32 digit; (digit = to_digit(*at)) < base; at++) value = value * base + digit;
    *end = at;
    return value;
}

u32 text_to_unsigned(const char* text, const char** end, u32 base) {
    const char* after = text;
    u32 value = 0;
    if (text) {
        while (is_space(*text)) text++;
        value = parse_number(text, &after, base ? base : 10);
    }
    if (end) *end = after;
    return value;
}

int text_to_signed(const char* text, const char** end, u32 base) {
    if (!text) return text_to_unsigned(text, end, base);
    while (is_space(*text)) text++;
    if (*text != '-') return text_to_unsigned(text, end, base);
    return -(int)text_to_unsigned(text + 1, end, base);
}

const char* text_to_number(const char* text, int* number) {
    const char* end = text;
    int value = 0;
    if (text) {
        while (is_space(*text)) text++;
        int minus = *text == '-';
        if (minus || *text == '+') text++;
        value = parse_number(text, &end, *text == '0' ? 8 : 10);
        if (minus) value = -value;
    }
    if (number) *number = value;
    return end;
}

int text_to_int(const char* text) {
    int value;
    text_to_number(text, &value);
    return value;
}

static u32 s_random;

int random_next(void) {
    s_random = s_random * 0x41C64E6D + 0x3039;
    return s_random >> 16 & 0x7FFF;
}

void random_seed(u32 seed) { s_random = seed; }

/* ---- Text ---- */

char* text_append_within(char* to, const char* from, int count) {
    if (!to || !from) return 0;
    char* end = to + text_length(to);
    while (count-- > 0 && *from) *end++ = *from++;
    *end = 0;
    return to;
}

char* text_copy_within(char* to, const char* from, int count) {
    if (!to || !from) return 0;
    for (int i = 0; i < count; i++) {
        to[i] = *from;
        if (*from) from++;
    }
    return to;
}

const char* text_find(const char* text, char c) {
    if (!text) return 0;
    for (;; text++) {
        if (*text == c) return text;
        if (!*text) return 0;
    }
}

const char* text_find_last(const char* text, char c) {
    const char* found = 0;
    if (!text) return 0;
    for (;; text++) {
        if (*text == c) found = text;
        if (!*text) return found;
    }
}

static int is_one_of(char c, const char* set) {
    for (; *set; set++)
        if (*set == c) return 1;
    return 0;
}

/* Counts the characters at the start of the text that are in the set. If `inside` is 0, counts those that aren't. */
static int span(const char* text, const char* set, int inside) {
    int length = 0;
    if (!text || !set) return 0;
    while (text[length] && is_one_of(text[length], set) == inside) length++;
    return length;
}

int text_span(const char* text, const char* set) { return span(text, set, 1); }
int text_span_until(const char* text, const char* set) { return span(text, set, 0); }

const char* text_find_any(const char* text, const char* set) {
    if (!text || !set) return 0;
    text += span(text, set, 0);
    return *text ? text : 0;
}

/* Splits a copy of the text, so that the caller's text stays as it is. */
char* text_token(const char* text, const char* separators) {
    static char s_copy[256];
    static char* s_next;
    if (text) {
        text_copy_within(s_copy, text, sizeof s_copy - 1);
        s_next = s_copy;
    }
    if (!s_next || !separators) return 0;
    char* token = s_next + text_span(s_next, separators);
    if (!*token) return s_next = 0;
    s_next = token + text_span_until(token, separators);
    if (*s_next) *s_next++ = 0;
    return token;
}

const char* text_find_text(const char* text, const char* wanted) {
    if (!text || !wanted) return 0;
    for (;; text++) {
        u32 i = 0;
        while (wanted[i] && text[i] == wanted[i]) i++;
        if (!wanted[i]) return text;
        if (!*text) return 0;
    }
}

const void* find_byte(const u8* memory, u8 value, u32 count) {
    if (!memory || count > 0x7FFFFFFF) return 0;
    for (; count; count--, memory++)
        if (*memory == value) return memory;
    return 0;
}

/* ---- Tables ---- */

typedef int (*Compare)(const void*, const void*);

const void* search_linear(const void* key, const u8* base, int count, int width, Compare compare) {
    for (; count > 0; count--, base += width)
        if (compare(key, base) == 0) return base;
    return 0;
}

const void* search_sorted(const void* key, const u8* base, int count, int width, Compare compare) {
    int low = 0, high = count;
    while (low < high) {
        int middle = (low + high) / 2;
        const u8* element = base + middle * width;
        int order = compare(key, element);
        if (order == 0) return element;
        if (order < 0)
            high = middle;
        else
            low = middle + 1;
    }
    return 0;
}

static void swap_bytes(u8* a, u8* b, int width) {
    while (width--) {
        u8 byte = *a;
        *a++ = *b;
        *b++ = byte;
    }
}

static void sift_down(u8* base, int root, int count, int width, Compare compare) {
    for (int child; (child = root * 2 + 1) < count; root = child) {
        if (child + 1 < count && compare(base + child * width, base + (child + 1) * width) < 0) child++;
        if (compare(base + root * width, base + child * width) >= 0) return;
        swap_bytes(base + root * width, base + child * width, width);
    }
}

/* Sorts with heap sort, which works in place and without recursion, and isn't slower for any order of the input. */
void sort(void* base, int count, int width, Compare compare) {
    u8* first = base;
    for (int root = count / 2 - 1; root >= 0; root--) sift_down(first, root, count, width, compare);
    for (int last = count - 1; last > 0; last--) {
        swap_bytes(first, first + last * width, width);
        sift_down(first, 0, last, width, compare);
    }
}
