// The host's playback device as one stream of stereo 16-bit samples, which a callback fills or which are queued.
#pragma once

#include "common/types.h"

// Fills `bytes` bytes; called on SDL's audio thread with the stream locked.
using PsxAudioPull = void (*)(u8* buffer, int bytes);

bool psx_sdl_audio_open(int rate, PsxAudioPull pull); // null to queue samples instead; starts paused
void psx_sdl_audio_close();
bool psx_sdl_audio_is_open();
bool psx_sdl_audio_resume();

bool psx_sdl_audio_queue(const void* data, u32 bytes);
u32 psx_sdl_audio_queued_size();
void psx_sdl_audio_clear();

void psx_sdl_audio_lock();
void psx_sdl_audio_unlock();
