// The renderer's two tables of operations. The first table draws. The second one is used while the render thread runs, and
// records commands for that thread. If the calling thread has the context, the second table calls the operations of the first.
#include "runtime/opengl/gl_backend.h"

#include "runtime/gpu/gpu.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/gl_present.h"
#include "runtime/render/render_thread.h"
#include "runtime/render/texture_notes.h"

#include <cstring>
#include <new>
#include <tuple>

extern constinit const GpuBackend GL_BACKEND = {
    .name = "opengl",
    .init = glb_init,
    .set_scale = glb_set_scale,
    .scale = glb_scale,
    .set_texture_filter = glb_set_texture_filter,
    .texture_filter = glb_texture_filter,
    .fill_rect = glb_fill_rect,
    .copy_rect = glb_copy_rect,
    .draw = glb_draw,
    .render_display = glb_render_display,
    .render_display_hires = glb_render_display_hires,
    .vram_read = glb_vram_read,
    .vram_transfer_in = glb_vram_transfer_in,
    .vram_transfer_out = glb_vram_transfer_out,
    .wide_configure = glb_wide_configure,
    .wide_set_view = glb_wide_set_view,
    .wide_set_target = glb_wide_set_target,
    .wide_disable_target = glb_wide_disable_target,
    .wide_clear = glb_wide_clear,
    .wide_clear_margins = glb_wide_clear_margins,
    .render_wide_display = glb_render_wide_display,
    .wide_dump_full = glb_wide_dump_full,
    .hd_texture_note = nullptr,
    .vram_upload_open = nullptr, // unfinished uploads don't concern a renderer with its own VRAM
    .wide_feedback_rect = glb_wide_feedback_rect,
};

// --- Recording ---

WideRules g_recorded_rules;

static void replay_rules(const void* payload) { std::memcpy(&g_recorded_rules, payload, sizeof g_recorded_rules); }
const WideRules& wide_rules() { return on_render_thread() ? g_recorded_rules : g_wide_rules; }

static void record_rules() {
    static WideRules s_written;
    if (!std::memcmp(&s_written, &g_wide_rules, sizeof s_written)) return;
    s_written = g_wide_rules;
    if (void* room = rt_cmd_begin(RTH_WIDE_RULES, 0, sizeof s_written)) {
        std::memcpy(room, &s_written, sizeof s_written);
        rt_cmd_commit();
    }
}

bool gl_records() {
    if (!g_gl.rth_on || rt_on_render_thread() || rt_held()) return false;
    // Movies are shown from memory, so this thread does all of the work itself.
    if (gpu_display_is_depth24()) {
        gl_enter("depth24");
        return false;
    }
    record_rules();
    return true;
}

// An operation that returns nothing. It is recorded together with its arguments.
template <RthOp OP, auto OPERATION> struct Recorded;
template <RthOp OP, typename... Args, void (*OPERATION)(Args...)> struct Recorded<OP, OPERATION> {
    using Arguments = std::tuple<std::decay_t<Args>...>;
    static void call(Args... args) {
        if (!gl_records()) return OPERATION(args...);
        if (void* room = rt_cmd_begin(OP, 0, sizeof(Arguments))) {
            new (room) Arguments(args...);
            rt_cmd_commit();
        }
    }
    static void replay(const void* payload) { std::apply(OPERATION, *static_cast<const Arguments*>(payload)); }
};

// An operation that reads what was drawn. The calling thread has to take the context for it.
template <const char* REASON, auto OPERATION> struct Held;
template <const char* REASON, typename Answer, typename... Args, Answer (*OPERATION)(Args...)> struct Held<REASON, OPERATION> {
    static Answer call(Args... args) {
        gl_enter(REASON);
        return OPERATION(args...);
    }
    static Answer read(Args... args) {
        const ContextToRead context(REASON);
        return OPERATION(args...);
    }
};

