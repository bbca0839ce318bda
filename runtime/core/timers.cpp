#include "runtime/core/timers.h"

#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/memory/memory.h"

#include <algorithm>

static constexpr u32 LONGEST_LINE = 2157; // a line of PAL, in cycles
u32 g_psx_vblank_cycles = CYCLES_PER_SECOND / 60;
u32 g_psx_hblank_cycles = 2146;
u32 g_psx_lines_per_frame = 263;
static int s_pal;
static u32 s_dot = 10; // length of a dot, in ticks of the video clock
static u32 s_generation;

int psx_video_timing_set_pal(int pal) {
    pal = pal != 0;
    if (pal == s_pal) return 0;
    s_pal = pal;
    s_generation++;
    g_psx_vblank_cycles = CYCLES_PER_SECOND / (pal ? 50 : 60);
    g_psx_hblank_cycles = pal ? LONGEST_LINE : 2146;
    g_psx_lines_per_frame = pal ? 314 : 263;
    return 1;
}
int psx_video_timing_is_pal() { return s_pal; }
u32 psx_video_timing_generation() { return s_generation; }
void psx_video_timing_set_dot(u32 ticks) { s_dot = ticks; }

enum : u32 {
    FOLLOWS_BEAM = 1 << 0, // bits 1 and 2 contain the FollowMode
    RESET_AT_TARGET = 1 << 3,
    IRQ_AT_TARGET = 1 << 4,
    IRQ_AT_OVERFLOW = 1 << 5,
    REPEAT = 1 << 6,
    TOGGLE = 1 << 7,
    SLOW_CLOCK = 1 << 8,      // timer 0 counts dots, and timer 1 counts lines
    EIGHTH_CLOCK = 1 << 9,    // timer 2 counts every eighth cycle
    NO_REQUEST = 1 << 10,     // state of the interrupt line, which is low during a request
    REACHED_TARGET = 1 << 11, // stays set until the mode is read
    REACHED_OVERFLOW = 1 << 12,
    SEEN_BY_GUEST = 0x1FFF,
    HAS_BEGUN = 1 << 13, // set when the blank that the timer was waiting for has come; the timer then runs freely
    HAS_FIRED = 1 << 14, // set when the timer has fired; without REPEAT, it doesn't fire again until the mode is written
    WRITABLE = 0x3FF
};
enum FollowMode : u32 { PAUSE_IN_BLANK, RESTART_AT_BLANK, COUNT_IN_BLANK, BEGIN_AT_BLANK };

struct Timer {
    u32 count; // 16 bits
    u32 target;
    u32 mode;
    u32 toggle;    // state of the interrupt line in toggle mode
    u32 remainder; // progress towards the next tick, in parts of the clock
    u64 fired;
};
static Timer s_timers[3];

void timers_init() { std::fill_n(s_timers, 3, Timer{}); }
u64 timers_fired(u32 timer) { return timer < 3 ? s_timers[timer].fired : 0; }

// --- Timers that follow the beam: 0 the blank of each line, 1 the vertical one ---
// Hardly any program needs this, but timers advance very often. The code for it is marked as cold, so that it doesn't slow down
// all other programs.

struct Beam {
    bool in_blank;
    u32 cycles; // cycles until `in_blank` changes, or the frame ends
};

// Returns the state of the beam for the blank that a timer follows. Frames and lines begin with their blanks. The picture is
// assumed to have its full height, and to fill three quarters of each line.
static Beam beam_seen_by(u32 timer) {
    if (timer == 2) return {true, ~0u}; // timer 2 sees a blank that never ends
    // The vertical blank's interrupt may come late, but the beam goes on.
    const u32 cycle = interrupts_get_cycles_since_vblank() % g_psx_vblank_cycles;
    const u32 length = timer == 0 ? g_psx_hblank_cycles : g_psx_vblank_cycles;
    const u32 blank = timer == 0 ? length / 4 : (g_psx_lines_per_frame - (s_pal ? 288 : 240)) * g_psx_hblank_cycles;
    const u32 at = cycle % length;
    return {at < blank, std::min((at < blank ? blank : length) - at, g_psx_vblank_cycles - cycle)};
}

static bool follows_beam(const Timer& t) { return (t.mode & (FOLLOWS_BEAM | HAS_BEGUN)) == FOLLOWS_BEAM; }
static bool any_follows_beam() { return (s_timers[0].mode | s_timers[1].mode | s_timers[2].mode) & FOLLOWS_BEAM; }

static u32 follow_mode(const Timer& t) { return t.mode >> 1 & 3; }

