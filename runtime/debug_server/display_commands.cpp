// Debug commands that keep video memory as it was in each of the last 64 frames, to examine pictures that were only shown for a
// moment. Recording starts with the first request, and stops when a request sets "arm" to 0.
#include "platform/files.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/gpu/display.h"
#include "runtime/opengl/gl_renderer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

namespace {
enum : u32 { FRAMES = 64 };
// A recorded frame. It is stored in s_frames at its number modulo FRAMES.
struct ShownFrame {
    u32 frame;
    bool is_there;
    GpuDisplayInfo display;
    u16 vram[VRAM_PIXELS];
};
ShownFrame* s_frames;
} // namespace

void keep_display(u32 frame) {
    if (!s_frames || capture_is_frozen()) return;
    ShownFrame& f = s_frames[frame % FRAMES];
    f.frame = frame;
    f.is_there = true;
    f.display = gpu_get_shown_picture();
    // The render thread copies the card's memory when it gets there. Waiting for it in each frame would change what it does.
    const bool copied = !f.display.is_24bit && gl_renderer_fbo_peek_deferred(0, 0, VRAM_W, VRAM_H, f.vram);
    if (!copied) memcpy(f.vram, gpu_get_vram(), sizeof f.vram);
}

// Waits until the render thread has made its copies. Call before reading or freeing the frames.
static void finish_copies() { gl_renderer_render_thread_sync("display_ring"); }

ShownFrames shown_frames() {
    ShownFrames range = {~0u, 0};
    for (const ShownFrame& f : std::span(s_frames, s_frames ? size_t(FRAMES) : 0)) {
        if (!f.is_there) continue;
        range.first = std::min(range.first, f.frame);
        range.last = std::max(range.last, f.frame);
    }
    return range.first > range.last ? ShownFrames{} : range;
}

static void tell_frames(const DebugRequest& request, DebugReply& reply) {
    if (request.flag("arm") == 0) {
        finish_copies();
        free(s_frames);
        s_frames = nullptr;
        return;
    }
    if (!s_frames) s_frames = static_cast<ShownFrame*>(calloc(FRAMES, sizeof *s_frames));
    if (!s_frames) return reply.fail("alloc failed");
    const ShownFrames range = shown_frames();
    const auto is_there = [](const ShownFrame& f) { return f.is_there; };
    reply.number("capacity", FRAMES).number("valid", std::count_if(s_frames, s_frames + FRAMES, is_there));
    reply.number("oldest_frame", range.first).number("newest_frame", range.last);
}

static const ShownFrame* find_frame(const DebugRequest& request, DebugReply& reply, char (&path)[512]) {
    const int frame = request.number("frame", -1);
    const ShownFrame* found = s_frames && frame >= 0 ? &s_frames[u32(frame) % FRAMES] : nullptr;
    const char* reason = frame < 0                                  ? "missing frame"
                         : !request.text("path", path, sizeof path) ? "missing path"
                         : !s_frames                                ? "display ring not started (display_ring_stats starts it)"
                         : !found->is_there || found->frame != u32(frame) ? "frame not in display ring"
                                                                          : nullptr;
    if (reason) reply.fail(reason);
    if (!reason) finish_copies();
    return reason ? nullptr : found;
}

static void get_picture(const DebugRequest& request, DebugReply& reply) {
    char path[512];
    const ShownFrame* f = find_frame(request, reply, path);
    if (!f) return;
    if (f->display.disabled || f->display.width <= 0 || f->display.height <= 0) return reply.fail("display disabled");
    const DebugPicture picture = picture_of(f->vram, f->display);
    if (!write_picture(path, picture)) return reply.fail("cannot open file");
    reply.number("frame", f->frame).text("path", path).number("width", picture.width);
    reply.number("height", picture.height).number("depth24", f->display.is_24bit);
}

// Writes all of video memory to a file, as 16-bit words, row by row.
static void get_vram(const DebugRequest& request, DebugReply& reply) {
    char path[512];
    const ShownFrame* f = find_frame(request, reply, path);
    if (!f) return;
    if (!write_file_atomic(path, f->vram, sizeof f->vram)) return reply.fail("cannot open file");
    reply.number("frame", f->frame).text("path", path).number("vram_words", VRAM_PIXELS);
}

static const DebugCommand s_commands[] = {
    {"display_ring_stats", tell_frames}, {"display_ring_get", get_picture}, {"display_ring_aux", get_vram}};
const DebugFamily DISPLAY_COMMANDS = s_commands;
