// Tests the OpenGL renderer's other surfaces and modes: higher scales, tiles of the displayed part, wide pictures, a thread of
// its own, depth, and replaced textures.
#include "runtime/core/traps.h"
#include "runtime/include/plugin_api.h"
#include "runtime/opengl/gl_local.h"
#include "runtime/widescreen/widescreen.h"
#include "tests/gl_rig.h"
#include "tests/gpu_scenes.h"
#include "textures/session.h"

#include "common/png.h"
#include "tests/temp_folder.h"

#include <filesystem>
#include <fmt/format.h>
#include <thread>

using namespace gl_rig;
using namespace gpu_scenes;

namespace {

void (*const SCENES[])() = {shading, blending, masks, texture_windows, palettes, lines, copies, clipping};

using Picture = std::vector<u32>;

// Returns a part of the display at the internal resolution.
Picture shown(int x, int y, int w, int h) {
    const int scale = gr_scale();
    Picture picture(size_t(w * scale) * size_t(h * scale));
    EXPECT_EQ(gr_render_display_hires(picture.data(), u32(w * scale * 4), x, y, w, h), picture.size());
    return picture;
}

int count_differences(const Picture& a, const Picture& b) {
    EXPECT_EQ(a.size(), b.size());
    int count = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); i++) count += a[i] != b[i];
    return count;
}

template <typename Draw> Picture shown_by(Draw draw) {
    drawn_by(GR_OPENGL, draw);
    return shown(0, 0, 320, 240);
}

// --- Scales ---

// This test has to be the first, so that the renderer starts for the first time.
TEST(GlScale, ChangesAfterTheRendererStartsAgain) {
    const auto change = [] {
        gl_renderer_set_dynamic_resolution(1);
        const Renderer renderer(4);
        shown_by(SCENES[0]);
        gl_renderer_step_internal_scale_now(2);
        gl_renderer_set_dynamic_resolution(0);
        return shown(0, 0, 320, 240);
    };
    const Picture first = change();
    EXPECT_EQ(count_differences(first, change()), 0);
}

TEST(GlScale, ChangesWhileTheGameRuns) {
    std::vector<Picture> expected;
    {
        const Renderer renderer(2);
        for (const auto scene : SCENES) expected.push_back(shown_by(scene));
    }
    gl_renderer_set_dynamic_resolution(1);
    const Renderer renderer(4);
    EXPECT_EQ(gl_renderer_dynamic_resolution_ceiling(), 4);
    const Vram before = drawn_by(GR_OPENGL, masks);
    for (int scale : {2, 3, 1, 9, 0, 4}) {
        EXPECT_TRUE(gl_renderer_step_internal_scale_now(scale));
        EXPECT_EQ(gr_scale(), std::clamp(scale, 1, 4));
        EXPECT_EQ(vram(), before) << scale;
    }
    gl_renderer_step_internal_scale_now(2);
    for (size_t i = 0; i < std::size(SCENES); i++) EXPECT_EQ(count_differences(shown_by(SCENES[i]), expected[i]), 0) << i;
    gl_renderer_set_dynamic_resolution(0);
    EXPECT_EQ(gl_renderer_dynamic_resolution_ceiling(), 0);
}

// --- Tiles ---

// If the graphics card can't hold all of VRAM at this scale, the displayed part must still look the same.
TEST(GlTiles, LookTheSameAsAllOfVram) {
    std::vector<Picture> expected;
    {
        const Renderer renderer(4);
        for (const auto scene : SCENES) expected.push_back(shown_by(scene));
    }
    setenv("PSX_GL_MAX_DIM", "2048", 1);
    const Renderer renderer(4);
    unsetenv("PSX_GL_MAX_DIM");
    GlScaleInfo info;
    EXPECT_TRUE(gl_renderer_scale_info(&info));
    EXPECT_TRUE(info.windowed && info.out_scale == 4 && info.hr_scale == 1);
    shown(0, 0, 320, 240); // creates a tile for the displayed part
    for (size_t i = 0; i < std::size(SCENES); i++) {
        if (SCENES[i] == copies) continue; // copies use the hidden part of VRAM, which has a lower resolution
        EXPECT_EQ(count_differences(shown_by(SCENES[i]), expected[i]), 0) << i;
    }
    gl_renderer_scale_info(&info);
    EXPECT_EQ(info.hires_window_tiles, 1);
    EXPECT_EQ(info.hires_window_w, 320);
}

