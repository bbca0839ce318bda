// Debug commands that mark a moment. The recorded pictures and GPU commands are then frozen, to keep what led to that moment.
//
// Another command keeps checksums of each frame's state, to find the frame at which two runs diverge.
#include "common/crc32.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/timeline.h"
#include "runtime/memory/memory.h"
#include "runtime/present/present_image_ring.h"

#include <cstring>

// --- A marked moment ---

static struct {
    bool frozen, picture_written;
    u32 frame, count;
    u32 wanted_frame; // frame at which the mark is set automatically; 0 if none
    char path[64];
} s_mark;

bool capture_is_frozen() { return s_mark.frozen; }

static void set_frozen(bool on) {
    if (on == s_mark.frozen) return;
    s_mark.frozen = on;
    on ? g_gpu_commands.disarm() : empty_ring(g_gpu_commands);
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
    const ShownFrames shown = shown_frames();
    reply.number("frozen", s_mark.frozen).number("mark_frame", s_mark.frame).number("count", s_mark.count);
    reply.text("wide_path", s_mark.path).number("wide_ok", s_mark.picture_written);
    reply.numbers("display_ring", shown.first, shown.last);
    const GpuCommandRecord *first = g_gpu_commands.get(g_gpu_commands.oldest()),
                           *last = g_gpu_commands.get(g_gpu_commands.total() - 1);
    reply.numbers("gp0_ring", first ? first->frame : 0, last ? last->frame : 0).number("frame", frame);
}

// Chooses the frame at which the mark is set automatically. Frame 0 cancels this.
static void mark_later(const DebugRequest& request, DebugReply& reply) {
    if (const int frame = request.number("frame", -1); frame >= 0) s_mark.wanted_frame = u32(frame);
    reply.number("freeze_frame", s_mark.wanted_frame).number("cur_frame", i64(interrupts_vblank_count()));
    reply.number("frozen", s_mark.frozen);
}

// --- Checksums of each frame ---

namespace {
struct Fingerprint {
    u32 frame, ram, scratchpad, registers;
    u64 cycle;
};
enum : u32 { FINGERPRINTS = 32768 };
Ring<Fingerprint> s_fingerprints;
bool s_begins_with_state; // set if the list restarts when the next savestate is loaded
} // namespace

void capture_frame(const CPUState& cpu, u32 frame) {
    if (s_mark.wanted_frame && frame >= s_mark.wanted_frame) {
        mark(frame);
        s_mark.wanted_frame = 0;
    }
    if (!s_fingerprints.armed()) return;
    const Fingerprint* before = s_fingerprints.get(s_fingerprints.total() - 1);
    if (s_begins_with_state && before && frame != before->frame + 1) {
        s_begins_with_state = false;
        empty_ring(s_fingerprints);
    }
    s_fingerprints.push({frame, crc32_compute(g_psx_ram, g_psx_ram_size), crc32_compute(g_psx_scratchpad, SCRATCHPAD_BYTES),
                         crc32_compute(cpu.gpr, sizeof cpu.gpr), psx_cycle_count});
}

// Lists the checksums. Recording starts with the first request, and makes every frame take longer until a request sets "arm" to
// 0.
static void list_fingerprints(const DebugRequest& request, DebugReply& reply) {
    if (request.flag("arm") == 0) return s_fingerprints.disarm();
    if (!s_fingerprints.armed() && !s_fingerprints.arm(FINGERPRINTS)) return reply.fail("oom");
    if (request.flag("reset_on_load") == 1) {
        s_begins_with_state = true;
        reply.number("armed", 1);
        return;
    }
    const DebugRange frames = frames_wanted(request);
    list_ring(
        reply, s_fingerprints, ring_list(request, 1024, FINGERPRINTS, FIRST_ONES),
        [=](u64, const Fingerprint& f) { return frames.holds(f.frame); },
        [](DebugReply& to, u64, const Fingerprint& f) {
            to.object().number("frame", f.frame).hex("ram", f.ram).hex("scratchpad", f.scratchpad);
            to.hex("gpr", f.registers).number("cyc", i64(f.cycle)).close();
        });
}

static const DebugCommand s_commands[] = {
    {"capture_mark", control_mark}, {"capture_freeze", mark_later}, {"frame_fingerprint", list_fingerprints}};
const DebugFamily CAPTURE_COMMANDS = s_commands;
