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

    // Rules of the latest draw. Everything that is pending has the same drawing area and mask check.
    GpuRules rules;
};
extern GlDrawState g_draw;
void use_rules(const GpuRules& rules);
void use_mask(GpuMaskBits mask);

// Restores the guest's rules at the end of a scope. Used while something from another moment is drawn.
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
    u16 flags, semi; // semi: blending mode + 1, or 0 for opaque
};

struct TexturedVertex {
    float x, y, u, v, q, sz;
    u8 r, g, b, unused;
    u16 page_x, page_y, clut_x, clut_y;
    i16 limits[4]; // u0, v0, u1, v1
    u8 colors;     // texels of the page: 0 4-bit, 1 8-bit, 2 15-bit
    u8 semi;       // blending mode + 1, or 0 for opaque
    u8 flags;
    // Bits 0 to 3 are tex_filter, or 4 for squeezed textures. Bit 4 is set for smaller textures at a distance. Bits 5 to 7 say
    // how the texture is replaced.
    u8 filter;
    u32 window;
    i16 hd_source[4];
};

// --- Movies (gl_movies.cpp) ---
void depth24_upload_policy();
bool depth24_skips_upload(int x, int y, int w, int h);
// Notes that an area is newer in memory than on the card, so that the card is updated after the movie.
void depth24_note_outdated(const VramRect& rect);

// --- Batches ---

enum DepthMode : u8 { DEPTH_NONE, DEPTH_TESTED, DEPTH_CLEARS };

// The properties that all triangles of a batch share.
struct BatchKey {
    BatchBlending blending = BLEND_NONE;
    int gate = 0;  // nonzero for a backdrop that is stretched over wide pictures
    int shift = 0; // shift to the right in wide pictures
    bool mask_set = false;
    DepthMode depth = DEPTH_NONE;
    bool solid = false;     // true for precise geometry while glow is marked in the stencil
    GLuint texels = 0;      // texture bank, or 0 for VRAM
    bool live_clut = false; // palettes come from VRAM even with a texture bank
    bool alone = false;     // true if the batch takes no second triangle
    GLuint replacement = 0;
    int filter = 0;
    u32 window = 0;
};

struct Batch {
    BatchKey key;
    bool textured;
    u32 filters; // one bit for each filter that the triangles use
    bool mask_check;
    VramRect area;    // drawing area
    int first, count; // range of vertices
};

// Returns whether the blending modes of two triangles allow them to share a batch. Glow is marked for whole batches, so while
// that is on, a batch can't mix blending modes.
inline bool can_blend_together(const BatchKey& a, const BatchKey& b) {
    return blend_together(a.blending, b.blending) && (a.blending == b.blending || !g_gl.bcls_on);
}

// --- Adding to batches ---

// A corner of a triangle at its place on the surfaces.
struct CardCorner {
    float x, y, u, v;
};
void add_flat_triangle(const GpuShape& shape, const CardCorner corners[3]);
void add_flat_rectangle(const GpuShape& shape);
void add_line(const GpuShape& shape);
void add_textured_triangle(const GpuShape& shape, CardCorner corners[3]);
void add_textured_rectangle(const GpuShape& shape);
ShownTexels texels_of(const GpuShape& shape);
// Adds a triangle with the texture coordinates of `corners` instead of those of `shape`.
void add_textured_triangle(const GpuShape& shape, const CardCorner corners[3], const TextureLimits& limits);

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

// Returns whether the software renderer has to draw as well, to maintain VRAM in memory.
bool software_draws();
// Draws on the card and, if necessary, with the software renderer as well. The card goes first, because it may still have to
// fetch the old contents of VRAM.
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
    int width, scale; // width in columns, surface pixels per column
    int xoff;         // surface column = VRAM column + xoff
    VramRect clip;    // in the surface's own native pixels
    float stretch = 1, stretch_center = 0;
};
Place vram_place();
Place whole_place(const GlSurface& surface);
void begin_place(const Place& place); // sets framebuffer, viewport and scissor
void clip_place(const Place& place, const VramRect& clip);
void upload_vertices(bool textured, const void* vertices, size_t bytes);
void draw_batch(const Batch& batch, const Place& place); // draws the vertices that were uploaded last
void apply_psx_blend(int mode);
void mask_stencil(bool check, bool set); // sets the stencil test for what is drawn next

bool gl_make_programs();
void gl_apply_settings(); // passes dithering and other settings to the programs