TEST(GlTiles, GrowAndJoin) {
    setenv("PSX_GL_HIRES_WINDOW", "1", 1);
    const Renderer renderer(2);
    unsetenv("PSX_GL_HIRES_WINDOW");
    EXPECT_EQ(hiw_ensure(1030, 1040), nullptr);
    const GlSurface* tile = hiw_ensure(10, 20);
    ASSERT_TRUE(tile);
    EXPECT_EQ(tile->x0, 0);
    EXPECT_EQ(tile->width, 64);
    EXPECT_EQ(hiw_ensure(0, 64), tile);
    tile = hiw_ensure(60, 70);
    ASSERT_TRUE(tile);
    EXPECT_EQ(tile->width, 128);
}

// --- Wide pictures ---

constexpr int MARGIN = 53, WIDE = 320 + 2 * MARGIN;

void beyond_the_edges() {
    for (int i = 0; i < 10; i++) {
        draw_mode(page(0, 0, 0, i % 4));
        gp0({command(POLYGON | SHADED | u32(i % 2) * SEMI, RED), xy(-70 + i * 30, 10 + i * 9), GREEN,
             xy(60 + i * 35, 30 + i * 7), BLUE, xy(i * 20 - 40, 150 + i * 5)});
    }
    upload_textures();
    draw_mode(texture_page(1));
    gp0({command(RECTANGLE | TEXTURED, GRAY), xy(-30, 160), uv(0, 0, clut(TEXTURE_X, CLUT_Y)), xy(64, 64)});
    gp0({command(RECTANGLE, WHITE), xy(300, 160), xy(60, 20)});
    gp0({command(LINE, WHITE), xy(-50, 200), xy(369, 230)});
}

TEST(GlWide, ShowsWhatReachesBeyondTheConsolesPicture) {
    for (int scale : {2, 3}) {
        const Renderer renderer(scale);
        // Draws the same picture within VRAM, where there is room for all of it.
        drawn_by(GR_OPENGL, [] {
            draw_area(0, 0, WIDE - 1, 239);
            draw_offset(MARGIN, 0);
            beyond_the_edges();
        });
        const Picture expected = shown(0, 0, WIDE, 240);

        drawn_by(GR_OPENGL, [] {
            gr_wide_configure(WIDE, MARGIN);
            EXPECT_TRUE(gr_wide_set_target(0));
            gr_wide_clear(0, 0, 240, 0);
            draw_area(0, 0, 319, 239);
            beyond_the_edges();
        });
        Picture wide(expected.size());
        EXPECT_EQ(gr_render_wide_display(wide.data(), u32(WIDE * scale * 4), 0, 0, 240), wide.size());
        EXPECT_LE(count_differences(wide, expected), 50) << scale; // some edges are rounded differently in other columns
        gr_wide_disable_target();
        gr_wide_configure(0, 0);
        EXPECT_EQ(gr_render_wide_display(wide.data(), u32(WIDE * scale * 4), 0, 0, 240), 0u);
    }
}

TEST(GlWide, ShowsGroundThatReachesBehindTheCamera) {
    const Renderer renderer(1);
    Picture wide(WIDE * 240);
    drawn_by(GR_OPENGL, [&] {
        for (const u32 word : {0x03000000u, 0x08000001u, 0x06000000u | 608 | 3168 << 12}) gpu_write_gp1(word); // 320 x 240
        gpu_ws_set_full_2d(1); // every scene is wide
        gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
        psx_mod_set_native_wide_projection_correction(1);
        draw_area(0, 0, 319, 239);
        ground(31);
        EXPECT_EQ(gr_render_wide_display(wide.data(), WIDE * 4, 0, 0, 240), wide.size());
    });
    const auto is_red = [](u32 pixel) { return (pixel & 0xF8F8F8) == 0xF80000; };
    EXPECT_TRUE(std::all_of(wide.end() - WIDE, wide.end(), is_red)) << "the bottom row";
    psx_mod_set_native_wide_projection_correction(0);
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
    gpu_ws_set_full_2d(0);
}

