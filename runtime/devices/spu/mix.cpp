// The clock of the sound chip, and the mix of its frames.
//
// Voices are rendered one after the other over runs of frames, which keeps each voice in the processor's registers. The result
// is the same as if all voices were mixed frame by frame, and doesn't depend on how the time is divided. For this, a run ends
// before a voice would read sound RAM that the same run still has to write.
#include "runtime/devices/spu/spu_local.h"

#include "common/bytes.h"
#include "runtime/core/cycles.h"
#include "runtime/diagnostics/audio_trace.h"

static constexpr int BLOCK_FRAMES = 2048; // the most frames that hooks get at once

static u64 s_clock; // the guest cycle up to which frames have been mixed
static bool s_clock_valid;
static bool s_catching_up;
static void (*s_pcm_overlay)(i16*, int);
static int (*s_output_gate)();
static SpuMixStats s_stats;

// The mix without reverb, for each frame of the current run, left and right.
static i32 s_dry[2][MIX_RUN];
static i32 s_wet[2][MIX_RUN]; // input of the reverb
static i16 s_cd[2 * MIX_RUN];
static i16 s_noise[MIX_RUN];
static i16 s_captured[2][MIX_RUN]; // outputs of voices 1 and 3
static float s_fine[2][MIX_RUN];   // like s_dry, but from the finer rendering

void spu_set_pcm_overlay(void (*overlay)(i16*, int)) { s_pcm_overlay = overlay; }
void spu_set_output_gate(int (*gate)()) { s_output_gate = gate; }
SpuMixStats spu_mix_stats() { return s_stats; }

u64 spu_clock() { return s_clock; }
void spu_clock_set(u64 cycle) {
    s_clock = cycle;
    s_clock_valid = true;
}

void spu_clock_reset() {
    s_clock_valid = false;
    s_stats = {};
}

// --- One run ---

static void step_noise(int frames) {
    const u16 control = spu_reg(REG_CONTROL);
    const i32 period = 0x20000 >> (control >> 10 & 0xF);
    const i32 pace = (control >> 8 & 3) + 4;
    u32 level = g_spu.noise_level;
    // The timer never has more than one period left, even if the game has just made the noise clock faster.
    i32 timer = std::min(g_spu.noise_timer, period);
    for (int i = 0; i < frames; ++i) {
        s_noise[i] = static_cast<i16>(level);
        timer -= pace;
        if (timer >= 0) continue;
        const u32 parity = (level >> 15 ^ level >> 12 ^ level >> 11 ^ level >> 10) & 1;
        level = (level << 1 | (parity ^ 1)) & 0xFFFF;
        timer += period;
        if (timer < 0) timer += period;
    }
    g_spu.noise_level = static_cast<u16>(level);
    g_spu.noise_timer = timer;
}

static void add_scaled(i32* sum, const i16* samples, const i16* volumes, int frames) {
    for (int i = 0; i < frames; ++i) sum[i] += samples[i] * volumes[i] >> 15;
}

static bool feeds_reverb(int voice) {
    return voice < GUEST_VOICES ? spu_reg_pair(REG_REVERB_VOICES) >> voice & 1
                                : g_spu.private_modes[voice - GUEST_VOICES] & SPU_PRIVATE_REVERB;
}

// Renders a voice and adds it to the mix. Returns the voice's output before its volumes are applied, or null for silence.
// `before` is the output of the previous voice, which may modulate the pitch.
static const i16* mix_voice(int number, int frames, const i16* before, bool finely) {
    SpuVoice& voice = g_spu.voices[number];
    const u16* regs = spu_voice_regs(number);
    const bool sweeps = (regs[VOLUME_LEFT] | regs[VOLUME_RIGHT]) & SWEEP_MODE;
    if (!voice.active && spu_reads_while_silent(number)) spu_voice_read_on(number, before, frames);
    if (!voice.active && !sweeps) return nullptr;

    i16 volumes[2][MIX_RUN];
    for (int side = 0; side < 2; ++side) spu_sweep_run(voice.volume[side], regs[side], volumes[side], frames);
    if (!voice.active) return nullptr;

    static i16 s_outputs[2][MIX_RUN];
    i16* const samples = s_outputs[number % 2];
    float fine[MIX_RUN];
    const i16* const modulator = spu_is_modulated(number) ? before : nullptr;
    spu_voice_render(number, s_noise, modulator, samples, finely ? fine : nullptr, frames);
    for (int side = 0; side < 2; ++side) add_scaled(s_dry[side], samples, volumes[side], frames);
    for (int side = 0; side < 2 && finely; ++side)
        for (int i = 0; i < frames; ++i) s_fine[side][i] += fine[i] * volumes[side][i] / 32768.0f;
    if (feeds_reverb(number))
        for (int side = 0; side < 2; ++side) add_scaled(s_wet[side], samples, volumes[side], frames);
    if (number == 1 || number == 3) std::copy_n(samples, frames, s_captured[number / 2]);
    return samples;
}

static void mix_cd(int frames) {
    const int found = static_cast<int>(g_spu_cd.ring.pop(s_cd, frames));
    std::fill(s_cd + 2 * found, s_cd + 2 * frames, i16{0});
    const u16 control = spu_reg(REG_CONTROL);
    if (!(control & CONTROL_CD)) return;
    if (g_spu_cd.pushed) g_spu_cd.missed += frames - found;
    for (int side = 0; side < 2; ++side) {
        const i32 volume = spu_signed_reg(REG_CD_LEFT + 2 * side);
        for (int i = 0; i < found; ++i) {
            const i32 sample = s_cd[2 * i + side] * volume >> 15;
            s_dry[side][i] += sample;
            if (control & CONTROL_CD_REVERB) s_wet[side][i] += sample;
        }
    }
}

