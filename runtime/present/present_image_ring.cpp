#include "runtime/present/present_image_ring.h"

#include "platform/environment.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>

constexpr int WIDEST = 720;
constexpr size_t PIXELS_EACH = size_t(WIDEST) * PRESENT_IMAGE_HEIGHT;

struct Entry {
    u32 frame, sequence; // `sequence` is 0 if the entry is empty
    int width;
};
static Entry s_entries[PRESENT_IMAGE_CAPACITY];
static u16* s_pixels; // 5 bits red, 6 green, 5 blue
static u32 s_sequence;
static std::mutex s_lock;
static std::atomic<bool> s_armed, s_frozen;

bool present_image_ring_arm() {
    const std::lock_guard guard(s_lock);
    // This takes up little memory at first, because the system only provides pages that are written to.
    if (!s_pixels) s_pixels = static_cast<u16*>(calloc(PRESENT_IMAGE_CAPACITY * PIXELS_EACH, sizeof(u16)));
    s_armed = s_pixels != nullptr;
    return s_armed;
}

void present_image_ring_set_frozen(bool on) { s_frozen = on; }
bool present_image_ring_frozen() { return s_frozen; }

bool present_image_ring_accepting() {
    static const bool s_wanted = env_on("PSX_PRESENT_IMAGE_RING") && present_image_ring_arm();
    return (s_armed || s_wanted) && !s_frozen;
}

int present_image_ring_thumb_w(int w, int h) {
    if (w <= 0 || h <= 0) return 0;
    return int(std::clamp((i64(w) * PRESENT_IMAGE_HEIGHT + h / 2) / h, i64(1), i64(WIDEST)));
}

// --- Pictures in ---

static u16 pack(u32 r, u32 g, u32 b) { return u16(r >> 3 << 11 | g >> 2 << 5 | b >> 3); }

template <typename PixelAt> static void push(u32 frame, int width, PixelAt pixel_at) {
    if (width < 1 || width > WIDEST || !present_image_ring_accepting()) return;
    const std::lock_guard guard(s_lock);
    const u32 slot = s_sequence++ % PRESENT_IMAGE_CAPACITY;
    s_entries[slot] = {frame, s_sequence, width};
    u16* to = s_pixels + slot * PIXELS_EACH;
    for (int y = 0; y < PRESENT_IMAGE_HEIGHT; y++)
        for (int x = 0; x < width; x++) *to++ = pixel_at(x, y);
}

void present_image_ring_push(u32 frame, const u8* rgba, int width, bool lowest_row_first) {
    push(frame, width, [=](int x, int y) {
        const int row = lowest_row_first ? PRESENT_IMAGE_HEIGHT - 1 - y : y;
        const u8* p = rgba + (size_t(row) * size_t(width) + size_t(x)) * 4;
        return pack(p[0], p[1], p[2]);
    });
}

void present_image_ring_push_argb(u32 frame, const u32* argb, int w, int h) {
    const int width = present_image_ring_thumb_w(w, h);
    // Each pixel is the mean of the pixels that it covers, and always covers at least one.
    const auto first = [](int i, int of, int from) { return int(i64(i) * from / of); };
    push(frame, width, [=](int x, int y) {
        const int x0 = first(x, width, w), x1 = std::max(first(x + 1, width, w), x0 + 1);
        const int y0 = first(y, PRESENT_IMAGE_HEIGHT, h), y1 = std::max(first(y + 1, PRESENT_IMAGE_HEIGHT, h), y0 + 1);
        u32 r = 0, g = 0, b = 0;
        for (int row = y0; row < y1; row++)
            for (int column = x0; column < x1; column++) {
                const u32 p = argb[size_t(row) * size_t(w) + size_t(column)];
                r += p >> 16 & 0xFF, g += p >> 8 & 0xFF, b += p & 0xFF;
            }
        const u32 count = u32((x1 - x0) * (y1 - y0));
        return pack(r / count, g / count, b / count);
    });
}

// --- Pictures out ---

PresentImageSpan present_image_ring_span() {
    const std::lock_guard guard(s_lock);
    PresentImageSpan span = {};
    for (const Entry& e : s_entries) {
        if (!e.sequence) continue;
        const bool is_first = span.count++ == 0;
        span.first_frame = is_first ? e.frame : std::min(span.first_frame, e.frame);
        span.first_sequence = is_first ? e.sequence : std::min(span.first_sequence, e.sequence);
        span.last_frame = std::max(span.last_frame, e.frame);
        span.last_sequence = std::max(span.last_sequence, e.sequence);
    }
    return span;
}

static bool get(u32 Entry::*key, u32 value, PresentImage& out) {
    const std::lock_guard guard(s_lock);
    const auto e = std::find_if(std::begin(s_entries), std::end(s_entries),
                                [=](const Entry& entry) { return entry.sequence && entry.*key == value; });
    if (e == std::end(s_entries)) return false;
    out = {e->frame, e->sequence, e->width, {}};
    const u16* from = s_pixels + size_t(e - s_entries) * PIXELS_EACH;
    for (int i = 0; i < e->width * PRESENT_IMAGE_HEIGHT; i++)
        out.rgb.insert(out.rgb.end(), {u8(from[i] >> 11 << 3), u8((from[i] >> 5 & 63) << 2), u8((from[i] & 31) << 3)});
    return true;
}

bool present_image_ring_get(u32 frame, PresentImage& out) { return get(&Entry::frame, frame, out); }
bool present_image_ring_get_sequence(u32 sequence, PresentImage& out) { return get(&Entry::sequence, sequence, out); }
