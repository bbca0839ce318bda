// The widescreen engine's settings, and what it knows about the game's pictures. Only for files in this folder, and for tests.
#pragma once

#include "runtime/gpu/gpu.h"
#include "runtime/gpu/state.h"
#include "runtime/widescreen/views.h"
#include "runtime/widescreen/widescreen.h"

// A condition on guest memory: it holds while a word has one of several values.
struct StateGate {
    u32 address = 0, values[16] = {};
    int count = 0;
    void set(u32 address, const u32* values, int count);
    bool is_set() const { return address && count; }
    bool matches() const; // always false if no address is set
};

struct WidescreenModel {
    int mode = WS_OFF;
    int cfg_num = 4, cfg_den = 3; // aspect ratio of the display
    int xnum = 1, xden = 1;       // the guest's x is multiplied by xnum / xden; 1 / 1 except with WS_RATIO
    u32 anchor_addr = 0;          // guest address of the anchor for the HUD's sprites; 0 if there is none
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

    // Settings for two players side by side.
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

// Records whether the game has drawn into the left and the right half of the screen separately, as for two players.
struct SplitTrace {
    bool left = false, right = false;
    i32 width = 0, height = 0;
};
// The cells of 8 x 8 pixels that the sprites of one frame cover. Each column of cells has a word, with a bit for each row.
struct BackdropColumns {
    // The columns include both margins.
    static constexpr int CELL = 8, MARGIN = 8, COUNT = 2 * MARGIN + 640 / CELL;
    u32 frame = NO_FRAME;
    u64 rows[COUNT] = {};
};
// The history of flat pictures that end at the edges of the console's screen. Such scenes aren't widened.
struct BackdropHistory {
    bool is_phase = false; // true while such a scene is shown
    u32 phase_frame = 0, match_frame = 0;
    u32 evaluations = 0, matches = 0;
    u32 frame = 0;                         // the frame that was evaluated last
    i32 coverage = 0, margin_coverage = 0; // in percent
    i32 left_coverage = 0, right_coverage = 0;
};
struct WidescreenBox {
    i32 left, top, right, bottom; // in VRAM
};
// A display buffer in VRAM, and what the game has drawn there. `painted` and `scene` have a word for each column of cells, with
// a bit for each row.
struct WidescreenPage {
    static constexpr int CELL = 8, COLUMNS = 640 / CELL;
    WidescreenBox at = {};
    bool was_shown = false, has_scene = false;
    bool is_plain = false;    // little is painted behind the scene
    bool shows_scene = false; // the scene is still visible, even if small things have been drawn over it
    enum Shape : u8 { UNKNOWN, CONSOLE, WIDE };
    Shape shape = UNKNOWN;     // shape in which the picture was begun
    i32 covered = 0;           // number of pixels that flat shapes covered before the scene was drawn
    u32 textures = 0;          // texture pages of the large flat shapes, with a bit for each page
    u64 painted[COLUMNS] = {}; // cells that had a texture before the scene was drawn
    u64 scene[COLUMNS] = {};
    bool is_used() const { return at.right > at.left; }
};
// What is known about a newly shown picture. ws_verdict() uses it to tell painted rooms from skies.
struct PaintedPicture {
    bool is_covered = false;   // most of the picture was painted before the scene was drawn
    bool has_scene = false;    // a part of the picture is in 3D
    bool has_ground = false;   // the scene reaches from edge to edge
    bool is_new = false;       // the whole picture was redrawn
    bool goes_on = false;      // the last flat picture is still there, perhaps with something moving in front of it
    bool is_projected = false; // the geometry engine was used for the picture
    u32 textures = 0;          // as in WidescreenPage
};
struct PaintingVerdict {
    bool is_room = false;
    u32 flats = 0;        // number of new pictures since the last one with a scene
    u32 skies = 0;        // number of consecutive painted pictures that had a ground, at most 2
    u32 sky_textures = 0; // texture pages of those pictures, as in WidescreenPage
};
struct WidescreenViewLayer {
    u32 begin, end, stamp;
    WidescreenView view = {};
};

struct WidescreenSeen {
    // g_frame_count minus ws_frame(). The difference changes when the game goes back in time.
    u32 frame_offset = 0;

    // First columns in VRAM of the latest displayed pictures.
    int fb_base[4] = {}, fb_count = 0;
    bool is_display_base(int x) const;
    // First columns of the last two drawing areas that were as wide as the display, the latest first.
    int drawn_base[2] = {-1, -1};

    // Frames in which the game last did something that helps to tell 3D scenes from flat ones.
    i32 gte_frame = -1, gte_count = 0, gte_prev_verts = 0;
    i32 last_gte_stamp = -1000, last_world3d_stamp = -1000, sust_world3d_stamp = -1000;
    i32 last_tag_stamp = -1000;                         // last frame in which a sprite of the HUD was tagged
    i32 last_3d_stamp = -1000;                          // last frame in which a shaded polygon was drawn
    i32 last_ovh_stamp = -1000, sust_ovh_stamp = -1000; // frames in which polygons reached beyond the console's picture
    u32 ovh_frame = NO_FRAME;
    int ovh_count = 0, prev_ovh_count = 0;