// Writes samples of CD audio and of two voices to sound RAM, from where software can read back the last 512 of them.
static void capture(int frame) {
    const i16 samples[4] = {s_cd[2 * frame], s_cd[2 * frame + 1], s_captured[0][frame], s_captured[1][frame]};
    for (u32 i = 0; i < 4; ++i) {
        const u32 address = i * CAPTURE_BYTES + g_spu.capture_position;
        spu_irq_check(address, 2);
        store_le16(g_spu_ram + address, static_cast<u16>(samples[i]));
    }
    g_spu.capture_position = (g_spu.capture_position + 2) % CAPTURE_BYTES;
}

// Computes the reverb's share of the frame. The reverb only runs on every second frame, with the mean of two frames.
static void reverb(int frame, i32 (&share)[2]) {
    const i32 old[2] = {g_spu.reverb_out[0], g_spu.reverb_out[1]};
    if (g_spu.reverb_phase == 0) {
        for (int side = 0; side < 2; ++side) {
            g_spu.reverb_held[side] = s_wet[side][frame];
            share[side] = old[side];
        }
    } else {
        i32 input[2];
        for (int side = 0; side < 2; ++side) input[side] = clamp16((g_spu.reverb_held[side] + s_wet[side][frame]) >> 1);
        spu_reverb_step(input[0], input[1]);
        for (int side = 0; side < 2; ++side) share[side] = (old[side] + g_spu.reverb_out[side]) >> 1;
    }
    g_spu.reverb_phase ^= 1;
}

// Mixes one run of frames. `fine` receives the finer rendering, and is null if that isn't needed.
static void mix_run(i16* out, float* fine, int frames) {
    i16 main_volume[2][MIX_RUN];
    for (int side = 0; side < 2; ++side)
        spu_sweep_run(g_spu.main_volume[side], spu_reg(REG_MAIN_LEFT + 2 * side), main_volume[side], frames);
    if (!(spu_reg(REG_CONTROL) & CONTROL_ENABLE)) {
        std::fill_n(out, 2 * frames, i16{0});
        if (fine) std::fill_n(fine, 2 * frames, 0.0f);
        return;
    }
    for (int side = 0; side < 2; ++side) {
        std::fill_n(s_dry[side], frames, 0);
        std::fill_n(s_wet[side], frames, 0);
        std::fill_n(s_captured[side], frames, i16{0});
        if (fine) std::fill_n(s_fine[side], frames, 0.0f);
    }
    step_noise(frames);
    const i16* output = nullptr;
    for (int voice = 0; voice < spu_voices_in_use(); ++voice) output = mix_voice(voice, frames, output, fine != nullptr);
    mix_cd(frames);
    const float gain = spu_shadow_gain();
    for (int i = 0; i < frames; ++i) {
        i32 share[2];
        capture(i);
        reverb(i, share);
        for (int side = 0; side < 2; ++side) {
            const i32 sample = clamp16(s_dry[side][i] + share[side]) * main_volume[side][i] >> 15;
            out[2 * i + side] = static_cast<i16>(std::min(sample, 0x7FFF));
            if (fine) fine[2 * i + side] = (s_fine[side][i] * gain + share[side]) * main_volume[side][i] / 32768.0f;
        }
    }
}

// --- Time ---

static void note_peaks(const i16* frames, int count) {
    u64 nonzero = 0;
    i32 peak = 0;
    for (int i = 0; i < count; ++i) {
        const i32 level = std::max(std::abs(i32{frames[2 * i]}), std::abs(i32{frames[2 * i + 1]}));
        nonzero += level > 0;
        peak = std::max(peak, level);
    }
    s_stats.frames += count;
    s_stats.nonzero_frames += nonzero;
    s_stats.last_peak = std::max(s_stats.last_peak, peak);
    s_stats.peak = std::max(s_stats.peak, peak);
}

static void mix_block(int frames, bool to_host) {
    static i16 block[2 * BLOCK_FRAMES];
    static float fine[2 * BLOCK_FRAMES];
    const bool finely = spu_shadow_enabled();
    for (int done = 0; done < frames;) {
        const int run = spu_frames_to_mixed_memory(std::min(frames - done, MIX_RUN));
        mix_run(block + 2 * done, finely ? fine + 2 * done : nullptr, run);
        done += run;
    }
    if (finely) spu_shadow_process(block, fine, frames);
    if (s_pcm_overlay) s_pcm_overlay(block, frames);
    audio_trace_pcm(AUDIO_TAP_SPU, block, frames);
    if (to_host) spu_output_push(block, frames);
    note_peaks(block, frames);
}

void spu_catch_up() {
    const u64 now = psx_get_cycle_count();
    if (!s_clock_valid) {
        // Frames always begin at multiples of SPU_CYCLES_PER_FRAME, no matter when the first one is mixed.
        s_clock = now - now % SPU_CYCLES_PER_FRAME;
        s_clock_valid = true;
    }
    // If the host has accessed the chip, frames may have been mixed some cycles ahead of the devices. Nothing is due for a
    // while then.
    if (now < s_clock + SPU_CYCLES_PER_FRAME || s_catching_up) return;

    s_catching_up = true;
    u64 owed = (now - s_clock) / SPU_CYCLES_PER_FRAME;
    s_clock += owed * SPU_CYCLES_PER_FRAME;
    const bool to_host = !s_output_gate || !s_output_gate();
    s_stats.last_peak = 0;
    while (owed > 0) {
        const int frames = static_cast<int>(std::min<u64>(owed, BLOCK_FRAMES));
        mix_block(frames, to_host);
        owed -= frames;
    }
    s_catching_up = false;
}
