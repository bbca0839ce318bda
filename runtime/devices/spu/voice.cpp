// Renders a single voice: decodes its blocks and plays them at its pitch.
#include "runtime/devices/spu/gauss_table.h"
#include "runtime/devices/spu/spu_local.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

static constexpr u32 BLOCK_ADDRESS_MASK = 0x7FFF0;

void spu_set_volume(SpuSweep& sweep, u16 value) {
    sweep.counter = 0;
    if (!(value & SWEEP_MODE)) sweep.level = static_cast<i16>(value * 2);
}

void spu_voice_start(int number, u32 bank) {
    SpuVoice& voice = g_spu.voices[number];
    const u16* regs = spu_voice_regs(number);
    const SpuSweep volume[2] = {voice.volume[0], voice.volume[1]};
    voice = {};
    std::copy_n(volume, 2, voice.volume);
    voice.active = 1;
    voice.bank = bank;
    voice.address = regs[START] * 8 & BLOCK_ADDRESS_MASK;
    voice.repeat_address = regs[REPEAT] * 8 & BLOCK_ADDRESS_MASK;
    voice.position = BLOCK_LENGTH;
    ++g_spu.key_on_count;
    spu_event_record(SPU_KEY_ON, static_cast<u8>(number), voice.address / 8 | voice.repeat_address / 8 << 16);
}

void spu_voice_release(int number) {
    SpuVoice& voice = g_spu.voices[number];
    if (!voice.active) return;
    voice.phase = RELEASE;
    voice.envelope_counter = 0;
    spu_event_record(SPU_KEY_OFF, static_cast<u8>(number), voice.address);
}

// Decodes the samples of a block. Each sample is stored as its difference from a prediction, which is based on the two samples
// before it. Returns whether all samples fit into 16 bits without clamping.
template <bool CLAMP> static bool decode_samples(const u8* block, const i16 (&previous)[2], i16* to) {
    static constexpr i32 FILTERS[16][2] = {{0, 0}, {60, 0}, {115, -52}, {98, -55}, {122, -60}};
    const int shift = std::min(block[0] & 0xF, 12);
    const i32* filter = FILTERS[block[0] >> 4];
    i32 last = previous[0], before = previous[1];
    i32 spill = 0;
    for (u32 i = 0; i < BLOCK_SAMPLES; ++i) {
        const int nibble = block[2 + i / 2] >> (i % 2 * 4) & 0xF;
        const i32 coded = static_cast<i16>(nibble << 12) >> shift;
        i32 sample = (last * filter[0] + (before * filter[1] + coded * 64 + 32)) >> 6;
        if (CLAMP)
            sample = clamp16(sample);
        else
            spill |= sample ^ static_cast<i16>(sample);
        before = last;
        last = sample;
        to[i] = static_cast<i16>(sample);
    }
    return spill == 0;
}

static void decode_block(SpuVoice& voice, const u8* block) {
    i16* samples = voice.samples + 3;
    memcpy(voice.samples, samples + BLOCK_SAMPLES - 3, 3 * sizeof(i16));
    // Clamping would double the time that it takes to decode a sample, and is hardly ever needed.
    if (!decode_samples<false>(block, voice.previous, samples)) decode_samples<true>(block, voice.previous, samples);
    voice.previous[0] = samples[BLOCK_SAMPLES - 1];
    voice.previous[1] = samples[BLOCK_SAMPLES - 2];
}

static const u8* fetch_block(const SpuVoice& voice) {
    if (voice.bank == 0) {
        spu_irq_check(voice.address, BLOCK_BYTES);
        return g_spu_ram + voice.address;
    }
    static constexpr u8 SILENT_END[BLOCK_BYTES] = {0, BLOCK_END};
    const u8* block = spu_bank_block(voice.bank, voice.address);
    return block ? block : SILENT_END;
}

// Returns the flags that a silent voice finds in a block. Returns 0 for memory that the mix writes: it contains no samples and
// changes all the time, and following its flags would cost more than all audible voices.
u8 spu_silent_flags(u32 block) { return spu_mix_writes(block) ? 0 : g_spu_ram[block + 1]; }

// Advances to the next block, and returns it.
[[gnu::always_inline]] static inline const u8* follow_sample(SpuVoice& voice, bool is_heard) {
    if (voice.block_flags & BLOCK_END) voice.address = voice.repeat_address;
    const u8* block = fetch_block(voice);
    voice.block_flags = is_heard ? block[1] : spu_silent_flags(voice.address);
    if (voice.block_flags & BLOCK_LOOP_START) voice.repeat_address = voice.address;
    voice.address = (voice.address + BLOCK_BYTES) % SPU_RAM_BYTES;
    voice.position -= BLOCK_LENGTH;
    return block;
}

