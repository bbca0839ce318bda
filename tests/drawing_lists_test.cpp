// Draws random lists, which are stranger than those of any game, with all renderers. They must show the same picture and return
// the same memory to the guest, at each scale and also in widescreen. If a list fails, it is reduced to the steps that matter,
// and these are printed with their command words.
//
// Every run draws the same few dozen lists. After a change to a renderer, try a few hundred others:
//     bin/drawing_lists_test 1000 1500
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/host/session.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/render/wide_rules.h"
#include "runtime/window/picture.h"
#include "tests/display_rig.h"
#include "tests/gpu_rig.h"

#include <fmt/format.h>
#include <functional>
#include <gtest/gtest.h>
#include <random>

using namespace gpu_rig;

namespace {

struct Step {
    std::string name;
    std::function<void()> take;
};
using List = std::vector<Step>;
using Pixels = std::vector<u16>;

// --- What is displayed: one of two buffers, with more columns on both sides in widescreen ---

constexpr int WIDTH = 320, HEIGHT = 240, SECOND_BUFFER = 256, MARGIN = 53, WIDE = WIDTH + 2 * MARGIN;
enum Wideness { NARROW, MIDDLE_FROM_VRAM, MIDDLE_DRAWN_ANEW };

void display(int top, bool movie) {
    gpu_write_gp1(0x05000000u | u32(top) << 10);
    gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
    gpu_write_gp1(0x07000000 | 16 | 256 << 10);
    gpu_write_gp1(0x08000001u | u32(movie) << 4);
    gpu_write_gp1(0x03000000);
}

void show() {
    if (gr_backend() != GR_SOFTWARE) present_frame(); // the software renderer has no window here
}

struct State {
    std::vector<u8> chip, vram;

    void keep() {
        chip.resize(gpu_snapshot_bytes());
        gpu_snapshot_write(chip.data());
        const u8* pixels = gpu_vram_snapshot();
        vram.assign(pixels, pixels + gpu_get_vram_bytes());
    }
    void load() const {
        if (chip.empty()) return;
        gpu_snapshot_read(chip.data(), u32(chip.size()));
        gpu_vram_snapshot_read(vram.data());
    }
};
State g_state;

// --- Lists ---

struct Contents {
    // The list has slanting edges. These edges, and texels that run along them, may be a few pixels off. Everything else must
    // match exactly.
    bool slants = false;
    // Nothing that was drawn is read back or used as a texture. At higher resolutions, a stretched texture may show other
    // texels than on the console, and the guest reads only the first of them.
    bool only_seen = false;
    bool stretches = true;
    // Dithering is on. Vulkan keeps finer shades instead, and higher resolutions have patterns of their own.
    bool dithers = false;
};

class ListMaker {
public:
    ListMaker(int seed, const Contents& contents, Wideness wideness)
        : random_(u32(seed)), contents_(contents), wideness_(wideness) {}

    List make() {
        List list = {upload_step(0, 0, VRAM_W, VRAM_H), {"keep state", [] { g_state.keep(); }}};
        if (contents_.only_seen) list.push_back(area({0, 0, VRAM_W - 1, VRAM_H / 2 - 1}));
        for (int i = 0; i < 60; i++) list.push_back(contents_.only_seen ? drawing() : step());
        list.push_back({"white wherever the upper half has no mask bit", [] {
                            draw_area(0, 0, VRAM_W - 1, VRAM_H - 1);
                            draw_offset(0, 0);
                            mask_bits(false, true);
                            gp0({command(RECTANGLE, 0xF8F8F8), xy(0, 0), xy(VRAM_W - 1, VRAM_H / 2)});
                        }});
        return list;
    }

private:
    std::mt19937 random_;
    Contents contents_;
    Wideness wideness_;
    struct Area {
        int x0 = 0, y0 = 0, x1 = VRAM_W - 1, y1 = VRAM_H - 1, offset_x = 0, offset_y = 0;
    } area_;

