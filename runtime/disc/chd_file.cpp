// The reader behind the five calls of chd.h.
#include "runtime/disc/chd.h"

#if !defined(PSX_HAVE_LIBCHDR)

#include "runtime/disc/chd_codecs.h"
#include "runtime/disc/chd_format.h"
#include "runtime/disc/chd_map.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace {

constexpr size_t MAX_METADATA_ENTRIES = 4096; // limit, because a damaged chain of entries can run in circles

struct Metadata {
    u32 tag;
    u32 length;
    u64 offset; // position of the payload in the file
    u8 flags;
};

} // namespace

struct chd_file {
    std::ifstream stream;
    u64 size = 0;
    chd_header header{};
    std::array<u32, 4> codecs{};
    std::vector<Metadata> metadata;
    std::vector<ChdHunk> hunks;
    std::array<std::unique_ptr<ChdDecoder>, 4> decoders; // one for each codec slot; created when a hunk needs it
    std::vector<u8> packed;

    bool contains(u64 offset, u64 length) const { return offset <= size && length <= size - offset; }

    bool read(u64 offset, void* buffer, u64 length) {
        if (!contains(offset, length)) return false;
        stream.clear();
        stream.seekg(static_cast<std::streamoff>(offset));
        stream.read(static_cast<char*>(buffer), static_cast<std::streamsize>(length));
        return stream.gcount() == static_cast<std::streamsize>(length);
    }
};

namespace {

bool codec_known(u32 codec) {
    constexpr u32 known[] = {chd_tag("cdzl"), chd_tag("cdlz"), chd_tag("cdzs"), chd_tag("cdfl"),
                             chd_tag("zlib"), chd_tag("lzma"), chd_tag("zstd"), chd_tag("flac")};
    return std::find(std::begin(known), std::end(known), codec) != std::end(known);
}

chd_error read_metadata(chd_file& f, u64 offset) {
    while (offset != 0 && f.metadata.size() < MAX_METADATA_ENTRIES) {
        u8 entry[16];
        if (!f.read(offset, entry, sizeof entry)) return CHDERR_INVALID_FILE;
        const Metadata m = {static_cast<u32>(chd_get(entry, 4)), static_cast<u32>(chd_get(entry + 5, 3)), offset + sizeof entry,
                            entry[4]};
        if (!f.contains(m.offset, m.length)) return CHDERR_INVALID_FILE;
        f.metadata.push_back(m);
        offset = chd_get(entry + 8, 8);
    }
    return CHDERR_NONE;
}

// Reads the map of an uncompressed image, which contains the file position of each hunk, in units of the hunk size.
chd_error read_plain_map(chd_file& f, u64 offset) {
    const u32 count = f.header.totalhunks, hunk_size = f.header.hunkbytes;
    if (!f.contains(offset, u64(count) * 4)) return CHDERR_INVALID_FILE;
    std::vector<u8> map(size_t(count) * 4);
    if (!f.read(offset, map.data(), map.size())) return CHDERR_READ_ERROR;
    f.hunks.resize(count);
    for (u32 i = 0; i < count; i++) {
        const u64 at = chd_get(&map[size_t(i) * 4], 4) * hunk_size;
        if (at != 0 && !f.contains(at, hunk_size)) return CHDERR_INVALID_FILE;
        f.hunks[i] = {at, hunk_size, 0, at ? CHD_PLAIN : CHD_ZERO};
    }
    return CHDERR_NONE;
}

chd_error read_packed_map(chd_file& f, u64 offset) {
    u8 length[4];
    if (!f.read(offset, length, sizeof length)) return CHDERR_INVALID_FILE;
    const u64 size = chd_get(length, 4) + CHD_MAP_HEADER_SIZE;
    if (!f.contains(offset, size)) return CHDERR_INVALID_FILE;
    std::vector<u8> map(size);
    if (!f.read(offset, map.data(), size)) return CHDERR_READ_ERROR;
    ChdMapShape shape = {f.header.hunkbytes, f.header.totalhunks, f.size, 0};
    for (size_t slot = 0; slot < f.codecs.size(); slot++)
        if (codec_known(f.codecs[slot])) shape.known_slots |= static_cast<u8>(1 << slot);
    const auto crc = chd_unpack_map(map, shape, f.hunks);
    return crc && *crc == chd_get(&map[10], 2) ? CHDERR_NONE : CHDERR_INVALID_DATA;
}

chd_error read_all(chd_file& f) {
    u8 h[CHD_HEADER_SIZE];
    if (!f.read(0, h, 16) || std::memcmp(h, "MComprHD", 8) != 0) return CHDERR_INVALID_FILE;
    f.header.version = static_cast<u32>(chd_get(h + 12, 4));
    if (f.header.version == 3 || f.header.version == 4) return CHDERR_UNSUPPORTED_VERSION;
    if (f.header.version != 5 || chd_get(h + 8, 4) != CHD_HEADER_SIZE || !f.read(0, h, sizeof h)) return CHDERR_INVALID_FILE;

    for (int slot = 0; slot < 4; slot++) f.codecs[slot] = static_cast<u32>(chd_get(h + 16 + 4 * slot, 4));
    const u64 logical_size = chd_get(h + 32, 8), map = chd_get(h + 40, 8), metadata = chd_get(h + 48, 8);
    const u64 hunk_size = chd_get(h + 56, 4), unit_size = chd_get(h + 60, 4);
    if (std::any_of(h + 104, h + CHD_HEADER_SIZE, [](u8 b) { return b != 0; })) return CHDERR_REQUIRES_PARENT;
    if (logical_size == 0 || logical_size > CHD_MAX_LOGICAL_SIZE || hunk_size == 0 || hunk_size > CHD_MAX_HUNK_SIZE ||
        hunk_size % CHD_FRAME_SIZE || unit_size == 0 || hunk_size % unit_size)
        return CHDERR_INVALID_FILE;
    f.header.logicalbytes = logical_size;
    f.header.hunkbytes = static_cast<u32>(hunk_size);
    f.header.totalhunks = static_cast<u32>((logical_size + hunk_size - 1) / hunk_size);

    const chd_error error = read_metadata(f, metadata);
    if (error != CHDERR_NONE) return error;
    return f.codecs[0] ? read_packed_map(f, map) : read_plain_map(f, map);
}

} // namespace

