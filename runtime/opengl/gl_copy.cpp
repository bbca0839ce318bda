// Fills and copies areas of VRAM, converts surfaces back to the console's words, and updates stencils from the mask bits of the
// colors.
#include "common/log.h"
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"

static GLuint s_pack_prog, s_stencil_prog;
static GLint s_pack_scale, s_stencil_off;

bool make_copy_programs() {
    s_pack_prog = build_program(GLSL_WHOLE_VIEWPORT, PACK_FRAGMENT);
    s_stencil_prog = build_program(GLSL_WHOLE_VIEWPORT, STENCIL_FRAGMENT);
    if (!s_pack_prog || !s_stencil_prog) return false;
    s_pack_scale = p_glGetUniformLocation(s_pack_prog, "u_scale");
    s_stencil_off = p_glGetUniformLocation(s_stencil_prog, "u_off");
    return true;
}

static void draw_whole_viewport(GLuint program, GLuint source) {
    p_glUseProgram(program);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, source);
    p_glBindVertexArray(g_gl.empty_vao);
    p_glDrawArrays(GL_TRIANGLES, 0, 3);
}

void pack_surface(const VramRect& rect) {
    begin_place({g_gl.raw_fbo, VRAM_W, 1, 0, rect});
    p_glUseProgram(s_pack_prog);
    p_glUniform1i(s_pack_scale, g_targets->vram.scale);
    draw_whole_viewport(s_pack_prog, g_targets->vram.tex);
    gl_reset_state();
}

// --- The scratch texture ---

bool scratch_grow(int w, int h) {
    GlRenderer& g = g_gl;
    if (w <= g.scratch_w && h <= g.scratch_h) return true;
    const int new_w = std::max(w, g.scratch_w), new_h = std::max(h, g.scratch_h);
    const auto allocate = [](int width, int height) {
        drain_errors();
        p_glActiveTexture(GL_TEXTURE0);
        p_glBindTexture(GL_TEXTURE_2D, g_gl.scratch_tex);
        p_glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        return p_glGetError() == GL_NO_ERROR;
    };
    if (!g.max_dim || std::max(new_w, new_h) <= g.max_dim) {
        if (allocate(new_w, new_h)) {
            g.scratch_w = new_w, g.scratch_h = new_h;
            return true;
        }
        allocate(g.scratch_w, g.scratch_h);
    }
    static bool s_said;
    if (!s_said)
        log_info("GL copy/stencil scratch %dx%d refused (GPU limit %d); kept at %dx%d", new_w, new_h, g.max_dim, g.scratch_w,
                 g.scratch_h);
    s_said = true;
    return false;
}

