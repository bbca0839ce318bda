// A ring buffer that records the latest events. Until it is armed, it takes no memory, and each event
// costs only the test of a flag.
#pragma once

#include "common/types.h"
#include <cstdlib>
#include <type_traits>

// Meant for static storage. Only one thread may push, and it must also be the one that arms and disarms. Another
// thread, such as a watchdog, may read: it may see a half-written entry, but never freed memory, unless the ring is
// armed again with another capacity.
template <typename T> class Ring {
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

public:
    // Starts recording from sequence number 0, keeping the last `capacity` entries. Returns false if memory is short.
    bool arm(size_t capacity) {
        armed_ = false;
        if (capacity != capacity_) {
            free(entries_);
            entries_ = static_cast<T*>(calloc(capacity, sizeof(T)));
            capacity_ = entries_ ? capacity : 0;
        }
        total_ = next_ = 0;
        armed_ = capacity_ != 0;
        return armed_;
    }
    // Stops recording. The entries stay readable.
    void disarm() { armed_ = false; }

    bool armed() const { return armed_; }

    // Records an entry if the ring is armed.
    void push(const T& entry) {
        if (__builtin_expect(!armed_, true)) return;
        entries_[next_] = entry;
        if (++next_ == capacity_) next_ = 0;
        ++total_;
    }

    // Number of entries that were ever pushed, which is also the sequence number of the next one.
    u64 total() const { return total_; }
    // Lowest sequence number that is still held.
    u64 oldest() const { return total_ > capacity_ ? total_ - capacity_ : 0; }
    size_t capacity() const { return capacity_; }

    // Returns the entry with that sequence number, or null if it isn't held:
    //     for (u64 n = r.oldest(); n < r.total(); ++n) r.get(n)
    T* get(u64 sequence) { return sequence < total_ && sequence >= oldest() ? &entries_[sequence % capacity_] : nullptr; }

private:
    T* entries_ = nullptr;
    size_t capacity_ = 0;
    size_t next_ = 0;
    u64 total_ = 0;
    bool armed_ = false;
};
