// Writes compressed disc images (CHD version 5) in the format that chd_format.h describes.
#include "common/sha1.h"
#include "common/sha256.h"
#include "platform/threads.h"
#include "runtime/disc/cd_sector.h"
#include "runtime/disc/chd_format.h"
#include "tools/make_disc/chd_encoders.h"
#include "tools/make_disc/disc.h"
#include "tools/make_disc/output_file.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstring>
#include <map>
#include <stdexcept>

namespace {

using Bytes = std::vector<u8>;

constexpr u32 TRACK_ALIGNMENT = 4;

// The frames of the logical image. Each track is padded to a multiple of four frames.
class Frames {
public:
    explicit Frames(const Disc& disc) : disc_(disc) {
        for (const DiscTrack& track : disc.tracks)
            count_ += (track.count + TRACK_ALIGNMENT - 1) / TRACK_ALIGNMENT * TRACK_ALIGNMENT;
    }
    u32 count() const { return count_; }

    // Writes the next 2448 bytes to `frame`, or zeros after the last frame.
    void next(u8* frame) {
        std::memset(frame, 0, CHD_FRAME_SIZE);
        if (track_ == disc_.tracks.size()) return;
        const DiscTrack& track = disc_.tracks[track_];
        if (at_ < track.count) {
            disc_.read(lba_++, frame);
            if (track.audio)
                for (u32 i = 0; i < RAW_SECTOR_SIZE; i += 2) std::swap(frame[i], frame[i + 1]);
        }
        at_++;
        if (at_ >= track.count && at_ % TRACK_ALIGNMENT == 0) {
            at_ = 0;
            track_++;
        }
    }

private:
    const Disc& disc_;
    u32 count_ = 0;
    size_t track_ = 0;
    u32 at_ = 0, lba_ = 0;
};

struct Entry {
    u8 type;
    u32 length;
    u64 place; // position in the file, or number of the hunk that this one repeats
    u16 crc;
};

class BitWriter {
public:
    void write(u64 value, int count) {
        for (int i = count - 1; i >= 0; i--) {
            if (used_ % 8 == 0) bytes_.push_back(0);
            bytes_.back() |= u8((value >> i & 1) << (7 - used_++ % 8));
        }
    }
    const Bytes& bytes() const { return bytes_; }

private:
    Bytes bytes_;
    u64 used_ = 0;
};

Bytes pack_map(const std::vector<Entry>& entries, u64 first_hunk) {
    u32 longest = 0;
    u64 last_repeated = 0;
    u16 crc = 0xFFFF;
    for (const Entry& e : entries) {
        u8 record[CHD_MAP_RECORD_SIZE] = {e.type};
        chd_put(record + 1, 3, e.length);
        chd_put(record + 4, 6, e.place);
        chd_put(record + 10, 2, e.crc);
        crc = chd_crc16(record, sizeof record, crc);
        if (e.type < CHD_PLAIN) longest = std::max(longest, e.length);
        if (e.type == CHD_SAME_AS) last_repeated = std::max(last_repeated, e.place);
    }
    const int length_bits = std::bit_width(longest), hunk_bits = std::bit_width(last_repeated);

    BitWriter bits;
    bits.write(0x14D, 12); // the code tree has 16 symbols of 4 bits, so every code is its symbol
    for (const Entry& e : entries) bits.write(e.type, 4);
    for (const Entry& e : entries) {
        if (e.type == CHD_SAME_AS) {
            bits.write(e.place, hunk_bits);
            continue;
        }
        if (e.type != CHD_PLAIN) bits.write(e.length, length_bits);
        bits.write(e.crc, 16);
    }

    Bytes map(CHD_MAP_HEADER_SIZE + bits.bytes().size());
    chd_put(&map[0], 4, bits.bytes().size());
    chd_put(&map[4], 6, first_hunk);
    chd_put(&map[10], 2, crc);
    map[12] = static_cast<u8>(length_bits);
    map[13] = static_cast<u8>(hunk_bits);
    std::copy(bits.bytes().begin(), bits.bytes().end(), map.begin() + CHD_MAP_HEADER_SIZE);
    return map;
}

// Returns the track table. `records` receives a record for each entry, which goes into the overall SHA-1.
Bytes make_metadata(const Disc& disc, std::vector<std::array<u8, 24>>& records) {
    Bytes metadata;
    for (size_t i = 0; i < disc.tracks.size(); i++) {
        const DiscTrack& track = disc.tracks[i];
        char text[256];
        const char* type = track.audio ? "AUDIO" : "MODE2_RAW";
        const size_t length =
            1 + static_cast<size_t>(std::snprintf(
                    text, sizeof text, "TRACK:%zu TYPE:%s SUBTYPE:NONE FRAMES:%u PREGAP:%u PGTYPE:%s%s PGSUB:RW POSTGAP:0",
                    i + 1, type, track.count, track.pregap, track.pregap ? "V" : "", track.pregap ? type : "MODE1"));
        u8 entry[16] = {};
        chd_put(entry, 4, chd_tag("CHT2"));
        entry[4] = 1; // the entry counts in the overall SHA-1
        chd_put(entry + 5, 3, length);
        const u64 next = CHD_HEADER_SIZE + metadata.size() + sizeof entry + length;
        chd_put(entry + 8, 8, i + 1 < disc.tracks.size() ? next : 0);
        metadata.insert(metadata.end(), entry, entry + sizeof entry);
        metadata.insert(metadata.end(), text, text + length);

        Sha1 sha;
        sha.update(text, length);
        const Sha1Digest digest = sha.finish();
        std::array<u8, 24>& record = records.emplace_back();
        std::memcpy(record.data(), entry, 4);
        std::memcpy(record.data() + 4, digest.data(), digest.size());
    }
    return metadata;
}

struct Writer {
    OutputFile file;
    Frames frames;
    std::vector<ChdEncoder> encoders;
    u32 hunk_size;
    u32 hunk_count = 0;
    Sha1 data_sha{};
    std::vector<Entry> entries{};
    std::map<std::array<u8, 32>, u32> seen{}; // numbers of the hunks so far, by SHA-256

