// The sound chip's whole state, and the steps of the mix. Only the chip's own files use this.
#pragma once

#include "runtime/devices/spu/spu.h"
#include "runtime/devices/spu/spu_debug.h"
#include "runtime/devices/spu/spu_private_voices.h"
#include "runtime/devices/spu/spu_shadow.h"
#include <algorithm>
#include <cstring>

constexpr int GUEST_VOICES = 24;
constexpr int ALL_VOICES = GUEST_VOICES + SPU_PRIVATE_VOICES; // the game's voices, then the host's own
constexpr u32 BLOCK_BYTES = 16;
constexpr u32 BLOCK_SAMPLES = 28;
constexpr u32 ONE_SAMPLE = 0x1000; // positions and pitches have 12 fraction bits
constexpr u32 BLOCK_LENGTH = BLOCK_SAMPLES * ONE_SAMPLE;
constexpr i32 FULL_LEVEL = 0x7FFF;
constexpr u32 CAPTURE_BYTES = 0x400; // size of each of the four capture buffers at the start of sound RAM
constexpr int MIX_RUN = 256;         // the most frames for which a voice is rendered at once

// Offsets of the registers from 0x1F801C00. Each voice has eight 16-bit registers, beginning with voice 0 at offset 0.
enum SpuReg : u32 {
    REG_MAIN_LEFT = 0x180,
    REG_MAIN_RIGHT = 0x182,
    REG_REVERB_LEFT = 0x184,
    REG_REVERB_RIGHT = 0x186,
    REG_KEY_ON = 0x188,
    REG_KEY_OFF = 0x18C,
    REG_PITCH_MODULATION = 0x190,
    REG_NOISE = 0x194,
    REG_REVERB_VOICES = 0x198,
    REG_END_FLAGS = 0x19C,
    REG_REVERB_START = 0x1A2,
    REG_IRQ_ADDRESS = 0x1A4,
    REG_TRANSFER_ADDRESS = 0x1A6,
    REG_TRANSFER_FIFO = 0x1A8,
    REG_CONTROL = 0x1AA,
    REG_STATUS = 0x1AE,
    REG_CD_LEFT = 0x1B0,
    REG_CD_RIGHT = 0x1B2,
    REG_CURRENT_MAIN_LEFT = 0x1B8,
    REG_CURRENT_MAIN_RIGHT = 0x1BA,
    REG_REVERB_CONFIG = 0x1C0,
    REG_END = 0x200,
    REG_CURRENT_VOLUMES = 0x200,
    REG_CURRENT_VOLUMES_END = 0x260,
};
enum SpuVoiceReg { VOLUME_LEFT, VOLUME_RIGHT, PITCH, START, ADSR_LOW, ADSR_HIGH, ENVELOPE, REPEAT };

enum SpuControl : u16 {
    CONTROL_CD = 1 << 0,
    CONTROL_CD_REVERB = 1 << 2,
    CONTROL_IRQ = 1 << 6,
    CONTROL_REVERB = 1 << 7,
    CONTROL_ENABLE = 1 << 15,
};
enum SpuBlockFlag : u8 { BLOCK_END = 1, BLOCK_REPEAT = 2, BLOCK_LOOP_START = 4 };
enum SpuPhase : u8 { ATTACK, DECAY, SUSTAIN, RELEASE };

constexpr u16 SWEEP_MODE = 0x8000; // set in a volume register if the level moves by itself

struct SpuSweep {
    i16 level; // the current volume, in sweep mode or not
    u32 counter;
};

struct SpuVoice {
    u32 active;
    u32 address; // address of the next block
    u32 repeat_address;
    u32 bank, pending_bank;         // 0 is sound RAM; the next key-on switches to the pending bank
    i16 samples[3 + BLOCK_SAMPLES]; // the last three samples of the previous block, then the current block
    u32 position;                   // position within the block; past its end, the next block is due
    i16 previous[2];                // the decoder's last two samples, latest first
    u8 block_flags;
    u16 level;
    u32 envelope_counter;
    SpuPhase phase;
    SpuSweep volume[2];
};

