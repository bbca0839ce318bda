/* Scenes that take turns in memory. Each is a program of its own, loaded after the boot program; this is what they share. */
#ifndef TITLE_OVERLAY_H
#define TITLE_OVERLAY_H

#include "common/types.h"

typedef enum Scene { SCENE_FILM, SCENE_TITLE, SCENE_RIVER, SCENE_DEMO, SCENE_HARBOUR } Scene;

/* What an overlay begins with, at 0x80039000. */
typedef struct Overlay {
    Scene (*run)(Scene scene); /* returns the next one */
    u8 *bss_start, *bss_end;
} Overlay;

/* Put this into one source of each overlay. */
#define OVERLAY(function)                                                                                                      \
    extern u8 overlay_bss_start[], overlay_bss_end[];                                                                          \
    __attribute__((section(".overlay"), used)) static const Overlay s_overlay = {function, overlay_bss_start, overlay_bss_end}

/* How a voyage went. */
typedef struct Voyage {
    u32 score;
    u16 notes, all_notes;
    u16 lamps, all_lamps;
    u16 longest; /* notes in a row */
    i32 way;     /* how far it went */
    u8 arrived;  /* with the flame alight */
    u8 demo;     /* nobody steered */
} Voyage;
extern Voyage g_voyage;
extern int g_swift_current; /* as chosen in the menu */

#endif
