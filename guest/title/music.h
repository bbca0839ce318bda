/* Plays the music. The boat follows the music's clock: 512 units are an eighth note, and the speed is the number of units per
 * frame. */
#ifndef TITLE_MUSIC_H
#define TITLE_MUSIC_H

#include "common/types.h"

typedef enum SongName { SONG_TITLE, SONG_RIVER, SONG_HARBOUR } SongName;

/* Plays a song from its beginning. */
void music_play(SongName song, i32 speed);
void music_stop(void);
void music_set_speed(i32 speed);
/* Sets how many instruments play, from 0 for only the first ones to 2 for all of them. */
void music_set_layers(int layers);
/* Returns how far the music is, in units. The value keeps growing when the song repeats. */
i32 music_way(void);
/* Called once per frame by the VBLANK interrupt. */
void music_tick(void);

#endif
