// Tests the pictures that are generated between the guest's: how the camera is found, where corners move, and how many pictures
// there is time for.
#include "runtime/frame_generation/camera_fit.h"
#include "runtime/frame_generation/pacing.h"
#include "runtime/frame_generation/warp_map.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <set>

namespace {

// --- Camera ---

constexpr float H = 256;

struct Point {
    float x, y, z;
};

// Returns triangles in a room. The camera has turned by `angle` around the upright axis and moved by `move`.
FgPrimList world(float angle, const Point& move, int triangles = 60) {
    std::mt19937 random(5);
    const auto between = [&](int low, int high) { return float(low + int(random() % u32(high - low))); };
    FgPrimList list;
    for (int i = 0; i < triangles; i++) {
        FgPrim prim = {};
        prim.command = u32(i);
        prim.view_key = 7;
        prim.rect[2] = 320, prim.rect[3] = 240;
        for (u32 c = 0; c < 3; c++) {
            const Point p = {between(-1000, 1000), between(-700, 700), between(2000, 4000)};
            const float s = std::sin(angle), k = std::cos(angle);
            const float at[] = {k * p.x + s * p.z + move.x, p.y + move.y, k * p.z - s * p.x + move.z};
            std::memcpy(prim.seen[c], at, sizeof at);
            prim.id[c] = u32(i) * 3 + c + 1;
            prim.h[c] = H;
            prim.x[c] = 160 + at[0] * H / at[2];
            prim.y[c] = 120 + at[1] * H / at[2];
        }
        list.push_back(prim);
    }
    return list;
}

struct Fit {
    FgCamFit fit;
    std::vector<FgVertexPlace> places;
    Fit(const FgPrimList& reference, const FgPrimList& placed) { fg_cam_fit(reference, placed, {}, &fit, &places); }
};

TEST(Camera, IsFoundAndFollowed) {
    const FgPrimList before = world(0, {}), halfway = world(0.05f, {30, 0, -40}), now = world(0.1f, {60, 0, -80});
    Fit f(before, now);
    ASSERT_TRUE(f.fit.ok) << f.fit.message;
    EXPECT_EQ(f.fit.view[0].inliers, 180u);
    EXPECT_NEAR(2 * std::acos(f.fit.view[0].q[0]), 0.1, 1e-4);
    std::vector<float> x(180), y(180);
    const auto worst = [&](const FgPrimList& expected) {
        float most = 0;
        for (size_t i = 0; i < 180; i++)
            most = std::max({most, std::abs(x[i] - expected[i / 3].x[i % 3]), std::abs(y[i] - expected[i / 3].y[i % 3])});
        return most;
    };
    fg_cam_place(now, &f.fit, f.places, 0, x.data(), y.data(), nullptr);
    EXPECT_LT(worst(before), 0.05f);
    fg_cam_place(now, &f.fit, f.places, 0.5f, x.data(), y.data(), nullptr);
    EXPECT_LT(worst(halfway), 0.3f); // a camera that turns while it moves leaves the straight path a little
    fg_cam_place(now, &f.fit, f.places, 1, x.data(), y.data(), nullptr);
    EXPECT_EQ(worst(now), 0);
}

TEST(Camera, ObjectsKeepTheirOwnMotion) {
    const FgPrimList before = world(0, {});
    FgPrimList now = world(0, {50, 0, 0});
    for (auto& corner : now[10].seen) corner[1] += 200; // a bird that flies on its own
    Fit f(before, now);
    ASSERT_TRUE(f.fit.ok);
    EXPECT_EQ(f.fit.placed_object, 3u);
    EXPECT_EQ(f.places[31].state, FG_OBJECT);
    EXPECT_EQ(f.places[31].seen[1], before[10].seen[1][1]);

    // One corner of a bird's wing can't be identified.
    now[10].id[2] = 0;
    Fit g(before, now);
    EXPECT_EQ(g.places[32].state, FG_NEIGHBOR);

    // One corner was hidden in the other frame. Another object had a visible corner with the same id there.
    FgPrimList twin = before;
    std::swap(twin[20].id[0], twin[21].id[0]);
    std::copy_n(before[20].seen[0], 3, twin[21].seen[0]);
    twin[21].seen[0][0] += 0.2f * now[20].seen[0][2];
    twin[20].id[0] = 0;
    EXPECT_EQ(Fit(twin, now).places[60].state, FG_CAMERA);
}

TEST(Camera, SaysWhyItCantBeFound) {
    const FgPrimList before = world(0, {});
    const auto message = [&](const FgPrimList& now) { return std::string(Fit(before, now).fit.message); };
    EXPECT_EQ(message({}), "no projections");
    EXPECT_EQ(message(world(1, {})), "camera turned too far");
    EXPECT_EQ(message(world(0, {0, 0, 4000})), "camera moved too far");
    FgPrimList strangers = world(0, {});
    for (FgPrim& prim : strangers)
        for (u32& id : prim.id) id += 1000;
    EXPECT_EQ(message(strangers), "few pairs");
    FgPrimList many = world(0, {});
    for (u32 i = 0; i < 5; i++) many[i].view_key = 100 + i;
    EXPECT_EQ(message(many), "too many views");
    EXPECT_TRUE(Fit(before, world(0, {})).fit.ok);
}

TEST(Camera, NoticesWhenTheGroundIsReset) {
    const struct {
        const char* what;
        FgVec before, way;
        bool anew;
    } cases[] = {{"back by a tile", {0.2, 0.3, -15}, {0, 0, 384}, true},
                 {"on from there", {0, 0, 384}, {0.2, 0.3, -15}, false},
                 {"faster", {0, 0, -15}, {0, 0, -90}, false},
                 {"the first step", {}, {0, 0, 20}, false},
                 {"a step aside", {0, 0, -1}, {20, 0, 2}, false},
                 {"a shake", {3, -2, 0}, {-4, 3, 0}, false}};
    for (const auto& c : cases) EXPECT_EQ(fg_ground_was_reset(c.before, c.way), c.anew) << c.what;
}

TEST(Map, WarpsTheWorldAndDrawsAgainWhatMoves) {
    FgList before = {}, now = {};
    before.prims = world(0, {});
    now.prims = world(0, {50, 0, 0});
    const size_t bird = now.prims.size() - 1; // nothing is drawn over it
    for (auto& corner : now.prims[bird].seen) corner[1] += 200;
    for (FgList* list : {&before, &now})
        for (int i = 0; i < int(list->prims.size()); i++) list->commands.push_back({-1, 0, i, false, 0, false});
    Fit f(before.prims, now.prims);
    const PairMap map = map_pair({now, before, f.fit, f.places}, true);
    std::vector<bool> only_bird(now.prims.size());
    only_bird[bird] = true;
    EXPECT_EQ(map.movers, only_bird);
    EXPECT_FALSE(map.any_needle);
    for (const auto& [picture, list] : {std::pair{&map.placed, &now}, {&map.reference, &before}})
        for (size_t i = 0; i < picture->triangles.size(); i++)
            EXPECT_EQ(picture->triangles[i].inverse_depth, i / 3 == bird ? 0 : 1 / list->prims[i / 3].seen[i % 3][2]) << i;
}

TEST(Flat, ShapesMoveSmoothlyToTheirNextPlace) {
    FgPrimList before = world(0, {}, 3), now = before;
    for (FgPrim& prim : before) std::memset(prim.id, 0, sizeof prim.id);
    for (FgPrim& prim : now) std::memset(prim.id, 0, sizeof prim.id);
    for (u32 i = 0; i < 3; i++) before[i].match_key = now[i].match_key = i;
    for (float& x : before[1].x) x += 8;
    for (float& x : before[2].x) x += 100; // too far away to be the same shape
    std::vector<float> x(9), y(9);
    for (size_t i = 0; i < 9; i++) x[i] = now[i / 3].x[i % 3], y[i] = now[i / 3].y[i % 3];
    fg_hud_lerp(now, before, 0.25f, x.data(), y.data(), 24);
    EXPECT_EQ(x[0], now[0].x[0]);
    EXPECT_FLOAT_EQ(x[3], now[1].x[0] + 2);
    EXPECT_EQ(x[6], now[2].x[0]);
}

TEST(Flat, DigitsOfAScoreStayInTheirPlaces) {
    const auto number = [](const char* digits, float left) { // each digit is one triangle, and the last digit comes first
        FgPrimList list;
        for (size_t i = strlen(digits); i-- > 0;) {
            const float x = left + 8 * float(i);
            FgPrim prim = {};
            prim.match_key = u32(digits[i]);
            std::copy_n(std::array{x, x + 8, x}.begin(), 3, prim.x);
            std::copy_n(std::array{0.f, 0.f, 12.f}.begin(), 3, prim.y);
            list.push_back(prim);
        }
        return list;
    };
    const auto moved = [](const FgPrimList& now, const FgPrimList& before) {
        std::vector<float> x(3 * now.size()), y(x);
        for (size_t i = 0; i < x.size(); i++) x[i] = now[i / 3].x[i % 3];
        fg_hud_lerp(now, before, 0.5f, x.data(), y.data(), 24);
        int count = 0;
        for (size_t i = 0; i < now.size(); i++) count += x[3 * i] != now[i].x[0];
        return count;
    };
    EXPECT_EQ(moved(number("00011", 14), number("00010", 14)), 0);
    EXPECT_EQ(moved(number("00010", 14), number("00009", 14)), 0);
    EXPECT_EQ(moved(number("00010", 14), number("00010", 17)), 5) << "the whole text moves";
}

TEST(Flat, MovingTextsKeepTheirLettersTogether) {
    const auto text = [](const char* letters, float left) { // each letter is 8 pixels wide and has two triangles
        FgPrimList list;
        for (float x = left; *letters; letters++, x += 8)
            for (const float right : {0.f, 8.f}) {
                FgPrim prim = {};
                prim.match_key = u32(*letters) * 2 + (right > 0);
                std::copy_n(std::array{x, x + 8, x + right}.begin(), 3, prim.x);
                std::copy_n(std::array{0.f, 0.f, 12.f}.begin(), 3, prim.y);
                list.push_back(prim);
            }
        return list;
    };
    for (const char* letters : {"still", "banana", "balloon"})
        for (const float way : {1.f, 5.f, 8.f, 11.f, 16.f, -7.f, -8.f}) {
            const FgPrimList now = text(letters, 100 + way), halfway = text(letters, 100 + way / 2);
            std::vector<float> x(3 * now.size()), y(x);
            fg_hud_lerp(now, text(letters, 100), 0.5f, x.data(), y.data(), 24);
            for (size_t i = 0; i < x.size(); i++)
                ASSERT_EQ(x[i], halfway[i / 3].x[i % 3]) << letters << " by " << way << ", corner " << i;
        }
}

TEST(Flat, NewShapesDontDisplaceOthers) {
    // These shapes look alike. Each of them is given by its left edge, top edge and size.
    const auto signs = [](std::initializer_list<std::array<float, 3>> places) {
        FgPrimList list;
        for (const auto [left, top, size] : places) {
            FgPrim prim = {};
            std::copy_n(std::array{left, left + size, left}.begin(), 3, prim.x);
            std::copy_n(std::array{top, top, top + size}.begin(), 3, prim.y);
            list.push_back(prim);
        }
        return list;
    };
    const FgPrimList before = signs({{100, 50, 20}, {115, 60, 28}});
    const auto first_moves = [&](const FgPrimList& now, size_t first) {
        std::vector<float> x(3 * now.size()), y(x);
        for (size_t i = 0; i < x.size(); i++) x[i] = now[i / 3].x[i % 3], y[i] = now[i / 3].y[i % 3];
        fg_hud_lerp(now, before, 0.5f, x.data(), y.data(), 24);
        return std::array{x[3 * first], x[3 * first + 3]};
    };
    const std::array halfway = {99.f, 114.f};
    EXPECT_EQ(first_moves(signs({{98, 51, 21}, {113, 62, 29}}), 0), halfway);
    EXPECT_EQ(first_moves(signs({{160, 10, 4}, {98, 51, 21}, {113, 62, 29}}), 1), halfway) << "far from them";
    EXPECT_EQ(first_moves(signs({{110, 40, 4}, {98, 51, 21}, {113, 62, 29}}), 1), halfway) << "close to them";
    EXPECT_EQ(first_moves(signs({{85, 45, 20}, {98, 51, 21}, {113, 62, 29}}), 1), halfway) << "as large as they are";
}

TEST(Flat, HalvesOfAQuadStayTogether) {
    const auto fish = [](float left, float tail) { // a changed tail alone makes the second half look like another shape
        FgPrimList halves(2);
        halves[1].match_key = 1;
        std::copy_n(std::array{left, left + 20, left}.begin(), 3, halves[0].x);
        std::copy_n(std::array{0.f, 0.f, 20.f}.begin(), 3, halves[0].y);
        std::copy_n(std::array{left, left + 20, left + tail}.begin(), 3, halves[1].x);
        std::copy_n(std::array{20.f, 0.f, tail}.begin(), 3, halves[1].y);
        return halves;
    };
    std::vector<float> x(6), y(6);
    fg_hud_lerp(fish(0, 20), fish(8, 30), 0.5f, x.data(), y.data(), 24);
    EXPECT_EQ(x, (std::vector<float>{4, 24, 4, 4, 24, 29})); // halfway between the two frames
}

// --- Pacing ---

TEST(Pacing, FitsPicturesBetweenTheGuestsFrames) {
    constexpr double GUEST = 59.94;
    EXPECT_EQ(fg_slots(1 / GUEST, 2 * GUEST), 2);
    EXPECT_EQ(fg_slots(1 / GUEST, 144), 3);
    EXPECT_NEAR(fg_plan_hz(1 / GUEST, 144), 3 * GUEST, 1e-9);
    EXPECT_EQ(fg_plan(1 / GUEST, 3 * GUEST, 0, 0.001, 0.85, 15), 2);
    EXPECT_EQ(fg_plan(1 / GUEST, GUEST, 0, 0.001, 0.85, 15), 0); // the display can't show more pictures
    EXPECT_EQ(fg_plan(2 / GUEST, GUEST, 0.01, 0, 0.85, 15), 1);  // the cost is unknown, so one picture is tried
    EXPECT_EQ(fg_plan(2 / GUEST, GUEST, 0.02, 0, 0.85, 15), 0);  // there is no time to try one
    EXPECT_EQ(fg_next_due(100, 104, 10), 110u);
    EXPECT_EQ(fg_next_due(100, 107, 10), 117u);
    EXPECT_EQ(fg_clock_phase(0, 5, 10), 0.5);
    EXPECT_EQ(fg_clock_phase(5, 5, 10), 0);
}

// Pictures are spread evenly, even if there is time for only a few of them. The display refreshes `rate` times a second, and
// shows at most one picture each time.
TEST(Pacing, PicturesAreEvenlySpaced) {
    for (const double rate : {60., 144., 165.}) {
        for (const double guest : {20., 25., 30.}) {
            const int slots = fg_slots(1 / guest, rate);
            for (int n = 1; n < slots; n++) {
                FgTimetable table;
                std::vector<i64> beats; // numbers of the refreshes that showed a new picture
                double shown = 0;       // number of generated pictures in all frames
                const auto show = [&](u64 now) {
                    const i64 beat = i64(std::ceil(double(now) * 1e-9 * rate - 0.01));
                    beats.push_back(beats.empty() ? beat : std::max(beat, beats.back() + 1));
                };
                for (int frame = 1; frame <= 50; frame++) {
                    const u64 jitter = u64(frame * 7 % 5) * 100'000, next = u64((frame + 1) / guest * 1e9);
                    table.begin(u64(frame / guest * 1e9) + jitter, 1 / guest, rate, n);
                    double before = 0;
                    for (double phase; (phase = table.phase(table.due)) > 0; table.next(table.due)) {
                        EXPECT_GT(phase, before);
                        before = phase;
                        show(table.due);
                        shown++;
                    }
                    EXPECT_LT(table.due, next + u64(1e9 / rate)) << "the guest's own picture";
                    show(table.due);
                    table.end(table.due);
                }
                std::set<i64> gaps;
                for (size_t i = beats.size() / 2; i < beats.size(); i++) gaps.insert(beats[i] - beats[i - 1]);
                EXPECT_LE(*gaps.rbegin() - *gaps.begin(), 1) << guest << " at " << rate << ", " << n << " of " << slots - 1;
                EXPECT_GE(shown, 50 * std::min<double>(n, rate / guest - 1) - 2)
                    << guest << " at " << rate << ", " << n << " of " << slots - 1;
            }
        }
    }
}

TEST(Pacing, BacksOffAfterProblems) {
    FgBreaker b;
    fg_breaker_init(&b, 0.5, 8, 2);
    double now = 10;
    EXPECT_TRUE(fg_breaker_open(&b, now));
    for (double hold : {0.5, 1.0, 2.0, 4.0, 8.0, 8.0}) {
        EXPECT_EQ(fg_breaker_trip(&b, now, "late"), hold);
        EXPECT_FALSE(fg_breaker_open(&b, now + hold / 2));
        now += hold;
        EXPECT_TRUE(fg_breaker_open(&b, now));
    }
    EXPECT_EQ(fg_breaker_trip(&b, now + 3, "late"), 0.5);

    FgCeiling c;
    fg_ceiling_init(&c, 15, 2);
    fg_ceiling_trip(&c, 1, 100);
    EXPECT_EQ(fg_ceiling_get(&c, 101), 1);
    EXPECT_EQ(fg_ceiling_get(&c, 104), 3);
    EXPECT_EQ(fg_ceiling_get(&c, 128), 15);
}

TEST(Pacing, RetriesWhatWasTooExpensive) {
    FgCost c;
    fg_cost_init(&c, 2, 16);
    fg_cost_cold(&c, 1);
    fg_cost_add(&c, 5, 1); // the first cost after a cold start doesn't count
    EXPECT_EQ(fg_cost_estimate(&c, 0, 1), 0);
    fg_cost_add(&c, 3, 1);
    EXPECT_EQ(fg_cost_estimate(&c, 1, 1), 3);
    EXPECT_EQ(fg_cost_estimate(&c, 3, 1), 0); // too expensive, so the next try comes after two seconds
    fg_cost_add(&c, 2, 1);
    EXPECT_EQ(fg_cost_estimate(&c, 6, 1), 2); // the next try comes after four seconds
    EXPECT_EQ(fg_cost_estimate(&c, 7.5, 1), 0);
    fg_cost_add(&c, 0.5, 1);
    EXPECT_EQ(fg_cost_estimate(&c, 8, 1), 0.5);

    FgPace p = {};
    EXPECT_FALSE(fg_pace_note(&p, 0, 1, 2));
    EXPECT_FALSE(fg_pace_note(&p, 2.9, 1, 2));
    EXPECT_TRUE(fg_pace_note(&p, 5, 1, 2));
}

} // namespace
