// The GPU's status, its control port and its reset.
#include "common/log.h"
#include "platform/environment.h"
#include "platform/memory.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/core/traps.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/dirty_rows.h"
#include "runtime/gpu/display.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/timeline.h"

#include <cstdio>
#include <utility>

GpuState g_gpu;
alignas(64) u16 g_vram[VRAM_PIXELS];

static u32 s_power_on_video_mode;

void gpu_unknown_command(const char* port_and_problem, u32 opcode, u32 word) {
    char message[96];
    std::snprintf(message, sizeof message, "GPU %s command 0x%02X (word 0x%08X)", port_and_problem, opcode, word);
    psx_fatal_halt(message, HALT_UNSUPPORTED);
}

// --- Start-up and reset ---

void gpu_update_timing() {
    psx_video_timing_set_pal(int(g_gpu.video_mode));
    psx_video_timing_set_dot(dot_ticks());
}

static void set_video_mode(u32 pal) {
    g_gpu.video_mode = pal;
    gpu_update_timing();
}

void gpu_set_power_on_video_mode(int pal) {
    s_power_on_video_mode = pal != 0;
    set_video_mode(s_power_on_video_mode);
}

void gpu_init() {
    gpu_reset_state(1);
    set_video_mode(s_power_on_video_mode);
}

void gpu_reset_state(int clear_vram) {
    if (clear_vram) {
        gr_finish();
        clear_pages(g_vram);
        gpu_vram_dirty_mark_all();
    }
    // The guest must not get around its drawing limit by a reset.
    const u32 frame_pixels = clear_vram ? 0 : g_gpu.frame_pixels;
    g_gpu = {};
    g_gpu.frame_pixels = frame_pixels;
    g_gpu.gp0_next_source_addr = g_gpu.gp0_cmd_source_addr = NO_SOURCE;
    g_gpu.display_disabled = 1;
    g_gpu.h_display_x1 = 512;
    g_gpu.h_display_x2 = 3072;
    g_gpu.v_display_y1 = 16;
    g_gpu.v_display_y2 = 256;
    // A reset by the guest selects NTSC, even on a PAL console.
    set_video_mode(0);

    gr_init(g_vram);
    if (clear_vram && gr_backend() != GR_SOFTWARE) gr_vram_transfer_in(0, 0, VRAM_W, VRAM_H, g_vram);
    ws_reset();
}

// --- Status ---

// Counts how often the guest reads the status. Guests that wait for a vertical blank in no other way can be given one early
// (PSX_POLLHACK_VBLANK).
static void note_poll() {
    if (++g_gpu.gpustat_poll_count < 1000) return;
    g_gpu.gpustat_poll_count = 0;
    static const bool s_raise_vblank = env_is_1("PSX_POLLHACK_VBLANK");
    if (!s_raise_vblank) return;
    g_pollhack_vblank_count++;
    g_gpu.lcf ^= 1;
    event_ring_record_aux(EVENT_DEQ, EVENT_VBLANK, ~0u); // the event has no cycle, because no vertical blank was due
    psx_irq_raise(IRQ_VBLANK, 0);
}

u32 gpu_read_gpustat() {
    note_poll();
    return gpu_status();
}

u32 gpu_status() {
    const GpuState& g = g_gpu;
    // The GPU is always ready for a command and for a DMA block, because commands finish at once.
    constexpr u32 READY = 1u << 26 | 1u << 28;
    return (g.texpage_x & 15) | (g.texpage_y & 1) << 4 | (g.semi_transparency & 3) << 5 | (g.texpage_colors & 3) << 7 |
           (g.dither_enabled & 1) << 9 | (g.draw_to_display & 1) << 10 | (g.set_mask_bit & 1) << 11 |
           (g.check_mask_bit & 1) << 12 | (g.interlace_field & 1) << 13 | (g.reverse_flag & 1) << 14 |
           (g.texture_disable & 1) << 15 | (g.hres2 & 1) << 16 | (g.hres1 & 3) << 17 | (g.vres & 1) << 19 |
           (g.video_mode & 1) << 20 | (g.display_depth & 1) << 21 | (g.vertical_interlace & 1) << 22 |
           (g.display_disabled & 1) << 23 | (g.irq1_flag & 1) << 24 | u32((g.dma_direction & 3) != 0) << 25 |
           (g.vram_read_active & 1) << 27 | (g.dma_direction & 3) << 29 | (g.lcf & 1) << 31 | READY;
}

