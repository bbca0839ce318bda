// Debug commands for what the player sees in the window: screenshots, frame timing, and effects.
#include "common/png.h"
#include "platform/clock.h"
#include "runtime/core/timers.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/spu/spu_shadow.h"
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/mods/mod_video.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/present/gl_present.h"
#include "runtime/present/present_image_ring.h"
#include "runtime/present/video_telemetry.h"
#include "runtime/window/cadence.h"
#include "runtime/window/picture.h"
#include "runtime/window/screenshot.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <cmath>
#include <cstdlib>

// --- Pictures ---

static void take_window_picture(const DebugRequest& request, DebugReply& reply) {
    char path[512];
    if (!request.text("path", path, sizeof path)) snprintf(path, sizeof path, "psx_present_shot.png");
    const u32 sequence = present_shot_seq();
    if (!present_shot_request(path)) return reply.fail("present_shot unavailable (there is no window)");
    reply.text("path", path).flag("staged", true).number("seq", sequence + 1);
}

static void tell_window_picture(const DebugRequest&, DebugReply& reply) {
    reply.number("seq", present_shot_seq()).number("wrote", present_shot_ok());
}

static void tell_images(const DebugRequest&, DebugReply& reply) {
    if (!present_image_ring_arm()) return reply.fail("alloc failed");
    const PresentImageSpan span = present_image_ring_span();
    reply.number("oldest", span.first_frame).number("newest", span.last_frame).number("count", span.count);
    reply.number("oldest_sequence", span.first_sequence).number("newest_sequence", span.last_sequence);
    reply.number("frozen", present_image_ring_frozen()).number("capacity", PRESENT_IMAGE_CAPACITY);
    reply.number("height", PRESENT_IMAGE_HEIGHT);
}

static void get_image(const DebugRequest& request, DebugReply& reply) {
    const int frame = request.number("frame", -1), sequence = request.number("sequence", -1);
    char path[512];
    if ((frame < 0 && sequence < 0) || !request.text("path", path, sizeof path))
        return reply.fail("need frame or sequence and path");
    PresentImage image;
    const bool held =
        sequence >= 0 ? present_image_ring_get_sequence(u32(sequence), image) : present_image_ring_get(u32(frame), image);
    if (!held) return reply.fail("image not in presented-image ring");
    if (!png_write(path, u32(image.width), PRESENT_IMAGE_HEIGHT, 3, image.rgb.data())) return reply.fail("png write failed");
    reply.number("frame", image.frame).number("sequence", image.sequence);
    reply.number("width", image.width).number("height", PRESENT_IMAGE_HEIGHT);
}

// --- When they were shown ---

static void tell_cadence(const DebugRequest& request, DebugReply& reply) {
    char text[512];
    psx_video_telemetry_cadence_json(request.number("window_ms", 0), request.number("reset", 0), text, sizeof text);
    reply.members(text);
}

static void tell_display_timing(const DebugRequest&, DebugReply& reply) {
    reply.number("pal", psx_video_timing_is_pal());
    reply.real("guest_hz", psx_video_timing_is_pal() ? 50 : 59.94, 6);
    reply.real("pacer_hz", g_frame_period_ms > 0 ? 1000 / g_frame_period_ms : 0, 6);
    reply.real("host_hz", g_host_refresh_hz, 3).number("vsync_requested", g_video_vsync);
    reply.number("swap_requested", present_effective_swap_interval());
    reply.number("vsync_owns_clock", psx_present_vsync_owns_cadence());
    reply.number("fast_forward", g_is_fast_forwarded);
    SpuShadowInfo sound;
    spu_shadow_get_info(&sound);
    reply.number("spu_hq_enabled", sound.enabled).number("spu_hq_proven", sound.proven);
    reply.number("spu_hq_reverts", i64(sound.reverts)).real("spu_hq_correlation", sound.correlation, 6);
    reply.real("spu_hq_level_ratio", sound.level_ratio, 6).real("spu_hq_gain", sound.gain, 6);
    reply.real("fast_forward_target", manual_fast_forward_multiplier(), 1);
    reply.number("fast_forward_toggle_mode", g_fast_forward_toggle_mode);
    u64 gaps[SWAP_GAPS];
    reply.object("swaps").number("measured", gl_renderer_swap_gaps(gaps)).array("gap_ms");
    for (const u64 count : gaps) reply.number(nullptr, i64(count));
    reply.close().close();
}

