#include "guest/title/save.h"

#include "guest/lib/kernel.h"

#include "save_icon.h" /* made by assets/pictures.py */

enum { READ = 1, WRITE = 2, CREATE = 1 << 9, BACKGROUND = 1 << 15, ONE_BLOCK = 1 << 16 };
enum { FRAME = 128, ICONS = 3, LOGBOOK_FRAME = 1 + ICONS, FRAMES };
enum { DONE = 4, BUSY = 0x100, NEW = 0x2000, FAILED = 0x8000, SPECS = 4 };
enum { NEW_EVENT = 2 };     /* event for a card that was exchanged during a write, or isn't formatted */
enum { NOT_FOUND = 2 };     /* errno() if the file doesn't exist */
enum { SIGN = 0x59444445 }; /* "EDDY" */

static const char s_name[] = "bu00:BESLZZ-09017EMBER";

typedef struct TitleFrame {
    char sign[2];
    u8 icons, blocks;
    u8 title[64]; /* Shift-JIS */
    u8 unused[28];
    u16 palette[16];
} TitleFrame;

typedef struct SavedLogbook {
    u32 sign, sum;
    Logbook logbook;
    u8 unused[FRAME - 8 - sizeof(Logbook)];
} SavedLogbook;

typedef struct SaveFile {
    TitleFrame title;
    u8 icons[ICONS][FRAME];
    SavedLogbook saved;
} SaveFile;

Logbook g_logbook;
static SaveFile s_file;
static int s_events[SPECS];
static int s_handle = -1;
static SaveState s_state;

void save_start(void) {
    static const u32 specs[SPECS] = {DONE, BUSY, NEW, FAILED};
    InitCARD(1);
    StartCARD();
    _bu_init();
    for (int i = 0; i < SPECS; i++) {
        s_events[i] = OpenEvent(CLASS_CARD_FILE, specs[i], EVENT_MARKS, 0);
        EnableEvent(s_events[i]);
    }
}

static u32 sum_of(const Logbook* logbook) {
    u32 sum = SIGN;
    for (const u8* at = (const u8*)logbook; at < (const u8*)(logbook + 1); at++) sum = sum * 31 + *at;
    return sum;
}

void save_load(void) {
    int file = open(s_name, READ);
    if (file < 0) return;
    SavedLogbook* saved = &s_file.saved;
    lseek(file, LOGBOOK_FRAME * FRAME, 0);
    if (read(file, saved, FRAME) == FRAME && saved->sign == SIGN && saved->sum == sum_of(&saved->logbook)) {
        const Logbook* known = &saved->logbook;
        if (known->score > g_logbook.score) g_logbook.score = known->score;
        if (known->notes > g_logbook.notes) g_logbook.notes = known->notes;
        if (known->lamps > g_logbook.lamps) g_logbook.lamps = known->lamps;
        if (known->longest > g_logbook.longest) g_logbook.longest = known->longest;
        if (known->voyages > g_logbook.voyages) g_logbook.voyages = known->voyages;
    }
    close(file);
}

/* Writes the title in wide letters, as the console's card screen shows them. */
static void write_title(u8* to, const char* text) {
    for (; *text; text++) {
        u32 code = *text >= 'A' && *text <= 'Z' ? 0x8260 + (u32)(*text - 'A') : *text == '&' ? 0x8195 : 0x8140;
        *to++ = (u8)(code >> 8);
        *to++ = (u8)code;
    }
}

static void fill_file(void) {
    s_file = (SaveFile){.title = {.sign = {'S', 'C'}, .icons = 0x10 | ICONS, .blocks = 1}};
    write_title(s_file.title.title, "EMBER & EDDY");
    memcpy(s_file.title.palette, s_icon_palette, sizeof s_icon_palette);
    memcpy(s_file.icons, s_icons, sizeof s_icons);
    s_file.saved = (SavedLogbook){.sign = SIGN, .sum = sum_of(&g_logbook), .logbook = g_logbook};
}

static void forget_events(void) {
    for (int i = 0; i < SPECS; i++) TestEvent(s_events[i]);
}

/* Returns why a file couldn't be opened: there is no card, or it isn't formatted. */
static SaveState what_is_wrong(void) {
    forget_events();
    if (!_card_load(0)) return SAVE_NO_CARD;
    for (int i = 0;; i = (i + 1) % SPECS)
        if (TestEvent(s_events[i])) return i == NEW_EVENT ? SAVE_UNFORMATTED : SAVE_NO_CARD;
}

void save_store(void) {
    while (save_state() == SAVE_RUNS) {
    }
    int tries = 2; /* the card may be exchanged between the two calls */
    do {
        close(open(s_name, WRITE | CREATE | ONE_BLOCK)); /* fails if the file exists already */
        s_handle = open(s_name, WRITE | BACKGROUND);
    } while (s_handle < 0 && --tries);
    if (s_handle < 0) {
        /* The card can be read, but the file is still missing, so the card has no room for it. */
        s_state = errno() == NOT_FOUND ? SAVE_FULL : what_is_wrong();
        return;
    }
    /* Reads the card again, because writing only fails if the card is exchanged after this point. */
    save_load();
    fill_file();
    forget_events();
    s_state = SAVE_RUNS;
    if (write(s_handle, &s_file, sizeof s_file) < 0) {
        s_state = SAVE_FAILED;
        close(s_handle);
    }
}

SaveState save_state(void) {
    for (int i = 0; s_state == SAVE_RUNS && i < SPECS; i++) {
        if (!TestEvent(s_events[i])) continue;
        s_state = i == 0 ? SAVE_DONE : SAVE_FAILED;
        close(s_handle);
    }
    return s_state;
}
