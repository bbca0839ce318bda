// Finds uploads in VRAM by their content alone. After a state was loaded in a fresh program, nobody knows where the game put its
// textures, and the game won't upload again what it believes is there. Searching takes seconds, in the background.
#pragma once

#include "platform/background.h"
#include "textures/vram_words.h"

#include <map>
#include <unordered_set>

class TextureSearch {
public:
    void add(u32 w, u32 h, u64 hash) { wanted_[w][h].insert(hash); } // before the first start
    void start(const u16* vram);                                     // ends an earlier search
    void stop();
    bool has_found() const { return has_found_; }
    std::vector<VramRect> take_found(); // since the last call

private:
    using ByHeight = std::map<u32, std::unordered_set<u64>>;

    void search(const std::vector<u16>& vram, const BackgroundJob::GoesOn& goes_on);
    void search_column(const std::vector<u16>& vram, u32 x, u32 w, const ByHeight& hashes);

    std::map<u32, ByHeight> wanted_; // by width; in words
    std::mutex mutex_;
    std::vector<VramRect> found_; // a search that was ended may still add to them: whoever takes them compares once more
    std::atomic<bool> has_found_ = false;
    BackgroundJob job_;
};
