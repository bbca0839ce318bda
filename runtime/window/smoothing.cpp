// Blends new pictures with the previous ones, to smooth games that draw a new picture only every second frame.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/include/plugin_api.h"
#include "runtime/window/picture_local.h"

#include <cstdlib>
#include <cstring>
#include <vector>

bool g_smooth_60fps;
int psx_smooth_60fps_set(int on) { return g_smooth_60fps = on != 0; }

// Returns the average of two pixels. The lowest bit of every channel is lost.
static u32 mix(u32 a, u32 b) { return ((a >> 1 & 0x7F7F7F) + (b >> 1 & 0x7F7F7F)) | 0xFF000000; }

struct Smoothing {
    std::vector<u32> frame; // the last new frame
    u64 hash;
    u32 width, height;
    bool repeated; // the frame has been shown more than once
};
static Smoothing s_state;

// Returns the distance between the pixels that are sampled, so that about 4,096 pixels of each frame are compared.
static u32 sample_step(u32 count) { return count < 4096 ? 1 : count >> 12; }

static u64 sample_hash(const u32* pixels, u32 count) {
    constexpr u64 PRIME = 0x100000001B3;
    u64 hash = 0x14650FB0739D0383;
    for (u32 i = 0; i < count; i += sample_step(count)) hash = (hash ^ pixels[i]) * PRIME;
    return (hash ^ count) * PRIME;
}

static int difference(u32 a, u32 b) {
    int sum = 0;
    for (int shift = 0; shift < 24; shift += 8) sum += abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF));
    return sum;
}

static bool is_scene_cut(const u32* before, const u32* now, u32 count) {
    u64 sum = 0, samples = 0, large = 0;
    for (u32 i = 0; i < count; i += sample_step(count), samples++) {
        const int d = difference(before[i], now[i]);
        sum += d;
        large += d > 320;
    }
    return 4 * large > 3 * samples && sum > 360 * samples;
}

static void blend_in(std::vector<u32>& last, u32* pixels) {
    for (size_t i = 0; i < last.size(); i++) {
        const u32 now = pixels[i];
        pixels[i] = mix(last[i], now);
        last[i] = now;
    }
}

void smooth_60_present(u32* pixels, u32 width, u32 height, bool eligible) {
    Smoothing& s = s_state;
    const u32 count = width * height;
    if (!eligible || !g_smooth_60fps || !pixels || !count) {
        if (!s.frame.empty()) s = {};
        return;
    }
    const u64 hash = sample_hash(pixels, count);
    const bool comparable = !s.frame.empty() && s.width == width && s.height == height;
    if (comparable && hash == s.hash && !memcmp(pixels, s.frame.data(), count * sizeof(u32))) {
        s.repeated = true;
        return;
    }
    const bool blends = comparable && s.repeated && !is_scene_cut(s.frame.data(), pixels, count);
    s.repeated = false;
    s.hash = hash;
    s.width = width;
    s.height = height;
    if (!blends) {
        s.frame.assign(pixels, pixels + count);
        return;
    }
    static bool s_logged;
    if (!s_logged) log_info("60 FPS smoothing active (guest timing preserved)");
    s_logged = true;
    blend_in(s.frame, pixels);
}

void blend_with_previous(u32* pixels, u32 count) {
    static const bool s_wanted = env_is_1("PSX_FRAME_BLEND");
    if (!s_wanted) return;
    static std::vector<u32> s_last;
    if (s_last.size() == count)
        blend_in(s_last, pixels);
    else
        s_last.assign(pixels, pixels + count);
}
