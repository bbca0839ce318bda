// Saves and restores the GPU's state, for savestates and for frames that are drawn twice.
#include "common/bytes.h"
#include "runtime/gpu/gpu_local.h"

#include <cstring>
#include <initializer_list>

// --- The savestate section ---

static void texture_word(ByteWriter& out, const GpuState& g) { out.put_u32(g.texture_disable | g.flip_x << 1 | g.flip_y << 2); }
static void texture_word(ByteReader& in, GpuState& g) {
    const u32 word = in.get_u32();
    g.texture_disable = word & ~6u;
    g.flip_x = word >> 1 & 1;
    g.flip_y = word >> 2 & 1;
}

// d24_present_hold and d24_present_skip share a word. Older savestates don't have the flag SKIP_IS_TOLD. In these, the picture
// is skipped if any other bit is set.
static constexpr u32 HOLD = 0xFF, SKIP = 1 << 8, SKIP_IS_TOLD = 1 << 9;

static void present_word(ByteWriter& out, const GpuState& g) {
    out.put_u32((u32(g.d24_present_hold) & HOLD) | (g.d24_present_skip ? SKIP : 0) | SKIP_IS_TOLD);
}
static void present_word(ByteReader& in, GpuState& g) {
    const u32 word = in.get_u32();
    g.d24_present_hold = i8(word & HOLD);
    g.d24_present_skip = (word & (word & SKIP_IS_TOLD ? SKIP : HOLD | SKIP)) != 0;
}

// The format has only 15 bits for each of a polyline's colors. The lowest three bits of each channel are stored in the word
// with the blending.
static constexpr u32 FINE = 0x070707;

static void polyline(ByteWriter& out, const GpuState& g) {
    out.put_u16(color15(g.polyline_color));
    out.value(g.polyline_prev_x), out.value(g.polyline_prev_y);
    out.put_u16(color15(g.polyline_prev_c));
    out.put_u32(g.polyline_semi_trans | (g.polyline_color & FINE) << 1 | (g.polyline_prev_c & FINE) << 4);
    out.value(g.polyline_has_prev);
}
static void polyline(ByteReader& in, GpuState& g) {
    const u32 color = color24(in.get_u16());
    in.value(g.polyline_prev_x), in.value(g.polyline_prev_y);
    const u32 before = color24(in.get_u16()), word = in.get_u32();
    g.polyline_color = color | (word >> 1 & FINE);
    g.polyline_prev_c = before | (word >> 4 & FINE);
    g.polyline_semi_trans = word & ~(FINE << 1 | FINE << 4);
    in.value(g.polyline_has_prev);
}

template <typename Io, typename State> static void fields(Io& io, State& g) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(g.texpage_x, g.texpage_y, g.semi_transparency, g.texpage_colors, g.dither_enabled, g.draw_to_display);
    texture_word(io, g);
    each(g.texture_window_value, g.set_mask_bit, g.check_mask_bit, g.interlace_field, g.reverse_flag, g.draw_area_left,
         g.draw_area_top, g.draw_area_right, g.draw_area_bottom, g.draw_offset_x, g.draw_offset_y);
    each(g.hres1, g.hres2, g.vres, g.video_mode, g.display_depth, g.vertical_interlace, g.display_disabled, g.irq1_flag,
         g.dma_direction, g.lcf, g.display_area_x, g.display_area_y, g.h_display_x1, g.h_display_x2, g.v_display_y1,
         g.v_display_y2, g.gpuread_latch);
    each(g.gp0_state, g.gp0_cmd_buf, g.gp0_words_collected, g.gp0_words_needed, g.gp0_next_source_addr, g.gp0_cmd_source_addr);
    polyline(io, g);
    each(g.vram_write_x, g.vram_write_y, g.vram_write_w, g.vram_write_h, g.vram_write_col, g.vram_write_row,
         g.vram_write_remaining);
    each(g.vram_read_active, g.vram_read_x, g.vram_read_y, g.vram_read_w, g.vram_read_h, g.vram_read_col, g.vram_read_row);
    io.value(g.d24_upload_x1);
    present_word(io, g);
    io.value(g.d24_prev_disp_h);
}

// --- Validation ---

static bool registers_are_valid(const GpuState& g) {
    for (u32 flag : {g.texpage_y, g.dither_enabled, g.draw_to_display, g.texture_disable, g.set_mask_bit, g.check_mask_bit,
                     g.interlace_field, g.reverse_flag, g.hres2, g.vres, g.video_mode, g.display_depth, g.vertical_interlace,
                     g.display_disabled, g.irq1_flag, g.lcf})
        if (flag > 1) return false;
    for (u32 ten_bits : {g.draw_area_left, g.draw_area_top, g.draw_area_right, g.draw_area_bottom, g.display_area_x,
                         g.v_display_y1, g.v_display_y2, g.d24_prev_disp_h})
        if (ten_bits > 1023) return false;
    for (i32 offset : {g.draw_offset_x, g.draw_offset_y})
        if (offset < -1024 || offset > 1023) return false;
    return g.texpage_x < 16 && g.semi_transparency < 4 && g.texpage_colors < 4 && g.hres1 < 4 && g.dma_direction < 4 &&
           g.texture_window_value < 1 << 20 && g.display_area_y < VRAM_H && g.h_display_x1 < 4096 && g.h_display_x2 < 4096 &&
           g.d24_upload_x1 <= VRAM_W;
}