[[gnu::cold]] static bool is_held_by_beam(u32 i) {
    switch (follow_mode(s_timers[i])) {
    case PAUSE_IN_BLANK: return beam_seen_by(i).in_blank;
    case COUNT_IN_BLANK: return !beam_seen_by(i).in_blank;
    case BEGIN_AT_BLANK: return true;
    default: return false;
    }
}

static bool is_paused(u32 i) { return follows_beam(s_timers[i]) && is_held_by_beam(i); }

[[gnu::cold]] static u32 cycles_to_blank_or_picture() {
    u32 next = ~0u;
    for (u32 i = 0; i < 3; i++)
        if (follows_beam(s_timers[i])) next = std::min(next, beam_seen_by(i).cycles);
    return next;
}

// Updates timers that follow the beam if a blank begins or ends within the next `cycles`. Call before that time passes.
[[gnu::cold]] static void begin_blanks(u32 cycles) {
    for (u32 i = 0; i < 3; i++) {
        Timer& t = s_timers[i];
        const Beam beam = beam_seen_by(i);
        if (!follows_beam(t) || beam.cycles > cycles) continue;
        const u32 mode = follow_mode(t);
        if (mode == COUNT_IN_BLANK) t.count = t.remainder = 0; // the count is 0 outside of blanks
        if (beam.in_blank) continue;
        if (mode == RESTART_AT_BLANK) t.count = t.remainder = 0;
        if (mode == BEGIN_AT_BLANK) t.mode |= HAS_BEGUN;
    }
}

// --- Counting ---

// The speed of a timer's clock. Time is measured in fractions of a cycle: a cycle has `parts` of them, and a tick has `tick`.
struct Clock {
    u32 parts, tick;
};
static Clock clock_of(u32 i) {
    u32 mode = s_timers[i].mode;
    if (i == 0 && (mode & SLOW_CLOCK)) return {11, 7 * s_dot}; // the video clock ticks 11 times in 7 cycles
    if (i == 1 && (mode & SLOW_CLOCK)) return {1, g_psx_hblank_cycles};
    if (i == 2 && (mode & EIGHTH_CLOCK)) return {1, 8};
    return {1, 1};
}

// Returns the ticks that a timer counts in `cycles`, and updates its remainder towards the next one.
static u32 ticks_in(u32 cycles, u32 i, u32& remainder) {
    if (is_paused(i)) return 0;
    const Clock clock = clock_of(i);
    if (clock.tick == 1) return cycles;
    remainder += cycles * clock.parts;
    const u32 ticks = remainder / clock.tick;
    remainder %= clock.tick;
    return ticks;
}
static bool counts_cycles(const Timer& t) { return !(t.mode & (SLOW_CLOCK | EIGHTH_CLOCK | FOLLOWS_BEAM)); }

static u32 interrupts(const Timer& t) { return t.mode & HAS_FIRED ? 0 : t.mode & (IRQ_AT_TARGET | IRQ_AT_OVERFLOW); }

static u32 ticks_to_target(const Timer& t) { return t.count == t.target ? 0x10000 : (t.target - t.count) & 0xFFFF; }

static void fire(u32 i) {
    Timer& t = s_timers[i];
    t.fired++;
    event_ring_record_aux(EVENT_DEQ, EVENT_TIMER + i, t.count);
    bool request = true;
    if (t.mode & TOGGLE) {
        request = !t.toggle;
        t.toggle = request;
    }
    if (request) psx_irq_raise(IRQ_TIMER0 + i, 0);
    // A pulse is over at once. In toggle mode, the line stays low until the timer fires again.
    if (request && (t.mode & TOGGLE)) {
        t.mode &= ~NO_REQUEST;
    } else {
        t.mode |= NO_REQUEST;
    }
    if (!(t.mode & REPEAT)) t.mode |= HAS_FIRED;
}

// Skips whole rounds from 0 to the target that no longer change anything, because their interrupt has already been requested.
static u32 skip_rounds(Timer& t, u32 ticks) {
    bool fires = interrupts(t) & IRQ_AT_TARGET;
    if (!t.target || (fires && (t.mode & (REPEAT | TOGGLE)) != REPEAT)) return ticks;
    if (fires) t.fired += ticks / t.target;
    return ticks % t.target;
}