struct SpuState {
    u16 regs[REG_END / 2];
    SpuVoice voices[ALL_VOICES];
    SpuSweep main_volume[2];
    u32 transfer_address;
    u32 key_on_count;
    u32 end_flags;
    u32 key_on, key_off; // last values that the game wrote
    u8 irq_flag;
    u16 noise_level;
    i32 noise_timer;
    u32 reverb_address;
    u8 reverb_phase; // the reverb runs on every second frame; 1 if it runs on the next one
    i32 reverb_held[2];
    i32 reverb_out[2];
    u32 capture_position;
    u8 private_in_use; // 1 once a private voice has been used
    u8 private_modes[SPU_PRIVATE_VOICES];
    u16 private_regs[SPU_PRIVATE_VOICES][8];
};
extern SpuState g_spu;
alignas(64) extern u8 g_spu_ram[SPU_RAM_BYTES];

// Recomputes everything that is derived from registers. Call this after replacing the whole state.
void spu_state_replaced();

inline u16 spu_reg(u32 offset) { return g_spu.regs[offset / 2]; }
inline u32 spu_reg_pair(u32 offset) { return spu_reg(offset) | u32{spu_reg(offset + 2)} << 16; }
inline i32 spu_signed_reg(u32 offset) { return static_cast<i16>(spu_reg(offset)); }
inline u16* spu_voice_regs(int voice) {
    return voice < GUEST_VOICES ? &g_spu.regs[voice * 8] : g_spu.private_regs[voice - GUEST_VOICES];
}
inline int spu_voices_in_use() { return g_spu.private_in_use ? ALL_VOICES : GUEST_VOICES; }

inline u32 spu_sample_index(const SpuVoice& voice) { return std::min(voice.position / ONE_SAMPLE, BLOCK_SAMPLES); }

inline i32 clamp16(i32 value) { return std::clamp(value, -0x8000, 0x7FFF); }

// --- Voices (voice.cpp, envelope.cpp) ---

void spu_voice_start(int voice, u32 bank); // key-on: starts the voice with the values in its registers
void spu_voice_release(int voice);
void spu_set_volume(SpuSweep& sweep, u16 value);

// Returns whether the voice plays the noise generator instead of its sample. It does so even after the sample has ended.
inline bool spu_plays_noise(int voice) {
    return voice < GUEST_VOICES ? spu_reg_pair(REG_NOISE) >> voice & 1
                                : g_spu.private_modes[voice - GUEST_VOICES] & SPU_PRIVATE_NOISE;
}

// The step of a voice is how far it advances in its sample with each frame. If the pitch of a voice is modulated, the output of
// the previous voice scales the step, from 0 at -0x8000 up to twice the pitch. The chip multiplies the pitch as a signed
// number, but treats the result as unsigned.
constexpr u32 FASTEST_STEP = 4 * ONE_SAMPLE;
inline bool spu_is_modulated(int voice) {
    return voice > 0 && voice < GUEST_VOICES && spu_reg_pair(REG_PITCH_MODULATION) >> voice & 1;
}
inline u32 spu_voice_step(u16 pitch, i32 modulator = 0) {
    const i32 step = static_cast<i16>(pitch) * (modulator + 0x8000) >> 15;
    return std::min<u32>(step & 0xFFFF, FASTEST_STEP);
}

// Returns whether a silent voice keeps reading its sample. On the console, all silent voices do. Only the chip's interrupt can
// reveal that, so this is true only while the interrupt is enabled.
inline bool spu_reads_while_silent(int voice) {
    return spu_reg(REG_CONTROL) & CONTROL_IRQ && voice < GUEST_VOICES && g_spu.voices[voice].bank == 0;
}
void spu_voice_read_on(int voice, const i16* before, int frames); // `before` is the output of the previous voice
u8 spu_silent_flags(u32 block);

// Renders an active voice with its envelope. If the voice ends, the rest is silence. `modulator` is the output of the previous
// voice, or null if that doesn't modulate the pitch. If `fine` isn't null, it gets the same sound in floating point, with cubic
// interpolation.
void spu_voice_render(int voice, const i16* noise, const i16* modulator, i16* out, float* fine, int frames);

// Writes the envelope's level for each frame, and returns the number of frames. That is less than `frames` if the voice ended
// with the last one written.
int spu_envelope_run(SpuVoice& voice, const u16* regs, i16* levels, int frames);

