#include "launcher/consoles/rom_patch.h"

#include "common/bytes.h"
#include "common/crc32.h"

#include <algorithm>
#include <cstring>

constexpr u64 LARGEST_RESULT = 1ull << 30; // in bytes; even a small patch may ask for a huge result

static bool starts_with(Bytes data, const char* text) {
    return data.size() >= strlen(text) && !memcmp(data.data(), text, strlen(text));
}

PatchFormat ips_detect_format(Bytes patch) {
    if (starts_with(patch, "PATCH")) return PatchFormat::ips;
    if (starts_with(patch, "IPS32")) return PatchFormat::ips32;
    return starts_with(patch, "BPS1") ? PatchFormat::bps : PatchFormat::none;
}

bool rom_patch_apply(Bytes source, Bytes patch, std::vector<u8>& out) {
    const bool applied =
        ips_detect_format(patch) == PatchFormat::bps ? bps_apply(source, patch, out) : ips_apply(source, patch, out);
    if (!applied) out = {};
    return applied;
}

// --- IPS: records of offset, size and data; size 0 is a run of one byte ---

// Makes room for a write, and fills new space with zeros. Returns false if the result would be too large.
static bool write_at(std::vector<u8>& out, u64 offset, u64 size) {
    if (offset + size > LARGEST_RESULT) return false;
    if (out.size() < offset + size) out.resize(offset + size);
    return true;
}

bool ips_apply(Bytes source, Bytes patch, std::vector<u8>& out) {
    const PatchFormat format = ips_detect_format(patch);
    if (format != PatchFormat::ips && format != PatchFormat::ips32) return false;
    const size_t offset_size = format == PatchFormat::ips32 ? 4 : 3;
    const char* const end_mark = format == PatchFormat::ips32 ? "EEOF" : "EOF";
    out.assign(source.begin(), source.end());
    patch = patch.subspan(5);
    if (patch.size() < offset_size) return false;
    const auto take = [&](size_t size, u64& value) { // reads a big-endian number
        if (patch.size() < size) return false;
        value = 0;
        for (size_t i = 0; i < size; i++) value = value << 8 | patch[i];
        patch = patch.subspan(size);
        return true;
    };
    while (!patch.empty() && !starts_with(patch, end_mark)) {
        u64 offset, size, run = 0, fill = 0;
        if (!take(offset_size, offset) || !take(2, size)) return false;
        if (size == 0) {
            if (!take(2, run) || !take(1, fill) || !write_at(out, offset, run)) return false;
            std::fill_n(out.begin() + i64(offset), run, u8(fill));
        } else {
            if (patch.size() < size || !write_at(out, offset, size)) return false;
            std::copy_n(patch.begin(), size, out.begin() + i64(offset));
            patch = patch.subspan(size);
        }
    }
    return true;
}

// --- BPS: copies from the source, the patch and the result, followed by three checksums ---

namespace {

struct BpsReader {
    Bytes rest;

    // Reads a number with seven bits per byte, the lowest bits first. Each further byte also adds 1 at its own place value.
    bool number(u64& value) {
        constexpr int MOST_BYTES = 10;
        value = 0;
        u64 place = 1;
        for (int i = 0; i < MOST_BYTES && !rest.empty(); i++) {
            const u8 byte = rest[0];
            rest = rest.subspan(1);
            u64 part;
            if (__builtin_mul_overflow(u64(byte & 127), place, &part)) return false;
            if (__builtin_add_overflow(value, part, &value)) return false;
            if (byte & 128) return true;
            if (__builtin_mul_overflow(place, u64(128), &place)) return false;
            if (__builtin_add_overflow(value, place, &value)) return false;
        }
        return false;
    }

    // Reads a distance, whose lowest bit is the sign, and moves the cursor by it.
    bool move(i64& cursor) {
        u64 value;
        if (!number(value)) return false;
        const i64 distance = i64(value >> 1);
        return !__builtin_add_overflow(cursor, value & 1 ? -distance : distance, &cursor) && cursor >= 0;
    }
};

enum BpsAction { SOURCE_HERE, LITERAL, SOURCE_COPY, TARGET_COPY };

} // namespace

bool bps_apply(Bytes source, Bytes patch, std::vector<u8>& out) {
    constexpr size_t FOOTER = 12;
    if (patch.size() <= 18 || !starts_with(patch, "BPS1")) return false;
    const u8* footer = &patch[patch.size() - FOOTER];
    if (crc32_compute(patch.data(), patch.size() - 4) != load_le32(footer + 8)) return false;
    if (crc32_compute(source.data(), source.size()) != load_le32(footer)) return false;

    BpsReader reader = {patch.subspan(4, patch.size() - 4 - FOOTER)};
    u64 source_size, target_size, metadata_size;
    if (!reader.number(source_size) || !reader.number(target_size) || !reader.number(metadata_size)) return false;
    if (source_size != source.size() || target_size > LARGEST_RESULT || metadata_size > reader.rest.size()) return false;
    reader.rest = reader.rest.subspan(metadata_size);

    out.assign(target_size, 0);
    i64 source_at = 0, target_at = 0;
    u64 at = 0;
    while (at < target_size) {
        u64 action;
        if (!reader.number(action)) return false;
        const u64 length = (action >> 2) + 1;
        if (length > target_size - at) return false;
        switch (action & 3) {
        case SOURCE_HERE:
            if (at + length > source.size()) return false;
            std::copy_n(source.begin() + i64(at), length, out.begin() + i64(at));
            break;
        case LITERAL:
            if (length > reader.rest.size()) return false;
            std::copy_n(reader.rest.begin(), length, out.begin() + i64(at));
            reader.rest = reader.rest.subspan(length);
            break;
        case SOURCE_COPY:
            if (!reader.move(source_at) || u64(source_at) > source.size() || length > source.size() - u64(source_at))
                return false;
            std::copy_n(source.begin() + source_at, length, out.begin() + i64(at));
            source_at += i64(length);
            break;
        case TARGET_COPY:
            if (!reader.move(target_at) || u64(target_at) >= at) return false;
            // Copies byte by byte, because the ranges may overlap.
            for (u64 i = 0; i < length; i++) out[at + i] = out[u64(target_at) + i];
            target_at += i64(length);
            break;
        }
        at += length;
    }
    return reader.rest.empty() && crc32_compute(out.data(), out.size()) == load_le32(footer + 4);
}
