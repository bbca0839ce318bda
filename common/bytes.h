// Functions that load and store values in a fixed byte order, a checked reader, and a writer that can also just count.
#pragma once

#include "common/types.h"
#include <bit>
#include <cstring>
#include <type_traits>

template <std::endian order, typename T> T load_as(const void* from) {
    T value;
    memcpy(&value, from, sizeof value);
    if constexpr (order != std::endian::native) {
        if constexpr (sizeof(T) == 2) value = __builtin_bswap16(value);
        if constexpr (sizeof(T) == 4) value = __builtin_bswap32(value);
        if constexpr (sizeof(T) == 8) value = __builtin_bswap64(value);
    }
    return value;
}
template <std::endian order, typename T> void store_as(void* to, T value) {
    value = load_as<order, T>(&value);
    memcpy(to, &value, sizeof value);
}

inline u16 load_le16(const void* from) { return load_as<std::endian::little, u16>(from); }
inline u32 load_le32(const void* from) { return load_as<std::endian::little, u32>(from); }
inline u64 load_le64(const void* from) { return load_as<std::endian::little, u64>(from); }
inline u16 load_be16(const void* from) { return load_as<std::endian::big, u16>(from); }
inline u32 load_be32(const void* from) { return load_as<std::endian::big, u32>(from); }
inline u64 load_be64(const void* from) { return load_as<std::endian::big, u64>(from); }
inline void store_le16(void* to, u16 value) { store_as<std::endian::little>(to, value); }
inline void store_le32(void* to, u32 value) { store_as<std::endian::little>(to, value); }
inline void store_le64(void* to, u64 value) { store_as<std::endian::little>(to, value); }
inline void store_be16(void* to, u16 value) { store_as<std::endian::big>(to, value); }
inline void store_be32(void* to, u32 value) { store_as<std::endian::big>(to, value); }
inline void store_be64(void* to, u64 value) { store_as<std::endian::big>(to, value); }

// ByteReader and ByteWriter have the same functions `value` and `bytes`, so that one list of fields is enough to
// measure, write and read a snapshot:
//
//     template <typename Io>
//     static void timer_fields(Io& io, Timers& t) { io.value(t.count); io.value(t.mode); }

// Reads little-endian values from a buffer. Reading past the end returns 0, doesn't move the position, and
// sets failed(), which stays set.
class ByteReader {
public:
    ByteReader(const void* data, size_t size) : data_(static_cast<const u8*>(data)), size_(data ? size : 0) {}

    u8 get_u8() { return get<u8>(); }
    u16 get_u16() { return get<u16>(); }
    u32 get_u32() { return get<u32>(); }
    u64 get_u64() { return get<u64>(); }

    // Returns a pointer to the next `count` bytes, or null if fewer are left.
    const u8* take(size_t count) {
        if (failed_ || count > size_ - position_) {
            failed_ = true;
            return nullptr;
        }
        position_ += count;
        return data_ + position_ - count;
    }
    // Copies the next `count` bytes. If fewer are left, fills `to` with zeros.
    void bytes(void* to, size_t count) {
        if (count == 0) return;
        if (const u8* from = take(count))
            memcpy(to, from, count);
        else
            memset(to, 0, count);
    }
    // Reads an integer, enum or bool in its own width, or an array of them. A bool is true if its byte isn't 0.
    template <typename T> void value(T& out) {
        if constexpr (std::is_array_v<T>) {
            for (auto& element : out) value(element);
        } else if constexpr (std::is_same_v<T, bool>) {
            out = get_u8() != 0;
        } else if constexpr (std::is_enum_v<T>) {
            out = static_cast<T>(get<std::make_unsigned_t<std::underlying_type_t<T>>>());
        } else {
            out = static_cast<T>(get<std::make_unsigned_t<T>>());
        }
    }

    size_t position() const { return position_; }
    size_t remaining() const { return size_ - position_; }
    bool failed() const { return failed_; }
    // Returns true if exactly the whole buffer has been read.
    bool finished() const { return !failed_ && position_ == size_; }

private:
    template <typename T> T get() {
        const u8* from = take(sizeof(T));
        return from ? load_as<std::endian::little, T>(from) : T{0};
    }

    const u8* data_;
    size_t size_;
    size_t position_ = 0;
    bool failed_ = false;
};

// Writes little-endian values into the caller's buffer, or only counts their bytes if the buffer is null. A value that doesn't
// fit isn't written and sets failed(), which stays set.
class ByteWriter {
public:
    ByteWriter() = default; // only counts bytes
    ByteWriter(void* buffer, size_t capacity) : buffer_(static_cast<u8*>(buffer)), capacity_(capacity) {}

    void put_u8(u8 value) { put(value); }
    void put_u16(u16 value) { put(value); }
    void put_u32(u32 value) { put(value); }
    void put_u64(u64 value) { put(value); }

    void bytes(const void* from, size_t count) {
        if (u8* to = claim(count)) memcpy(to, from, count);
    }
    void zeros(size_t count) {
        if (u8* to = claim(count)) memset(to, 0, count);
    }
    // Writes an integer, enum or bool in its own width, or an array of them.
    template <typename T> void value(const T& in) {
        if constexpr (std::is_array_v<T>) {
            for (const auto& element : in) value(element);
        } else if constexpr (std::is_same_v<T, bool>) {
            put_u8(in);
        } else if constexpr (std::is_enum_v<T>) {
            put(static_cast<std::make_unsigned_t<std::underlying_type_t<T>>>(in));
        } else {
            put(static_cast<std::make_unsigned_t<T>>(in));
        }
    }

    size_t size() const { return size_; } // bytes written or counted so far
    bool failed() const { return failed_; }

private:
    template <typename T> void put(T value) {
        if (u8* to = claim(sizeof(T))) store_as<std::endian::little>(to, value);
    }
    // Returns room for `count` bytes. Returns null if there is no buffer, if `count` is 0, or if the bytes don't fit.
    u8* claim(size_t count) {
        if (buffer_ && (failed_ || count > capacity_ - size_)) {
            failed_ = true;
            return nullptr;
        }
        size_ += count;
        return buffer_ && count ? buffer_ + size_ - count : nullptr;
    }

    u8* buffer_ = nullptr;
    size_t capacity_ = 0;
    size_t size_ = 0;
    bool failed_ = false;
};
