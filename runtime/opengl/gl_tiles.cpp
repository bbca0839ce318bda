// Window tiles: if the card can't hold all of VRAM at the requested scale, VRAM stays at 1, and only the displayed columns are
// drawn at that scale, in up to four tiles of their own.
//
// Also the queue of batches for all surfaces other than VRAM's. Switching between surfaces is slow, so batches wait here until
// their result is needed.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/opengl/gl_draw.h"

#include <vector>

// --- The queue ---

namespace {

struct QueuedBatch {
    Batch batch;
    bool in_tiles, in_wide;
    Place wide;
    size_t offset; // offset of the batch's vertices in bytes
};

} // namespace

static std::vector<QueuedBatch> s_queue;
static struct {
    GLuint tex, fbo;
    int w, h;
} s_stage;                            // holds the source of a copy until the copy is made
static std::vector<u8> s_vertices[2]; // vertices of the queued batches: untextured, textured

static bool queue_wanted() {
    static const bool s_wanted = env_on("PSX_GL_WIDE_QUEUE", true);
    return s_wanted;
}

static bool in_some_tile(const VramRect& clip) {
    for (int i = 0; i < g_targets->tiles.count; i++) {
        const GlSurface& t = g_targets->tiles.surfaces[i];
        if (clip.overlaps(vram_rect(t.x0, 0, t.width, VRAM_H))) return true;
    }
    return false;
}

void share_batch(const Batch& batch, const void* vertices, const VramRect& box) {
    QueuedBatch queued = {batch, false, false, {}, 0};
    queued.in_wide = wide_place_for(batch, box, &queued.wide);
    queued.in_tiles = g_targets->wide.reach != GlWide::ONLY_HERE && in_some_tile(batch.area);
    if (!queued.in_wide && !queued.in_tiles) return;

    const size_t size = batch.textured ? sizeof(TexturedVertex) : sizeof(FlatVertex);
    std::vector<u8>& store = s_vertices[batch.textured];
    const auto* bytes = static_cast<const u8*>(vertices);
    queued.batch.first = int(store.size() / size);
    store.insert(store.end(), bytes, bytes + size * size_t(batch.count));
    s_queue.push_back(queued);
    constexpr size_t LONGEST = 16 << 20; // in bytes
    if (!queue_wanted() || store.size() > LONGEST) drain_queue();
}

static void draw_queue_into_tile(const Place& tile) {
    begin_place(tile);
    for (const QueuedBatch& queued : s_queue) {
        const VramRect& area = queued.batch.area;
        const VramRect clip = VramRect{area.x0 + tile.xoff, area.y0, area.x1 + tile.xoff, area.y1}.clipped(tile.clip);
        if (!queued.in_tiles || !clip.valid()) continue;
        clip_place(tile, clip);
        draw_batch(queued.batch, tile);
    }
}

void drain_queue() {
    if (s_queue.empty()) return;
    for (bool textured : {false, true})
        if (!s_vertices[textured].empty()) upload_vertices(textured, s_vertices[textured].data(), s_vertices[textured].size());
    each_tile(draw_queue_into_tile);
    for (const QueuedBatch& queued : s_queue) {
        if (!queued.in_wide) continue;
        begin_place(queued.wide);
        draw_batch(queued.batch, queued.wide);
    }
    gl_reset_state();
    s_queue.clear();
    for (std::vector<u8>& store : s_vertices) store.clear();
}

// --- Tiles ---

static u64 tile_bytes(int columns) { return u64(columns) * u64(g_gl.out_scale) * u64(g_gl.out_scale) * VRAM_H * 8; }

static void copy_colors(const GlSurface& from, const GlSurface& to) {
    const int x0 = std::max(from.x0, to.x0), x1 = std::min(from.x0 + from.width, to.x0 + to.width);
    if (x0 >= x1) return;
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, from.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to.fbo);
    p_glBlitFramebuffer((x0 - from.x0) * from.scale, 0, (x1 - from.x0) * from.scale, VRAM_H * from.scale,
                        (x0 - to.x0) * to.scale, 0, (x1 - to.x0) * to.scale, VRAM_H * to.scale, GL_COLOR_BUFFER_BIT,
                        GL_NEAREST);
}

// Adds a tile for the columns x0 to x1 - 1. It takes the place of all tiles for which replaces(tile) is true. Returns null if
// there is no room.
template <typename Replaces> static GlSurface* add_tile(int x0, int x1, Replaces replaces) {
    const int s = g_gl.out_scale;
    u64 bytes = tile_bytes(x1 - x0);
    int kept = 0;
    for (int i = 0; i < g_targets->tiles.count; i++) {
        if (replaces(g_targets->tiles.surfaces[i])) continue;
        bytes += tile_bytes(g_targets->tiles.surfaces[i].width);
        kept++;
    }
    if (kept == 4 || (g_gl.max_dim && g_gl.max_dim < std::max(x1 - x0, VRAM_H) * s) ||
        (g_gl.vram_budget && bytes > g_gl.vram_budget))
        return nullptr;
    GlSurface tile;
    if (!make_surface(&tile, x0, x1 - x0, s)) {
        static bool s_said;
        if (!s_said)
            log_info("GL high-resolution window %dx%d failed to allocate; that display presents at 1x", (x1 - x0) * s,
                     VRAM_H * s);
        s_said = true;
        return nullptr;
    }
    p_glDisable(GL_SCISSOR_TEST);
    copy_colors(g_targets->vram, tile);
    for (int i = 0; i < g_targets->tiles.count; i++) copy_colors(g_targets->tiles.surfaces[i], tile);

    int count = 0;
    for (int i = 0; i < g_targets->tiles.count; i++) {
        GlSurface old = g_targets->tiles.surfaces[i];
        if (replaces(old))
            free_surface(old);
        else
            g_targets->tiles.surfaces[count++] = old;
    }
    g_targets->tiles.surfaces[count++] = tile;
    g_targets->tiles.count = count;
    g_targets->tiles.grows++;
    rebuild_stencil(whole_place(tile), vram_rect(x0, 0, tile.width, VRAM_H));
    log_info("GL high-resolution window x=[%d,%d) at %dx: %dx%d (%llu MiB; %d tile%s)", x0, x1, s, (x1 - x0) * s, VRAM_H * s,
             static_cast<unsigned long long>(tile_bytes(x1 - x0) >> 20), count, count == 1 ? "" : "s");
    return &g_targets->tiles.surfaces[count - 1];
}

