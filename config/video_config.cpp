// Reads [video] and [controller] of game.toml.
#include "common/text.h"
#include "config/game_config_local.h"
#include "config/names.h"
#include "config/values.h"

#include <algorithm>
#include <array>

// Limits for the internal resolution.
static constexpr i64 FEWEST_LINES = 2, MOST_LINES = 8640;

int psx_ir_parse(const char* text, int* lines) {
    const std::string word = lowered(text);
    for (const PsxIrPreset& preset : k_psx_ir_presets)
        if (word == preset.token) {
            *lines = preset.lines;
            return 1;
        }
    i64 number = 0;
    for (const char c : word) {
        if (c < '0' || c > '9') return 0;
        number = number * 10 + (c - '0');
        if (number > MOST_LINES) return 0;
    }
    if (number < FEWEST_LINES) return 0;
    *lines = int(number);
    return 1;
}

namespace PSXTovelV4 {

// --- Resolutions: a preset's name, or a number of lines ---

static void read_lines(const Table& video, const char* key, i32& out, bool auto_allowed) {
    if (!video.has(key)) return;
    const toml::value& value = video.value(key);
    i32 lines = 0;
    if (value.is_string()) psx_ir_parse(toml::get<std::string>(value).c_str(), &lines);
    if (lines == IR_AUTO && !auto_allowed) lines = 0;
    if (value.is_integer() && value.as_integer() >= FEWEST_LINES && value.as_integer() <= MOST_LINES)
        lines = i32(value.as_integer());
    if (!lines)
        video.refuse(key, "[video] {} must be native, 720p, 1080p, 1440p, 4k, 5k, 8k, display,{} or a number of lines", key,
                     auto_allowed ? " auto," : "");
    out = lines;
}

// --- [video] ---

// Reads a number from `low` to `high`, which may have a fraction.
static bool read_factor(const Table& video, const char* key, double& out, double low, double high) {
    if (!video.read(key, out)) return false;
    if (!(out >= low && out <= high)) {
        const toml::value& value = video.value(key);
        const std::string written = value.is_integer() ? fmt::format("{}", value.as_integer()) : fmt::format("{}", out);
        video.refuse(key, "[video] {} out of range ({:.1f}..{:.1f}): {}", key, low, high, written);
    }
    return true;
}

static void read_sizes(const Table& video, RuntimeConfig& out) {
    const auto zero_or_lines = [](i64 n) { return n == 0 || (n >= 240 && n <= MOST_LINES); };
    video.read_range("supersampling", out.supersampling, 1, 32);
    video.read_range("depth24_trailing_margin", out.depth24_trailing_margin, 0, 64);
    read_lines(video, "internal_resolution", out.internal_resolution, true);
    video.read("dynamic_resolution", out.dynamic_resolution);
    read_lines(video, "dynamic_resolution_min", out.dynamic_resolution_min, false);
    video.read_range("resolution_reference_lines", out.resolution_reference_lines, 120, 1024);
    video.read_checked("match_display_max_lines", out.match_display_max_lines, zero_or_lines, "0 (no cap) or 240..8640: {}");
    video.read_checked("supersample_disable_at_lines", out.supersample_disable_at_lines, zero_or_lines, "0 or 240..8640: {}");
    video.read_range("window_width", out.window_width, 640, 7680);
}

static void read_picture(const Table& video, const std::filesystem::path& config_path, RuntimeConfig& out) {
    video.read("antialiasing", out.antialiasing);
    video.read_word("antialiasing_mode", out.antialiasing_mode, {{"off", 0}, {"fxaa", 1}, {"fxaa_hq", 2}},
                    "\"off\", \"fxaa\" or \"fxaa_hq\": {}");
    double factor;
    if (read_factor(video, "bloom", factor, 0, 2)) out.bloom = float(factor);
    std::string shader;
    video.read("post_shader", shader);
    if (!shader.empty()) out.post_shader = find_named_file(config_path, shader);
    if (read_factor(video, "supersample", factor, 1, 4)) out.supersample = i32(factor * 1000 + 0.5);
    video.read_word("texture_filtering", out.texture_filtering, {{"nearest", 0}, {"bilinear", 1}, {"xbr", 3}},
                    "\"nearest\", \"bilinear\" or \"xbr\": {}");
    video.read_word("fmv_filter", out.fmv_filter, {{"nearest", 0}, {"bilinear", 1}, {"sharp", 2}, {"bicubic", 3}},
                    "\"nearest\", \"bilinear\", \"sharp\" or \"bicubic\": {}");
    video.read_word("renderer", out.renderer, {{RENDERER_NAMES[0], 0}, {RENDERER_NAMES[1], 1}, {RENDERER_NAMES[2], 2}},
                    "\"software\", \"opengl\" or \"vulkan\": {}");
    video.read("offer_vulkan", out.offer_vulkan);
}

static void read_precision(const Table& video, RuntimeConfig& out) {
    video.read("geometry_correction", out.geometry_correction);
    video.read("perspective_texturing", out.perspective_texturing);
    video.read("pgxp_cpu_mode", out.pgxp_cpu_mode);
    out.has_pgxp_tolerance = video.read("pgxp_tolerance", out.pgxp_tolerance);
    out.has_pgxp_position_fallback = video.read("pgxp_position_fallback", out.pgxp_position_fallback);
    video.read("pgxp_preserve_projection", out.pgxp_preserve_projection);
    video.read("fmv_chroma_smoothing", out.fmv_chroma_smoothing);
    video.read_word("texture_lod", out.texture_lod, {{"off", 0}, {"mipmap", 1}}, "\"off\" or \"mipmap\": {}");
    video.read_checked(
        "anisotropic_filtering", out.anisotropic_filtering, [](i64 n) { return n >= 1 && n <= 16; }, "1..16: {}");
    video.read("accurate_blending", out.accurate_blending);
    video.read_word("dithering", out.dithering, {{"off", 0}, {"on", 1}, {"scaled", 1}, {"fine", 2}},
                    "\"on\", \"fine\" or \"off\": {}");
    video.read("pgxp_depth_buffer", out.pgxp_depth_buffer);
    video.read("pgxp_color_correction", out.pgxp_color_correction);
    video.read("pgxp_depth_threshold", out.pgxp_depth_threshold);
    video.read_word("pgxp_seam", out.pgxp_seam, {{"off", 0}, {"fine", 1}, {"wide", 2}}, "\"off\", \"fine\" or \"wide\"");
    video.read("pgxp_mod_only", out.pgxp_mod_only);
}

static void read_screen(const Table& video, RuntimeConfig& out) {
    video.read_word("crt_filter", out.crt_filter, {{"raw", 0}, {"crt", 1}, {"composite", 2}, {"trinitron", 3}},
                    "\"raw\"|\"crt\"|\"composite\"|\"trinitron\": {}");
    video.read("scanlines", out.scanlines);
    video.read("scanline_strength", out.scanline_strength);
    if (!(out.scanline_strength >= 0 && out.scanline_strength <= 1))
        video.report_invalid("scanline_strength", "a number from 0 to 1");
    out.scanline_strength = out.scanline_strength > 0 ? std::min(out.scanline_strength, 1.0) : 0; // NaN becomes 0, too
}

static void read_movies(const Table& video, RuntimeConfig& out) {
    video.read("auto_skip_fmv", out.auto_skip_fmv);
    video.read("offer_skip_fmv", out.offer_skip_fmv);
    const auto read_word = [&](const char* key, u32& word) { // accepts any 32-bit word, and -1, too
        if (i64 value; video.read(key, value)) word = u32(value);
    };
    read_word("fmv_skip_total_table", out.fmv_skip_total_table);
    read_word("fmv_skip_movie_id", out.fmv_skip_movie_id);
    read_word("fmv_skip_end_total", out.fmv_skip_end_total);
    video.read("fmv_skip_no_xa", out.fmv_skip_no_xa);
    video.read("fmv_skip_no_xa_hold", out.fmv_skip_no_xa_hold);
    if (out.fmv_skip_no_xa_hold < 4 || out.fmv_skip_no_xa_hold > 3600)
        video.refuse("fmv_skip_no_xa_hold", "[video] fmv_skip_no_xa_hold must be between 4 and 3600 vblanks");
}

static void read_frames(const Table& video, RuntimeConfig& out) {
    video.read("low_latency_input", out.low_latency_input);
    video.read("texture_window_batching", out.texture_window_batching);
    video.read("render_thread", out.render_thread);
    video.read("offer_render_pipeline", out.offer_render_pipeline);
    video.read("present_thread", out.present_thread);
    video.read("frame_generation", out.frame_generation);
    video.read_word("frame_generation_method", out.frame_generation_method, {{"redraw", 0}, {"reprojection", 1}},
                    "\"redraw\"|\"reprojection\": {}");
    video.read_word("vsync", out.vsync, {{"on", 1}, {"vsync", 1}, {"off", 0}, {"immediate", 0}, {"adaptive", -1}, {"vrr", 2}},
                    "\"on\"|\"off\"|\"immediate\"|\"adaptive\"|\"vrr\": {}");
    video.read("frame_interpolation", out.frame_interpolation);
    video.read_checked(
        "frame_interpolation_fps", out.frame_interpolation_fps, [](i64 n) { return n == 0 || (n >= 90 && n <= 0x7FFFFFFF); },
        "0 (display) or >= 90");
    video.read("offer_frame_interpolation", out.offer_frame_interpolation);
    std::string aspect;
    if (video.read("aspect_ratio", aspect) && !parse_aspect_ratio(aspect, &out.aspect_ratio_w, &out.aspect_ratio_h))
        video.refuse(
            "aspect_ratio",
            "[video] aspect_ratio must be \"W:H\", no narrower than 4:3 and no wider than 32:9 (e.g. \"4:3\", \"16:9\"): {}",
            aspect);
}

void read_video(const Table& video, const std::filesystem::path& config_path, RuntimeConfig& out) {
    video.has("fov_scale"); // marks the key as known, because the geometry engine reads it later
    read_sizes(video, out);
    read_picture(video, config_path, out);
    read_precision(video, out);
    read_screen(video, out);
    read_movies(video, out);
    read_frames(video, out);
}

// --- [controller] ---

// Reads the modes of the pads. Keys for one player override those for both, and words override switches. The order in the file
// doesn't matter.
static void read_pad_modes(const Table& table, RuntimeConfig& out) {
    const auto set = [&](const char* key, i32 mode) {
        out.has_pad_modes = true;
        if (key[0] != 'p' || key[1] == '1') out.p1_mode = mode;
        if (key[0] != 'p' || key[1] == '2') out.p2_mode = mode;
    };
    for (const char* key : {"default_analog", "p1_analog", "p2_analog"})
        if (bool analog; table.read(key, analog)) set(key, analog ? PLAYER_ANALOG : PLAYER_DIGITAL);
    for (const char* key : {"default_mode", "p1_mode", "p2_mode"})
        if (std::string text; table.read(key, text)) {
            set(key, pad_mode_from_string(text, PLAYER_ANALOG));
            if (pad_mode_from_string(text, -1) < 0) table.report_invalid(key, PAD_MODES);
        }
}

static void read_shortcut(const Table& table, RuntimeConfig& out) {
    constexpr std::array SHORTCUTS = {"rewind", "save_state_menu", "fast_forward", "fast_forward_toggle"};
    if (!table.read("direct_shortcut", out.direct_shortcut)) return;
    if (std::find(SHORTCUTS.begin(), SHORTCUTS.end(), out.direct_shortcut) == SHORTCUTS.end())
        table.refuse(
            "direct_shortcut",
            "[controller] direct_shortcut must be rewind, save_state_menu, fast_forward or fast_forward_toggle, got '{}'",
            out.direct_shortcut);
    if (!table.read("direct_shortcut_button", out.direct_shortcut_button))
        table.refuse("direct_shortcut", "[controller] direct_shortcut needs direct_shortcut_button");
}

void read_controller(const Table& table, RuntimeConfig& out) {
    constexpr i64 STICK_END = 32767;
    read_pad_modes(table, out);
    table.read("p1_device", out.p1_device);
    table.read("p2_device", out.p2_device);
    if (!is_player_device(out.p1_device)) table.report_invalid("p1_device", PLAYER_DEVICES);
    if (!is_player_device(out.p2_device)) table.report_invalid("p2_device", PLAYER_DEVICES);
    out.has_p1_device = !out.p1_device.empty();
    out.has_p2_device = !out.p2_device.empty();
    table.read("lock_mode", out.lock_mode);
    table.read("lock_device", out.lock_device);
    out.has_deadzone = table.read_range("deadzone", out.deadzone, 0, STICK_END);
    out.has_multitap_port = table.read_checked(
        "multitap_port", out.multitap_port, [](i64 n) { return n == 1 || n == 2; }, "1 or 2, got {}");
    out.has_multitap = table.read("multitap", out.multitap);
    out.has_multitap_analog = table.read("multitap_analog", out.multitap_analog);
    table.read("legacy_pad_config", out.legacy_pad_config);
    read_shortcut(table, out);
    table.read("experimental_jogcon_force_feedback", out.experimental_jogcon_force_feedback);
    table.read("experimental_jogcon_force_feedback_invert", out.experimental_jogcon_force_feedback_invert);
    out.has_anti_deadzone = table.read_range("anti_deadzone", out.anti_deadzone, 0, STICK_END);
}

} // namespace PSXTovelV4