    int below(int n) { return int(random_() % u32(n)); }
    bool chance(int percent) { return below(100) < percent; }
    int one_of(std::initializer_list<int> list) { return list.begin()[below(int(list.size()))]; }
    int size(int most) { return 1 + below(std::min(most, 4 << below(9))); }
    int at_x() { return chance(30) ? one_of({0, 1, 15, 16, 63, 320, 960, 1008, 1022, 1023}) : below(VRAM_W); }
    int at_y() { return chance(30) ? one_of({0, 1, 239, 240, 255, 256, 257, 500, 511}) : below(VRAM_H); }
    // Computes x first, because the compiler may evaluate a call's arguments in any order.
    u32 anywhere() {
        const int x = at_x();
        return xy(x, at_y());
    }
    u32 near(int x, int y, int w, int h) {
        x += below(w);
        return xy(x, y + below(h));
    }
    u32 color() { return u32(random_()) & 0xFFFFFF; }
    u32 textured(u32 opcode) { return chance(50) ? command(opcode | TEXTURED | RAW, 0) : command(opcode | TEXTURED, color()); }

    static Step words(const char* name, const std::vector<u32>& words) {
        return {fmt::format("{} {:08X}", name, fmt::join(words, " ")), [words] {
                    for (const u32 word : words) gp0_word(word);
                }};
    }

    Step drawing() {
        const u32 semi = chance(30) ? u32(SEMI) : 0;
        if (chance(20)) return setting();
        if (!contents_.slants || chance(50)) return quad(semi);
        const int x = at_x();
        return slanting(semi, x, at_y(), size(400) + 1, size(300) + 1);
    }

    Step step() {
        const u32 semi = chance(30) ? u32(SEMI) : 0;
        const int w = size(1023), h = size(511), x = at_x(), y = at_y();
        switch (below(contents_.slants ? 21 : 18)) {
        case 0: return upload_step(x, y, w, h);
        case 1: return chance(50) ? upload_step(x, y, 16, 1) : upload_step(x, y, 256, 1); // uploads of these sizes are palettes
        case 2: return words("fill", {command(0x02, color()), xy(x, y), xy(w, h)});
        case 3: return words("copy", {0x80000000, anywhere(), xy(x, y), xy(w, h)});
        case 4: return words("copy", {0x80000000, xy(x, y), near(x - 16, y - 16, 33, 33), xy(w, h)});
        case 5: {
            const u32 mode = 0xE1000000 | u32(below(4)) << 5;
            const int left = x - below(50);
            if (chance(30)) { // squares of 1, 8 or 16 pixels
                const u32 kind = u32(1 + below(3)) << 3;
                return words("small rectangle", {mode, command(RECTANGLE | kind | semi, color()), xy(left, y)});
            }
            if (chance(50)) return words("rectangle", {mode, command(RECTANGLE | semi, color()), xy(left, y), xy(w, h)});
            const Step quad = words("plain quad", {mode, command(POLYGON | QUAD | semi, color()), xy(left, y), xy(left + w, y),
                                                   xy(left, y + h), xy(left + w, y + h)});
            return {quad.name, [=] {
                        const int first = left + g_gpu.draw_offset_x;
                        g_wide_rules.backdrop = first <= 0 && first + w >= WIDTH; // as the widescreen engine would set it
                        quad.take();
                        g_wide_rules.backdrop = 0;
                    }};
        }
        case 6:
        case 7:
        case 8: return sprite(semi);
        case 9:
        case 10: return quad(semi);
        case 11:
        case 12: return setting();
        case 13: return area();
        case 14: return read_and_send(std::min(w, 200), std::min(h, 100));
        case 15:
        case 16: return moment();
        case 17: return frame(semi, x, y, w, h);
        default: return slanting(semi, x, y, std::min(w, 400) + 1, std::min(h, 300) + 1);
        }
    }

    Step upload_step(int x, int y, int w, int h) {
        Pixels pixels(size_t(w) * size_t(h));
        for (u16& pixel : pixels) {
            const u32 random = u32(random_()); // some pixels are transparent, and fewer than half have the mask bit
            pixel = random >> 29 ? u16(random & (random >> 28 & 1 ? 0xFFFF : 0x7FFF)) : 0;
        }
        return {fmt::format("upload {}x{} to {},{}", w, h, x, y), [=] { upload(x, y, w, h, pixels); }};
    }

    Step read_and_send(int w, int h) {
        const int x = at_x(), y = at_y(), to_x = at_x(), to_y = at_y();
        return {fmt::format("read {}x{} from {},{} and send it to {},{}", w, h, x, y, to_x, to_y), [=] {
                    gp0({0xC0000000, xy(x, y), xy(w, h)});
                    Pixels pixels;
                    for (int i = 0; i < (w * h + 1) / 2; i++) {
                        const u32 word = gpu_read_gpuread();
                        pixels.push_back(u16(word)), pixels.push_back(u16(word >> 16));
                    }
                    upload(to_x, to_y, w, h, pixels);
                }};
    }

