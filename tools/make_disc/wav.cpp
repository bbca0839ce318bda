#include "tools/make_disc/wav.h"

#include "common/bytes.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <numbers>
#include <numeric>
#include <stdexcept>
#include <string>

namespace {

constexpr int KERNEL = 32; // number of input samples on each side that make up an output sample

i16 sample_at(const u8* p, int bytes) {
    if (bytes == 1) return static_cast<i16>((*p - 128) * 256);
    return static_cast<i16>(load_le16(p + bytes - 2)); // the two highest bytes of the sample
}

i16 to_i16(double value) { return static_cast<i16>(std::clamp(std::lround(value), -32768L, 32767L)); }

// Returns the weights of a windowed sinc, which is a low-pass filter at half of the lower rate.
std::vector<double> make_weights(double fraction, double cutoff, int reach) {
    std::vector<double> weights;
    double sum = 0;
    for (int k = -reach; k <= reach; k++) {
        const double x = k - fraction, angle = std::numbers::pi * cutoff * x;
        const double window = std::cos(std::numbers::pi * x / (2 * (reach + 1)));
        weights.push_back((std::abs(angle) < 1e-9 ? 1 : std::sin(angle) / angle) * window * window);
        sum += weights.back();
    }
    for (double& weight : weights) weight /= sum;
    return weights;
}

std::vector<i16> resample(const std::vector<i16>& in, u32 from, u32 to, int channels) {
    const i64 frames = static_cast<i64>(in.size()) / channels, count = frames * to / from;
    const double cutoff = std::min(1.0, double(to) / from);
    const int reach = static_cast<int>(std::ceil(KERNEL / cutoff));
    const u32 common = std::gcd(from, to);
    std::vector<std::vector<double>> phases(to / common); // weights for each position of an output sample between two inputs
    std::vector<i16> out;
    out.reserve(static_cast<size_t>(count * channels));
    for (i64 i = 0; i < count; i++) {
        const i64 center = i * from / to, fraction = i * from % to;
        std::vector<double>& weights = phases[static_cast<size_t>(fraction / common)];
        if (weights.empty()) weights = make_weights(double(fraction) / to, cutoff, reach);
        const i64 begin = std::max<i64>(center - reach, 0), end = std::min(center + reach + 1, frames);
        for (int side = 0; side < channels; side++) {
            double value = 0;
            for (i64 at = begin; at < end; at++)
                value += weights[static_cast<size_t>(at - center + reach)] * in[static_cast<size_t>(at * channels + side)];
            out.push_back(to_i16(value));
        }
    }
    return out;
}

} // namespace

Sound read_wav(const std::filesystem::path& path) {
    const auto refuse = [&](const char* why) -> Sound { throw std::runtime_error(path.string() + ": " + why); };
    std::ifstream stream(path, std::ios::binary);
    if (!stream) return refuse("can't be read");
    const std::vector<char> file((std::istreambuf_iterator<char>(stream)), {});
    ByteReader in(file.data(), file.size());
    const u8* riff = in.take(12);
    if (!riff || std::memcmp(riff, "RIFF", 4) != 0 || std::memcmp(riff + 8, "WAVE", 4) != 0) return refuse("isn't a WAV file");

    Sound sound{};
    int bytes = 0;
    while (const u8* chunk = in.take(8)) {
        const bool data = std::memcmp(chunk, "data", 4) == 0;
        // Programs that write to a pipe don't know the length, and leave a large number there.
        const size_t size = data ? std::min<size_t>(load_le32(chunk + 4), in.remaining()) : load_le32(chunk + 4);
        const u8* content = in.take(size);
        if (!content) break;
        if (std::memcmp(chunk, "fmt ", 4) == 0 && size >= 16) {
            const u16 format = load_le16(content);
            sound.channels = load_le16(content + 2);
            sound.rate = load_le32(content + 4);
            bytes = load_le16(content + 14) / 8;
            const bool integers = format == 1 || (format == 0xFFFE && size >= 26 && load_le16(content + 24) == 1);
            if (!integers || bytes < 1 || bytes > 4 || sound.channels < 1 || sound.channels > 2 || sound.rate < 1000 ||
                sound.rate > 768000)
                return refuse("must have integer samples in mono or stereo");
        }
        if (data) {
            if (bytes == 0) return refuse("has no format");
            const size_t frame = static_cast<size_t>(bytes * sound.channels);
            for (size_t at = 0; at + frame <= size; at += frame)
                for (int side = 0; side < sound.channels; side++)
                    sound.samples.push_back(sample_at(content + at + static_cast<size_t>(side * bytes), bytes));
            return sound;
        }
        if (size % 2) in.take(1);
    }
    return refuse("has no samples");
}

Sound convert_sound(const Sound& sound, u32 rate, int channels) {
    Sound out = sound;
    if (channels != sound.channels) {
        out.channels = channels;
        out.samples.clear();
        for (size_t i = 0; i < sound.frames(); i++) {
            if (channels == 2)
                out.samples.insert(out.samples.end(), 2, sound.samples[i]);
            else
                out.samples.push_back(static_cast<i16>((sound.samples[2 * i] + sound.samples[2 * i + 1]) / 2));
        }
    }
    if (rate != sound.rate) out.samples = resample(out.samples, sound.rate, rate, channels);
    out.rate = rate;
    return out;
}