// Rectangles that draw_blit copies from another texture, following the console's rules for mask bits.
struct Blit {
    GLuint source;
    int divisor;                // surface pixels per source pixel
    bool mask_set, mask_check;  // mask settings for the destination
    bool repeats = false;       // VramCopy::repeats() is true for some of the rectangles
    bool stencil_waits = false; // the stencil gets the source's mask bits later
};
struct BlitRect {
    VramRect to;
    int from_x = 0, from_y = 0;       // offset from a pixel to its source, in source pixels
    std::array<float, 4> repeat = {}; // result of copy_repeat()
};
void draw_blit(const Place& place, const Blit& blit, const std::vector<BlitRect>& rects); // rects mustn't overlap

bool pass_refuses(const char* what, const VramRect& rect);
bool on_render_thread();
void dyn_start(); // sets up dynamic resolution; call once there is a context
// Records a change of scale for the render thread. Returns false if the calling thread has to make the change.
bool record_scale(int level);
// Returns the largest scale, up to `wanted`, that VRAM's surface has room for.
int largest_scale(int wanted);
// Returns the rules for wide pictures as they were when the current draw was recorded.
const WideRules& wide_rules();
void draw_projected_triangle(const ProjectedVertex triangle[3], const GpuShape& shape);
void free_tiles();

// --- Copies (gl_copy.cpp) ---
bool make_copy_programs();
void pack_surface(const VramRect& rect); // converts VRAM's surface to words in raw_tex
bool scratch_grow(int w, int h);
void surface_color(u16 color, float rgba[4]); // converts a color to the surfaces' format
// Converts a 5-bit channel to 8 bits. With accurate blending, the result is a multiple of 8. Otherwise it covers the full range
// to 255.
inline u32 surface_channel(u32 c) { return g_draw.accurate_blend ? c << 3 : (c * 527 + 23) >> 6; }
// Converts a pixel that was read back from a surface to opaque colors with the full range to 255.
inline u32 full_color(u32 pixel) { return 0xFF000000 | pixel | (g_draw.accurate_blend ? pixel >> 5 & 0x070707 : 0); }
void clear_place(const Place& place, const VramRect& rect, const float rgba[4]);
void make_copies(); // makes all pending copies
void rebuild_mask_stencils();
void rebuild_stencil(const Place& place, const VramRect& rect);

// --- Beside VRAM's surface (gl_wide.cpp, gl_tiles.cpp) ---
int backdrop_gate(const float x[3]);
// Copies an area of VRAM's surface to the wide pictures. Call after uploads, fills and copies.
void wide_update(const VramRect& rect);
// Returns the part of VRAM that has to be up to date before `box` is drawn.
VramRect wide_drawn_over(const VramRect& box);
void wide_stencil_ready();
void rebuild_wide_stencils();
// Makes a copy in the window tiles. The scratch texture must hold the source from VRAM's surface.
void copy_between_tiles(const VramCopy& copy);
// Returns whether these columns cover the console's part of the current wide picture.
bool wide_covered_by(int x, int w);
// Returns what has to be added to a VRAM column to get the column of the wide picture.
int wide_xoff();
bool wide_make_slot(GlWideSlot* slot, int base, int scale);
// Finds the place of a batch around `box` in the current wide picture. Returns false if the batch isn't drawn there.
bool wide_place_for(const Batch& batch, const VramRect& box, Place* out);
// Draws a batch into wide pictures and window tiles, now or when the queue is drained. Call after drawing the batch into VRAM's
// surface.
void share_batch(const Batch& batch, const void* vertices, const VramRect& box);
// Calls draw(place) for each window tile. The place covers the whole tile.
template <typename Draw> void each_tile(Draw draw) {
    for (int i = 0; i < g_targets->tiles.count; i++) draw(whole_place(g_targets->tiles.surfaces[i]));
}

// --- Precise geometry (gl_depth.cpp) ---
extern bool g_depth_used;
// Stores the depths of the vertices if all of them are known. Returns the depth mode that the triangle needs.
DepthMode add_depth(const GpuShape& shape, FlatVertex vertices[3]);
DepthMode add_depth(const GpuShape& shape, TexturedVertex vertices[3]);
extern const bool g_logs_triangles; // whether triangles are logged (gl_triangle_log.cpp)
void write_triangle(const FlatVertex vertices[3], DepthMode depth, int semi);
void write_triangle(const TexturedVertex vertices[3], DepthMode depth, int semi);
void write_depth_clear();
// Draws the depths of a range of vertices. Call while the program for these vertices is in use.
void begin_depth(DepthMode mode, GLint zbias, int first, int count);
void end_depth(DepthMode mode, GLint zbias);
