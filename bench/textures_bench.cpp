// Measures how much time a texture pack takes per frame on the thread that draws: 2,000 textured draws over 8 texture pages.
#include "common/png.h"
#include "textures/session.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>
#include <random>

namespace fs = std::filesystem;

namespace {

constexpr u32 DRAWS = 2000, PAGES = 8, FIRST_PAGE_X = 512, PALETTES_Y = 480, PALETTES = 16;

// Key of a whole texture page with 16 colors.
const DuckTextureKey PAGE = {
    .source_width = 64, .source_height = 256, .width = 256, .height = 256, .kind = 1, .palette_max = 15};

struct Frame {
    fs::path folder = fs::temp_directory_path() / "psxtovel_textures_bench";
    std::vector<u16> vram = std::vector<u16>(VRAM_PIXELS);
    std::mt19937 random{1};
    std::unique_ptr<DuckTexturePack> pack;
    std::vector<HdTextureDrawQuery> draws;

    u32 up_to(u32 end) { return u32(random() % end); }

    // Creates a pack with `pictures` pictures for parts of pages, each `side` texels wide and high.
    // If there are many, they overlap.
    Frame(u32 pictures, u32 side, u32 different_draws) {
        for (u16& word : vram) word = u16(random());
        fs::remove_all(folder);
        fs::create_directories(folder / "replacements");
        for (u32 i = 0; i < pictures; i++) {
            DuckTextureKey key = PAGE;
            key.offset_x = u16(up_to((256 - side) / 4 + 1) * 4);
            key.offset_y = u16(up_to(256 - side + 1));
            key.width = key.height = u16(side);
            const VramRect words = vram_rect(FIRST_PAGE_X + i % PAGES * 64 + key.offset_x / 4u, key.offset_y, side / 4, side);
            key.source_hash = duck_texture_hash_rect(vram.data(), words);
            key.palette_hash = duck_texture_hash_words_le(&vram[(PALETTES_Y + up_to(PALETTES)) * VRAM_W], 16);
            std::ofstream(folder / "replacements" / (duck_texture_stem(key) + ".png"));
        }
        pack = DuckTexturePack::open(folder.string(), nullptr);
        for (u32 i = 0; i < different_draws; i++) {
            const u8 u = u8(up_to(224)), v = u8(up_to(224));
            draws.push_back({u16(FIRST_PAGE_X + up_to(PAGES) * 64), 0, 0, u, u8(u + 31), v, u8(v + 31), 0,
                             u16(PALETTES_Y + up_to(PALETTES)), vram.data()});
        }
    }
    ~Frame() { fs::remove_all(folder); }