static void list_presents(const DebugRequest& request, DebugReply& reply) {
    static constexpr const char* KINDS[] = {"vram", "wide", "image", "blank", "blend", "stereo"};
    const int wanted = request.number("n", 300, 1, 4096);
    const u64 total = gl_renderer_pres_total();
    if (!total && !gl_renderer_pres_arm()) return reply.fail("alloc failed");
    reply.number("total", i64(total)).number("now_ms", i64(monotonic_ns() / 1000000)).array("events");
    for (u64 i = total > u64(wanted) ? total - u64(wanted) : 0; i < total; i++) {
        GlPresentRecord r;
        if (!gl_renderer_pres_get(i, &r)) continue;
        reply.array().number(nullptr, i64(i)).number(nullptr, r.frame).text(nullptr, KINDS[r.kind]);
        reply.number(nullptr, r.ms);
        reply.numbers(nullptr, r.x, r.y, r.w, r.h).numbers(nullptr, r.to_x, r.to_y, r.to_w, r.to_h);
        reply.numbers(nullptr, r.window_rgb[0], r.window_rgb[1], r.window_rgb[2]).number(nullptr, r.gl_error);
        reply.numbers(nullptr, r.source_rgb[0], r.source_rgb[1], r.source_rgb[2]);
        reply.close();
    }
    reply.close();
}

// Lists the pictures that the frame loop had to show. Unlike list_presents, this works with any renderer.
static void list_shown_frames(const DebugRequest& request, DebugReply& reply) {
    static constexpr const char* KINDS[] = {"blank", "native43", "wide", "canonical"};
    const u64 total = present_ring_total(), wanted = u64(request.number("n", 300, 1, 4096));
    if (!total && !present_ring_arm()) return reply.fail("alloc failed");
    reply.number("total", i64(total)).array("events");
    for (u64 n = total - std::min(total, wanted); n < total; n++) {
        PresentRecord r;
        if (!present_ring_get(n, &r)) continue;
        reply.array().number(nullptr, i64(n)).number(nullptr, r.frame).text(nullptr, KINDS[r.kind]);
        reply.number(nullptr, r.width).number(nullptr, r.height).number(nullptr, r.out_width);
        const WidescreenDebug& w = r.widescreen;
        reply.number(nullptr, std::max(w.nw_extra, 0)).number(nullptr, w.game_mode).number(nullptr, w.present_native_43);
        reply.number(nullptr, i64(w.cur_frame) - w.last_tag_frame).number(nullptr, w.gte_verts).number(nullptr, w.ovh_prims);
        reply.number(nullptr, w.backdrop_phase_match).number(nullptr, r.is_fallback).close();
    }
    reply.close();
}

static void tell_render_thread(const DebugRequest&, DebugReply& reply) {
    char text[4096];
    gl_renderer_render_thread_json(text, sizeof text);
    reply.members(text);
    gl_renderer_present_thread_json(text, sizeof text);
    reply.members(text);
}

static void tell_frame_generation(const DebugRequest&, DebugReply& reply) {
    char text[4096];
    gl_renderer_frame_gen_json(text, sizeof text);
    reply.members(text);
}

static void tell_interpolation(const DebugRequest&, DebugReply& reply) {
    const InterpolationCounts counts = gl_renderer_interpolation_counts();
    reply.number("enabled", counts.on).number("suspended", counts.suspended).number("history", counts.held);
    reply.real("host_hz", g_host_refresh_hz, 3).real("source_hz", counts.source_hz, 3);
    reply.real("target_hz", counts.target_hz, 3).number("swaps", i64(counts.shown));
    reply.text("source", counts.follows_flips ? "flip" : "vblank").number("flip_period", counts.cadence);
    reply.number("captures", i64(counts.captures)).number("duplicates", i64(counts.repeats));
}

// --- How they look. Without an argument, a command only reports ---

static void set_aspect(const DebugRequest& request, DebugReply& reply) {
    const u32 num = u32(request.number("num", -1)), den = u32(request.number("den", -1));
    const bool adaptive = request.number("adaptive", 0) != 0;
    if (!(adaptive ? psx_mod_set_adaptive_display_aspect(num, den) : psx_mod_set_fixed_display_aspect(num, den)))
        return reply.fail("invalid display aspect (4:3 or wider, terms 1..99)");
    reply.number("num", num).number("den", den).number("adaptive", adaptive);
}

