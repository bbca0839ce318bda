/* Declarations that the kernel's files share, and the blocks in low memory that software reads.
 *
 * Kernel code runs from two places. "Resident" files are copied to low RAM: everything that an interrupt needs, and the small
 * routines that programs call all the time. The rest runs from ROM. The two places are too far apart for a direct call, so ROM
 * code uses long calls for everything, and resident code uses them for functions that are marked IN_ROM. */
#ifndef KERNEL_H
#define KERNEL_H

#include "common/types.h"
#include "guest/lib/hardware.h"

#ifdef KERNEL_RESIDENT
#define IN_ROM __attribute__((long_call))
#else
#define IN_ROM
#endif

/* ---- Blocks with a fixed layout: software reads and writes them directly ---- */

enum { THREAD_FREE = 0x1000, THREAD_USED = 0x4000 };

typedef struct Thread {
    u32 status;
    u32 type;
    u32 registers[32];
    u32 epc;
    u32 hi;
    u32 lo;
    u32 sr;
    u32 cause;
    u32 unused[9];
} Thread;

typedef struct Process {
    Thread* thread; /* the running thread */
} Process;

enum { EVENT_FREE = 0, EVENT_DISABLED = 0x1000, EVENT_WAITING = 0x2000, EVENT_READY = 0x4000 };
enum { EVENT_CALLS = 0x1000, EVENT_MARKS = 0x2000 }; /* modes of an event: calling a function, or marking the event */

typedef struct Event {
    u32 class;
    u32 status;
    u32 spec;
    u32 mode;
    void (*function)(void);
    u32 unused[2];
} Event;

typedef struct ChainElement {
    struct ChainElement* next;
    void (*act)(int); /* called with the result of check, unless that is 0 */
    int (*check)(void);
    u32 unused;
} ChainElement;

typedef struct ChainHead {
    ChainElement* first;
    u32 unused;
} ChainHead;

struct Device;
typedef struct File {
    u32 mode; /* 0 if the record is free */
    u32 port; /* the card's port, or a number that identifies the disc */
    u8* address;
    u32 length;
    u32 position;
    u32 flags; /* the device's flags */
    u32 error;
    struct Device* device;
    u32 size;
    u32 sector;
    u32 index;
} File;

typedef struct DirectoryEntry {
    char name[20];
    u32 attribute;
    u32 size;
    u32 unused;
    u32 sector;
    u32 unused2;
} DirectoryEntry;

enum { DEVICE_CHARACTER = 1, DEVICE_CONSOLE = 2, DEVICE_BLOCK = 4, DEVICE_FILES = 0x10 };

typedef struct Device {
    const char* name; /* 0 if the entry is free */
    u32 flags;
    u32 sector_size;
    const char* long_name;
    int (*init)(void);
    int (*open)(File*, const char* path, u32 mode);
    /* Transfers file->length bytes at file->address. Command 1 reads, 2 writes. */
    int (*in_out)(File*, int command);
    int (*close)(File*);
    int (*ioctl)(File*, int command, int argument);
    int (*read)(File*, void*, int);
    int (*write)(File*, const void*, int);
    int (*erase)(File*, const char* path);
    int (*undelete)(File*, const char* path);
    DirectoryEntry* (*first_file)(File*, const char* pattern, DirectoryEntry*);
    DirectoryEntry* (*next_file)(File*, DirectoryEntry*);
    int (*format)(File*);
    int (*cd)(File*, const char* path);
    int (*rename)(File*, const char* path, File*, const char* new_path);
    int (*remove)(void);
    int (*test)(File*, const char* path);
} Device;

enum { FILE_COUNT = 16, DEVICE_COUNT = 10 };

/* The addresses and sizes of all tables, at 0x100. */
typedef struct TableOfTables {
    ChainHead* chains;
    u32 chains_size;
    Process* process;
    u32 process_size;
    Thread* threads;
    u32 threads_size;
    u32 unused[2];
    Event* events;
    u32 events_size;
    u32 unused2[6];
    File* files;
    u32 files_size;
    Device* devices;
    u32 devices_size;
} TableOfTables;

extern TableOfTables tables; /* at 0x100 */
extern u32 ram_megabytes;    /* at 0x60 */
extern char boot_argument[]; /* at 0x180, with room for 0x80 bytes */
extern u32 table_a[], table_b[], table_c[];

/* The thread and event counts and the top of the stack. Software finds them through GetConf's code
 * (control.S), so their order is fixed. */
typedef struct Configuration {
    u32 threads;
    u32 events;
    u32 stack;
} Configuration;
extern Configuration configuration;

/* A program's header, as Load fills it and Exec takes it. */
typedef struct Program {
    u32 pc, gp;
    u32 text, text_size;
    u32 data, data_size;
    u32 bss, bss_size;
    u32 stack, stack_offset;
    u32 saved[5];
} Program;

typedef struct JumpBuffer {
    u32 pc, sp, fp, s[8], gp;
} JumpBuffer;

/* ---- Interrupts ---- */

