/* The sound chip: our instruments and noises in its memory, 24 voices that play them, and an echo. */
#ifndef TITLE_SOUND_H
#define TITLE_SOUND_H

#include "common/types.h"
#include "sounds.h"

enum { PAN_LEFT = 0, PAN_MIDDLE = 64, PAN_RIGHT = 128 };
enum { LOUD = 127 };
/* Instead of a number of frames: a voice is kept until it has died away, or until sound_stop. */
enum { ITSELF = 0, HELD = -1 };

void sound_start(void);
/* `pitch` is in semitones: C4 is 60. For noises it is relative to their own pitch. Returns the voice, which is
 * released after `frames`. */
int sound_play(int sound, int pitch, int volume, int pan, int frames);
void sound_stop(int voice);
void sound_set_volume(int voice, int volume, int pan);
/* Stops everything at once, except what the disc plays. */
void sound_stop_all(void);
/* What comes from the disc: film sound. */
void sound_set_disc_volume(int volume);
/* Once a frame, from the VBLANK interrupt. */
void sound_tick(void);

#endif
