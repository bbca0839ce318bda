// Pairs of eye pictures on the OpenGL renderer: one pair is drawn while the last one is shown, side by side.
#pragma once

#include "common/types.h"
#include "runtime/gte/enhancements.h"

int gl_renderer_stereo_unavailable(); // 0, or why not (RenderPassStatus in render_pass.h)

// --- One eye: like gl_renderer_pass_begin and _end (gl_passes.h), for the pair that is being drawn ---
void gl_renderer_stereo_stage_reset(); // a new pair begins
int gl_renderer_stereo_begin(int x, int y, int w, int h, int restored);
int gl_renderer_stereo_end(int eye, int ok); // 0: its picture couldn't be taken

// --- When both eyes have been drawn ---
int gl_renderer_stereo_publish(u64 serial, u64 guest_cycle, const GteRenderView (&views)[2]);
// Reads the left picture, and below it the right one, each `w` x `h` pixels of RGBA.
int gl_renderer_stereo_stage_readback_pair(u32 w, u32 h, void* to);

enum StereoMode : u32 { STEREO_OFF, STEREO_SIDE_BY_SIDE };
int gl_renderer_stereo_set_presentation(u32 mode); // 0: there is no such mode
void gl_renderer_stereo_reset();                   // a session begins

// --- Reports ---
struct StereoDiag { // of the pair that is shown
    u64 serial, guest_cycle, presents;
    int valid;
    u32 staged; // eyes drawn so far for the next pair, a bit each
    u32 mode, width, height;
};
void gl_renderer_stereo_diag(StereoDiag* out);
struct StereoCapture {
    u64 serial, guest_cycle;
    u32 width, height;
    GteRenderView views[2];
};
void gl_renderer_stereo_dump_arm(const char* folder, int pairs);     // writes the next pairs as PNG files; at most 100
int gl_renderer_stereo_capture_records(StereoCapture* to, int room); // of the pairs written
