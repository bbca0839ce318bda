// Measures how long it takes to unpack one hunk (8 sectors) of a compressed image, with each codec, for data and for sound.
// Guests that read from such an image wait for this. Also measures the checksums of whole discs.
#include "common/crc32.h"
#include "common/sha256.h"
#include "runtime/disc/iso_reader.h"
#include "tools/make_disc/disc.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <unistd.h>

constexpr u32 FRAMES_PER_HUNK = 8, HUNKS = 64, SECTORS = FRAMES_PER_HUNK * HUNKS;

// Fills a sector with typical content. Data compresses to about half its size, as a game's files do.
// Audio is a chord with some noise.
static void fill_sector(bool audio, u32 lba, u8* sector) {
    std::mt19937 random(lba);
    if (!audio) {
        u8 data[FORM1_SIZE];
        for (u8& byte : data) byte = static_cast<u8>(random() % 100 < 50 ? lba : random() % 64);
        make_form1_body(sector + 16, {0, 0, 8, 0}, data);
        return;
    }
    i16* samples = reinterpret_cast<i16*>(sector);
    for (u32 i = 0; i < 588; i++) {
        const double time = (lba * 588.0 + i) / 44100;
        const double value = 6000 * std::sin(time * 2765) + 4000 * std::sin(time * 4140) + 100.0 * (random() % 3);
        samples[2 * i] = static_cast<i16>(value);
        samples[2 * i + 1] = static_cast<i16>(value / 2);
    }
}

static void unpack_hunk(benchmark::State& state, const char* codec, bool audio) {
    const auto path = std::filesystem::temp_directory_path() / ("disc_bench_" + std::to_string(getpid()) + ".chd");
    write_chd({{{audio, 0, SECTORS}}, [=](u32 lba, u8* sector) { fill_sector(audio, lba, sector); }}, path,
              {{codec}, FRAMES_PER_HUNK});
    PS1::ISOReader disc;
    if (!disc.Open(path.string())) state.SkipWithError("the image doesn't open");
    u8 sector[RAW_SECTOR_SIZE];
    u32 hunk = 0;
    for (auto _ : state) {
        if (!disc.ReadRawSector(hunk * FRAMES_PER_HUNK, sector)) state.SkipWithError("a sector can't be read");
        hunk = (hunk + 1) % HUNKS;
    }
    std::filesystem::remove(path);
}
BENCHMARK_CAPTURE(unpack_hunk, cdzl_data, "cdzl", false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(unpack_hunk, cdlz_data, "cdlz", false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(unpack_hunk, cdzs_data, "cdzs", false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(unpack_hunk, cdfl_sound, "cdfl", true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(unpack_hunk, cdlz_sound, "cdlz", true)->Unit(benchmark::kMicrosecond);

static void checksum_1mb(benchmark::State& state, bool sha) {
    const std::vector<u8> data(1 << 20, 7);
    u8 digest[32];
    for (auto _ : state) {
        if (sha)
            psx_sha256_compute(data.data(), data.size(), digest);
        else
            benchmark::DoNotOptimize(crc32_compute(data.data(), data.size()));
    }
    state.SetBytesProcessed(static_cast<i64>(state.iterations() * data.size()));
}
BENCHMARK_CAPTURE(checksum_1mb, crc32, false);
BENCHMARK_CAPTURE(checksum_1mb, sha256, true);
