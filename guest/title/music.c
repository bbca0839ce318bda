#include "guest/title/music.h"

#include "guest/title/sound.h"

typedef struct Note {
    u16 when; /* in units of PART; 0xFFFF ends the song */
    u8 length, sound, pitch, volume, pan, layer;
} Note;

typedef struct Song {
    const Note* notes;
    u32 end;
} Song;

#include "songs.h"

enum { PART = 64 }; /* an eighth of an eighth note */

static const Song* volatile s_song;
static const Note* s_next;
static i32 s_start; /* s_way at the time when the song last restarted */
static volatile i32 s_way;
static volatile i32 s_speed, s_layers;

void music_play(SongName song, i32 speed) {
    s_song = 0; /* the interrupt ignores the other variables while there is no song */
    s_next = s_songs[song].notes;
    s_start = s_way = 0;
    s_speed = speed;
    s_song = &s_songs[song];
}

void music_stop(void) { s_song = 0; }
void music_set_speed(i32 speed) { s_speed = speed; }
void music_set_layers(int layers) { s_layers = layers; }
i32 music_way(void) { return s_way; }

void music_tick(void) {
    const Song* song = s_song;
    if (!song) return;
    i32 way = s_way - s_start;
    for (; s_next->when * PART <= way && s_next->when != 0xFFFF; s_next++) {
        if (s_next->layer > s_layers) continue;
        int frames = s_next->length * PART / (s_speed ? s_speed : 1);
        sound_play(s_next->sound, s_next->pitch, s_next->volume, s_next->pan, frames ? frames : 1);
    }
    s_way += s_speed;
    if (way >= (i32)song->end * PART) {
        s_start += (i32)song->end * PART;
        s_next = song->notes;
    }
}