// --- A thread of its own ---

// Runs each test without and with texture packs, which need an exact copy of VRAM in memory.
class GlThread : public testing::TestWithParam<int> {};

TEST_P(GlThread, DrawsTheSameAndContinuesAfterReads) {
    const Renderer renderer(2);
    gl_renderer_set_hd_texture_mode(GetParam());
    std::vector<Vram> expected;
    for (const auto scene : SCENES) expected.push_back(drawn_by(GR_OPENGL, scene));
    ASSERT_TRUE(gl_renderer_render_thread_start(3));
    for (size_t i = 0; i < std::size(SCENES); i++) {
        std::vector<u16> later(64 * 64);
        const Vram seen = drawn_by(GR_OPENGL, [&] {
            gl_renderer_render_thread_frame_boundary(); // gives the render thread its context back
            SCENES[i]();
            EXPECT_TRUE(gl_renderer_fbo_peek_deferred(100, 50, 64, 64, later.data()));
            gl_renderer_render_thread_frame_boundary();
        });
        EXPECT_EQ(seen, expected[i]) << i;
        EXPECT_EQ(later[64 * 10 + 7], expected[i][(50 + 10) * VRAM_W + 107]) << i;
    }
    char report[4096];
    EXPECT_GT(gl_renderer_render_thread_json(report, sizeof report), 0);
    EXPECT_EQ(std::string(report).find("\"active\":1,\"held\":0,\"max_frames\":3"), 0u) << report;
    g_psx_stop_drawing(); // as when the guest crashes
    EXPECT_EQ(vram(), expected.back());
    gl_renderer_set_hd_texture_mode(0);
}

INSTANTIATE_TEST_SUITE_P(TexturePack, GlThread, testing::Values(0, 1));

// --- Depth ---

void triangle_at(float depth, u16 color) {
    GpuShape triangle = {
        .exact = true, .has_depth = true, .corner = {plain_corner(10, 10, color), plain_corner(90, 10), plain_corner(10, 90)}};
    for (GpuCorner& c : triangle.corner) c.exact_x = c.x << 16, c.exact_y = c.y << 16, c.depth = depth;
    gr_draw(triangle);
}

TEST(GlDepth, ClippedTrianglesInPerspectiveAreComplete) {
    const Renderer renderer(1);
    gl_renderer_set_dithering(GL_DITHER_CONSOLE);
    gl_renderer_set_pgxp_color_perspective(1);
    const auto seen = [](bool deep) {
        return drawn_by(GR_OPENGL, [deep] {
            constexpr int FAR = 9000;
            constexpr u16 COLOR = 10 | 20 << 5 | 15 << 10;
            GpuShape triangle = {
                .shaded = true,
                .exact = true,
                .has_depth = deep,
                .rules = {.mask = {.set = true}, .dither = true},
                .corner = {plain_corner(-FAR, -FAR, COLOR), plain_corner(FAR, -FAR, COLOR), plain_corner(300, FAR, COLOR)}};
            const float depths[] = {300, 2000, 5000};
            for (int i = 0; i < 3; i++) {
                GpuCorner& c = triangle.corner[i];
                c.exact_x = c.x * 65536, c.exact_y = c.y * 65536, c.depth = depths[i];
            }
            gr_draw(triangle);
        });
    };
    const Vram flat = seen(false);
    EXPECT_NE(flat[0], flat[1]); // neighboring pixels differ, because the color is dithered
    const Difference d = compare(flat, seen(true));
    EXPECT_EQ(d.wrong, 0);
    EXPECT_LE(d.pixels, VRAM_PIXELS / 8); // where the pattern adds nothing, a color may be rounded down
    gl_renderer_set_pgxp_color_perspective(0);
    gl_renderer_set_dithering(GL_DITHER_OFF);
}

