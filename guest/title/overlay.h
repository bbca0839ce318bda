/* The overlays with the game's scenes, which take turns in memory. Each overlay is a program of its own, loaded behind the boot
 * program. This file declares what they share. */
#ifndef TITLE_OVERLAY_H
#define TITLE_OVERLAY_H

#include "common/types.h"

typedef enum Scene { SCENE_FILM, SCENE_TITLE, SCENE_RIVER, SCENE_DEMO, SCENE_HARBOUR } Scene;

/* The header of an overlay, at 0x80039000. */
typedef struct Overlay {
    Scene (*run)(Scene scene); /* returns the next scene */
    u8 *bss_start, *bss_end;
} Overlay;

/* Defines the header of an overlay. Use it in one source file of each overlay. */
#define OVERLAY(function)                                                                                                      \
    extern u8 overlay_bss_start[], overlay_bss_end[];                                                                          \
    __attribute__((section(".overlay"), used)) static const Overlay s_overlay = {function, overlay_bss_start, overlay_bss_end}

/* The result of a voyage. */
typedef struct Voyage {
    u32 score;
    u16 notes, all_notes;
    u16 lamps, all_lamps;
    u16 longest; /* most notes sung in a row */
    i32 way;     /* distance that the boat covered */
    u8 arrived;  /* set if the boat arrived with its flame alight */
    u8 demo;     /* set if nobody steered */
} Voyage;
extern Voyage g_voyage;
extern int g_swift_current; /* set if the player chose the swift current in the menu */

#endif
