// Keeps the commands of the guest's last frames, and the triangles in them. Called on the render thread.
#pragma once

#include "runtime/frame_generation/camera_fit.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/render/card_rules.h"

struct FgList {
    struct Command {
        int op;
        size_t at; // of its payload in `bytes`
        int prim;  // -1: no triangle that is displayed
        bool blended;
        int shift;       // in wide pictures
        bool is_widened; // stretched there, from edge to edge
    };
    std::vector<u8> bytes;
    std::vector<Command> commands;
    FgPrimList prims;
    // The renderer's settings when the frame began
    GlWide wide_state;
    WideRules rules;

    u64 frame; // its number
    bool valid;
    bool painted; // images were copied to the display; they aren't drawn again
    bool once;    // can't be drawn again at all: images were copied over the picture, or its textures changed during the frame
    DrawnPages textures;
    VramRect display;
    bool wide; // shown from a wide picture
    int wide_width, wide_margin;

    // What is shown, in columns from the display's left edge
    int left() const { return wide ? -wide_margin : 0; }
    int width() const { return wide ? wide_width : display.width(); }
    float shown(const Command& command, float x) const { // in which column it is shown, if VRAM has it in column x
        if (!wide) return x;
        const float middle = float(display.width()) / 2, wider = float(wide_width) / float(display.width());
        return (command.is_widened ? middle + (x - middle) * wider : x) + float(command.shift);
    }
};

struct FgHistory {
    FgList* older; // the last two complete frames
    FgList* newer;
    VramRect capturing; // display buffer that is being drawn; not valid: none yet
    FgVec way;          // the camera's motion between the last two frames that were compared
};
extern FgHistory g_fg_history;

void fg_capture(int op, const void* payload, u32 bytes);
void fg_note_display(const VramRect& rect);           // a display buffer, known from now on
void fg_rotate();                                     // the frame is complete
void fg_history_break(bool in_middle);                // the next frame doesn't follow the last one
void fg_keep_lists(const FgList* a, const FgList* b); // protects these lists from being overwritten; null: none
// Returns false once after the guest has drawn into a texture of the kept lists, such as a mirror, which may be unfinished.
bool fg_kept_textures_ready();

// --- Drawing a list again. The caller sets up surfaces and the renderer's state ---

struct FgPair { // two frames and the camera's motion between them; the placed frame's triangles are drawn
    const FgList &placed, &reference;
    FgCamFit& fit;
    const std::vector<FgVertexPlace>& places;
};
// Draws everything as it is at moment t: 0 the reference frame's, 1 the placed frame's. `gaps`: see fg_cam_place.
void fg_replay(const FgPair& frames, float t, float (*gaps)[4]);
// Draws only these triangles, over an existing picture.
void fg_replay_some(const FgPair& frames, float t, const std::vector<bool>& which);
