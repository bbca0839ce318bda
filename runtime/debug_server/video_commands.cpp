// Debug commands for resolution, colors and textures. Without an argument, most of them only report. They report the values in
// effect, even if others were requested.
#include "config/names.h"
#include "config/runtime_config.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/gpu/gpu.h"
#include "runtime/menu/video_settings.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/render/backend.h"
#include "runtime/resolution/resolution.h"
#include "runtime/window/cadence.h"
#include "runtime/window/window.h"
#include "textures/textures.h"

#include <SDL3/SDL.h>
#include <cstdlib>

const char* renderer_name() { return RENDERER_NAMES[gr_backend()]; }

// --- Resolution ---

// Reports the size of the window in the desktop's units. The size of "drawable" is in pixels.
static void tell_window(DebugReply& reply) {
    int w = 0, h = 0, pixels_w = 0, pixels_h = 0;
    bool hidpi = false;
    if (g_sdl_window) {
        SDL_GetWindowSize(g_sdl_window, &w, &h);
        SDL_GetWindowSizeInPixels(g_sdl_window, &pixels_w, &pixels_h);
        hidpi = SDL_GetWindowFlags(g_sdl_window) & SDL_WINDOW_HIGH_PIXEL_DENSITY;
    }
    reply.number("hidpi_window", hidpi).number("window_w", w).number("window_h", h);
    reply.number("drawable_w", pixels_w).number("drawable_h", pixels_h);
}

static void tell_resolution(const DebugRequest&, DebugReply& reply) {
    int dynamic, level, floor, ceiling;
    psx_dynres_summary(&dynamic, &level, &floor, &ceiling);
    GlScaleInfo gl;
    const int gl_works = gl_renderer_scale_info(&gl);
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    reply.number("dynamic", dynamic).number("level", level).number("floor", floor);
    reply.number("alloc_scale", gl.alloc_scale).text("backend", renderer_name());
    reply.number("preset", resolution_wanted()).number("reference_lines", resolution_reference_lines());
    reply.number("requested_scale", gl_works ? gl.requested_scale : gr_scale()).number("effective_scale", gr_scale());
    reply.number("texture_filter", gr_texture_filter());
    reply.number("internal_lines", gr_scale() * resolution_reference_lines()).number("gl", gl_works);
    reply.number("gl_max_dim", gl.gl_max_dim).number("gl_max_scale", gl.gl_max_scale);
    reply.number("gl_swap_interval", present_effective_swap_interval());
    reply.number("gl_clamp_reason", gl.gl_clamp_reason).number("gl_alloc_retries", gl.gl_alloc_retries);
    reply.number("gl_budget_mib", gl.gl_budget_mib).number("fbo_w", gl.fbo_w).number("fbo_h", gl.fbo_h);
    tell_window(reply);
    reply.number("display_x", d.x).number("display_y", d.y).number("display_w", d.width).number("display_h", d.height);
    reply.number("hr_scale", gl.hr_scale).number("windowed", gl.windowed);
    reply.number("hires_window_x", gl.hires_window_x).number("hires_window_w", gl.hires_window_w);
    reply.number("hires_fbo_w", gl.hires_fbo_w).number("hires_fbo_h", gl.hires_fbo_h);
    reply.number("hires_window_grows", gl.hires_window_grows);
    reply.number("hires_window_tiles", gl.hires_window_tiles).number("hires_window_mib", gl.hires_window_mib);
}

