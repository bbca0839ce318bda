// Tests that the OpenGL renderer draws the same as the software renderer. Copies, fills and flat rectangles must match exactly.
// Otherwise, pixels may differ by one shade where one renderer rounds and the other truncates, and a few pixels at slanting
// edges may be on the other side. The tables say how many.
#include "tests/gl_rig.h"
#include "tests/gpu_scenes.h"

#include <random>

using namespace gl_rig;
using namespace gpu_scenes;

namespace {

// --- Scenes ---

struct Scene {
    const char* name;
    void (*draw)();
    int shades, wrong; // number of pixels that may differ by one shade, and number of pixels that may be wrong
    bool stretches = false;
};
const Scene SCENES[] = {
    {"fill_rule", fill_rule, 20, 20},
    {"shading", shading, 22000, 60},
    {"blending", blending, 11100, 0},
    {"masks", masks, 2900, 0},
    {"texture_windows", texture_windows, 10, 10, true},
    {"palettes", palettes, 10700, 40, true},
    {"drawn_textures", drawn_textures, 0, 0},
    {"changing_textures", changing_textures, 0, 0},
    {"lines", lines, 1600, 60},
    {"copies", copies, 3700, 0},
    {"clipping", clipping, 2900, 10},
};

class GlScenes : public testing::TestWithParam<int> {};

TEST_P(GlScenes, MatchTheSoftwareRenderer) {
    const Renderer renderer(GetParam());
    for (const Scene& scene : SCENES) {
        // At higher scales, the guest reads the first pixel of each group, which may show the previous texel.
        // drawing_lists_test compares all pixels.
        if (scene.stretches && GetParam() > 1) continue;
        const Difference d = compare(drawn_by(GR_SOFTWARE, scene.draw), drawn_by(GR_OPENGL, scene.draw));
        EXPECT_LE(d.pixels, scene.shades) << scene.name;
        EXPECT_LE(d.wrong, scene.wrong) << scene.name;
    }
}
INSTANTIATE_TEST_SUITE_P(Scale, GlScenes, testing::Values(1, 3));

// In this mode, the guest always reads what the software renderer has drawn, no matter what the window shows.
TEST(GlScenes, AreExactWhileSoftwareDraws) {
    const Renderer renderer(2);
    gr_set_texture_filter(1);
    gl_renderer_set_cpu_auth_dual(1);
    for (const Scene& scene : SCENES) {
        const Vram seen = drawn_by(GR_OPENGL, scene.draw);
        gr_set_backend(GR_SOFTWARE);
        gr_set_texture_filter(0);
        EXPECT_EQ(compare(drawn_by(GR_SOFTWARE, scene.draw), seen).pixels, 0) << scene.name;
    }
    gl_renderer_set_cpu_auth_dual(0);
}

// A later sprite's opaque texels cover an earlier one's translucent texels, and mask bits protect pixels immediately.
TEST(GlScenes, KeepTheOrderOfSpritesThatOverlap) {
    const Renderer renderer(2);
    const auto play = [] {
        Vram texels(64 * 64);
        for (int i = 0; i < 64 * 64; i++) texels[i] = u16(i / 8 & 1 ? 0x9CE7 : 0x6318);
        upload(TEXTURE_X, 0, 64, 64, texels);
        background(0, 0, 320, 240);
        for (int blend = 0; blend < 4; blend++)
            for (int check = 0; check < 2; check++) {
                draw_mode(page(TEXTURE_X, 0, 2, blend));
                mask_bits(false, check);
                for (int i = 0; i < 3; i++)
                    gp0({command(RECTANGLE | TEXTURED | SEMI | RAW, 0), xy(blend * 80 + i * 5, check * 100 + i * 9), uv(0, 0),
                         xy(60, 60)});
            }
        mask_bits(false, false);
    };
    EXPECT_EQ(compare(drawn_by(GR_SOFTWARE, play), drawn_by(GR_OPENGL, play)).wrong, 0);
}

// The texture coordinates of a wide sprite wrap from 255 to the page's left edge. At scale 1, the filter must change nothing.
TEST(GlScenes, FilteredSpritesWrapAtThePagesEdge) {
    const Renderer renderer(1);
    const auto play = [] {
        Vram texels(256 * 64);
        for (int i = 0; i < 256 * 64; i++) texels[i] = u16(i % 256 / 8 + 1);
        upload(TEXTURE_X, 0, 256, 64, texels);
        draw_mode(page(TEXTURE_X, 0, 2, 0));
        gp0({command(RECTANGLE | TEXTURED | RAW, 0), xy(0, 0), uv(160, 0), xy(300, 60)});
    };
    const Vram expected = drawn_by(GR_SOFTWARE, play);
    gr_set_backend(GR_OPENGL);
    gr_set_texture_filter(3);
    EXPECT_EQ(compare(expected, drawn_by(GR_OPENGL, play)).pixels, 0);
    gr_set_texture_filter(0);
}

// Corners just in front of the camera are projected far outside any screen.
TEST(GlScenes, DrawTrianglesThatReachTheCamera) {
    constexpr double AWAY = 2e9;
    const Renderer renderer(1);
    const Vram seen = drawn_by(GR_OPENGL, [] {
        upload(TEXTURE_X, 0, 64, 64, Vram(64 * 64, 0x1234));
        GpuShape shape;
        shape.kind = GpuShape::TRIANGLE;
        shape.textured = shape.raw = true;
        shape.texture = {u16(page(TEXTURE_X, 0, 2)), 0, 0};
        const ProjectedVertex corners[] = {
            {-AWAY, -AWAY, 1, 0, 0, 1, 1, 1}, {AWAY, -AWAY, 1, 63, 0, 1, 1, 1}, {0, AWAY, 1, 0, 63, 1, 1, 1}};
        gl_renderer_draw_projected_triangle(corners, shape);
    });
    EXPECT_EQ(seen[100 * VRAM_W + 100], 0x1234);
}

// --- Streams ---

struct Stream {
    std::mt19937 random;
    int below(int n) { return int(random() % u32(n)); }
    int at_x() { return below(1024); }
    int at_y() { return below(512); }
    u32 color() { return random() & 0xF8F8F8; }

