// Sets up the resolution and look of the picture, as the title and the player want them. PSX_ variables override both.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/names.h"
#include "platform/environment.h"
#include "runtime/gpu/display.h"
#include "runtime/host/graphics_card.h"
#include "runtime/menu/shared_settings.h"
#include "runtime/mods/enhancements.h"
#include "runtime/mods/mod_video.h"
#include "runtime/netplay/netplay.h"
#include "runtime/precision/precision.h"
#include "runtime/render/backend.h"
#include "runtime/render/features.h"
#include "runtime/resolution/resolution.h"
#include "runtime/resolution/scale_for_lines.h"
#include "runtime/window/picture.h"
#include "textures/textures.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <bit>
#include <cctype>
#include <cstring>

using PSXTovelV4::RuntimeConfig;

// --- Variables ---

static int positive(const char* variable, int usual) {
    const int value = env_number(variable, usual);
    return value > 0 ? value : usual;
}

static int lines_from(const char* variable, int usual) {
    const char* text = env_text(variable);
    int lines = usual;
    if (*text && !psx_ir_parse(text, &lines))
        log_info("%s=%s not understood (native, 720p, 1080p, 1440p, 4k, 5k, 8k, display, or lines)", variable, text);
    return lines;
}

// Reads PSX_SUPERSAMPLE: "2", "1.5" or "1.5x". Returns the factor in thousandths.
static int supersample_from_environment(int usual) {
    const char* const text = env_text("PSX_SUPERSAMPLE");
    if (!*text) return usual;
    const char* at = text;
    int milli = 0;
    while (isdigit(u8(*at)) && milli <= 100) milli = milli * 10 + (*at++ - '0');
    milli *= 1000;
    bool good = at != text;
    if (*at == '.')
        for (int unit = 100; isdigit(u8(*++at)); unit /= 10) milli += unit * (*at - '0');
    if (*at == 'x' || *at == 'X') at++;
    good &= !*at && milli >= 1000 && milli <= 4000;
    if (!good) log_info("PSX_SUPERSAMPLE=%s not understood (1.0..4.0)", text);
    return good ? milli : usual;
}

static int post_aa_from_environment(int usual) {
    const char* const text = env_text("PSX_AA_MODE");
    if (!*text) return usual;
    constexpr const char* NAMES[] = {"off", "fxaa", "fxaa_hq"};
    for (int mode = POST_AA_OFF; mode <= POST_AA_FXAA_HQ; mode++)
        if (strcmp(text, NAMES[mode]) == 0) return mode;
    log_info("PSX_AA_MODE=%s not understood (off, fxaa, fxaa_hq)", text);
    return usual;
}

static int texture_filter_from_environment(int usual) {
    constexpr int NONE = -1, NO_FILTER = 2, XBR = 3;
    // The variable is only read once, because this function is called again for every change in the menu.
    static const int s_asked = [] {
        const int filter = env_number("PSX_TEXTURE_FILTER", NONE, 0, XBR);
        if (filter != NO_FILTER) return filter;
        log_info("PSX_TEXTURE_FILTER=2 not understood (0, 1, 3)");
        return NONE;
    }();
    return s_asked == NONE ? usual : s_asked;
}

static int generation_method_from_environment(int usual) {
    const char* const text = env_text("PSX_FRAME_GEN_METHOD");
    if (!*text) return usual;
    for (const auto& [name, method] : {std::pair{"redraw", 0}, std::pair{"reprojection", 1}})
        if (strcmp(text, name) == 0) return method;
    log_info("PSX_FRAME_GEN_METHOD=%s ignored (redraw|reprojection)", text);
    return usual;
}

// --- Before there is a window ---

// Uses the software renderer if there is no graphics card for OpenGL. OpenGL is kept if it was chosen, or is needed for
// something that only it can do.
void prefer_fast_renderer(Start& start) {
    PSXTovelV4::UserSettings& s = start.settings;
    const bool is_chosen = s.renderer.is_chosen || s.render_thread || s.frame_generation || start.args.renderer >= 0;
    if (s.renderer == GR_OPENGL && !is_chosen && !start.args.headless && !opengl_has_card()) s.renderer.value = GR_SOFTWARE;
}

