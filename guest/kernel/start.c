/* Start-up from the first C function to the boot file, and the kernel's tables with their sizes. */
#include "guest/kernel/kernel.h"

#include "guest/kernel/devices.h"

enum { KERNEL_HEAP = 0x8000E000, KERNEL_HEAP_SIZE = 0x2000 };

Configuration configuration;
int program_result;
static File s_files[FILE_COUNT];
static Device s_devices[DEVICE_COUNT];

extern const u32 table_a_image[0xC0];
extern const u32 exception_vector[4], call_vectors[12];
extern u32 vector_copy[], vector_exception[], vector_calls[];
extern u32 ram_facts[3]; /* RAM in MB, 0, FF */

void kernel_heap_init(void* start, u32 size);
void boot_file_step(void);
int load_and_run(const char* name, u32 stack, u32 stack_offset);

void write_exception_vector(void) {
    for (int i = 0; i < 4; i++) vector_exception[i] = vector_copy[i] = exception_vector[i];
    vector_copy[0] = 3; /* programs that read through null pointers count on this not being 0 */
    flush_cache();
}

void write_call_vectors(void) {
    copy_bytes(vector_calls, call_vectors, sizeof call_vectors);
    flush_cache();
}

void write_table_a(void) { copy_bytes(table_a, table_a_image, sizeof table_a_image); }

static void* allocate_block(u32 size) {
    void* block = kernel_allocate(size);
    if (!block) system_error('M', 0);
    return fill_bytes(block, 0, size);
}

/* Creates new chains, threads and events. The running thread continues as the first one. */
int build_blocks(void) {
    u32 sr = interrupts_off();
    kernel_heap_init((void*)KERNEL_HEAP, KERNEL_HEAP_SIZE);
    tables.chains_size = 4 * sizeof(ChainHead);
    tables.chains = allocate_block(tables.chains_size);
    tables.process_size = sizeof(Process);
    tables.process = allocate_block(tables.process_size);
    tables.threads_size = configuration.threads * sizeof(Thread);
    tables.threads = allocate_block(tables.threads_size);
    tables.events_size = configuration.events * sizeof(Event);
    tables.events = allocate_block(tables.events_size);

    for (u32 i = 0; i < configuration.threads; i++) tables.threads[i].status = THREAD_FREE;
    tables.threads[0].status = THREAD_USED;
    tables.threads[0].type = 0x1000;
    tables.process->thread = &tables.threads[0];

    install_default_handler(CHAIN_DEFAULT);
    install_timer_handlers(CHAIN_TIMERS);
    install_syscall_handler(CHAIN_DISC);
    disc_install_handlers();
    reset_exit();
    interrupts_restore(sr);
    return 1;
}

void set_configuration(u32 events, u32 threads, u32 stack) {
    configuration.events = events;
    configuration.threads = threads ? threads : 1;
    configuration.stack = stack;
    build_blocks();
}

void set_memory(u32 megabytes) {
    enum { RAM_SIZE = 0x1F801060, WINDOW = 7 << 9, TWO = 4 << 9, EIGHT = 5 << 9 };
    if (megabytes != 2 && megabytes != 8) return;
    REG32(RAM_SIZE) = (REG32(RAM_SIZE) & ~(u32)WINDOW) | (megabytes == 2 ? TWO : EIGHT);
    ram_facts[0] = megabytes;
}

int system_information(int index) {
    enum { FACTS = 0xBFC00100 };
    switch (index) {
    case 0: return REG32(FACTS);
    case 1: return REG32(FACTS + 4);
    case 2: return FACTS + 8;
    case 5: return ram_facts[0] << 10;
    default: return 0;
    }
}

int install_devices(int real_console) {
    tables.files = s_files;
    tables.files_size = sizeof s_files;
    tables.devices = s_devices;
    tables.devices_size = sizeof s_devices;
    fill_bytes(s_files, 0, sizeof s_files);
    fill_bytes(s_devices, 0, sizeof s_devices);
    if (real_console)
        add_real_console();
    else
        add_dummy_console();
    disc_add_device();
    card_add_device();
    return reopen_console();
}