static void copy_to_scratch(GLuint fbo, int x, int y, int w, int h, int to_x = 0, int to_y = 0) {
    p_glDisable(GL_SCISSOR_TEST);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, g_gl.scratch_fbo);
    p_glBlitFramebuffer(x, y, x + w, y + h, to_x, to_y, to_x + w, to_y + h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

// --- Fill: regardless of mask bits, which it clears ---

void clear_place(const Place& place, const VramRect& rect, const float rgba[4]) {
    begin_place(place);
    clip_place(place, VramRect{rect.x0 + place.xoff, rect.y0, rect.x1 + place.xoff, rect.y1}.clipped(place.clip));
    p_glClearColor(rgba[0], rgba[1], rgba[2], rgba[3]);
    p_glClearStencil(rgba[3] != 0);
    p_glStencilMask(0xFF);
    p_glClear(GL_COLOR_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
}

void surface_color(u16 color, float rgba[4]) {
    const float step = g_draw.accurate_blend ? 8.0f / 255 : 1.0f / 31;
    for (int i = 0; i < 3; i++) rgba[i] = float((color >> i * 5) & 31) * step;
    rgba[3] = color & 0x8000 ? 1 : 0;
}

static void fill_on_card(int x, int y, int w, int h, u16 color) {
    if (w < 1 || h < 1) return;
    flush_drawing(SITE_FILL);
    flush_cpu_upload();
    float rgba[4];
    surface_color(color & 0x7FFF, rgba);
    each_part(x, y, w, h, [&](const VramRect& part) {
        clear_place(whole_place(g_targets->vram), part, rgba);
        each_tile([&](const Place& tile) { clear_place(tile, part, rgba); });
        mark_gpu_written(part);
        coh_record(COH_FILL, part);
        wide_update(part);
    });
    gl_reset_state();
}

void glb_fill_rect(int x, int y, int w, int h, u16 color) {
    if (pass_refuses("fill", vram_rect(x, y, w, h))) return;
    if (g_depth_used) depth_request_clear(2);
    draw_both([&] { fill_on_card(x, y, w, h, color); }, [&] { sw_fill_rect(x, y, w, h, color); });
}

// --- Copy ---

static PendingCopies s_copies;

void make_copies() {
    const std::vector<VramCopy> copies = s_copies.take();
    if (copies.empty()) return;
    const int s = g_targets->vram.scale;
    int w = 0, h = 0;
    for (const VramCopy& c : copies) w = std::max(w, c.left + c.w), h = std::max(h, c.h);
    if (!scratch_grow(w * s, h * s)) return;
    drain_queue();
    for (const VramCopy& c : copies)
        c.each_source([&](const VramRect& part, int x, int y) {
            copy_to_scratch(g_targets->vram.fbo, part.x0 * s, part.y0 * s, part.width() * s, part.height() * s,
                            (c.left + x) * s, y * s);
        });
    std::vector<BlitRect> rects;
    for (const VramCopy& c : copies)
        c.each_destination([&](const VramRect& part, int x, int y) {
            rects.push_back({part, (c.left + x - part.x0) * s, (y - part.y0) * s, copy_repeat(c, c.left)});
        });
    const Place place = whole_place(g_targets->vram);
    begin_place(place);
    const bool repeats = std::any_of(copies.begin(), copies.end(), [](const VramCopy& c) { return c.repeats(); });
    const bool stencil_waits = copies[0].stencil_waits();
    draw_blit(place, {g_gl.scratch_tex, 1, copies[0].mask_set, copies[0].mask_check, repeats, stencil_waits}, rects);
    if (stencil_waits)
        for (const BlitRect& r : rects) g_targets->stencil_stale.add(r.to);
    if (g_targets->tiles.count)
        for (const VramCopy& c : copies) copy_between_tiles(c);
    for (const BlitRect& r : rects) wide_update(r.to);
    gl_reset_state();
}

static void copy_on_card(const VramCopy& copy) {
    if (copy.w < 1 || copy.h < 1) return;
    flush_cpu_upload();
    flush_flat(SITE_COPY);
    flush_textured(SITE_COPY);
    const int columns = g_gl.scratch_w / g_targets->vram.scale;
    if (!s_copies.add(copy, columns)) {
        make_copies();
        s_copies.add(copy, columns);
    }
    copy.each_source([](const VramRect& part, int, int) { coh_record(COH_COPY_SOURCE, part); });
    copy.each_destination([](const VramRect& part, int, int) {
        mark_gpu_written(part);
        coh_record(COH_COPY, part);
    });
}

void glb_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask) {
    if (pass_refuses("copy", vram_rect(dx, dy, w, h))) return;
    draw_both(
        [&] {
            use_mask(mask);
            copy_on_card({sx, sy, dx, dy, w, h, mask.set, mask.check});
        },
        [&] { sw_copy_rect(sx, sy, dx, dy, w, h, mask); });
}

// --- Mask bits into stencils ---

// Copies the mask bits of an area from the colors to the stencil. This is done piece by piece, so that a small scratch texture
// is enough.
void rebuild_stencil(const Place& place, const VramRect& rect) {
    const VramRect all = VramRect{rect.x0 + place.xoff, rect.y0, rect.x1 + place.xoff, rect.y1}.clipped(place.clip);
    if (!all.valid()) return;
    const int s = place.scale, piece = std::max(2048 / s, 1);
    const int w = std::min(all.width(), piece), h = std::min(all.height(), piece);
    if (!scratch_grow(w * s, h * s)) return;
    for (int y = all.y0; y <= all.y1; y += h)
        for (int x = all.x0; x <= all.x1; x += w) {
            const VramRect part = vram_rect(x, y, w, h).clipped(all);
            copy_to_scratch(place.fbo, x * s, y * s, part.width() * s, part.height() * s);
            begin_place(place);
            clip_place(place, part);
            p_glDisable(GL_BLEND);
            mask_stencil(false, true);
            p_glClearStencil(0);
            p_glClear(GL_STENCIL_BUFFER_BIT);
            p_glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
            p_glUseProgram(s_stencil_prog);
            p_glUniform2i(s_stencil_off, x * s, y * s);
            draw_whole_viewport(s_stencil_prog, g_gl.scratch_tex);
            p_glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        }
    gl_reset_state();
}

void rebuild_mask_stencils() {
    drain_queue();
    if (g_targets->stencil_stale.valid()) {
        rebuild_stencil(whole_place(g_targets->vram), g_targets->stencil_stale);
        each_tile([](const Place& tile) { rebuild_stencil(tile, g_targets->stencil_stale); });
        g_targets->stencil_stale = {};
    }
    rebuild_wide_stencils();
}
