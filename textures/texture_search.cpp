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
    // Wait a moment first. Rewinding loads many states per second, and only the last one matters.
    for (int i = 0; i < 20 && goes_on(); i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // Most games align their textures, so search aligned places first.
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
    // In this copy, the words of each place are contiguous.
    const std::vector<u16> column = vram_words(vram.data(), vram_rect(x, 0, w, VRAM_H));
    for (const auto& [h, wanted] : hashes)
        for (u32 y = 0; y + h <= VRAM_H; y++) {
            const u16 *first = &column[y * w], *last = first + w * h;
            if (!wanted.count(duck_texture_hash_words_le(first, w * h))) continue;
            // An area of a single color would match anywhere.
            if (std::all_of(first, last, [&](u16 word) { return word == *first; })) continue;
            std::lock_guard lock(mutex_);
            found_.push_back(vram_rect(x, y, w, h));
            has_found_ = true;
        }
}
