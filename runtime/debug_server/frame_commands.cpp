// Debug commands that show the last ten minutes frame by frame: registers, display, pad, and chosen memory.
#include "runtime/core/dispatch.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/memory.h"

#include <cstdlib>
#include <cstring>

namespace {

enum : u32 { HISTORY = 36000, SNAPSHOTS = 4, SNAPSHOT_BYTES = 128, MOST_LISTED = 200 };

struct FrameRecord {
    u32 frame;
    u32 gpr[32], hi, lo;
    u32 status, cause, epc;
    u32 i_stat, i_mask;
    u32 function;   // function that the guest was in
    u64 dispatches; // number of dispatches from the start to the end of the frame
    u16 display_x, display_y, display_width, display_height;
    bool display_disabled;
    u16 pad_buttons, sio_stat, sio_ctrl;
    u32 snapshot_address[SNAPSHOTS]; // 0 for unused slots
    u8 snapshot[SNAPSHOTS][SNAPSHOT_BYTES];
};

FrameRecord* s_history; // indexed by the frame's number modulo HISTORY
u32 s_count;            // number of frames recorded since s_first; some frames may be missing
u32 s_first, s_last;
u32 s_snapshot_addresses[SNAPSHOTS];

// Clients expect the result of a comparison with another run for each frame. This program doesn't compare frames.
enum { NOT_VERIFIED = -1 };

u32 oldest_frame() { return s_last - s_first < HISTORY ? s_first : s_last - (HISTORY - 1); }

const FrameRecord* find_record(int frame) {
    if (!s_count || frame < 0 || u32(frame) < oldest_frame() || u32(frame) > s_last) return nullptr;
    const FrameRecord& record = s_history[u32(frame) % HISTORY];
    return record.frame == u32(frame) ? &record : nullptr;
}

u32 count_dispatches(const FrameRecord& record) {
    const FrameRecord* before = find_record(int(record.frame) - 1);
    return before ? u32(record.dispatches - before->dispatches) : 0;
}

void note_frame(u32 frame) {
    if (!s_count || frame <= s_last) s_first = frame, s_count = 0; // an earlier savestate was loaded
    s_last = frame;
    s_count++;
}

} // namespace

void record_frame(const CPUState& cpu, u32 frame) {
    if (!s_history) s_history = static_cast<FrameRecord*>(calloc(HISTORY, sizeof *s_history));
    if (!s_history) return;
    note_frame(frame);
    FrameRecord& record = s_history[frame % HISTORY];
    record.frame = frame;
    memcpy(record.gpr, cpu.gpr, sizeof record.gpr);
    record.hi = cpu.hi;
    record.lo = cpu.lo;
    record.status = cpu.cop0[COP0_SR];
    record.cause = cpu.cop0[COP0_CAUSE];
    record.epc = cpu.cop0[COP0_EPC];
    record.i_stat = i_stat;
    record.i_mask = i_mask;
    record.function = g_guest_place.function;
    record.dispatches = g_disp_tail_seq;
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    record.display_x = u16(display.x);
    record.display_y = u16(display.y);
    record.display_width = u16(display.width);
    record.display_height = u16(display.height);
    record.display_disabled = display.disabled;
    record.pad_buttons = u16(sio_get_pad_buttons_slot(0));
    const SioDebugState sio = sio_debug_state();
    record.sio_stat = sio.stat;
    record.sio_ctrl = sio.ctrl;
    for (u32 slot = 0; slot < SNAPSHOTS; slot++) {
        const u32 address = record.snapshot_address[slot] = s_snapshot_addresses[slot];
        for (u32 i = 0; address && i < SNAPSHOT_BYTES; i++) record.snapshot[slot][i] = u8(psx_guest_read_byte(address + i));
    }
}

// --- Single frames ---

static void tell_history(const DebugRequest&, DebugReply& reply) {
    reply.number("count", s_count).number("oldest", s_count ? oldest_frame() : 0).number("newest", s_last);
}

static const FrameRecord* wanted_record(const DebugRequest& request, DebugReply& reply) {
    const int frame = request.number("frame", -1);
    const FrameRecord* record = find_record(frame);
    if (!record) reply.fail(frame < 0 ? "missing frame" : "frame not in buffer");
    return record;
}

static void get_frame(const DebugRequest& request, DebugReply& reply) {
    const FrameRecord* r = wanted_record(request, reply);
    if (!r) return;
    reply.number("frame", r->frame).number("verify_pass", NOT_VERIFIED).number("diff_count", 0);
    reply.hex("cop0_sr", r->status).hex("cop0_cause", r->cause).hex("cop0_epc", r->epc);
    reply.hex("i_stat", r->i_stat).hex("i_mask", r->i_mask).object("display").number("x", r->display_x);
    reply.number("y", r->display_y).number("w", r->display_width).number("h", r->display_height);
    reply.number("disabled", r->display_disabled).close().hex("pad_buttons", r->pad_buttons, 4);
    reply.hex("sio_stat", r->sio_stat, 4).hex("sio_ctrl", r->sio_ctrl, 4);
    reply.number("dispatch_count", count_dispatches(*r)).number("total_dispatches", i64(r->dispatches));
    reply.hex("last_func", r->function).array("gpr");
    for (u32 value : r->gpr) reply.hex(nullptr, value);
    reply.close().hex("hi", r->hi).hex("lo", r->lo);
}