namespace {

struct Transfer {
    u32 x, y, w, h, col, row;
    bool is_valid(bool active) const {
        const bool inside = x < VRAM_W && y < VRAM_H && w <= VRAM_W && h <= VRAM_H;
        return inside && (!active || (col < w && row < h));
    }
};

} // namespace

static bool command_is_valid(const GpuState& g) {
    const i32 words = gpu_gp0_command_word_count(u8(g.gp0_cmd_buf[0] >> 24));
    switch (g.gp0_state) {
    case GP0_PARAMETER: return g.gp0_words_needed == words && g.gp0_words_collected > 0 && g.gp0_words_collected < words;
    case GP0_FLAT_POLYLINE:
    case GP0_SHADED_POLYLINE: return g.polyline_semi_trans < 2 && u32(g.polyline_has_prev) < 4;
    default: return g.gp0_state <= GP0_UPLOAD;
    }
}

// Returns whether this can be the previous vertex of a polyline, which includes the drawing offset. In a wider picture, x has
// up to 16 bits (g_ws_full_x).
static bool is_vertex(i32 x, i32 y) { return x >= -33792 && x < 33792 && y >= -2048 && y < 2048; }

static bool parse(const u8* data, u32 size, GpuState& g) {
    ByteReader in(data, size);
    g = {};
    fields(in, g);
    const Transfer upload = {g.vram_write_x, g.vram_write_y,   g.vram_write_w,
                             g.vram_write_h, g.vram_write_col, g.vram_write_row};
    const Transfer download = {g.vram_read_x, g.vram_read_y, g.vram_read_w, g.vram_read_h, g.vram_read_col, g.vram_read_row};
    return in.finished() && registers_are_valid(g) && command_is_valid(g) && is_vertex(g.polyline_prev_x, g.polyline_prev_y) &&
           upload.is_valid(g.gp0_state == GP0_UPLOAD) && g.vram_read_active < 2 && download.is_valid(g.vram_read_active);
}

// --- Writing and reading ---

static u32 write_fields(u8* out, u32 capacity) {
    ByteWriter writer(out, capacity);
    fields(writer, g_gpu);
    return u32(writer.size());
}

u32 gpu_snapshot_bytes() { return write_fields(nullptr, 0); }
void gpu_snapshot_write(u8* out) { write_fields(out, ~0u); }
bool gpu_snapshot_validate(const u8* data, u32 size) {
    GpuState scratch;
    return parse(data, size, scratch);
}

bool gpu_snapshot_read(const u8* data, u32 size) {
    GpuState loaded;
    if (!parse(data, size, loaded)) return false;
    g_gpu = loaded;
    gpu_update_timing();
    ws_state_was_loaded();
    return true;
}

// --- VRAM ---

u16* gpu_get_vram() {
    gr_finish();
    u16* vram = g_vram;
    if (gr_backend() != GR_SOFTWARE) {
        static u16 s_fetched[VRAM_PIXELS];
        vram = s_fetched;
        gr_vram_transfer_out(0, 0, VRAM_W, VRAM_H, vram);
    }
    if (g_gpu.gp0_state == GP0_UPLOAD) gp0_add_upload(vram);
    return vram;
}

const u8* gpu_vram_snapshot() { return reinterpret_cast<const u8*>(gpu_get_vram()); }

void gpu_use_renderer(int code) {
    if (const u16* vram = gpu_get_vram(); vram != g_vram) memcpy(g_vram, vram, sizeof g_vram);
    gr_set_backend(code);
    gr_init(g_vram);
    gr_set_scale(gr_wanted_scale());
    gpu_vram_snapshot_read(reinterpret_cast<const u8*>(g_vram));
}

void gpu_vram_snapshot_read(const u8* pixels) {
    gr_finish();
    memmove(g_vram, pixels, sizeof g_vram);
    gr_vram_transfer_in(0, 0, VRAM_W, VRAM_H, g_vram); // with the software renderer, this copies g_vram onto itself
    gp0_resume_upload();
}

// --- Drawing a frame twice ---

static GpuState s_checkpoint;
static WidescreenMoment s_checkpoint_wide;
static bool s_has_checkpoint;

void gpu_pass_checkpoint_save() {
    s_checkpoint = g_gpu;
    ws_note_moment(s_checkpoint_wide);
    s_has_checkpoint = true;
}

void gpu_pass_checkpoint_restore() {
    if (!s_has_checkpoint) return;
    s_has_checkpoint = false;
    g_gpu = s_checkpoint;
    ws_return_to(s_checkpoint_wide);
}
