// Drives the sound chip as a game would, with registers, sound RAM and guest time. Used by tests and benchmarks.
#pragma once

#include "runtime/core/cycles.h"
#include "runtime/devices/spu/spu.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <span>
#include <vector>

namespace spu_rig {

constexpr u32 MAIN_LEFT = 0x1F801D80, MAIN_RIGHT = 0x1F801D82, REVERB_LEFT = 0x1F801D84, REVERB_RIGHT = 0x1F801D86,
              KEY_ON = 0x1F801D88, KEY_OFF = 0x1F801D8C, PITCH_MODULATION = 0x1F801D90, NOISE = 0x1F801D94,
              REVERB_VOICES = 0x1F801D98, END_FLAGS = 0x1F801D9C, REVERB_START = 0x1F801DA2, IRQ_ADDRESS = 0x1F801DA4,
              TRANSFER_ADDRESS = 0x1F801DA6, FIFO = 0x1F801DA8, CONTROL = 0x1F801DAA, STATUS = 0x1F801DAE, CD_LEFT = 0x1F801DB0,
              CD_RIGHT = 0x1F801DB2;
constexpr u32 VOLUME_LEFT = 0, VOLUME_RIGHT = 2, PITCH = 4, START = 6, ADSR_LOW = 8, ADSR_HIGH = 10, LEVEL = 12, REPEAT = 14;
inline u32 voice(int number, u32 reg) { return 0x1F801C00 + number * 16 + reg; }

constexpr u16 ENABLED = 0xC000; // control: on, not muted

// An envelope that reaches full level after three frames and stays there. It fades at once when the voice is released.
constexpr u16 STEADY_LOW = 0x000F, STEADY_HIGH = 0x0000;

inline void power_on(u16 control = ENABLED) {
    psx_cycle_count = 0;
    spu_init();
    spu_catch_up();
    spu_write(MAIN_LEFT, 0x3FFF);
    spu_write(MAIN_RIGHT, 0x3FFF);
    spu_write(CONTROL, control);
}

inline void pass_frames(u64 frames) { psx_cycle_count += frames * SPU_CYCLES_PER_FRAME; }

// Returns the sound of the next frames. The samples of both channels are interleaved.
inline std::vector<i16> hear(int frames) {
    std::vector<i16> heard;
    while (frames > 0) {
        const int part = std::min(frames, 4096);
        spu_catch_up();
        spu_output_flush();
        pass_frames(part);
        spu_catch_up();
        heard.resize(heard.size() + 2 * part);
        spu_output_pop(heard.data() + heard.size() - 2 * part, part);
        frames -= part;
    }
    return heard;
}

inline std::vector<double> left_of(const std::vector<i16>& frames) {
    std::vector<double> left;
    for (size_t i = 0; i < frames.size(); i += 2) left.push_back(frames[i]);
    return left;
}

inline void upload(u32 address, std::span<const u8> bytes) {
    spu_write(TRANSFER_ADDRESS, static_cast<u16>(address / 8));
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) spu_write(FIFO, static_cast<u16>(bytes[i] | bytes[i + 1] << 8));
}

enum Ending { PLAYS_ON = 0, ENDS = 1, LOOPS = 3 };

// Encodes samples as the chip's blocks: 16 bytes for 28 samples, with the filter and range that fit best. The first block has
// no filter, because after a loop the decoder comes to it from elsewhere.
inline std::vector<u8> encode(std::span<const double> samples, Ending ending) {
    static constexpr double FILTERS[5][2] = {{0, 0}, {60, 0}, {115, -52}, {98, -55}, {122, -60}};
    std::vector<u8> out;
    double state[2] = {};
    for (size_t at = 0; at + 28 <= samples.size(); at += 28) {
        u8 best[16] = {};
        double best_error = 1e300, best_state[2] = {};
        for (int filter = 0; filter < (at == 0 ? 1 : 5); ++filter) {
            for (int shift = 0; shift <= 12; ++shift) {
                u8 block[16] = {static_cast<u8>(filter << 4 | shift)};
                double last = state[0], before = state[1], error = 0;
                for (int i = 0; i < 28; ++i) {
                    const double guess = std::floor((last * FILTERS[filter][0] + before * FILTERS[filter][1] + 32) / 64);
                    const double unit = 4096 >> shift;
                    const int code = static_cast<int>(std::clamp(std::round((samples[at + i] - guess) / unit), -8.0, 7.0));
                    const double sample = std::clamp(code * unit + guess, -32768.0, 32767.0);
                    error += (sample - samples[at + i]) * (sample - samples[at + i]);
                    before = last;
                    last = sample;
                    block[2 + i / 2] |= static_cast<u8>((code & 15) << (i % 2 * 4));
                }
                if (error >= best_error) continue;
                best_error = error;
                std::copy_n(block, 16, best);
                best_state[0] = last;
                best_state[1] = before;
            }
        }
        std::copy_n(best_state, 2, state);
        if (at == 0) best[1] |= 4;
        if (at + 56 > samples.size()) best[1] |= ending;
        out.insert(out.end(), best, best + 16);
    }
    return out;
}

// Encodes a tone of whole periods, so that it loops without a seam.
inline std::vector<u8> tone(int samples, int periods, double amplitude, Ending ending = LOOPS) {
    std::vector<double> wave;
    for (int i = 0; i < samples; ++i) wave.push_back(amplitude * std::sin(2 * std::numbers::pi * periods * i / samples));
    return encode(wave, ending);
}

inline void set_up_voice(int number, u32 start, u16 pitch = 0x1000, u16 volume = 0x3FFF) {
    spu_write(voice(number, VOLUME_LEFT), volume);
    spu_write(voice(number, VOLUME_RIGHT), volume);
    spu_write(voice(number, PITCH), pitch);
    spu_write(voice(number, START), static_cast<u16>(start / 8));
    spu_write(voice(number, REPEAT), static_cast<u16>(start / 8));
    spu_write(voice(number, ADSR_LOW), STEADY_LOW);
    spu_write(voice(number, ADSR_HIGH), STEADY_HIGH);
}

inline void key(u32 reg, u32 mask) {
    if (mask & 0xFFFF) spu_write(reg, static_cast<u16>(mask));
    if (mask >> 16) spu_write(reg + 2, static_cast<u16>(mask >> 16));
}

// Returns the amplitude of one frequency in a signal.
inline double amplitude_at(std::span<const double> signal, double hertz) {
    double re = 0, im = 0, weights = 0;
    for (size_t i = 0; i < signal.size(); ++i) {
        const double window = 0.5 - 0.5 * std::cos(2 * std::numbers::pi * (i + 0.5) / signal.size());
        const double phase = 2 * std::numbers::pi * hertz * i / 44100;
        re += window * signal[i] * std::cos(phase);
        im += window * signal[i] * std::sin(phase);
        weights += window;
    }
    return 2 * std::hypot(re, im) / weights;
}

} // namespace spu_rig
