// The latest states of the machine, stored as differences from one to the next, which another thread compresses.
#pragma once

#include "common/types.h"

#include <deque>
#include <future>
#include <span>
#include <vector>

class StateHistory {
public:
    void set_limit(size_t states); // the oldest are dropped when there are more
    size_t count() const { return differences_.size() + has_latest_; }
    size_t memory(); // bytes taken
    void clear();

    // Add a state: its bytes are passed in any number of pieces between begin() and end().
    void begin();
    void put(const void* data, size_t size);
    void end();

    // Returns the state that is `steps` states older than the latest. Valid until the next call of any function here.
    std::span<const u8> look_back(size_t steps);
    void forget_newer_than(size_t steps);

private:
    static constexpr size_t BLOCK = 256;
    using Bytes = std::vector<u8>;

    // Blocks that differ between a state and the next, combined by exclusive-or, which turns either state into the other.
    struct Blocks {
        std::vector<u32> numbers;
        Bytes bytes;
    };
    struct Difference {
        size_t older_size; // of the state before
        std::future<Bytes> packing;
        Bytes packed;
        const Bytes& finished();
    };
    struct Image { // whole blocks; bytes after the state's end are left over from others
        Bytes bytes;
        size_t size = 0;
        void combine(const Blocks& blocks);
    };

    static Bytes pack(const Blocks& blocks);
    static Blocks unpack(const Bytes& packed);
    void finish_packing();
    void put_within_block(const u8* data, size_t size);

    size_t limit_ = 50;
    bool has_latest_ = false;
    Image latest_;
    size_t position_ = 0;                // in the state that is being added
    Blocks changed_;                     // by that state so far; packed before the next state begins
    std::deque<Difference> differences_; // the last leads from the latest state to the previous one

    Image view_; // what look_back returned last
    size_t view_steps_ = 0;
    bool has_view_ = false;
};
