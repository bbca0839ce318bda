// Records the latest events. Until it is armed, it takes no memory, and each event costs only the test of a flag.
#pragma once

#include "common/types.h"
#include <cstdlib>
#include <type_traits>

// Meant for static storage. One thread pushes; arm and disarm on that thread, too. Another thread that reads, such as a
// watchdog, may see an entry half written, but never freed memory, unless the ring is armed again with another size.
template <typename T> class Ring {
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

public:
    // Starts recording from sequence number 0, keeping the last `capacity` entries.
    // False when memory is short.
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
    void disarm() { armed_ = false; } // what was recorded stays readable

    bool armed() const { return armed_; }

    // Does nothing unless armed.
    void push(const T& entry) {
        if (__builtin_expect(!armed_, true)) return;
        entries_[next_] = entry;
        if (++next_ == capacity_) next_ = 0;
        ++total_;
    }

    u64 total() const { return total_; } // entries ever pushed: the sequence number that the next one gets
    u64 oldest() const { return total_ > capacity_ ? total_ - capacity_ : 0; } // lowest number still held
    size_t capacity() const { return capacity_; }

    // The entry with that number, or null when it isn't held:
    //     for (u64 n = r.oldest(); n < r.total(); ++n) r.get(n)
    T* get(u64 sequence) { return sequence < total_ && sequence >= oldest() ? &entries_[sequence % capacity_] : nullptr; }

private:
    T* entries_ = nullptr;
    size_t capacity_ = 0;
    size_t next_ = 0;
    u64 total_ = 0;
    bool armed_ = false;
};