/* ---- SYSTEM.CNF ---- */

enum { NAME_SIZE = 32, ARGUMENT_SIZE = 0x80 };
static char s_boot_file[NAME_SIZE];

static const char* skip_blanks(const char* at) {
    while (*at == ' ' || *at == '\t') at++;
    return at;
}

/* Returns the text after "KEY =" if the line starts with the key, else 0. */
static const char* value_of(const char* line, const char* key) {
    line = skip_blanks(line);
    for (; *key; key++, line++)
        if (to_upper(*line) != *key) return 0;
    line = skip_blanks(line);
    return *line == '=' ? skip_blanks(line + 1) : 0;
}

static u32 parse_hex(const char* text) { return text_to_unsigned(text, 0, 16); }

static void copy_until(char* to, const char** from, u32 size, int stop) {
    const char* at = *from;
    for (; *at && *at != '\r' && *at != '\n' && *at != stop; at++)
        if (size > 1) *to++ = *at, size--;
    *to = 0;
    *from = at;
}

static void read_system_file(void) {
    static char s_text[0x801];
    const char* value;
    int file = file_open("cdrom:\\SYSTEM.CNF;1", 1);
    if (file < 0) return;
    file_read(file, s_text, 0x800);
    file_close(file);
    for (const char* line = s_text; *line;) {
        if ((value = value_of(line, "BOOT"))) {
            copy_until(s_boot_file, &value, NAME_SIZE, ' ');
            value = skip_blanks(value);
            copy_until(boot_argument, &value, ARGUMENT_SIZE, 0);
        }
        if ((value = value_of(line, "TCB"))) configuration.threads = parse_hex(value);
        if ((value = value_of(line, "EVENT"))) configuration.events = parse_hex(value);
        if ((value = value_of(line, "STACK"))) configuration.stack = parse_hex(value);
        while (*line && *line != '\n') line++;
        if (*line) line++;
    }
    set_configuration(configuration.events, configuration.threads, configuration.stack);
}

/* ---- Boot ---- */

void kernel_main(void) {
    enum { SHELL = 0x80030000, SHELL_INTRO = 0, SHELL_NO_DISC = 1, SHELL_RESULT = 0xDFFC };
    int (*shell)(int) = (int (*)(int))SHELL;

    ram_facts[0] = 2;
    ram_facts[1] = 0;
    ram_facts[2] = 0xFF;
    write_exception_vector();
    write_call_vectors();
    write_table_a();
    configuration = (Configuration){.threads = 4, .events = 0x10, .stack = 0x801FFF00};
    build_blocks();
    install_devices(1);

    REG32(SHELL_RESULT) = shell(SHELL_INTRO);
    text_copy(s_boot_file, "cdrom:\\PSX.EXE;1");
    int disc = disc_start();
    if (disc) read_system_file();

    interrupts_on();
    boot_file_step();
    while (!disc) {
        shell(SHELL_NO_DISC);
        disc = disc_start();
        if (disc) read_system_file();
    }
    load_and_run(s_boot_file, configuration.stack, 0);
    system_error('B', last_error_get());
}

/* Starts the boot file again, without the shell and without reading SYSTEM.CNF. */
void warm_boot(void) {
    interrupts_off();
    I_MASK = 0;
    build_blocks();
    install_devices(1);
    disc_start();
    load_and_run(s_boot_file, configuration.stack, 0);
    system_error('B', last_error_get());
}

/* ---- Parts of start-up that have call numbers of their own ---- */

void clear_kernel_heap(void* start, u32 size) { kernel_heap_init(start, size); }
void clear_kernel_variables(void) { install_devices(1); }
u32* get_table_b(void) { return table_b; }
u32* get_table_c(void) { return table_c; }

void io_abort(const char* what, const char* why) {
    print("%s %s\n", what, why);
    system_error('A', 0);
}

void io_abort_jump(int value) { system_error('A', value); }