const GlSurface* hiw_ensure(int x0, int x1) {
    x0 = std::max(x0, 0), x1 = std::min(x1, VRAM_W);
    if (!g_gl.hiw || x0 >= x1) return nullptr;
    g_targets->tiles.last_x0 = x0, g_targets->tiles.last_x1 = x1;
    drain_queue();
    for (int i = 0; i < g_targets->tiles.count; i++) {
        const GlSurface& t = g_targets->tiles.surfaces[i];
        if (t.x0 <= x0 && x1 <= t.x0 + t.width) return &t;
    }
    // The tile is wider than necessary, so that it still fits if the displayed area moves a little.
    constexpr int STEP = 64;
    const int a = x0 / STEP * STEP, b = (x1 + STEP - 1) / STEP * STEP;
    const auto all = [](const GlSurface&) { return true; };
    const auto overlapping = [&](const GlSurface& t) { return t.x0 < b && a < t.x0 + t.width; };
    const auto none = [](const GlSurface&) { return false; };
    const auto join = [&](auto picks) {
        int from = a, to = b;
        for (int i = 0; i < g_targets->tiles.count; i++) {
            const GlSurface& t = g_targets->tiles.surfaces[i];
            if (picks(t)) from = std::min(from, t.x0), to = std::max(to, t.x0 + t.width);
        }
        return add_tile(from, to, picks);
    };
    const GlSurface* tile = join(all);
    if (!tile) tile = join(overlapping);
    if (!tile) tile = add_tile(a, b, none);
    static bool s_said;
    if (!tile && !s_said) {
        log_info("GL high-resolution window [%d,%d) at %dx does not fit beside %d tile%s (GPU limit %d, %llu MiB budget); that "
                 "display presents at 1x",
                 a, b, g_gl.out_scale, g_targets->tiles.count, g_targets->tiles.count == 1 ? "" : "s", g_gl.max_dim,
                 static_cast<unsigned long long>(g_gl.vram_budget >> 20));
        s_said = true;
    }
    return tile;
}

void free_tiles() {
    for (int i = 0; i < g_targets->tiles.count; i++) free_surface(g_targets->tiles.surfaces[i]);
    g_targets->tiles = {};
    free_surface(&s_stage.tex, &s_stage.fbo, nullptr);
    s_stage = {};
    s_queue.clear();
    for (std::vector<u8>& store : s_vertices) store.clear();
}

// --- Copies ---

static bool stage_grow(int w, int h) {
    if (w <= s_stage.w && h <= s_stage.h) return true;
    free_surface(&s_stage.tex, &s_stage.fbo, nullptr);
    drain_errors();
    s_stage = {make_texture(GL_RGBA8, w, h), 0, w, h};
    if (p_glGetError() == GL_NO_ERROR && make_fbo(&s_stage.fbo, s_stage.tex, 0)) return true;
    free_surface(&s_stage.tex, &s_stage.fbo, nullptr);
    s_stage = {};
    return false;
}

// Makes a copy within the tiles. Parts of the source that are in a tile are copied at the tile's scale, and all others are
// enlarged.
void copy_between_tiles(const VramCopy& c) {
    const int s = g_gl.out_scale;
    if (!stage_grow(c.w * s, c.h * s)) return;
    p_glDisable(GL_SCISSOR_TEST);
    const auto stage = [&](GLuint fbo, const VramRect& from, int scale, int x, int y) {
        p_glBindFramebuffer(GL_READ_FRAMEBUFFER, fbo);
        p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, s_stage.fbo);
        p_glBlitFramebuffer(from.x0 * scale, from.y0 * scale, (from.x1 + 1) * scale, (from.y1 + 1) * scale, x * s, y * s,
                            (x + from.width()) * s, (y + from.height()) * s, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    };
    stage(g_gl.scratch_fbo, vram_rect(c.left, 0, c.w, c.h), g_targets->vram.scale, 0, 0);
    c.each_source([&](const VramRect& part, int x, int y) {
        for (int i = 0; i < g_targets->tiles.count; i++) {
            const GlSurface& t = g_targets->tiles.surfaces[i];
            const VramRect in = part.clipped(vram_rect(t.x0, 0, t.width, VRAM_H));
            if (in.valid()) stage(t.fbo, in.moved(-t.x0, 0), s, x + in.x0 - part.x0, y);
        }
    });
    c.each_destination([&](const VramRect& part, int x, int y) {
        each_tile([&](const Place& tile) {
            const VramRect in = part.clipped(vram_rect(-tile.xoff, 0, tile.width, VRAM_H));
            if (!in.valid()) return;
            begin_place(tile);
            // Added to a position in the tile, these give the position in s_stage.
            const int from_x = (x - part.x0 - tile.xoff) * s, from_y = (y - part.y0) * s;
            draw_blit(tile, {s_stage.tex, 1, c.mask_set, c.mask_check, c.repeats(), c.stencil_waits()},
                      {{in, from_x, from_y, copy_repeat(c, 0)}});
        });
    });
}