    struct Texture {
        int page_x, page_y, colors, blend, clut_x, clut_y;
        u32 page() const { return gpu_rig::page(page_x, page_y, colors, blend); }
        u32 clut() const { return gpu_rig::clut(clut_x, clut_y); }
    };
    // Returns a texture that the primitive doesn't draw over. If a primitive samples itself, renderers differ in how much of it
    // has been drawn by then.
    Texture texture(int x, int y, int w, int h) {
        constexpr int PAGE[] = {64, 128, 256}, CLUT[] = {16, 256, 0};
        if (contents_.only_seen) x = y = 0, w = VRAM_W, h = VRAM_H; // the texture must not overlap the drawing area at all
        const int x0 = std::max(x + area_.offset_x, area_.x0), x1 = std::min(x + area_.offset_x + w, area_.x1);
        const int y0 = std::max(y + area_.offset_y, area_.y0), y1 = std::min(y + area_.offset_y + h, area_.y1);
        const auto meets = [&](int left, int top, int columns, int rows) {
            const bool aside = left > x1 || left + columns <= x0, round_edge = left + columns - VRAM_W > x0;
            return columns && (!aside || round_edge) && top <= y1 && top + rows > y0;
        };
        for (;;) {
            const Texture t = {below(16) * 64, below(2) * 256, below(3), below(4), below(64) * 16, at_y()};
            if (!meets(t.page_x, t.page_y, PAGE[t.colors], 256) && !meets(t.clut_x, t.clut_y, CLUT[t.colors], 1)) return t;
        }
    }

    // Returns a sprite, which may extend past VRAM's edges as background tiles do.
    Step sprite(u32 semi) {
        const int w = one_of({8, 16, 24, 64, 256, size(256)}), h = one_of({8, 16, 24, 64, 240, size(256)});
        const int x = below(VRAM_W + w) - w, y = below(VRAM_H + h) - h;
        const int u = below(chance(70) ? 257 - w : 256), v = below(chance(70) ? 257 - h : 256);
        const Texture t = texture(x, y, w, h);
        const u32 flips = chance(40) ? u32(below(4)) << 12 : 0, dithering = u32(contents_.dithers && chance(50)) << 9;
        return words("sprite", {0xE1000000 | flips | dithering | t.page(), textured(RECTANGLE | semi), xy(x, y),
                                uv(u, v, t.clut()), xy(w, h)});
    }

    // Returns the outline of a window, drawn as one polyline.
    Step frame(u32 semi, int x, int y, int w, int h) {
        return words("frame", {command(POLYLINE | semi, color()), xy(x, y), xy(x + w, y), xy(x + w, y + h), xy(x, y + h),
                               xy(x, y), 0x55555555});
    }

    // Returns an upright quad, which may be stretched, mirrored or turned. Shaded quads reach the renderers as triangles.
    Step quad(u32 semi) {
        const int most = contents_.stretches ? 256 : 255; // two corners can't be 256 texels apart
        const int w = size(most), h = size(most), x = below(VRAM_W + w) - w, y = below(VRAM_H + h) - h;
        const bool stretched = chance(60) && contents_.stretches, turned = chance(25), shaded = chance(50), back_u = chance(50),
                   back_v = chance(50);
        const int columns = stretched ? size(255) : std::min(turned ? h : w, 255);
        const int rows = stretched ? size(255) : std::min(turned ? w : h, 255);
        const int u = below(256 - columns), v = below(256 - rows);
        const Texture t = texture(x, y, w, h);
        constexpr u32 KIND = POLYGON | QUAD;
        std::vector<u32> list = {shaded ? command(KIND | SHADED | TEXTURED | RAW | semi, 0) : textured(KIND | semi)};
        for (int i = 0; i < 4; i++) {
            const bool right = i & 1, down = i >> 1;
            if (i && shaded) list.push_back(0);
            list.push_back(xy(x + right * w, y + down * h));
            list.push_back(uv(u + ((turned ? down : right) != back_u) * columns, v + ((turned ? right : down) != back_v) * rows,
                              i == 0   ? t.clut()
                              : i == 1 ? t.page()
                                       : 0));
        }
        return words("quad", list);
    }

