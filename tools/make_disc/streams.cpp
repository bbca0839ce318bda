#include "tools/make_disc/streams.h"

#include "common/bytes.h"
#include "tools/make_disc/disc.h"
#include "tools/make_disc/mdec_encode.h"
#include "tools/make_disc/xa_encode.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <stdexcept>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#include <stb/stb_image.h>

namespace {

constexpr u8 SOUND = 0x64, MOVIE = 0x48, END = 0x81; // submode bits
constexpr u8 UNUSED_CHANNEL = 31;
constexpr size_t MOVIE_HEADER = 32, MOVIE_DATA = FORM1_SIZE - MOVIE_HEADER;

u32 sound_interval(const XaEncoder& sound, u32 speed) { return sound.interval() * speed / 2; }

u8* add_body(std::vector<u8>& bodies) {
    bodies.resize(bodies.size() + SECTOR_BODY_SIZE);
    return &bodies[bodies.size() - SECTOR_BODY_SIZE];
}

void add_sound(std::vector<u8>& bodies, XaEncoder& sound, u8 file, u8 channel, bool last) {
    u8 data[FORM2_SIZE];
    sound.next_sector(data);
    make_form2_body(add_body(bodies), {file, channel, u8(SOUND | (last ? END : 0)), sound.coding()}, data);
}

struct Picture {
    std::unique_ptr<u8, void (*)(void*)> pixels{nullptr, stbi_image_free};
    int width = 0, height = 0;

    explicit Picture(const std::filesystem::path& path) {
        int channels;
        pixels.reset(stbi_load(path.c_str(), &width, &height, &channels, 3));
        if (!pixels) throw std::runtime_error(path.string() + ": " + stbi_failure_reason());
    }
};

} // namespace

std::vector<u8> make_sound_stream(const std::vector<Sound>& sounds, const StreamOptions& options) {
    std::vector<Sound> converted;
    for (const Sound& sound : sounds) converted.push_back(convert_sound(sound, options.rate, options.channels));
    std::vector<XaEncoder> encoders(converted.begin(), converted.end());
    if (encoders.empty()) return {};
    const u32 interval = sound_interval(encoders[0], options.speed);
    if (encoders.size() > interval)
        throw std::runtime_error("a stream with these settings can hold at most " + std::to_string(interval) + " sounds");

    std::vector<u8> bodies;
    const u8 silence[FORM2_SIZE] = {};
    while (std::any_of(encoders.begin(), encoders.end(), [](const XaEncoder& e) { return !e.finished(); })) {
        for (u32 turn = 0; turn < interval; turn++) {
            const u8 channel = static_cast<u8>(turn);
            if (turn < encoders.size() && !encoders[turn].finished())
                add_sound(bodies, encoders[turn], options.file, channel, encoders[turn].at_last_sector());
            else
                make_form2_body(add_body(bodies), {options.file, UNUSED_CHANNEL, SOUND, encoders[0].coding()}, silence);
        }
    }
    return bodies;
}

std::vector<u8> make_movie(const std::vector<std::filesystem::path>& pictures, const Sound* sound,
                           const MovieOptions& options) {
    const StreamOptions& stream = options.stream;
    Sound converted;
    std::optional<XaEncoder> encoder;
    u32 interval = 0;
    if (sound) {
        converted = convert_sound(*sound, stream.rate, stream.channels);
        encoder.emplace(converted);
        interval = sound_interval(*encoder, stream.speed);
    }
    const auto is_audio = [&](u32 sector) { return interval > 0 && sector % interval == interval - 1; };
    const double sectors_per_frame = 75 * stream.speed / options.frames_per_second;

    std::vector<u8> bodies;
    int width = 0, height = 0;
    for (size_t i = 0; i < pictures.size(); i++) {
        const Picture picture(pictures[i]);
        if (i == 0) width = picture.width, height = picture.height;
        if (picture.width != width || picture.height != height || width > 640 || height > 512)
            throw std::runtime_error(pictures[i].string() +
                                     ": all pictures of a movie must have the same size, at most 640x512");
        const u32 begin = static_cast<u32>(double(i) * sectors_per_frame);
        const u32 end = static_cast<u32>(double(i + 1) * sectors_per_frame);
        u32 count = 0;
        for (u32 sector = begin; sector < end; sector++) count += !is_audio(sector);
        std::vector<u8> frame = mdec_encode_frame({picture.pixels.get(), width, height}, count * MOVIE_DATA, options.version);
        if (frame.empty())
            throw std::runtime_error(pictures[i].string() + ": too much data for its duration; use fewer frames per second");

        u8 data[FORM1_SIZE] = {};
        store_le32(data, 0x80010160);
        store_le16(data + 6, static_cast<u16>(count));
        store_le32(data + 8, static_cast<u32>(i + 1));
        store_le32(data + 12, static_cast<u32>(frame.size()));
        store_le16(data + 16, static_cast<u16>(width));
        store_le16(data + 18, static_cast<u16>(height));
        std::memcpy(data + 20, frame.data(), 8);
        frame.resize(count * MOVIE_DATA);
        for (u32 sector = begin, part = 0; sector < end; sector++) {
            const bool last = i + 1 == pictures.size() && sector + 1 == end;
            if (is_audio(sector)) {
                add_sound(bodies, *encoder, stream.file, 0, last);
                continue;
            }
            store_le16(data + 4, static_cast<u16>(part));
            std::memcpy(data + MOVIE_HEADER, &frame[part++ * MOVIE_DATA], MOVIE_DATA);
            make_form1_body(add_body(bodies), {stream.file, 0, static_cast<u8>(MOVIE | (last ? END : 0)), 0}, data);
        }
    }
    return bodies;
}
