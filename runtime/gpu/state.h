// The GPU's whole state in one record, except for VRAM. Code that saves, restores or compares the GPU copies this record, so
// that it can't miss anything.
#pragma once

#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/gpu.h"
#include "runtime/render/shape.h"

constexpr u32 NO_SOURCE = 0xFFFFFFFF; // source of commands whose guest address isn't known
constexpr i32 D24_CHANGED_RECENTLY = -10;

// What the next word on the drawing port will be.
enum Gp0State : u32 { GP0_COMMAND, GP0_PARAMETER, GP0_UPLOAD, GP0_FLAT_POLYLINE, GP0_SHADED_POLYLINE };

struct GpuState {
    // Draw mode
    u32 texpage_x, texpage_y; // in units of 64 pixels and of 256 lines
    u32 semi_transparency;
    u32 texpage_colors; // 0 for 4-bit, 1 for 8-bit, 2 and 3 for 15-bit
    u32 dither_enabled;
    u32 draw_to_display;
    u32 texture_disable;
    u32 flip_x, flip_y;       // set if rectangles show their texels from right to left, or from bottom to top
    u32 texture_window_value; // the word that the guest has written
    u32 set_mask_bit, check_mask_bit;
    u32 interlace_field; // the field being shown
    u32 reverse_flag;
    u32 draw_area_left, draw_area_top, draw_area_right, draw_area_bottom; // all edges are inclusive
    i32 draw_offset_x, draw_offset_y;

    // Display
    u32 hres1, hres2, vres;
    u32 video_mode; // 0 for NTSC, 1 for PAL
    u32 display_depth;
    u32 vertical_interlace;
    u32 display_disabled;
    u32 irq1_flag;
    u32 dma_direction;
    u32 lcf; // flips with every vertical blank
    u32 display_area_x, display_area_y;
    u32 h_display_x1, h_display_x2; // in ticks of the video clock
    u32 v_display_y1, v_display_y2; // in scan lines
    u32 gpuread_latch;

    // Drawing port
    u32 gp0_state;
    u32 gp0_cmd_buf[16];
    i32 gp0_words_collected, gp0_words_needed;
    u32 gp0_next_source_addr, gp0_cmd_source_addr; // guest addresses of the next word and of the current command

    u32 polyline_color, polyline_prev_c;
    i32 polyline_prev_x, polyline_prev_y;
    u32 polyline_semi_trans;
    // For flat polylines, the number of vertices so far, up to 2. For shaded ones, see shaded_polyline_word.
    i32 polyline_has_prev;

    u16 vram_write_x, vram_write_y, vram_write_w, vram_write_h, vram_write_col, vram_write_row;
    i32 vram_write_remaining; // number of words that the upload still needs
    u32 vram_read_active;
    u16 vram_read_x, vram_read_y, vram_read_w, vram_read_h, vram_read_col, vram_read_row;

    // How much of a 24-bit picture the guest has uploaded, and whether to hold it back
    u32 d24_upload_x1; // right edge of the uploaded part in VRAM columns, exclusive
    // Number of frames that are still held back. If negative, the number of frames until a change of height counts as a new
    // movie again.
    i32 d24_present_hold;
    i32 d24_present_skip;
    u32 d24_prev_disp_h;

    u32 gpustat_poll_count; // number of reads since the last vertical blank, modulo 1000
    u32 frame_pixels;       // number of pixels drawn since the last vertical blank; see frame_has_room
    GpuDrawOffsets draw_offsets;

    // The texture page, in the format of the drawing commands.
    u32 texpage() const { return texpage_x | texpage_y << 4 | semi_transparency << 5 | texpage_colors << 7; }
    void set_texpage(u32 word) {
        texpage_x = word & 15;
        texpage_y = word >> 4 & 1;
        semi_transparency = word >> 5 & 3;
        texpage_colors = word >> 7 & 3;
    }
    GpuMaskBits mask_bits() const { return {set_mask_bit != 0, check_mask_bit != 0}; }
    // The distance from one pixel's texel to the next in a rectangle.
    i32 texel_step_x() const { return flip_x ? -1 : 1; }
    i32 texel_step_y() const { return flip_y ? -1 : 1; }
};
extern GpuState g_gpu;
inline u32 gpu_opcode() { return g_gpu.gp0_cmd_buf[0] >> 24; } // opcode of the current command

// Returns the shape that a command draws with the current settings, except for its corners.
GpuShape gpu_shape(GpuShape::Kind kind, const u32* words);