    Writer(const Disc& disc, const std::filesystem::path& path, u32 frames_per_hunk)
        : file(path), frames(disc), hunk_size(frames_per_hunk * CHD_FRAME_SIZE) {
        hunk_count = (frames.count() + frames_per_hunk - 1) / frames_per_hunk;
    }

    Bytes next_hunk() {
        Bytes hunk(hunk_size);
        for (u32 at = 0; at < hunk_size; at += CHD_FRAME_SIZE) frames.next(&hunk[at]);
        return hunk;
    }

    struct Packed {
        Bytes plain, best;
        u8 slot = CHD_PLAIN;
    };

    void pack(Packed& hunk) const {
        for (size_t slot = 0; slot < encoders.size(); slot++) {
            Bytes packed = encoders[slot](hunk.plain.data(), hunk.plain.size());
            const size_t least = hunk.slot == CHD_PLAIN ? hunk.plain.size() : hunk.best.size();
            if (packed.empty() || packed.size() >= least) continue;
            hunk.best = std::move(packed);
            hunk.slot = static_cast<u8>(slot);
        }
    }

    void store(const Packed& hunk) {
        const u64 logical_left = u64(frames.count()) * CHD_FRAME_SIZE - u64(entries.size()) * hunk_size;
        data_sha.update(hunk.plain.data(), std::min<u64>(hunk_size, logical_left));
        std::array<u8, 32> digest;
        psx_sha256_compute(hunk.plain.data(), hunk.plain.size(), digest.data());
        const auto [known, is_new] = seen.try_emplace(digest, static_cast<u32>(entries.size()));
        if (!is_new) {
            entries.push_back({CHD_SAME_AS, 0, known->second, 0});
            return;
        }
        const Bytes& stored = hunk.slot == CHD_PLAIN ? hunk.plain : hunk.best;
        const u16 crc = chd_crc16(hunk.plain.data(), hunk.plain.size());
        entries.push_back({hunk.slot, static_cast<u32>(stored.size()), file.size(), crc});
        file.write(stored.data(), stored.size());
    }

