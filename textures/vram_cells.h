// Divides VRAM into cells of 16 x 16 words. Each cell records what is in it and when it was last written, so that draws and
// writes don't have to search everything that is known.
#pragma once

#include "textures/vram_words.h"

#include <array>
#include <unordered_map>

constexpr u32 VRAM_CELL = 16, VRAM_CELL_COLUMNS = VRAM_W / VRAM_CELL, VRAM_CELLS = VRAM_CELL_COLUMNS * (VRAM_H / VRAM_CELL);

// Calls visit(cell) until it returns false. Returns true if no call did.
template <typename Visit> bool each_vram_cell(const VramRect& area, Visit visit) {
    const u32 left = u32(area.x0) / VRAM_CELL, right = u32(area.x1) / VRAM_CELL, bottom = u32(area.y1) / VRAM_CELL;
    for (u32 row = u32(area.y0) / VRAM_CELL; row <= bottom; row++)
        for (u32 column = left; column <= right; column++)
            if (!visit(row * VRAM_CELL_COLUMNS + column)) return false;
    return true;
}

// Finds numbered areas by their place in VRAM.
class VramIndex {
public:
    void add(const VramRect& area, u64 number) {
        each_vram_cell(area, [&](u32 cell) {
            cells_[cell].push_back(number);
            return true;
        });
    }
    void remove(const VramRect& area, u64 number) {
        each_vram_cell(area, [&](u32 cell) {
            std::erase(cells_[cell], number);
            return true;
        });
    }
    void clear() {
        for (std::vector<u64>& cell : cells_) cell.clear();
    }
    bool any(const VramRect& area) const {
        return !each_vram_cell(area, [&](u32 cell) { return cells_[cell].empty(); });
    }
    // Returns the numbers of all areas that share a cell with one of `areas`, in ascending order.
    template <typename Areas> std::vector<u64> under(const Areas& areas) const {
        std::vector<u64> numbers;
        for (const VramRect& area : areas)
            each_vram_cell(area, [&](u32 cell) {
                numbers.insert(numbers.end(), cells_[cell].begin(), cells_[cell].end());
                return true;
            });
        std::sort(numbers.begin(), numbers.end());
        numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
        return numbers;
    }

private:
    std::array<std::vector<u64>, VRAM_CELLS> cells_;
};

// Records when each cell was last written. Time advances with each write.
class VramClock {
public:
    u64 now() const { return now_; }
    void written(const VramRect& area) {
        now_++;
        each_vram_cell(area, [&](u32 cell) {
            last_[cell] = now_;
            return true;
        });
    }
    bool unchanged(const VramRect& area, u64 since) const {
        return each_vram_cell(area, [&](u32 cell) { return last_[cell] <= since; });
    }

private:
    u64 now_ = 0;
    std::array<u64, VRAM_CELLS> last_ = {};
};

// Caches results until the VRAM words that they come from are written. Keeps at least the latest `kept` results, and at most
// twice as many.
template <typename Value> class VramResults {
public:
    struct Key {
        u64 a, b;
        bool operator==(const Key&) const = default;
    };

    VramResults(const VramClock& clock, size_t kept) : clock_(clock), kept_(kept) {}
    void set_kept(size_t kept) { kept_ = kept; }

    // Returns the cached result, or null if there is none. The pointer is valid until the next call.
    const Value* find(const Key& key) {
        if (const auto known = recent_.find(key); known != recent_.end()) return fresh(known->second);
        const auto known = older_.find(key);
        return known != older_.end() && fresh(known->second) ? &keep(key, std::move(known->second)) : nullptr;
    }
    void add(const Key& key, const VramRect& source, Value value) { keep(key, {source, clock_.now(), std::move(value)}); }

private:
    struct Result {
        VramRect source;
        u64 time;
        Value value;
    };
    struct Hash {
        size_t operator()(const Key& key) const { return size_t((key.a ^ key.b >> 29) * 0x9E3779B97F4A7C15u ^ key.b); }
    };
    using Table = std::unordered_map<Key, Result, Hash>;

    const Value* fresh(const Result& r) const { return clock_.unchanged(r.source, r.time) ? &r.value : nullptr; }
    const Value& keep(const Key& key, Result result) {
        if (recent_.size() >= kept_) {
            older_ = std::move(recent_);
            recent_.clear();
        }
        return recent_.insert_or_assign(key, std::move(result)).first->second.value;
    }

    const VramClock& clock_;
    size_t kept_;
    Table recent_, older_;
};