    Step slanting(u32 semi, int x, int y, int w, int h) {
        const auto corner = [&] { return near(x, y, w, h); };
        const auto texels = [&](u32 attribute) { return attribute << 16 | u32(below(0x10000)); };
        const int kind = below(3);
        if (kind == 0) return words("line", {command(LINE | semi, color()), corner(), corner()});
        if (kind == 1)
            return words("triangle",
                         {command(POLYGON | SHADED | semi, color()), corner(), color(), corner(), color(), corner()});
        const Texture t = texture(x, y, w, h);
        return words("textured triangle", {textured(POLYGON | SHADED | semi), corner(), texels(t.clut()), color(), corner(),
                                           texels(t.page()), color(), corner(), texels(0)});
    }

    Step setting() {
        if (wideness_ == MIDDLE_DRAWN_ANEW && chance(5)) {
            return {"middle from VRAM, and drawn anew after a fill", [] {
                        gr_wide_disable_target(); // flushes pending commands with the old rules
                        g_wide_rules.shows_vram = true;
                        gr_wide_set_target(0);
                        fill(0, 0, WIDTH, HEIGHT / 2, 0x805030);
                        g_wide_rules.shows_vram = false;
                        gr_wide_set_target(0);
                    }};
        }
        if (wideness_ == MIDDLE_DRAWN_ANEW && chance(40)) {
            const int shift = one_of({-MARGIN, 0, MARGIN}); // number of columns by which widescreen moves the game's display
            return {fmt::format("shift {}", shift), [shift] { g_wide_rules.shift = i16(shift); }};
        }
        if (chance(50)) return words("mask bits", {0xE6000000 | (chance(50) ? 0 : u32(below(4)))});
        return words("texture window", {0xE2000000 | (chance(50) ? 0 : u32(below(0x100000)))});
    }

    Step area() {
        const int kind = below(4), top = kind == 1 ? 0 : SECOND_BUFFER;
        if (kind == 1 || kind == 2) return area({0, top, WIDTH - 1, top + HEIGHT - 1, 0, top});
        if (kind == 3)
            return area({below(512), below(256), 512 + below(512), 256 + below(256), below(200) - 100, below(200) - 100});
        return area({});
    }

    Step area(const Area& area) {
        area_ = area;
        return words("area",
                     {0xE3000000u | u32(area_.y0) << 10 | u32(area_.x0), 0xE4000000u | u32(area_.y1) << 10 | u32(area_.x1),
                      0xE5000000 | (u32(area_.offset_y) & 0x7FF) << 11 | (u32(area_.offset_x) & 0x7FF)});
    }

