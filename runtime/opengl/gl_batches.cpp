// Keeps the pending batches, and draws them when something ends them. To keep the guest's order, only one of the two batches
// has triangles at any time, and pending copies are made before a batch is drawn.
#include "runtime/opengl/gl_draw.h"

#include <cmath>

PendingBatch<FlatVertex> g_flat;
PendingBatch<TexturedVertex> g_textured;
GlBatchCounts g_batch_counts;
u64 g_prims, g_textured_prims;

// --- What ended batches ---

namespace {

struct SiteCount {
    int site;
    u64 count;
};

} // namespace

static constexpr int SITES = 128;
static SiteCount s_sites[2][SITES]; // for textured and untextured batches

void note_flush(bool textured, int site) {
    SiteCount* table = s_sites[textured ? 0 : 1];
    for (int i = 0; i < SITES; i++) {
        SiteCount& entry = table[(site + i) % SITES];
        if (entry.site != site && entry.site != 0) continue;
        entry.site = site;
        entry.count++;
        return;
    }
}

int gl_renderer_batch_sites(int untextured, int* codes, u64* counts, int max) {
    gl_enter("batch_sites");
    int found = 0;
    for (const SiteCount& entry : s_sites[untextured != 0]) {
        if (found >= max) break;
        if (!entry.site) continue;
        codes[found] = entry.site;
        counts[found++] = entry.count;
    }
    return found;
}

u64 gl_renderer_batch_diag(GlBatchCounts* out) {
    gl_enter("batch_diag");
    if (out) *out = g_batch_counts;
    return g_batch_counts.batches;
}

// --- Flushing ---

template <typename Vertex> static void flush(PendingBatch<Vertex>& pending, bool textured) {
    make_copies(); // the copies were requested before the batch
    wide_stencil_ready();
    const int count = pending.count;
    Batch batch = {pending.key, textured, pending.filters, g_draw.rules.mask.check, g_draw.rules.area, 0, count};
    pending.count = 0;
    pending.filters = 0;
    pending.order.clear();

    upload_vertices(textured, pending.vertices, sizeof(Vertex) * size_t(count));
    if (g_targets->wide.reach != GlWide::ONLY_HERE) {
        const Place place = vram_place();
        begin_place(place);
        draw_batch(batch, place);
    }
    if (g_targets->wide.current >= 0 || g_targets->tiles.count) {
        float x0 = 1e9f, y0 = 1e9f, x1 = -1e9f, y1 = -1e9f;
        for (int i = 0; i < count; i++) {
            const Vertex& v = pending.vertices[i];
            x0 = std::min(x0, v.x), x1 = std::max(x1, v.x);
            y0 = std::min(y0, v.y), y1 = std::max(y1, v.y);
        }
        const VramRect box = {int(std::floor(x0)), int(std::floor(y0)), int(std::ceil(x1)), int(std::ceil(y1))};
        share_batch(batch, pending.vertices, box);
    }
    gl_reset_state();
}

void flush_flat(int site) {
    if (!g_flat.count) return;
    note_flush(false, site);
    flush(g_flat, false);
}

void flush_textured(int site) {
    if (!g_textured.count) return;
    note_flush(true, site);
    g_batch_counts.batches++;
    g_gl_uploads.before_textured_batch();
    flush(g_textured, true);
}

void flush_batches(int site) {
    flush_flat(site);
    flush_textured(site);
    make_copies();
}

void flush_drawing(int site) {
    flush_batches(site);
    drain_queue();
}
