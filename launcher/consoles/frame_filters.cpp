#include "launcher/consoles/frame_filters.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace {

struct Frame {
    u32* pixels;
    int width, height, stride;

    bool is_valid() const { return pixels && width > 0 && height > 0 && i64(stride) >= i64(width) * 4; }
    u32* row(int y) const { return reinterpret_cast<u32*>(reinterpret_cast<u8*>(pixels) + i64(y) * stride); }
};

struct StoredFrame {
    std::vector<u32> pixels;
    int width = 0, height = 0;
    bool valid = false;

    // Returns false if there is no previous frame of this size.
    bool matches(const Frame& frame) {
        if (frame.width == width && frame.height == height) return valid;
        width = frame.width;
        height = frame.height;
        pixels.assign(size_t(width) * size_t(height), 0);
        valid = false;
        return false;
    }
    u32* row(int y) { return &pixels[size_t(y) * size_t(width)]; }
    void keep(const Frame& frame) {
        for (int y = 0; y < height; y++) std::copy_n(frame.row(y), width, row(y));
        valid = true;
    }
};

struct Average {
    int channels[3] = {};

    int distance(const Average& other) const {
        int largest = 0;
        for (int i = 0; i < 3; i++) largest = std::max(largest, abs(channels[i] - other.channels[i]));
        return largest;
    }
    int sum() const { return channels[0] + channels[1] + channels[2]; }
};

// Measures the average color. One pixel in eight is enough.
Average measure(const Frame& frame) {
    u64 sums[3] = {}, count = 0;
    for (int y = 0; y < frame.height; y += 2)
        for (int x = 0; x < frame.width; x += 4, count++)
            for (int i = 0; i < 3; i++) sums[i] += frame.row(y)[x] >> 8 * i & 255;
    Average average;
    for (int i = 0; i < 3; i++) average.channels[i] = int(sums[i] / count);
    return average;
}

} // namespace

// --- Blending ---

struct tovel_frame_blend {
    StoredFrame last;
};

tovel_frame_blend* tovel_frame_blend_create() { return new tovel_frame_blend; }
void tovel_frame_blend_destroy(tovel_frame_blend* blend) { delete blend; }
void tovel_frame_blend_reset(tovel_frame_blend* blend) {
    if (blend) blend->last.valid = false;
}

static u32 halfway(u32 a, u32 b) { return (a & b) + ((a ^ b) >> 1 & 0x7F7F7F7F); }

int tovel_frame_blend_apply(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride) {
    const Frame frame = {pixels, width, height, stride};
    if (!blend || !frame.is_valid()) return 0;
    if (!blend->last.matches(frame)) {
        blend->last.keep(frame);
        return 0;
    }
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            u32 &now = frame.row(y)[x], &before = blend->last.row(y)[x];
            const u32 unblended = now;
            now = halfway(now, before);
            before = unblended;
        }
    return 1;
}

int tovel_frame_blend_apply_holding(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride) {
    const Frame frame = {pixels, width, height, stride};
    if (!blend || !frame.is_valid() || !blend->last.matches(frame)) return 0;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) frame.row(y)[x] = halfway(frame.row(y)[x], blend->last.row(y)[x]);
    return 1;
}

// --- Flashes ---

struct tovel_flash_guard {
    StoredFrame output; // the last frame as it was shown
    Average shown, input;
    int limit = 12;
    int direction = 0; // direction of the last flash: 1 for brighter, -1 for darker
    int hold_frames = 0;
    int consecutive = 0; // number of frames in a row that were softened
    tovel_flash_guard_stats stats = {};
};

tovel_flash_guard* tovel_flash_guard_create() { return new tovel_flash_guard; }
void tovel_flash_guard_destroy(tovel_flash_guard* guard) { delete guard; }
void tovel_flash_guard_set_limit(tovel_flash_guard* guard, int limit) {
    if (guard) guard->limit = std::clamp(limit, 0, 255);
}
int tovel_flash_guard_get_limit(const tovel_flash_guard* guard) { return guard ? guard->limit : 0; }
void tovel_flash_guard_reset(tovel_flash_guard* guard) {
    if (guard) guard->output.valid = false, guard->consecutive = guard->hold_frames = 0;
}
void tovel_flash_guard_get_stats(const tovel_flash_guard* guard, tovel_flash_guard_stats* out) {
    *out = guard ? guard->stats : tovel_flash_guard_stats{};
    if (guard) out->holding = guard->hold_frames > 0;
}

// Once the brightness reverses, all flashes are softened for a while, because flicker is worse than a single change.
static void note_change(tovel_flash_guard& guard, const Average& now) {
    constexpr int HOLD = 44;
    const int change = now.distance(guard.input), towards = now.sum() - guard.input.sum();
    guard.stats.largest_change = std::max(guard.stats.largest_change, u32(change));
    guard.input = now;
    if (guard.hold_frames) guard.hold_frames--;
    if (change < guard.limit || towards == 0) return;
    const int direction = towards > 0 ? 1 : -1;
    if (guard.direction == -direction) {
        if (!guard.hold_frames) guard.stats.flips++;
        guard.hold_frames = HOLD;
    }
    guard.direction = direction;
}

// Moves a color toward another one. `weight` is in 256ths.
static u32 moved(u32 from, u32 to, int weight) {
    u32 pixel = to & 0xFF000000;
    for (int shift = 0; shift < 24; shift += 8) {
        const int before = int(from >> shift & 255), after = int(to >> shift & 255);
        pixel |= u32(before + ((after - before) * weight >> 8)) << shift;
    }
    return pixel;
}

int tovel_flash_guard_apply(tovel_flash_guard* guard, u32* pixels, int width, int height, int stride) {
    const Frame frame = {pixels, width, height, stride};
    if (!guard || !guard->limit || !frame.is_valid()) return 0;
    guard->stats.frames_seen++;
    const Average now = measure(frame);
    if (!guard->output.matches(frame)) {
        guard->output.keep(frame);
        guard->shown = guard->input = now;
        guard->consecutive = guard->hold_frames = 0;
        return 0;
    }
    note_change(*guard, now);
    const int distance = now.distance(guard->shown);
    const bool softens = distance > guard->limit && (guard->consecutive < 2 || guard->hold_frames);
    const int weight = softens ? std::clamp(guard->limit * 256 / distance, 1, 255) : 256;
    for (int y = 0; softens && y < height; y++)
        for (int x = 0; x < width; x++) frame.row(y)[x] = moved(guard->output.row(y)[x], frame.row(y)[x], weight);
    guard->output.keep(frame);
    guard->shown = softens ? measure(frame) : now;
    guard->consecutive = softens ? guard->consecutive + 1 : 0;
    guard->stats.frames_limited += softens;
    return softens;
}