// Writes the volume for each frame. Moves the volume if its register says so.
void spu_sweep_run(SpuSweep& sweep, u16 reg, i16* levels, int frames);

// --- Reverb (reverb.cpp) ---

void spu_reverb_setup();                   // call when the work area or the configuration has changed
void spu_reverb_step(i32 left, i32 right); // one step at 22,050 Hz; the result is in reverb_out

// Returns the number of frames until the reverb may access one of the 8 bytes at the address, or NEVER.
u32 spu_reverb_frames_to_touch(u32 address);

// --- Looking ahead (lookahead.cpp) ---

constexpr u32 NEVER = ~0u;
bool spu_mix_writes(u32 block); // returns whether the mix writes into that block of sound RAM
// Returns how many of the next `frames` frames can be mixed before a voice reads sound RAM that the mix itself writes. Returns
// at least 1.
int spu_frames_to_mixed_memory(int frames);
void spu_forecast_invalidate(); // call when registers or sound RAM have changed

// --- Interrupt (ram.cpp) ---

void spu_irq_raise();
inline bool spu_irq_enabled() { return spu_reg(REG_CONTROL) & CONTROL_IRQ; }
// Raises the interrupt if the access includes the watched address. Call this for every access to sound RAM.
inline void spu_irq_check(u32 address, u32 length) {
    if (!spu_irq_enabled()) return;
    const u32 unit = spu_reg(REG_IRQ_ADDRESS);
    if (unit >= address >> 3 && unit <= (address + length - 1) >> 3) spu_irq_raise();
}
void spu_fifo_write(u16 value);

// --- CD audio in, mixed sound out (rings.cpp) ---

constexpr u32 FRAME_BYTES = 2 * sizeof(i16);

// A queue of stereo frames. When it is full, new frames replace the oldest ones.
template <u32 CAPACITY> struct FrameRing {
    i16 frames[CAPACITY * 2];
    u32 head; // index of the oldest frame
    u32 count;
    u64 dropped;

    void clear() { head = count = 0; }
    void skip(u32 n) {
        n = std::min(n, count);
        head = (head + n) % CAPACITY;
        count -= n;
    }
    void push(const i16* from, u32 n) {
        if (n > CAPACITY) {
            dropped += n - CAPACITY;
            from += 2 * (n - CAPACITY);
            n = CAPACITY;
        }
        if (count + n > CAPACITY) {
            dropped += count + n - CAPACITY;
            skip(count + n - CAPACITY);
        }
        const u32 at = (head + count) % CAPACITY;
        const u32 before_end = std::min(n, CAPACITY - at);
        memcpy(frames + 2 * at, from, before_end * FRAME_BYTES);
        memcpy(frames, from + 2 * before_end, (n - before_end) * FRAME_BYTES);
        count += n;
    }
    u32 pop(i16* to, u32 max) {
        const u32 n = std::min(max, count);
        const u32 before_end = std::min(n, CAPACITY - head);
        memcpy(to, frames + 2 * head, before_end * FRAME_BYTES);
        memcpy(to + 2 * before_end, frames, (n - before_end) * FRAME_BYTES);
        skip(n);
        return n;
    }
};

struct SpuCdRing {
    FrameRing<8 * SOUND_RATE> ring;
    u64 pushed;
    // Frames that the mix needed after the first push, but didn't find.
    u64 missed;
};
extern SpuCdRing g_spu_cd;

void spu_rings_reset();
void spu_output_push(const i16* frames, int count);

// --- Finer rendering in addition to the console's (shadow.cpp) ---

void spu_shadow_reset();
float spu_shadow_gain();
void spu_shadow_process(i16* block, const float* fine, int frames); // may replace `block` with the finer rendering

// --- The rest ---

u64 spu_clock(); // returns the guest cycle up to which frames have been mixed
void spu_clock_set(u64 cycle);
void spu_clock_reset(); // makes mixing restart at the next catch-up

struct SpuMixStats {
    u64 frames, nonzero_frames;
    i32 peak, last_peak; // loudest sample since the start, and in the last catch-up
};
SpuMixStats spu_mix_stats();

void spu_free_sample_banks();
const u8* spu_bank_block(u32 bank, u32 address); // returns null past the bank's end
void spu_event_record(SpuEventKind kind, u8 voice, u32 value);
