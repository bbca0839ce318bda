#include "runtime/reports/freeze_policy.h"

const char* wedge_kind_name(int kind) {
    constexpr const char* NAMES[] = {"unknown", "hard_freeze", "reentry_storm", "slow_frames", "fatal", "spin_freeze"};
    return NAMES[kind >= 0 && kind <= SPIN_FREEZE ? kind : 0];
}

int freeze_wedge_classify(const WedgeSample* s, int count, int functions, bool (*movie_plays)(u32 n)) {
    constexpr u64 STORM = 20000, FEW_FRAMES = 10; // exceptions per frame; frames in the window
    constexpr int MANY_FUNCTIONS = 9;
    if (!s || count <= 1) return WEDGE_NONE;
    const WedgeSample &first = s[0], &last = s[count - 1];
    if (last.frame <= first.frame) return HARD_FREEZE;
    const u64 frames = last.frame - first.frame;
    if (last.exceptions >= first.exceptions && (last.exceptions - first.exceptions) / frames > STORM) return REENTRY_STORM;
    if (frames < FEW_FRAMES) return SLOW_FRAMES;
    for (int i = 1; i < count; i++)
        if (s[i].current_func != first.current_func || s[i].last_store_pc != first.last_store_pc || s[i].moves != first.moves ||
            s[i].drawn != first.drawn)
            return WEDGE_NONE;
    if (functions == MANY_FUNCTIONS || (movie_plays && movie_plays(u32(frames + 1)))) return WEDGE_NONE;
    return SPIN_FREEZE;
}

bool freeze_dump_policy_observe(FreezeDumpPolicy& p, int kind, bool fatal) {
    constexpr u32 HEALED = 20; // number of healthy samples, which take two seconds
    if (fatal || kind == WEDGE_FATAL) return false;
    if (kind == WEDGE_NONE) {
        if (p.episode && ++p.quiet >= HEALED) p.episode = WEDGE_NONE, p.quiet = 0;
        return false;
    }
    p.quiet = 0;
    const bool is_new = !p.episode, got_worse = kind == HARD_FREEZE && p.episode != HARD_FREEZE;
    if (!is_new && !got_worse) return false;
    p.episode = kind;
    if ((kind == HARD_FREEZE ? p.hard : p.other).done) {
        p.suppressed++;
        return false;
    }
    p.in_flight = kind;
    return true;
}

void freeze_dump_policy_record_result(FreezeDumpPolicy& p, bool ok) {
    constexpr u32 TRIES = 3;
    if (!p.in_flight) return;
    auto& tries = p.in_flight == HARD_FREEZE ? p.hard : p.other;
    p.in_flight = WEDGE_NONE;
    if (ok) {
        tries.done = true;
        p.written++;
        return;
    }
    p.failed++;
    tries.done = ++tries.failures >= TRIES;
    p.episode = WEDGE_NONE; // if the game still hangs, the next sample tries again
    p.quiet = 0;
}
