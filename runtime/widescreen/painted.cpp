// Recognizes 3D scenes in front of a painted picture, such as the rooms of adventure games. The picture is made for the
// console's screen, and the figures have to fit it, so both are shown as 4:3. A sky is painted as well, but has ground in front
// of it.
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/ui_groups.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

constexpr int CELL = WidescreenPage::CELL, COLUMNS = WidescreenPage::COLUMNS, ROWS = 64;

using Box = WidescreenBox;
bool overlap(const Box& a, const Box& b) {
    return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

// Returns true if both boxes are at about the same place. Pages may be a few lines apart, or change their size.
bool is_same_place(const Box& a, const Box& b) {
    const auto holds_middle = [](const Box& box, const Box& of) {
        const i32 x = (of.left + of.right) / 2, y = (of.top + of.bottom) / 2;
        return x >= box.left && x < box.right && y >= box.top && y < box.bottom;
    };
    return holds_middle(a, b) || holds_middle(b, a);
}

// --- What is on a page ---

i32 columns(const WidescreenPage& page) { return std::clamp((page.at.right - page.at.left) / CELL, 1, COLUMNS); }

// Calls mark(column, rows) for all cells whose middle is in the box. Tiles that are side by side then leave out no cells.
template <typename Mark> void each_column(const WidescreenPage& page, const Box& box, Mark mark) {
    const auto cell = [](i32 at, i32 most) { return std::clamp((at + CELL / 2 - 1) / CELL, 0, most); };
    const i32 top = cell(box.top - page.at.top, ROWS), bottom = cell(box.bottom - page.at.top, ROWS);
    if (top >= bottom) return;
    const u64 rows = (~0ull >> (ROWS - (bottom - top))) << top;
    const i32 end = cell(box.right - page.at.left, columns(page)); // 24-bit movies are wider in VRAM than on the screen
    for (i32 i = cell(box.left - page.at.left, COLUMNS); i < end; i++) mark(i, rows);
}

u64 all_rows(const WidescreenPage& page) {
    return ~0ull >> (ROWS - std::clamp((page.at.bottom - page.at.top) / CELL, 1, ROWS));
}

// Returns true if at least two thirds of the page were painted. Some pictures have black bars above and below.
bool is_covered(const WidescreenPage& page) {
    const u64 all = all_rows(page);
    i32 painted = 0;
    for (i32 i = 0; i < columns(page); i++) painted += std::popcount(page.painted[i] & all);
    return painted * 3 >= columns(page) * std::popcount(all) * 2;
}

// Returns true if the scene reaches from edge to edge in any row of cells.
bool has_ground(const WidescreenPage& page) {
    u64 rows = all_rows(page);
    for (i32 i = 1; i < columns(page) - 1; i++) rows &= page.scene[i];
    return rows != 0;
}

// Calls draw(page) for each page at this place. Anything that is drawn after a page was shown belongs to the page's next
// picture.
template <typename Draw> void draw_on_pages(const Box& box, Draw draw) {
    for (WidescreenPage& page : g_ws_seen.pages) {
        if (!page.is_used() || !is_same_place(page.at, box)) continue;
        if (std::exchange(page.was_shown, false)) {
            page.has_scene = false;
            std::fill_n(page.scene, COLUMNS, 0);
            page.shape = gpu_ws_present_native_43() ? page.CONSOLE : page.WIDE;
            page.covered = 0;
            page.textures = 0;
        }
        draw(page);
    }
}

i32 area(const Box& box) { return std::max(box.right - box.left, 0) * std::max(box.bottom - box.top, 0); }
bool is_new_picture(const WidescreenPage& page) { return page.covered >= area(page.at) / 8 * 7; }

void paint(const Box& box, bool is_picture, u32 textures = 0) {
    draw_on_pages(box, [&](WidescreenPage& page) {
        if (page.has_scene) return;
        if (!is_new_picture(page))
            page.covered += area({std::max(box.left, page.at.left), std::max(box.top, page.at.top),
                                  std::min(box.right, page.at.right), std::min(box.bottom, page.at.bottom)});
        if (is_new_picture(page)) page.shows_scene = false;
        page.textures |= textures;
        each_column(page, box, [&](i32 column, u64 rows) {
            u64& cells = page.painted[column];
            cells = is_picture ? cells | rows : cells & ~rows;
        });
    });
}

// Returns true if the geometry engine has worked recently, or has projected this polygon. Some games send their last scene
// again while they are paused, without using the geometry engine.
bool is_seen_in_3d() {
    constexpr i32 RECENT = 10; // frames
    return i32(ws_frame()) - g_ws_seen.gte_frame < RECENT || ws_polygon_is_projected();
}

void add_scene(const Box& box) {
    draw_on_pages(box, [&](WidescreenPage& page) {
        if (!std::exchange(page.has_scene, true)) page.is_plain = !is_covered(page);
        page.shows_scene = page.shows_scene || is_seen_in_3d();
        g_ws_seen.painting.is_decided = page.is_plain;
        constexpr i32 HALF = CELL / 2; // widens the box, so that cells that it only touches are included
        Box touched = {box.left - HALF, box.top - HALF, box.right + HALF, box.bottom + HALF};
        if (ws_ratio_active()) {
            const i32 middle = (page.at.left + page.at.right) / 2;
            for (i32* x : {&touched.left, &touched.right}) *x = middle + (*x - middle) * g_ws.xden / g_ws.xnum;
        }
        each_column(page, touched, [&](i32 column, u64 rows) { page.scene[column] |= rows; });
    });
}

// --- Games show their last picture again, to pause or to fade. If it was squeezed, it still has to be stretched ---

bool is_squeezed_picture(i32 x, i32 y) {
    const auto is_in = [&](const Box& box) { return overlap(box, {x, y, x + 1, y + 1}); };
    const auto& copies = g_ws_seen.squeezed_copies;
    return std::any_of(std::begin(copies), std::end(copies), is_in) ||
           (ws_ratio_active() && std::any_of(std::begin(g_ws_seen.pages), std::end(g_ws_seen.pages),
                                             [&](const WidescreenPage& page) { return is_in(page.at); }));
}

void note_transfer(const Box& box, bool is_squeezed) {
    auto& copies = g_ws_seen.squeezed_copies;
    for (Box& copy : copies)
        if (overlap(copy, box)) copy = {};
    if (is_squeezed) copies[g_ws_seen.next_copy++ % std::size(copies)] = box;
    paint(box, !is_squeezed);
}

// --- What the commands do ---

Box drawn_at(i32 left, i32 top, i32 right, i32 bottom) {
    const GpuState& g = g_gpu;
    return {std::max(left + g.draw_offset_x, i32(g.draw_area_left)), std::max(top + g.draw_offset_y, i32(g.draw_area_top)),
            std::min(right + g.draw_offset_x, i32(g.draw_area_right) + 1),
            std::min(bottom + g.draw_offset_y, i32(g.draw_area_bottom) + 1)};
}

enum : u32 { SEE_THROUGH = 2, TEXTURED = 4 };

bool has_15_bits(u32 texpage) { return texpage >> 8 & 1; }

bool shows_squeezed_picture(u32 texels, u32 texpage) {
    const i32 x = i32(texpage % 16 * 64 + (texels & 0xFF)), y = i32((texpage >> 4 & 1) * 256 + (texels >> 8 & 0xFF));
    return gpu_opcode() & TEXTURED && has_15_bits(texpage) && is_squeezed_picture(x, y);
}

// Adds an upright shape that isn't part of the scene.
void add_flat(const Box& box, u32 texels, u32 texpage) {
    if (gpu_opcode() & SEE_THROUGH) return;
    const bool textured = gpu_opcode() & TEXTURED, is_squeezed = shows_squeezed_picture(texels, texpage);
    const bool is_large = (box.right - box.left) * 2 >= ws_disp_w() && box.bottom - box.top >= 100;
    // A large copy of a squeezed picture is a still picture of the scene, so it counts as 3D.
    if (is_squeezed && is_large) g_ws_seen.last_gte_stamp = i32(ws_frame());
    const bool is_painting = textured && box.right - box.left >= 64 && box.bottom - box.top >= 64;
    paint(box, textured && !is_squeezed, is_painting ? 1u << texpage % 32 : 0);
}

void note_shape() {
    const u32* words = g_gpu.gp0_cmd_buf;
    const WidescreenShape shape = ws_shape_of(words);
    const Box box = drawn_at(shape.x, shape.y, shape.x + shape.width, shape.y + shape.height);
    if (!shape.corners) return add_flat(box, words[2], g_gpu.texpage());
    const u32 texpage = words[gpu_opcode() & 16 ? 5 : 4] >> 16;
    // Some games turn and stretch their last picture when a fight begins.
    const bool has_picture = gpu_opcode() & TEXTURED && has_15_bits(texpage);
    if ((shape.is_upright || has_picture) && !ws_is_projected(shape.places, shape.corners))
        add_flat(box, words[2], texpage);
    else
        add_scene(box);
}

Box box_at(u32 place, u32 size) {
    const i32 x = i32(place % VRAM_W), y = i32((place >> 16) % VRAM_H), w = i32(size % VRAM_W), h = i32((size >> 16) % VRAM_H);
    return {x, y, x + (w ? w : VRAM_W), y + (h ? h : VRAM_H)};
}

} // namespace

