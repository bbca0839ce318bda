// Levels that change by themselves: note envelopes and volume sweeps follow the same rules.
#include "runtime/devices/spu/spu_local.h"

struct Ramp {
    u8 rate;    // higher is slower
    u8 slowest; // the rate at which the level doesn't change
    bool falling;
    bool exponential;
};

// Moves the level by one step at most, and stops with that step. Returns how many frames have passed, which is `frames` at
// most. In all frames before the step, the level has its old value.
static int ramp_advance(const Ramp& ramp, i32& level, u32& counter, int frames) {
    constexpr u32 FULL = 0x8000; // the level steps when the counter gets here
    const int shift = ramp.rate >> 2;
    i32 step = ramp.falling ? (ramp.rate & 3) - 8 : 7 - (ramp.rate & 3);
    if (shift < 11) step *= 1 << (11 - shift);
    int slowness = std::max(0, shift - 11); // the counter grows by FULL >> slowness
    if (ramp.exponential && ramp.falling) step = step * level >> 15;
    if (ramp.exponential && !ramp.falling && level > 0x5FFF) {
        if (shift < 10) {
            step >>= 2;
        } else if (shift == 10) {
            step >>= 1;
            slowness = 1;
        } else {
            slowness += 2;
        }
    }
    if (slowness > 15) {
        if (ramp.rate == ramp.slowest) return frames;
        slowness = 15;
    }
    const int growth = 15 - slowness; // log2 of the counter's growth in each frame
    const int due = static_cast<int>((FULL - counter + (1u << growth) - 1) >> growth);
    if (due > frames) {
        counter += static_cast<u32>(frames) << growth;
        return frames;
    }
    const i32 next = std::clamp(level + step, 0, FULL_LEVEL);
    if (next == level) { // the level has reached its limit: only the counter advances
        counter = static_cast<u32>(frames - due) << growth & (FULL - 1);
        return frames;
    }
    counter = 0;
    level = next;
    return due;
}

static Ramp phase_ramp(SpuPhase phase, u32 adsr) {
    const auto field = [adsr](int low_bit, u32 mask) { return static_cast<u8>(adsr >> low_bit & mask); };
    switch (phase) {
    case ATTACK: return {field(8, 0x7F), 0x7F, false, field(15, 1) != 0};
    case DECAY: return {static_cast<u8>(field(4, 0xF) * 4), 0x7F, true, true};
    case SUSTAIN: return {field(22, 0x7F), 0x7F, field(30, 1) != 0, field(31, 1) != 0};
    default: return {static_cast<u8>(field(16, 0x1F) * 4), 0x7C, true, field(21, 1) != 0};
    }
}

int spu_envelope_run(SpuVoice& voice, const u16* regs, i16* levels, int frames) {
    const u32 adsr = regs[ADSR_LOW] | u32{regs[ADSR_HIGH]} << 16;
    const i32 sustain_level = ((adsr & 0xF) + 1) * 0x800;
    i32 level = voice.level;
    int done = 0;
    while (done < frames) {
        if (voice.phase == ATTACK && level == FULL_LEVEL) voice.phase = DECAY;
        // A phase that begins past its goal still lasts one frame.
        const bool past = (voice.phase == DECAY && level < sustain_level) || (voice.phase == RELEASE && level == 0);
        const i32 old_level = level;
        const int passed = ramp_advance(phase_ramp(voice.phase, adsr), level, voice.envelope_counter, past ? 1 : frames - done);
        std::fill_n(levels + done, passed - 1, static_cast<i16>(old_level));
        done += passed;
        levels[done - 1] = static_cast<i16>(level);
        if (voice.phase == DECAY && level < sustain_level) {
            voice.phase = SUSTAIN;
        } else if (voice.phase == RELEASE && level == 0) {
            voice.active = 0;
            break;
        }
    }
    voice.level = static_cast<u16>(level);
    return done;
}

void spu_sweep_run(SpuSweep& sweep, u16 reg, i16* levels, int frames) {
    if (!(reg & SWEEP_MODE)) {
        std::fill_n(levels, frames, sweep.level);
        return;
    }
    const Ramp ramp = {static_cast<u8>(reg & 0x7F), 0x7F, (reg & 0x2000) != 0, (reg & 0x4000) != 0};
    const i32 sign = reg & 0x1000 ? -1 : 1;
    i32 size = std::min(std::abs(i32{sweep.level}), FULL_LEVEL);
    for (int done = 0; done < frames;) {
        const i32 old_size = size;
        const int passed = ramp_advance(ramp, size, sweep.counter, frames - done);
        std::fill_n(levels + done, passed - 1, static_cast<i16>(sign * old_size));
        done += passed;
        levels[done - 1] = static_cast<i16>(sign * size);
    }
    sweep.level = static_cast<i16>(sign * size);
}