// Changes the resolution in the same way as the menu: at once if possible, and also in the player's settings.
static void set_resolution(const DebugRequest& request, DebugReply& reply) {
    constexpr int ABSENT = -1000000;
    const int lines = request.number("internal_resolution", ABSENT), supersample = request.number("supersample", ABSENT);
    if (lines == ABSENT && supersample == ABSENT) return reply.fail("video_set needs internal_resolution and/or supersample");
    if (lines != ABSENT && lines != IR_DISPLAY && lines != IR_AUTO && (lines < 1 || lines > 8640))
        return reply.fail("invalid internal_resolution (1 native, -1 match display, -2 auto, 2..8640 lines)");
    if (supersample != ABSENT && (supersample < 1000 || supersample > 4000))
        return reply.fail("invalid supersample (1000..4000 thousandths)");
    PsxHostVideoSettings wanted;
    psx_video_current(&wanted);
    if (lines != ABSENT) wanted.resolution = lines;
    if (supersample != ABSENT) wanted.supersample = supersample;
    const u32 restart = psx_video_apply_live(&wanted);
    reply.number("restart", restart).number("internal_resolution", wanted.resolution);
    reply.number("supersample", wanted.supersample);
    reply.number("applied_internal_resolution", resolution_wanted());
    reply.number("applied_supersample", resolution_supersample());
    reply.number("live_capable", resolution_can_change());
    reply.number("restart_pending", resolution_wanted() != wanted.resolution || resolution_supersample() != wanted.supersample);
}

static void tell_dynamic(const DebugRequest&, DebugReply& reply) {
    char text[2048];
    psx_dynres_status_json(text, sizeof text);
    reply.members(text);
}

static void force_level(const DebugRequest& request, DebugReply& reply) {
    const int scale = request.number("scale", -1);
    if (scale < 0) return reply.fail("need scale (0 releases)");
    const int level = psx_dynres_force(scale);
    if (level < 0) return reply.fail("dynamic resolution is not on");
    reply.number("level", level).number("forced", scale != 0);
}

// FNV-1a with a basis of its own, and without the last multiplication, so that it can be compared with other programs' answers.
static u64 hash_vram() {
    const u8* vram = reinterpret_cast<const u8*>(gpu_get_vram());
    u64 hash = 0x14650FB0739D0383 ^ vram[0];
    for (u32 i = 1, end = gpu_get_vram_bytes(); i < end; i++) hash = hash * 0x100000001B3 ^ vram[i];
    return hash;
}

// Checks whether the guest's video memory survives changes of the scale. "seq" contains the levels to try, separated by commas.
static void check_steps(const DebugRequest& request, DebugReply& reply) {
    char levels[256];
    if (!request.text("seq", levels, sizeof levels)) return reply.fail("need seq");
    if (gl_renderer_dynamic_resolution_ceiling() < 2) return reply.fail("runtime scale steps are not available");
    DynresStats now;
    gl_renderer_dynres_stats(&now);
    const int level_before = now.scale;
    const u64 before = hash_vram();
    int mismatches = 0;
    const auto step_to = [&](int level) {
        const int done = gl_renderer_step_internal_scale_now(level);
        gl_renderer_dynres_stats(&now);
        const bool same = hash_vram() == before;
        mismatches += !same;
        return std::pair(done, same);
    };
    char hash[20];
    snprintf(hash, sizeof hash, "%016llx", (unsigned long long)before);
    reply.text("hash0", hash).array("steps");
    char* at = levels;
    for (char* end; strtol(at, &end, 10), end != at; at = end + (*end == ',')) {
        const int level = atoi(at);
        const auto [done, same] = step_to(level);
        reply.object().number("to", level).number("ok", done).number("level", now.scale).number("same", same);
        reply.real("ms", now.last_ms, 3).close();
    }
    const bool restored = step_to(level_before).second;
    reply.close().number("mismatches", mismatches).number("restored", restored);
}

// --- Colors and textures ---

// Changes a setting that is a single number, if the request contains it, and reports the value in effect.
template <auto SET, int (*GET)()> static void use_setting(const DebugRequest& request, DebugReply& reply, const char* key) {
    if (const int value = request.number(key, -1); value >= 0) SET(value);
    reply.number(key, GET());
}
static void set_dithering(const DebugRequest& request, DebugReply& reply) {
    use_setting<gl_renderer_set_dithering, gl_renderer_dithering>(request, reply, "mode");
}
static void set_texture_filter(const DebugRequest& request, DebugReply& reply) {
    use_setting<gr_set_texture_filter, gr_texture_filter>(request, reply, "mode");
}
static void set_blending(const DebugRequest& request, DebugReply& reply) {
    use_setting<gl_renderer_set_accurate_blending, gl_renderer_accurate_blending>(request, reply, "on");
}

