#include "runtime/core/game_start.h"

#include "runtime/core/dispatch.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/include/guest_runtime.h"
#include "runtime/memory/compat_guards.h"
#include "runtime/memory/memory.h"

static u32 s_entry; // physical address at which the game starts
static bool s_started;
static bool (*s_is_there)();
static void (*s_on_start)(CPUState* cpu);

bool game_has_started() { return s_started; }

// Makes the guest pass the dispatcher at `entry`, the game's entry address. 0 ends that.
static void wait_for(u32 entry) {
    static u32 s_watched;
    if (s_watched) dispatch_unwatch_address(s_watched);
    s_watched = entry;
    if (s_watched) dispatch_watch_address(s_watched);
    fntrace_watch_start(s_watched != 0);
}

void game_start_expect(u32 entry) {
    s_entry = physical_address(entry);
    game_start_restore(false);
}

void game_start_call(bool (*is_there)(), void (*started)(CPUState* cpu)) {
    s_is_there = is_there;
    s_on_start = started;
}

void game_start_restore(bool started) {
    s_started = started;
    compat_guards_watch(s_started);
    wait_for(s_started ? 0 : s_entry);
}

void game_start_now(CPUState* cpu) {
    if (s_started || (s_is_there && !s_is_there())) return;
    game_start_restore(true);
    if (s_on_start) s_on_start(cpu);
}

void game_start_check(CPUState* cpu, u32 address) {
    if (s_started || !s_entry) return;
    const bool at_entry = physical_address(address) == s_entry;
    if (at_entry || (psx_game_address_in_text(address) && psx_game_text_native_ok(address))) game_start_now(cpu);
}
