#include "runtime/disc/chd_codecs.h"

#include "runtime/disc/cd_sector.h"
#include "runtime/disc/chd_format.h"

#include <algorithm>
#include <cstring>

#include <FLAC/stream_decoder.h>
#include <lzma.h>
#include <zlib.h>
#include <zstd.h>

namespace {

// Unpacks compressed streams, which have to fill their output exactly. The state of the compression library is kept from hunk
// to hunk.
class Unpacker {
public:
    virtual ~Unpacker() = default;
    virtual bool unpack(const u8* packed, size_t packed_size, u8* out, size_t size) = 0;
};

class Deflate : public Unpacker {
public:
    Deflate() { ready_ = inflateInit2(&stream_, -MAX_WBITS) == Z_OK; }
    ~Deflate() override { inflateEnd(&stream_); }
    bool unpack(const u8* packed, size_t packed_size, u8* out, size_t size) override {
        if (!ready_ || inflateReset(&stream_) != Z_OK) return false;
        stream_.next_in = const_cast<u8*>(packed);
        stream_.avail_in = static_cast<uInt>(packed_size);
        stream_.next_out = out;
        stream_.avail_out = static_cast<uInt>(size);
        return inflate(&stream_, Z_FINISH) == Z_STREAM_END && stream_.avail_out == 0;
    }

private:
    z_stream stream_{};
    bool ready_;
};

class Lzma : public Unpacker {
public:
    ~Lzma() override { lzma_end(&stream_); }
    bool unpack(const u8* packed, size_t packed_size, u8* out, size_t size) override {
        lzma_options_lzma options{};
        options.dict_size = static_cast<u32>(std::max<size_t>(size, LZMA_DICT_SIZE_MIN));
        options.lc = 3;
        options.lp = 0;
        options.pb = 2;
        options.ext_flags = LZMA_LZMA1EXT_ALLOW_EOPM;
        lzma_set_ext_size(options, size);
        const lzma_filter filters[] = {{LZMA_FILTER_LZMA1EXT, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
        if (lzma_raw_decoder(&stream_, filters) != LZMA_OK) return false;
        stream_.next_in = packed;
        stream_.avail_in = packed_size;
        stream_.next_out = out;
        stream_.avail_out = size;
        return lzma_code(&stream_, LZMA_FINISH) == LZMA_STREAM_END && stream_.avail_out == 0;
    }

private:
    lzma_stream stream_ = LZMA_STREAM_INIT;
};

class Zstd : public Unpacker {
public:
    ~Zstd() override { ZSTD_freeDCtx(context_); }
    bool unpack(const u8* packed, size_t packed_size, u8* out, size_t size) override {
        return context_ && ZSTD_decompressDCtx(context_, out, size, packed, packed_size) == size;
    }

private:
    ZSTD_DCtx* context_ = ZSTD_createDCtx();
};

// Unpacks FLAC frames that have no stream header. libFLAC insists on a header, so it gets one at the start.
class Flac {
public:
    Flac() {
        const auto status = decoder_ ? FLAC__stream_decoder_init_stream(decoder_, on_read, nullptr, on_tell, nullptr, nullptr,
                                                                        on_frame, nullptr, on_error, this)
                                     : FLAC__STREAM_DECODER_INIT_STATUS_MEMORY_ALLOCATION_ERROR;
        input_ = HEADER;
        input_size_ = sizeof HEADER;
        ready_ = status == FLAC__STREAM_DECODER_INIT_STATUS_OK && FLAC__stream_decoder_process_until_end_of_metadata(decoder_);
    }
    ~Flac() {
        if (decoder_) FLAC__stream_decoder_delete(decoder_);
    }
    Flac(const Flac&) = delete;
    Flac& operator=(const Flac&) = delete;

    // Unpacks stereo samples of 16 bits each. Returns the number of bytes that the frames took, or 0 if the frames don't fill
    // `out`.
    size_t unpack(const u8* packed, size_t packed_size, u8* out, size_t size, bool big_endian) {
        if (!ready_ || !FLAC__stream_decoder_flush(decoder_)) return 0;
        input_ = packed;
        input_size_ = packed_size;
        input_at_ = 0;
        out_ = out;
        out_left_ = size;
        high_ = big_endian ? 0 : 1;
        failed_ = false;
        while (out_left_ > 0 && !failed_) {
            if (!FLAC__stream_decoder_process_single(decoder_)) return 0;
            if (FLAC__stream_decoder_get_state(decoder_) == FLAC__STREAM_DECODER_END_OF_STREAM) break;
        }
        u64 position = 0;
        if (failed_ || out_left_ > 0 || !FLAC__stream_decoder_get_decode_position(decoder_, &position)) return 0;
        return position <= packed_size ? position : 0;
    }

private:
    // A stream header for any block size, 44100 Hz, 2 channels, and 16 bits.
    static constexpr u8 HEADER[42] = {'f',  'L', 'a', 'C', 0x80, 0, 0, 0x22, 0,    0x10, 0xFF,
                                      0xFF, 0,   0,   0,   0,    0, 0, 0x0A, 0xC4, 0x42, 0xF0};

    static Flac& self(void* client) { return *static_cast<Flac*>(client); }

    static FLAC__StreamDecoderReadStatus on_read(const FLAC__StreamDecoder*, FLAC__byte* buffer, size_t* bytes, void* client) {
        Flac& f = self(client);
        *bytes = std::min(*bytes, f.input_size_ - f.input_at_);
        if (*bytes == 0) return FLAC__STREAM_DECODER_READ_STATUS_END_OF_STREAM;
        std::memcpy(buffer, f.input_ + f.input_at_, *bytes);
        f.input_at_ += *bytes;
        return FLAC__STREAM_DECODER_READ_STATUS_CONTINUE;
    }

    static FLAC__StreamDecoderTellStatus on_tell(const FLAC__StreamDecoder*, FLAC__uint64* position, void* client) {
        *position = self(client).input_at_;
        return FLAC__STREAM_DECODER_TELL_STATUS_OK;
    }

    static FLAC__StreamDecoderWriteStatus on_frame(const FLAC__StreamDecoder*, const FLAC__Frame* frame,
                                                   const FLAC__int32* const* samples, void* client) {
        Flac& f = self(client);
        const u32 count = frame->header.blocksize;
        if (frame->header.channels != 2 || frame->header.bits_per_sample != 16 || u64(count) * 4 > f.out_left_) {
            f.failed_ = true;
            return FLAC__STREAM_DECODER_WRITE_STATUS_ABORT;
        }
        u8* out = f.out_;
        const int high = f.high_, low = 1 - high;
        for (u32 i = 0; i < count; i++, out += 4) {
            for (int side = 0; side < 2; side++) {
                out[2 * side + high] = static_cast<u8>(samples[side][i] >> 8);
                out[2 * side + low] = static_cast<u8>(samples[side][i]);
            }
        }
        f.out_ = out;
        f.out_left_ -= size_t(count) * 4;
        return FLAC__STREAM_DECODER_WRITE_STATUS_CONTINUE;
    }

    static void on_error(const FLAC__StreamDecoder*, FLAC__StreamDecoderErrorStatus, void* client) {
        self(client).failed_ = true;
    }

    FLAC__StreamDecoder* decoder_ = FLAC__stream_decoder_new();
    bool ready_ = false, failed_ = false;
    const u8* input_ = nullptr;
    size_t input_size_ = 0, input_at_ = 0;
    u8* out_ = nullptr;
    size_t out_left_ = 0;
    int high_ = 0; // index of a sample's high byte, 0 or 1
};

// Unpacks hunks that are compressed as one stream.
template <class Stream> class PlainDecoder : public ChdDecoder {
public:
    bool decode(const u8* packed, size_t packed_size, u8* hunk, size_t hunk_size) override {
        return stream_.unpack(packed, packed_size, hunk, hunk_size);
    }

private:
    Stream stream_;
};

class PlainFlacDecoder : public ChdDecoder {
public:
    bool decode(const u8* packed, size_t packed_size, u8* hunk, size_t hunk_size) override {
        if (packed_size < 1 || (packed[0] != 'L' && packed[0] != 'B')) return false;
        return flac_.unpack(packed + 1, packed_size - 1, hunk, hunk_size, packed[0] == 'B') > 0;
    }

private:
    Flac flac_;
};

// Unpacks hunks of CD codecs, which keep the sectors in one stream and their subcode in another.
class CdDecoder : public ChdDecoder {
public:
    explicit CdDecoder(size_t hunk_size) : split_(hunk_size) {}

protected:
    u8* sectors() { return split_.data(); }
    u8* subcode(size_t frames) { return split_.data() + frames * RAW_SECTOR_SIZE; }

    void join(u8* hunk, size_t frames) {
        for (size_t i = 0; i < frames; i++, hunk += CHD_FRAME_SIZE) {
            std::memcpy(hunk, sectors() + i * RAW_SECTOR_SIZE, RAW_SECTOR_SIZE);
            std::memcpy(hunk + RAW_SECTOR_SIZE, subcode(frames) + i * CHD_SUBCODE_SIZE, CHD_SUBCODE_SIZE);
        }
    }

private:
    std::vector<u8> split_;
};

template <class Sectors, class Subcode> class CdStreamDecoder : public CdDecoder {
public:
    using CdDecoder::CdDecoder;
    bool decode(const u8* packed, size_t packed_size, u8* hunk, size_t hunk_size) override {
        const size_t frames = hunk_size / CHD_FRAME_SIZE;
        const size_t flags = (frames + 7) / 8;
        const int length_bytes = hunk_size < 65536 ? 2 : 3;
        const size_t header = flags + length_bytes;
        if (packed_size < header) return false;
        const size_t length = chd_get(packed + flags, length_bytes);
        if (length > packed_size - header) return false;
        const u8* streams = packed + header;
        if (!sectors_.unpack(streams, length, sectors(), frames * RAW_SECTOR_SIZE) ||
            !subcode_.unpack(streams + length, packed_size - header - length, subcode(frames), frames * CHD_SUBCODE_SIZE))
            return false;
        join(hunk, frames);
        for (size_t i = 0; i < frames; i++) {
            if (!(packed[i / 8] >> (i % 8) & 1)) continue;
            std::memcpy(hunk + i * CHD_FRAME_SIZE, CD_SYNC, sizeof CD_SYNC);
            cd_write_parity(hunk + i * CHD_FRAME_SIZE);
        }
        return true;
    }

private:
    Sectors sectors_;
    Subcode subcode_;
};

class CdFlacDecoder : public CdDecoder {
public:
    using CdDecoder::CdDecoder;
    bool decode(const u8* packed, size_t packed_size, u8* hunk, size_t hunk_size) override {
        const size_t frames = hunk_size / CHD_FRAME_SIZE;
        const size_t taken = flac_.unpack(packed, packed_size, sectors(), frames * RAW_SECTOR_SIZE, true);
        if (taken == 0 || !subcode_.unpack(packed + taken, packed_size - taken, subcode(frames), frames * CHD_SUBCODE_SIZE))
            return false;
        join(hunk, frames);
        return true;
    }

private:
    Flac flac_;
    Deflate subcode_;
};

} // namespace

std::unique_ptr<ChdDecoder> chd_make_decoder(u32 codec, u32 hunk_size) {
    switch (codec) {
    case chd_tag("cdzl"): return std::make_unique<CdStreamDecoder<Deflate, Deflate>>(hunk_size);
    case chd_tag("cdlz"): return std::make_unique<CdStreamDecoder<Lzma, Deflate>>(hunk_size);
    case chd_tag("cdzs"): return std::make_unique<CdStreamDecoder<Zstd, Zstd>>(hunk_size);
    case chd_tag("cdfl"): return std::make_unique<CdFlacDecoder>(hunk_size);
    case chd_tag("zlib"): return std::make_unique<PlainDecoder<Deflate>>();
    case chd_tag("lzma"): return std::make_unique<PlainDecoder<Lzma>>();
    case chd_tag("zstd"): return std::make_unique<PlainDecoder<Zstd>>();
    case chd_tag("flac"): return std::make_unique<PlainFlacDecoder>();
    default: return nullptr;
    }
}
