// Generates pictures between the guest's frames, for displays that show more frames than the game draws.
//
// The drawing commands of each frame are kept. When the guest shows a new frame, that frame is held back for a moment. In the
// meantime its commands are drawn again, with every triangle at its position between the two frames.
//
// This only works with the OpenGL renderer on its render thread. All functions may be called at any time on the emulation
// thread.
#pragma once

#include "common/types.h"
#include "runtime/render/features.h"
#include <cstddef>

void gl_renderer_set_frame_generation(int on);
// Chooses how pictures are generated. `method` is an FgMethod.
void gl_renderer_set_frame_generation_method(int method);
// Sets the refresh rate of the display and the frame rate of the guest. A refresh_hz of 0 means unknown.
void gl_renderer_frame_gen_configure(double refresh_hz, double guest_hz);
// Stops generating pictures for a while. `kind` is an FgHold.
void gl_renderer_frame_gen_hold(int kind, double seconds);

// --- Diagnostics ---
void gl_renderer_frame_gen_counts(u64* generated, u64* real);
void gl_renderer_frame_gen_costs(u64* generated, u64* measured, u64* cost_ns); // totals so far
// Writes the statistics as members of a JSON object, without its braces.
int gl_renderer_frame_gen_json(char* text, size_t size);
