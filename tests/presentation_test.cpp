// Tests the position of the picture in the window, the times at which pictures between two of the guest's are shown, and the
// choice of a resolution that the host can afford.
#include "runtime/present/display_fit.h"
#include "runtime/present/interpolation.h"
#include "runtime/resolution/emulation_thread_control.h"
#include "runtime/resolution/render_thread_control.h"

#include <gtest/gtest.h>

#include <cmath>
#include <utility>

namespace {

// --- The window ---

struct FitCase {
    int window_w, window_h, num, den;
    WindowRect fit;
};
const FitCase FITS[] = {
    {640, 480, 4, 3, {0, 0, 640, 480}},      {1920, 1080, 4, 3, {240, 0, 1440, 1080}},
    {1920, 1080, 16, 9, {0, 0, 1920, 1080}}, {1000, 1000, 4, 3, {0, 125, 1000, 750}},
    {640, 480, 16, 9, {0, 60, 640, 360}},    {640, 481, 4, 3, {0, 1, 640, 480}}, // if a row is left over, it goes below
};

TEST(DisplayFit, LeavesBarsOnTwoSides) {
    for (const FitCase& c : FITS) {
        const WindowRect r = display_fit(c.window_w, c.window_h, c.num, c.den);
        EXPECT_TRUE(r.x == c.fit.x && r.y == c.fit.y && r.w == c.fit.w && r.h == c.fit.h)
            << c.window_w << "x" << c.window_h << ": " << r.x << "," << r.y << " " << r.w << "x" << r.h;
        EXPECT_EQ(leaves_bars(r, c.window_w, c.window_h), r.w != c.window_w || r.h != c.window_h);
    }
    const WindowRect high = display_fit_part({10, 4, 1280, 960}, {.lines = 112, .lower = -64});
    EXPECT_EQ(high.y, 4 + 960 - 448);
    EXPECT_EQ(high.h, 448);
}

TEST(DisplayFit, NarrowsPicturesThatAreTooWideForTheRenderer) {
    const struct { int widest, num, den; } cases[] = {{2048, 16, 9}, {682, 227, 160}, {512, 4, 3}};
    for (const auto& c : cases) {
        int num = 16, den = 9;
        EXPECT_EQ(narrow_aspect(640, c.widest, &num, &den), c.num != 16);
        EXPECT_EQ(num, c.num);
        EXPECT_EQ(den, c.den);
    }
}

// --- Pictures between the guest's ---

constexpr u64 SECOND = 1000000;

TEST(Interpolation, SpreadsPicturesOverTheGuestsFrame) {
    FrameInterpolationSchedule s = {};
    ASSERT_TRUE(frame_interpolation_schedule_begin(s, 0, SECOND, 60, 240));
    u64 due = 0;
    double alpha = 0;
    int count = 0;
    while (frame_interpolation_schedule_next(s, due, &due, &alpha)) {
        count++;
        EXPECT_NEAR(alpha, count * 0.25, 1e-6);
        EXPECT_NEAR(double(due), count * 4166.67, 1);
    }
    EXPECT_EQ(count, 4);
    EXPECT_EQ(frame_interpolation_schedule_end(s), 16667u);

    // The next interval starts where the last one ended, even if its frame came late. After a long pause, the timing restarts.
    ASSERT_TRUE(frame_interpolation_schedule_begin(s, 20000, SECOND, 60, 240, {0.5, 1}));
    ASSERT_TRUE(frame_interpolation_schedule_next(s, 20000, &due, &alpha));
    EXPECT_EQ(due, 20833u);
    EXPECT_NEAR(alpha, 0.625, 1e-6);
    ASSERT_TRUE(frame_interpolation_schedule_begin(s, 200000, SECOND, 60, 240));
    EXPECT_EQ(frame_interpolation_schedule_end(s), 216667u);

    // due() skips pictures that were missed, and consume() takes the one that it found.
    EXPECT_FALSE(frame_interpolation_schedule_due(s, 200001, 300000, &due));
    EXPECT_TRUE(frame_interpolation_schedule_due(s, 213000, 300000, &due));
    EXPECT_EQ(due, 212500u);
    frame_interpolation_schedule_consume(s);
    EXPECT_FALSE(frame_interpolation_schedule_due(s, 213000, 300000, &due));

    for (const auto& [guest, host] : {std::pair{0.5, 60.0}, {60.0, 1001.0}, {61.0, 60.0}, {NAN, 60.0}}) {
        EXPECT_FALSE(frame_interpolation_schedule_begin(s, 0, SECOND, guest, host));
        EXPECT_EQ(frame_interpolation_schedule_end(s), 0u);
    }
}

TEST(Interpolation, FollowsTheGuestsOwnRhythm) {
    FrameFlipTracker t;
    BlendPhase phase;
    const auto see = [&](bool flip, u32 repeats, double lo, double hi) {
        EXPECT_EQ(frame_flip_tracker_vblank(t, flip, &phase), repeats);
        EXPECT_DOUBLE_EQ(phase.lo, lo);
        EXPECT_DOUBLE_EQ(phase.hi, hi);
    };
    see(true, 0, 0, 1);
    see(false, 1, 1, 1); // every second picture is new, but that isn't known yet
    see(true, 0, 0, 0.5);
    see(false, 1, 0.5, 1);
    see(true, 0, 0, 0.5);
    for (int i = 0; i < 8; i++) frame_flip_tracker_vblank(t, false, &phase);
    see(true, 0, 0, 0.25);
}

// --- Resolution ---

// Simulates a host on which each frame takes `fixed` + `per_pixel` * level² of the guest's frame time.
template <typename Controller> struct Host {
    Controller c = {};
    double now = 100;

    void run(double seconds, double fixed, double per_pixel) {
        const double period = 1 / 60.0;
        for (double end = now + seconds; now < end; now += period) {
            const double load = fixed + per_pixel * c.levels.level * c.levels.level;
            sample(period, load);
        }
    }
    void sample(double period, double load);
};
template <> void Host<DynresController>::sample(double period, double load) {
    dynres_sample(c, now, {period, period * std::max(load, 1.0), period * load, false});
}
template <> void Host<DynrtController>::sample(double period, double load) {
    const double waited = period * std::max(load - 1, 0.0);
    dynrt_sample(c, now, {period, period + waited, 1, period * load, waited, false, 0});
}

template <typename Controller> void expect_fitting_level(Host<Controller>& host) {
    host.run(30, 0.2, 0.01); // a load of 0.84 at level 8 is too much, but 0.69 at level 7 is fine
    EXPECT_GE(host.c.levels.level, 6);
    EXPECT_LE(host.c.levels.level, 8);
    host.run(30, 0.2, 0.05); // a scene with much more in it
    const int heavy = host.c.levels.level;
    EXPECT_LE(0.2 + 0.05 * heavy * heavy, 0.92);
    host.run(120, 0.1, 0.001);
    EXPECT_EQ(host.c.levels.level, 8);
    EXPECT_STREQ(host.c.levels.last_reason, "headroom");
}

TEST(ResolutionControl, FindsTheLevelThatFits) {
    Host<DynresController> host;
    dynres_init(host.c, {}, 1, 8, 8);
    expect_fitting_level(host);
}

TEST(RenderCostControl, FindsTheLevelThatFits) {
    Host<DynrtController> host;
    dynrt_init(host.c, {}, 1, 8, 8);
    expect_fitting_level(host);
}

TEST(ResolutionControl, RevertsStepsThatDidntHelp) {
    Host<DynresController> host;
    dynres_init(host.c, {}, 1, 4, 4);
    host.run(10, 1.2, 0); // the guest itself is slow
    EXPECT_EQ(host.c.levels.level, 4);
    EXPECT_GT(host.c.levels.undos, 0u);
    const u64 downs = host.c.levels.downs;
    host.run(15, 1.2, 0);
    EXPECT_EQ(host.c.levels.downs, downs); // a lower resolution didn't help, so it isn't tried again at once
}

TEST(ResolutionControl, StepsDownEvenIfEveryFrameIsVerySlow) {
    Host<DynresController> host;
    dynres_init(host.c, {}, 1, 4, 4);
    host.run(20, 0.2, 0.3); // each frame takes five periods; a single one would count as a gap
    EXPECT_EQ(host.c.levels.level, 1);

    dynres_init(host.c, {}, 1, 4, 4);
    for (int i = 0; i < 12; i++) dynres_sample(host.c, 200 + i / 4.0, {1 / 60.0, 0.25, 0.25, false});
    EXPECT_LT(host.c.levels.level, 4) << "after three seconds at 4 frames each";
}

TEST(RenderCostControl, DoesntStepDownIfTheGuestItselfIsSlow) {
    DynrtController c;
    dynrt_init(c, {}, 1, 4, 4);
    for (int i = 0; i < 600; i++) dynrt_sample(c, 100 + i * 0.02, {1 / 60.0, 0.02, 1, 0.015, 0, false, 0});
    EXPECT_EQ(c.levels.level, 4);
    EXPECT_STREQ(c.levels.last_reason, "guest-bound (no step)");
    EXPECT_EQ(dynrt_descent_target(c, 2.0, 4), 2);
}

TEST(ResolutionControl, CanBeForcedAndPaused) {
    Host<DynresController> host;
    dynres_init(host.c, {}, 2, 4, 9);
    EXPECT_EQ(host.c.levels.level, 4);
    EXPECT_EQ(dynres_force(host.c, 99), 4);
    EXPECT_EQ(dynres_force(host.c, 1), 2);
    host.run(20, 0.1, 0);
    EXPECT_EQ(host.c.levels.level, 2);
    EXPECT_EQ(dynres_force(host.c, 0), 2);
    dynres_hold(host.c, host.now, 20);
    host.run(19, 0.1, 0);
    EXPECT_EQ(host.c.levels.windows, 0u);
    host.run(20, 0.1, 0);
    EXPECT_EQ(host.c.levels.level, 4);
    dynres_sample(host.c, host.now, {1 / 60.0, 0.2, 0.2, false});
    EXPECT_STREQ(host.c.levels.last_reason, "gap");
    EXPECT_EQ(levels_up_blocked_s(host.c.levels, 33, 0), 0);
}

} // namespace
