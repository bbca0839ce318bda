#include "tools/make_disc/chd_encoders.h"

#include "runtime/disc/cd_sector.h"
#include "runtime/disc/chd_format.h"

#include <algorithm>
#include <cstring>

#include <FLAC/stream_encoder.h>
#include <lzma.h>
#include <zlib.h>
#include <zstd.h>

namespace {

using Bytes = std::vector<u8>;

constexpr size_t PARITY = 2076; // start of the parity, which extends to the end of the sector

Bytes pack_deflate(const Bytes& data) {
    z_stream stream{};
    if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 9, Z_DEFAULT_STRATEGY) != Z_OK) return {};
    Bytes packed(deflateBound(&stream, data.size()));
    stream.next_in = const_cast<u8*>(data.data());
    stream.avail_in = static_cast<uInt>(data.size());
    stream.next_out = packed.data();
    stream.avail_out = static_cast<uInt>(packed.size());
    const bool done = deflate(&stream, Z_FINISH) == Z_STREAM_END;
    packed.resize(done ? stream.total_out : 0);
    deflateEnd(&stream);
    return packed;
}

// Returns the smallest allowed size of the form 2^k or 3 * 2^k that holds the data.
u32 lzma_dictionary(size_t size) {
    for (u32 dictionary = LZMA_DICT_SIZE_MIN;; dictionary *= 2) {
        if (dictionary >= size) return dictionary;
        if (dictionary / 2 * 3 >= size) return dictionary / 2 * 3;
    }
}

Bytes pack_lzma(const Bytes& data) {
    lzma_options_lzma options;
    lzma_lzma_preset(&options, 9);
    options.dict_size = lzma_dictionary(data.size());
    options.ext_flags = 0; // no end marker, because the reader knows the size
    lzma_set_ext_size(options, data.size());
    const lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
    Bytes packed(data.size() + 1024);
    size_t size = 0;
    if (lzma_raw_buffer_encode(filters, nullptr, data.data(), data.size(), packed.data(), &size, packed.size()) != LZMA_OK)
        return {};
    packed.resize(size);
    return packed;
}

Bytes pack_zstd(const Bytes& data) {
    Bytes packed(ZSTD_compressBound(data.size()));
    const size_t size = ZSTD_compress(packed.data(), packed.size(), data.data(), data.size(), 19);
    packed.resize(ZSTD_isError(size) ? 0 : size);
    return packed;
}

FLAC__StreamEncoderWriteStatus keep_frames(const FLAC__StreamEncoder*, const FLAC__byte* bytes, size_t size, u32 samples, u32,
                                           void* client) {
    // Output without samples is the stream's header, which the image leaves out.
    if (samples > 0) static_cast<Bytes*>(client)->insert(static_cast<Bytes*>(client)->end(), bytes, bytes + size);
    return FLAC__STREAM_ENCODER_WRITE_STATUS_OK;
}

// Returns the number of samples per block. The format divides a hunk into equal blocks of at most 2352 samples.
u32 flac_block_size(u32 samples) {
    while (samples > 2352) samples /= 2;
    return samples;
}

// Packs 16-bit big-endian samples in stereo.
Bytes pack_flac(const Bytes& data) {
    const u32 count = static_cast<u32>(data.size() / 4);
    std::vector<FLAC__int32> samples(size_t(count) * 2);
    for (size_t i = 0; i < samples.size(); i++) samples[i] = static_cast<i16>(u32(data[2 * i]) << 8 | data[2 * i + 1]);
    Bytes packed;
    FLAC__StreamEncoder* encoder = FLAC__stream_encoder_new();
    if (!encoder) return {};
    FLAC__stream_encoder_set_streamable_subset(encoder, false);
    FLAC__stream_encoder_set_compression_level(encoder, 8);
    FLAC__stream_encoder_set_blocksize(encoder, flac_block_size(count));
    const bool done = FLAC__stream_encoder_init_stream(encoder, keep_frames, nullptr, nullptr, nullptr, &packed) ==
                          FLAC__STREAM_ENCODER_INIT_STATUS_OK &&
                      FLAC__stream_encoder_process_interleaved(encoder, samples.data(), count) &&
                      FLAC__stream_encoder_finish(encoder);
    FLAC__stream_encoder_delete(encoder);
    return done ? packed : Bytes();
}

// The sectors of a hunk, separated from their subcode.
struct Split {
    Bytes sectors, subcode;
    Split(const u8* hunk, size_t frames) : sectors(frames * RAW_SECTOR_SIZE), subcode(frames * CHD_SUBCODE_SIZE) {
        for (size_t i = 0; i < frames; i++, hunk += CHD_FRAME_SIZE) {
            std::memcpy(&sectors[i * RAW_SECTOR_SIZE], hunk, RAW_SECTOR_SIZE);
            std::memcpy(&subcode[i * CHD_SUBCODE_SIZE], hunk + RAW_SECTOR_SIZE, CHD_SUBCODE_SIZE);
        }
    }
};

// Clears a sector's sync and parity if a reader would restore exactly these bytes. Returns true if it did.
bool clear_derived_bytes(u8* sector) {
    u8 derived[RAW_SECTOR_SIZE];
    std::memcpy(derived, CD_SYNC, sizeof CD_SYNC);
    std::memcpy(derived + sizeof CD_SYNC, sector + sizeof CD_SYNC, RAW_SECTOR_SIZE - sizeof CD_SYNC);
    cd_write_parity(derived);
    if (std::memcmp(derived, sector, RAW_SECTOR_SIZE) != 0) return false;
    std::memset(sector, 0, sizeof CD_SYNC);
    std::memset(sector + PARITY, 0, RAW_SECTOR_SIZE - PARITY);
    return true;
}

using Pack = Bytes (*)(const Bytes&);

template <Pack pack_sectors, Pack pack_subcode> Bytes encode_streams(const u8* hunk, size_t hunk_size) {
    const size_t frames = hunk_size / CHD_FRAME_SIZE, flags = (frames + 7) / 8;
    const int length_bytes = hunk_size < 65536 ? 2 : 3;
    Split split(hunk, frames);
    Bytes packed(flags + length_bytes);
    for (size_t i = 0; i < frames; i++)
        if (clear_derived_bytes(&split.sectors[i * RAW_SECTOR_SIZE])) packed[i / 8] |= u8(1 << (i % 8));
    const Bytes sectors = pack_sectors(split.sectors), subcode = pack_subcode(split.subcode);
    if (sectors.empty() || subcode.empty() || sectors.size() >= hunk_size) return {};
    chd_put(&packed[flags], length_bytes, sectors.size());
    packed.insert(packed.end(), sectors.begin(), sectors.end());
    packed.insert(packed.end(), subcode.begin(), subcode.end());
    return packed;
}

Bytes encode_flac(const u8* hunk, size_t hunk_size) {
    const Split split(hunk, hunk_size / CHD_FRAME_SIZE);
    const Bytes sectors = pack_flac(split.sectors), subcode = pack_deflate(split.subcode);
    if (sectors.empty() || subcode.empty()) return {};
    Bytes packed = sectors;
    packed.insert(packed.end(), subcode.begin(), subcode.end());
    return packed;
}

} // namespace

ChdEncoder chd_find_encoder(const std::string& codec) {
    if (codec == "cdzl") return encode_streams<pack_deflate, pack_deflate>;
    if (codec == "cdlz") return encode_streams<pack_lzma, pack_deflate>;
    if (codec == "cdzs") return encode_streams<pack_zstd, pack_zstd>;
    if (codec == "cdfl") return encode_flac;
    return nullptr;
}