bool ws_is_squeezed_already() { return shows_squeezed_picture(g_gpu.gp0_cmd_buf[2], g_gpu.texpage()); }

void ws_note_painting() {
    const u32* words = g_gpu.gp0_cmd_buf;
    const u32 kind = gpu_opcode() >> 5;
    if (kind == 1 || kind == 3) {
        if (!g_ws_seen.painting.is_decided) note_shape();
        return;
    }
    constexpr u32 DRAW_MODE = 0xE1;
    if (gpu_opcode() != DRAW_MODE) g_ws_seen.painting.is_decided = false;
    if (gpu_opcode() == 0x02) paint(box_at(words[1], words[2]), false);
    if (kind == 4)
        note_transfer(box_at(words[2], words[3]), is_squeezed_picture(i32(words[1] % VRAM_W), i32((words[1] >> 16) % VRAM_H)));
    if (kind == 5) {
        const Box box = box_at(words[1], words[2]);
        g_ws_seen.painting.has_loaded |= area(box) >= 32 * 32;
        note_transfer(box, false);
    }
}

// --- The whole picture ---

static WidescreenPage& page_that_is_shown() {
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    const Box at = {d.x, d.y, d.x + ws_disp_w(), d.y + std::max(d.height, CELL)};
    const auto has_size = [&](const Box& b) {
        return b.right - b.left == at.right - at.left && b.bottom - b.top == at.bottom - at.top;
    };
    auto& pages = g_ws_seen.pages;
    for (WidescreenPage& page : pages) {
        if (!page.is_used() || !is_same_place(page.at, at)) continue;
        if (has_size(page.at)) return page; // only its position differs, as when a game shakes the screen
        page = {};
    }
    // It isn't known what was drawn there before. Most likely, it is the same as on the latest page.
    const WidescreenPage& latest = pages[g_ws_seen.next_page++ % std::size(pages)];
    WidescreenPage& page = pages[g_ws_seen.next_page % std::size(pages)];
    page = latest;
    page.at = at;
    page.shows_scene = false;
    page.shape = page.UNKNOWN;
    return page;
}

