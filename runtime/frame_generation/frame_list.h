// The commands of the guest's last frames, and the triangles in them. On the render thread.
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
        bool is_widened; // there, from edge to edge
    };
    std::vector<u8> bytes;
    std::vector<Command> commands;
    FgPrimList prims;
    // How the renderer was set when the frame began
    GlWide wide_state;
    WideRules rules;

    u64 frame; // its number
    bool valid;
    bool painted; // pictures were copied to the display; they aren't drawn again
    bool once;    // nor can anything else be: pictures were copied over it, or its textures were others in between
    DrawnPages textures;
    VramRect display;
    bool wide; // shown from a wide picture
    int wide_width, wide_margin;

    // What is shown, in columns from the display's left edge
    int left() const { return wide ? -wide_margin : 0; }
    int width() const { return wide ? wide_width : display.width(); }
    float shown(const Command& command, float x) const { // where VRAM has it in column x
        if (!wide) return x;
        const float middle = float(display.width()) / 2, wider = float(wide_width) / float(display.width());
        return (command.is_widened ? middle + (x - middle) * wider : x) + float(command.shift);
    }
};

struct FgHistory {
    FgList* older; // the last two that are complete
    FgList* newer;
    VramRect capturing; // display buffer that is being drawn; not valid: none yet
    FgVec way;          // of the camera, between the two that were compared last
};
extern FgHistory g_fg_history;

void fg_capture(int op, const void* payload, u32 bytes);
void fg_note_display(const VramRect& rect);           // a display buffer, known from now on
void fg_rotate();                                     // the frame is complete
void fg_history_break(bool in_middle);                // frames don't follow each other any longer
void fg_keep_lists(const FgList* a, const FgList* b); // not to be written over; null: free
bool fg_kept_textures_ready(); // false once after the guest drew into one of them, like a mirror: it may go on

// --- Drawing a list again. Surfaces and the renderer's state are the caller's business ---

struct FgPair { // as the camera's fit has them: the placed frame's triangles are drawn
    const FgList &placed, &reference;
    FgCamFit& fit;
    const std::vector<FgVertexPlace>& places;
};
// Everything, at moment t: 0 the reference's, 1 the placed frame's own. `gaps` as fg_cam_place has them.
void fg_replay(const FgPair& frames, float t, float (*gaps)[4]);
// Only these, over a picture.
void fg_replay_some(const FgPair& frames, float t, const std::vector<bool>& which);
