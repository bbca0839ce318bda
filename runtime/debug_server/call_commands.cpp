// The registers before and after each call that the guest makes from a chosen stretch of its code.
#include "common/ring.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/debug_server/commands.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"

namespace {

enum : u32 { V0 = 2, S0 = 16, S3 = 19, SP = 29, RA = 31, MOST_CALLS = 128 };

struct Registers {
    u32 pc, ra, sp, s0, s3;
};
struct CallRecord {
    u64 cycle;
    u32 frame, target;
    Registers before, after; // after.pc is 0 until the call has returned
    u32 v0;
    bool in_exception;
};
Ring<CallRecord> s_calls;

u32 s_low, s_high;
u32 s_places[MOST_CALLS]; // of the call instructions there
u32 s_place_count;

Registers registers(const CPUState* ctx) {
    const u32* r = ctx->gpr;
    return {ctx->pc, r[RA], r[SP], r[S0], r[S3]};
}

u32 call_target(const CPUState* ctx, Instruction i) {
    return i.opcode() == OP_JAL ? i.jump_target(ctx->pc) : ctx->gpr[i.rs()];
}

void begin_call(CPUState* ctx, void*) {
    u32 word = 0;
    psx_peek_word(ctx->pc, &word);
    s_calls.push({psx_cycle_count,
                  u32(interrupts_vblank_count()),
                  call_target(ctx, {word}),
                  registers(ctx),
                  {},
                  0,
                  psx_get_in_exception() != 0});
}

// The guest may also come here by another way, and calls may be nested.
void end_call(CPUState* ctx, void*) {
    for (u64 n = s_calls.total(); n > s_calls.oldest(); n--) {
        CallRecord& call = *s_calls.get(n - 1);
        if (call.after.pc || call.before.pc + 8 != ctx->pc || call.before.sp != ctx->gpr[SP]) continue;
        call.after = registers(ctx);
        call.v0 = ctx->gpr[V0];
        return;
    }
}

bool is_call(u32 word) {
    const Instruction i = {word};
    return i.opcode() == OP_JAL || (i.opcode() == OP_SPECIAL && i.function() == FN_JALR);
}

void disarm() {
    for (u32 i = 0; i < s_place_count; i++) {
        dispatch_call_no_more(s_places[i], begin_call, nullptr);
        dispatch_call_no_more(s_places[i] + 8, end_call, nullptr);
    }
    s_place_count = s_low = s_high = 0;
}

void arm(u32 low, u32 high) {
    disarm();
    s_calls.arm(64);
    s_low = low;
    s_high = high;
    u32 word;
    for (u32 at = low & ~3u; at < high && s_place_count < MOST_CALLS && psx_peek_word(at, &word); at += 4) {
        if (!is_call(word)) continue;
        dispatch_call_at(at, begin_call, nullptr);
        dispatch_call_at(at + 8, end_call, nullptr);
        s_places[s_place_count++] = at;
    }
}

void tell_window(DebugReply& reply) {
    reply.flag("armed", s_low < s_high).hex("lo", s_low).hex("hi", s_high);
}

void list_calls(DebugReply& reply) {
    tell_window(reply);
    reply.number("total", i64(s_calls.total())).array("entries");
    for (u64 n = s_calls.oldest(); n < s_calls.total(); n++) {
        const CallRecord& c = *s_calls.get(n);
        const Registers &b = c.before, &a = c.after;
        reply.object().number("cyc", i64(c.cycle)).number("f", c.frame).hex("pc", b.pc).hex("tgt", c.target);
        reply.hex("sp_b", b.sp).hex("ra_b", b.ra).hex("s0_b", b.s0).hex("s3_b", b.s3);
        reply.hex("pc_a", a.pc)
            .hex("ra_a", a.ra)
            .hex("sp_a", a.sp)
            .hex("s0_a", a.s0)
            .hex("s3_a", a.s3)
            .hex("v0_a", c.v0);
        reply.number("in_exc", c.in_exception).close();
    }
}

void callret_watch(const DebugRequest& request, DebugReply& reply) {
    u32 low = 0, high = 0;
    const bool has_low = request.word("lo", &low), has_high = request.word("hi", &high);
    if (has_low && low && !has_high) {
        reply.set_ok(false);
        reply.text("error", "lo without hi");
        tell_window(reply);
        reply.text("note",
                   "pass BOTH lo and hi (hi > lo) to arm, or disarm=true to stop; window left unchanged");
    } else if (request.flag("disarm") == 1 || (has_low && !has_high)) {
        disarm();
        tell_window(reply);
    } else if (has_low) {
        arm(low, high);
        tell_window(reply);
        if (low >= high) reply.text("note", "empty window (hi <= lo) - NOT recording");
    } else {
        list_calls(reply);
    }
}

const DebugCommand s_commands[] = {{"callret_watch", callret_watch}};

} // namespace

const DebugFamily CALL_COMMANDS = s_commands;
