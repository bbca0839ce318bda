/* Loads the next program from disc over itself, and ends with that program's exit code. */
#include "guest/lib/kernel.h"

typedef struct Program {
    u32 pc, gp, text, text_size, data, data_size, bss, bss_size, stack, stack_offset, saved[5];
} Program;
int LoadTest(const char* name, Program* program);
int LoadExec(const char* name, u32 stack, u32 stack_offset);

int main(void) {
    static Program program;
    int found = LoadTest("cdrom:\\HELLO.EXE;1", &program);
    printf("found %d: %u bytes at %x\n", found, program.text_size, program.text);
    printf("missing %d\n", LoadExec("cdrom:\\nobody.exe", 0x801FFF00, 0));
    LoadExec("cdrom:\\hello.exe", 0x801FFF00, 0);
    return 1;
}
