/* The kernel's calls, for guest programs in C. Those that return a handle return -1 on failure. */
#ifndef GUEST_KERNEL_CALLS_H
#define GUEST_KERNEL_CALLS_H

#include "common/types.h"

/* ---- C library ---- */
int printf(const char* format, ...);
int putchar(int c);
int getchar(void);
int puts(const char* text); /* doesn't add a line end */
u32 todigit(int c);
u32 strtoul(const char* text, char** end, int base);
int strtol(const char* text, char** end, int base);
int abs(int value);
int atoi(const char* text);
char* strcat(char* to, const char* from);
char* strncat(char* to, const char* from, size_t count);
int strcmp(const char* a, const char* b);
int strncmp(const char* a, const char* b, size_t count);
char* strcpy(char* to, const char* from);
char* strncpy(char* to, const char* from, size_t count);
size_t strlen(const char* text);
char* strchr(const char* text, int c);
char* strrchr(const char* text, int c);
char* strpbrk(const char* text, const char* set);
size_t strspn(const char* text, const char* set);
size_t strcspn(const char* text, const char* set);
char* strtok(char* text, const char* separators);
char* strstr(const char* text, const char* wanted);
int toupper(int c);
int tolower(int c);
void* memcpy(void* to, const void* from, size_t count);
void* memset(void* to, int value, size_t count);
void* memmove(void* to, const void* from, size_t count);
int memcmp(const void* a, const void* b, size_t count);
void* memchr(const void* memory, int value, size_t count);
int rand(void);
void srand(u32 seed);
typedef int (*Compare)(const void*, const void*);
void qsort(void* base, size_t count, size_t width, Compare compare);
void* lsearch(const void* key, const void* base, size_t count, size_t width, Compare compare);
void* bsearch(const void* key, const void* base, size_t count, size_t width, Compare compare);

void InitHeap(void* start, u32 size);
void* malloc(size_t size);
void free(void* memory);
void* calloc(size_t count, size_t size);
void* realloc(void* memory, size_t size);

typedef struct JumpBuffer {
    u32 pc, sp, fp, s[8], gp;
} JumpBuffer;
int setjmp(JumpBuffer* buffer) __attribute__((returns_twice));
void longjmp(JumpBuffer* buffer, int value) __attribute__((noreturn));

/* ---- Events ---- */
enum { EVENT_CALLS = 0x1000, EVENT_MARKS = 0x2000 };
enum { CLASS_VBLANK = 0xF2000003, CLASS_TIMER = 0xF2000000, CLASS_CARD_FILE = 0xF4000001, CLASS_CARD = 0xF0000011 };
int OpenEvent(u32 class, u32 spec, u32 mode, void (*function)(void));
int CloseEvent(int event);
int EnableEvent(int event);
int DisableEvent(int event);
int WaitEvent(int event);
int TestEvent(int event);
void DeliverEvent(u32 class, u32 spec);
void UnDeliverEvent(u32 class, u32 spec);

/* ---- Interrupts and threads ---- */
int EnterCriticalSection(void);
void ExitCriticalSection(void);

typedef struct ChainElement {
    struct ChainElement* next;
    void (*act)(int);
    int (*check)(void);
    u32 unused;
} ChainElement;
int SysEnqIntRP(int chain, ChainElement* element);
int SysDeqIntRP(int chain, ChainElement* element);
void HookEntryInt(JumpBuffer* buffer);
JumpBuffer* ResetEntryInt(void);
void ReturnFromException(void) __attribute__((noreturn));
int ChangeClearRCnt(int timer, int flag);
int ChangeClearPAD(int flag);

int OpenTh(void (*start)(void), u32 stack, u32 gp);
int CloseTh(int thread);
int ChangeTh(int thread);

int init_timer(int timer, u32 target, u32 flags);
int get_timer(int timer);
int enable_timer_irq(int timer);
int disable_timer_irq(int timer);
int restart_timer(int timer);

/* ---- Files, pads, cards ---- */
typedef struct DirectoryEntry {
    char name[20];
    u32 attribute, size, unused, sector, unused2;
} DirectoryEntry;
int open(const char* name, u32 mode);
int lseek(int file, int offset, int from);
int read(int file, void* to, int length);
int write(int file, const void* from, int length);
int close(int file);
int cd(const char* name);
int format(const char* device);
int rename(const char* name, const char* new_name);
int erase(const char* name);
int undelete(const char* name);
DirectoryEntry* firstfile(const char* pattern, DirectoryEntry* entry);
DirectoryEntry* nextfile(DirectoryEntry* entry);
int errno(void);

int InitPAD(void* first, u32 first_size, void* second, u32 second_size);
int StartPAD(void);
int StopPAD(void);
int InitCARD(int polls_pads);
int StartCARD(void);
int StopCARD(void);
int _bu_init(void);
int _card_info(int port);
int _card_load(int port);
int _card_write_test(int port);
int _card_read(int port, u32 sector, void* to);
int _card_write(int port, u32 sector, const void* from);
int _card_wait(int slot);
int _new_card(void);
/* Returns the address of the glyph's 30 bytes, or -1. */
int KanjiGlyph(u32 shift_jis);

/* ---- System ---- */
void exit(int code) __attribute__((noreturn));
void FlushCache(void);
void SetConf(u32 events, u32 threads, u32 stack);
void GetConf(u32* events, u32* threads, u32* stack);
u32* GetB0Table(void);
u32* GetC0Table(void);

#endif
