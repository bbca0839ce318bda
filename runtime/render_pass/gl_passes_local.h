// What the files of render passes on OpenGL share.
#pragma once

#include "runtime/present/gl_pictures.h"
#include "runtime/render_pass/gl_passes.h"
#include "runtime/render_pass/vram_journal.h"

// Where in the surfaces the picture of a pass appears.
struct PassPicture {
    PresentPath path; // VRAM's surface, or a wide one
    int x, y, w, h;   // native pixels
};
// Prepares a set for the pass's picture. Returns null, or why the picture can't be kept.
const char* pass_set_begin(const VramRect& rect, bool opens, u32 period);
void pass_set_add(u32 phase);                                       // adds the picture that was just drawn
void pass_sets_begin_frame(const CapturedFrame& frame, bool fresh); // this and the next two implement BetweenPictures
bool pass_sets_show(u64 due_ns);
void pass_sets_close();
u32 pass_frames_shown();         // in the set that is shown
u32 pass_set_room(int w, int h); // how many pictures of this size there is memory for between two frames

// --- VRAM, for passes of every kind (gl_pass_vram.cpp). Text results: null, or why the pass can't run ---
const char* pass_vram_check(const PassRect& r, int status);
const char* pass_vram_begin(const PassRect& r, bool restored); // saves the rectangle; writes outside it are then guarded
int pass_note_begin(int w, int h, const char* reason);         // for gl_renderer_pass_begin_diag; returns 1 if `reason` is null
void pass_flush();                                             // finishes all drawing that is still pending
void pass_vram_put_back(bool keeps_picture = false);           // true: the surfaces keep what the pass drew into its rectangle
void pass_vram_end();   // frees the memory for saved parts of VRAM
bool pass_is_refused(); // by gl_renderer_pass_force_refuse() or the environment

extern u32 g_pass_allocations; // textures made so far
extern PassCounts g_pass_counts;
