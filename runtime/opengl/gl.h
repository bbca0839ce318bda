// The OpenGL renderer, for other code that draws with OpenGL: presentation, frame generation, render passes.
//
// Code that draws sets the state it needs. Afterwards blending and the stencil, depth and scissor tests have to be off, and all
// colors writable (gl_reset_state). Which framebuffer, program or texture is bound is undefined.
#pragma once

#include "platform/gl_functions.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/render/card_rules.h"
#include "runtime/render/wide_rules.h"

#include <algorithm>
#include <atomic>

struct SDL_Window;

// --- Surfaces ---

// A color picture of some columns of VRAM, with all rows, enlarged by `scale`. Row 0 is GL's row 0. Alpha and stencil bit 0 are
// the mask bit; stencil bit 1 marks what may glow (bloom); depth is the precise geometry's.
struct GlSurface {
    GLuint tex, fbo, rb;
    int x0;    // VRAM column at its left edge
    int width; // columns
    int scale;

    bool is_like(int w, int s) const { return fbo && width == w && scale == s; }
};
enum : GLuint { STENCIL_MASK_BIT = 1, STENCIL_GLOW = 2 };

// Pictures wider than the console's, one for each display buffer.
constexpr int WIDE_SLOTS = 4;
struct GlWideSlot : GlSurface {
    int base = -1;          // VRAM column of the display buffer; -1: free
    VramRect stencil_stale; // in its own native pixels
    int shown_y0, shown_y1; // rows that were presented; equal: none yet
};
struct GlWide : WideLayout {
    int current = -1;                               // slot that draws go to as well
    bool showed_vram;                               // at the last call of glb_wide_set_target
    enum { EVERYWHERE, NOT_HERE, ONLY_HERE } reach; // of what is being drawn
    GlWideSlot slots[WIDE_SLOTS];
};

// Surfaces with just the displayed columns, if the card can't hold all of VRAM at the requested scale.
struct GlTiles {
    GlSurface surfaces[4];
    int count;
    int last_x0, last_x1; // columns that were last requested
    u64 grows;
};

struct DepthProgress { // of the frame that is being drawn
    bool clear_wanted = true;
    int clear_reason;
    float last_mean;
};

// --- What is drawn into ---

// Surfaces and their state. Drawing, reading back and presenting all use g_targets, which are the guest's own unless
// gl_draw_into has changed them.
struct GlTargets {
    GlSurface vram = {0, 0, 0, 0, VRAM_W, 1}; // all of it
    GlWide wide;
    GlTiles tiles;
    bool only_shown; // neither textures nor the guest ever read what is drawn here

    DrawnPages unpacked;    // drawn, and not yet in raw_tex
    VramRect cpu_dirty;     // drawn, and not yet in memory
    VramRect stencil_stale; // drawn with mask bits that the stencil lacks
    DepthProgress depth;
    // Tiles of 16 x 16 that changed since presentation last cleared their bits: one word for each row, one bit for each column.
    u64 present_dirty[VRAM_H / 16];
};
extern GlTargets g_guest_targets;
extern GlTargets* g_targets;
// Draws into `targets` from now on; null: the guest's own again. Nothing may be pending. Only the guest's surfaces can be
// created or freed.
void gl_draw_into(GlTargets* targets);
inline bool gl_draws_for_guest() { return g_targets == &g_guest_targets; }

// --- The renderer ---

struct GlRenderer {
    SDL_Window* win;
    void* ctx;             // SDL_GLContext; null: there is none
    int swap_interval = 1; // -1 adaptive
    bool raster_ok;        // the card draws; until then the software renderer does
    bool rth_on;           // the render thread runs

    // Scales
    int req_scale = 1; // requested
    int out_scale = 1; // of what is shown; differs only with hiw
    int alloc_scale;   // highest for dynamic resolution; 0: there is none
    bool hiw;          // VRAM at 1, and tiles of the displayed columns at out_scale
    int dyn_pending;   // scale to change to after the next present; 0: none
    int max_dim;       // largest side of a surface; 0: unknown
    u64 vram_budget;   // bytes for scaled surfaces; 0: no limit
    int scale_clamp_reason, scale_alloc_retries;

