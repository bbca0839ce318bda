/* Lets cpu.c run as a Linux program without a C library, on an emulated MIPS processor. */
enum { SYSTEM_EXIT = 4001, SYSTEM_WRITE = 4004 };

static int system_call(int number, int a, const void* b, int c) {
    register int v0 __asm__("$2") = number;
    register int a0 __asm__("$4") = a;
    register const void* a1 __asm__("$5") = b;
    register int a2 __asm__("$6") = c;
    __asm__ volatile("syscall"
                     : "+r"(v0)
                     : "r"(a0), "r"(a1), "r"(a2)
                     : "$7", "$8", "$9", "$10", "$11", "$12", "$13", "$14", "$15", "$24", "$25", "memory");
    return v0;
}

int putchar(int c) {
    char byte = c;
    system_call(SYSTEM_WRITE, 1, &byte, 1);
    return c;
}

int main(void);

void __start(void) { system_call(SYSTEM_EXIT, main(), 0, 0); }
