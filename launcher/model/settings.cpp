#include "launcher/model/settings.h"

#include "launcher/model/choices.h"
#include "launcher/model/model_local.h"

#include <algorithm>
#include <fmt/core.h>
#include <vector>

// --- Steps and labels in general ---

static void flip(i32& flag) { flag = !flag; }

// Returns the value after `current`, or the first value after the last one. Returns `otherwise` if `current` isn't in the list.
static i32 next_of(std::initializer_list<i32> values, i32 current, i32 otherwise) {
    const i32* at = std::find(values.begin(), values.end(), current);
    if (at == values.end()) return otherwise;
    return at + 1 == values.end() ? *values.begin() : at[1];
}

static int clamped_index(int index, int count) { return std::clamp(index, 0, std::max(count - 1, 0)); }

static void step(i32& index, int count) {
    if (count > 0) index = (clamped_index(index, count) + 1) % count;
}

template <size_t N> static std::string label_of(const char* const (&labels)[N], i32 index) {
    return labels[clamped_index(index, N)];
}

static std::string choice_label(const TovelLauncherCChoices& choices, i32 index) {
    return choices.count ? text_or(choices.labels[clamped_index(index, choices.count)], "") : "";
}

// Returns the index of the choice with this value, or -1.
static int choice_with_value(const TovelLauncherCChoices& choices, i32 value) {
    for (int i = 0; i < choices.count; i++)
        if (choices.values[i] == value) return i;
    return -1;
}

void launcher_model_each_cycle_label(const LauncherModel* model, void (*cycle)(LauncherModel*),
                                     std::string (*label)(const LauncherModel*),
                                     void (*callback)(const char* label, int position, void* user), void* user) {
    constexpr int MOST = 64;
    static LauncherModel s_cycle_probe; // too large for the stack
    std::vector<std::string> seen;
    s_cycle_probe = *model;
    for (int position = 0; position < MOST; position++) {
        const std::string text = label(&s_cycle_probe);
        if (std::find(seen.begin(), seen.end(), text) != seen.end()) break;
        callback(text.c_str(), position, user);
        seen.push_back(text);
        cycle(&s_cycle_probe);
    }
}

// --- Window ---

void launcher_model_set_scale(LauncherModel* model, int scale) { model->settings.window_scale = std::clamp(scale, 1, 6); }
void launcher_model_cycle_scale(LauncherModel* model) { setting_step(model, WINDOW_SCALES); }
std::string launcher_model_scale_label(const LauncherModel* model) { return setting_label(model, WINDOW_SCALES); }

void launcher_model_cycle_window_size(LauncherModel* model) {
    model->settings.window_width = next_of({0, 960, 1280, 1600, 1920}, model->settings.window_width, 0);
}
std::string launcher_model_window_size_label(const LauncherModel* model) {
    static constexpr struct { int width, height; } shapes[] = {{4, 3}, {16, 9}, {21, 9}};
    const auto shape = shapes[clamped_index(model->settings.aspect, 3)];
    const int width = model->settings.window_width;
    if (!width) return "Automatic";
    return fmt::format("{} × {}", width, width * shape.height / shape.width);
}

void launcher_model_set_fullscreen(LauncherModel* model, int mode) { model->settings.fullscreen = clamped_index(mode, 3); }
void launcher_model_cycle_fullscreen(LauncherModel* model) { setting_step(model, FULLSCREEN_MODES); }
void launcher_model_toggle_fullscreen(LauncherModel* model) { flip(model->settings.fullscreen); }
std::string launcher_model_fullscreen_label(const LauncherModel* model) { return setting_label(model, FULLSCREEN_MODES); }

// --- Aspect ratio ---

static constexpr const char* ASPECT_LABELS[] = {"4:3 (Native)", "16:9 (Widescreen)", "21:9 (Ultrawide)"};

static bool adaptive_view_is_on(const LauncherModel* model) {
    return model->info.view_mode_offered && model->settings.adaptive_view;
}

bool launcher_model_aspect_offered(const LauncherModel* model, int index) {
    return index == 0 || ((index == 1 || index == 2) && (model->profile->aspects >> index & 1));
}

void launcher_model_cycle_aspect(LauncherModel* model) {
    TovelLauncherCSettings& s = model->settings;
    if (adaptive_view_is_on(model) && s.fullscreen != LAUNCHER_FULLSCREEN_OFF) return; // the aspect ratio follows the display
    if (model->info.aspects.count) return step(s.aspect, model->info.aspects.count);
    if (!model->profile->aspects) return;
    do step(s.aspect, 3);
    while (!launcher_model_aspect_offered(model, s.aspect));
}

std::string launcher_model_aspect_label(const LauncherModel* model) {
    return model->info.aspects.count ? choice_label(model->info.aspects, model->settings.aspect)
                                     : label_of(ASPECT_LABELS, model->settings.aspect);
}

void launcher_model_toggle_widescreen(LauncherModel* model) {
    if (model->info.view_mode_offered) flip(model->settings.widescreen);
}
void launcher_model_toggle_adaptive_view(LauncherModel* model) {
    if (model->info.view_mode_offered) flip(model->settings.adaptive_view);
}