/* Turns interrupts off for a few instructions. Returns the previous state, which interrupts_restore needs. */
static inline u32 interrupts_off(void) {
    u32 sr;
    __asm__ volatile("mfc0 %0, $12\n\tnop" : "=r"(sr));
    __asm__ volatile("mtc0 %0, $12\n\tnop\n\tnop" : : "r"(sr & ~1u) : "memory");
    return sr;
}

static inline void interrupts_restore(u32 sr) { __asm__ volatile("mtc0 %0, $12\n\tnop\n\tnop" : : "r"(sr) : "memory"); }

/* Turns device interrupts on, as programs expect. */
static inline void interrupts_on(void) { interrupts_restore(interrupts_off() | 0x401); }

/* Returns non-zero if the interrupt is both raised and enabled. */
static inline u32 interrupt_pending(u32 bit) { return I_STAT & I_MASK & bit; }
static inline void interrupt_acknowledge(u32 bit) { I_STAT = ~bit; }

enum { CHAIN_DISC = 0, CHAIN_TIMERS = 1, CHAIN_PADS = 2, CHAIN_DEFAULT = 3 };

void return_from_exception(void) __attribute__((noreturn));
void leave_exception(void) __attribute__((noreturn));
JumpBuffer* reset_exit(void);
void hook_exit(JumpBuffer* buffer);
int chain_add(int chain, ChainElement* element);
ChainElement* chain_remove(int chain, ChainElement* element);
int install_timer_handlers(int chain);
int install_syscall_handler(int chain);
int install_default_handler(int chain);
int clear_on_timer(int timer, int flag);
int clear_on_default(int irq, int flag);

/* ---- Waiting for a device, timed by timer 2, because the processor may be faster than the console's ---- */

enum { MILLISECOND = 33869 };
typedef struct Patience {
    int ticks;
    u32 turns, before;
} Patience;
int patience_left(Patience* patience);
/* Returns 0 once the time is up. Must be called in every iteration of a loop, because it only checks the timer now and then. */
static inline int is_patient(Patience* patience) { return ++patience->turns % 256 || patience_left(patience); }

/* ---- Events and threads ---- */

enum {
    CLASS_VBLANK = 0xF0000001,
    CLASS_DISC = 0xF0000003,
    CLASS_TIMER = 0xF2000000, /* plus the timer's number, or 3 for VBLANK */
    CLASS_EXCEPTION = 0xF0000010,
    CLASS_CARD = 0xF0000011,
    CLASS_CARD_FILE = 0xF4000001
};
enum {
    SPEC_INTERRUPTED = 2,
    SPEC_DONE = 4,
    SPEC_TIMEOUT = 0x100,
    SPEC_HANDLER = 0x1000,
    SPEC_NEW = 0x2000,
    SPEC_ERROR = 0x8000
};

void deliver_event(u32 class, u32 spec);
void undeliver_event(u32 class, u32 spec);
int open_event(u32 class, u32 spec, u32 mode, void (*function)(void));
int enable_event(u32 handle);
int close_event(u32 handle);
int test_event(u32 handle);

/* ---- Memory and text ---- */

void* copy_bytes(void* to, const void* from, u32 count);
void* fill_bytes(void* to, int value, u32 count);
u32 text_length(const char* text);
int text_compare(const char* a, const char* b);
char* text_copy(char* to, const char* from);
IN_ROM int to_upper(int c);

IN_ROM void* kernel_allocate(u32 size);
IN_ROM void kernel_free(void* block);
IN_ROM void* heap_allocate(u32 size);
IN_ROM void heap_free(void* block);
IN_ROM void heap_init(void* start, u32 size);

/* ---- Console ---- */

/* Every character of console text goes through the call vector, where the host and software's own hooks see it. */
int console_put(int c);
IN_ROM int print(const char* format, ...);

/* ---- Programs and start-up ---- */

IN_ROM void end_program(int exit_code) __attribute__((noreturn));
IN_ROM void system_error(int kind, int code) __attribute__((noreturn));
IN_ROM void flush_cache(void);
IN_ROM int run_program(Program* program, int argument1, int argument2);
extern int program_result; /* return value of the program that run_program started */
IN_ROM int build_blocks(void);

/* ---- Files ---- */

enum {
    ERROR_NOT_FOUND = 0x02,
    ERROR_PORT = 0x06,
    ERROR_HANDLE = 0x09,
    ERROR_IO = 0x10,
    ERROR_EXISTS = 0x11,
    ERROR_OTHER_DEVICE = 0x12,
    ERROR_NO_DEVICE = 0x13,
    ERROR_ARGUMENT = 0x16,
    ERROR_NO_HANDLE = 0x18,
    ERROR_CARD_FULL = 0x1C
};

IN_ROM int file_open(const char* name, u32 mode);
IN_ROM int file_read(int handle, void* to, int length);
IN_ROM int file_close(int handle);
IN_ROM int file_fail(File* file, u32 error); /* stores the error, and returns -1 */
IN_ROM int device_add(const Device* device);
IN_ROM int device_delete(const char* name);
/* Returns whether the name matches the pattern. ? stands for any character, and * for the rest of the name. */
IN_ROM int name_matches(const char* pattern, const char* name);

#endif
