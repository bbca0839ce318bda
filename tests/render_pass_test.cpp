// Tests render passes, in which guest code draws another picture without any effect on the guest.
#include "common/png.h"
#include "runtime/core/cycle_windows.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/gte/enhancements.h"
#include "runtime/hooks/overrides.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/arenas.h"
#include "runtime/netplay/netplay.h"
#include "runtime/opengl/gl_local.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/present/gl_present.h"
#include "runtime/render_pass/accesses.h"
#include "runtime/render_pass/checkpoint.h"
#include "runtime/render_pass/frame_trace.h"
#include "runtime/render_pass/gl_passes.h"
#include "runtime/render_pass/phases.h"
#include "runtime/render_pass/render_pass.h"
#include "runtime/render_pass/vram_journal.h"
#include "runtime/state/state_file.h"
#include "tests/display_rig.h"
#include "tests/gpu_rig.h"
#include "tests/guest_rig.h"
#include "tests/temp_folder.h"
#include "textures/hash_pack.h"
#include "textures/textures.h"

#include <SDL3/SDL.h>
#include <cmath>
#include <filesystem>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <stb/stb_image.h>

namespace {
using namespace mips;
using gpu_rig::fill, gpu_rig::rgb;

// --- When pictures are worth drawing ---

std::vector<u32> plan(RenderPassPlanInput in, u32* candidates = nullptr) {
    u32 phases[MOST_PHASES];
    const u32 count = render_pass_plan_phases(&in, phases, candidates);
    return {phases, phases + count};
}

TEST(Phases, MatchTheDisplaysRefreshes) {
    using List = std::vector<u32>;
    u32 candidates;
    EXPECT_EQ(plan({100, 400, 0, 1000, 0, -1, 16}, &candidates), (List{6554, 32768, 58982}));
    EXPECT_EQ(candidates, 3u);
    EXPECT_EQ(plan({10, 990, 0, 1000, 0, -1, 16}), List{});                    // too close to the guest's own frames
    EXPECT_EQ(plan({50, 100, 0, 1000, 1, 3, 16}), (List{9830, 36045, 55706})); // the 2nd, 6th and 9th of 10 refreshes
    EXPECT_EQ(plan({50, 100, 0, 1000, 0, 0, 16}), List{});
    EXPECT_EQ(plan({50, 100, 0, 1000, 0, 1, 16}).size(), 1u); // one picture, to learn what it costs
    EXPECT_EQ(plan({50, 1, 0, 1000, 0, -1, 16}).size(), 16u);
    EXPECT_EQ(plan({NAN, 1, 0, 1000, 0, -1, 16}), List{});
    EXPECT_EQ(plan({50, 100, 60, 1000, 0, -1, 0}), List{});
}

TEST(Phases, AreSelectedByTime) {
    const u32 phases[] = {16384, 49152};
    const struct {
        double position;
        bool hold;
        u32 lo, hi;
        float part;
    } cases[] = {{0.1, false, 0, 0, 0}, {0.251, false, 0, 0, 0},  {0.5, false, 0, 1, 0.5f},
                 {0.5, true, 0, 0, 0},  {0.7499, false, 1, 1, 0}, {4, false, 1, 1, 0}};
    for (auto& c : cases) {
        u32 lo, hi;
        float part;
        ASSERT_TRUE(render_pass_gen_select_mode(phases, 2, c.position, c.hold, &lo, &hi, &part));
        EXPECT_TRUE(lo == c.lo && hi == c.hi && part == c.part) << c.position;
    }
    u32 n;
    float part;
    EXPECT_FALSE(render_pass_gen_select_mode(phases, 2, 4.01, false, &n, &n, &part));
    EXPECT_FALSE(render_pass_gen_select_mode(phases, 2, NAN, false, &n, &n, &part));
}

TEST(Phases, CostIsEstimatedFromRecentPasses) {
    RenderPassCost cost = {};
    for (double ticks : {5.0, 1.0, 3.0}) {
        EXPECT_EQ(render_pass_cost_estimate(&cost), 0);
        render_pass_cost_add(&cost, ticks, false);
    }
    EXPECT_EQ(render_pass_cost_estimate(&cost), 3);
    render_pass_cost_add(&cost, 100, true); // not counted, because this pass had to create textures
    render_pass_cost_add(&cost, 7, false);
    EXPECT_EQ(render_pass_cost_estimate(&cost), 4);
    int plans = 1;
    while (!render_pass_cost_note_plan(&cost)) plans++;
    EXPECT_EQ(plans, 30);
    for (int i = 0; i < 3; i++) render_pass_cost_add(&cost, 4, false);
    plans = 1;
    while (!render_pass_cost_note_plan(&cost)) plans++;
    EXPECT_EQ(plans, 60); // the cost hasn't changed, so it is checked more rarely
}

TEST(Phases, SetsAreReusedInTurn) {
    const u64 serials[] = {7, 5, 6};
    EXPECT_EQ(render_pass_generation_write(1, 0b101, serials, 3), 2);
    EXPECT_EQ(render_pass_generation_write(1, 0b010, serials, 3), 0);
    EXPECT_EQ(render_pass_generation_oldest(0b101, serials, 3), 2);
    EXPECT_EQ(render_pass_generation_oldest(0, serials, 3), -1);
}

// --- What a pass may touch ---

TEST(PassAccesses, ReachOnlyTheDrawingHardware) {
    const struct {
        u32 address, value, size;
        int result;
    } cases[] = {{0x1F801810, 0, 4, STORE_IS_ALLOWED},  {0x1F801810, 0, 2, DROP_GPU},
                 {0x1F801814, 0x01000000, 4, DROP_GPU}, {0x1F801814, 0x10000007, 4, STORE_IS_ALLOWED},
                 {0x1F8010A8, 0, 4, STORE_IS_ALLOWED},  {0x1F8010B8, 0, 4, DROP_DMA},
                 {0x1F8010F4, 0, 4, STORE_IS_ALLOWED},  {0x1F801104, 0, 2, DROP_TIMERS},
                 {0x1F801800, 0, 1, DROP_CDROM},        {0x1F801804, 0, 1, DROP_OTHER},
                 {0x1F801D80, 0, 2, DROP_SPU},          {0x1F801070, 0, 4, STORE_IS_ALLOWED}};
    for (auto& c : cases) EXPECT_EQ(render_pass_mmio_class(c.address, c.value, c.size), c.result) << std::hex << c.address;
}

TEST(PassAccesses, ToVramSaveItsContentFirst) {
    const PassRect kept[] = {{0, 0, 320, 240}, {640, 0, 64, 64}};
    PassRect inside = {10, 10, 100, 100}, beside = {300, 0, 100, 10}, beyond = {1000, 500, 100, 100};
    EXPECT_EQ(render_pass_vram_policy(kept, 2, 9, &inside), VRAM_WRITE_ALLOWED);
    EXPECT_EQ(render_pass_vram_policy(kept, 2, 9, &beside), VRAM_WRITE_KEEP_FIRST);
    EXPECT_EQ(render_pass_vram_policy(kept, 2, 2, &beside), VRAM_WRITE_REFUSED);
    EXPECT_EQ(render_pass_vram_policy(kept, 2, 9, &beyond), VRAM_WRITE_KEEP_FIRST);
    EXPECT_TRUE(beyond.w == 24 && beyond.h == 12);
    EXPECT_EQ(render_pass_vram_policy(kept, 2, 3, &beside), VRAM_WRITE_KEEP_FIRST);
    EXPECT_TRUE(beside.w == 1024 && beside.h == 512);
}

// --- Passes ---

enum : u32 { DRAW = 0x80010000, BUSY = 0x80011000, MAIN = 0x80012000, DATA = 0x80020000 };
constexpr int WIDTH = 320, HEIGHT = 240;
SDL_Window* s_window;

struct Passes : testing::Test {
    CPUState* cpu = power_on();
    u32 mod_memory = psx_mod_memory_alloc(64, 4);

