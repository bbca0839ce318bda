// Collects triangles in two batches, one untextured and one textured, and draws each batch into every surface that shows it.
#pragma once

#include "runtime/opengl/gl_local.h"
#include "runtime/opengl/gl_shaders.h"
#include "runtime/render/software.h"
#include "runtime/render/wide_rules.h"

// --- Settings ---

struct GlDrawState {
    // The player's settings
    int tex_filter; // 0 nearest, 1 bilinear, 2 stable bilinear, 3 edge-directed
    int dither_mode = GL_DITHER_CONSOLE;
    bool accurate_blend = true;
    bool tex_lod;
    int tex_aniso = 1;
    bool window_batching = true;

    GpuRules rules; // of the latest draw. Everything pending has the same area and mask check
};
extern GlDrawState g_draw;
void use_rules(const GpuRules& rules);
void use_mask(GpuMaskBits mask);

// Restores the guest's rules at the end of a scope that draws something from another moment.
class KeepGuestRules {
public:
    KeepGuestRules();
    ~KeepGuestRules();

private:
    GpuRules rules_;
    WideRules wide_;
};

// --- Vertices ---

struct FlatVertex {
    float x, y, sz;
    u8 r, g, b, mask;
    u16 flags, semi; // blending mode + 1, 0 opaque
};

struct TexturedVertex {
    float x, y, u, v, q, sz;
    u8 r, g, b, unused;
    u16 page_x, page_y, clut_x, clut_y;
    i16 limits[4]; // u0, v0, u1, v1
    u8 colors;     // of the page: 0 4-bit, 1 8-bit, 2 15-bit
    u8 semi;       // blending mode + 1, 0 opaque
    u8 flags;
    u8 filter; // bits 0-3 tex_filter or 4: squeezed, bit 4 smaller textures at a distance, 5-7 how a texture is replaced
    u32 window;
    i16 hd_source[4];
};

// --- Movies (gl_movies.cpp) ---
void depth24_upload_policy();
bool depth24_skips_upload(int x, int y, int w, int h);
void depth24_note_outdated(
    const VramRect& rect); // notes that memory is newer there, so that the card is updated after the movie

// --- Batches ---

enum DepthMode : u8 { DEPTH_NONE, DEPTH_TESTED, DEPTH_CLEARS };

// What all triangles of one batch have in common.
struct BatchKey {
    BatchBlending blending = BLEND_NONE;
    int gate = 0;  // backdrop that is stretched over wide pictures; 0: none
    int shift = 0; // in wide pictures
    bool mask_set = false;
    DepthMode depth = DEPTH_NONE;
    bool solid = false;     // precise geometry, while glow is marked in the stencil
    GLuint texels = 0;      // a texture bank; 0: VRAM
    bool live_clut = false; // palettes come from VRAM even with a texture bank
    bool alone = false;     // takes no second triangle
    GLuint replacement = 0;
    int filter = 0;
    u32 window = 0;
};

struct Batch {
    BatchKey key;
    bool textured;
    u32 filters; // that its triangles use, one bit each
    bool mask_check;
    VramRect area;    // drawing area
    int first, count; // vertices
};

// Glow is marked for whole batches, so while that is on, a batch can't mix blending modes.
inline bool can_blend_together(const BatchKey& a, const BatchKey& b) {
    return blend_together(a.blending, b.blending) && (a.blending == b.blending || !g_gl.bcls_on);
}

// --- Adding to batches ---

struct CardCorner { // of a triangle, where surfaces show it
    float x, y, u, v;
};
void add_flat_triangle(const GpuShape& shape, const CardCorner corners[3]);
void add_flat_rectangle(const GpuShape& shape);
void add_line(const GpuShape& shape);
void add_textured_triangle(const GpuShape& shape, CardCorner corners[3]);
void add_textured_rectangle(const GpuShape& shape);
ShownTexels texels_of(const GpuShape& shape);
void add_textured_triangle(const GpuShape& shape, const CardCorner corners[3], const TextureLimits& limits); // uses their u, v

constexpr int BATCH_VERTICES = 8190;
template <typename Vertex> struct PendingBatch {
    BatchKey key;
    u32 filters;
    TwoPassTriangles order;
    int count;
    Vertex vertices[BATCH_VERTICES];
};
extern PendingBatch<FlatVertex> g_flat;
extern PendingBatch<TexturedVertex> g_textured;

void note_flush(bool textured, int site);
void flush_flat(int site);
void flush_textured(int site);
extern GlBatchCounts g_batch_counts;
extern u64 g_prims, g_textured_prims;

// Draws on the card and, while the software renderer maintains VRAM in memory, there as well, exactly as the console would. The
// card goes first, because it may still have to fetch VRAM's old contents.
bool software_draws();
template <typename Card, typename Software> void draw_both(Card card, Software software) {
    if (g_gl.raster_ok) depth24_upload_policy();
    if (g_gl.raster_ok) card();
    if (!software_draws()) return;
    const int faithful = sw_faithful_authority();
    if (g_gl.raster_ok) sw_set_faithful_authority(1);
    software();
    sw_set_faithful_authority(faithful);
}

