// The host's playback device, as a stream of stereo 16-bit samples that a callback supplies or the program queues.
#pragma once

#include "common/types.h"

// Called on SDL's audio thread, with the stream locked. Fills `bytes` bytes of `buffer`.
using PsxAudioPull = void (*)(u8* buffer, int bytes);

// Opens the device, which starts paused. If `pull` is null, the program queues the samples.
bool psx_sdl_audio_open(int rate, PsxAudioPull pull);
void psx_sdl_audio_close();
bool psx_sdl_audio_is_open();
bool psx_sdl_audio_resume();

bool psx_sdl_audio_queue(const void* data, u32 bytes);
u32 psx_sdl_audio_queued_size();
void psx_sdl_audio_clear();

void psx_sdl_audio_lock();
void psx_sdl_audio_unlock();