    Passes() {
        gr_set_backend(GR_OPENGL);
        gr_set_scale(2);
        gpu_init();
        EXPECT_TRUE(gl_renderer_init_context(s_window));
        gpu_rig::draw_area(0, 0, 1023, 511);
        fill(0, 0, WIDTH, HEIGHT, 0x800000);
        gl_renderer_set_interpolation(true, 60, 240, 60, BLEND_HOLD);
        gl_renderer_set_interpolation_source(1);
        render_pass_reset_session();
        show();
        // This piece of a game increments a value in memory, and draws a rectangle in the resulting color.
        place(DRAW, {lui(T0, 0x8002), lw(T1, 0, T0), lui(S0, 0x1F80), addiu(T1, T1, 0x10), sw(T1, 0, T0), sw(T1, 0x20, S0),
                     lui(T2, 0x6000), 0x01495025 /* or t2, t2, t1 */, sw(T2, 0x1810, S0), sw(ZERO, 0x1810, S0), lui(T2, HEIGHT),
                     ori(T2, T2, WIDTH), sw(T2, 0x1810, S0), jr(RA), NOP});
    }
    ~Passes() {
        gl_renderer_set_interpolation(false, 60, 60, 60, BLEND_LINEAR);
        gl_renderer_shutdown();
        gr_set_backend(GR_SOFTWARE);
    }
    static void show() { gl_renderer_present_vram(0, 0, WIDTH, HEIGHT, {}, false, false); }

