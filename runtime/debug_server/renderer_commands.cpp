// Debug commands that show what the renderers on the graphics card do, and switches that help to measure what some of it costs.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/vulkan/vk_renderer.h"

// Lists the latest operations on VRAM. Recording starts with the first request.
static void list_vram_events(const DebugRequest& request, DebugReply& reply) {
    static const char* const KINDS[] = {"?",    "flush",  "fill",    "copy_src", "copy", "draw",
                                        "pack", "ensure", "present", "upload",   "peek", "diff"};
    const u64 total = gl_renderer_coh_total(), wanted = u64(request.number("n", 200, 1, 8192));
    const int first_frame = request.number("frame_min", -1);
    if (!total && !gl_renderer_coh_arm()) return reply.fail("alloc failed");
    reply.number("total", i64(total)).array("events");
    for (u64 n = total - std::min(total, wanted); n < total; n++) {
        GlCoherenceEvent e;
        if (!gl_renderer_coh_get(n, &e) || (first_frame >= 0 && e.frame < u32(first_frame))) continue;
        reply.array().number(nullptr, i64(n)).number(nullptr, e.frame).text(nullptr, KINDS[e.kind]);
        reply.number(nullptr, e.x0).number(nullptr, e.y0).number(nullptr, e.x1 - e.x0 + 1);
        reply.number(nullptr, e.y1 - e.y0 + 1).close();
    }
}

// Lists the places in the renderer that ended batches. Reports the code of each place, and how often it ended a batch.
static void list_batch_ends(const DebugRequest&, DebugReply& reply) {
    constexpr int MOST = 128;
    int codes[MOST];
    u64 counts[MOST];
    for (const bool flat : {false, true}) {
        const int count = gl_renderer_batch_sites(flat, codes, counts, MOST);
        reply.array(flat ? "flat" : "tex");
        for (int i = 0; i < count; i++) reply.numbers(nullptr, codes[i], counts[i]);
        reply.close();
    }
}

static void tell_vulkan_frames(const DebugRequest& request, DebugReply& reply) {
    std::string text(48 << 10, 0);
    vk_perf_json(text.data(), int(text.size()), u32(request.number("count", 60, 1, 256)));
    reply.members((std::string("\"vk_perf\":") + text.c_str()).c_str());
}

// --- Switches ---

static void switch_window_batches(const DebugRequest& request, DebugReply& reply) {
    if (const int on = request.flag("on"); on >= 0) gl_renderer_set_texture_window_batching(on);
    reply.number("on", gl_renderer_get_texture_window_batching());
}
static void switch_wide_copy(const DebugRequest& request, DebugReply& reply) {
    if (const int on = request.flag("on"); on >= 0) gl_renderer_set_wide_fast(on);
    reply.number("on", gl_renderer_get_wide_fast());
}
static void leave_out_wide(const DebugRequest& request, DebugReply& reply) {
    if (const int mode = request.number("mode", -1); mode >= 0) gl_renderer_set_ws_ablate(mode);
    reply.number("mode", gl_renderer_get_ws_ablate());
}

static const DebugCommand s_commands[] = {{"gl_coh_ring", list_vram_events},  {"batch_sites", list_batch_ends},
                                          {"vk_perf", tell_vulkan_frames},    {"gl_texwin_batch", switch_window_batches},
                                          {"gl_wide_fast", switch_wide_copy}, {"gl_ws_ablate", leave_out_wide}};
const DebugFamily RENDERER_COMMANDS = s_commands;
