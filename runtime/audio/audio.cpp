#include "runtime/audio/audio.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/audio/rate_ring.h"
#include "runtime/audio/sdl_audio.h"
#include "runtime/board/vblank.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/audio_trace.h"
#include "runtime/netplay/netplay.h"
#include "runtime/state/self_check.h"

#include <SDL3/SDL.h>
#include <algorithm>

static constexpr int PUMP_FRAMES = 2048;       // most frames to pass on at once; more would only delay the sound
static constexpr int FADE_FRAMES = 1764;       // 40 ms
static constexpr u32 MAX_QUEUED_BYTES = 35280; // 200 ms
static constexpr int SILENT_AFTER_MUTE = 8;    // guest frames

enum Gate { OPEN, MUTED, DISCARDING };

i32 g_turbo_audio_sink_enabled;
i32 g_turbo_audio_sink_active;
u64 g_turbo_audio_sink_frames;

static RabState s_drc; // shared with the audio thread, and protected by the stream's lock
static bool s_drc_ready;
static bool s_device_is_lost;
// Set until the first device is open. SDL's audio stays initialized meanwhile, because SDL reports new devices only then.
static bool s_waits_for_device;
static int s_buffer_ms;
// Set if samples are queued with the device instead of going through the ring.
static bool s_queues;

static i16 s_buffer[2 * PUMP_FRAMES];
static Gate s_gate;
static int s_fade_in_left;
static bool s_resync;
static bool s_rebase_underruns; // the next pump doesn't report underruns, because they happened during a silence
static u64 s_known_underruns;
static u64 s_queue_underruns;
static bool s_queued_once;
static int s_volume = 100;
static int s_silent_left;

int host_volume_get() { return s_volume; }
void host_volume_set(int percent) { s_volume = std::clamp(percent, 0, 100); }
void audio_resync() { s_resync = true; }
void audio_cancel_fade_in() { s_fade_in_left = 0; }

static void scale(int frame, float gain) {
    for (int side = 0; side < 2; ++side) {
        i16& sample = s_buffer[2 * frame + side];
        sample = static_cast<i16>(static_cast<float>(sample) * gain);
    }
}

// --- To the device ---

static void sdl_drc_callback(u8* buffer, int bytes) {
    auto* frames = reinterpret_cast<i16*>(buffer);
    rab_pull(&s_drc, frames, bytes / 4);
    audio_trace_pcm(AUDIO_TAP_HOST, frames, bytes / 4);
}

static void send(int frames) {
    if (s_queues) {
        audio_trace_pcm(AUDIO_TAP_HOST, s_buffer, frames);
        psx_sdl_audio_queue(s_buffer, static_cast<u32>(frames) * 4);
        s_queued_once = true;
    } else if (s_drc_ready) {
        psx_sdl_audio_lock();
        rab_push(&s_drc, s_buffer, frames);
        psx_sdl_audio_unlock();
    }
}

static void fade_in_and_send(int frames) {
    for (int i = 0; i < frames && s_fade_in_left > 0; ++i, --s_fade_in_left)
        scale(i, 1 - static_cast<float>(s_fade_in_left) / FADE_FRAMES);
    if (s_volume < 100)
        for (int i = 0; i < frames; ++i) scale(i, static_cast<float>(s_volume) / 100);
    send(frames);
}

static RabStats ring_stats() {
    RabStats stats = {};
    if (!s_drc_ready) return stats;
    psx_sdl_audio_lock();
    rab_get_stats(&s_drc, &stats);
    psx_sdl_audio_unlock();
    return stats;
}

// --- The pump ---

// Resumes after a pause or a silence.
static void resume() {
    s_rebase_underruns = true;
    if (!s_drc_ready) return;
    psx_sdl_audio_lock();
    rab_refill(&s_drc);
    psx_sdl_audio_unlock();
}

void audio_pause() {
    s_queued_once = false; // an empty queue isn't an underrun during a pause
    if (!s_drc_ready) return;
    psx_sdl_audio_lock();
    rab_pause(&s_drc);
    psx_sdl_audio_unlock();
}

static void resync() {
    s_resync = false;
    spu_output_flush();
    if (s_queues) psx_sdl_audio_clear();
    resume();
}