// Steps through the fixed aspect ratios, then the one that follows the window.
void launcher_model_cycle_view_mode(LauncherModel* model) {
    TovelLauncherCSettings& s = model->settings;
    const bool adaptive_offered = model->info.view_mode_offered;
    const bool has_list = model->info.aspects.count || model->profile->aspects;
    if (adaptive_view_is_on(model)) {
        s.adaptive_view = s.aspect = s.widescreen = 0;
        return;
    }
    i32& shape = has_list ? s.aspect : s.widescreen;
    const i32 before = shape;
    if (model->info.aspects.count)
        step(shape, model->info.aspects.count);
    else if (has_list)
        launcher_model_cycle_aspect(model);
    else
        flip(shape);
    if (adaptive_offered && shape <= before) {
        shape = before;
        s.adaptive_view = 1;
    }
}

std::string launcher_model_view_mode_label(const LauncherModel* model) {
    if (adaptive_view_is_on(model)) return "Adaptive";
    if (model->info.aspects.count || model->profile->aspects) return launcher_model_aspect_label(model);
    return model->settings.widescreen ? "16:9 fixed" : "Native";
}

void launcher_model_cycle_display_layout(LauncherModel* model) { setting_step(model, DISPLAY_LAYOUTS); }
std::string launcher_model_display_layout_label(const LauncherModel* model) { return setting_label(model, DISPLAY_LAYOUTS); }

constexpr int USUAL_CELLS = 8;

void launcher_model_ws_cells_delta(LauncherModel* model, int delta) {
    i32& cells = model->settings.ws_cells;
    if (model->profile->widescreen_cells) cells = std::clamp((cells ? cells : USUAL_CELLS) + delta, 1, 16);
}
std::string launcher_model_ws_cells_label(const LauncherModel* model) {
    return fmt::format("{} cells", model->settings.ws_cells ? model->settings.ws_cells : USUAL_CELLS);
}

// --- Filters ---

void launcher_model_toggle_filter(LauncherModel* model) {
    flip(model->settings.linear_filtering);
    if (model->settings.linear_filtering) model->settings.sharp_scaling = 0;
}

static int scaling_filter(const TovelLauncherCSettings& s) { return s.sharp_scaling ? 2 : s.linear_filtering ? 1 : 0; }

void launcher_model_cycle_scaling_filter(LauncherModel* model) {
    if (!model->info.scaling_filter_offered) return;
    const int next = (scaling_filter(model->settings) + 1) % 3;
    model->settings.linear_filtering = next == 1;
    model->settings.sharp_scaling = next == 2;
}
std::string launcher_model_scaling_filter_label(const LauncherModel* model) {
    return label_of({"Nearest", "Linear", "Sharp fractional"}, scaling_filter(model->settings));
}

void launcher_model_toggle_affine_filter(LauncherModel* model) {
    if (model->info.affine_filter_offered) flip(model->settings.affine_filter);
}
void launcher_model_toggle_frame_blend(LauncherModel* model) {
    if (model->info.frame_blend_offered) flip(model->settings.frame_blend);
}
void launcher_model_set_run_ahead(LauncherModel* model, int frames) {
    if (model->info.run_ahead_offered) model->settings.run_ahead = std::clamp(frames, 0, 4);
}

void launcher_model_cycle_supersampling(LauncherModel* model) { setting_step(model, SUPERSAMPLING); }
std::string launcher_model_supersampling_label(const LauncherModel* model) { return setting_label(model, SUPERSAMPLING); }
void launcher_model_cycle_aa(LauncherModel* model) { setting_step(model, ANTIALIASING); }
std::string launcher_model_aa_label(const LauncherModel* model) { return setting_label(model, ANTIALIASING); }

void launcher_model_normalize_texture_filter(LauncherModel* model) {
    const TovelLauncherCChoices& filters = model->info.texture_filters;
    i32& filter = model->settings.texture_filter;
    if (filters.count && choice_with_value(filters, filter) < 0) filter = filters.values[0];
}
void launcher_model_toggle_texture_filter(LauncherModel* model) {
    const TovelLauncherCChoices& filters = model->info.texture_filters;
    i32& filter = model->settings.texture_filter;
    if (!filters.count) return flip(filter);
    launcher_model_normalize_texture_filter(model);
    filter = filters.values[(choice_with_value(filters, filter) + 1) % filters.count];
}
std::string launcher_model_texture_filter_label(const LauncherModel* model) {
    const TovelLauncherCChoices& filters = model->info.texture_filters;
    const i32 filter = model->settings.texture_filter;
    return filters.count ? choice_label(filters, choice_with_value(filters, filter))
                         : label_of({"Nearest", "Bilinear"}, filter);
}

void launcher_model_cycle_fmv_filter(LauncherModel* model) { setting_step(model, FMV_FILTERS); }
std::string launcher_model_fmv_filter_label(const LauncherModel* model) { return setting_label(model, FMV_FILTERS); }

