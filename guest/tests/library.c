/* Tests printf and the C library in the kernel's tables. */
#include "guest/lib/kernel.h"

static void check_printf(void) {
    int written = 0;
    printf("[%d] [%5d] [%-5d] [%05d] [%+d] [% d] [%.3d]\n", -42, -42, -42, -42, 42, 42, 7);
    printf("[%u] [%x] [%X] [%#x] [%#o] [%08x] [%p]\n", -1, 0xBEEF, 0xBEEF, 0xBEEF, 8, 0xBEEF, (void*)0x1234);
    printf("[%s] [%8s] [%-8s] [%.2s] [%*s] [%c] [%3c] [%%]\n", "text", "text", "text", "text", 6, "text", 'a', 'b');
    printf("[%hd] [%ld] [%s] %n\n", 0x12345, 99L, (char*)0, &written);
    printf("%d characters\n", written);
    printf("[%5-d] [%5+d] [%*-d] [%20d]\n", 42, 42, 5, 42, 42);
}

static void check_numbers(void) {
    char* end;
    printf("%d %d %d %d %d\n", atoi("123"), atoi("-123"), atoi("0x1F"), atoi("010"), atoi("x"));
    printf("%u %d %d\n", strtoul("ff rest", &end, 16), strtol("-12", 0, 10), strtol("0x10", 0, 10));
    printf("rest '%s', digits %u %u %u\n", end, todigit('9'), todigit('z'), todigit('!'));
    srand(1);
    printf("random %d %d %d\n", rand(), rand(), rand());
}

static void check_text(void) {
    char text[40];
    strcpy(text, "one two");
    strcat(text, ",three");
    strncat(text, " four", 2);
    printf("'%s' %u %d\n", text, strlen(text), strchr(text, 0) == text + strlen(text));
    for (char* word = strtok(text, " ,"); word; word = strtok(0, " ,")) printf("(%s)", word);
    printf(" whole: %s\n", text);
    printf("%s %s %s %s\n", strchr(text, 't'), strrchr(text, 't'), strstr(text, "th"), strpbrk(text, "w,"));
    printf("%u %u\n", strspn(text, "eon"), strcspn(text, " "));
    printf("%d %d %d %d\n", strcmp("abc", "abc"), strcmp("abc", "abd"), strcmp("b", "a"), strncmp("abc", "abd", 2));
    printf("%d %d %d\n", strcmp(0, 0), strcmp(0, "a"), strcmp("a", 0));
    strncpy(text, "ab", 5);
    printf("%d %d %c%c\n", memcmp(text, "ab\0\0\0", 5), text[5] != 0, toupper('q'), tolower('Q'));
}

static void check_memory(void) {
    static u8 memory[64], other[64];
    int good = 1;
    for (u32 from = 0; from < 4; from++) {
        for (u32 to = 0; to < 4; to++) {
            for (u32 i = 0; i < sizeof memory; i++) memory[i] = i, other[i] = 0xEE;
            memcpy(other + to, memory + from, 37);
            good &= other[to] == from && other[to + 36] == from + 36 && other[to + 37] == 0xEE;
            memmove(memory + to, memory + from, 33);
            good &= memory[to] == from && memory[to + 32] == from + 32;
            memset(other + to, 0x55, 21);
            good &= other[to] == 0x55 && other[to + 20] == 0x55 && other[to + 21] == from + 21;
        }
    }
    printf("memory %s, found at %d\n", good ? "good" : "bad", (u8*)memchr(other, 0xEE, 64) - other);
}

static int compare(const void* a, const void* b) { return *(const int*)a - *(const int*)b; }

static void check_tables(void) {
    int numbers[20], key = 0, sorted = 1;
    for (int i = 0; i < 20; i++) numbers[i] = i * 7 % 20 * 10;
    key = 70;
    printf("linear %d, ", (int*)lsearch(&key, numbers, 20, 4, compare) - numbers);
    qsort(numbers, 20, 4, compare);
    for (int i = 0; i < 20; i++) sorted &= numbers[i] == i * 10;
    printf("sorted %d, binary %d, ", sorted, (int*)bsearch(&key, numbers, 20, 4, compare) - numbers);
    key = 75;
    printf("missing %d\n", bsearch(&key, numbers, 20, 4, compare) == 0);
}

static void check_jumps(void) {
    static JumpBuffer buffer;
    volatile int turns = 0;
    int value = setjmp(&buffer);
    printf("(%d)", value);
    if (turns++ < 3) longjmp(&buffer, turns * 11);
    printf("\n");
}

int main(void) {
    check_printf();
    check_numbers();
    check_text();
    check_memory();
    check_tables();
    check_jumps();
    puts("puts and ");
    write(1, "write\n", 6);
    return 3;
}
