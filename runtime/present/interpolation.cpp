#include "runtime/present/interpolation.h"

#include <algorithm>
#include <cmath>

static u64 whole_ticks(double ticks) { return u64(ticks + 0.5); }

static bool rates_make_sense(double guest_hz, double host_hz) {
    constexpr double MOST = 1000;
    return std::isfinite(guest_hz) && std::isfinite(host_hz) && guest_hz >= 1 && host_hz >= guest_hz && host_hz <= MOST;
}

bool frame_interpolation_schedule_begin(FrameInterpolationSchedule& s, u64 now_ticks, u64 ticks_per_second, double guest_hz,
                                        double host_hz, BlendPhase phase) {
    const bool valid = ticks_per_second && rates_make_sense(guest_hz, host_hz);
    const double second = double(ticks_per_second), now = double(now_ticks);
    const double interval = valid ? second / guest_hz : 0, step = valid ? second / host_hz : 0;
    if (interval < 1 || step < 1) {
        s = {};
        return false;
    }
    // Frames never arrive exactly on time; the schedule continues unless there was a long break.
    constexpr int BREAK = 4;
    const bool continues = s.guest_end > 0 && s.guest_end <= now + interval && now <= s.guest_end + BREAK * interval;
    s.start = continues ? s.guest_end : now;
    if (!continues) s.next_due = now + step;
    s.end = s.guest_end = s.start + interval;
    s.step = step;
    s.phase_lo = phase.lo > 0 ? std::min(phase.lo, 1.0) : 0;
    s.phase_hi = phase.hi > 0 ? std::max(std::min(phase.hi, 1.0), s.phase_lo) : s.phase_lo;
    if (now >= s.next_due + step) s.next_due += std::floor((now - s.next_due) / step) * step;
    return true;
}

bool frame_interpolation_schedule_next(FrameInterpolationSchedule& s, u64 now, u64* due, double* alpha) {
    if (s.step <= 0 || s.next_due > s.end + 0.5) return false;
    const double time = std::min(std::max(s.next_due, double(now)), s.end);
    s.next_due += s.step;
    const double part = s.end > s.start ? std::clamp((time - s.start) / (s.end - s.start), 0.0, 1.0) : 1;
    *due = whole_ticks(time);
    *alpha = s.phase_lo + (s.phase_hi - s.phase_lo) * part;
    return true;
}

bool frame_interpolation_schedule_due(FrameInterpolationSchedule& s, u64 now, u64 limit, u64* due) {
    if (s.step <= 0 || s.next_due <= 0) return false;
    const double latest = double(std::min(now, limit));
    if (s.next_due + s.step <= latest) s.next_due += std::floor((latest - s.next_due) / s.step) * s.step;
    if (s.next_due > latest) return false;
    *due = whole_ticks(s.next_due);
    return true;
}

void frame_interpolation_schedule_consume(FrameInterpolationSchedule& s) {
    if (s.step > 0) s.next_due += s.step;
}

u64 frame_interpolation_schedule_end(const FrameInterpolationSchedule& s) { return s.end > 0 ? whole_ticks(s.end) : 0; }

// --- The guest's own rhythm ---

u32 frame_flip_tracker_vblank(FrameFlipTracker& t, bool flip, BlendPhase* phase) {
    constexpr u32 SLOWEST = 4;
    t.cadence = std::max(t.cadence, 1u);
    if (flip) {
        if (t.flips) t.cadence = std::clamp(t.since, 1u, SLOWEST);
        if (t.flips != UINT32_MAX) t.flips++;
    }
    const u32 repeats = flip ? 0 : t.since;
    if (repeats < UINT16_MAX) t.since = repeats + 1;
    const double cadence = t.cadence;
    *phase = {std::min(repeats / cadence, 1.0), std::min((repeats + 1) / cadence, 1.0)};
    return repeats;
}
