// Keeping what led to a moment: the rings of pictures and display events stand still from then on. And figures of each frame's
// whole state, to find the frame at which two runs part.
#include "common/crc32.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/gpu/timeline.h"
#include "runtime/memory/memory.h"
#include "runtime/present/present_image_ring.h"

#include <cstring>

// --- A marked moment --------------------------------------------------------------------------------------------------

static struct {
    bool frozen, picture_written;
    u32 frame, count;
    u32 wanted_frame; // 0: none
    char path[64];
} s_mark;

static void set_frozen(bool on) {
    s_mark.frozen = on;
    present_image_ring_set_frozen(on);
    gpu_timeline_set_frozen(on);
}

static void mark(u32 frame) {
    if (s_mark.frozen) return;
    s_mark.frame = frame;
    s_mark.count++;
    snprintf(s_mark.path, sizeof s_mark.path, "capture_mark_%u.png", frame);
    u32 width, height;
    s_mark.picture_written = !write_display(s_mark.path, &width, &height);
    set_frozen(true);
}

static void control_mark(const DebugRequest& request, DebugReply& reply) {
    char op[16] = "status";
    request.text("op", op, sizeof op);
    const u32 frame = u32(interrupts_vblank_count());
    if (strcmp(op, "mark") == 0)
        mark(frame);
    else if (strcmp(op, "release") == 0)
        set_frozen(false);
    else if (strcmp(op, "status") != 0)
        return reply.fail("op must be status|mark|release");
    const PresentImageSpan images = present_image_ring_span();
    reply.number("frozen", s_mark.frozen).number("mark_frame", s_mark.frame).number("count", s_mark.count);
    reply.text("path", s_mark.path).number("picture_ok", s_mark.picture_written).array("display_ring");
    reply.number(nullptr, images.first_frame).number(nullptr, images.last_frame).close().number("frame", frame);
}

// The mark comes by itself with that frame; 0 calls it off.
static void mark_later(const DebugRequest& request, DebugReply& reply) {
    if (const int frame = request.number("frame", -1); frame >= 0) s_mark.wanted_frame = u32(frame);
    reply.number("freeze_frame", s_mark.wanted_frame).number("cur_frame", i64(interrupts_vblank_count()));
    reply.number("frozen", s_mark.frozen);
}

// --- Figures of each frame --------------------------------------------------------------------------------------------

namespace {
struct Fingerprint {
    u32 frame, ram, scratchpad, registers;
    u64 cycle;
};
enum : u32 { FINGERPRINTS = 32768 };
Ring<Fingerprint> s_fingerprints;
} // namespace

void capture_frame(const CPUState& cpu, u32 frame) {
    if (s_mark.wanted_frame && frame >= s_mark.wanted_frame) {
        mark(frame);
        s_mark.wanted_frame = 0;
    }
    if (!s_fingerprints.armed()) return;
    s_fingerprints.push({frame, crc32_compute(g_psx_ram, g_psx_ram_size),
                         crc32_compute(g_psx_scratchpad, SCRATCHPAD_BYTES), crc32_compute(cpu.gpr, sizeof cpu.gpr),
                         psx_cycle_count});
}

static void list_fingerprints(const DebugRequest& request, DebugReply& reply) {
    if (!s_fingerprints.armed() && !s_fingerprints.arm(FINGERPRINTS)) return reply.fail("oom");
    const DebugRange frames = frames_wanted(request);
    list_wanted(request, reply, s_fingerprints, request.number("count", 1024, 1, FINGERPRINTS),
                [&](u64, const Fingerprint& f) {
                    if (!frames.holds(f.frame)) return false;
                    reply.object()
                        .number("frame", f.frame)
                        .hex("ram", f.ram)
                        .hex("scratchpad", f.scratchpad)
                        .hex("gpr", f.registers);
                    reply.number("cyc", i64(f.cycle)).close();
                    return true;
                });
}

static const DebugCommand s_commands[] = {
    {"capture_mark", control_mark}, {"capture_freeze", mark_later}, {"frame_fingerprint", list_fingerprints}};
const DebugFamily CAPTURE_COMMANDS = s_commands;
