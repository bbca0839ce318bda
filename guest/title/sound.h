/* Controls the sound chip. 24 voices play our instruments and noises from the chip's memory, with an echo. */
#ifndef TITLE_SOUND_H
#define TITLE_SOUND_H

#include "common/types.h"
#include "sounds.h"

enum { PAN_LEFT = 0, PAN_MIDDLE = 64, PAN_RIGHT = 128 };
enum { LOUD = 127 };
/* Special values for a number of frames. With ITSELF, a voice is kept until its sound has died away, with HELD until
 * sound_stop(). */
enum { ITSELF = 0, HELD = -1 };

void sound_start(void);
/* Plays a sound and returns its voice, which is released after `frames`. `pitch` is in semitones, and C4 is 60. For noises, it
 * is relative to their own pitch. */
int sound_play(int sound, int pitch, int volume, int pan, int frames);
void sound_stop(int voice);
void sound_set_volume(int voice, int volume, int pan);
/* Releases all voices at once. Sound from the disc continues. */
void sound_stop_all(void);
/* Sets the volume of sound from the disc, such as the film's. */
void sound_set_disc_volume(int volume);
/* Called once per frame by the VBLANK interrupt. */
void sound_tick(void);

#endif