    RenderPassRequest request = {sizeof request, 32768, 0, 0, WIDTH, HEIGHT};
    i32 pass(RenderPassCallback callback) {
        render_pass_note_plan(1, 1, 1);
        return psx_mod_render_pass(cpu, &request, callback, this);
    }
    RenderPassStats stats() {
        RenderPassStats s;
        render_pass_get_stats(&s);
        return s;
    }
};

std::vector<u16> words_on_card() {
    std::vector<u16> words(VRAM_PIXELS);
    EXPECT_TRUE(gl_renderer_fbo_peek(0, 0, VRAM_W, VRAM_H, words.data()));
    return words;
}
// Returns VRAM as the graphics card has it, at the internal resolution.
std::vector<u32> picture_on_card() {
    std::vector<u32> pixels(VRAM_PIXELS * 4);
    gr_render_display_hires(pixels.data(), VRAM_W * 2 * 4, 0, 0, VRAM_W, VRAM_H);
    return pixels;
}

i32 draw(CPUState* cpu, void*, u32) {
    func_override_guest_call(cpu, DRAW, BUSY);
    return 1;
}

TEST_F(Passes, LeaveNothingBehind) {
    const RenderPassCallback callbacks[] = {
        draw, [](CPUState* c, void*, u32) { return draw(c, nullptr, 0) - 1; }, // draws, then says that the picture isn't wanted
        [](CPUState* c, void* test, u32) {                                     // writes wherever it can
            c->write_word(((Passes*)test)->mod_memory, 5);
            c->write_word(DRAW, NOP);
            c->write_word(0x1F801100, 77);
            c->write_half(0x1F801D80, 0x3FFF);
            fill(512, 256, 64, 64, 0xFF);
            gpu_rig::upload(1000, 500, 48, 2, std::vector<u16>(96, 0x1234));
            gpu_rig::mask_bits(true, true);
            c->gte_data[3] = c->hi = 99;
            return 1;
        }};
    for (RenderPassCallback callback : callbacks) {
        const u64 before = state_hash(cpu), cycle = psx_cycle_count;
        const std::vector<u16> words = words_on_card();
        const std::vector<u32> picture = picture_on_card();
        pass(callback);
        EXPECT_EQ(state_hash(cpu), before);
        EXPECT_TRUE(words_on_card() == words);
        EXPECT_TRUE(picture_on_card() == picture);
        EXPECT_EQ(psx_cycle_count, cycle);
    }
    EXPECT_EQ(stats().commits, 2u);
    EXPECT_EQ(stats().declined, 1u);
    EXPECT_EQ(stats().faults, 0u);
    EXPECT_EQ(g_render_pass_dropped_writes[DROP_TIMERS], 1u);
}

TEST_F(Passes, LeaveReplacedTexturesInPlace) {
    enum : int { X = 640, SIZE = 16 };
    static constexpr auto upload = [](u16 color) {
        const std::vector<u16> words(SIZE * SIZE, color);
        gpu_rig::upload(X, 0, SIZE, SIZE, words);
        return hd_texture_crc32_words_le(words.data(), words.size());
    };
    const TempFolder pack;
    const std::vector<u8> picture(4 * 4 * 4, 200);
    ASSERT_TRUE(png_write((pack.path / fmt::format("{:08X}-0.png", upload(1))).c_str(), 4, 4, 4, picture.data()));
    std::string error;
    ASSERT_TRUE(gpu_hd_textures_configure(pack.path, true, false, &error)) << error;
    const auto is_replaced = [] {
        std::string uploads;
        gpu_hd_textures_debug_uploads_at(X, 0, &uploads);
        return uploads.find("\"in_pack\":1") != uploads.npos;
    };
    upload(1);
    ASSERT_TRUE(is_replaced());
    g_netplay_active = 1;
    gl_renderer_set_cpu_auth_dual(1);
    const RenderPassCallback other_texture = [](CPUState*, void*, u32) {
        upload(2);
        return 1;
    };
    EXPECT_EQ(psx_mod_render_local_view(cpu, &request, other_texture, nullptr), 1);
    EXPECT_TRUE(is_replaced());
    gl_renderer_set_cpu_auth_dual(0);
    g_netplay_active = 0;
    gpu_hd_textures_shutdown();
}

// Pictures wider than the console's are drawn beside VRAM.
TEST_F(Passes, DontChangeWidePictures) {
    static constexpr int MARGIN = 53, WIDE = WIDTH + 2 * MARGIN;
    static const auto wide_picture = [] {
        std::vector<u32> pixels(size_t(WIDE) * VRAM_H * 4);
        int w = 0, h = 0;
        EXPECT_GT(gr_wide_dump_full(pixels.data(), u32(pixels.size()), &w, &h, 0), 0u);
        return pixels;
    };
    gr_wide_configure(WIDE, MARGIN);
    gr_wide_set_target(0);
    gpu_rig::gp0({gpu_rig::command(gpu_rig::RECTANGLE, 0x40), gpu_rig::xy(-40, 20), gpu_rig::xy(400, 100)});
    gl_renderer_present_wide_fbo(0, 0, WIDTH, HEIGHT, {}, false);
    static std::vector<u32> s_before;
    s_before = wide_picture();
    const i32 drawn = pass([](CPUState*, void*, u32) {
        gpu_rig::gp0({gpu_rig::command(gpu_rig::RECTANGLE, 0xFF), gpu_rig::xy(-50, 0), gpu_rig::xy(420, 200)});
        return i32(wide_picture() != s_before);
    });
    EXPECT_EQ(drawn, 1);
    EXPECT_TRUE(wide_picture() == s_before);
}

TEST_F(Passes, AreAbortedIfTheyFail) {
    place(BUSY, {j(BUSY), NOP});
    const struct {
        const char* name;
        RenderPassCallback callback;
        u64 RenderPassStats::*count;
    } cases[] = {{"endless loop",
                  [](CPUState* c, void*, u32) {
                      func_override_guest_call(c, BUSY, DRAW);
                      return 1;
                  },
                  &RenderPassStats::overruns},
                 {"the disc drive's state", [](CPUState* c, void*, u32) { return i32(c->read_byte(0x1F801800)) + 1; },
                  &RenderPassStats::refused_reads}};
    for (auto& c : cases) {
        const u64 before = state_hash(cpu), cycle = psx_cycle_count;
        EXPECT_EQ(pass(c.callback), 0) << c.name;
        EXPECT_EQ(state_hash(cpu), before) << c.name;
        EXPECT_EQ(psx_cycle_count, cycle) << c.name;
        EXPECT_EQ(stats().*c.count, 1u) << c.name;
    }
    for (int i = 2; i < 8; i++) pass(cases[1].callback);
    EXPECT_EQ(psx_mod_render_pass_status(), PASS_DISABLED);
    render_pass_reset_session();
    EXPECT_EQ(psx_mod_render_pass_status(), PASS_READY);
}

TEST_F(Passes, WithInvalidArgumentsAreRefused) {
    request.phase = 65536;
    EXPECT_EQ(pass(draw), 0);
    EXPECT_STREQ(stats().last_failure.reason, "arguments");
    request.phase = 1;
    request.x = 1000;
    EXPECT_EQ(pass(draw), 0);
    EXPECT_STREQ(stats().last_failure.reason, "rect_range");
    EXPECT_EQ(psx_mod_run_guest_span(cpu, DRAW, DRAW + 8), 0); // outside of a pass
}

// The camera applies only within the pass, and must be valid.
TEST_F(Passes, MayMoveTheCamera) {
    GteRenderPose pose = {};
    pose.size = sizeof pose;
    for (int i : {0, 4, 8}) pose.rotation[i] = 4096;
    pose.view.view_offset[0] = 100;
    EXPECT_EQ(psx_mod_render_view(&pose), 0); // outside of a pass
    const RenderPassCallback callback = [](CPUState*, void*, u32) {
        GteRenderPose p = {}, wrong;
        p.size = sizeof p;
        p.use_matrix = 1;
        p.matrix[0] = 1.001;
        const auto refuses = [&](auto change) {
            change(wrong = p);
            return !psx_mod_render_view(&wrong);
        };
        return i32(
            psx_mod_render_view(&p) && refuses([](GteRenderPose& w) { w.size--; }) &&
            refuses([](GteRenderPose& w) { w.rotation[8] = 4097; }) && refuses([](GteRenderPose& w) { w.matrix[3] = 1.002; }) &&
            refuses([](GteRenderPose& w) { w.translation[0] = NAN; }) && refuses([](GteRenderPose& w) { w.projective = 1; }));
    };
    EXPECT_EQ(pass(callback), 1);
    GteRenderPose after;
    gte_render_pose_get(&after);
    EXPECT_EQ(after.size, 0u);
}

// The pass runs part of a function, including the function that it calls.
TEST_F(Passes, CanRunPartsOfFunctions) {
    place(MAIN,
          {addiu(A0, ZERO, 1), 3u << 26 | (BUSY >> 2 & 0x3FFFFFF), addiu(A0, A0, 1), addiu(A0, A0, 1), addiu(A0, A0, 64)});
    place(BUSY, {jr(RA), addiu(A0, A0, 8)});
    const RenderPassCallback callback = [](CPUState* c, void*, u32) {
        const bool whole = psx_mod_run_guest_span(c, MAIN, MAIN + 16) && c->gpr[A0] == 11;
        place(BUSY, {j(BUSY), NOP});
        place(MAIN, {j(MAIN), NOP});
        return i32(whole && !psx_mod_run_guest_span(c, MAIN, MAIN + 16) && !psx_mod_run_guest_span(c, MAIN, MAIN));
    };
    EXPECT_EQ(pass(callback), 1);
    EXPECT_TRUE(stats().spans_run == 1 && stats().spans_failed == 2);
}

// The same game runs to its end twice: with a pass for each frame that it draws, and without any.
TEST_F(Passes, DontAffectTheGame) {
    enum : u32 { FRAMES = S0 + 2 };
    place(MAIN, {addiu(FRAMES, ZERO, 50), 3u << 26 | (DRAW >> 2 & 0x3FFFFFF), NOP, addiu(A0, ZERO, 3000), bne(A0, ZERO, -1),
                 addiu(A0, A0, -1), addiu(FRAMES, FRAMES, -1), bne(FRAMES, ZERO, -7), NOP, jr(ZERO), NOP});
    const StateBytes start = boot_state_save_buffer(cpu, 0, 0);
    const PsxStopCallback entered = [](CPUState*, void* test) {
        if (!g_psx_render_pass_active) static_cast<Passes*>(test)->pass(draw);
    };
    u64 hashes[2], cycles[2];
    for (int with_passes : {0, 1}) {
        ASSERT_TRUE(boot_state_load_buffer(start.data(), start.size(), 0, 0, cpu));
        if (with_passes) dispatch_call_at(DRAW, entered, this);
        run_from(cpu, MAIN);
        if (with_passes) dispatch_cancel_call_at(DRAW, entered, this);
        hashes[with_passes] = state_hash(cpu);
        cycles[with_passes] = psx_cycle_count;
    }
    EXPECT_EQ(stats().commits, 50u);
    EXPECT_EQ(cycles[0], cycles[1]);
    EXPECT_EQ(hashes[0], hashes[1]);
}

// --- Pictures ---

u32 middle_of(const std::string& file) {
    int w, h, channels;
    u8* pixels = stbi_load(file.c_str(), &w, &h, &channels, 3);
    if (!pixels) return ~0u;
    const u8* middle = pixels + (size_t(h / 2) * size_t(w) + size_t(w / 2)) * 3;
    const u32 color = rgb(middle[0] & 0xF8, middle[1] & 0xF8, middle[2] & 0xF8);
    stbi_image_free(pixels);
    return color;
}

TEST_F(Passes, CanBeTraced) {
    setenv("PSX_FRAME_TRACE", "1", 1);
    setenv("PSX_FRAME_TRACE_CAP", "65", 1);
    render_pass_reset_session();
    unsetenv("PSX_FRAME_TRACE");
    EXPECT_EQ(g_frame_trace.capacity(), 128u);
    EXPECT_EQ(psx_mod_frame_trace_note("outside of a pass"), 0);

    EXPECT_EQ(pass([](CPUState* c, void*, u32) {
                  constexpr u32 ENVIRONMENT = 21;
                  const bool times = !psx_mod_frame_trace_stage_end(ENVIRONMENT) &&
                                     psx_mod_frame_trace_stage_begin(ENVIRONMENT) &&
                                     psx_mod_frame_trace_stage_end(ENVIRONMENT) && !psx_mod_frame_trace_stage_begin(29);
                  return i32(draw(c, nullptr, 0) && times && psx_mod_frame_trace_note("a note that is longer than its place"));
              }),
              1);
    EXPECT_EQ(pass([](CPUState* c, void*, u32) { return i32(c->read_byte(0x1F801800)) + 1; }), 0);
    request.w = 0;
    EXPECT_EQ(pass(draw), 0);

    ASSERT_EQ(g_frame_trace.total(), 3u);
    const FrameTraceRecord &good = *g_frame_trace.get(0), &ended = *g_frame_trace.get(1);
    const FrameTraceRecord& refused = *g_frame_trace.get(2);
    EXPECT_EQ(psx_frame_trace_flag_names(good.flags), "published|scene");
    EXPECT_STREQ(good.note, "a note that is longer t");
    EXPECT_GT(good.eyes[0].cycles, 0u);
    EXPECT_EQ(good.eyes[0].prims, 1u);
    EXPECT_EQ(psx_frame_trace_flag_names(ended.flags & ~u32(FRAME_TRACE_REUSED)), "stale|failed");
    EXPECT_STREQ(ended.failure, "read from an uncheckpoi");
    EXPECT_STREQ(refused.failure, "arguments");
    EXPECT_EQ(psx_frame_trace_flag_names(refused.flags), "stale|failed|no_telemetry");
    EXPECT_EQ(refused.attempt, 3u);
    render_pass_reset_session();
    pass(draw);
    EXPECT_EQ(g_frame_trace.total(), 3u); // the trace is off in this session
}

// A pass's picture is shown once the guest shows the frame during which it was drawn.
TEST_F(Passes, AreShownBetweenTwoFrames) {
    const std::filesystem::path folder = "render_pass_test_out";
    std::filesystem::create_directory(folder);
    gl_renderer_pass_dump_arm(folder.c_str(), 1);
    fill(0, 0, WIDTH, HEIGHT, 0x20);
    psx_host_write_word(DATA, 0x70);
    render_pass_note_plan(1, 2, 2);
    for (u32 phase : {40000, 20000}) {
        request.phase = phase;
        EXPECT_EQ(psx_mod_render_pass(cpu, &request, draw, nullptr), 1);
    }
    show();
    EXPECT_EQ(middle_of(folder / "g000_00_a00000.png"), 0x20u);
    EXPECT_EQ(middle_of(folder / "g000_01_a20000.png"), 0x80u);
    EXPECT_EQ(middle_of(folder / "g000_02_a40000.png"), 0x80u);
    std::filesystem::remove_all(folder);
    PassCounts counts;
    gl_renderer_pass_diag(&counts);
    EXPECT_EQ(counts.promotions, 1u);
    EXPECT_EQ(counts.frames, 3u);
}

// A game may begin its picture above the lines that a television shows.
TEST_F(Passes, AreShownIfTheScreenCutsTheirTopOff) {
    constexpr u32 TOP = 8, HIDDEN = 8; // the screen begins at line 16
    gpu_write_gp1(0x07000000 | (TOP + HEIGHT) << 10 | TOP);
    // Shows the visible lines, and returns how many passes were shown so far.
    const auto promotions = [] {
        gl_renderer_present_vram(0, HIDDEN, WIDTH, HEIGHT - HIDDEN, {}, false, false);
        PassCounts counts;
        gl_renderer_pass_diag(&counts);
        return counts.promotions;
    };
    const u64 before = promotions();
    EXPECT_EQ(pass(draw), 1);
    fill(0, 0, WIDTH, HEIGHT, 0x20);
    EXPECT_EQ(promotions(), before + 1);
}

// A pass's picture is shown once the game displays the buffer that it was drawn into, or with `flip_shown`, the other buffer.
TEST_F(Passes, AreShownWithTheirBuffer) {
    // Returns true if the pictures of passes are shown now.
    const auto show_at = [](int x) {
        PassCounts before, after;
        gl_renderer_pass_diag(&before);
        gl_renderer_present_vram(x, 0, WIDTH, HEIGHT, {}, false, false);
        gl_renderer_pass_diag(&after);
        return after.promotions > before.promotions;
    };
    request.x = WIDTH;
    EXPECT_EQ(pass(draw), 1);
    EXPECT_TRUE(show_at(WIDTH));
    psx_mod_set_render_pass_flip(1);
    request.x = 0;
    EXPECT_EQ(pass(draw), 1);
    EXPECT_FALSE(show_at(0));
    EXPECT_TRUE(show_at(WIDTH));
    psx_mod_set_render_pass_flip(0);
}

// During netplay, the guest's VRAM is the one of the software renderer, and each player can have a picture of their own.
TEST_F(Passes, CanReplaceThePictureInSessions) {
    const RenderPassCallback own_view = [](CPUState* c, void*, u32) {
        return i32(psx_mod_local_view_scope() && draw(c, nullptr, 0));
    };
    EXPECT_EQ(psx_mod_render_local_view_status(), PASS_WRONG_MODE);
    g_netplay_active = 1;
    gl_renderer_set_cpu_auth_dual(1);
    fill(0, 0, WIDTH, HEIGHT, 0x20);
    show();
    const u64 before = state_hash(cpu);
    const std::vector<u32> shown = picture_on_card();
    static int s_drawn;
    g_netplay_layer.local_view_drawn = [] { s_drawn++; };
    EXPECT_EQ(psx_mod_render_local_view(cpu, &request, own_view, nullptr), 1);
    EXPECT_EQ(s_drawn, 1);
    g_netplay_layer.sheds_local_view = [] { return 1; };
    EXPECT_EQ(psx_mod_render_local_view_status(), PASS_FAST_FORWARD);
    g_netplay_layer = {};
    EXPECT_EQ(state_hash(cpu), before);
    EXPECT_FALSE(picture_on_card() == shown);
    // The picture is marked as changed, so that the window shows it.
    EXPECT_TRUE(gl_renderer_present_rect_dirty(0, 0, WIDTH, HEIGHT));
    EXPECT_EQ(psx_mod_local_view_scope(), 0);

    fill(0, 0, WIDTH, HEIGHT, 0x20); // the guest's next frame
    EXPECT_TRUE(picture_on_card() == shown);
    EXPECT_EQ(pass(draw), 0); // passes haven't been allowed in netplay yet
    psx_mod_set_render_pass_netplay(1);
    show();
    EXPECT_EQ(pass(draw), 1);
    EXPECT_EQ(state_hash(cpu), before);
    EXPECT_TRUE(picture_on_card() == shown);
    gl_renderer_set_cpu_auth_dual(0);
    g_netplay_active = 0;
}

TEST_F(Passes, ArePlannedForTheAvailableTime) {
    const RenderPassFrameRequest frame = {sizeof frame, 1, 0, 0, 0, WIDTH, HEIGHT};
    u32 drawn = 0;
    for (u32 i = 0; i < 10 || (!drawn && i < 200); i++) { // a busy machine shows the first pictures late
        fill(0, 0, WIDTH, HEIGHT, i << 3);
        g_host_ledger.wait_ns += 1'000'000'000; // pretends that the host has enough time
        drawn += psx_mod_render_pass_frame(cpu, &frame, draw, nullptr);
        show();
    }
    EXPECT_GT(drawn, 0u);
    EXPECT_EQ(stats().phases, drawn);
    EXPECT_EQ(stats().faults, 0u);
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    gl_renderer_window_attributes();
    s_window = SDL_CreateWindow("test", 640, 480, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    return RUN_ALL_TESTS();
}
