// Declarations shared by the files of render passes on OpenGL.
#pragma once

#include "runtime/present/gl_pictures.h"
#include "runtime/render_pass/gl_passes.h"
#include "runtime/render_pass/vram_journal.h"

// The position of a pass's picture in the surfaces.
struct PassPicture {
    PresentPath path; // VRAM's surface or a wide one
    int x, y, w, h;   // native pixels
};
// Prepares a set for the pass's picture. Returns null on success, or the reason why the picture can't be kept.
const char* pass_set_begin(const VramRect& rect, bool opens, u32 period);
void pass_set_add(u32 phase);                                       // adds the picture that was just drawn
void pass_sets_begin_frame(const CapturedFrame& frame, bool fresh); // implements BetweenPictures, like the next two functions
bool pass_sets_show(u64 due_ns);
void pass_sets_close();
u32 pass_frames_shown(); // number of pictures in the set that is shown
// Returns how many pictures of this size there is memory for between two frames.
u32 pass_set_room(int w, int h);

// --- VRAM, for passes of every kind (gl_pass_vram.cpp). Text results: null, or why the pass can't run ---
const char* pass_vram_check(const PassRect& r, int status);
// Saves the rectangle. Writes outside of it are guarded until the pass ends.
const char* pass_vram_begin(const PassRect& r, bool restored);
// Notes the result for gl_renderer_pass_begin_diag. Returns 1 if `reason` is null.
int pass_note_begin(int w, int h, const char* reason);
void pass_flush(); // finishes all drawing that is still pending
// Restores VRAM. If `keeps_picture` is true, the surfaces keep what the pass drew into its rectangle.
void pass_vram_put_back(bool keeps_picture = false);
void pass_vram_end(); // frees the memory for saved parts of VRAM
// Returns whether all passes are refused, because of gl_renderer_pass_force_refuse() or the environment.
bool pass_is_refused();

extern u32 g_pass_allocations; // number of textures created so far
extern PassCounts g_pass_counts;
