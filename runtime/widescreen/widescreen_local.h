// The widescreen engine's model, and what else its files share.
#pragma once

#include "runtime/gpu/gpu.h"
#include "runtime/gpu/state.h"
#include "runtime/widescreen/views.h"
#include "runtime/widescreen/widescreen.h"

// A guest word, and the values for which a condition holds.
struct StateGate {
    u32 address = 0, values[16] = {};
    int count = 0;
    void set(u32 address, const u32* values, int count);
    bool is_set() const { return address && count; }
    bool matches() const; // false when it isn't set
};

struct WidescreenModel {
    int mode = WS_OFF;
    int cfg_num = 4, cfg_den = 3; // the display's aspect
    int xnum = 1, xden = 1;       // factor for the guest's x; 1 : 1 except with WS_RATIO
    u32 anchor_addr = 0;          // of a word with the anchor of the HUD's sprites
    bool hud_sprt = false;
    int margin_override = -1;
    int cull_guard_pixels = 0, activation_guard_pixels = 0;
    bool local_view_only = false, local_view_scope = false;
    bool gte_game_mode_cfg = false, full_2d = false, precise_nclip_cfg = false;
    bool projection_correction = false;
    u64 corrected_vertices = 0;

    StateGate gameplay;
    int (*native_scene)() = nullptr;
    int (*world_scene)() = nullptr;
    int (*retained_scene)() = nullptr;

    // Two players side by side
    bool local_viewport_cfg = false, local_viewport_native = false;
    int local_viewport_slot = 0;
    StateGate split_gate;

    bool is_wide() const { return cfg_num * 3 > cfg_den * 4; }
    bool is_native_wide() const { return mode == WS_NATIVE_WIDE && is_wide(); }
    bool is_squeezed() const { return xnum != xden; }
};
extern WidescreenModel g_ws;

// --- What has been seen of the game's pictures, to judge the next ones. When the game goes back in time, so does this ---

constexpr u32 NO_FRAME = ~0u;

// Whether the game drew into the left and the right half, each by itself.
struct SplitTrace {
    bool left = false, right = false;
    i32 width = 0, height = 0;
};
// The cells of 8 x 8 pixels that one frame's sprites cover: a word per column, a bit per row.
struct BackdropColumns {
    static constexpr int CELL = 8, MARGIN = 8, COUNT = 2 * MARGIN + 640 / CELL; // the margins, and the screen between them
    u32 frame = NO_FRAME;
    u64 rows[COUNT] = {};
};
// Flat pictures that end at the edges of the console's screen.
struct BackdropHistory {
    bool is_phase = false; // a flat scene
    u32 phase_frame = 0, match_frame = 0;
    u32 evaluations = 0, matches = 0;
    i32 coverage = 0, margin_coverage = 0; // percent
};
struct WidescreenBox {
    i32 left, top, right, bottom; // in VRAM
};
// A display buffer in VRAM, and what was drawn there: a word per column of cells, a bit per row.
struct WidescreenPage {
    static constexpr int CELL = 8, COLUMNS = 640 / CELL;
    WidescreenBox at = {};
    bool was_shown = false, has_scene = false;
    bool is_plain = false;    // little is painted behind the scene
    bool shows_scene = false; // the scene is still there, even if small things were drawn over it since
    enum Shape : u8 { UNKNOWN, CONSOLE, WIDE };
    Shape shape = UNKNOWN;     // for which the picture was begun
    i32 covered = 0;           // pixels that flat shapes covered before the scene was drawn
    u32 textures = 0;          // texture pages of the large ones among these shapes, a bit each
    u64 painted[COLUMNS] = {}; // textured, before the scene was drawn
    u64 scene[COLUMNS] = {};
    bool is_used() const { return at.right > at.left; }
};
// What is known of a newly shown picture, to tell painted rooms from skies.
struct PaintedPicture {
    bool is_covered = false;   // was mostly painted before the scene was drawn
    bool has_scene = false;    // something in 3D
    bool has_ground = false;   // the scene reaches from edge to edge
    bool is_new = false;       // was redrawn completely
    bool goes_on = false;      // still the last flat picture, except for what is in front of it
    bool is_projected = false; // the geometry engine was used for it
    u32 textures = 0;          // as in WidescreenPage
};
struct PaintingVerdict {
    bool is_room = false;
    u32 flats = 0;        // pictures in a row without a scene
    u32 skies = 0;        // painted pictures in a row that had a ground
    u32 sky_textures = 0; // texture pages of those skies, as in WidescreenPage
};
struct WidescreenViewLayer {
    u32 begin, end, stamp;
    WidescreenView view;
};

struct WidescreenSeen {
    u32 frame_offset = 0; // the program's clock minus the engine's, in frames

    // First columns in VRAM of the latest displayed pictures
    int fb_base[4] = {}, fb_count = 0;
    bool is_display_base(int x) const;
    int drawn_base[2] = {-1, -1}; // where pictures as wide as the display are drawn, the latest first