u32 gpu_read_gpuread() {
    GpuState& g = g_gpu;
    if (!g.vram_read_active) return g.gpuread_latch;
    u32 word = 0;
    for (u32 shift = 0; shift < 32 && g.vram_read_active; shift += 16) {
        word |= u32(gr_vram_read(g.vram_read_x + g.vram_read_col, g.vram_read_y + g.vram_read_row)) << shift;
        if (++g.vram_read_col < g.vram_read_w) continue;
        g.vram_read_col = 0;
        if (++g.vram_read_row >= g.vram_read_h) g.vram_read_active = 0;
    }
    gpu_note_transfer_word(g_gpu_download_record, word);
    return g.gpuread_latch = word;
}

// --- Control port ---

static void set_vertical_range(u32 y1, u32 y2) {
    GpuState& g = g_gpu;
    const bool visible = y1 < y2;
    // When the height of a movie's picture changes, VRAM still holds the old picture for a few frames. These frames aren't
    // shown. If the height keeps changing, the picture is opening or closing, and is shown.
    if (g.display_depth && g.d24_prev_disp_h && (!visible || y2 - y1 != g.d24_prev_disp_h)) {
        gpu_depth24_upload_span_reset();
        if (g.d24_present_hold == 0)
            g.d24_present_hold = 3;
        else if (g.d24_present_hold < 0)
            g.d24_present_hold = D24_CHANGED_RECENTLY;
    }
    g.v_display_y1 = y1;
    g.v_display_y2 = y2;
    if (visible) g.d24_prev_disp_h = y2 - y1;
}

static void set_display_mode(u32 word) {
    GpuState& g = g_gpu;
    g.hres1 = word & 3;
    g.hres2 = word >> 6 & 1;
    g.vres = word >> 2 & 1;
    set_video_mode(word >> 3 & 1);
    const u32 depth = word >> 4 & 1;
    if (depth != g.display_depth) gpu_depth24_upload_span_reset();
    g.display_depth = depth;
    g.vertical_interlace = word >> 5 & 1;
    if (!g.vertical_interlace) g.interlace_field = 0;
    g.reverse_flag = word >> 7 & 1;
}

static void answer_query(u32 selector) {
    GpuState& g = g_gpu;
    switch (selector) {
    case 2: g.gpuread_latch = g.texture_window_value; break;
    case 3: g.gpuread_latch = g.draw_area_top << 10 | g.draw_area_left; break;
    case 4: g.gpuread_latch = g.draw_area_bottom << 10 | g.draw_area_right; break;
    case 5: g.gpuread_latch = (u32(g.draw_offset_y) << 11 & 0x3FF800) | (u32(g.draw_offset_x) & 0x7FF); break;
    case 7: g.gpuread_latch = 2; break; // version of the GPU
    case 8: g.gpuread_latch = 0; break;
    }
}

// Logs that this command does nothing. Some programs use it to allow drawing with textures disabled, but work without it.
static void log_texture_switch() {
    static bool s_logged;
    if (!std::exchange(s_logged, true)) log_info("GPU GP1 command 0x09 changes nothing");
}

void gpu_write_gp1(u32 word) {
    gpu_note_control_write(word);
    GpuState& g = g_gpu;
    const u32 command = word >> 24 & 0x3F;
    if (command >= 0x10 && command < 0x20) return answer_query(word & 15);
    switch (command) {
    case 0x00:
        gp0_abort();
        gpu_reset_state(0);
        break;
    case 0x01: gp0_abort(); break;
    case 0x02: g.irq1_flag = 0; break;
    case 0x03:
        if (word & 1 && !g.display_disabled) ws_display_turned_off();
        g.display_disabled = word & 1;
        break;
    case 0x04: g.dma_direction = word & 3; break;
    case 0x05:
        g.display_area_x = word & 0x3FF;
        g.display_area_y = word >> 10 & 0x1FF;
        ws_display_starts_at(i32(g.display_area_x));
        gpu_timeline_note(GPU_TIMELINE_DISP_START, i32(g.display_area_x), i32(g.display_area_y));
        break;
    case 0x06:
        g.h_display_x1 = word & 0xFFF;
        g.h_display_x2 = word >> 12 & 0xFFF;
        break;
    case 0x07: set_vertical_range(word & 0x3FF, word >> 10 & 0x3FF); break;
    case 0x08: set_display_mode(word); break;
    case 0x09: return log_texture_switch();
    default: gpu_unknown_command("GP1 unknown", command, word);
    }
}

// --- Video memory ---

u32 gpu_get_vram_bytes() { return sizeof g_vram; }
u16 gpu_vram_peek(u32 x, u32 y) { return x < VRAM_W && y < VRAM_H ? gr_vram_read(int(x), int(y)) : 0; }
