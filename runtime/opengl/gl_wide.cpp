// Keeps pictures that are wider than the console's, one for each display buffer. What reaches into the margins is drawn a
// second time, into the wide picture. The middle is usually copied from VRAM's surface when the picture is shown.
//
// A column of the wide picture is a VRAM column + wide_xoff().
#include "common/log.h"
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"

#include <cmath>
#include <cstdlib>
#include <utility>

static bool s_fast = true;
static int s_ablate; // see gl_renderer_set_ws_ablate
static u64 s_recovered;
static bool s_refusal_logged;

int wide_xoff() { return g_targets->wide.offset(); }
bool wide_shows_vram() { return s_fast && g_targets->wide.shows_vram(wide_rules()); }

// --- Surfaces ---

static void free_slot(GlWideSlot& slot) {
    free_surface(slot);
    slot = {};
}

static void free_all() {
    drain_queue();
    for (GlWideSlot& slot : g_targets->wide.slots) free_slot(slot);
    g_targets->wide.current = -1;
}

// Copies a part of VRAM's picture into a wide picture.
static void copy_vram(GlWideSlot& slot, const VramRect& rect = ALL_VRAM) {
    const auto copy = [&](const GlSurface& from, const VramRect& there) {
        g_targets->wide.at(slot.base).each_piece(there.clipped(rect), [&](const VramRect& part, int column) {
            const int x = part.x0 - from.x0, f = from.scale, s = slot.scale;
            p_glBindFramebuffer(GL_READ_FRAMEBUFFER, from.fbo);
            p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, slot.fbo);
            p_glBlitFramebuffer(x * f, part.y0 * f, (x + part.width()) * f, (part.y1 + 1) * f, column * s, part.y0 * s,
                                (column + part.width()) * s, (part.y1 + 1) * s, GL_COLOR_BUFFER_BIT, GL_NEAREST);
            slot.stencil_stale.add(vram_rect(column, part.y0, part.width(), part.height()));
        });
    };
    p_glDisable(GL_SCISSOR_TEST);
    copy(g_targets->vram, ALL_VRAM);
    for (int i = 0; i < g_targets->tiles.count; i++) {
        const GlSurface& tile = g_targets->tiles.surfaces[i];
        copy(tile, vram_rect(tile.x0, 0, tile.width, VRAM_H));
    }
}

static int find_slot(int base) {
    for (int i = 0; i < WIDE_SLOTS; i++)
        if (g_targets->wide.slots[i].fbo && g_targets->wide.slots[i].base == base) return i;
    return -1;
}

bool wide_make_slot(GlWideSlot* slot, int base, int scale) {
    GlSurface s;
    if (!make_surface(&s, 0, g_targets->wide.width, scale)) return false;
    *slot = {s, base, {}, 0, 0};
    return true;
}

int wide_slot_for(int base) {
    const GlWide& w = g_targets->wide;
    if (w.width <= 0) return -1;
    if (const int known = find_slot(base); known >= 0) return known;
    if (!gl_draws_for_guest()) return -1;
    const int scale = std::max(g_gl.alloc_scale, g_gl.out_scale);
    if (g_gl.max_dim > 0 && g_gl.max_dim < std::max(w.width, VRAM_H) * scale) {
        if (!s_refusal_logged)
            log_info("GL native-wide surface %dx%d at %dx exceeds the GPU limit %d; presenting 4:3", w.width * scale,
                     VRAM_H * scale, scale, g_gl.max_dim);
        s_refusal_logged = true;
        return -1;
    }
    GlWideSlot* const slots = g_targets->wide.slots;
    const int i = int(std::find_if(slots, slots + WIDE_SLOTS, [](const GlWideSlot& slot) { return !slot.fbo; }) - slots);
    if (i == WIDE_SLOTS || !wide_make_slot(&slots[i], base, g_gl.out_scale)) return -1;
    if (!wide_shows_vram()) {
        flush_drawing(SITE_WIDE);
        flush_cpu_upload();
        copy_vram(slots[i]);
    }
    return i;
}

