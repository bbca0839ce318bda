// Plays compressed sound (XA-ADPCM) while the CD-ROM drive reads it.
#include "runtime/devices/cdrom/cdrom_local.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/audio_trace.h"

#include <cstdlib>

namespace {

enum : i32 {
    GROUPS = 18,
    GROUP_BYTES = 128,
    BLOCK_SAMPLES = 28,
    MOST_SAMPLES = GROUPS * 8 * BLOCK_SAMPLES, // samples in a mono sector
    MOST_FRAMES = 9408                         // frames of a mono sector at 18,900 Hz, converted to 44,100 Hz
};

struct Coding {
    bool known;
    i32 rate;
    bool stereo;
};
Coding read_coding(u8 coding) {
    const u8 rate = coding >> 2 & 3, bits = coding >> 4 & 3;
    return {rate < 2 && bits == 0, rate ? 18900 : 37800, (coding & 1) != 0};
}

// Decodes one block of a group. Block 2k is in the low nibbles of each word's byte k, and block 2k + 1 is in the high nibbles.
void decode_block(const u8* group, i32 block, i32 (&history)[2], i16* out, i32 stride) {
    static constexpr i32 FILTERS[4][2] = {{0, 0}, {60, 0}, {115, -52}, {98, -55}};
    const u8 header = group[4 + block];
    const i32 range = header & 15, shift = range < 13 ? 12 - range : 0;
    const i32(&filter)[2] = FILTERS[header >> 4 & 3];
    const u8* from = group + 16 + block / 2;
    for (i32 i = 0; i < BLOCK_SAMPLES; i++, from += 4, out += stride) {
        const i32 nibble = i8((block & 1 ? *from : *from << 4) & 0xF0) >> 4;
        const i32 predicted = (history[0] * filter[0] + history[1] * filter[1] + 32) >> 6;
        history[1] = history[0];
        history[0] = std::clamp(nibble * (1 << shift) + predicted, -0x8000, 0x7FFF);
        *out = i16(history[0]);
    }
}

// Decodes a sector to stereo frames, and returns their number. Mono sound is written to both sides.
i32 decode_sector(const u8* group, bool stereo, i16* out) {
    i32(&history)[2][2] = g_cd.xa.history;
    i16* const start = out;
    for (i32 i = 0; i < GROUPS; i++, group += GROUP_BYTES) {
        for (i32 block = 0; block < 8; block++) {
            if (stereo) {
                decode_block(group, block, history[block & 1], out + (block & 1), 2);
                if (block & 1) out += 2 * BLOCK_SAMPLES;
                continue;
            }
            decode_block(group, block, history[0], out, 2);
            for (i32 j = 0; j < BLOCK_SAMPLES; j++, out += 2) out[1] = out[0];
        }
    }
    if (!stereo) std::copy_n(history[0], 2, history[1]);
    return i32(out - start) / 2;
}

i32 resample(const i16* in, i32 count, i32 rate, i16* out) {
    i32 frames = 0;
    for (i32 phase = 0, at = 0; at < count && frames < MOST_FRAMES; frames++, out += 2) {
        const i16 *now = in + 2 * at, *next = at + 1 < count ? now + 2 : now;
        for (i32 side = 0; side < 2; side++) out[side] = i16(now[side] + i64(next[side] - now[side]) * phase / SOUND_RATE);
        phase += rate;
        if (phase >= SOUND_RATE) {
            phase -= SOUND_RATE;
            at++;
        }
    }
    return frames;
}

// Records gaps in the sound in the audio trace.
void trace_silence(const i16* frames, i32 count, u32 kind) {
    enum { WORTH_TELLING = 64, LONGEST = 0x3FFF };
    for (i32 at = 0, start = 0; at <= count; at++) {
        if (at < count && !frames[2 * at] && !frames[2 * at + 1]) continue;
        if (at - start >= WORTH_TELLING)
            audio_trace_event(AUDIO_EVENT_CD_SILENCE, g_cd.last.lba,
                              kind | u32(start) << 14 | u32(std::min<i32>(at - start, LONGEST)));
        start = at + 1;
    }
}

bool is_filtered_out() {
    return g_cd.mode & MODE_FILTER && (g_cd.last.file != g_cd.filter_file || g_cd.last.channel != g_cd.filter_channel);
}

void enter_stream() {
    const CdLastSector& last = g_cd.last;
    auto& xa = g_cd.xa;
    if (xa.active && xa.file == last.file && xa.channel == last.channel && xa.coding == last.coding) return;
    cd_xa_reset();
    xa.active = true;
    xa.file = last.file;
    xa.channel = last.channel;
    xa.coding = last.coding;
}

} // namespace

void cd_xa_reset() {
    auto& xa = g_cd.xa;
    xa.active = false;
    xa.file = xa.channel = xa.coding = 0xFF;
    std::fill_n(&xa.history[0][0], 4, 0);
}

bool cd_xa_take(const u8* sector) {
    enum { REAL_TIME_AUDIO = 0x44 };
    const CdLastSector& last = g_cd.last;
    const u32 stream = u32{last.file} << 16 | u32{last.channel} << 8 | last.coding;
    if (!(g_cd.mode & MODE_XA) || g_cd.muted || (last.submode & REAL_TIME_AUDIO) != REAL_TIME_AUDIO) return false;
    if (is_filtered_out()) {
        cd_trace('a', stream, last.submode);
        return false;
    }
    const Coding coding = read_coding(last.coding);
    if (!coding.known) {
        cd_trace('x', stream, last.submode);
        return false;
    }
    enter_stream();
    static i16 decoded[2 * MOST_SAMPLES], frames[2 * MOST_FRAMES];
    const i32 samples = decode_sector(sector + 24, coding.stereo, decoded);
    trace_silence(decoded, samples, 0);
    const i32 count = resample(decoded, samples, coding.rate, frames);
    cd_apply_volume(frames, count);
    trace_silence(frames, count, 0x10000000);
    spu_cd_audio_push(frames, count);
    cd_trace('A', stream, u32(count) / 32);
    return true;
}

void cd_apply_volume(i16* frames, i32 count) {
    const CdVolume v = g_cd.volume;
    if (v == CdVolume{0x80, 0, 0, 0x80}) return;
    const auto clamped = [](i32 value) { return i16(std::clamp(value, -0x8000, 0x7FFF)); };
    for (i16* end = frames + 2 * count; frames != end; frames += 2) {
        const i32 left = frames[0], right = frames[1];
        frames[0] = clamped((v.left_to_left * left >> 7) + (v.right_to_left * right >> 7));
        frames[1] = clamped((v.right_to_right * right >> 7) + (v.left_to_right * left >> 7));
    }
}
