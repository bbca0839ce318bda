/* Reads files on the disc through every call that leads to them. */
#include "guest/lib/kernel.h"

int CdGetLbn(const char* name);
int CdReadSector(int count, u32 sector, void* to);
int CdGetStatus(void);
int CdAsyncSeekL(const u8* location);
int CdAsyncReadSector(u32 count, void* to, u32 mode);
int CdAsyncGetStatus(u8* status);

enum { SECTOR = 0x800, CLASS_DISC = 0xF0000003, LAST_SECTOR = 0x10, COMMAND_DONE = 0x20 };
static u8 s_buffer[8 * SECTOR];

static u32 sum_of(const u8* bytes, u32 count) {
    u32 sum = 0;
    while (count--) sum = sum * 31 + *bytes++;
    return sum;
}

static void list(const char* pattern) {
    DirectoryEntry entry;
    printf("%s:", pattern);
    for (DirectoryEntry* found = firstfile(pattern, &entry); found; found = nextfile(found))
        printf(" %s (%u)", found->name, found->size);
    printf("\n");
}

static void check_files(void) {
    int file = open("cdrom:\\WORDS.TXT;1", 1);
    int got = read(file, s_buffer, SECTOR);
    printf("read %d: %.12s, at %d, closed %d\n", got, s_buffer, lseek(file, 0, 1), close(file) == file);
    file = open("cdrom:\\DATA\\NUMBERS.TXT;1", 1);
    got = read(file, s_buffer, sizeof s_buffer);
    printf("read %d: %x, then %d, error %x\n", got, sum_of(s_buffer, got), read(file, s_buffer, SECTOR), errno());
    lseek(file, 3 * SECTOR, 0);
    got = read(file, s_buffer, SECTOR);
    printf("fourth sector %d: %x, odd length %d\n", got, sum_of(s_buffer, got), read(file, s_buffer, 100));
    close(file);
    printf("missing %d, error %x\n", open("cdrom:\\NOBODY.TXT;1", 1), errno());
}

static void check_directories(void) {
    list("cdrom:*");
    list("cdrom:\\DATA\\*");
    list("cdrom:\\DATA\\N*");
    printf("cd %d %d\n", cd("cdrom:\\DATA"), cd("cdrom:\\NOWHERE"));
    int file = open("cdrom:NUMBERS.TXT;1", 1);
    printf("without directory %d\n", file >= 0);
    close(file);
    cd("cdrom:\\");
}

static void check_sectors(void) {
    int sector = CdGetLbn("cdrom:\\DATA\\NUMBERS.TXT;1");
    int got = CdReadSector(2, sector, s_buffer);
    printf("two sectors %d: %x, status %x\n", got, sum_of(s_buffer, 2 * SECTOR), CdGetStatus());
}

static void check_events(void) {
    int sector = CdGetLbn("cdrom:\\DATA\\NUMBERS.TXT;1") + 150;
    u8 location[3], status = 0;
    u32 parts[3] = {sector / 4500, sector / 75 % 60, sector % 75};
    for (int i = 0; i < 3; i++) location[i] = parts[i] / 10 << 4 | parts[i] % 10;
    int done = OpenEvent(CLASS_DISC, COMMAND_DONE, EVENT_MARKS, 0);
    int last = OpenEvent(CLASS_DISC, LAST_SECTOR, EVENT_MARKS, 0);
    EnableEvent(done);
    EnableEvent(last);
    memset(s_buffer, 0, sizeof s_buffer);
    int started = CdAsyncSeekL(location);
    printf("seek %d %d, ", started, WaitEvent(done));
    started = CdAsyncGetStatus(&status);
    printf("status %d %d %x, ", started, WaitEvent(done), status);
    started = CdAsyncReadSector(2, s_buffer, 0x80);
    int arrived = WaitEvent(last);
    printf("read %d %d %d: %x, ", started, arrived, WaitEvent(done), sum_of(s_buffer, 2 * SECTOR));
    started = CdAsyncGetStatus(&status);
    printf("status %d %d %x\n", started, WaitEvent(done), status & 0x12);
}

int main(void) {
    check_files();
    check_directories();
    check_sectors();
    check_events();
    EnterCriticalSection();
    check_sectors();
    ExitCriticalSection();
    return 0;
}
