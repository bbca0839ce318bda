#include "guest/lib/kernel.h"
#include "guest/title/course.h"
#include "guest/title/draw.h"
#include "guest/title/files.h"
#include "guest/title/geometry.h"
#include "guest/title/music.h"
#include "guest/title/overlay.h"
#include "guest/title/pads.h"
#include "guest/title/save.h"
#include "guest/title/sound.h"
#include "guest/title/text.h"

#define PICTURE_TABLE
#include "pictures.h"

enum { OVERLAY_ADDRESS = 0x80039000, OVERLAY_ROOM = 0x2F000 };

Voyage g_voyage;
int g_swift_current;

static void load_pictures(void) {
    file_load("PICTURES.BIN", g_workshop, WORKSHOP_SIZE);
    draw_upload_all(g_workshop);
}

static Scene run(Scene scene) {
    static const char* const files[] = {
        [SCENE_FILM] = "SHORE.BIN", [SCENE_TITLE] = "SHORE.BIN",     [SCENE_RIVER] = "RIVER.BIN",
        [SCENE_DEMO] = "RIVER.BIN", [SCENE_HARBOUR] = "HARBOUR.BIN",
    };
    static const char* loaded;
    const Overlay* overlay = (const Overlay*)OVERLAY_ADDRESS;
    if (loaded != files[scene]) {
        loaded = files[scene];
        file_load(loaded, (void*)OVERLAY_ADDRESS, OVERLAY_ROOM);
        FlushCache();
    }
    for (u8* at = overlay->bss_start; at < overlay->bss_end; at++) *at = 0;
    draw_resume();
    Scene next = overlay->run(scene);
    printf("%u late pictures\n", draw_resume());
    return next;
}

int main(void) {
    geometry_start();
    draw_start();
    text_start();
    load_pictures();
    course_load();
    sound_start();
    pads_start();
    save_start();
    save_load();
    Scene scene = SCENE_FILM;
    while (1) scene = run(scene);
}
