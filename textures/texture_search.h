// Finds uploads in VRAM by their content alone. If a state is loaded at the start of a run, it isn't known where the game has
// put its textures, and the game won't upload them again. The search takes seconds and runs in the background.
#pragma once

#include "platform/background.h"
#include "textures/vram_words.h"

#include <map>
#include <unordered_set>

class TextureSearch {
public:
    // Adds a texture to look for. Must be called before the first start().
    void add(u32 w, u32 h, u64 hash) { wanted_[w][h].insert(hash); }
    // Starts a search in a copy of VRAM. Ends an earlier search.
    void start(const u16* vram);
    void stop();
    bool has_found() const { return has_found_; }
    // Returns the areas that were found since the last call.
    std::vector<VramRect> take_found();

private:
    using ByHeight = std::map<u32, std::unordered_set<u64>>;

    void search(const std::vector<u16>& vram, const BackgroundJob::StillWanted& goes_on);
    void search_column(const std::vector<u16>& vram, u32 x, u32 w, const ByHeight& hashes);

    std::map<u32, ByHeight> wanted_; // hashes of the textures to look for, by width in words
    std::mutex mutex_;
    // Areas that were found. A stopped search may still add some, so the caller has to check them again.
    std::vector<VramRect> found_;
    std::atomic<bool> has_found_ = false;
    BackgroundJob job_;
};
