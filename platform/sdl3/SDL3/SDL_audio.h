/* Plays audio through a stream, which takes samples in the caller's format and feeds the device. */
#ifndef SDL3_AUDIO_H
#define SDL3_AUDIO_H

#include "SDL3/SDL_stdinc.h"

typedef enum sdl3_AudioFormat {
    SDL_AUDIO_UNKNOWN = 0x0000,
    SDL_AUDIO_U8 = 0x0008,
    SDL_AUDIO_S8 = 0x8008,
    SDL_AUDIO_S16LE = 0x8010,
    SDL_AUDIO_S16BE = 0x9010,
    SDL_AUDIO_S32LE = 0x8020,
    SDL_AUDIO_S32BE = 0x9020,
    SDL_AUDIO_F32LE = 0x8120,
    SDL_AUDIO_F32BE = 0x9120,
    SDL_AUDIO_S16 = SDL_AUDIO_S16LE,
    SDL_AUDIO_S32 = SDL_AUDIO_S32LE,
    SDL_AUDIO_F32 = SDL_AUDIO_F32LE
} sdl3_AudioFormat;

typedef struct sdl3_AudioSpec {
    sdl3_AudioFormat format;
    int channels;
    int freq;
} sdl3_AudioSpec;

typedef Uint32 sdl3_AudioDeviceID;
#define SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK ((sdl3_AudioDeviceID)0xFFFFFFFFu)

typedef struct sdl3_AudioStream sdl3_AudioStream;

/* Called when the device is about to take `total_amount` bytes, of which `additional_amount` aren't in the stream yet. Runs
 * on the device's thread, with the stream locked. */
typedef void (*sdl3_AudioStreamCallback)(void* userdata, sdl3_AudioStream* stream, int additional_amount, int total_amount);

SDL3_BEGIN
const char* sdl3_GetCurrentAudioDriver(void); /* returns null if no driver is running */
/* Opens a device with a stream bound to it. The device is paused. Only the default playback device is supported here. */
sdl3_AudioStream* sdl3_OpenAudioDeviceStream(sdl3_AudioDeviceID device, const sdl3_AudioSpec* spec,
                                             sdl3_AudioStreamCallback callback, void* userdata);
void sdl3_DestroyAudioStream(sdl3_AudioStream* stream); /* closes its device too */
bool sdl3_ResumeAudioStreamDevice(sdl3_AudioStream* stream);
bool sdl3_PutAudioStreamData(sdl3_AudioStream* stream, const void* data, int length);
int sdl3_GetAudioStreamQueued(sdl3_AudioStream* stream); /* bytes that the device hasn't taken yet; -1 on failure */
bool sdl3_ClearAudioStream(sdl3_AudioStream* stream);
bool sdl3_LockAudioStream(sdl3_AudioStream* stream);
bool sdl3_UnlockAudioStream(sdl3_AudioStream* stream);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_AudioFormat sdl3_AudioFormat
#define SDL_AudioSpec sdl3_AudioSpec
#define SDL_AudioDeviceID sdl3_AudioDeviceID
#define SDL_AudioStream sdl3_AudioStream
#define SDL_AudioStreamCallback sdl3_AudioStreamCallback

#define SDL_GetCurrentAudioDriver sdl3_GetCurrentAudioDriver
#define SDL_OpenAudioDeviceStream sdl3_OpenAudioDeviceStream
#define SDL_DestroyAudioStream sdl3_DestroyAudioStream
#define SDL_ResumeAudioStreamDevice sdl3_ResumeAudioStreamDevice
#define SDL_PutAudioStreamData sdl3_PutAudioStreamData
#define SDL_GetAudioStreamQueued sdl3_GetAudioStreamQueued
#define SDL_ClearAudioStream sdl3_ClearAudioStream
#define SDL_LockAudioStream sdl3_LockAudioStream
#define SDL_UnlockAudioStream sdl3_UnlockAudioStream
#endif

#endif
