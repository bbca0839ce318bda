// The interface of the OpenGL renderer for other code that draws with OpenGL: presentation, frame generation and render passes.
//
// Code that draws must set all the state that it needs. Afterwards it must turn off blending and the stencil, depth and scissor
// tests, and make all colors writable (gl_reset_state). It can't rely on any framebuffer, program or texture being bound.
#pragma once

#include "platform/gl_functions.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/render/card_rules.h"
#include "runtime/render/wide_rules.h"

#include <algorithm>
#include <atomic>

struct SDL_Window;

// --- Surfaces ---

// A picture of some columns of VRAM in full height, enlarged by `scale`. The first row of VRAM is OpenGL's row 0. Alpha and
// stencil bit 0 hold the mask bit. Stencil bit 1 marks what may glow (bloom). Precise geometry uses the depth buffer.
struct GlSurface {
    GLuint tex, fbo, rb;
    int x0;    // VRAM column at the left edge
    int width; // in VRAM columns
    int scale;

    bool is_like(int w, int s) const { return fbo && width == w && scale == s; }
};
enum : GLuint { STENCIL_MASK_BIT = 1, STENCIL_GLOW = 2 };

// Pictures wider than the console's, one for each display buffer.
constexpr int WIDE_SLOTS = 4;
struct GlWideSlot : GlSurface {
    int base = -1;          // VRAM column of the display buffer, or -1 if the slot is free
    VramRect stencil_stale; // area in which the stencil is out of date, in native pixels
    // Rows that were presented, from shown_y0 to before shown_y1. Both are equal if there are none yet.
    int shown_y0, shown_y1;
};
struct GlWide : WideLayout {
    // Slot of the wide picture that is drawn into in addition to VRAM, or -1 if there is none.
    int current = -1;
    // Result of wide_shows_vram() at the last call of glb_wide_set_target.
    bool showed_vram;
    // Whether the current drawing goes to VRAM and wide pictures, only to VRAM, or only to wide pictures.
    enum { EVERYWHERE, NOT_HERE, ONLY_HERE } reach;
    GlWideSlot slots[WIDE_SLOTS];
};

// Surfaces that hold only the displayed columns. They are used if the card can't hold all of VRAM at the requested scale.
struct GlTiles {
    GlSurface surfaces[4];
    int count;
    int last_x0, last_x1; // columns that were last requested
    u64 grows;
};

// State of the depth buffer for the frame that is being drawn.
struct DepthProgress {
    bool clear_wanted = true;
    int clear_reason;
    float last_mean;
};

// --- What is drawn into ---

// A set of surfaces with their state. Drawing, reading back and presenting all use the set that g_targets points to. That is
// the guest's own set, unless gl_draw_into has changed it.
struct GlTargets {
    GlSurface vram = {0, 0, 0, 0, VRAM_W, 1}; // holds all of VRAM
    GlWide wide;
    GlTiles tiles;
    bool only_shown; // true if neither textures nor the guest ever read what is drawn here

    DrawnPages unpacked;    // areas that were drawn, but not yet copied to raw_tex
    VramRect cpu_dirty;     // area that was drawn, but not yet copied to memory
    VramRect stencil_stale; // area that was drawn with mask bits that the stencil lacks
    DepthProgress depth;
    // One bit for each tile of 16 x 16 pixels that has changed since presentation last cleared the bit. Each word holds a row
    // of tiles.
    u64 present_dirty[VRAM_H / 16];
};
extern GlTargets g_guest_targets;
extern GlTargets* g_targets;
// Makes everything draw into `targets` from now on, or into the guest's own surfaces again if `targets` is null. No drawing may
// be pending. Only the guest's surfaces can be created or freed.
void gl_draw_into(GlTargets* targets);
inline bool gl_draws_for_guest() { return g_targets == &g_guest_targets; }

// --- The renderer ---

struct GlRenderer {
    SDL_Window* win;
    void* ctx;             // SDL_GLContext, or null
    int swap_interval = 1; // 0 off, 1 vsync, -1 adaptive vsync
    bool raster_ok;        // true once the card draws instead of the software renderer
    bool rth_on;           // true while the render thread runs

    // Scales
    int req_scale = 1; // as requested by the host
    int out_scale = 1; // scale of the shown picture; without hiw, also that of VRAM's surface
    int alloc_scale;   // highest scale of dynamic resolution, or 0 if there is none
    bool hiw;          // VRAM stays at scale 1; only the tiles with the displayed columns have out_scale
    int dyn_pending;   // scale to change to after the next present, or 0
    int max_dim;       // longest side that a surface can have, or 0 if unknown
    u64 vram_budget;   // limit for scaled surfaces in bytes, or 0 for none
    int scale_clamp_reason, scale_alloc_retries;

    // VRAM on the card
    GLuint raw_tex, raw_fbo; // VRAM's 16-bit words (R16UI), and below them the words that CardUploads puts aside
    GLuint up_tex;           // uploaded colors on their way to the surfaces (RGBA8, 1024 x 512)
    GLuint scratch_tex, scratch_fbo;
    int scratch_w, scratch_h;
    GLuint empty_vao;                   // for shaders that compute their vertices from gl_VertexID
    GLuint rescale_prog, feedback_prog; // 0 until first used

