#include "runtime/state/history.h"

#include <algorithm>
#include <cstring>
#include <zstd.h>

// --- Differences ---

const StateHistory::Bytes& StateHistory::Difference::finished() {
    if (packing.valid()) packed = packing.get();
    return packed;
}

void StateHistory::Image::combine(const Blocks& blocks) {
    const u8* from = blocks.bytes.data();
    for (u32 number : blocks.numbers) {
        u8* to = bytes.data() + number * BLOCK;
        for (size_t i = 0; i < BLOCK; i++) to[i] ^= from[i];
        from += BLOCK;
    }
}

// Compresses the blocks' numbers, followed by the blocks themselves.
StateHistory::Bytes StateHistory::pack(const Blocks& blocks) {
    constexpr int FASTEST = 1;
    const size_t numbers = blocks.numbers.size() * sizeof(u32);
    Bytes plain(numbers + blocks.bytes.size());
    if (plain.empty()) return {};
    memcpy(plain.data(), blocks.numbers.data(), numbers);
    memcpy(plain.data() + numbers, blocks.bytes.data(), blocks.bytes.size());
    Bytes packed(ZSTD_compressBound(plain.size()));
    packed.resize(ZSTD_compress(packed.data(), packed.size(), plain.data(), plain.size(), FASTEST));
    packed.shrink_to_fit();
    return packed;
}

StateHistory::Blocks StateHistory::unpack(const Bytes& packed) {
    if (packed.empty()) return {};
    Bytes plain(ZSTD_getFrameContentSize(packed.data(), packed.size()));
    ZSTD_decompress(plain.data(), plain.size(), packed.data(), packed.size());
    const size_t count = plain.size() / (sizeof(u32) + BLOCK), numbers = count * sizeof(u32);
    Blocks blocks = {std::vector<u32>(count), Bytes(plain.begin() + i64(numbers), plain.end())};
    memcpy(blocks.numbers.data(), plain.data(), numbers);
    return blocks;
}

// --- Adding ---

void StateHistory::finish_packing() {
    if (!differences_.empty()) differences_.back().finished();
}

void StateHistory::begin() {
    finish_packing();
    has_view_ = false;
    position_ = 0;
    changed_.numbers.clear();
    changed_.bytes.clear();
}

void StateHistory::put_within_block(const u8* data, size_t size) {
    u8* to = latest_.bytes.data() + position_;
    const size_t offset = position_ % BLOCK;
    const u32 number = u32(position_ / BLOCK);
    position_ += size;
    if (memcmp(to, data, size) == 0) return;
    if (changed_.numbers.empty() || changed_.numbers.back() != number) {
        changed_.numbers.push_back(number);
        changed_.bytes.resize(changed_.bytes.size() + BLOCK);
    }
    u8* difference = &*(changed_.bytes.end() - BLOCK) + offset;
    for (size_t i = 0; i < size; i++) {
        difference[i] = to[i] ^ data[i];
        to[i] = data[i];
    }
}

void StateHistory::put(const void* data, size_t size) {
    constexpr size_t LEAP = 16 * BLOCK; // number of bytes to compare at once, because most memory doesn't change
    const size_t end = (position_ + size + BLOCK - 1) / BLOCK * BLOCK;
    if (end > latest_.bytes.size()) latest_.bytes.resize(end);
    const u8* from = static_cast<const u8*>(data);
    if (!has_latest_) {
        memcpy(latest_.bytes.data() + position_, from, size);
        position_ += size;
        return;
    }
    while (size) {
        size_t count = std::min(size, BLOCK - position_ % BLOCK);
        if (size >= LEAP && memcmp(latest_.bytes.data() + position_, from, LEAP) == 0) {
            count = LEAP;
            position_ += LEAP;
        } else {
            put_within_block(from, count);
        }
        from += count;
        size -= count;
    }
}

void StateHistory::end() {
    constexpr auto HOW = std::launch::async | std::launch::deferred; // deferred is used if no thread can be started
    if (has_latest_) differences_.push_back({latest_.size, std::async(HOW, pack, std::cref(changed_)), {}});
    latest_.size = position_;
    has_latest_ = true;
    while (count() > limit_) differences_.pop_front();
}

void StateHistory::set_limit(size_t states) {
    limit_ = std::max<size_t>(states, 1);
    while (count() > limit_) differences_.pop_front();
}

void StateHistory::clear() {
    differences_.clear();
    has_latest_ = has_view_ = false;
}

size_t StateHistory::memory() {
    size_t bytes = latest_.bytes.capacity() + view_.bytes.capacity();
    for (Difference& difference : differences_) bytes += difference.finished().capacity() + sizeof difference;
    return bytes;
}

// --- Looking back ---

std::span<const u8> StateHistory::look_back(size_t steps) {
    if (!has_latest_) return {};
    steps = std::min(steps, differences_.size());
    if (!has_view_) {
        view_ = latest_;
        view_steps_ = 0;
        has_view_ = true;
    }
    // Returns the difference between the state that is `newer_steps` steps back and the one before it.
    const auto difference = [this](size_t newer_steps) -> Difference& {
        return differences_[differences_.size() - 1 - newer_steps];
    };
    for (; view_steps_ < steps; view_steps_++) view_.combine(unpack(difference(view_steps_).finished()));
    for (; view_steps_ > steps; view_steps_--) view_.combine(unpack(difference(view_steps_ - 1).finished()));
    view_.size = steps ? difference(steps - 1).older_size : latest_.size;
    return {view_.bytes.data(), view_.size};
}

void StateHistory::forget_newer_than(size_t steps) {
    if (!has_latest_) return;
    look_back(steps);
    latest_ = view_;
    differences_.resize(differences_.size() - view_steps_);
    has_view_ = false;
}