// --- Drawing one batch into one surface (gl_draw.cpp) ---

struct Place {
    GLuint fbo;
    int width, scale; // in columns; surface pixels per column
    int xoff;         // surface column = VRAM column + xoff
    VramRect clip;    // in the surface's own native pixels
    float stretch = 1, stretch_center = 0;
};
Place vram_place();
Place whole_place(const GlSurface& surface);
void begin_place(const Place& place); // framebuffer, viewport, scissor
void clip_place(const Place& place, const VramRect& clip);
void upload_vertices(bool textured, const void* vertices, size_t bytes);
void draw_batch(const Batch& batch, const Place& place); // of the vertices last uploaded
void apply_psx_blend(int mode);
void mask_stencil(bool check, bool set); // for what is drawn next

bool gl_make_programs();
void gl_apply_settings(); // dithering and so on, to the programs

// Draws rectangles of another texture, with the console's rules for mask bits.
struct Blit {
    GLuint source;
    int divisor;                // surface pixels per source pixel
    bool mask_set, mask_check;  // of the destination
    bool repeats = false;       // some of them are copies for which VramCopy::repeats() is true
    bool stencil_waits = false; // the stencil gets the source's mask bits later
};
struct BlitRect {
    VramRect to;
    int from_x = 0, from_y = 0;       // added to the position, in source pixels
    std::array<float, 4> repeat = {}; // copy_repeat()
};
void draw_blit(const Place& place, const Blit& blit, const std::vector<BlitRect>& rects); // rects mustn't overlap

bool pass_refuses(const char* what, const VramRect& rect);
bool on_render_thread();
void dyn_start();              // once there is a context
bool record_scale(int level);  // for the render thread; false: this thread has to change it
int largest_scale(int wanted); // that VRAM's surface has room for
const WideRules& wide_rules(); // as they were when the current draw was recorded
void draw_projected_triangle(const ProjectedVertex triangle[3], const GpuShape& shape);
void free_tiles();

// --- Copies (gl_copy.cpp) ---
bool make_copy_programs();
void pack_surface(const VramRect& rect); // VRAM's surface into raw_tex
bool scratch_grow(int w, int h);
void surface_color(u16 color, float rgba[4]); // in the surfaces' format
// The same for a channel of 5 bits: in steps of 8, or all the way to 255.
inline u32 surface_channel(u32 c) { return g_draw.accurate_blend ? c << 3 : (c * 527 + 23) >> 6; }
inline u32 full_color(u32 pixel) { // `pixel`: as read back from a surface
    return 0xFF000000 | pixel | (g_draw.accurate_blend ? pixel >> 5 & 0x070707 : 0);
}
void clear_place(const Place& place, const VramRect& rect, const float rgba[4]);
void make_copies(); // all that are pending
void rebuild_mask_stencils();
void rebuild_stencil(const Place& place, const VramRect& rect);

// --- Beside VRAM's surface (gl_wide.cpp, gl_tiles.cpp) ---
int backdrop_gate(const float x[3]);
void wide_update(const VramRect& rect);        // copies VRAM's surface to wide ones after uploads, fills and copies
VramRect wide_drawn_over(const VramRect& box); // the part of VRAM that has to be up to date before `box` is drawn
void wide_stencil_ready();
void rebuild_wide_stencils();
void copy_between_tiles(const VramCopy& copy); // the scratch texture holds the source from VRAM's surface
bool wide_covered_by(int x, int w);            // whether these columns cover the console's part of the current wide picture
int wide_xoff();                               // column of the wide picture = VRAM column + this
bool wide_make_slot(GlWideSlot* slot, int base, int scale);
// Where a batch around `box` goes in the current wide picture; false: nowhere.
bool wide_place_for(const Batch& batch, const VramRect& box, Place* out);
// Call after drawing a batch into VRAM's surface: wide pictures and window tiles get it as well, now or when the queue is
// drained.
void share_batch(const Batch& batch, const void* vertices, const VramRect& box);
template <typename Draw> void each_tile(Draw draw) { // with the whole tile as its place
    for (int i = 0; i < g_targets->tiles.count; i++) draw(whole_place(g_targets->tiles.surfaces[i]));
}

// --- Precise geometry (gl_depth.cpp) ---
extern bool g_depth_used;
// Fills in the vertices' depths if all are known, and returns what that means for the batch.
DepthMode add_depth(const GpuShape& shape, FlatVertex vertices[3]);
DepthMode add_depth(const GpuShape& shape, TexturedVertex vertices[3]);
extern const bool g_logs_triangles; // (gl_triangle_log.cpp)
void write_triangle(const FlatVertex vertices[3], DepthMode depth, int semi);
void write_triangle(const TexturedVertex vertices[3], DepthMode depth, int semi);
void write_depth_clear();
void begin_depth(DepthMode mode, GLint zbias, int first, int count); // of vertices, with their program in use
void end_depth(DepthMode mode, GLint zbias);
