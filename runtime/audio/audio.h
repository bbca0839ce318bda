// Brings sound from the sound chip to the host's speakers. A pump feeds the device once per guest frame, and discards the sound
// while loads are accelerated or movies are skipped.
//
// All of these functions must be called on the emulation thread.
#pragma once

#include "common/types.h"

// Opens the default device, and has the pump called at each vertical blank. Call this even without sound, with `device` false:
// the pump then discards the chip's output. `buffer_ms` is the amount of sound to buffer.
void audio_start(bool device, int buffer_ms);
void audio_stop();
// Call this when a device was added. Sound starts then if audio_start found no device.
void audio_device_added();
// Call this when the device was removed, or the sound server has ended. The next frames look for another device.
void audio_device_removed();

// Call this once per vertical blank. `mute` means that a movie is being skipped, and `hurry` that a load is accelerated.
void audio_frame(bool mute, bool hurry);

// Passes the sound that the chip has mixed to the host, or discards it.
void sdl_audio_pump(bool discard);

// Call this while the guest is paused. Buffered sound still plays. The pause ends with the next pump after audio_resync.
void audio_pause();
// Call this after a pause, or after another state was loaded. The next pump then throws away the pending sound.
void audio_resync();
void audio_cancel_fade_in();

// The volume in percent.
int host_volume_get();
void host_volume_set(int percent);

// Reports how much sound is buffered, and the correction between the two clocks. Without a device, returns 0 and sets all but
// the rate to 0.
int psx_audio_out_stats(double* fill_ms, double* target_ms, u64* underruns, u64* overflows, double* correction, i32* legacy,
                        i32* rate);

// The first is set if the sound of accelerated loads is to be discarded, the second while it is being discarded.
extern i32 g_turbo_audio_sink_enabled;
extern i32 g_turbo_audio_sink_active;
extern u64 g_turbo_audio_sink_frames; // frames discarded so far
