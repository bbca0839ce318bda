// The GPU: its two ports, its video memory, and the position of the displayed picture in that memory.
//
// See also display.h (displayed pixels), dma_list.h (drawing lists), dirty_rows.h, timeline.h and diagnostics.h. Everything
// runs on the emulation thread.
#pragma once

#include "common/types.h"
#include "runtime/gpu/dma_list.h"
#include "runtime/include/console.h"

// --- Start-up ---
// Sets the video mode with which the GPU starts: 0 for NTSC, 1 for PAL. Call before gpu_init.
void gpu_set_power_on_video_mode(int pal);
// Resets the GPU completely, and clears VRAM.
void gpu_init();
void gpu_reset_state(int clear_vram);
// Switches to the renderer with this code, GR_... (runtime/render/backend.h). Can be called at any time: the picture and the
// settings are kept.
void gpu_use_renderer(int code);

// --- Ports ---
void gpu_write_gp0(u32 word);
// Writes words that are in guest memory at the address `source`.
void gpu_write_gp0_words(const u8* words, u32 source, u32 count);
void gpu_write_gp1(u32 word);
u32 gpu_read_gpustat();
// Returns the GPU's status for the host. Unlike gpu_read_gpustat, this doesn't count as polling by the guest.
u32 gpu_status();
u32 gpu_read_gpuread();
// Sets the guest address of the next word for GP0. 0xFFFFFFFF means that it is unknown.
void gpu_set_gp0_source(u32 addr);
// Returns how many words a command has, by its opcode. Returns -1 for polylines, which can have any length, and 0 if there is
// no such command.
int gpu_gp0_command_word_count(u8 opcode);
inline bool gpu_ends_polyline(u32 word) { return (word & 0xF000F000) == 0x50005000; }

// --- Vertical blank ---
// Sets the function that runs the host's frame. There is none until start-up has set it.
void gpu_set_vblank_callback(void (*callback)());
// Call once per guest vertical blank.
void gpu_vblank_tick();

// Number of frames since the program started, for the host's own timing. Records that describe the guest use the guest's frame
// number instead (interrupts_vblank_count). That one is part of the guest's state, and goes back when a state is loaded.
extern u64 g_frame_count;

// In netplay a vertical blank doesn't run the host's frame at once, but makes it pending (never more than one). It runs at the
// first block end where a state could be saved and no memory card is being read or written.
int gpu_vblank_arm_deferred_present();    // returns how many frames were pending before
int gpu_vblank_flush_present();           // returns 0 if no frame is pending anymore
void gpu_vblank_clear_deferred_present(); // call after another state was loaded

// --- What is displayed ---
struct GpuDisplayInfo {
    i32 x, y;           // start of the picture in VRAM
    i32 width;          // number of displayed pixels in a line
    i32 height;         // number of lines to take from VRAM
    i32 frame_height;   // number of lines of the output frame
    i32 content_offset; // first output line that shows the picture (24-bit display only)
    i32 pad_top;        // number of picture lines that are cut off at the top
    i32 center_offset;  // vertical distance of the picture from the video standard's middle
    i32 is_24bit;
    i32 disabled;
};
void gpu_get_display_info(GpuDisplayInfo* out);
int gpu_display_is_depth24();

// --- Video memory: 1024 x 512 pixels, row by row ---
// Returns the pixels of VRAM. If the renderer has VRAM of its own, they are copied from there first.
u16* gpu_get_vram();
u32 gpu_get_vram_bytes();
// Returns a pixel as the renderer sees it, or 0 if the position is outside VRAM.
u16 gpu_vram_peek(u32 x, u32 y);
// Called after each upload from the processor. May be null.
extern void (*g_gpu_upload_hook)(int x, int y, int w, int h);

// --- Savestates: everything but VRAM; a section that is refused changes nothing ---
u32 gpu_snapshot_bytes();
void gpu_snapshot_write(u8* out);
bool gpu_snapshot_validate(const u8* data, u32 size);
bool gpu_snapshot_read(const u8* data, u32 size);
// Returns the pixels of VRAM, row by row. When a savestate is loaded, call gpu_vram_snapshot_read after gpu_snapshot_read.
const u8* gpu_vram_snapshot();
void gpu_vram_snapshot_read(const u8* pixels);

// --- One checkpoint, for drawing a frame twice ---
void gpu_pass_checkpoint_save();
// Restores the checkpoint, if there is one. Each checkpoint can only be restored once.
void gpu_pass_checkpoint_restore();
