// From the sound chip to the host's speakers: the device, the pump that feeds it once per guest frame, and what is discarded
// while loads are accelerated or movies are skipped.
//
// All of it is called on the emulation thread.
#pragma once

#include "common/types.h"

// Opens the default device, and has the core call the pump at each vertical blank. Required even without sound (`device`
// false): the pump then discards the chip's output. `buffer_ms`: how much sound to buffer.
void audio_start(bool device, int buffer_ms);
void audio_stop();
void audio_device_removed(); // or the sound server has ended; the next frames look for another device

// Once per vertical blank. `mute`: a movie is being skipped. `hurry`: a load runs faster than real time.
void audio_frame(bool mute, bool hurry);

// Passes what the chip has mixed to the host, or discards it.
void sdl_audio_pump(bool discard);

void audio_pause(); // while the guest is paused: buffered sound plays out. Ends with the next pump after audio_resync
// After a pause or a load of another state: the next pump throws away what is pending instead of playing it late.
void audio_resync();
void audio_cancel_fade_in();

// 0..100
int host_volume_get();
void host_volume_set(int percent);

// Reports how much sound is buffered, and the correction between the two clocks. Without a device, returns 0 and sets all but
// the rate to 0.
int psx_audio_out_stats(double* fill_ms, double* target_ms, u64* underruns, u64* overflows, double* correction, i32* legacy,
                        i32* rate);

// Whether the sound of accelerated loads is discarded at all, and right now.
extern i32 g_turbo_audio_sink_enabled;
extern i32 g_turbo_audio_sink_active;
extern u64 g_turbo_audio_sink_frames; // discarded so far
