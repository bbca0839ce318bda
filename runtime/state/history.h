// Keeps the latest states of the machine. They are stored as differences from one state to the next, which another thread
// compresses.
#pragma once

#include "common/types.h"

#include <deque>
#include <future>
#include <span>
#include <vector>

class StateHistory {
public:
    void set_limit(size_t states); // if there are more states, the oldest ones are dropped
    size_t count() const { return differences_.size() + has_latest_; }
    size_t memory(); // returns the number of bytes in use
    void clear();

    // These add a state. Its bytes may be passed in any number of pieces between begin() and end().
    void begin();
    void put(const void* data, size_t size);
    void end();

    // Returns the state that is `steps` states older than the latest one. It is valid until the next call of any function here.
    std::span<const u8> look_back(size_t steps);
    void forget_newer_than(size_t steps);

private:
    static constexpr size_t BLOCK = 256;
    using Bytes = std::vector<u8>;

    // The blocks that differ between a state and the next one. Both versions of a block are combined by exclusive-or, so the
    // result turns either state into the other.
    struct Blocks {
        std::vector<u32> numbers;
        Bytes bytes;
    };
    struct Difference {
        size_t older_size; // size of the older state
        std::future<Bytes> packing;
        Bytes packed;
        const Bytes& finished();
    };
    // The bytes of a state, rounded up to whole blocks. Bytes after the end of the state are left over from other states.
    struct Image {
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
    size_t position_ = 0; // where the next bytes go in the state that is being added
    // The blocks that this state has changed so far. They are packed before the next state begins.
    Blocks changed_;
    std::deque<Difference> differences_; // the last one leads from the latest state to the one before it

    Image view_; // the state that look_back returned last
    size_t view_steps_ = 0;
    bool has_view_ = false;
};