// Moves the latest frames that the chip has mixed into s_buffer. Returns their number.
static int take(bool discard, u32 ready) {
    spu_catch_up();
    if (s_resync) {
        resync();
        return 0;
    }
    int waiting = spu_output_available();
    if (waiting <= 0) return 0;
    if (waiting > PUMP_FRAMES) {
        if (discard) g_turbo_audio_sink_frames += static_cast<u64>(waiting - PUMP_FRAMES);
        waiting = spu_output_drop(waiting - PUMP_FRAMES);
    }
    audio_trace_event(AUDIO_EVENT_PUMP, waiting, ready);
    return spu_output_pop(s_buffer, PUMP_FRAMES);
}

static void pump_nowhere(bool discard) {
    const int frames = take(discard, 0);
    if (!discard || frames == 0) return;
    g_turbo_audio_sink_frames += static_cast<u64>(frames);
    audio_trace_event(AUDIO_EVENT_DISCARD, frames, 0);
}

static void pump_queue() {
    const u32 queued = psx_sdl_audio_queued_size();
    if (queued == 0 && s_queued_once) {
        ++s_queue_underruns;
        audio_trace_event(AUDIO_EVENT_UNDERRUN, 0, 0);
    }
    const bool full = queued > MAX_QUEUED_BYTES;
    if (full) audio_trace_event(AUDIO_EVENT_PUMP_SKIP, static_cast<i32>(queued), 0);
    const int frames = take(false, queued);
    if (frames > 0 && !full) fade_in_and_send(frames);
}

static void pump_ring() {
    const RabStats stats = ring_stats();
    if (!s_rebase_underruns && stats.underruns > s_known_underruns)
        audio_trace_event(AUDIO_EVENT_UNDERRUN, static_cast<i32>(stats.underruns - s_known_underruns), 1);
    s_rebase_underruns = false;
    s_known_underruns = stats.underruns;
    const int frames = take(false, static_cast<u32>(stats.fill_ms));
    if (frames > 0) fade_in_and_send(frames);
}

void sdl_audio_pump(bool discard) {
    if (discard || !psx_sdl_audio_is_open())
        pump_nowhere(discard);
    else if (s_queues)
        pump_queue();
    else
        pump_ring();
}

static void sdl_audio_pump_midframe() {
    if (s_gate != MUTED) sdl_audio_pump(s_gate == DISCARDING);
}

// --- The device ---

static bool open_device() {
    if (!SDL_InitSubSystem(SDL_INIT_AUDIO)) return false;
    if (psx_sdl_audio_open(SOUND_RATE, s_queues ? nullptr : sdl_drc_callback)) return psx_sdl_audio_resume();
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
    return false;
}