void glb_wide_configure(int width, int margin) {
    GlWide& w = g_targets->wide;
    if (!g_gl.raster_ok || !gl_draws_for_guest()) return;
    flush_drawing(SITE_WIDE);
    width = std::max(width, 0);
    if (width != w.width) {
        free_all();
        s_refusal_logged = false;
    }
    w.width = width;
    w.margin = width ? margin : 0;
}

void glb_wide_set_view(int enabled, int shift, int pad_left, int pad_right) {
    GlWide& w = g_targets->wide;
    const WideView view = wide_view(enabled, shift, pad_left, pad_right);
    if (w.view == view) return;
    flush_batches(SITE_WIDE);
    flush_cpu_upload();
    w.view = view;
}

void* glb_wide_set_target(int key) {
    flush_batches(SITE_WIDE);
    GlWide& w = g_targets->wide;
    if (std::exchange(w.showed_vram, wide_shows_vram()) && !w.showed_vram && g_gl.raster_ok) {
        flush_cpu_upload();
        wide_update(ALL_VRAM); // the middle starts with VRAM's picture
    }
    w.current = g_gl.raster_ok ? wide_slot_for(key) : -1;
    w.key = key;
    return w.current >= 0 ? &w.slots[w.current] : nullptr;
}

void glb_wide_disable_target() {
    flush_batches(SITE_WIDE);
    g_targets->wide.current = -1;
}

// --- Where batches are drawn ---

bool wide_covered_by(int x, int w) { return g_targets->wide.current >= 0 && g_targets->wide.covered_by(x, w, wide_rules()); }

int backdrop_gate(const float x[3]) {
    const WideRules& rules = wide_rules();
    const GlWide& w = g_targets->wide;
    if (w.width <= 0 || !rules.stretch) return 0;
    if (rules.by_phase) return rules.backdrop;
    const float slack = rules.slack;
    const float left = float(w.key), right = left + float(w.inner());
    const bool inside = std::min({x[0], x[1], x[2]}) >= left - slack && std::max({x[0], x[1], x[2]}) <= right + slack;
    return w.inner() > 0 && !rules.tagged && inside;
}

static void set_stretch(Place& place, int gate) {
    const GlWide& w = g_targets->wide;
    const WideRules& rules = wide_rules();
    if (!gate || !rules.stretch || w.inner() <= 0) return;
    place.stretch = w.stretch(rules);
    if (gate == 2) place.stretch = rules.edge_percent > 0 ? -float(rules.edge_percent) / 100 : -place.stretch;
    place.stretch_center = w.middle();
}

// Returns the place of a batch in the current wide picture.
static Place draw_place(const BatchKey& key) {
    const GlWide& w = g_targets->wide;
    Place place = whole_place(w.slots[w.current]);
    place.xoff = wide_xoff() + key.shift;
    VramRect rows = g_draw.rules.area;
    if (g_gl.pass_active) rows = rows.clipped(g_gl.pass_rect);
    place.clip = w.drawn(rows).clipped(place.clip);
    set_stretch(place, key.gate);
    return place;
}

bool wide_place_for(const Batch& batch, const VramRect& box, Place* out) {
    const GlWide& w = g_targets->wide;
    if (w.current < 0 || w.reach == GlWide::NOT_HERE || s_ablate == 1) return false;
    const bool inside = box.x0 >= w.key && box.x1 < w.key + w.inner();
    if (wide_shows_vram() && inside && !batch.key.gate && w.reach == GlWide::EVERYWHERE) return false;
    *out = draw_place(batch.key);
    // The stencil lacks the textures' mask bits, so it has to be rebuilt before anything is drawn with the mask check on.
    if (!batch.mask_check) {
        const VramRect drawn = {box.x0 + out->xoff - 2, box.y0 - 2, box.x1 + out->xoff + 2, box.y1 + 2};
        const VramRect all = {0, drawn.y0, w.width - 1, drawn.y1};
        g_targets->wide.slots[w.current].stencil_stale.add((out->stretch == 1 ? drawn : all).clipped(out->clip));
    }
    return s_ablate != 2;
}

