// What the emulation thread writes down for the render thread, and how that carries it out.
#pragma once

#include "common/types.h"

enum RthOp { // types of records. Presenting has one of its own, RTH_PRESENT = 31
    RTH_SEMI_TRANSPARENCY = 1,
    RTH_MASK_BITS,
    RTH_TEXTURE_WINDOW,
    RTH_MODULATION,
    RTH_PRECISE,
    RTH_PERSPECTIVE,
    RTH_FILL,
    RTH_COPY,
    RTH_FLAT_TRIANGLE,
    RTH_GOURAUD_TRIANGLE,
    RTH_TEXTURED_TRIANGLE,
    RTH_SHADED_TEXTURED_TRIANGLE,
    RTH_FLAT_RECT,
    RTH_TEXTURED_RECT,
    RTH_TEXTURED_RECT_SCALED,
    RTH_LINE,
    RTH_SHADED_LINE,
    RTH_VRAM_WRITE,
    RTH_TRANSFER,
    RTH_DRAW_AREA,
    RTH_DRAW_OFFSET,
    RTH_WIDE_CONFIGURE,
    RTH_WIDE_VIEW,
    RTH_WIDE_TARGET,
    RTH_WIDE_NO_TARGET,
    RTH_WIDE_CLEAR,
    RTH_WIDE_CLEAR_MARGINS,
    RTH_PROJECTED_TRIANGLE,
    RTH_WIDE_RULES = 33,
    RTH_PEEK,
    RTH_SCALE = 36,
    RTH_FRAME,
    RTH_DEPTH = 39,
    RTH_DITHER = 41,
    RTH_WIDE_FEEDBACK,
};

// Whether operations are to be written down now; else this thread has the context.
bool gl_records();
void gl_replay(int op, const void* payload);
void gl_replay_request(int op, const void* payload); // of those that aren't the chip's

extern u64 g_stale_presents; // left out

// What a frame costs the render thread (gl_frame_cost.cpp).
void frame_cost_begin(); // with its first record
void frame_cost_end();
void frame_cost_spoil(); // the thread had to let go of the context meanwhile
bool frame_cost_wanted();