// clang-format off
#define RECORDED_OPERATIONS(X) \
    X(RTH_FILL, fill_rect) X(RTH_COPY, copy_rect) X(RTH_SHAPE, draw) \
    X(RTH_WIDE_CONFIGURE, wide_configure) X(RTH_WIDE_VIEW, wide_set_view) X(RTH_WIDE_NO_TARGET, wide_disable_target) \
    X(RTH_WIDE_CLEAR, wide_clear) X(RTH_WIDE_CLEAR_MARGINS, wide_clear_margins) X(RTH_WIDE_FEEDBACK, wide_feedback_rect)
// clang-format on

// --- Special operations ---

static void set_target(int key) { glb_wide_set_target(key); }
static void* record_wide_target(int key) {
    Recorded<RTH_WIDE_TARGET, set_target>::call(key);
    // The render thread creates the target later, but the result must not be null.
    return &g_guest_targets.wide;
}

namespace {

// A recorded transfer. Its pixels follow in the record.
struct Transfer {
    int x, y, w, h;
};

} // namespace

static void record_transfer(int x, int y, int w, int h, const u16* src) {
    if (!src || w <= 0 || h <= 0) return;
    const size_t bytes = size_t(w) * size_t(h) * sizeof(u16);
    void* room = gl_records() ? rt_cmd_begin(RTH_TRANSFER, 0, u32(sizeof(Transfer) + bytes)) : nullptr;
    if (!room) {
        gl_enter("oversize_upload");
        return glb_vram_transfer_in(x, y, w, h, src);
    }
    *new (room) Transfer = {x, y, w, h};
    std::memcpy(static_cast<u8*>(room) + sizeof(Transfer), src, bytes);
    rt_cmd_commit();
}
static void replay_transfer(const void* payload) {
    const auto* t = static_cast<const Transfer*>(payload);
    glb_vram_transfer_in(t->x, t->y, t->w, t->h, reinterpret_cast<const u16*>(t + 1));
}

static constexpr char SCALE[] = "set_scale", FILTER[] = "texture_filter", READ[] = "vram_read", DISPLAY[] = "render_display",
                      INIT[] = "init", WIDE[] = "render_wide_display";

static constexpr GpuBackend recording_table() {
    GpuBackend t = {};
    t.name = "opengl";
    t.init = Held<INIT, glb_init>::call;
    t.set_scale = Held<SCALE, glb_set_scale>::call;
    t.scale = glb_scale;
    t.set_texture_filter = Held<FILTER, glb_set_texture_filter>::call;
    t.texture_filter = glb_texture_filter;
    t.render_display = Held<DISPLAY, glb_render_display>::read;
    t.render_display_hires = Held<DISPLAY, glb_render_display_hires>::read;
    t.vram_read = Held<READ, glb_vram_read>::read;
    t.vram_transfer_in = record_transfer;
    t.vram_transfer_out = Held<READ, glb_vram_transfer_out>::read;
    t.wide_set_target = record_wide_target;
    t.render_wide_display = Held<WIDE, glb_render_wide_display>::call;
    t.wide_dump_full = Held<WIDE, glb_wide_dump_full>::call;
    t.hd_texture_note = Recorded<RTH_TEXTURE_NOTE, texture_note_arrived>::call;
#define SET_SLOT(op, slot) t.slot = Recorded<op, glb_##slot>::call;
    RECORDED_OPERATIONS(SET_SLOT)
    return t;
}
extern constinit const GpuBackend GL_RT_BACKEND = recording_table();

// --- Executing ---

void gl_replay(int op, const void* payload) {
    switch (op) {
#define REPLAY(op, slot)                                                                                                       \
    case op: return Recorded<op, glb_##slot>::replay(payload);
        RECORDED_OPERATIONS(REPLAY)
    case RTH_WIDE_TARGET: return Recorded<RTH_WIDE_TARGET, set_target>::replay(payload);
    case RTH_TEXTURE_NOTE: return Recorded<RTH_TEXTURE_NOTE, texture_note_arrived>::replay(payload);
    case RTH_TRANSFER: return replay_transfer(payload);
    case RTH_WIDE_RULES: return replay_rules(payload);
    default: return gl_replay_request(op, payload);
    }
}

