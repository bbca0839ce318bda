#include "textures/texture_search.h"

#include "textures/duck_format.h"

#include <chrono>
#include <utility>

void TextureSearch::start(const u16* vram) {
    if (wanted_.empty()) return;
    job_.start([this, words = std::vector<u16>(vram, vram + VRAM_PIXELS)](const BackgroundJob::StillWanted& goes_on) {
        search(words, goes_on);
    });
}

void TextureSearch::stop() {
    job_.stop();
    take_found();
}

std::vector<VramRect> TextureSearch::take_found() {
    std::lock_guard lock(mutex_);
    has_found_ = false;
    return std::exchange(found_, {});
}

void TextureSearch::search(const std::vector<u16>& vram, const BackgroundJob::StillWanted& goes_on) {
    // Waits a moment first: rewinding loads many states per second, and only the last one matters.
    for (int i = 0; i < 20 && goes_on(); i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // Most games align their textures, so aligned places come first.
    constexpr u32 STEPS[] = {64, 16, 4, 1};
    for (u32 step : STEPS)
        for (const auto& [w, hashes] : wanted_)
            for (u32 x = 0; x + w <= VRAM_W; x += step) {
                if (step != STEPS[0] && x % (step * 4) == 0) continue; // already searched
                if (!goes_on()) return;
                search_column(vram, x, w, hashes);
            }
}

void TextureSearch::search_column(const std::vector<u16>& vram, u32 x, u32 w, const ByHeight& hashes) {
    const std::vector<u16> column = vram_words(vram.data(), vram_rect(x, 0, w, VRAM_H)); // makes each place's words contiguous
    for (const auto& [h, wanted] : hashes)
        for (u32 y = 0; y + h <= VRAM_H; y++) {
            const u16 *first = &column[y * w], *last = first + w * h;
            if (!wanted.count(duck_texture_hash_words_le(first, w * h))) continue;
            if (std::all_of(first, last, [&](u16 word) { return word == *first; })) continue; // one color matches anywhere
            std::lock_guard lock(mutex_);
            found_.push_back(vram_rect(x, y, w, h));
            has_found_ = true;
        }
}
