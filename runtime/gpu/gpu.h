// The GPU: its two ports, its video memory, and where the displayed picture lies in it.
//
// See also display.h (displayed pixels), dma_list.h (drawing lists), dirty_rows.h, timeline.h and diagnostics.h. Everything
// runs on the emulation thread.
#pragma once

#include "common/types.h"
#include "runtime/gpu/dma_list.h"
#include "runtime/include/console.h"

// --- Start-up ---
void gpu_set_power_on_video_mode(int pal); // before gpu_init; 0 is NTSC
void gpu_init();                           // full reset, VRAM cleared
void gpu_reset_state(int clear_vram);
void gpu_use_renderer(int code); // GR_... (runtime/render/backend.h). Can be called at any time: picture and settings are kept

// --- Ports ---
void gpu_write_gp0(u32 word);
void gpu_write_gp0_words(const u8* words, u32 source, u32 count); // from guest memory at `source`
void gpu_write_gp1(u32 word);
u32 gpu_read_gpustat();
u32 gpu_status(); // the same for the host: doesn't count as the guest polling
u32 gpu_read_gpuread();
// Guest address of the next word for GP0, 0xFFFFFFFF when unknown.
void gpu_set_gp0_source(u32 addr);
// Returns how many words a command has, by its opcode: -1 for polylines, which are open-ended, 0 if there is no such command.
int gpu_gp0_command_word_count(u8 opcode);
inline bool gpu_ends_polyline(u32 word) { return (word & 0xF000F000) == 0x50005000; }

// --- Vertical blank ---
void gpu_set_vblank_callback(void (*callback)()); // the host's frame; null until start-up sets it
void gpu_vblank_tick();                           // once per guest vertical blank

// Frames since the program started, for the host's own timing. Records that describe the guest use its own frame number instead
// (interrupts_vblank_count), which is part of its state and goes back when a state is loaded.
extern u64 g_frame_count;

// In netplay a vertical blank doesn't run the host's frame at once, but makes it pending (never more than one). It runs at the
// first block end where a state could be saved and no memory card is being read or written.
int gpu_vblank_arm_deferred_present();    // returns how many were pending before
int gpu_vblank_flush_present();           // 0: nothing is pending anymore
void gpu_vblank_clear_deferred_present(); // after another state was loaded

// --- What is displayed ---
struct GpuDisplayInfo {
    i32 x, y;           // start of the picture in VRAM
    i32 width;          // in VRAM's 16-bit pixels
    i32 height;         // lines to take from VRAM
    i32 frame_height;   // lines of the output frame
    i32 content_offset; // first output line with picture (24-bit display only)
    i32 pad_top;        // picture lines cut at the top
    i32 center_offset;  // vertical distance from the video standard's middle
    i32 is_24bit;
    i32 disabled;
};
void gpu_get_display_info(GpuDisplayInfo* out);
int gpu_display_is_depth24();

// --- Video memory: 1024 x 512 pixels, row by row ---
u16* gpu_get_vram(); // a fresh copy if the renderer has VRAM of its own
u32 gpu_get_vram_bytes();
u16 gpu_vram_peek(u32 x, u32 y); // as the renderer sees it; 0 outside
// Called after each upload from the processor; may be null.
extern void (*g_gpu_upload_hook)(int x, int y, int w, int h);

// --- Savestates: everything but VRAM; a section that is refused changes nothing ---
u32 gpu_snapshot_bytes();
void gpu_snapshot_write(u8* out);
bool gpu_snapshot_validate(const u8* data, u32 size);
bool gpu_snapshot_read(const u8* data, u32 size);
// VRAM, row by row. When loading a state, read it after the other section.
const u8* gpu_vram_snapshot();
void gpu_vram_snapshot_read(const u8* pixels);

// --- One checkpoint, for drawing a frame twice ---
void gpu_pass_checkpoint_save();
void gpu_pass_checkpoint_restore(); // once for each checkpoint; does nothing without one
