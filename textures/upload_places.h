// Where a game has put textures that a pack knows. When all of VRAM was replaced, by a loaded state, they may lie there again,
// and the game won't upload what it believes is there.
#pragma once

#include "textures/vram_rect.h"

#include <deque>

class UploadPlaces {
public:
    UploadPlaces(size_t most, u64 most_words) : most_(most), most_words_(most_words) {}

    void remember(const VramArea& area) {
        if (const auto known = std::find(places_.begin(), places_.end(), area); known != places_.end()) {
            places_.erase(known);
            words_ -= u64(area.w) * area.h;
        }
        places_.push_back(area);
        words_ += u64(area.w) * area.h;
        while (places_.size() > 1 && (places_.size() > most_ || words_ > most_words_)) {
            words_ -= u64(places_.front().w) * places_.front().h;
            places_.pop_front();
        }
    }
    const std::deque<VramArea>& all() const { return places_; } // what was used last comes last

private:
    std::deque<VramArea> places_;
    size_t most_;
    u64 most_words_, words_ = 0;
};