    // Frames in which something was seen
    i32 gte_frame = -1, gte_count = 0, gte_prev_verts = 0;
    i32 last_gte_stamp = -1000, last_world3d_stamp = -1000, sust_world3d_stamp = -1000;
    i32 last_tag_stamp = -1000;                         // a sprite of the HUD was tagged
    i32 last_3d_stamp = -1000;                          // a shaded polygon was drawn
    i32 last_ovh_stamp = -1000, sust_ovh_stamp = -1000; // polygons reached beyond the console's picture
    u32 ovh_frame = NO_FRAME;
    int ovh_count = 0, prev_ovh_count = 0;

    // Once a scene is surely 3D, it stays so for a moment without new signs.
    struct {
        u32 asked = 0, sure = 0; // frames
        bool is_3d = false;
    } latch;
    // How the scene was shown before the title asked to retain it.
    struct {
        bool is_valid = false, is_43 = true, is_retained = false;
        u32 display = 0;
    } hold;
    struct {
        u32 frame = NO_FRAME;
        bool plays = false;
    } movie;
    struct {
        u32 frame = NO_FRAME;
        bool is_over = false; // a shaded polygon was drawn
    } phase;
    BackdropColumns columns;
    BackdropHistory backdrop;

    // Painted pictures, and the scenes before them
    WidescreenPage pages[4] = {};
    WidescreenBox squeezed_copies[4] = {}; // of the game's own pictures
    u32 next_page = 0, next_copy = 0;
    struct {
        PaintingVerdict verdict;
        bool is_decided = false;   // further shapes can't change the verdict
        bool shows_scene = false;  // the displayed picture has a scene, even if it stands still
        bool is_projected = false; // the geometry engine worked for the next picture
        bool has_loaded = false;   // textures were uploaded while the geometry engine was idle
    } painting;
    u64 flat_picture[WidescreenPage::COLUMNS] = {}; // what was painted on the last picture; 0: it wasn't flat

    // The screen's halves: frames since each was drawn by itself, and the size of the whole picture
    static constexpr u8 NEVER = 255;
    SplitTrace split;
    u8 left_age = NEVER, right_age = NEVER;
    i32 split_width = 0, split_height = 0;

    // Views of scrolling backgrounds
    WidescreenView view;
    u32 view_frame = NO_FRAME; // in which that was computed
    WidescreenViewLayer layers[8] = {};
    u32 independent_layers = 0; // a bit for each that has a camera of its own
    i32 layer = -1;             // being drawn; -1: none
    i32 native_cols = 21;       // columns that the game itself wants
    u32 host_generation = 0;    // rises when the first layer begins
    u32 refill_frame = NO_FRAME, stage_frame = NO_FRAME;
    u32 cleared[VRAM_H] = {}; // by a drawing area's first line: when its margins were cleared
};
extern WidescreenSeen g_ws_seen;

inline u32 ws_frame() { return u32(g_frame_count) - g_ws_seen.frame_offset; }
// A tag holds for the frame in which it was set and the next two.
inline bool ws_stamp_is_valid(u32 stamp) { return ws_frame() - stamp <= 2; }
// Rounds to the nearest integer, halves away from zero.
inline i64 ws_divide(i64 value, i64 by) { return (value < 0 ? value - by / 2 : value + by / 2) / by; }
inline bool ws_ratio_active() { return g_ws.is_squeezed() && !gpu_ws_present_native_43(); }
int ws_squeeze(int x, int anchor); // moves x toward the anchor, by the ratio

// --- Layout of the console's picture (viewports.cpp) ---
int ws_disp_w();
int ws_disp_h();
int ws_disp_x(); // its left and upper edge, in the coordinates of drawing commands
int ws_disp_y();
int ws_disp_x(i32 origin); // `origin`: the drawing offset, relative to the drawing area
int ws_disp_y(i32 origin);
struct LocalViewport {
    int x, half, width, extra;
};
void ws_note_drawn_picture();
bool ws_split_is_live(); // both halves were drawn recently, and the title's gate, if any, matches
bool ws_local_viewport_layout(LocalViewport* out);
bool ws_local_viewport_draw_target(int* x);
bool ws_display_viewport_draw_target(int* x);

bool ws_movie_plays(); // scenes.cpp
bool ws_shows_signs_of_3d();
void ws_note_painting();       // painted.cpp: the command that is about to be executed
bool ws_is_squeezed_already(); // the texture of the packet being drawn is part of a squeezed picture
void ws_judge_painting();      // the picture that is shown now
PaintingVerdict ws_verdict(const PaintedPicture& shown, const PaintingVerdict& last); // no side effects
bool ws_backdrop_ends_at_edges(); // backdrops.cpp: recent pictures are made for the console's screen alone
void ws_split_vblank();           // viewports.cpp
void ws_sites_changed();          // site_hooks.cpp: call after changing a table, the mode or the margin override
void ws_census_note();            // diagnostics.cpp: the primitive that is about to be drawn

// --- After a reset, or when another state was loaded ---
void ws_forget_tags();
