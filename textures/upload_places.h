// Remembers where a game has uploaded textures that a pack knows. After a state was loaded they may be there again, and the
// game won't upload them a second time.
#pragma once

#include "textures/vram_words.h"

#include <deque>

class UploadPlaces {
public:
    UploadPlaces(size_t most, u64 most_words) : most_(most), most_words_(most_words) {}

    void remember(const VramRect& area) {
        if (const auto known = std::find(places_.begin(), places_.end(), area); known != places_.end()) {
            places_.erase(known);
            words_ -= words_of(area);
        }
        places_.push_back(area);
        words_ += words_of(area);
        while (places_.size() > 1 && (places_.size() > most_ || words_ > most_words_)) {
            words_ -= words_of(places_.front());
            places_.pop_front();
        }
    }
    const std::deque<VramRect>& all() const { return places_; } // most recently used last

private:
    static u64 words_of(const VramRect& area) { return u64(area.width()) * u64(area.height()); }

    std::deque<VramRect> places_;
    size_t most_;
    u64 most_words_, words_ = 0;
};