    // Tracks small uploads that lie side by side in the texture pages.
    void track_uploads(u32 count) {
        for (u32 i = 0; i < count; i++) pack->track_upload(FIRST_PAGE_X + i % 64 * 8, i / 64 * 16, 8, 16, vram.data());
    }
    void run(benchmark::State& state, u32 palette_uploads) {
        std::vector<DuckTexturePack::Part> parts;
        for (auto _ : state)
            for (u32 i = 0; i < DRAWS; i++) {
                if (palette_uploads && i % (DRAWS / palette_uploads) == 0) { // changes a palette, as a fade does
                    const u32 row = PALETTES_Y + up_to(PALETTES);
                    vram[row * VRAM_W]++;
                    pack->track_upload(0, row, 16, 1, vram.data());
                }
                benchmark::DoNotOptimize(pack->match_parts(draws[i % draws.size()], false, &parts));
                pack->invalidate(i * 7 % 256, i * 13 % 192, 64, 48); // the area that this draw covers
            }
    }
};

void draw_frame(benchmark::State& state) {
    Frame frame(u32(state.range(0)), u32(state.range(1)), u32(state.range(2)));
    frame.track_uploads(u32(state.range(3)));
    frame.run(state, u32(state.range(4)));
}
BENCHMARK(draw_frame)
    ->ArgNames({"pictures", "side", "different", "uploads", "palettes"})
    ->Args({0, 32, 200, 88, 0})
    ->Args({0, 32, 1000, 968, 0})
    ->Args({300, 32, 200, 0, 0})
    ->Args({300, 32, 1000, 0, 0})
    ->Args({300, 32, 200, 0, 10})
    ->Args({1000, 32, 1000, 0, 0})
    ->Args({1000, 32, 200, 0, 10})
    ->Args({100, 128, 200, 0, 0})
    ->Args({100, 128, 1000, 0, 0})
    ->Args({100, 128, 200, 0, 10})
    ->Args({250, 128, 1000, 0, 0})
    ->Args({250, 128, 200, 0, 10})
    ->Unit(benchmark::kMillisecond);

// Uploads a film in strips while VRAM holds many textures.
void upload_film(benchmark::State& state) {
    Frame frame(0, 32, 1);
    frame.track_uploads(u32(state.range(0)));
    for (auto _ : state)
        for (u32 strip = 0; strip < 20; strip++) frame.pack->track_upload(strip * 16, 0, 16, 240, frame.vram.data());
}
BENCHMARK(upload_film)->ArgName("uploads")->Arg(0)->Arg(2000)->Unit(benchmark::kMillisecond);

// Writes out the 500 textures of a new level, all for the first time.
void write_out_level(benchmark::State& state) {
    Frame frame(0, 32, 1);
    for (auto _ : state) {
        for (u32 i = 0; i < 500; i++) {
            const u32 x = FIRST_PAGE_X + i % 64 * 8, y = i / 64 * 32;
            frame.vram[y * VRAM_W + x] = u16(frame.random());
            frame.pack->track_upload(x, y, 8, 32, frame.vram.data());
            const u8 u = u8(x % 64 * 4);
            frame.pack->dump_draw({u16(x / 64 * 64), 0, 0, u, u8(u + 31), u8(y), u8(y + 31), 0, PALETTES_Y, frame.vram.data()},
                                  false);
        }
        frame.pack->invalidate(0, 0, VRAM_W, VRAM_H);
        state.PauseTiming();
        frame.pack->flush_dumps();
        state.ResumeTiming();
    }
}
BENCHMARK(write_out_level)->Iterations(3)->Unit(benchmark::kMillisecond);

// Composes a page of which a picture covers half, at four times its size. The palette fades, so that the two have
// to be combined again each time.
void compose_page(benchmark::State& state) {
    Frame frame(0, 32, 1);
    DuckTextureKey key = PAGE;
    key.height = 128;
    key.palette_min = 1;
    key.source_hash = duck_texture_hash_rect(frame.vram.data(), vram_rect(FIRST_PAGE_X, 0, 64, 128));
    key.palette_hash = duck_texture_hash_words_le(&frame.vram[PALETTES_Y * VRAM_W], 15); // all but the last color
    const std::vector<u8> pixels(1024 * 512 * 4, 200);
    png_write((frame.folder / "replacements" / (duck_texture_stem(key) + ".png")).c_str(), 1024, 512, 4, pixels.data());
    std::ofstream(frame.folder / "config.yaml") << "ReplacementScaleLinearFilter: " << (state.range(0) ? "true\n" : "false\n");
    gpu_hd_textures_configure(frame.folder.string(), true, false, nullptr);
    gpu_hd_textures_set_vram(frame.vram.data());
    const u8 texels[] = {0, 0, 255, 255};
    GpuHdTextureImage image;
    while (!TEXTURE_SOURCE.match(FIRST_PAGE_X / 64, 0, PALETTES_Y, texels, 0, false, &image)) std::this_thread::yield();
    for (auto _ : state) {
        frame.vram[PALETTES_Y * VRAM_W + 15]++;
        if (!TEXTURE_SOURCE.match(FIRST_PAGE_X / 64, 0, PALETTES_Y, texels, 0, false, &image))
            state.SkipWithError("no picture");
    }
    gpu_hd_textures_shutdown();
}
BENCHMARK(compose_page)->ArgName("linear")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

} // namespace