    // Once a scene has been recognized as 3D, it counts as 3D for a few more frames without new signs.
    struct {
        u32 asked = 0, sure = 0; // frames of the last check and of the last clear sign
        bool is_3d = false;
    } latch;
    // Keeps the shape in which a scene was shown, for as long as the title asks to retain the scene.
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
        bool is_over = false; // the scene has begun, so the following primitives aren't part of the backdrop
    } phase;
    BackdropColumns columns;
    BackdropHistory backdrop;

    // Painted pictures, and the scenes in front of them.
    WidescreenPage pages[4] = {};
    WidescreenBox squeezed_copies[4] = {}; // places in VRAM with copies of squeezed pictures
    u32 next_page = 0, next_copy = 0;
    struct {
        PaintingVerdict verdict;
        bool is_decided = false;   // further shapes can't change the verdict
        bool shows_scene = false;  // the displayed picture has a scene, even if it stands still
        bool is_projected = false; // the geometry engine has been used for the next picture
        bool has_loaded = false;   // textures were uploaded while the geometry engine was idle
    } painting;
    // Painted cells of the last picture. All are 0 if that picture wasn't flat.
    u64 flat_picture[WidescreenPage::COLUMNS] = {};

    // Number of frames since each half of the screen was drawn separately, and the size of the whole picture.
    static constexpr u8 NEVER = 255;
    SplitTrace split;
    u8 left_age = NEVER, right_age = NEVER;
    i32 split_width = 0, split_height = 0;

    // Views of scrolling backgrounds.
    WidescreenView view = {};
    u32 view_frame = NO_FRAME; // frame for which `view` was computed
    WidescreenViewLayer layers[8] = {};
    u32 independent_layers = 0; // a bit for each layer with a camera of its own
    i32 layer = -1;             // layer that the game is building; -1 if there is none
    i32 native_cols = 21;       // number of columns of tiles that the game itself would draw
    u32 host_generation = 0;    // incremented each time that the first layer begins
    u32 refill_frame = NO_FRAME, stage_frame = NO_FRAME;
    // When the margins of a drawing area were last cleared: the frame, or `host_generation` if a mod sends packets, plus 1. The
    // index is the first line of the area.
    u32 cleared[VRAM_H] = {};
};
extern WidescreenSeen g_ws_seen;

inline u32 ws_frame() { return u32(g_frame_count) - g_ws_seen.frame_offset; }
// Returns whether a tag is still valid: in the frame in which it was set and in the next two.
inline bool ws_stamp_is_valid(u32 stamp) { return ws_frame() - stamp <= 2; }
// Rounds to the nearest integer, halves away from zero.
inline i64 ws_divide(i64 value, i64 by) { return (value < 0 ? value - by / 2 : value + by / 2) / by; }
inline bool ws_ratio_active() { return g_ws.is_squeezed() && !gpu_ws_present_native_43(); }
// Returns the position that results from squeezing the distance between x and the anchor.
int ws_squeeze(int x, int anchor);

// --- Layout of the console's picture (viewports.cpp) ---
int ws_disp_w();
int ws_disp_h();
// Return the left and upper edge of the console's picture, in the coordinates of drawing commands.
int ws_disp_x();
int ws_disp_y();
// Return the same edges for another drawing area, and a drawing offset that is relative to it.
int ws_disp_x(i32 origin, i32 area_width);
int ws_disp_y(i32 origin);
struct LocalViewport {
    int x, half, width, extra;
};
void ws_note_drawn_picture();
// Returns whether two players share the screen: both halves were drawn separately in recent frames, and the title's condition,
// if there is one, holds.
bool ws_split_is_live();
bool ws_local_viewport_layout(LocalViewport* out);
bool ws_local_viewport_draw_target(int* x);
bool ws_display_viewport_draw_target(int* x);

bool ws_movie_plays(); // scenes.cpp
bool ws_shows_signs_of_3d();
// Called before a drawing command is executed (painted.cpp).
void ws_note_painting();
// Returns whether the texture of the packet being drawn is part of a picture that has already been squeezed.
bool ws_is_squeezed_already();
// Decides whether the displayed picture is a painted room.
void ws_judge_painting();
// Returns the verdict on a newly shown picture, given the previous verdict. Has no side effects.
PaintingVerdict ws_verdict(const PaintedPicture& shown, const PaintingVerdict& last);
// Returns whether recent pictures were flat and ended at the edges of the console's screen (backdrops.cpp).
bool ws_backdrop_ends_at_edges();
void ws_split_vblank(); // viewports.cpp
// Call this after changing a table of sites, the mode or the margin override (site_hooks.cpp).
void ws_sites_changed();
// Records the primitive that is about to be drawn (diagnostics.cpp).
void ws_census_note();

// --- After a reset, or when another state was loaded ---
void ws_forget_tags();
