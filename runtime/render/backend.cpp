// The gr_ functions: each hands its arguments to the selected table, past operations that the table leaves out.
#include "runtime/render/backend.h"

#include "runtime/opengl/gl_renderer.h"
#include "runtime/render/features.h"
#include "runtime/render/soft_thread.h"
#include "runtime/render/software.h"
#include "runtime/render/texture_notes.h"
#include "runtime/vulkan/vk_renderer.h"

#include <cstdio>

static const GpuBackend* s_table = &SW_BACKEND;
static const GpuBackendExtras* s_extras;
static constexpr GpuFeatures SW_FEATURES = {.most_scale = SW_MOST_SCALE};
static int s_code = GR_SOFTWARE;

// --- choosing ---

// Each renderer brings a function that answers with its table, or null when the host can't run it.
static const struct {
    int code;
    const char* name;
    const GpuBackend* (*table)();
    const GpuBackendExtras* extras;
    const GpuFeatures* features;
} RENDERERS[] = {{GR_OPENGL, "opengl", gl_backend_get, &GL_EXTRAS, &GL_FEATURES},
                 {GR_VULKAN, "vulkan", vk_backend_get, nullptr, &VK_FEATURES}};

void gr_set_backend(int code) {
    soft_thread_stop(); // renderers with a thread start their own
    s_code = GR_SOFTWARE;
    s_extras = nullptr;
    for (const auto& renderer : RENDERERS) {
        if (renderer.code != code) continue;
        if (const GpuBackend* table = renderer.table ? renderer.table() : nullptr) {
            s_table = table;
            s_extras = renderer.extras;
            s_code = code;
            std::printf("psxtovel: renderer = %s (%s)\n", renderer.name, table->name);
        } else {
            std::printf("psxtovel: renderer = %s requested but unavailable — falling back to software\n", renderer.name);
        }
    }
    sw_set_faithful_authority(s_code == GR_VULKAN); // only the guest sees what it draws then
    if (s_code == GR_SOFTWARE) s_table = soft_thread_start();
}

void gr_refresh_backend() {
    for (const auto& renderer : RENDERERS)
        if (renderer.code == s_code) s_table = renderer.table();
}

int gr_backend() { return s_code; }
const GpuBackendExtras* gr_extras() { return s_extras; }

const GpuFeatures& gr_features_of(int code) {
    for (const auto& renderer : RENDERERS)
        if (renderer.code == code) return *renderer.features;
    return SW_FEATURES;
}
const GpuFeatures& gr_features() { return gr_features_of(s_code); }

void gr_finish() { soft_thread_finish(); }

void gr_init(u16* vram) {
    gpu_hd_textures_set_vram(vram);
    s_table->init(vram);
}

// --- settings ---

static int s_wanted_scale = 1;
void gr_set_scale(int scale) {
    s_wanted_scale = scale;
    s_table->set_scale(scale);
}
int gr_wanted_scale() { return s_wanted_scale; }
int gr_scale() { return s_table->scale(); }
int gr_set_texture_filter(int mode) { return s_table->set_texture_filter(mode); }
int gr_texture_filter() { return s_table->texture_filter(); }
void gr_set_semi_transparency(int enabled, int mode) {
    g_texture_notes.semi = enabled != 0;
    s_table->set_semi_transparency(enabled, mode);
}
void gr_set_mask_bits(int set_mask, int check_mask) { s_table->set_mask_bits(set_mask, check_mask); }
void gr_set_texture_window(u32 word) {
    g_texture_notes.window = word;
    s_table->set_texture_window(word);
}
void gr_set_color_modulation(u8 r, u8 g, u8 b, int raw) { s_table->set_color_modulation(r, g, b, raw); }
void gr_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2) {
    if (s_table->set_precise_triangle) s_table->set_precise_triangle(enable, x0, y0, x1, y1, x2, y2);
}
void gr_set_perspective_triangle(int enable, float w0, float w1, float w2) {
    g_texture_notes.perspective = enable != 0;
    if (s_table->set_perspective_triangle) s_table->set_perspective_triangle(enable, w0, w1, w2);
}
void gr_set_depth_triangle(int enable, float z0, float z1, float z2) {
    if (s_table->set_depth_triangle) s_table->set_depth_triangle(enable, z0, z1, z2);
}
void gr_set_dither(int enable) {
    if (s_table->set_dither) s_table->set_dither(enable);
}
void gr_set_draw_area(int x1, int y1, int x2, int y2) { s_table->set_draw_area(x1, y1, x2, y2); }
void gr_get_draw_area(int* x1, int* y1, int* x2, int* y2) { s_table->get_draw_area(x1, y1, x2, y2); }
void gr_set_draw_offset(int x, int y) { s_table->set_draw_offset(x, y); }

// --- drawing ---

