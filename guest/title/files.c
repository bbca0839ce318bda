#include "guest/title/files.h"

#include "guest/lib/kernel.h"
#include "guest/title/draw.h"
#include "guest/title/text.h"

enum { SECTOR = 0x800 };

u32 g_workshop[WORKSHOP_SIZE / 4];

typedef enum Trouble { NONE, NO_DISC, TOO_LARGE } Trouble;

/* Reads a file into `to`, which has room for `room` bytes. If `to` is null, only finds the file. */
static Trouble try(const char* name, DirectoryEntry* entry, void* to, int room) {
    char path[32] = "cdrom:\\";
    strcat(path, name);
    strcat(path, ";1");
    if (!firstfile(path, entry)) return NO_DISC;
    if (!to) return NONE;
    int whole = ((int)entry->size + SECTOR - 1) & -SECTOR;
    if (whole > room) return TOO_LARGE;
    int file = open(path, 1), done = file >= 0 && read(file, to, whole) == whole;
    close(file);
    return done ? NONE : NO_DISC;
}

static void draw_request(const char* text) {
    draw_background(0);
    text_draw_centered(text, SCREEN_WIDTH / 2, 114, SMALL, PLAIN);
    draw_frame();
}

/* Keeps trying until the file is read. Meanwhile, the screen says what is wrong: the player has to insert the disc, or the
 * author has to make the file smaller. */
static DirectoryEntry await(const char* name, void* to, int room) {
    enum { FRAMES_BETWEEN = 30 };
    DirectoryEntry entry;
    Trouble trouble = try(name, &entry, to, room);
    if (!trouble) return entry;
    printf("cannot read %s%s\n", name, trouble == TOO_LARGE ? ": too large" : "");
    char too_large[64];
    strcpy(too_large, name);
    strcat(too_large, " is larger than ");
    strcat(too_large, text_of_number((u32)room, 1));
    strcat(too_large, " bytes");
    const char* text;
    curtain_open();
    do {
        text = trouble == TOO_LARGE ? too_large : "Please insert the disc";
        for (int i = 0; i < FRAMES_BETWEEN; i++) draw_request(text);
    } while ((trouble = try(name, &entry, to, room)));
    curtain_close();
    while (!curtain_closed()) draw_request(text);
    return entry;
}

int file_load(const char* name, void* to, int room) { return (int)await(name, to, room).size; }
u32 file_find(const char* name) { return await(name, 0, 0).sector; }
