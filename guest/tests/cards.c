/* Tests memory cards: the state calls with their events, single sectors, and files. The card in slot 1 comes freshly
 * formatted, and slot 2 is empty. */
#include "guest/lib/saving.h"

enum { SECTOR = 128, BLOCK = 0x2000, SPECS = 4 };
enum { READ = 1, WRITE = 2, CREATE = 1 << 9, BACKGROUND = 1 << 15 };

static const u32 s_specs[SPECS] = {4, 0x100, 0x2000, 0x8000};
static const char* const s_names[SPECS] = {"done", "no card", "new", "error"};
static int s_events[2][SPECS];

static void open_events(void) {
    static const u32 classes[2] = {CLASS_CARD_FILE, CLASS_CARD};
    for (int level = 0; level < 2; level++)
        for (int i = 0; i < SPECS; i++) {
            s_events[level][i] = OpenEvent(classes[level], s_specs[i], EVENT_MARKS, 0);
            EnableEvent(s_events[level][i]);
        }
}

static const char* wait(int level) {
    for (;;)
        for (int i = 0; i < SPECS; i++)
            if (TestEvent(s_events[level][i])) return s_names[i];
}

static const char* when_started(int started, int level) { return started ? wait(level) : "not started"; }

static void check_state(void) {
    printf("info: %s\n", when_started(_card_info(0), 0));
    printf("write test: %s\n", when_started(_card_write_test(0), 1));
    printf("info again: %s\n", when_started(_card_info(0), 0));
    printf("load: %s\n", when_started(_card_load(0), 0));
    printf("empty slot: %s, status %x\n", when_started(_card_info(0x10), 0), _card_wait(1));
}

static void check_sectors(void) {
    static u8 from[SECTOR], to[SECTOR];
    for (int i = 0; i < SECTOR; i++) from[i] = i * 5;
    printf("write: %s, ", when_started(_card_write(0, 0x3FF, from), 1));
    printf("read: %s, ", when_started(_card_read(0, 0x3FF, to), 1));
    printf("equal %d, outside %d\n", memcmp(from, to, SECTOR) == 0, _card_read(0, 0x400, to));
}

static void list(void) {
    DirectoryEntry entry;
    printf("files:");
    for (DirectoryEntry* found = firstfile("bu00:*", &entry); found; found = nextfile(found))
        printf(" %s (%u)", found->name, found->size);
    printf("\n");
}

static u8 s_save[2 * BLOCK], s_loaded[2 * BLOCK];

static void check_files(void) {
    for (u32 i = 0; i < sizeof s_save; i++) s_save[i] = i * 3 + i / 256;
    int file = open("bu00:GAME-ONE", WRITE | CREATE | 2 << 16);
    printf("created %d, wrote %d", file >= 0, write(file, s_save, sizeof s_save));
    printf(", past the end %d\n", write(file, s_save, SECTOR));
    close(file);
    printf("twice: %d, error %x\n", open("bu00:GAME-ONE", WRITE | CREATE | 1 << 16), errno());
    close(open("bu00:GAME-TWO", WRITE | CREATE | 1 << 16));
    printf("too large: %d, error %x\n", open("bu00:BIG", WRITE | CREATE | 13 << 16), errno());
    list();

    file = open("bu00:GAME-ONE", READ | BACKGROUND);
    s_pads[0][1] = 0;
    int started = read(file, s_loaded, sizeof s_loaded);
    printf("background read %d: %s, equal %d\n", started, wait(0), memcmp(s_save, s_loaded, sizeof s_save) == 0);
    close(file);
    printf("pad read meanwhile: %x\n", s_pads[0][1]);

    printf("rename %d, erase %d\n", rename("bu00:GAME-ONE", "bu00:FIRST"), erase("bu00:GAME-TWO"));
    list();
    printf("undelete %d\n", undelete("bu00:GAME-TWO"));
    list();
    printf("format %d\n", format("bu00:"));
    list();
    printf("empty slot: %d, error %x\n", open("bu10:ANY", READ), errno());
}

int main(void) {
    start_pads_and_cards();
    open_events();
    check_state();
    check_sectors();
    check_files();
    StopCARD();
    return 0;
}