void launcher_model_set_shader_path(LauncherModel* model, const char* path) {
    if (path_fits(path, model->error)) copy_text(model->settings.shader_path, path);
}
void launcher_model_clear_shader_path(LauncherModel* model) { model->settings.shader_path[0] = 0; }

// --- Imitated screens ---

int launcher_model_screen_kind_count(const LauncherModel* model) { return int(setting_choices(model, SCREEN_KINDS).size()); }
const char* launcher_model_screen_kind_name(const LauncherModel* model, int index) {
    return setting_choices(model, SCREEN_KINDS)[clamped_index(index, launcher_model_screen_kind_count(model))].label;
}
void launcher_model_set_screen_kind(LauncherModel* model, int index) {
    if (!model->info.screen_kind_offered) return;
    model->settings.screen_kind = clamped_index(index, launcher_model_screen_kind_count(model));
}
void launcher_model_cycle_screen_kind(LauncherModel* model) { setting_step(model, SCREEN_KINDS); }
std::string launcher_model_screen_kind_label(const LauncherModel* model) { return setting_label(model, SCREEN_KINDS); }

constexpr int USUAL_SCANLINES = 50;

int launcher_model_scanline_strength_pct(const LauncherModel* model) {
    const int percent = model->settings.scanline_strength;
    return percent >= 1 && percent <= 100 ? percent : USUAL_SCANLINES;
}
void launcher_model_set_scanline_strength_pct(LauncherModel* model, int percent) {
    model->settings.scanline_strength = std::clamp(percent, 1, 100);
}
void launcher_model_toggle_scanlines(LauncherModel* model) {
    flip(model->settings.scanlines);
    if (model->settings.scanlines) model->settings.scanline_strength = launcher_model_scanline_strength_pct(model);
}

// --- Frames and the display ---

void launcher_model_toggle_frame_interp(LauncherModel* model) { flip(model->settings.frame_interp); }
void launcher_model_cycle_interp_fps(LauncherModel* model) { setting_step(model, INTERPOLATED_RATES); }
std::string launcher_model_interp_fps_label(const LauncherModel* model) { return setting_label(model, INTERPOLATED_RATES); }

void launcher_model_set_vsync(LauncherModel* model, int mode) {
    if (model->info.vsync_offered && mode >= LAUNCHER_VSYNC_ON && mode <= LAUNCHER_VSYNC_ADAPTIVE) model->settings.vsync = mode;
}
void launcher_model_cycle_vsync(LauncherModel* model) {
    if (model->info.vsync_offered) setting_step(model, VSYNC_MODES);
}
void launcher_model_toggle_vsync(LauncherModel* model) {
    launcher_model_set_vsync(model, model->settings.vsync == LAUNCHER_VSYNC_OFF ? LAUNCHER_VSYNC_ON : LAUNCHER_VSYNC_OFF);
}
std::string launcher_model_vsync_label(const LauncherModel* model) { return setting_label(model, VSYNC_MODES); }

std::string launcher_model_vsync_forced_off_by(const LauncherModel* model) {
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    if (!mods || !mods->feature_count || !mods->feature_get) return "";
    const int count = mods->feature_count(mods->user_data);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (mods->feature_get(mods->user_data, i, &feature) && feature.enabled && feature.vsync_off)
            return text_or(feature.name, feature.id);
    }
    return "";
}

// --- Sound ---

void launcher_model_cycle_freq(LauncherModel* model) { setting_step(model, SAMPLE_RATES); }
std::string launcher_model_freq_label(const LauncherModel* model) { return setting_label(model, SAMPLE_RATES); }
void launcher_model_volume_delta(LauncherModel* model, int delta) {
    model->settings.volume = std::clamp(model->settings.volume + delta, 0, 100);
}
void launcher_model_toggle_spu_hq(LauncherModel* model) { flip(model->settings.spu_hq); }
void launcher_model_set_audio_device(LauncherModel* model, const char* name) { copy_text(model->settings.audio_device, name); }
std::string launcher_model_audio_device_label(const LauncherModel* model) {
    return text_or(model->settings.audio_device, "(system default)");
}

// --- The rest ---

void launcher_model_toggle_skip_fmv(LauncherModel* model) { flip(model->settings.skip_fmv); }
void launcher_model_toggle_turbo_loads(LauncherModel* model) { flip(model->settings.turbo_loads); }
void launcher_model_toggle_rewind_enabled(LauncherModel* model) {
    if (model->info.rewind_offered) flip(model->settings.rewind_enabled);
}
void launcher_model_cycle_rewind_depth(LauncherModel* model) { setting_step(model, REWIND_DEPTHS); }
std::string launcher_model_rewind_depth_label(const LauncherModel* model) { return setting_label(model, REWIND_DEPTHS); }
void launcher_model_cycle_rewind_interval(LauncherModel* model) { setting_step(model, REWIND_INTERVALS); }
std::string launcher_model_rewind_interval_label(const LauncherModel* model) { return setting_label(model, REWIND_INTERVALS); }
void launcher_model_cycle_language(LauncherModel* model) { setting_step(model, LANGUAGES); }
std::string launcher_model_language_label(const LauncherModel* model) { return setting_label(model, LANGUAGES); }