static void set_window_size(const DebugRequest& request, DebugReply& reply) {
    constexpr int SMALLEST = 64, LARGEST = 16384;
    const int w = request.number("w", -1), h = request.number("h", -1);
    const auto fits = [](int size) { return size >= SMALLEST && size <= LARGEST; };
    if (!g_sdl_window || !fits(w) || !fits(h) || !SDL_SetWindowSize(g_sdl_window, w, h))
        return reply.fail("need a window and 64<=w,h<=16384");
    reply.number("w", w).number("h", h);
}

static void set_scanlines(const DebugRequest& request, DebugReply& reply) {
    float strength;
    bool on = psx_video_get_scanlines(&strength);
    const int wanted = request.number("on", -1), percent = request.number("pct", -1);
    if (wanted >= 0 || percent >= 0)
        psx_video_set_scanlines(wanted < 0 ? on : wanted != 0,
                                percent >= 0 && percent <= 100 ? float(percent) / 100 : strength);
    on = psx_video_get_scanlines(&strength);
    reply.number("scanlines", on).number("strength_pct", std::lround(strength * 100));
}

static void set_smooth_edges(const DebugRequest& request, DebugReply& reply) {
    if (const int mode = request.number("mode", -1); mode >= 0) gl_renderer_set_post_aa(mode);
    const PostEffects now = gl_renderer_post_effects();
    reply.number("mode", now.aa).number("passes", i64(now.aa_runs)).zeros({"gpu_us"});
}

static void set_effect_chain(const DebugRequest& request, DebugReply& reply) {
    char path[512];
    if (request.text("path", path, sizeof path)) gl_renderer_set_post_shader(path);
    const PostEffects now = gl_renderer_post_effects();
    reply.number("loaded", gl_renderer_post_shader_loaded());
    reply.text("path", now.chain.c_str()).text("status", now.chain_status.c_str()).object("uniforms");
    for (const PfxUniform& u : now.live) {
        reply.array(u.name.c_str());
        for (const float value : u.values) reply.real(nullptr, value, 6);
        reply.close();
    }
    reply.close();
}

static void set_glow(const DebugRequest& request, DebugReply& reply) {
    char text[32];
    const double strength = request.text("strength", text, sizeof text) ? atof(text) : -1;
    if (strength >= 0 && strength <= 2) gl_renderer_set_bloom(float(strength));
    if (request.text("threshold", text, sizeof text)) gl_renderer_set_bloom_threshold(float(atof(text)));
    const PostEffects now = gl_renderer_post_effects();
    reply.real("strength", now.bloom, 3).real("threshold", now.bloom_threshold, 3);
    reply.number("passes", i64(now.bloom_runs)).number("reused", i64(now.reused));
    reply.zeros({"timed", "us_mean", "gen_timed", "gen_us_mean"}); // these steps aren't timed separately
}

static void set_smooth_movies(const DebugRequest& request, DebugReply& reply) {
    if (const int on = request.flag("on"); on >= 0) gl_renderer_set_fmv_chroma_smoothing(on != 0);
    u64 frames;
    const bool on = gl_renderer_fmv_chroma_smoothing(&frames);
    reply.number("on", on).number("frames", i64(frames));
}

static const DebugCommand s_commands[] = {{"present_shot", take_window_picture},
                                          {"present_shot_seq", tell_window_picture},
                                          {"present_image_ring_stats", tell_images},
                                          {"present_image_ring_get", get_image},
                                          {"perf", tell_cadence},
                                          {"display_timing", tell_display_timing},
                                          {"gl_present_ring", list_presents},
                                          {"present_ring", list_shown_frames},
                                          {"render_thread", tell_render_thread},
                                          {"frame_gen", tell_frame_generation},
                                          {"gl_interp", tell_interpolation},
                                          {"display_aspect", set_aspect},
                                          {"window_size", set_window_size},
                                          {"scanline", set_scanlines},
                                          {"post_aa", set_smooth_edges},
                                          {"post_shader", set_effect_chain},
                                          {"bloom", set_glow},
                                          {"fmv_chroma", set_smooth_movies}};
const DebugFamily WINDOW_COMMANDS = s_commands;
