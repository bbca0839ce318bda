// Predicts which parts of sound RAM the mix will access, based on the blocks that the voices play.
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/spu/spu_local.h"

#include <cstring>

bool spu_mix_writes(u32 block) {
    return block < 4 * CAPTURE_BYTES ||
           (spu_reg(REG_CONTROL) & CONTROL_REVERB && block + BLOCK_BYTES > spu_reg(REG_REVERB_START) * 8u);
}

// Finds the blocks that a voice is going to fetch, one after the other.
class BlockPath {
public:
    explicit BlockPath(int number) : ends_(!spu_plays_noise(number) && !spu_reads_while_silent(number)) {
        const SpuVoice& voice = g_spu.voices[number];
        is_heard_ = voice.active;
        next_ = voice.address, repeat_ = voice.repeat_address, flags_ = voice.block_flags;
    }

    u32 step() {
        has_ended_ = (flags_ & (BLOCK_END | BLOCK_REPEAT)) == BLOCK_END && ends_;
        const u32 block = flags_ & BLOCK_END ? repeat_ : next_;
        flags_ = is_heard_ ? g_spu_ram[block + 1] : spu_silent_flags(block);
        if (flags_ & BLOCK_LOOP_START) repeat_ = block;
        next_ = (block + BLOCK_BYTES) % SPU_RAM_BYTES;
        return block;
    }
    // Returns true once a sample without repeat has ended. The voice reads nothing after the latest block.
    bool has_ended() const { return has_ended_; }

private:
    u32 next_, repeat_;
    u8 flags_;
    bool is_heard_, ends_, has_ended_ = false;
};

static bool reads_ram(int number) {
    const SpuVoice& voice = g_spu.voices[number];
    return voice.active ? voice.bank == 0 : spu_reads_while_silent(number);
}
static u32 fastest_pitch_of(int voice) {
    const u16 pitch = spu_voice_regs(voice)[PITCH];
    if (!spu_is_modulated(voice)) return spu_voice_step(pitch);
    return pitch > FASTEST_STEP / 2 ? FASTEST_STEP : 2 * pitch;
}

static u32 frames_to_fetch(const SpuVoice& voice, u32 pitch, u32 fetch) {
    const u32 due = fetch * BLOCK_LENGTH;
    if (voice.position >= due) return 0;
    return pitch ? (due - voice.position + pitch - 1) / pitch : NEVER;
}

int spu_frames_to_mixed_memory(int frames) {
    for (int number = 0; number < GUEST_VOICES && frames > 1; ++number) {
        const SpuVoice& voice = g_spu.voices[number];
        if (!voice.active || voice.bank) continue;
        const u32 pitch = fastest_pitch_of(number);
        const u32 fetches = (voice.position + (frames - 1) * pitch) / BLOCK_LENGTH;
        BlockPath path(number);
        for (u32 fetch = 1; fetch <= fetches && !path.has_ended(); ++fetch) {
            if (!spu_mix_writes(path.step())) continue;
            const u32 passed = frames_to_fetch(voice, pitch, fetch);
            if (!passed) continue; // the voice reads the block before the mix writes to it
            frames = static_cast<int>(passed);
            break;
        }
    }
    return frames;
}

// --- The next interrupt ---

// How many blocks to look ahead. Registers are usually written before voices get that far.
static constexpr u32 HORIZON = 16;

static u32 voice_frames_to_touch(int number, u32 address) {
    if (!reads_ram(number)) return NEVER;
    const SpuVoice& voice = g_spu.voices[number];
    const u32 pitch = fastest_pitch_of(number);
    if (frames_to_fetch(voice, pitch, 1) == NEVER) return NEVER;
    BlockPath path(number);
    for (u32 fetch = 1;; ++fetch) {
        const u32 block = path.step();
        if (block == (address & ~(BLOCK_BYTES - 1))) return frames_to_fetch(voice, pitch, fetch);
        // If the mix writes a block, the path after it can't be predicted.
        if (fetch == HORIZON || (voice.active && spu_mix_writes(block))) return frames_to_fetch(voice, pitch, fetch + 1);
    }
}

static u32 capture_frames_to_touch(u32 address) {
    if (address >= 4 * CAPTURE_BYTES) return NEVER;
    const u32 distance = (address - g_spu.capture_position) % CAPTURE_BYTES;
    return distance > CAPTURE_BYTES - 8 ? 0 : distance / 2;
}

static u32 frames_to_irq() {
    if (!spu_irq_enabled() || g_spu.irq_flag || !(spu_reg(REG_CONTROL) & CONTROL_ENABLE)) return NEVER;
    const u32 address = spu_reg(REG_IRQ_ADDRESS) * 8;
    u32 frames = std::min(capture_frames_to_touch(address), spu_reverb_frames_to_touch(address));
    for (int voice = 0; voice < GUEST_VOICES; ++voice) frames = std::min(frames, voice_frames_to_touch(voice, address));
    return frames;
}

static u64 s_next_irq; // 0 if it has to be recomputed

void spu_forecast_invalidate() { s_next_irq = 0; }

u64 spu_next_irq_cycle() {
    if (s_next_irq <= spu_clock()) {
        const u32 frames = frames_to_irq();
        s_next_irq = frames == NEVER ? ~u64{0} : spu_clock() + (u64{frames} + 1) * SPU_CYCLES_PER_FRAME;
    }
    return s_next_irq;
}

// --- The next interrupt as an event ---
// The chip mixes only when it is accessed, and a guest that waits for its interrupt doesn't access it. So the interrupt is
// scheduled as an event.

static bool is_waited_for() {
    static const bool enabled = strcmp(env_text("PSX_SPU_SAMPLE_EVENTS"), "0") != 0;
    return enabled && (spu_ctrl_read() & CONTROL_IRQ);
}

u32 psx_spu_sample_event_cycles_to_next() {
    if (!is_waited_for()) return NEVER;
    const u64 next = spu_next_irq_cycle(), now = g_psx_devices_synced_cycle;
    return next <= now ? 1 : u32(std::min<u64>(next - now, NEVER));
}

void psx_spu_sample_event_service(u32) {
    if (is_waited_for() && g_psx_devices_synced_cycle >= spu_next_irq_cycle()) spu_catch_up();
}

u32 psx_spu_sample_event_cycles_to_irq(u32 mask) {
    return mask & 1u << IRQ_SPU ? psx_spu_sample_event_cycles_to_next() : NEVER;
}