// --- Inspecting records ---

template <RthOp OP, auto OPERATION, typename Look> static void look_at(const void* payload, Look look) {
    std::apply(look, *static_cast<const typename Recorded<OP, OPERATION>::Arguments*>(payload));
}

const GpuShape* gl_recorded_shape(int op, const void* payload) {
    if (op != RTH_SHAPE) return gl_requested_shape(op, payload);
    return &std::get<0>(*static_cast<const Recorded<RTH_SHAPE, glb_draw>::Arguments*>(payload));
}

bool gl_recorded_triangle(int op, const void* payload, RecordedTriangle* out) {
    if (op != RTH_SHAPE) return gl_requested_triangle(op, payload, out);
    const GpuShape& shape = *gl_recorded_shape(op, payload);
    if (shape.kind != GpuShape::TRIANGLE) return false;
    *out = {};
    for (int i = 0; i < 3; i++) {
        const GpuCorner& c = shape.corner[i];
        out->x[i] = shape.place(i).x, out->y[i] = shape.place(i).y;
        out->depth[i] = shape.has_depth && c.depth >= 1 ? c.depth : 0;
        if (shape.textured) out->look[i] = u32(c.u) | u32(c.v) << 16;
    }
    const GpuTexture& t = shape.texture;
    out->look[3] = u32(shape.shaded | shape.textured << 1);
    if (shape.textured)
        out->look[4] = u32(t.clut_x | t.clut_y << 16), out->look[5] = t.page;
    else if (!shape.shaded)
        out->look[4] = shape.corner[0].color;
    return true;
}

VramRect gl_recorded_write(int op, const void* payload) {
    VramRect rect;
    if (op == RTH_FILL)
        look_at<RTH_FILL, glb_fill_rect>(payload, [&](int x, int y, int w, int h, u16) { rect = vram_rect(x, y, w, h); });
    if (op == RTH_COPY)
        look_at<RTH_COPY, glb_copy_rect>(
            payload, [&](int, int, int x, int y, int w, int h, GpuMaskBits) { rect = vram_rect(x, y, w, h); });
    if (op == RTH_TRANSFER) {
        const auto* t = static_cast<const Transfer*>(payload);
        rect = vram_rect(t->x, t->y, t->w, t->h);
    }
    return rect;
}

int gl_recorded_base(int op, const void* payload) {
    int base = 0;
    if (op == RTH_WIDE_TARGET) look_at<RTH_WIDE_TARGET, set_target>(payload, [&](int key) { base = key; });
    if (op == RTH_WIDE_CLEAR) look_at<RTH_WIDE_CLEAR, glb_wide_clear>(payload, [&](int key, int, int, u16) { base = key; });
    if (op == RTH_WIDE_CLEAR_MARGINS)
        look_at<RTH_WIDE_CLEAR_MARGINS, glb_wide_clear_margins>(payload, [&](int key, int, int, u16, int) { base = key; });
    return base;
}

extern constinit const GpuBackendExtras GL_EXTRAS = {
    .select_texture_bank = gl_renderer_select_texture_bank,
    .select_texture_bank_live_clut = gl_renderer_select_texture_bank_live_clut,
    .note_wide_triangle_recovery = gl_renderer_note_wide_triangle_recovery,
    .wants_depth = gl_renderer_pgxp_render_wanted,
    .draws_projected = gl_renderer_projective_supported,
    .draw_projected_triangle = gl_renderer_draw_projected_triangle,
};

const GpuBackend* gl_backend_get() { return g_gl.rth_on ? &GL_RT_BACKEND : &GL_BACKEND; }