// --- Mask stencils ---

static void rebuild_slot(GlWideSlot& slot) {
    if (!slot.fbo || !slot.stencil_stale.valid()) return;
    drain_queue();
    rebuild_stencil(whole_place(slot), slot.stencil_stale);
    slot.stencil_stale = {};
}

void rebuild_wide_stencils() {
    for (GlWideSlot& slot : g_targets->wide.slots) rebuild_slot(slot);
}

void wide_stencil_ready() {
    const GlWide& w = g_targets->wide;
    if (w.current >= 0 && g_draw.rules.mask.check) rebuild_slot(g_targets->wide.slots[w.current]);
}

// --- Clearing ---

static void clear_columns(int key, int x, int w, int y, int h, u16 color) {
    const int slot = wide_slot_for(key);
    const VramRect rect = vram_rect(x, y, w, h).clipped({0, 0, g_targets->wide.width - 1, VRAM_H - 1});
    if (slot < 0 || !rect.valid()) return;
    float rgba[4];
    surface_color(color, rgba);
    clear_place(whole_place(g_targets->wide.slots[slot]), rect, rgba);
    gl_reset_state();
}

void glb_wide_clear(int key, int y, int h, u16 color) {
    if (!g_gl.raster_ok || s_ablate == 1) return;
    flush_drawing(SITE_WIDE);
    clear_columns(key, 0, g_targets->wide.width, y, h, color);
}

void glb_wide_clear_margins(int key, int y, int h, u16 color, int sides) {
    const GlWide& w = g_targets->wide;
    if (!g_gl.raster_ok || s_ablate == 1 || w.margin <= 0 || w.inner() <= 0) return;
    flush_drawing(SITE_WIDE);
    if (sides & 1) clear_columns(key, 0, w.margin, y, h, color);
    if (sides & 2) clear_columns(key, w.width - w.margin, w.margin, y, h, color);
}

// --- The middle ---

void wide_blit_center(int index) {
    if (index < 0 || !wide_shows_vram()) return;
    GlWideSlot& slot = g_targets->wide.slots[index];
    if (g_gl.hiw) hiw_ensure(slot.base, slot.base + g_targets->wide.inner());
    copy_vram(slot);
}

void wide_update(const VramRect& rect) {
    if (wide_shows_vram()) return;
    for (GlWideSlot& slot : g_targets->wide.slots)
        if (slot.fbo) copy_vram(slot, rect);
}

VramRect wide_drawn_over(const VramRect& box) {
    const GlWide& w = g_targets->wide;
    const VramRect& area = g_draw.rules.area;
    return w.current < 0 ? box.clipped(area) : w.drawn_over(box, area, wide_rules());
}

// --- Reading back ---

static u32 read_rows(int index, int y, int rows, u32* out, size_t pitch, bool keeps_mask = false) {
    const GlWideSlot& slot = g_targets->wide.slots[index];
    const int s = slot.scale, w = g_targets->wide.width * s;
    y = std::max(y * s, 0);
    rows = std::min(rows, VRAM_H * s - y);
    if (rows <= 0) return 0;
    p_glBindFramebuffer(GL_FRAMEBUFFER, slot.fbo);
    p_glPixelStorei(GL_PACK_ROW_LENGTH, GLint(pitch / sizeof(u32)));
    p_glReadPixels(0, y, w, rows, GL_BGRA, GL_UNSIGNED_BYTE, out);
    p_glPixelStorei(GL_PACK_ROW_LENGTH, 0);
    for (int i = 0; i < rows; i++)
        for (int x = 0; x < w; x++) {
            u32& pixel = out[size_t(i) * pitch / sizeof(u32) + size_t(x)];
            pixel = full_color(pixel) & (keeps_mask ? pixel | 0xFFFFFF : ~0u);
        }
    return u32(w) * u32(rows);
}

