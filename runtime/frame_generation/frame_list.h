// Keeps the drawing commands of the guest's last frames, and the triangles in them. Call these functions on the thread that
// has the OpenGL context.
#pragma once

#include "runtime/frame_generation/camera_fit.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/render/card_rules.h"

struct FgList {
    struct Command {
        int op;
        size_t at; // offset of the payload in `bytes`
        int prim;  // index in `prims`; -1 if no displayed triangle belongs to the command
        bool blended;
        int shift;       // number of columns by which the command is moved in wide pictures
        bool is_widened; // set if the command is stretched from edge to edge in wide pictures
    };
    std::vector<u8> bytes;
    std::vector<Command> commands;
    FgPrimList prims;
    // The renderer's settings at the beginning of the frame.
    GlWide wide_state;
    WideRules rules;

    u64 frame; // number of the frame
    bool valid;
    // Set if images were copied to the display. They aren't drawn again.
    bool painted;
    // Set if the frame can't be drawn again at all, because images were copied over the picture, its textures changed during
    // the frame, or it uses a picture as a texture.
    bool once;
    DrawnPages textures;
    VramRect display;
    bool wide; // set if the display shows a wide picture
    int wide_width, wide_margin;

    // The displayed columns, counted from the left edge of the display.
    int left() const { return wide ? -wide_margin : 0; }
    int width() const { return wide ? wide_width : display.width(); }
    // Returns the column in which x is displayed. x is a column of VRAM, counted from the left edge of the display.
    float shown(const Command& command, float x) const {
        if (!wide) return x;
        const float middle = float(display.width()) / 2, wider = float(wide_width) / float(display.width());
        return (command.is_widened ? middle + (x - middle) * wider : x) + float(command.shift);
    }
};

struct FgHistory {
    // The last two complete frames.
    FgList* older;
    FgList* newer;
    // The display buffer that is being drawn. Not valid if there is none yet.
    VramRect capturing;
    // The camera's motion between the last two frames that were compared.
    FgVec way;
};
extern FgHistory g_fg_history;

void fg_capture(int op, const void* payload, u32 bytes);
// Registers an area of VRAM as a display buffer.
void fg_note_display(const VramRect& rect);
// Call when a frame is complete. It becomes the newer one of the last two.
void fg_rotate();
// Forgets all frames. Call when the next frame doesn't follow the last one. `in_middle`: the next list begins in the middle of
// a frame.
void fg_history_break(bool in_middle);
// Protects two lists from being overwritten, until the next call. Both may be null.
void fg_keep_lists(const FgList* a, const FgList* b);
// Returns whether the textures of the kept lists can be used. Returns false once after the guest has drawn into one of them,
// such as a mirror, which may be unfinished.
bool fg_kept_textures_ready();

// --- Drawing a list again. The caller sets up surfaces and the renderer's state ---

// Two frames and the camera's motion between them. The triangles of the placed frame are drawn.
struct FgPair {
    const FgList &placed, &reference;
    FgCamFit& fit;
    const std::vector<FgVertexPlace>& places;
};
// Draws everything as it is at the moment t, from 0 (the reference frame) to 1 (the placed frame). fg_cam_place() describes
// `gaps`.
void fg_replay(const FgPair& frames, float t, float (*gaps)[4]);
// Draws only the triangles that are set in `which`, over an existing picture.
void fg_replay_some(const FgPair& frames, float t, const std::vector<bool>& which);
