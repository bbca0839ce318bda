// Generates pictures between the guest's frames, for displays that show more than the game draws. The commands of each frame
// are kept. When the guest shows a new frame, it is held back for a moment: first the commands are drawn again, with every
// triangle at its position in between.
//
// Only with the OpenGL renderer on its render thread. All of this may be called at any time on the emulation thread.
#pragma once

#include "common/types.h"
#include "runtime/render/features.h"
#include <cstddef>

void gl_renderer_set_frame_generation(int on);
void gl_renderer_set_frame_generation_method(int method);                 // FgMethod
void gl_renderer_frame_gen_configure(double refresh_hz, double guest_hz); // of the display; 0: unknown
void gl_renderer_frame_gen_hold(int kind, double seconds);                // FgHold

// --- Diagnostics ---
void gl_renderer_frame_gen_counts(u64* generated, u64* real);
void gl_renderer_frame_gen_costs(u64* generated, u64* measured, u64* cost_ns); // totals
int gl_renderer_frame_gen_json(char* text, size_t size);                       // JSON members without braces
