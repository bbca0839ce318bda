// Draws pairs of eye pictures with the OpenGL renderer, and shows them side by side. One pair is drawn while the previous one
// is shown.
#pragma once

#include "common/types.h"
#include "runtime/gte/enhancements.h"

int gl_renderer_stereo_unavailable(); // returns 0 if eyes can be drawn, else a RenderPassStatus (render_pass.h)

// --- One eye: like gl_renderer_pass_begin and _end (gl_passes.h), for the pair that is being drawn ---
void gl_renderer_stereo_stage_reset(); // call when a new pair begins
int gl_renderer_stereo_begin(int x, int y, int w, int h, int restored);
int gl_renderer_stereo_end(int eye, int ok); // returns 0 if the eye's picture couldn't be taken

// --- When both eyes have been drawn ---
int gl_renderer_stereo_publish(u64 serial, u64 guest_cycle, const GteRenderView (&views)[2]);
// Reads both pictures as RGBA, `w` x `h` pixels each. The right picture is stored below the left one.
int gl_renderer_stereo_stage_readback_pair(u32 w, u32 h, void* to);

enum StereoMode : u32 { STEREO_OFF, STEREO_SIDE_BY_SIDE };
int gl_renderer_stereo_set_presentation(u32 mode); // returns 0 if there is no such mode
void gl_renderer_stereo_reset();                   // call when a session begins

// --- Reports ---
// Information about the pair that is shown.
struct StereoDiag {
    u64 serial, guest_cycle, presents;
    int valid;
    u32 staged; // eyes drawn so far for the next pair, one bit each
    u32 mode, width, height;
};
void gl_renderer_stereo_diag(StereoDiag* out);
struct StereoCapture {
    u64 serial, guest_cycle;
    u32 width, height;
    GteRenderView views[2];
};
void gl_renderer_stereo_dump_arm(const char* folder, int pairs); // writes the next pairs as PNG files; at most 100
// Copies the records of up to `room` pairs that were written. Returns the number of records.
int gl_renderer_stereo_capture_records(StereoCapture* to, int room);
