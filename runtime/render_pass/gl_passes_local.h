// What the files of render passes on OpenGL share.
#pragma once

#include "runtime/present/gl_present_local.h"
#include "runtime/render_pass/gl_passes.h"

// Where in the surfaces the picture of a pass appears.
struct PassPicture {
    PresentPath path; // VRAM's surface, or a wide one
    int x, y, w, h;   // native pixels
};
// Null, or why the pass's picture can't be kept.
const char* pass_set_begin(const VramRect& rect, bool opens, u32 period);
void pass_set_add(u32 phase);                                       // the picture that was just drawn
void pass_sets_begin_frame(const CapturedFrame& frame, bool fresh); // they are what BetweenPictures asks for
bool pass_sets_show(u64 due_ns);
void pass_sets_close();
void pass_vram_end();            // frees what VRAM is kept in
u32 pass_frames_shown();         // in the set that is shown
u32 pass_set_room(int w, int h); // for so many pictures between two frames, each of so many pixels

extern u32 g_pass_allocations; // textures made so far
extern PassCounts g_pass_counts;