TEST(GlDepth, NearTrianglesHideFarOnesThatAreDrawnLater) {
    const Renderer renderer(2);
    constexpr u16 NEAR = 31, FAR = 31 << 5;
    const auto both = [] {
        triangle_at(2000, NEAR);
        triangle_at(4000, FAR);
    };
    EXPECT_EQ(drawn_by(GR_OPENGL, both)[20 * VRAM_W + 20], FAR); // without depth, the later triangle is in front
    gl_renderer_set_pgxp_depth(1);
    EXPECT_EQ(drawn_by(GR_OPENGL, both)[20 * VRAM_W + 20], NEAR);
    const auto next_scene = [&] {
        both();
        triangle_at(9000, FAR); // so much farther away that it must be part of the next picture
    };
    EXPECT_EQ(drawn_by(GR_OPENGL, next_scene)[20 * VRAM_W + 20], FAR);
    gl_renderer_set_pgxp_depth(0);
}

// --- Other textures ---

u32 g_replacement[4 * 4];
int g_cached;

template <u64 KEY> bool match(u16, u16, u16, const u8*, u32, bool, GpuHdTextureImage* out) {
    *out = {KEY, 2, 0, 0, 64, 64, HD_TEXTURE_OPAQUE, nullptr, 0, 0};
    return true;
}
template <const auto& PICTURE, u32 SIDE> bool pixels(GpuHdTextureImage* image) {
    image->pixels = reinterpret_cast<const u8*>(PICTURE);
    image->width = image->height = SIDE;
    return true;
}
const u16* bank(u32 number, int* w, int* h) {
    static u16 s_words[64 * 64];
    std::fill(std::begin(s_words), std::end(s_words), u16(31 << 10));
    *w = *h = 64;
    return number == 7 ? s_words : nullptr;
}
bool g_batches;
const GpuTextureSource SOURCE = {match<1>, pixels<g_replacement, 4>,
                                 [](GpuTextureEvent event) { g_cached += event == TEXTURE_CACHED; }, bank,
                                 [](u32 number, int, u32) { return g_batches && number == 7; }};

void textured_square() {
    gl_renderer_set_texture_source(&SOURCE); // gpu_init() has set the default one
    upload_textures();
    draw_mode(texture_page(2));
    gp0({command(RECTANGLE | TEXTURED | RAW, GRAY), xy(0, 0), uv(0, 0), xy(64, 64)});
}

TEST(GlTextures, AreReplacedOnlyOnTheGraphicsCard) {
    const Renderer renderer(2);
    std::fill(std::begin(g_replacement), std::end(g_replacement), 0xFF0000FF); // red
    const Vram native = drawn_by(GR_OPENGL, textured_square);
    gl_renderer_set_hd_texture_mode(1);
    EXPECT_EQ(drawn_by(GR_OPENGL, textured_square), native); // the guest still reads the original texture
    const Picture picture = shown(20, 10, 1, 1);
    EXPECT_EQ(picture[0], 0xFFFF0000);
    EXPECT_EQ(g_cached, 1);
    EXPECT_FALSE(gl_renderer_select_texture_bank(7)); // banks and replacements exclude each other
    gl_renderer_set_hd_texture_mode(0);
    gl_renderer_clear_hd_texture_cache();

    EXPECT_FALSE(gl_renderer_select_texture_bank(8));
    const auto from_bank = [] {
        gl_renderer_set_texture_source(&SOURCE);
        EXPECT_TRUE(gl_renderer_select_texture_bank(7));
        gr_draw_textured_rect(0, 0, 32, 32, 0, 0, 0, 0, 2 << 7);
        gl_renderer_select_texture_bank(0);
    };
    EXPECT_EQ(drawn_by(GR_OPENGL, from_bank)[5 * VRAM_W + 5], 31 << 10);
}

// A replacement with twice the resolution of the texture, for a surface with twice the resolution of the console.
u32 g_fine[128 * 128];
const GpuTextureSource FINE = {match<3>, pixels<g_fine, 128>, nullptr, nullptr, nullptr};