// Returns true if this is still the last flat picture, perhaps with something moving in front of it.
static bool goes_on(const WidescreenPage& page) {
    const auto& flat = g_ws_seen.flat_picture;
    i32 before = 0, same = 0;
    for (i32 i = 0; i < COLUMNS; i++) {
        before += std::popcount(flat[i]);
        same += std::popcount(flat[i] & page.painted[i]);
    }
    return before * 16 >= columns(page) * std::popcount(all_rows(page)) && same * 4 >= before * 3;
}

PaintingVerdict ws_verdict(const PaintedPicture& shown, const PaintingVerdict& last) {
    constexpr u32 SURE = 2; // after this many pictures with ground, what is painted must be a sky
    PaintingVerdict verdict = last;
    verdict.flats = shown.has_scene ? 0 : last.flats + shown.is_new;
    if (shown.is_covered && last.skies < SURE) verdict.skies = shown.has_ground ? last.skies + 1 : 0;
    if (shown.is_covered && shown.has_ground) verdict.sky_textures = shown.textures | (last.skies ? last.sky_textures : 0);

    // A picture without ground isn't always a room: the player may be looking up at the sky.
    const bool is_other = shown.textures && last.sky_textures && !(shown.textures & last.sky_textures);
    const bool may_be_room = !shown.has_ground && (last.skies < SURE || is_other);
    const bool is_still_flat = shown.has_scene ? may_be_room && shown.goes_on : last.is_room && !shown.is_projected;
    verdict.is_room = (may_be_room && shown.is_covered) || is_still_flat;
    return verdict;
}

void ws_judge_painting() {
    WidescreenPage& page = page_that_is_shown();
    auto& painting = g_ws_seen.painting;
    painting.is_decided = false;
    painting.shows_scene = page.shows_scene;
    // Only the loading of a new location takes this long. The new location may have a different sky.
    constexpr u32 LOADING = 46; // frames
    if (painting.has_loaded && ws_frame() - u32(g_ws_seen.gte_frame) >= LOADING) painting.verdict.skies = 0;
    if (std::exchange(page.was_shown, true)) return;

    const PaintedPicture shown = {.is_covered = is_covered(page),
                                  .has_scene = page.has_scene,
                                  .has_ground = has_ground(page),
                                  .is_new = is_new_picture(page),
                                  .goes_on = goes_on(page),
                                  .is_projected = painting.is_projected,
                                  .textures = page.textures};
    painting.verdict = ws_verdict(shown, painting.verdict);
    painting.has_loaded &= !shown.is_projected;
    painting.is_projected = false;
    const bool is_flat = painting.verdict.is_room || !ws_shows_signs_of_3d();
    for (i32 i = 0; i < COLUMNS; i++) g_ws_seen.flat_picture[i] = is_flat ? page.painted[i] : 0;
}

// Returns true if the current picture is shown as 4:3. A picture that began as 4:3 stays 4:3, because its first part is missing
// on the wide surface. VRAM always has the console's picture.
bool ws_picture_is_43() {
    if (gpu_ws_present_native_43()) return true;
    if (LocalViewport half; !g_ws_on || ws_picture_is_stale() || ws_local_viewport_layout(&half)) return false;
    return page_that_is_shown().shape == WidescreenPage::CONSOLE;
}