static int display_lines(const RuntimeConfig& r, int wanted, bool headless) {
    const bool matters = wanted == IR_DISPLAY || wanted == IR_AUTO || r.supersample_disable_at_lines;
    return matters && !headless && SDL_InitSubSystem(SDL_INIT_VIDEO) ? psx_sdl_display_pixel_height(nullptr) : 0;
}

static void log_resolution(int wanted, int reference, int scale) {
    char name[32];
    snprintf(name, sizeof name, "%d lines", wanted);
    for (const PsxIrPreset& preset : k_psx_ir_presets)
        if (preset.lines == wanted) snprintf(name, sizeof name, "%s", preset.label);
    if (wanted && scale > 1)
        log_info("internal resolution %s (reference %d lines): %dx requested", name, reference, scale);
    else if (wanted)
        log_info("internal resolution %s (reference %d lines): measured when the game window opens", name, reference);
}

// Returns the resolution that the player has chosen in the mod "Internal resolution", or 0 for the usual one.
static int resolution_of_player() {
    PsxHostEnhRequests asked;
    psx_host_enh_requests(&asked);
    return asked.resolution_requested ? asked.resolution : 0;
}

static int resolution_of_mods(int usual) {
    if (const int chosen = resolution_of_player()) return chosen;
    const u32 lines = psx_mod_internal_resolution_request();
    return lines ? int(lines) : usual;
}

static int supersample_for(const RuntimeConfig& r, int wanted, int display) {
    if (r.supersample_disable_at_lines && display >= int(r.supersample_disable_at_lines)) return 1000;
    const int milli = supersample_from_environment(r.supersample);
    if (milli == 1000) return milli;
    if (!wanted || wanted == IR_NATIVE)
        log_info("supersample %.3gx has no effect unless the internal resolution is higher than the console's", milli / 1000.0);
    else if (!r.supersample_disable_at_lines)
        log_info("supersample %.3gx on the internal-resolution target", milli / 1000.0);
    return milli;
}

static int scale_for(const RuntimeConfig& r, int wanted, int display, int supersample) {
    constexpr int ANY_SCALE = 32;
    const int most = gr_features().most_scale;
    const int scale = wanted ? psx_resolve_internal_scale_ss_cap(wanted, int(r.resolution_reference_lines), display, ANY_SCALE,
                                                                 supersample, int(r.match_display_max_lines))
                             : int(r.supersampling);
    if (scale > most) log_info("supersampling %dx clamped to %dx (%s maximum)", scale, most, RENDERER_NAMES[gr_backend()]);
    return std::min(scale, most);
}

static int s_usual_resolution; // resolution without mods
int choose_resolution(Start& start) {
    const RuntimeConfig& r = start.title.runtime;
    PsxHostVideoSettings& video = start.choices.video;
    each_shared_setting([&](const auto& row) {
        if (row.menu) video.*row.menu = start.settings.*row.setting;
    });
    const int chosen = start.settings.internal_resolution;
    s_usual_resolution = chosen ? chosen : int(IR_NATIVE);
    const int wanted = lines_from("PSX_INTERNAL_RESOLUTION", resolution_of_mods(chosen));
    const int display = display_lines(r, wanted, start.args.headless);
    video.supersample = supersample_for(r, wanted, display);
    const int scale = scale_for(r, wanted, display, video.supersample);
    gr_set_scale(scale);
    video.resolution = wanted;
    log_resolution(wanted, int(r.resolution_reference_lines), scale);
    if (scale > 1)
        log_info("supersampling %dx (antialiasing %s, texture filter %s)", scale, r.antialiasing ? "on" : "off",
                 r.texture_filtering ? "bilinear" : "nearest");
    return GO_ON;
}

// --- With the window open ---

// Puts vertices where the game's calculations place them, instead of on whole pixels.
static void arm_precise_geometry(const Start& start) {
    const RuntimeConfig& r = start.title.runtime;
    PGXPSessionConfig config = {};
    config.geometry_correction = r.geometry_correction;
    config.perspective_texturing = r.perspective_texturing;
    config.cpu_mode = r.pgxp_cpu_mode;
    config.tolerance = float(r.pgxp_tolerance);
    config.tolerance_set = r.has_pgxp_tolerance;
    config.position_fallback = r.pgxp_position_fallback;
    config.position_fallback_set = r.has_pgxp_position_fallback;
    config.preserve_projection = r.pgxp_preserve_projection;
    config.mod_only = r.pgxp_mod_only;
    config.netplay_enabled = start.args.netplay.enabled;
    PGXPSessionResult now;
    PGXPSessionReport why;
    psx_pgxp_session_arm(&now, &config, &why);
    if (!now.geometry_correction && !now.perspective_texturing) return;
    log_info("geometry correction %s, perspective texturing %s%s%s%s", now.geometry_correction ? "on" : "off",
             now.perspective_texturing ? "on" : "off", now.culling ? ", precise culling" : "",
             why.mod_request ? " (PGXP mod)" : "",
             start.choices.video.scale < 2 ? " (needs an internal resolution of 2x or more to be visible)" : "");
}

