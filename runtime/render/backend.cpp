// The gr_ functions: each passes its arguments to the selected table, and skips operations that are null there.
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

// --- Choosing ---

// Each renderer has a function that returns its table, or null if the host can't run it.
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
    sw_set_faithful_authority(s_code == GR_VULKAN); // with Vulkan, only the guest sees what the software renderer draws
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

// --- Settings ---

static int s_wanted_scale = 1;
void gr_set_scale(int scale) {
    s_wanted_scale = scale;
    s_table->set_scale(scale);
}
int gr_wanted_scale() { return s_wanted_scale; }
int gr_scale() { return s_table->scale(); }
int gr_set_texture_filter(int mode) { return s_table->set_texture_filter(mode); }
int gr_texture_filter() { return s_table->texture_filter(); }

// --- Drawing ---

void gr_fill_rect(int x, int y, int w, int h, u16 color) {
    s_table->fill_rect(x, y, w, h, color);
    if (gpu_hd_textures_active()) note_vram(TEXTURES_CHANGED, x, y, w, h);
}
void gr_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask) {
    if (!gpu_hd_textures_active()) return s_table->copy_rect(sx, sy, dx, dy, w, h, mask);
    note_vram(TEXTURES_COPY_BEGINS, dx, dy, w, h, sx, sy);
    s_table->copy_rect(sx, sy, dx, dy, w, h, mask);
    note_vram(TEXTURES_COPY_ENDED, 0, 0, 0, 0);
}
void gr_draw(const GpuShape& shape) {
    if (shape.kind == GpuShape::RECTANGLE && !shape.box().valid()) return;
    s_table->draw(shape);
    if (gpu_hd_textures_active()) note_drawn(shape);
}

// --- Video memory and scan-out ---

u32 gr_render_display(u32* out, u32 pitch, int x, int y, int w, int h) {
    return s_table->render_display(out, pitch, x, y, w, h);
}
u32 gr_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h) {
    return s_table->render_display_hires(out, pitch, x, y, w, h);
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

// --- Wide surfaces ---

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
void gr_wide_feedback_rect(int key, int sx, int sy, const GpuShape& rect) {
    if (s_table->wide_feedback_rect) s_table->wide_feedback_rect(key, sx, sy, rect);
}