void gr_fill_rect(int x, int y, int w, int h, u16 color) {
    s_table->fill_rect(x, y, w, h, color);
    if (gpu_hd_textures_active()) note_vram(TEXTURES_CHANGED, x, y, w, h);
}
void gr_copy_rect(int sx, int sy, int dx, int dy, int w, int h) {
    if (!gpu_hd_textures_active()) return s_table->copy_rect(sx, sy, dx, dy, w, h);
    note_vram(TEXTURES_COPY_BEGINS, dx, dy, w, h, sx, sy);
    s_table->copy_rect(sx, sy, dx, dy, w, h);
    note_vram(TEXTURES_COPY_ENDED, 0, 0, 0, 0);
}
void gr_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color) {
    s_table->draw_flat_triangle(x0, y0, x1, y1, x2, y2, color);
    if (gpu_hd_textures_active()) note_triangle(x0, y0, x1, y1, x2, y2);
}
void gr_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2) {
    s_table->draw_gouraud_triangle(x0, y0, c0, x1, y1, c1, x2, y2, c2);
    if (gpu_hd_textures_active()) note_triangle(x0, y0, x1, y1, x2, y2);
}
void gr_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                               u16 clut_x, u16 clut_y, u16 texpage) {
    s_table->draw_textured_triangle(x0, y0, u0, v0, x1, y1, u1, v1, x2, y2, u2, v2, clut_x, clut_y, texpage);
    if (gpu_hd_textures_active())
        note_textured_triangle({x0, x1, x2}, {y0, y1, y2}, {u0, u1, u2}, {v0, v1, v2}, clut_x, clut_y, texpage);
}
void gr_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                      int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw) {
    s_table->draw_shaded_textured_triangle(x0, y0, u0, v0, c0, x1, y1, u1, v1, c1, x2, y2, u2, v2, c2, clut_x, clut_y, texpage,
                                           raw);
    if (gpu_hd_textures_active())
        note_textured_triangle({x0, x1, x2}, {y0, y1, y2}, {u0, u1, u2}, {v0, v1, v2}, clut_x, clut_y, texpage);
}
void gr_draw_flat_rect(int x, int y, int w, int h, u16 color) {
    s_table->draw_flat_rect(x, y, w, h, color);
    if (gpu_hd_textures_active()) note_drawn(x, y, x + w - 1, y + h - 1);
}
void gr_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage) {
    s_table->draw_textured_rect(x, y, w, h, u0, v0, clut_x, clut_y, texpage);
    if (gpu_hd_textures_active()) note_textured_rect(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage);
}
void gr_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                  u16 texpage) {
    s_table->draw_textured_rect_scaled(x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, texpage);
    if (gpu_hd_textures_active()) note_textured_rect(x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, texpage);
}
void gr_draw_line(int x0, int y0, int x1, int y1, u16 color) {
    s_table->draw_line(x0, y0, x1, y1, color);
    if (gpu_hd_textures_active()) note_line(x0, y0, x1, y1);
}
void gr_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    s_table->draw_shaded_line(x0, y0, c0, x1, y1, c1);
    if (gpu_hd_textures_active()) note_line(x0, y0, x1, y1);
}

// --- video memory and scan-out ---

u32 gr_render_display(u32* out, u32 pitch, int x, int y, int w, int h) {
    return s_table->render_display(out, pitch, x, y, w, h);
}
u32 gr_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h) {
    return s_table->render_display_hires(out, pitch, x, y, w, h);
}
void gr_vram_write(int x, int y, u16 value) {
    s_table->vram_write(x, y, value);
    if (gpu_hd_textures_active()) note_vram(TEXTURES_CHANGED, x, y, 1, 1);
}
u16 gr_vram_read(int x, int y) { return s_table->vram_read(x, y); }
void gr_vram_transfer_in(int x, int y, int w, int h, const u16* src) {
    if (!gpu_hd_textures_active()) return s_table->vram_transfer_in(x, y, w, h, src);
    note_vram(TEXTURES_UPLOAD_BEGINS, x, y, w, h);
    s_table->vram_transfer_in(x, y, w, h, src);
    note_vram(TEXTURES_UPLOADED, x, y, w, h);
}
void gr_vram_transfer_out(int x, int y, int w, int h, u16* dst) { s_table->vram_transfer_out(x, y, w, h, dst); }
void gr_vram_upload_begin(int, int, int, int) { gr_vram_upload_set_open(1); }
void gr_vram_upload_set_open(int open) {
    if (s_table->vram_upload_open) s_table->vram_upload_open(open != 0);
}

void note_vram(TextureNote note, int x, int y, int w, int h, int sx, int sy) {
    gr_finish();
    const auto tell = s_table->hd_texture_note ? s_table->hd_texture_note : texture_note_arrived;
    tell(note, x, y, w, h, sx, sy);
}

// --- wide surfaces ---

int gr_wide_supported() { return s_table->render_wide_display != nullptr; }
void gr_wide_configure(int width, int margin) {
    if (s_table->wide_configure) s_table->wide_configure(width, margin);
}
void gr_wide_set_view(int enabled, int shift, int pad_left, int pad_right) {
    if (s_table->wide_set_view) s_table->wide_set_view(enabled, shift, pad_left, pad_right);
}
void* gr_wide_set_target(int key) { return s_table->wide_set_target ? s_table->wide_set_target(key) : nullptr; }
void gr_wide_disable_target() {
    if (s_table->wide_disable_target) s_table->wide_disable_target();
}
void gr_wide_clear(int key, int y, int h, u16 color) {
    if (s_table->wide_clear) s_table->wide_clear(key, y, h, color);
}
void gr_wide_clear_margins(int key, int y, int h, u16 color, int sides) {
    if (s_table->wide_clear_margins) s_table->wide_clear_margins(key, y, h, color, sides);
}
u32 gr_render_wide_display(u32* out, u32 pitch, int key, int y, int h) {
    return s_table->render_wide_display ? s_table->render_wide_display(out, pitch, key, y, h) : 0;
}
u32 gr_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key) {
    return s_table->wide_dump_full ? s_table->wide_dump_full(out, capacity, width, height, key) : 0;
}
void gr_wide_feedback_rect(int key, int sx, int sy, int dx, int dy, int w, int h, u8 r, u8 g, u8 b, int raw, int semi_mode) {
    if (s_table->wide_feedback_rect) s_table->wide_feedback_rect(key, sx, sy, dx, dy, w, h, r, g, b, raw, semi_mode);
}