static void next_block(int number, SpuVoice& voice) {
    if (voice.block_flags & BLOCK_END) {
        const bool repeats = voice.block_flags & BLOCK_REPEAT;
        if (!repeats && !spu_plays_noise(number)) { // noise continues without its sample
            voice.phase = RELEASE;
            voice.level = 0;
            voice.envelope_counter = 0;
        }
        spu_event_record(repeats ? SPU_SAMPLE_LOOP : SPU_SAMPLE_END, static_cast<u8>(number), voice.repeat_address);
    }
    decode_block(voice, follow_sample(voice, true));
    if (number >= GUEST_VOICES) return;
    if (voice.block_flags & BLOCK_LOOP_START) spu_voice_regs(number)[REPEAT] = static_cast<u16>(voice.repeat_address / 8);
    if (voice.block_flags & BLOCK_END) g_spu.end_flags |= 1u << number;
}

// Returns for how many frames the voice stays in its block. With a modulator this is a single frame, because the pitch changes
// with every frame.
static int frames_in_block(const SpuVoice& voice, u32 pitch, const i16* modulator, int frames) {
    if (modulator) return 1;
    return pitch ? std::min<int>(frames, (BLOCK_LENGTH - voice.position + pitch - 1) / pitch) : frames;
}

void spu_voice_read_on(int number, const i16* before, int frames) {
    SpuVoice& voice = g_spu.voices[number];
    const i16* const modulator = spu_is_modulated(number) ? before : nullptr;
    for (int done = 0; done < frames;) {
        if (voice.position >= BLOCK_LENGTH) follow_sample(voice, false);
        const u32 pitch = spu_voice_step(spu_voice_regs(number)[PITCH], modulator ? modulator[done] : 0);
        const int count = frames_in_block(voice, pitch, modulator, frames - done);
        voice.position += count * pitch;
        done += count;
    }
}

// Adds up four samples, each multiplied by its weight.
static i32 weighted_sum(const i16* samples, const i16* weights) {
#ifdef __SSE2__
    const __m128i s = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples));
    const __m128i w = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(weights));
    const i64 pair = _mm_cvtsi128_si64(_mm_madd_epi16(s, w));
    return static_cast<i32>(pair) + static_cast<i32>(pair >> 32);
#else
    return samples[0] * weights[0] + samples[1] * weights[1] + samples[2] * weights[2] + samples[3] * weights[3];
#endif
}

static void interpolate(const i16* samples, u32 position, u32 pitch, i16* out, int frames) {
    for (int i = 0; i < frames; ++i, position += pitch) {
        const i16* weights = GAUSS_WEIGHTS.rows[position >> 4 & 0xFF];
        out[i] = static_cast<i16>(weighted_sum(samples + position / ONE_SAMPLE, weights) >> 15);
    }
}

// Interpolates on a curve through the middle two of the four samples that the chip also uses, so that both renderings stay in
// time.
static float cubic(const i16* s, float t) {
    const float slope = 0.5f * (s[2] - s[0]);
    const float bend = s[0] - 2.5f * s[1] + 2.0f * s[2] - 0.5f * s[3];
    const float twist = 1.5f * (s[1] - s[2]) + 0.5f * (s[3] - s[0]);
    return ((twist * t + bend) * t + slope) * t + s[1];
}

static void interpolate_finely(const i16* samples, u32 position, u32 pitch, float* out, int frames) {
    for (int i = 0; i < frames; ++i, position += pitch)
        out[i] = cubic(samples + position / ONE_SAMPLE, (position % ONE_SAMPLE) / float{ONE_SAMPLE});
}

void spu_voice_render(int number, const i16* noise, const i16* modulator, i16* out, float* fine, int frames) {
    SpuVoice& voice = g_spu.voices[number];
    const u16* regs = spu_voice_regs(number);
    const bool noisy = spu_plays_noise(number);
    i16 levels[MIX_RUN];
    int done = 0;
    while (done < frames && voice.active) {
        if (voice.position >= BLOCK_LENGTH) next_block(number, voice);
        const u32 pitch = spu_voice_step(regs[PITCH], modulator ? modulator[done] : 0);
        int count = frames_in_block(voice, pitch, modulator, frames - done);
        if (noisy)
            std::copy_n(noise + done, count, out + done);
        else
            interpolate(voice.samples, voice.position, pitch, out + done, count);
        if (fine && noisy)
            std::copy_n(noise + done, count, fine + done);
        else if (fine)
            interpolate_finely(voice.samples, voice.position, pitch, fine + done, count);
        count = spu_envelope_run(voice, regs, levels + done, count);
        voice.position += count * pitch;
        done += count;
    }
    if (done < frames && spu_reads_while_silent(number))
        spu_voice_read_on(number, modulator ? modulator + done : nullptr, frames - done);
    for (int i = 0; i < done; ++i) out[i] = static_cast<i16>(out[i] * levels[i] >> 15);
    std::fill_n(out + done, frames - done, i16{0});
    if (!fine) return;
    for (int i = 0; i < done; ++i) fine[i] *= levels[i] / 32768.0f;
    std::fill_n(fine + done, frames - done, 0.0f);
}