void add_latest_frames(DebugReply& reply, const char* key, int count) {
    reply.array(key);
    const u32 oldest = s_count ? std::max(oldest_frame(), s_last - std::min(s_last, u32(count) - 1)) : 1;
    for (u32 frame = oldest; frame <= s_last; frame++) {
        const FrameRecord* r = find_record(int(frame));
        if (!r) continue;
        reply.object().number("frame", frame).hex("sr", r->status).hex("cause", r->cause).hex("epc", r->epc);
        reply.hex("i_stat", r->i_stat).hex("i_mask", r->i_mask).hex("pad", r->pad_buttons, 4);
        reply.hex("sio_stat", r->sio_stat, 4).hex("sio_ctrl", r->sio_ctrl, 4).number("verify", NOT_VERIFIED);
        reply.number("dispatch_count", count_dispatches(*r)).number("total_dispatches", i64(r->dispatches));
        reply.object("disp").number("x", r->display_x).number("y", r->display_y).number("w", r->display_width);
        reply.number("h", r->display_height).number("off", r->display_disabled).close();
        reply.hex("last_func", r->function).close();
    }
    reply.close();
}

// --- Many frames ---

template <typename Show> static void list_frames(const DebugRequest& request, DebugReply& reply, const char* key, Show show) {
    const int start = request.number("start", -1), end = request.number("end", -1);
    if (start < 0 || end < 0) return reply.fail("missing start/end");
    if (i64(end) - start >= MOST_LISTED) return reply.fail("max 200 frames per request");
    reply.array(key);
    for (i64 frame = start; frame <= end; frame++) show(int(frame), find_record(int(frame)));
}

static void frame_range(const DebugRequest& request, DebugReply& reply) {
    list_frames(request, reply, "frames", [&](int frame, const FrameRecord* r) {
        reply.object().number("frame", frame);
        if (r) {
            reply.number("verify", NOT_VERIFIED).hex("sr", r->status).hex("i_stat", r->i_stat);
            reply.hex("pad", r->pad_buttons, 4);
        } else {
            reply.flag("available", false);
        }
        reply.close();
    });
}

static void frame_timeseries(const DebugRequest& request, DebugReply& reply) {
    list_frames(request, reply, "ts", [&](int, const FrameRecord* r) {
        if (!r) {
            reply.members("null");
            return;
        }
        reply.object().number("f", r->frame).number("v", NOT_VERIFIED).number("dc", count_dispatches(*r));
        reply.hex("sr", r->status).hex("ist", r->i_stat).hex("imk", r->i_mask).hex("pad", r->pad_buttons, 4);
        reply.close();
    });
}

// --- Memory saved with each frame ---

static void set_snapshot(const DebugRequest& request, DebugReply& reply) {
    const int slot = request.number("slot", -1);
    u32 address;
    if (slot < 0 || slot >= int(SNAPSHOTS)) return reply.fail("invalid slot (0-3)");
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    s_snapshot_addresses[slot] = address;
    reply.number("slot", slot).hex("addr", address);
}

static void get_snapshots(const DebugRequest&, DebugReply& reply) {
    reply.array("snapshots");
    for (u32 slot = 0; slot < SNAPSHOTS; slot++) {
        const u32 address = s_snapshot_addresses[slot];
        reply.object().number("slot", slot).hex("addr", address).flag("active", address != 0).close();
    }
}

static void read_frame_ram(const DebugRequest& request, DebugReply& reply) {
    const FrameRecord* record = wanted_record(request, reply);
    if (!record) return;
    u32 address;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    const u32 length = u32(request.number("len", 1, 1, SNAPSHOT_BYTES));
    for (u32 slot = 0; slot < SNAPSHOTS; slot++) {
        const u32 start = record->snapshot_address[slot];
        if (!start || address < start || u64(address) + length > u64(start) + SNAPSHOT_BYTES) continue;
        reply.number("frame", record->frame).hex("addr", address).number("len", length);
        reply.bytes("hex", record->snapshot[slot] + (address - start), length);
        return;
    }
    reply.fail("address not in any snapshot region for this frame");
}

static const DebugCommand s_commands[] = {{"history", tell_history},         {"get_frame", get_frame},
                                          {"frame_range", frame_range},      {"frame_timeseries", frame_timeseries},
                                          {"set_snapshot", set_snapshot},    {"get_snapshots", get_snapshots},
                                          {"read_frame_ram", read_frame_ram}};
const DebugFamily FRAME_COMMANDS = s_commands;
