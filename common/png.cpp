#include "common/png.h"
#include "common/bytes.h"
#include "platform/files.h"
#include <algorithm>
#include <new>
#include <zlib.h>

static void put(std::vector<u8>& out, const void* data, size_t size) {
    const auto* from = static_cast<const u8*>(data);
    out.insert(out.end(), from, from + size);
}

static void put_be32(std::vector<u8>& out, u32 value) {
    u8 bytes[4];
    store_be32(bytes, value);
    put(out, bytes, 4);
}

static void put_chunk(std::vector<u8>& out, const char* type, const std::vector<u8>& data) {
    put_be32(out, static_cast<u32>(data.size()));
    const size_t start = out.size();
    put(out, type, 4);
    put(out, data.data(), data.size());
    put_be32(out, static_cast<u32>(crc32_z(0, out.data() + start, out.size() - start)));
}

// Returns the data as a zlib stream of blocks without compression.
static std::vector<u8> stored_stream(const std::vector<u8>& raw) {
    constexpr size_t longest_block = 65535;
    std::vector<u8> out = {0x78, 0x01};
    out.reserve(raw.size() + raw.size() / longest_block * 5 + 16);
    for (size_t at = 0; at < raw.size(); at += longest_block) {
        const size_t length = std::min(longest_block, raw.size() - at);
        u8 header[5];
        header[0] = at + length == raw.size(); // marks the last block
        store_le16(header + 1, static_cast<u16>(length));
        store_le16(header + 3, static_cast<u16>(~length));
        put(out, header, 5);
        put(out, raw.data() + at, length);
    }
    put_be32(out, static_cast<u32>(adler32_z(1, raw.data(), raw.size())));
    return out;
}

static std::vector<u8> compressed_stream(const std::vector<u8>& raw) {
    uLongf size = compressBound(raw.size());
    std::vector<u8> out(size);
    out.resize(compress2(out.data(), &size, raw.data(), raw.size(), 6) == Z_OK ? size : 0);
    return out;
}

static std::vector<u8> encode(u32 width, u32 height, u32 channels, const u8* pixels, PngData data) {
    const size_t row = size_t{width} * channels;
    std::vector<u8> raw((row + 1) * height); // each row begins with the number of its filter: 0 for none
    for (u32 y = 0; y < height; ++y) std::copy_n(pixels + y * row, row, raw.data() + y * (row + 1) + 1);

    const std::vector<u8> stream = data == PngData::stored ? stored_stream(raw) : compressed_stream(raw);
    if (stream.empty()) return {};

    std::vector<u8> out = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    out.reserve(stream.size() + 100);
    std::vector<u8> header;
    put_be32(header, width);
    put_be32(header, height);
    const u8 rgb = 2, rgba = 6;
    const u8 format[5] = {8, channels == 4 ? rgba : rgb, 0, 0, 0};
    put(header, format, 5);
    put_chunk(out, "IHDR", header);
    put_chunk(out, "IDAT", stream);
    put_chunk(out, "IEND", {});
    return out;
}

std::vector<u8> png_encode(u32 width, u32 height, u32 channels, const u8* pixels, PngData data) {
    constexpr u64 most_bytes = 0x7F000000; // a chunk's length has 31 bits
    if (width == 0 || height == 0 || (channels != 3 && channels != 4)) return {};
    if (width > most_bytes / 4 - 1 || (u64{width} * channels + 1) > most_bytes / height) return {};
    try {
        return encode(width, height, channels, pixels, data);
    } catch (const std::bad_alloc&) {
        return {};
    }
}

bool png_write(const char* path, u32 width, u32 height, u32 channels, const u8* pixels, PngData data) {
    const std::vector<u8> file = png_encode(width, height, channels, pixels, data);
    return !file.empty() && write_file_fast(path, file.data(), file.size());
}
