/* The music. Its clock is the river's: 512 units are an eighth note, and the speed says how many pass in a
 * frame. */
#ifndef TITLE_MUSIC_H
#define TITLE_MUSIC_H

#include "common/types.h"

typedef enum SongName { SONG_TITLE, SONG_RIVER, SONG_HARBOUR } SongName;

/* Starts from the beginning. */
void music_play(SongName song, i32 speed);
void music_stop(void);
void music_set_speed(i32 speed);
/* How many instruments play: 0 the first ones, 2 all of them. */
void music_set_layers(int layers);
/* How far the music is; keeps counting when the song repeats. */
i32 music_way(void);
/* Once a frame, from the VBLANK interrupt. */
void music_tick(void);

#endif