    // VRAM in memory, and the reasons that make it the authoritative copy
    u16* vram;
    bool cpu_auth_dual;       // the software renderer also draws, into `vram`
    bool hd_native_authority; // textures are replaced, which needs exact words in memory
    bool depth24_skip_up;     // a movie plays, whose frames aren't uploaded
    bool cpu_authority() const { return cpu_auth_dual || hd_native_authority || depth24_skip_up; }

    // What other code requests, through the functions below
    bool bcls_on;       // marks what may glow in the stencil
    bool pass_active;   // true while the guest's drawing is repeated for another view
    VramRect pass_rect; // the only part of VRAM that such a pass may draw to
    // Called before anything but drawing changes VRAM. Returns true to prevent the change. May be null.
    bool (*pass_refuses)(const char* what, const VramRect& rect);
};
extern GlRenderer g_gl;

// --- For other code that draws (gl_vram.cpp) ---

void gl_mark_glow(bool on);
void gl_begin_pass(const VramRect& rect, bool (*refuses)(const char* what, const VramRect& rect));
void gl_end_pass();

// Makes the context current on the calling thread. Public operations that need the context start with this call.
void gl_enter(const char* reason);

// --- Programs (gl_programs.cpp) ---

// Builds a program from its two shaders. Returns 0 on failure; the log says why.
GLuint build_program(const char* vertex, const char* fragment, bool dual_source = false);
// A vertex shader that covers the viewport with one triangle. It is drawn with empty_vao.
extern const char GLSL_WHOLE_VIEWPORT[];

// Creates a texture that is neither filtered nor repeated. `format` is GL_RGBA8 or GL_R16UI.
GLuint make_texture(GLenum format, int w, int h);
// Creates a framebuffer that draws into a texture. `rb` is its buffer for depth and stencil, or 0 for none.
bool make_fbo(GLuint* fbo, GLuint texture, GLuint rb);
// Creates a surface and clears it. Returns false, and creates nothing, if that fails.
bool make_surface(GlSurface* out, int x0, int width, int scale);
void free_surface(GLuint* tex, GLuint* fbo, GLuint* rb);
inline void free_surface(GlSurface& s) { free_surface(&s.tex, &s.fbo, &s.rb); }
void drain_errors();
void gl_reset_state();

// --- Pending drawing (gl_batches.cpp) ---

// Places in the code that end a batch. Reports show these numbers.
enum FlushSite : int {
    SITE_UPLOAD = 2496,
    SITE_PAGE = 3201,
    SITE_CLUT = 3208,
    SITE_READ = 3239,
    SITE_HD_CLEAR = 3592,
    SITE_HD_EVICT = 3627,
    SITE_BEFORE_FLAT = 4637,
    SITE_FLAT_KEY = 4804,
    SITE_FLAT_FULL = 4806,
    SITE_BEFORE_TEXTURED = 4938,
    SITE_TEXTURED_KEY = 4971,
    SITE_TEXTURED_FULL = 4973,
    SITE_BACKDROP = 5100,
    SITE_BACKDROP_END = 5109,
    SITE_FILL = 5163,
    SITE_COPY = 5200,
    SITE_TEXTURE_LOD = 5293,
    SITE_ACCURATE = 5313,
    SITE_DITHERING = 5336,
    SITE_MASK_CHECK = 5351,
    SITE_DRAW_AREA = 5399,
    SITE_MOVIE = 5699,
    SITE_WIDE = 5800,
    SITE_DEPTH_CLEAR = 5900,
    SITE_SCALE = 6000,
    SITE_HD_MODE = 6894,
    SITE_THREAD = 7000,
    SITE_GENERATED = 7100,
    SITE_PASS = 8668,
    SITE_PRESENT_VRAM = 10424,
    SITE_PRESENT_WIDE = 10628,
};
void flush_drawing(int site); // draws everything that is pending

// --- Video memory (gl_vram.cpp) ---

void flush_cpu_upload();                          // sends what has changed in memory to the card
void pack_drawn(const VramRect& rect = ALL_VRAM); // copies what was drawn in `rect` to raw_tex

// --- Wide pictures and window tiles (gl_wide.cpp, gl_tiles.cpp) ---

// Returns the slot for a display buffer, and creates it if needed. Returns -1 if no slot is available.
int wide_slot_for(int base);
void wide_blit_center(int slot);
// Returns whether the middle of wide pictures is copied from VRAM instead of being drawn.
bool wide_shows_vram();

// Returns a tile that holds the columns x0 to x1 - 1, or null if VRAM's surface has to be used.
const GlSurface* hiw_ensure(int x0, int x1);

// --- The scale (gl_scale.cpp) ---

// Changes the scale to `level`. Call after a present if dyn_pending is set.
int dyn_apply(int level);
// The time that presentation takes. All code that draws adds to it; other threads read it through gl_renderer_host_ledger().
extern HostLedger g_host_ledger;
inline void ledger_add(u64& sum, u64 more) { std::atomic_ref(sum).fetch_add(more, std::memory_order_relaxed); }

// --- Record and depth ---

// Records what happened to an area of VRAM. If the surfaces have changed there, also marks the area in present_dirty.
void coh_record(GlCoherence kind, const VramRect& rect);
// Requests that the depth buffer is cleared before it is used again. Reasons: 0 precise geometry was switched on or off, 1
// drawing area, 2 fill, 3 jump in depth, 4 new frame.
void depth_request_clear(int reason);