    // Packing takes most of the time, so all processors share a batch of hunks.
    void write_packed_hunks() {
        const u32 threads = std::max(1u, std::thread::hardware_concurrency());
        for (u32 done = 0; done < hunk_count;) {
            std::vector<Packed> batch(std::min(hunk_count - done, threads * 16));
            for (Packed& hunk : batch) hunk.plain = next_hunk();
            share_work(batch.size(), threads, [&](size_t i) { pack(batch[i]); });
            for (const Packed& hunk : batch) store(hunk);
            done += static_cast<u32>(batch.size());
        }
    }

    // Writes uncompressed hunks. The map comes before them. It gives the place of each hunk in units of the hunk size, or 0 for
    // a hunk of zeros.
    void write_plain_hunks() {
        const u64 map_offset = file.size();
        Bytes map(size_t(hunk_count) * 4);
        file.write(map.data(), map.size());
        const Bytes fill((hunk_size - file.size() % hunk_size) % hunk_size);
        file.write(fill.data(), fill.size());
        for (u32 i = 0; i < hunk_count; i++) {
            const Bytes hunk = next_hunk();
            if (std::all_of(hunk.begin(), hunk.end(), [](u8 b) { return b == 0; })) continue;
            chd_put(&map[size_t(i) * 4], 4, file.size() / hunk_size);
            file.write(hunk.data(), hunk.size());
        }
        file.write_at(map_offset, map.data(), map.size());
    }
};

} // namespace

void write_chd(const Disc& disc, const std::filesystem::path& path, const ChdOptions& options) {
    Writer w(disc, path, options.frames_per_hunk);
    u8 header[CHD_HEADER_SIZE] = {};
    std::memcpy(header, "MComprHD", 8);
    chd_put(header + 8, 4, CHD_HEADER_SIZE);
    chd_put(header + 12, 4, 5);
    if (options.codecs.size() > 4) throw std::runtime_error("a CHD image can have at most four codecs");
    for (const std::string& codec : options.codecs) {
        const ChdEncoder encoder = chd_find_encoder(codec);
        if (!encoder) throw std::runtime_error("unknown codec " + codec + " (cdzl, cdlz, cdzs, cdfl)");
        std::memcpy(header + 16 + 4 * w.encoders.size(), codec.data(), 4);
        w.encoders.push_back(encoder);
    }
    std::vector<std::array<u8, 24>> records;
    const Bytes metadata = make_metadata(disc, records);
    w.file.write(header, sizeof header);
    w.file.write(metadata.data(), metadata.size());

    u64 map_offset = w.file.size();
    if (w.encoders.empty()) {
        w.write_plain_hunks();
    } else {
        const u64 first_hunk = w.file.size();
        w.write_packed_hunks();
        map_offset = w.file.size();
        const Bytes map = pack_map(w.entries, first_hunk);
        w.file.write(map.data(), map.size());

        const Sha1Digest data = w.data_sha.finish();
        Sha1 overall;
        overall.update(data.data(), data.size());
        std::sort(records.begin(), records.end());
        for (const auto& record : records) overall.update(record.data(), record.size());
        std::memcpy(header + 64, data.data(), data.size());
        std::memcpy(header + 84, overall.finish().data(), sizeof(Sha1Digest));
    }
    chd_put(header + 32, 8, u64(w.frames.count()) * CHD_FRAME_SIZE);
    chd_put(header + 40, 8, map_offset);
    chd_put(header + 48, 8, disc.tracks.empty() ? 0 : CHD_HEADER_SIZE);
    chd_put(header + 56, 4, w.hunk_size);
    chd_put(header + 60, 4, CHD_FRAME_SIZE);
    w.file.write_at(0, header, sizeof header);
    w.file.commit();
}