static int complete_picture(int key) {
    const int slot = g_gl.raster_ok ? find_slot(key) : -1;
    if (slot < 0) return -1;
    flush_drawing(SITE_WIDE);
    flush_cpu_upload();
    wide_blit_center(slot);
    return slot;
}

u32 glb_render_wide_display(u32* out, u32 pitch, int key, int y, int h) {
    const int slot = complete_picture(key), scale = slot < 0 ? 0 : g_targets->wide.slots[slot].scale;
    if (!scale || pitch != u32(g_targets->wide.width * scale) * sizeof(u32)) return 0;
    return read_rows(slot, y, h * scale, out, pitch);
}

u32 glb_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key) {
    const int slot = complete_picture(key);
    if (slot < 0) return 0;
    const u32 w = u32(g_targets->wide.width * g_targets->wide.slots[slot].scale),
              all = u32(VRAM_H * g_targets->wide.slots[slot].scale);
    const u32 rows = std::min(all, capacity / w);
    if (!rows) return 0;
    if (width) *width = int(w);
    if (height) *height = int(rows);
    return read_rows(slot, 0, int(rows), out, w * sizeof(u32), true);
}

// --- Pictures within pictures ---

void glb_wide_feedback_rect(int key, int sx, int sy, const GpuShape& rect) {
    const int dx = rect.corner[0].x, dy = rect.corner[0].y, w = rect.corner[1].x - dx, h = rect.corner[1].y - dy;
    const u32 color = rect.corner[0].color;
    GlWide& wide = g_targets->wide;
    const int from = find_slot(key);
    if (!g_gl.raster_ok || wide.current < 0 || from < 0 || from == wide.current || w <= 0 || h <= 0) return;
    flush_drawing(SITE_WIDE);
    GLuint& program = g_gl.feedback_prog;
    if (!program) program = build_program(FEEDBACK_VERTEX, FEEDBACK_FRAGMENT);
    if (!program) return;
    const auto uniform = [](const char* name) { return p_glGetUniformLocation(program, name); };
    const int to_x = dx + wide_xoff(), from_x = sx + wide.at(key).offset();

    use_rules(rect.rules);
    const Place place = draw_place({});
    begin_place(place);
    p_glUseProgram(program);
    p_glUniform4f(uniform("u_rect"), float(to_x), float(dy), float(to_x + w), float(dy + h));
    p_glUniform2f(uniform("u_size"), float(wide.width), float(VRAM_H));
    p_glUniform1f(uniform("u_dst_scale"), float(place.scale));
    p_glUniform2f(uniform("u_src_delta"), float(from_x - to_x), float(sy - dy));
    p_glUniform3f(uniform("u_mod"), float(color & 0xFF), float(color >> 8 & 0xFF), float(color >> 16 & 0xFF));
    p_glUniform1i(uniform("u_raw"), rect.raw);
    p_glUniform1i(uniform("u_accurate"), g_draw.accurate_blend);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, wide.slots[from].tex);
    p_glBindVertexArray(g_gl.empty_vao);
    if (rect.rules.blending >= 0) apply_psx_blend(rect.rules.blending);
    p_glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    gl_reset_state();
    wide.slots[wide.current].stencil_stale.add(vram_rect(to_x, dy, w, h).clipped(place.clip));
}

// --- Settings and counts ---

int gl_renderer_set_wide_fast(int on) {
    gl_enter("set_wide_fast");
    return s_fast = on != 0;
}
int gl_renderer_get_wide_fast() { return s_fast; }

void gl_renderer_set_ws_ablate(int level) {
    gl_enter("set_ws_ablate");
    s_ablate = level >= 0 && level <= 2 ? level : 0;
}
int gl_renderer_get_ws_ablate() { return s_ablate; }

void gl_renderer_note_wide_triangle_recovery(int kept) { s_recovered += kept != 0 && g_guest_targets.wide.width > 0; }
u64 gl_renderer_wide_triangle_recovery_count() { return s_recovered; }
