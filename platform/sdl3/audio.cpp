// Implements an SDL3 audio stream with an SDL 2 device. SDL 2 holds the device's lock while it asks for data, so the stream
// uses the same lock.
#define SDL3_LAYER
#include "SDL3/SDL_audio.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

struct sdl3_AudioStream {
    SDL_AudioDeviceID device;
    sdl3_AudioStreamCallback callback;
    void* userdata;
    Uint8 silence;
    std::vector<Uint8> data;
    size_t taken; // bytes at the front of `data` that the device has already taken

    int queued() const { return static_cast<int>(data.size() - taken); }
};

static void feed_device(void* userdata, Uint8* out, int length) {
    auto* stream = static_cast<sdl3_AudioStream*>(userdata);
    if (stream->callback) stream->callback(stream->userdata, stream, std::max(0, length - stream->queued()), length);
    const int given = std::min(length, stream->queued());
    if (given > 0) memcpy(out, stream->data.data() + stream->taken, given);
    memset(out + given, stream->silence, length - given);
    stream->taken += given;
    if (stream->queued() == 0) {
        stream->data.clear();
        stream->taken = 0;
    }
}

static int device_frames(int rate) {
    const char* wanted = SDL_GetHint("SDL_AUDIO_DEVICE_SAMPLE_FRAMES");
    if (const int frames = wanted ? SDL_atoi(wanted) : 0; frames > 0 && frames < 0x10000) return frames;
    return rate <= 22050 ? 512 : rate <= 48000 ? 1024 : 2048;
}

const char* sdl3_GetCurrentAudioDriver() { return SDL_GetCurrentAudioDriver(); }

sdl3_AudioStream* sdl3_OpenAudioDeviceStream(sdl3_AudioDeviceID device, const sdl3_AudioSpec* spec,
                                             sdl3_AudioStreamCallback callback, void* userdata) {
    if (device != SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK || !spec) {
        SDL_SetError("Only the default playback device with a given format is supported");
        return nullptr;
    }
    auto* stream = new (std::nothrow) sdl3_AudioStream{};
    if (!stream) return nullptr;
    stream->callback = callback;
    stream->userdata = userdata;
    stream->silence = spec->format == SDL_AUDIO_U8 ? 0x80 : 0;
    SDL_AudioSpec wanted = {};
    wanted.freq = spec->freq;
    wanted.format = static_cast<SDL_AudioFormat>(spec->format); // both SDL versions have the same codes for formats
    wanted.channels = static_cast<Uint8>(spec->channels);
    wanted.samples = static_cast<Uint16>(device_frames(spec->freq));
    wanted.callback = feed_device;
    wanted.userdata = stream;
    stream->device = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0); // converts to what the device wants
    if (!stream->device) {
        delete stream;
        return nullptr;
    }
    return stream;
}

void sdl3_DestroyAudioStream(sdl3_AudioStream* stream) {
    if (!stream) return;
    SDL_CloseAudioDevice(stream->device);
    delete stream;
}

bool sdl3_ResumeAudioStreamDevice(sdl3_AudioStream* stream) {
    if (!stream) return false;
    SDL_PauseAudioDevice(stream->device, 0);
    return true;
}

bool sdl3_LockAudioStream(sdl3_AudioStream* stream) {
    if (!stream) return false;
    SDL_LockAudioDevice(stream->device);
    return true;
}
bool sdl3_UnlockAudioStream(sdl3_AudioStream* stream) {
    if (!stream) return false;
    SDL_UnlockAudioDevice(stream->device);
    return true;
}

bool sdl3_PutAudioStreamData(sdl3_AudioStream* stream, const void* data, int length) {
    if (!stream || !data || length < 0) return false;
    SDL_LockAudioDevice(stream->device); // also works on the device's own thread
    if (stream->taken > stream->data.size() / 2) {
        stream->data.erase(stream->data.begin(), stream->data.begin() + static_cast<ptrdiff_t>(stream->taken));
        stream->taken = 0;
    }
    const auto* bytes = static_cast<const Uint8*>(data);
    stream->data.insert(stream->data.end(), bytes, bytes + length);
    sdl3_UnlockAudioStream(stream);
    return true;
}

int sdl3_GetAudioStreamQueued(sdl3_AudioStream* stream) {
    if (!sdl3_LockAudioStream(stream)) return -1;
    const int queued = stream->queued();
    sdl3_UnlockAudioStream(stream);
    return queued;
}

bool sdl3_ClearAudioStream(sdl3_AudioStream* stream) {
    if (!sdl3_LockAudioStream(stream)) return false;
    stream->data.clear();
    stream->taken = 0;
    sdl3_UnlockAudioStream(stream);
    return true;
}
