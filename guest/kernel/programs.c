/* Loads and starts programs, and ends one that can't continue. */
#include "guest/kernel/kernel.h"

#include "guest/kernel/devices.h"

enum { SECTOR = 0x800, HEADER_AT = 0x10, HEADER_COPIED = 0x3C };

static u8 s_header[SECTOR];

/* Opens a program file and copies its header. Returns the handle, or -1. */
static int open_program(const char* name, Program* program) {
    int file = file_open(name, 1);
    if (file < 0) return -1;
    if (file_read(file, s_header, SECTOR) != SECTOR) {
        file_close(file);
        return -1;
    }
    copy_bytes(program, s_header + HEADER_AT, HEADER_COPIED);
    return file;
}

int load_header(const char* name, Program* program) {
    int file = open_program(name, program);
    if (file < 0) return 0;
    file_close(file);
    return 1;
}

int load_program(const char* name, Program* program) {
    int file = open_program(name, program);
    if (file < 0) return 0;
    int loaded = !program->text_size || file_read(file, (void*)program->text, program->text_size) >= 0;
    file_close(file);
    flush_cache();
    return loaded;
}

/* LoadExec. Copies the name first, because it may lie in memory that the program is about to fill. */
int load_and_run(const char* name, u32 stack, u32 stack_offset) {
    enum { LONGEST = 31 };
    static Program s_program;
    static char s_name[LONGEST + 3];
    int length = 0, has_version = 0;
    for (; length < LONGEST && name[length]; length++) {
        s_name[length] = to_upper(name[length]);
        has_version |= name[length] == ';';
    }
    s_name[length] = 0;
    for (int i = 0; s_name[i] && s_name[i] != ':'; i++) s_name[i] = name[i]; /* device names are case-sensitive */
    if (!has_version) text_copy(s_name + length, ";1");

    interrupts_on();
    if (!load_program(s_name, &s_program)) {
        print("can't load %s\n", s_name);
        return 0;
    }
    s_program.stack = stack;
    s_program.stack_offset = stack_offset;
    run_program(&s_program, 1, 0);
    end_program(program_result);
}

/* Prints an error, and never returns. The kinds are E for an exception, B for the boot file, and M for kernel memory.
 * Software passes letters of its own. */
void system_error(int kind, int code) {
    const Thread* thread = tables.process ? tables.process->thread : 0;
    print("system error %c %d\n", kind, code);
    if (kind == 'E' && thread) {
        print("cause %08x at %08x, ra %08x, sp %08x\n", thread->cause, thread->epc, thread->registers[31],
              thread->registers[29]);
    }
    end_program(0x80 | (code & 0x7F));
}

void unresolved_exception(void) { system_error('E', tables.process->thread->cause >> 2 & 31); }
