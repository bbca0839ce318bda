// Whether the guest runs, for how long, and to which end.
#include "platform/environment.h"
#include "runtime/core/events.h"
#include "runtime/core/misses.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/frame_hooks.h"

enum { MOST_PAUSES = 8 };

static int s_pauses; // levels; the guest waits while there is one
static int s_frames_to_go;
static bool s_quit;

bool is_paused() { return s_pauses > 0; }
bool wants_quit() { return s_quit; }

void read_initial_pause() { s_pauses = env_is_1("PSX_DEBUG_PAUSED"); }

void pause_after_steps() {
    if (s_frames_to_go && --s_frames_to_go == 0) s_pauses++;
}

static void ping(const DebugRequest&, DebugReply& reply) {
    reply.number("frame", i64(interrupts_vblank_count()))
        .number("dispatch_miss_total", i64(psx_unknown_dispatch_total()))
        .number("segment_miss_total", i64(psx_segment_miss_total()));
}

static void quit(const DebugRequest&, DebugReply&) { s_quit = true; }

static void tell_frame(const DebugRequest&, DebugReply& reply) {
    reply.number("frame", i64(interrupts_vblank_count()));
}

// "on" 1 adds a level, 0 takes one away; with "frames" the level comes back after so many of them.
static void host_pause(const DebugRequest& request, DebugReply& reply) {
    const int on = request.flag("on");
    if (on == 1 && s_pauses == MOST_PAUSES) {
        reply.set_ok(false);
    } else if (on == 1) {
        s_pauses++;
        s_frames_to_go = 0;
    } else if (on == 0 && s_pauses) {
        s_pauses--;
        s_frames_to_go = request.number("frames", 0, 0, 1 << 30);
    }
    reply.number("depth", s_pauses);
}

// Tools that still ask for the old way to stop learn what there is instead.
static const char PAUSE[] =
    "pause is removed; query a ring buffer (fn_entry_tail, wtrace_dump, gpu_frame_dump, etc.) "
    "instead of synthesizing a snapshot";
static const char CONTINUE[] = "continue is removed (pause is removed; nothing to resume)";
static const char STEP[] =
    "step is removed; query a ring buffer over the window of interest instead of advancing N "
    "frames synchronously";
static const char RUN_TO_FRAME[] =
    "run_to_frame is removed; use frame_range / read_frame_ram against the live frame "
    "ring buffer instead";
template <const char* TEXT> static void refuse(const DebugRequest&, DebugReply& reply) { reply.fail(TEXT); }

static const DebugCommand s_commands[] = {
    {"ping", ping},           {"quit", quit},
    {"frame", tell_frame},    {"host_pause", host_pause},
    {"pause", refuse<PAUSE>}, {"continue", refuse<CONTINUE>},
    {"step", refuse<STEP>},   {"run_to_frame", refuse<RUN_TO_FRAME>},
};
const DebugFamily RUN_COMMANDS = s_commands;