    Step moment() {
        const int top = chance(50) ? 0 : SECOND_BUFFER;
        const auto show_buffer = [top] {
            display(top, false);
            show();
        };
        switch (below(5)) {
        case 0: return {"keep state", [] { g_state.keep(); }};
        case 1: {
            const Step then = area();
            return {"load state, " + then.name, [then] {
                        g_state.load();
                        then.take();
                    }};
        }
        case 2: return {fmt::format("show {}", top), show_buffer};
        default:
            const bool wide = wideness_ != NARROW;
            return {fmt::format("movie at {}", top), [=, frame = upload_step(0, top, 480, HEIGHT)] {
                        display(top, true);
                        frame.take();
                        show();
                        // This ends the movie. Before that, the margins of the card's wide picture lack what is drawn.
                        if (wide) show_buffer();
                    }};
        }
    }
};

// --- Pictures ---

struct Pictures {
    std::vector<u32> read; // what the guest reads; bit 31 is the mask bit
    std::vector<u32> seen; // VRAM, and the wide pictures of both buffers
};

// Appends one pixel out of `every` from one row out of `every`.
void add_picture(std::vector<u32>& out, const std::vector<u32>& large, int width, int every) {
    const size_t row = size_t(width * gr_scale()), step = size_t(every);
    for (size_t y = 0; y < large.size() / row; y += step)
        for (size_t x = 0; x < row; x += step) out.push_back(large[y * row + x] & 0xF8F8F8);
}

Pictures draw(int backend, int scale, const List& list, Wideness wideness, int every) {
    gr_set_backend(backend);
    gr_set_scale(scale);
    gpu_init();
    draw_area(0, 0, VRAM_W - 1, VRAM_H - 1);
    g_state = {};
    g_wide_rules.shows_vram = wideness != MIDDLE_DRAWN_ANEW;
    g_wide_rules.shift = 0;
    if (wideness != NARROW) {
        gr_wide_configure(WIDE, MARGIN);
        gr_wide_set_target(0);
    }
    for (const Step& step : list) {
        new_frame();
        step.take();
    }
    display(0, false);

    Pictures p;
    for (const u16* pixel = gpu_get_vram(); p.read.size() < VRAM_PIXELS; pixel++)
        p.read.push_back(color24(*pixel) | u32(*pixel >> 15) << 31);
    std::vector<u32> large(VRAM_PIXELS * size_t(scale * scale));
    gr_render_display_hires(large.data(), VRAM_W * u32(scale) * 4, 0, 0, VRAM_W, VRAM_H);
    add_picture(p.seen, large, VRAM_W, every);
    large.resize(size_t(WIDE * HEIGHT * scale * scale));
    for (const int top : {0, SECOND_BUFFER}) {
        if (wideness == NARROW) break;
        EXPECT_EQ(gr_render_wide_display(large.data(), u32(WIDE * scale) * 4, 0, top, HEIGHT), large.size());
        add_picture(p.seen, large, WIDE, every);
    }
    gr_wide_disable_target();
    gr_wide_configure(0, 0);
    g_wide_rules.shows_vram = true;
    g_wide_rules.shift = 0;
    return p;
}

// Counts pixels that differ by more than `shades` of the console's 32 shades.
int count_differences(const std::vector<u32>& a, const std::vector<u32>& b, int shades) {
    EXPECT_EQ(a.size(), b.size());
    int count = 0;
    for (size_t i = 0; i < a.size(); i++) {
        if (a[i] == b[i]) continue;
        int apart = 0;
        for (int shift : {0, 8, 16, 24}) apart = std::max(apart, std::abs(int(a[i] >> shift & 255) - int(b[i] >> shift & 255)));
        count += apart > 8 * shades;
    }
    return count;
}

// Removes steps from the list for as long as it still fails.
template <typename Fails> List shortened(List list, Fails fails) {
    for (size_t length = list.size() / 2; length > 0; length /= 2)
        for (size_t at = 0; at < list.size();) {
            List rest = list;
            rest.erase(rest.begin() + long(at), rest.begin() + long(std::min(at + length, rest.size())));
            if (fails(rest))
                list = rest;
            else
                at += length;
        }
    return list;
}

// --- Renderers ---

struct Renderer {
    const char* name;
    int backend, scale;
    bool has_thread = false;     // draws on a thread of its own, as in the program
    bool moves_smoothly = false; // receives all quads as triangles, as with frame generation
    int filter = 0;              // texture filter; 2 ignores shapes without precise corners, so it changes nothing here
};
void PrintTo(const Renderer& renderer, std::ostream* out) { *out << renderer.name; }
int g_first = 1, g_last = 0; // first and last list; can be set on the command line

void send_quads_as_triangles(bool on) {
    gte_fg_source_set(on);
    gpu_pgxp_rederive_enable();
}

class DrawingLists : public testing::TestWithParam<Renderer> {
protected:
    void SetUp() override {
        const Renderer& renderer = GetParam();
        gr_set_backend(renderer.backend);
        gr_set_scale(renderer.scale);
        gpu_init();
        SessionOptions options;
        options.window.title = renderer.name;
        ASSERT_TRUE(session_start(options));
        ASSERT_EQ(gr_backend(), renderer.backend);
        if (renderer.has_thread) {
            EXPECT_TRUE(gl_renderer_render_thread_start(2));
        }
    }
    void TearDown() override {
        session_end();
        gr_set_backend(GR_SOFTWARE);
        gr_set_scale(1);
    }
};

TEST_P(DrawingLists, MatchTheSoftwareRenderer) {
    const Renderer& renderer = GetParam();
    const int last = g_last ? g_last : 36 / renderer.scale;
    for (int seed = g_first; seed <= last && !HasFailure(); seed++) {
        const Wideness wideness = Wideness(seed % 3);
        const bool is_fine = renderer.scale > 1;
        const Contents contents = {.slants = seed % 4 == 0,
                                   .only_seen = is_fine && seed % 2 == 0,
                                   .stretches = !is_fine || seed % 2 == 0,
                                   .dithers = !is_fine && renderer.backend == GR_OPENGL};
        // At higher scales, the software renderer draws lines as squares, and graphics cards draw them smooth. Therefore, only
        // one pixel is compared for each of the console's.
        const int every = contents.slants ? renderer.scale : 1;
        const auto fails = [&](const List& list) {
            const Pictures expected = draw(GR_SOFTWARE, renderer.scale, list, wideness, every);
            gr_set_backend(renderer.backend);
            gr_set_texture_filter(renderer.filter);
            send_quads_as_triangles(renderer.moves_smoothly);
            const Pictures drawn = draw(renderer.backend, renderer.scale, list, wideness, every);
            send_quads_as_triangles(false);
            gr_set_texture_filter(0);
            // In narrow triangles, colors change a lot within a pixel, so they may differ by one shade.
            const int shades = contents.slants;
            const int read = contents.only_seen ? 0 : count_differences(expected.read, drawn.read, shades);
            const int wrong = read + count_differences(expected.seen, drawn.seen, shades);
            // Without a graphics card, Vulkan rounds triangles that are clipped at VRAM's edge, which also shifts some texels.
            const int rounded = is_fine && renderer.backend == GR_VULKAN ? 20 : 0;
            return wrong > (contents.slants ? 100 : rounded);
        };
        const List list = ListMaker(seed, contents, wideness).make();
        if (!fails(list)) continue;
        std::string steps;
        for (const Step& step : shortened(list, fails)) steps += step.name + "\n";
        ADD_FAILURE() << "list " << seed << ", wideness " << wideness << "\n" << steps;
    }
}

// Filters blend neighboring texels, but must not use texels from outside the texture or from its opposite edge. Here, the
// texture is red, and everything around it is green.
TEST_P(DrawingLists, FiltersStayWithinTheTexture) {
    constexpr int PAGE_X = 512, SHOWN = 62;
    constexpr u32 RED = 0x0000F8, GREEN = 0x00F800;
    for (const int backend : {int(GR_SOFTWARE), GetParam().backend}) {
        gr_set_backend(backend);
        gpu_init();
        gr_set_texture_filter(1);
        draw_area(0, 0, VRAM_W - 1, VRAM_H - 1);
        fill(PAGE_X, 0, 256, 256, GREEN);
        for (const int at : {0, 128, 240}) fill(PAGE_X + at, at, 16, 16, RED);
        const u32 texpage = page(PAGE_X, 0, 2);
        draw_mode(texpage);
        gp0({command(RECTANGLE | TEXTURED | RAW, 0), xy(0, 0), uv(0, 0), xy(16, 16)});
        gp0({command(RECTANGLE | TEXTURED | RAW, 0), xy(16, 0), uv(240, 240), xy(16, 16)});
        gp0({command(POLYGON | QUAD | TEXTURED | RAW, 0), xy(32, 0), uv(15, 15), xy(47, 0), uv(0, 15, texpage), xy(32, 16),
             uv(15, 0), xy(47, 16), uv(0, 0)}); // mirrored
        texture_window(28, 28, 16, 16);         // 32 texels, the first half of them red
        gp0({command(RECTANGLE | TEXTURED | RAW, 0), xy(47, 0), uv(0, 0), xy(32, 32)});

        const u32 scale = u32(gr_scale());
        std::vector<u32> seen(SHOWN * 15 * scale * scale);
        gr_render_display_hires(seen.data(), SHOWN * scale * 4, 0, 0, SHOWN, 15);
        EXPECT_EQ(std::ranges::count_if(seen, [](u32 pixel) { return pixel & 0xF8F8; }), 0) << backend;
        gr_set_texture_filter(0);
    }
}

INSTANTIATE_TEST_SUITE_P(Renderers, DrawingLists,
                         testing::Values(Renderer{"OpenGl", GR_OPENGL, 1},
                                         Renderer{"OpenGlTwice", GR_OPENGL, 2, true, false, 2},
                                         Renderer{"OpenGlFourTimes", GR_OPENGL, 4, false, true},
                                         Renderer{"Vulkan", GR_VULKAN, 1}, Renderer{"VulkanTwice", GR_VULKAN, 2},
                                         Renderer{"VulkanFourTimes", GR_VULKAN, 4, false, true}),
                         [](const auto& info) { return std::string(info.param.name); });

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    if (argc == 3) g_first = std::atoi(argv[1]), g_last = std::atoi(argv[2]);
    return RUN_ALL_TESTS();
}
