// Declarations that the GPU's files share.
#pragma once

#include "runtime/gpu/state.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"

#include <algorithm>
#include <cstdlib>

extern u16 g_vram[VRAM_PIXELS];

[[noreturn]] void gpu_unknown_command(const char* port_and_problem, u32 opcode, u32 word);

inline i32 sign_extend_11(u32 value) { return i32(value << 21) >> 21; }

struct Vertex {
    i32 x, y;
};
inline Vertex parse_vertex(u32 word) { return {g_ws_full_x ? i16(word) : sign_extend_11(word), sign_extend_11(word >> 16)}; }
inline Vertex with_offset(Vertex v) { return {v.x + g_gpu.draw_offset_x, v.y + g_gpu.draw_offset_y}; }

// Returns how long a pixel is shown, in ticks of the video clock.
inline u32 dot_ticks() {
    constexpr u32 TICKS[] = {10, 8, 5, 4};
    return g_gpu.hres2 ? 7 : TICKS[g_gpu.hres1 & 3];
}
// Passes the timing of the display mode to the timers.
void gpu_update_timing();

// The console drops larger primitives instead of clipping them.
constexpr i32 MAX_PRIMITIVE_WIDTH = 1023, MAX_PRIMITIVE_HEIGHT = 511;

// Returns how many pixels of this box are in the drawing area.
u32 draw_area_pixels(i32 left, i32 top, i32 right, i32 bottom);

// Returns whether the guest may draw this many pixels.
//
// The number of pixels per frame is limited. Our GPU is never busy, so a guest that draws without pause would freeze the
// player's window. Once this function returns false, nothing may be drawn until the next vertical blank. Pixels are counted
// instead of time, so that VRAM is the same on every machine.
bool frame_has_room(u32 pixels);
inline u32 line_pixels(Vertex a, Vertex b) { return u32(std::max(std::abs(b.x - a.x), std::abs(b.y - a.y))) + 1; }

// --- commands.cpp ---
// Drops an incomplete command. Pixels that an upload has already brought are kept.
void gp0_abort();
void gp0_start_upload();
void gp0_start_download();
// Continues an upload after another state was loaded.
void gp0_resume_upload();
// Copies the pixels that the current upload has brought so far to `vram`.
void gp0_add_upload(u16* vram);

// --- execute.cpp, polygons.cpp ---
// Tells diagnostics and the widescreen engine that a command begins.
void gp0_command_begins();
void gp0_execute_command();
void gp0_draw_polygon();
// Draws the bar between the halves of two players. The bar is left out of the wide picture, which shows only one of them.
void gp0_draw_divider(const GpuShape& shape);
// Draws a rectangle that was squeezed for a wider picture. Returns false, and draws nothing, if a rectangle on whole pixels is
// enough.
bool gp0_draw_squeezed_rectangle(const GpuShape& whole, const WideRect& as_given);