static void count_ticks(u32 i, u32 ticks) {
    Timer& t = s_timers[i];
    while (ticks) {
        u32 to_target = ticks_to_target(t);
        u32 to_overflow = 0x10000 - t.count;
        u32 step = std::min({ticks, to_target, to_overflow});
        t.count = (t.count + step) & 0xFFFF;
        ticks -= step;
        if (step == to_target) {
            t.mode |= REACHED_TARGET;
            if (interrupts(t) & IRQ_AT_TARGET) fire(i);
            if (t.mode & RESET_AT_TARGET) {
                t.count = 0;
                ticks = skip_rounds(t, ticks);
            }
        }
        if (step == to_overflow) {
            t.mode |= REACHED_OVERFLOW;
            if (interrupts(t) & IRQ_AT_OVERFLOW) fire(i);
        }
    }
}

void timers_advance(u32 cycles) {
    for (u32 i = 0; i < 3; i++) {
        Timer& t = s_timers[i];
        count_ticks(i, counts_cycles(t) ? cycles : ticks_in(cycles, i, t.remainder));
    }
    if (any_follows_beam()) begin_blanks(cycles);
}

// Guests read counts all the time, so this computes them without advancing the devices.
static u32 count_now(u32 i) {
    const Timer& t = s_timers[i];
    u32 ticks = psx_devices_lag(), remainder = t.remainder;
    if (!counts_cycles(t)) ticks = ticks_in(ticks, i, remainder);
    u32 to_target = ticks_to_target(t);
    if (!(t.mode & RESET_AT_TARGET) || ticks < to_target) return (t.count + ticks) & 0xFFFF;
    return t.target ? (ticks - to_target) % t.target : (ticks - to_target) & 0xFFFF;
}

u32 timers_cycles_to_irq(u32 mask) {
    u32 next = ~0u;
    for (u32 i = 0; i < 3; i++) {
        const Timer& t = s_timers[i];
        if (!(mask & 1u << (IRQ_TIMER0 + i)) || !interrupts(t)) continue;
        if (follows_beam(t)) next = std::min(next, beam_seen_by(i).cycles); // the next blank may change the timer
        if (is_paused(i)) continue;
        u32 ticks = 0x10000 - t.count;
        if (t.mode & IRQ_AT_TARGET) {
            u32 to_target = ticks_to_target(t);
            ticks = t.mode & IRQ_AT_OVERFLOW ? std::min(ticks, to_target) : to_target;
        }
        // If the timer had a slower clock before, its remainder can be longer than a tick of the current one.
        const Clock clock = clock_of(i);
        const u64 parts = (u64)ticks * clock.tick;
        next = (u32)std::min<u64>(next, parts > t.remainder ? (parts - t.remainder + clock.parts - 1) / clock.parts : 0);
    }
    return next;
}

u32 timers_cycles_to_event() {
    const u32 next = timers_cycles_to_irq(~i_stat); // ignores pending lines, because raising them again changes nothing
    return any_follows_beam() ? std::min(next, cycles_to_blank_or_picture()) : next;
}

u32 timers_read(u32 address) {
    u32 i = (address - 0x1F801100) >> 4;
    if (i > 2) return 0;
    Timer& t = s_timers[i];
    switch (address & 15) {
    case 0: return count_now(i);
    case 4: {
        u32 mode = t.mode & SEEN_BY_GUEST;
        t.mode &= ~(REACHED_TARGET | REACHED_OVERFLOW);
        return mode;
    }
    case 8: return t.target;
    }
    return 0;
}

void timers_write(u32 address, u32 value) {
    u32 i = (address - 0x1F801100) >> 4;
    if (i > 2) return;
    Timer& t = s_timers[i];
    switch (address & 15) {
    case 0: t.count = value & 0xFFFF; break;
    case 4:
        t.mode = (value & WRITABLE) | NO_REQUEST;
        t.count = t.remainder = t.toggle = 0;
        event_ring_record_aux(EVENT_ENQ, EVENT_TIMER + i, t.target);
        break;
    case 8: t.target = value & 0xFFFF; break;
    }
}

void timers_get_snapshot(TimersSnapshot* out) {
    for (u32 i = 0; i < 3; i++) {
        const Timer& t = s_timers[i];
        out->counts[i] = (u16)t.count;
        out->targets[i] = (u16)t.target;
        out->modes[i] = t.mode;
        out->toggles[i] = t.toggle;
        out->remainders[i] = t.remainder;
    }
}

void timers_set_snapshot(const TimersSnapshot& in) {
    for (u32 i = 0; i < 3; i++) {
        Timer& t = s_timers[i];
        t.count = in.counts[i];
        t.target = in.targets[i];
        t.mode = in.modes[i] & (SEEN_BY_GUEST | HAS_BEGUN | HAS_FIRED);
        t.toggle = in.toggles[i] & 1;
        t.remainder = std::min<u32>(in.remainders[i], LONGEST_LINE - 1);
    }
}