static void close_device() {
    if (!psx_sdl_audio_is_open()) return;
    psx_sdl_audio_close(); // the audio thread no longer asks for sound after this
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

void audio_device_removed() { s_device_is_lost |= psx_sdl_audio_is_open(); }

// Restarts SDL's audio, because SDL doesn't reconnect to a sound server that was restarted. The hint keeps SDL from opening the
// hardware itself in the meantime, which would lock the server out.
static void replace_device() {
    constexpr u64 PAUSE_MS = 1000;
    static u64 s_last_try;
    const u64 now = psx_host_mono_ms();
    if (now - s_last_try < PAUSE_MS) return;
    s_last_try = now;
    if (const char* driver = SDL_GetCurrentAudioDriver()) SDL_SetHint(SDL_HINT_AUDIO_DRIVER, driver);
    close_device();
    s_device_is_lost = !open_device();
    s_resync = true;
}

// --- Once a frame ---

// Fades out the last sound before a silence, so that it doesn't break off.
static void fade_out() {
    float gain = (1 - static_cast<float>(s_fade_in_left) / FADE_FRAMES) * static_cast<float>(s_volume) / 100;
    s_fade_in_left = 0;
    spu_catch_up();
    const int frames = spu_output_pop(s_buffer, FADE_FRAMES);
    const float step = frames ? gain / static_cast<float>(frames) : 0;
    for (int i = 0; i < frames; ++i, gain -= step) scale(i, gain);
    audio_trace_event(AUDIO_EVENT_MUTE, frames, 0);
    send(frames);
}

static void fade_in_from_now(u32 reason) {
    s_fade_in_left = FADE_FRAMES;
    resume();
    audio_trace_event(AUDIO_EVENT_UNMUTE, FADE_FRAMES, reason);
}

static void discard_hurried() {
    if (!g_turbo_audio_sink_active) audio_trace_event(AUDIO_EVENT_MUTE, 0, 2);
    g_turbo_audio_sink_active = 1;
    s_gate = DISCARDING;
    sdl_audio_pump(true);
}

void audio_frame(bool mute, bool hurry) {
    if (s_device_is_lost) replace_device();
    if (mute) {
        if (s_gate != MUTED) fade_out();
        s_gate = MUTED;
        s_silent_left = SILENT_AFTER_MUTE;
    } else if (s_silent_left > 0) {
        --s_silent_left;
    } else if (s_gate == MUTED) {
        s_gate = OPEN;
        fade_in_from_now(0);
    }
    if (s_gate == MUTED) {
        // Sound that is mixed while the gate is closed is dropped. Otherwise all of it would be heard when the gate opens.
        spu_catch_up();
        return;
    }
    if (hurry && g_turbo_audio_sink_enabled) {
        discard_hurried();
        return;
    }
    if (g_turbo_audio_sink_active) fade_in_from_now(2);
    g_turbo_audio_sink_active = 0;
    s_gate = OPEN;
    sdl_audio_pump(false);
}

// --- Start and stop ---

static bool wants_queue() { return env_on("PSXTOVEL_AUDIO_LEGACY"); }

static bool start_ring() {
    RabConfig config;
    rab_config_defaults(&config);
    config.in_rate = config.out_rate = SOUND_RATE; // SDL's stream converts the sound to the device's rate
    config.target_ms = s_buffer_ms;
    return rab_init(&s_drc, &config) == RAB_OK;
}

static void stop_waiting_for_device() {
    if (s_waits_for_device) SDL_QuitSubSystem(SDL_INIT_AUDIO);
    s_waits_for_device = false;
}

static void start_device() {
    s_queues = wants_queue();
    s_queued_once = false;
    s_queue_underruns = s_known_underruns = 0;
    s_drc_ready = !s_queues && start_ring();
    if (!s_queues && !s_drc_ready) return;
    // A device usually takes 23 ms of sound at a time, and the guest delivers 17 ms. If the buffer is small, the device has to
    // take smaller portions.
    constexpr int SMALL_MS = 60;
    SDL_SetHint("SDL_AUDIO_DEVICE_SAMPLE_FRAMES", s_buffer_ms < SMALL_MS ? "512" : nullptr);
    if (!s_waits_for_device) s_waits_for_device = SDL_InitSubSystem(SDL_INIT_AUDIO);
    if (open_device()) {
        stop_waiting_for_device();
        return audio_trace_set_tap_rate(AUDIO_TAP_HOST, SOUND_RATE);
    }
    log_warn("no sound: %s", SDL_GetError());
    rab_free(&s_drc);
    s_drc_ready = false;
}

void audio_device_added() {
    if (s_waits_for_device) start_device();
}

// Returns whether the chip's output is dropped. Frames that run again were already heard the first time.
static int is_silent() { return s_gate == MUTED || psx_netplay_is_resimulating() || psx_selfcheck_resim_active(); }

void audio_start(bool device, int buffer_ms) {
    audio_trace_init();
    s_buffer_ms = buffer_ms;
    if (device) start_device();
    spu_set_output_gate(is_silent);
    psx_set_midframe_audio_pump(sdl_audio_pump_midframe);
    sdl_audio_pump_midframe();
}

void audio_stop() {
    psx_set_midframe_audio_pump(nullptr);
    spu_set_output_gate(nullptr);
    close_device();
    stop_waiting_for_device();
    rab_free(&s_drc);
    s_drc_ready = s_queues = s_device_is_lost = false;
    s_queue_underruns = 0;
    s_gate = OPEN;
    s_fade_in_left = s_silent_left = 0;
}

int psx_audio_out_stats(double* fill_ms, double* target_ms, u64* underruns, u64* overflows, double* correction, i32* legacy,
                        i32* rate) {
    const bool open = psx_sdl_audio_is_open();
    const RabStats ring = ring_stats();
    *fill_ms = s_drc_ready ? ring.fill_ms : psx_sdl_audio_queued_size() * 1000.0 / (SOUND_RATE * 4);
    *target_ms = s_drc_ready ? s_drc.config.target_ms : 0;
    *underruns = s_drc_ready ? ring.underruns : s_queue_underruns;
    *overflows = ring.overflows;
    *correction = ring.correction;
    *legacy = s_queues;
    *rate = SOUND_RATE;
    return open;
}
