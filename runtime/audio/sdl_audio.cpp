#include "runtime/audio/sdl_audio.h"

#include <SDL3/SDL.h>
#include <algorithm>

static SDL_AudioStream* s_audio_stream;
static PsxAudioPull s_audio_pull;

static void feed(void*, SDL_AudioStream* stream, int additional_bytes, int) {
    alignas(4) u8 buffer[16384];
    while (additional_bytes > 0) {
        const int part = std::min<int>(additional_bytes, sizeof buffer);
        s_audio_pull(buffer, part);
        if (!SDL_PutAudioStreamData(stream, buffer, part)) return;
        additional_bytes -= part;
    }
}

bool psx_sdl_audio_open(int rate, PsxAudioPull pull) {
    if (s_audio_stream) return false;
    const SDL_AudioSpec spec = {SDL_AUDIO_S16LE, 2, rate};
    s_audio_pull = pull;
    s_audio_stream = SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, pull ? feed : nullptr, nullptr);
    return s_audio_stream != nullptr;
}

void psx_sdl_audio_close() {
    if (s_audio_stream) SDL_DestroyAudioStream(s_audio_stream);
    s_audio_stream = nullptr;
}

bool psx_sdl_audio_is_open() { return s_audio_stream != nullptr; }
bool psx_sdl_audio_resume() { return s_audio_stream && SDL_ResumeAudioStreamDevice(s_audio_stream); }

bool psx_sdl_audio_queue(const void* data, u32 bytes) {
    return s_audio_stream && SDL_PutAudioStreamData(s_audio_stream, data, static_cast<int>(bytes));
}

u32 psx_sdl_audio_queued_size() {
    return s_audio_stream ? static_cast<u32>(std::max(0, SDL_GetAudioStreamQueued(s_audio_stream))) : 0;
}

void psx_sdl_audio_clear() {
    if (s_audio_stream) SDL_ClearAudioStream(s_audio_stream);
}

void psx_sdl_audio_lock() {
    if (s_audio_stream) SDL_LockAudioStream(s_audio_stream);
}
void psx_sdl_audio_unlock() {
    if (s_audio_stream) SDL_UnlockAudioStream(s_audio_stream);
}