static void set_texture_detail(const DebugRequest& request, DebugReply& reply) {
    const int mode = request.number("mode", -1), samples = request.number("aniso", -1);
    if (mode >= 0 || samples >= 0)
        gl_renderer_set_texture_lod(mode < 0 ? gl_renderer_texture_lod() : mode,
                                    samples < 0 ? gl_renderer_anisotropy() : samples);
    reply.number("mode", gl_renderer_texture_lod()).number("aniso", gl_renderer_anisotropy());
}

// --- Replaced textures ---

// Returns an error message. Returns an empty string if this succeeded, or if nothing was requested.
static std::string change_textures(const DebugRequest& request, const GpuHdTextureDiag& now) {
    const int replacements = request.number("replacements", -1), dump = request.number("dump", -1);
    const bool reload = request.number("reload", 0) != 0;
    if (replacements == -1 && dump == -1 && !reload) return "";
    if (replacements < -1 || replacements > 1 || dump < -1 || dump > 1) return "replacements and dump must be 0 or 1";
    if (now.root.empty()) return "no texture pack is configured; enable the mod and click Play";
    std::string message;
    if (replacements >= 0) {
        const bool done = gpu_hd_textures_configure(now.root, replacements, dump < 0 ? now.dump : dump, &message);
        return done ? "" : message;
    }
    if (dump >= 0) gpu_hd_textures_set_dump_enabled(dump);
    return !reload || gpu_hd_textures_reload(&message) ? "" : message;
}

static void use_hd_textures(const DebugRequest& request, DebugReply& reply) {
    GpuHdTextureDiag d;
    gpu_hd_textures_get_diag(&d);
    if (const std::string problem = change_textures(request, d); !problem.empty()) return reply.fail(problem.c_str());
    gpu_hd_textures_get_diag(&d);
    reply.text("root", d.root.c_str()).flag("active", d.active).flag("replacements", d.replacements);
    reply.flag("dump", d.dump).number("format", d.format).text("backend", renderer_name());
    reply.flag("replacement_backend_supported", gr_features().textures != nullptr);
    const struct {
        const char* key;
        u64 count;
    } counts[] = {{"replacement_count", d.replacement_count},
                  {"draw_queries", d.draw_queries},
                  {"matched_draws", d.matched_draws},
                  {"ready_draws", d.ready_draws},
                  {"applied_draws", d.applied_draws},
                  {"dumped_textures", d.dumped_textures},
                  {"pending_dump_sources", d.pending_dump_sources},
                  {"composition_hits", d.composition_hits},
                  {"composition_builds", d.composition_builds},
                  {"composition_pixels", d.composition_pixels},
                  {"gl_uploads", d.gl_uploads},
                  {"gl_evictions", d.gl_evictions},
                  {"decoded_images", d.decoded_images},
                  {"decode_evictions", d.decode_evictions},
                  {"decoded_bytes", d.decoded_bytes}};
    for (const auto& c : counts) reply.number(c.key, i64(c.count));
    reply.text("diagnostic", d.diagnostic.c_str());
}

static void list_uploads_at(const DebugRequest& request, DebugReply& reply) {
    std::string uploads;
    const int count = gpu_hd_textures_debug_uploads_at(request.number("x", 0), request.number("y", 0), &uploads);
    reply.number("count", count).members(("\"uploads\":[" + uploads + "]").c_str());
}

static const DebugCommand s_commands[] = {
    {"video_info", tell_resolution},        {"video_set", set_resolution},       {"dynres", tell_dynamic},
    {"dynres_force", force_level},          {"dynres_check", check_steps},       {"dithering", set_dithering},
    {"texture_filter", set_texture_filter}, {"texture_lod", set_texture_detail}, {"accurate_blending", set_blending},
    {"hd_textures", use_hd_textures},       {"hd_uploads", list_uploads_at}};
const DebugFamily VIDEO_COMMANDS = s_commands;
