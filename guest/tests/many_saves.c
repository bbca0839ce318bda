/* A game that saves and loads as the first pad tells it. The upper eight bits of the pad's buttons choose the
 * way of saving, and the lower eight are the save's number. Every byte of a save is its number, and each way
 * of saving has a save of its own. */
#include "guest/lib/saving.h"

enum { READ = 1, WRITE = 2, CREATE = 1 << 9, FRAME = 128, FRAMES = 4, BLOCK = 0x2000, READY = 1, NOT_FOUND = 2, EXISTS = 17 };
enum { OTHERWISE, AT_ONCE, SLOWLY, TWO_BLOCKS, ANEW, ON_BOTH_CARDS, BY_FRAMES, WAYS, LOAD = 0x80 };

static u8 s_save[FRAMES * FRAME];

static u32 buttons(void) {
    if (s_pads[0][0] || !s_pads[0][1]) return 0; /* no pad, or the pad hasn't been read yet */
    return ~(s_pads[0][2] | s_pads[0][3] << 8) & 0xFFFF;
}

static void wait_frames(int count) {
    while (count--)
        for (s_pads[0][1] = 0; !s_pads[0][1];) {
        }
}

/* Writes the first frames of each block, at once or one by one. If `pause` is set, pauses between two blocks,
 * as if to load or compress data. */
static int write_file(const char* name, int blocks, int pause) {
    enum { BETWEEN_BLOCKS = 90 };
    int file = open(name, WRITE), length = pause ? FRAME : FRAMES * FRAME, written = 1;
    if (file < 0) file = open(name, WRITE | CREATE | blocks << 16);
    for (int at = 0; at < blocks * FRAMES * FRAME && written; at += length) {
        if (at && at % sizeof s_save == 0) wait_frames(BETWEEN_BLOCKS);
        lseek(file, at / sizeof s_save * BLOCK + at % sizeof s_save, 0);
        written = write(file, s_save, length) == length;
        wait_frames(pause);
    }
    close(file);
    return written;
}

/* Writes a new file, and gives it the real name last. If an earlier call was interrupted before that, renames its file first,
 * because that may be the only save left. */
static int write_anew(void) {
    if (!rename("bu00:NEW", "bu00:ANEW")) {
        int reason = errno();
        if (reason == EXISTS) erase("bu00:NEW");
        if (reason != EXISTS && reason != NOT_FOUND) return 0;
    }
    if (!write_file("bu00:NEW", 1, 0)) return 0;
    erase("bu00:ANEW");
    return rename("bu00:NEW", "bu00:ANEW");
}

static int write_frame(u32 sector, const void* from) { return _card_write(0, sector, from) && _card_wait(0) == READY; }

/* Bypasses the kernel's file layer: writes to the last block, then its directory entry. The kernel has to be told about an
 * exchanged card, and about what it didn't write itself. */
static int write_by_frames(void) {
    enum { LAST = 15, SECTORS = 64, TRIES = 4 };
    static u8 entry[FRAME] = {0x51, [5] = BLOCK >> 8, [8] = 0xFF, 0xFF, 'F', 'R', 'A', 'M', 'E', 'S'};
    entry[FRAME - 1] = 0;
    for (int i = 0; i < FRAME - 1; i++) entry[FRAME - 1] ^= entry[i];
    for (int tries = 0; tries < TRIES; tries++) {
        _card_info(0);
        if (_card_wait(0) != READY) _new_card();
        int written = 1;
        for (int i = 0; i < FRAMES && written; i++) written = write_frame(LAST * SECTORS + i, s_save);
        if (written && write_frame(LAST, entry)) return _card_load(0);
    }
    return 0;
}

static int save(int way, int number) {
    memset(s_save, number, sizeof s_save);
    switch (way) {
    case OTHERWISE: return write_file("bu00:OTHER", 1, 0);
    case AT_ONCE: return write_file("bu00:ONCE", 1, 0);
    case SLOWLY: return write_file("bu00:SLOWLY", 1, 9);
    case TWO_BLOCKS: return write_file("bu00:TWO", 2, 0);
    case ANEW: return write_anew();
    case ON_BOTH_CARDS: return write_file("bu00:BOTH", 1, 0) && write_file("bu10:BOTH", 1, 0);
    default: return write_by_frames();
    }
}

/* Returns the number of a save, 0 if there is none, or -1 if it is a mix of several saves. */
static int load(int way) {
    static const char* const names[WAYS] = {"bu00:OTHER", "bu00:ONCE", "bu00:SLOWLY", "bu00:TWO",
                                            "bu00:ANEW",  "bu00:BOTH", "bu00:FRAMES"};
    int file = open(names[way], READ);
    if (file < 0 && way == ANEW) file = open("bu00:NEW", READ);
    if (file < 0) return errno() == NOT_FOUND ? 0 : -2;
    int length = read(file, s_save, sizeof s_save), number = s_save[0];
    if (way == TWO_BLOCKS) {
        lseek(file, BLOCK, 0);
        length = read(file, s_save, sizeof s_save);
    }
    close(file);
    if (length != sizeof s_save) return -2;
    for (int i = 0; i < length; i++)
        if (s_save[i] != number) return -1;
    return number;
}

int main(void) {
    start_pads_and_cards();
    for (u32 wish, last = 0;;) {
        while ((wish = buttons()) == 0 || wish == last) {
        }
        last = wish;
        int way = wish >> 8, number = wish & 0xFF;
        if (way & LOAD)
            printf("found %d %d\n", way & ~LOAD, load(way & ~LOAD));
        else
            printf("%s %d %d\n", save(way, number) ? "saved" : "failed", way, number);
    }
}
