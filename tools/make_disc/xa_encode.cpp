#include "tools/make_disc/xa_encode.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int BLOCK_SAMPLES = 28, BLOCKS = 8, GROUPS = 18, GROUP_SIZE = 128;
constexpr u32 SECTOR_SIZE = 2324;
constexpr i32 FILTERS[4][2] = {{0, 0}, {60, 0}, {115, -52}, {98, -55}};

i32 clamp_i16(i32 value) { return std::clamp(value, -32768, 32767); }

} // namespace

// Tries every filter and range, decodes the results, and keeps the closest one.
u8 XaEncoder::encode_block(const i32* samples, History& history, u8* nibbles) {
    u64 least = UINT64_MAX;
    u8 parameter = 0;
    History after;
    for (int filter = 0; filter < 4; filter++) {
        for (int shift = 0; shift <= 12; shift++) {
            const i32 step = 4096 >> shift;
            History h = history;
            u8 tried[BLOCK_SAMPLES];
            u64 error = 0;
            for (int i = 0; i < BLOCK_SAMPLES && error < least; i++) {
                const i32 predicted = (h.old * FILTERS[filter][0] + h.older * FILTERS[filter][1] + 32) >> 6;
                const i32 wanted = samples[i] - predicted;
                const i32 nibble = std::clamp((wanted + (wanted < 0 ? -step : step) / 2) / step, -8, 7);
                const i32 decoded = clamp_i16(nibble * step + predicted);
                const i64 miss = samples[i] - decoded;
                error += static_cast<u64>(miss * miss);
                tried[i] = static_cast<u8>(nibble & 15);
                h = {decoded, h.old};
            }
            if (error >= least) continue;
            least = error;
            parameter = static_cast<u8>(filter << 4 | shift);
            after = h;
            std::memcpy(nibbles, tried, sizeof tried);
        }
    }
    history = after;
    return parameter;
}

void XaEncoder::encode_group(u8* group) {
    const int channels = sound_.channels;
    for (int block = 0; block < BLOCKS; block++) {
        const int side = channels == 2 ? block % 2 : 0;
        i32 samples[BLOCK_SAMPLES];
        for (int i = 0; i < BLOCK_SAMPLES; i++) {
            const size_t frame = at_ + static_cast<size_t>(i);
            samples[i] = frame < sound_.frames() ? sound_.samples[frame * channels + side] : 0;
        }
        u8 nibbles[BLOCK_SAMPLES];
        const u8 parameter = encode_block(samples, history_[side], nibbles);
        // The parameters of four blocks are followed by a copy. Then come those of the other four blocks, and their copy.
        u8* place = group + block / 4 * 8 + block % 4;
        place[0] = place[4] = parameter;
        for (int i = 0; i < BLOCK_SAMPLES; i++) group[16 + 4 * i + block / 2] |= static_cast<u8>(nibbles[i] << block % 2 * 4);
        if (side == channels - 1) at_ += BLOCK_SAMPLES;
    }
}

bool XaEncoder::at_last_sector() const {
    return at_ + static_cast<size_t>(GROUPS * BLOCKS * BLOCK_SAMPLES / sound_.channels) >= sound_.frames();
}

void XaEncoder::next_sector(u8* data) {
    std::memset(data, 0, SECTOR_SIZE);
    for (int group = 0; group < GROUPS; group++) encode_group(data + group * GROUP_SIZE);
}