chd_error chd_open(const char* path, int mode, chd_file* parent, chd_file** chd) {
    if (!path || !chd || mode != CHD_OPEN_READ || parent) return CHDERR_INVALID_PARAMETER;
    *chd = nullptr;
    std::error_code failure;
    if (!std::filesystem::is_regular_file(path, failure)) return CHDERR_FILE_NOT_FOUND;
    auto file = std::make_unique<chd_file>();
    file->stream.open(path, std::ios::binary);
    file->size = std::filesystem::file_size(path, failure);
    if (!file->stream || failure) return CHDERR_FILE_NOT_FOUND;
    const chd_error error = read_all(*file);
    if (error == CHDERR_NONE) *chd = file.release();
    return error;
}

const chd_header* chd_get_header(chd_file* chd) { return &chd->header; }

chd_error chd_get_metadata(chd_file* chd, u32 tag, u32 index, void* output, u32 capacity, u32* length, u32* found_tag,
                           u8* flags) {
    for (const Metadata& entry : chd->metadata) {
        if (entry.tag != tag || index-- > 0) continue;
        if (!chd->read(entry.offset, output, std::min(entry.length, capacity))) return CHDERR_READ_ERROR;
        if (length) *length = entry.length;
        if (found_tag) *found_tag = entry.tag;
        if (flags) *flags = entry.flags;
        return CHDERR_NONE;
    }
    return CHDERR_METADATA_NOT_FOUND;
}

chd_error chd_read(chd_file* chd, u32 number, void* buffer) {
    if (number >= chd->hunks.size()) return CHDERR_HUNK_OUT_OF_RANGE;
    const ChdHunk& hunk = chd->hunks[number];
    const u32 size = chd->header.hunkbytes;
    u8* out = static_cast<u8*>(buffer);
    if (hunk.type == CHD_ZERO) {
        std::memset(out, 0, size);
        return CHDERR_NONE;
    }
    if (hunk.type == CHD_PLAIN) {
        if (!chd->read(hunk.offset, out, size)) return CHDERR_READ_ERROR;
        if (chd->codecs[0] == 0) return CHDERR_NONE; // uncompressed images have no checksums
    } else {
        auto& decoder = chd->decoders[hunk.type];
        if (!decoder) decoder = chd_make_decoder(chd->codecs[hunk.type], size);
        chd->packed.resize(size);
        if (!chd->read(hunk.offset, chd->packed.data(), hunk.length)) return CHDERR_READ_ERROR;
        if (!decoder || !decoder->decode(chd->packed.data(), hunk.length, out, size)) return CHDERR_DECOMPRESSION_ERROR;
    }
    return chd_crc16(out, size) == hunk.crc ? CHDERR_NONE : CHDERR_DECOMPRESSION_ERROR;
}

void chd_close(chd_file* chd) { delete chd; }

#endif
