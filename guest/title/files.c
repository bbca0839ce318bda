#include "guest/title/files.h"

#include "guest/lib/kernel.h"
#include "guest/title/draw.h"
#include "guest/title/text.h"

enum { SECTOR = 0x800 };

u32 g_workshop[WORKSHOP_SIZE / 4];

/* A whole file; -1 while it can't be read. */
static int load(const char* path, void* to, int room) {
    DirectoryEntry entry;
    if (!firstfile(path, &entry)) return -1;
    int file = open(path, 1), whole = ((int)entry.size + SECTOR - 1) & -SECTOR;
    int done = file >= 0 && whole <= room && read(file, to, whole) == whole;
    close(file);
    return done ? (int)entry.size : -1;
}

static void draw_request(void) {
    draw_background(0);
    text_draw_centered("Please insert the disc", SCREEN_WIDTH / 2, 114, SMALL, PLAIN);
    draw_frame();
}

int file_load(const char* name, void* to, int room) {
    enum { FRAMES_BETWEEN = 30 };
    char path[32] = "cdrom:\\";
    strcat(path, name);
    strcat(path, ";1");
    int size = load(path, to, room);
    if (size >= 0) return size;
    printf("cannot read %s\n", path);
    curtain_open();
    while ((size = load(path, to, room)) < 0)
        for (int i = 0; i < FRAMES_BETWEEN; i++) draw_request();
    curtain_close();
    while (!curtain_closed()) draw_request();
    return size;
}