    // Sends a random command that has no slanting edges or intermediate shades, so the result has to match exactly.
    void exact_command() {
        const int w = 1 + below(1 << below(11)), h = 1 + below(1 << below(10));
        switch (below(8)) {
        case 0: fill(at_x() & ~15, at_y(), (w + 15) & ~15, h, color()); break;
        case 1: copy(at_x(), at_y(), at_x(), at_y(), std::min(w, 300), h); break;
        case 2: { // copies an area onto itself, shifted by up to 16 pixels
            const int x = at_x(), y = at_y();
            copy(x, y, x + below(33) - 16, y + below(33) - 16, below(4) ? w : VRAM_W, h);
            break;
        }
        case 3: {
            Vram pixels(size_t(w) * size_t(h));
            for (u16& pixel : pixels) pixel = u16(random());
            upload(at_x(), at_y(), w, h, pixels);
            break;
        }
        case 4: mask_bits(below(2), below(2)); break;
        case 5: draw_area(u32(below(500)), u32(below(200)), u32(500 + below(524)), u32(200 + below(312))); break;
        default:
            draw_mode(page(0, 0, 0, below(4)));
            gp0({command(RECTANGLE | u32(below(2)) * SEMI, color()), xy(at_x(), at_y()), xy(w, h)});
        }
    }
    void triangle() {
        const int x = at_x(), y = at_y(), size = 8 << below(4);
        const auto corner = [&] { return xy(x + below(size), y + below(size)); };
        gp0({command(POLYGON, color()), corner(), corner(), corner()});
    }
};

TEST(GlStream, OfCopiesFillsAndRectanglesIsExact) {
    const Renderer renderer(2);
    for (u32 seed = 1; seed <= 5; seed++) {
        const auto play = [&] {
            Stream stream{std::mt19937(seed)};
            for (int i = 0; i < 400; i++) stream.exact_command();
        };
        EXPECT_EQ(compare(drawn_by(GR_SOFTWARE, play), drawn_by(GR_OPENGL, play)).pixels, 0) << seed;
    }
}

TEST(GlStream, OfTrianglesHasCorrectEdges) {
    const Renderer renderer(1);
    const auto play = [] {
        Stream stream{std::mt19937(3)};
        for (int i = 0; i < 5000; i++) stream.triangle();
    };
    EXPECT_LE(compare(drawn_by(GR_SOFTWARE, play), drawn_by(GR_OPENGL, play)).pixels, int(VRAM_PIXELS) / 500);
}

// --- The guest's other ways to VRAM ---

TEST(GlVram, SurvivesAResetAndAnotherRenderer) {
    const Renderer renderer(2);
    const Vram before = drawn_by(GR_OPENGL, masks);
    gpu_reset_state(0);
    EXPECT_EQ(vram(), before);
    gpu_use_renderer(GR_SOFTWARE);
    EXPECT_EQ(vram(), before);
    EXPECT_EQ(gr_scale(), 2);
    gpu_use_renderer(GR_OPENGL);
    EXPECT_EQ(vram(), before);
}

// The frames of a movie stay in memory. They are sent to the graphics card when the display returns to 15 bits.
TEST(GlVram, HasTheFramesOfAMovieThatHasEnded) {
    const Renderer renderer(2);
    const auto play = [] {
        background(0, 0, 320, 240);
        gpu_write_gp1(0x08000011); // 24 bits
        for (int frame = 0; frame < 3; frame++) upload(0, 0, 480, 240, Vram(480 * 240, u16(0x1234 * (frame + 1))));
        gp0({command(RECTANGLE, RED), xy(500, 10), xy(20, 20)});
        gpu_write_gp1(0x08000001);
        copy(0, 0, 512, 256, 320, 200);
    };
    EXPECT_EQ(compare(drawn_by(GR_SOFTWARE, play), drawn_by(GR_OPENGL, play)).pixels, 0);
}

} // namespace

int main(int argc, char** argv) { return gl_rig::run_tests(argc, argv); }
