// Commands for things that this program doesn't have or record, such as translated functions that call each other on the
// host's stack. Tools that know the protocol send them anyway, and get an empty record. A warning in the answer says that an
// empty record doesn't mean that nothing happened.
#include "runtime/debug_server/commands.h"

#include <array>
#include <utility>

namespace {

struct Absent {
    const char* name;
    const char* members;          // JSON members of the answer
    const char* needed = nullptr; // a required number, which the answer repeats
};

#define EMPTY_LIST R"("total":0,"available":0,"entries":[])"
#define EMPTY_WINDOW EMPTY_LIST R"(,"emitted":0)", "byte_seq"
#define EMPTY_DEVICE                                                                                                           \
    R"({"tx_total":0,"armed":0,"no_ack":0,"no_ackirqen":0,"ctrl_last":"0x0000",)"                                              \
    R"("stat_pre_last":"0x0000","stat_post_last":"0x0000"})"

constexpr Absent ABSENT[] = {
    // Calls on the host's stack
    {"call_focus_dump", R"("total":0,"available":0,"oldest":0,"seq_lo":0,"seq_hi":0,"entries":[],"emitted":0)"},
    {"call_focus_reset", ""},
    {"call_focus_stats", R"("total":0,"capacity":0,"oldest_seq":0,"newest_seq":0)"},
    {"ce_profile", R"("ce":{"cur_frame":4294967295,"cur_entries":0,"cur_max_kb":0,"trip":{"frame":0,"kb":0,"base":"0x0",)"
                   R"("dealloc":"0x0","sp":"0x0"},"frames":[]})"},
    {"dispatch_tail", R"("total":0,"count":0,"addrs":[])"},
    {"fn_exit_dump", R"("total":0,"oldest":0,"seq_lo":0,"seq_hi":0,"entries":[],"emitted":0)"},
    {"xprobe", R"("xprobe":{"tripped":0,"watched":[],"summary":[],"detail":[]})"},
    {"xprobe_arm", R"("frame_trip":0,"stk_kb":0,"warmup":0)"},
    {"xprobe_watch", R"("count":0,"watching":[],"note":"no targets watched - the xprobe watched dump will be empty )"
                     R"(regardless of what the game calls; pass targets=0x... to watch")"},

    // Traces that follow one game's own memory
    {"card_mgr_clear", ""},
    {"card_mgr_trace", R"("total":0,"oldest":0,"entries":[])"},
    {"card_trace_dump", R"("total":0,"count":0,"filtered":0,"entries":[])"},
    {"chain_trace", EMPTY_LIST},
    {"evcb_walk_dump", R"("total":0,"entry_count":0,"exit_count":0,"shown":0,"snapshots":[])"},
    {"evcb_walk_stats", R"("total":0,"entry_count":0,"exit_count":0,"unwound_count":0,"pending_active":0,"ring_cap":0,)"
                        R"("max_entries":32)"},
    {"first_failure", R"("frame":-1,"message":"no failures found")"},
    {"probe_clear", ""},
    {"probe_trace", EMPTY_LIST},
    {"restore_trace", EMPTY_LIST},
    {"restore_trace_clear", ""},
    {"restore_trace_window", EMPTY_WINDOW},
    {"s3_smear_watch", R"("armed":false,"lo":"0x00000000","hi":"0x00000000","excl":"0x00000000","valid":false,)"
                       R"("pc":"0x00000000","insn":"0x00000000","s3_old":"0x00000000","s3_new":"0x00000000",)"
                       R"("call_target":"0x00000000","frame":0)"},
    {"sreg_trace_clear", ""},
    {"sreg_trace_dump", R"("total":0,"available":0,"oldest_seq":0,"entries":[],"emitted":0)"},
    {"sreg_trace_find", R"("found":false,"total":0,"entries":[])"},
    {"sreg_trace_stats", R"("total":0,"available":0,"capacity":0)"},
    {"starv_ring", R"("total":0,"returned":0,"entries":[])"},
    {"wtrace_trans_dump", R"("total":0,"available":0,"entries":[],"emitted":0)"},
    {"wtrace_trans_reset", ""},
    {"wtrace_trans_stats", R"("total":0,"capacity":0,"oldest_seq":0,"newest_seq":0,"ranges":0,"env_ranges":0,)"
                           R"("env_error":"")"},

    // The serial port, which sio_trace and sio_irq_dump show
    {"sio_arm_audit", R"("countdown_after_last_card":0,"by_device":{"card":)" EMPTY_DEVICE R"(,"pad":)" EMPTY_DEVICE
                      R"(,"none":)" EMPTY_DEVICE "}"},
    {"sio_burst_stats", R"("calls":0,"iters_total":0,"iter_max":0,"break_idle":0,"break_mode_clear":0,"break_capped":0,)"
                        R"("fires_in_burst":0,"last_iters":0,"last_break_reason":"n/a")"},
    {"sio_ctrl_reg_clear", ""},
    {"sio_ctrl_reg_trace", EMPTY_LIST},
    {"sio_ctrl_reg_window", EMPTY_WINDOW},
    {"sio_pc_trace", EMPTY_LIST},
    {"sio_pc_window", EMPTY_WINDOW},

    // The geometry engine, whose registers gte_state shows
    {"gte_frame_stats", R"("emitted":0,"frames":[])"},
    {"gte_intpl_dump", R"("total":0,"emitted":0,"offset":0,"entries":[])"},
    {"gte_latch_dump", R"("latch_total":0,"emitted":0,"entries":[])"},
    {"gte_ring_dump", R"("total":0,"emitted":0,"entries":[])"},

    // Samples of the host's own code
    {"host_profile", R"("supported":0,"seq":0,"image_base":"0x0","samples":0,"unbinned":0,"top":[],"modules":[])"},
};

template <size_t N> void answer(const DebugRequest& request, DebugReply& reply) {
    const Absent& absent = ABSENT[N];
    if (absent.needed) {
        const int value = request.number(absent.needed, -1);
        if (value < 0) return reply.fail((std::string("missing ") + absent.needed).c_str());
        reply.number(absent.needed, value);
    }
    reply.text("warning", "not recorded here");
    if (*absent.members) reply.members(absent.members);
}

void write_sound(const DebugRequest& request, DebugReply& reply) {
    char path[512];
    reply.set_ok(false);
    reply.text("err", request.text("path", path, sizeof path) ? "dump failed (bad tap/path or empty ring)" : "missing path");
    reply.text("warning", "not recorded here; run_exe --wav records the sound");
}
void tell_frame_costs(const DebugRequest&, DebugReply& reply) { reply.fail("no frame_perf samples: not recorded here"); }
void answer_nothing(const DebugRequest&, DebugReply& reply) { reply.discard(); }

template <size_t... N> constexpr auto rows(std::index_sequence<N...>) {
    return std::array{DebugCommand{"audio_wav", write_sound}, DebugCommand{"frame_perf", tell_frame_costs},
                      DebugCommand{"synth_recurse", answer_nothing}, DebugCommand{ABSENT[N].name, answer<N>}...};
}
constexpr auto s_commands = rows(std::make_index_sequence<std::size(ABSENT)>());

} // namespace

const DebugFamily ABSENT_COMMANDS = s_commands;