static void apply_drawing(const GpuFineDrawing& drawing, const RuntimeConfig& r) {
    drawing.set_dithering(env_number("PSX_DITHERING", int(r.dithering)));
    drawing.set_texture_lod(env_number("PSX_TEXTURE_LOD", int(r.texture_lod)),
                            env_number("PSX_ANISO", r.anisotropic_filtering));
    drawing.set_texture_window_batching(env_on("PSX_GL_TEXWIN_BATCH", r.texture_window_batching));
    drawing.set_depth(env_on("PSX_PGXP_DEPTH", r.pgxp_depth_buffer));
    drawing.set_color_perspective(env_on("PSX_PGXP_COLOR", r.pgxp_color_correction));
    drawing.set_seam(env_number("PSX_PGXP_SEAM", int(r.pgxp_seam)));
    drawing.set_depth_threshold(float(env_real("PSX_PGXP_DEPTH_THRESHOLD", r.pgxp_depth_threshold)));
}

static void apply_effects(const GpuEffects& effects, const RuntimeConfig& r, int post_aa) {
    effects.set_movie_chroma_smoothing(env_on("PSX_FMV_CHROMA", r.fmv_chroma_smoothing));
    effects.set_bloom(float(env_real("PSX_BLOOM", r.bloom)));
    effects.set_post_shader(r.post_shader.c_str());
    effects.set_post_aa(post_aa);
}

static const RuntimeConfig* s_title;
static int s_screen_kind;
// Applies the title's look, with the changes that mods request. Called again when these change while the game runs.
static void apply_host_look() {
    PsxHostEnhRequests asked;
    psx_host_enh_requests(&asked);
    const auto wanted = [](bool is_asked, i32 value, auto usual) {
        return is_asked && value != -1 ? decltype(usual)(value) : usual;
    };
    float usual = float(env_real("PSX_SCANLINE_STRENGTH", -1));
    if (!(usual >= 0 && usual <= 1)) usual = float(s_title->scanline_strength);
    const float strength = asked.crt && asked.scanlines == 1 ? float(asked.scanline_strength) / 100 : usual;
    psx_video_set_scanlines(wanted(asked.crt, asked.scanlines, env_on("PSX_SCANLINES", s_title->scanlines)), strength);
    s_screen_kind = wanted(asked.crt, asked.screen_kind, int(s_title->crt_filter));
    gpu_set_screen_kind(s_screen_kind);
    g_video_aa = wanted(asked.image, asked.smoothing, s_title->antialiasing);
    const int filter =
        wanted(asked.image, asked.texture_filter, texture_filter_from_environment(int(s_title->texture_filtering)));
    gr_set_texture_filter(g_mod_texfilter >= 0 ? g_mod_texfilter : filter);
    if (const GpuEffects* effects = gr_features().effects)
        effects->set_movie_filter(wanted(asked.image, asked.fmv_filter, int(s_title->fmv_filter)));
}

// Called when mods change the resolution while the game runs. 0 means the resolution without mods.
static int apply_resolution(int wanted) {
    if (psx_netplay_active() || !resolution_can_change()) return 0;
    return video_resolution_apply_live(wanted ? wanted : s_usual_resolution, !wanted && s_title->dynamic_resolution, 0);
}

static void start_render_thread() {
    const int frames = std::clamp(positive("PSX_RENDER_THREAD_FRAMES", 2), 1, 8);
    const GpuThreads* threads = gr_features().threads;
    if (!threads || !threads->start(frames))
        return log_info("render thread requested but not started (needs the OpenGL backend without netplay, frame "
                        "interpolation or a 24-bit display)");
    log_info("render thread on (OpenGL, %d frame(s) in flight)", frames);
}