TEST(GlTextures, ShowFinerPicturesPixelByPixel) {
    const Renderer renderer(2);
    for (u32 i = 0; i < 128 * 128; i++) g_fine[i] = 0xFF000000 | (i * 2654435761u >> 8 & 0xF8F8F8);
    gl_renderer_set_hd_texture_mode(1);
    drawn_by(GR_OPENGL, [] {
        gl_renderer_set_texture_source(&FINE);
        upload_textures();
        draw_mode(texture_page(2));
        gp0({command(RECTANGLE | TEXTURED | RAW, GRAY), xy(-10, 0), uv(0, 0), xy(64, 64)});     // over VRAM's edge
        gr_draw_textured_rect_scaled(100, 0, 63, 64, 63, 0, 0, 64, 0, 0, u16(texture_page(2))); // mirrored
    });
    const auto wrong = [](int x, int columns, auto column_of) {
        const Picture picture = shown(x, 0, columns, 64);
        int count = 0;
        for (int i = 0; i < int(picture.size()); i++) {
            const u32 p = g_fine[i / (2 * columns) * 128 + column_of(i % (2 * columns))];
            count += (picture[size_t(i)] & 0xF8F8F8) != ((p & 0xF8) << 16 | (p & 0xF800) | (p >> 16 & 0xF8));
        }
        return count;
    };
    EXPECT_EQ(wrong(0, 54, [](int column) { return 20 + column; }), 0);
    EXPECT_EQ(wrong(100, 63, [](int column) { return 127 - column; }), 0);
    gl_renderer_set_hd_texture_mode(0);
    gl_renderer_clear_hd_texture_cache();
}

TEST(GlTextures, FromABankShareABatchOnlyIfAllowed) {
    const Renderer renderer(1);
    const auto ended = [](int blending) {
        GlBatchCounts before, now;
        drawn_by(GR_OPENGL, [&] {
            gl_renderer_set_texture_source(&SOURCE);
            EXPECT_TRUE(gl_renderer_select_texture_bank(7));
            gl_renderer_batch_diag(&before);
            for (int x = 0; x < 96; x += 32) gr_draw_textured_rect(x, 0, 32, 32, 0, 0, 0, 0, 2 << 7, {.blending = blending});
            gl_renderer_batch_diag(&now);
            gl_renderer_select_texture_bank(0);
        });
        return now.ended[END_TEXTURE] - before.ended[END_TEXTURE];
    };
    g_batches = false;
    EXPECT_EQ(ended(-1), 0u);
    EXPECT_EQ(ended(1), 5u); // every triangle but the first has ended a batch
    g_batches = true;
    EXPECT_EQ(ended(1), 0u);
}

// The graphics card keeps far more pictures than the cache in memory.
TEST(GlTextures, StayReplacedAfterTheirPicturesLeaveTheCache) {
    const Renderer renderer(1);
    const TempFolder pack;
    const std::filesystem::path& folder = pack.path;
    drawn_by(GR_OPENGL, upload_textures);
    std::vector<u16> texture;
    for (int i = 0; i < 64 * 64; i++) texture.push_back(gr_vram_read(TEXTURE_X + 128 + i % 64, i / 64));
    const std::vector<u8> pixels(128 * 128 * 4, 255);
    const u32 hash = hd_texture_crc32_words_le(texture.data(), texture.size());
    ASSERT_TRUE(png_write((folder / fmt::format("{:08X}-0.png", hash)).c_str(), 128, 128, 4, pixels.data()));
    std::string error;
    ASSERT_TRUE(gpu_hd_textures_configure(folder.string(), false, true, &error)) << error;
    g_textures->replacements = true; // set after the start, so that nothing was preloaded
    drawn_by(GR_OPENGL, [] {
        upload_textures();
        draw_mode(texture_page(2));
        const auto is_replaced = [] {
            const u64 before = g_textures->diag.ready_draws;
            gp0({command(RECTANGLE | TEXTURED | RAW, GRAY), xy(0, 0), uv(0, 0), xy(64, 64)});
            return g_textures->diag.ready_draws > before;
        };
        for (int i = 0; i < 6000 && !is_replaced(); i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        g_textures->hash_pack->images.set_budget(0);
        EXPECT_TRUE(is_replaced());
    });
    gpu_hd_textures_shutdown();
}

} // namespace

int main(int argc, char** argv) { return gl_rig::run_tests(argc, argv); }