    // VRAM on the card
    GLuint raw_tex, raw_fbo; // R16UI, VRAM's own words, and below them what CardUploads puts aside
    GLuint up_tex;           // RGBA8 1024 x 512: uploads on their way
    GLuint scratch_tex, scratch_fbo;
    int scratch_w, scratch_h;
    GLuint empty_vao;                   // for triangles made from the vertex index
    GLuint rescale_prog, feedback_prog; // 0 until they are needed

    // VRAM in memory, and what makes it the authoritative copy
    u16* vram;
    bool cpu_auth_dual;       // the software renderer draws vram
    bool hd_native_authority; // the same, for texture replacement
    bool depth24_skip_up;     // the same, during movies
    bool cpu_authority() const { return cpu_auth_dual || hd_native_authority || depth24_skip_up; }

    // What other code requests, through the functions below
    bool bcls_on;       // mark what glows in the stencil
    bool pass_active;   // the guest's drawing is run again for another view
    VramRect pass_rect; // the only part of VRAM that it may draw to
    // Called before VRAM is changed other than by drawing; returns true to prevent that. May be null.
    bool (*pass_refuses)(const char* what, const VramRect& rect);
};
extern GlRenderer g_gl;

// --- For other code that draws (gl_vram.cpp) ---

void gl_mark_glow(bool on);
void gl_begin_pass(const VramRect& rect, bool (*refuses)(const char* what, const VramRect& rect));
void gl_end_pass();

// Every public operation starts with this: it gives the calling thread the context.
void gl_enter(const char* reason);

// --- Programs (gl_programs.cpp) ---

GLuint build_program(const char* vertex, const char* fragment, bool dual_source = false); // 0: failed, see the log
extern const char GLSL_WHOLE_VIEWPORT[]; // vertex shader: one triangle over the viewport, drawn with empty_vao

GLuint make_texture(GLenum format, int w, int h);                // nearest, clamped; RGBA8 or R16UI
bool make_fbo(GLuint* fbo, GLuint texture, GLuint rb);           // rb 0: no depth and stencil
bool make_surface(GlSurface* out, int x0, int width, int scale); // cleared; creates nothing if it returns false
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
    SITE_HOST_UPLOAD = 6945,
    SITE_THREAD = 7000,
    SITE_GENERATED = 7100,
    SITE_PASS = 8668,
    SITE_PRESENT_VRAM = 10424,
    SITE_PRESENT_WIDE = 10628,
};
void flush_drawing(int site); // draws everything that is pending

// --- Video memory (gl_vram.cpp) ---

void flush_cpu_upload();                          // sends what has changed in memory to the card
void pack_drawn(const VramRect& rect = ALL_VRAM); // copies what was drawn there to raw_tex

// --- Wide pictures and window tiles (gl_wide.cpp, gl_tiles.cpp) ---

int wide_slot_for(int base); // created if needed; -1: none available
void wide_blit_center(int slot);
bool wide_shows_vram(); // whether the middle is copied from VRAM instead of being drawn

const GlSurface* hiw_ensure(int x0, int x1); // a tile with the columns from x0 to before x1; null: use VRAM's surface

// --- The scale (gl_scale.cpp) ---

int dyn_apply(int level); // after a present, with dyn_pending
// All code that draws adds to it; other threads read it through gl_renderer_host_ledger().
extern HostLedger g_host_ledger;
inline void ledger_add(u64& sum, u64 more) { std::atomic_ref(sum).fetch_add(more, std::memory_order_relaxed); }

// --- Record and depth ---

void coh_record(GlCoherence kind, const VramRect& rect); // and marks present_dirty
void depth_request_clear(int reason);                    // 0 switched, 1 drawing area, 2 fill, 3 jump, 4 new frame