static void start_threads(PsxHostVideoSettings& video) {
    video.render_thread = env_on("PSX_RENDER_THREAD", video.render_thread);
    video.present_thread = env_on("PSX_PRESENT_THREAD", video.present_thread);
    video.frame_generation = env_on("PSX_FRAME_GEN", video.frame_generation);
    const GpuFeatures& renderer = gr_features();
    if (renderer.threads) renderer.threads->set_present_thread(video.present_thread, positive("PSX_PRESENT_THREAD_SLOTS", 3));
    if (video.render_thread) start_render_thread();
    // The variable is read even if frame generation is off, so that typos are reported.
    const int method = generation_method_from_environment(int(s_title->frame_generation_method));
    if (renderer.frame_generation) renderer.frame_generation->set_method(method);
    if (!video.frame_generation) return;
    if (!renderer.frame_generation) return log_info("Smooth motion (frame generation) needs the render thread; off");
    renderer.frame_generation->set(1);
}

// Warns about settings that this renderer would silently ignore.
static void warn_about_ignored_settings() {
    const u32 have_effects = gr_renderers_with(&GpuFeatures::effects);
    const u32 finish_pictures = ~gr_renderers_with(&GpuFeatures::window);
    const std::pair<const char*, u32> needs[] = {{"PSX_DYNRES", gr_renderers_with(&GpuFeatures::live_scale)},
                                                 {"PSX_FRAME_INTERPOLATION", gr_renderers_with(&GpuFeatures::interpolation)},
                                                 {"PSX_FRAME_GEN", gr_renderers_with(&GpuFeatures::frame_generation)},
                                                 {"PSX_SCANLINES", have_effects},
                                                 {"PSX_AA_MODE", have_effects},
                                                 {"PSX_BLOOM", have_effects},
                                                 {"PSX_POST_SHADER", have_effects},
                                                 {"PSX_SMOOTH_60FPS", finish_pictures},
                                                 {"PSX_FRAME_BLEND", finish_pictures}};
    for (const auto& [variable, renderers] : needs)
        if (env_on(variable) && !(renderers >> gr_backend() & 1))
            log_warn("%s needs --renderer %s", variable, RENDERER_NAMES[std::countr_zero(renderers)]);
    if (gpu_hd_textures_active() && !gr_features().textures) log_warn("the texture pack needs --renderer opengl");
    if (s_title && !s_title->post_shader.empty() && !env_on("PSX_POST_SHADER") && !gr_features().effects)
        log_warn("post_shader needs --renderer opengl");
}

static void log_screen_kind() {
    constexpr const char* NAMES[] = {"raw", "crt", "composite", "trinitron"};
    if (s_screen_kind) log_info("screen-colour model %s", NAMES[s_screen_kind & 3]);
}

int apply_look(Start& start) {
    s_title = &start.title.runtime;
    // This isn't always the chosen renderer, because there may have been no window for that one.
    start.choices.video.renderer = gr_backend();
    start.choices.video.scale = gr_scale();
    arm_precise_geometry(start);
    apply_host_look();
    log_screen_kind();
    psx_host_enh_set_live_applier(apply_host_look);
    psx_host_enh_set_resolution_applier(apply_resolution);
    mod_video_start();
    // The variable is read even if this renderer ignores it, so that typos are reported.
    const int post_aa = post_aa_from_environment(int(s_title->antialiasing_mode));
    const bool accurate = env_on("PSX_ACCURATE_BLENDING", s_title->accurate_blending);
    const GpuFeatures& renderer = gr_features();
    if (renderer.set_accurate_blending) renderer.set_accurate_blending(accurate);
    if (renderer.drawing) apply_drawing(*renderer.drawing, *s_title);
    if (renderer.effects) apply_effects(*renderer.effects, *s_title, post_aa);
    start_threads(start.choices.video);
    warn_about_ignored_settings();
    // The title's choice doesn't lower what the player has chosen.
    const bool dynamic = s_title->dynamic_resolution && !resolution_of_player();
    resolution_start({start.choices.video.resolution, start.choices.video.supersample, dynamic,
                      int(s_title->resolution_reference_lines), int(s_title->match_display_max_lines),
                      lines_from("PSX_DYNRES_MIN", s_title->dynamic_resolution_min)});
    return GO_ON;
}
