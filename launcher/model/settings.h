// Functions that change the settings, and the labels that the settings pages show. Functions that set a value clamp it, or
// ignore invalid values. Functions that step go to the next value, and from the last to the first. Some settings only change if
// the game offers them.
#pragma once

#include "launcher/model/model.h"

// --- Picture ---
void launcher_model_cycle_scale(LauncherModel* model);
void launcher_model_set_scale(LauncherModel* model, int scale); // 1 to 6
std::string launcher_model_scale_label(const LauncherModel* model);
void launcher_model_cycle_window_size(LauncherModel* model);
std::string launcher_model_window_size_label(const LauncherModel* model);
void launcher_model_cycle_fullscreen(LauncherModel* model);
void launcher_model_set_fullscreen(LauncherModel* model, int mode);
void launcher_model_toggle_fullscreen(LauncherModel* model);
std::string launcher_model_fullscreen_label(const LauncherModel* model);

void launcher_model_toggle_filter(LauncherModel* model);
void launcher_model_cycle_scaling_filter(LauncherModel* model);
std::string launcher_model_scaling_filter_label(const LauncherModel* model);
void launcher_model_toggle_affine_filter(LauncherModel* model);
void launcher_model_toggle_frame_blend(LauncherModel* model);
void launcher_model_set_run_ahead(LauncherModel* model, int frames); // 0 to 4

void launcher_model_toggle_widescreen(LauncherModel* model);
void launcher_model_toggle_adaptive_view(LauncherModel* model);
void launcher_model_cycle_view_mode(LauncherModel* model);
std::string launcher_model_view_mode_label(const LauncherModel* model);
void launcher_model_cycle_display_layout(LauncherModel* model);
std::string launcher_model_display_layout_label(const LauncherModel* model);
void launcher_model_ws_cells_delta(LauncherModel* model, int delta); // 1 to 16
std::string launcher_model_ws_cells_label(const LauncherModel* model);
bool launcher_model_aspect_offered(const LauncherModel* model, int index);
void launcher_model_cycle_aspect(LauncherModel* model);
std::string launcher_model_aspect_label(const LauncherModel* model);

void launcher_model_cycle_supersampling(LauncherModel* model);
std::string launcher_model_supersampling_label(const LauncherModel* model);
void launcher_model_cycle_aa(LauncherModel* model);
std::string launcher_model_aa_label(const LauncherModel* model);
void launcher_model_normalize_texture_filter(LauncherModel* model); // replaces a value that isn't offered
void launcher_model_toggle_texture_filter(LauncherModel* model);
std::string launcher_model_texture_filter_label(const LauncherModel* model);
void launcher_model_cycle_fmv_filter(LauncherModel* model);
std::string launcher_model_fmv_filter_label(const LauncherModel* model);
void launcher_model_set_shader_path(LauncherModel* model, const char* path);
void launcher_model_clear_shader_path(LauncherModel* model);

int launcher_model_screen_kind_count(const LauncherModel* model);
const char* launcher_model_screen_kind_name(const LauncherModel* model, int index);
void launcher_model_set_screen_kind(LauncherModel* model, int index);
void launcher_model_cycle_screen_kind(LauncherModel* model);
std::string launcher_model_screen_kind_label(const LauncherModel* model);
void launcher_model_toggle_scanlines(LauncherModel* model);
void launcher_model_set_scanline_strength_pct(LauncherModel* model, int percent); // 1 to 100
int launcher_model_scanline_strength_pct(const LauncherModel* model);

void launcher_model_toggle_frame_interp(LauncherModel* model);
void launcher_model_cycle_interp_fps(LauncherModel* model);
std::string launcher_model_interp_fps_label(const LauncherModel* model);
void launcher_model_set_vsync(LauncherModel* model, int mode); // one of the LAUNCHER_VSYNC_ values
void launcher_model_cycle_vsync(LauncherModel* model);
void launcher_model_toggle_vsync(LauncherModel* model);
std::string launcher_model_vsync_label(const LauncherModel* model);
// Returns the name of the mod that keeps VSync off, or "" if there is none.
std::string launcher_model_vsync_forced_off_by(const LauncherModel* model);

// --- Sound and the rest ---
void launcher_model_cycle_freq(LauncherModel* model);
std::string launcher_model_freq_label(const LauncherModel* model);
void launcher_model_volume_delta(LauncherModel* model, int delta);
void launcher_model_toggle_spu_hq(LauncherModel* model);
void launcher_model_set_audio_device(LauncherModel* model, const char* name); // null for the system's default
std::string launcher_model_audio_device_label(const LauncherModel* model);
void launcher_model_toggle_skip_fmv(LauncherModel* model);
void launcher_model_toggle_turbo_loads(LauncherModel* model);
void launcher_model_toggle_rewind_enabled(LauncherModel* model);
void launcher_model_cycle_rewind_depth(LauncherModel* model);
std::string launcher_model_rewind_depth_label(const LauncherModel* model);
void launcher_model_cycle_rewind_interval(LauncherModel* model);
std::string launcher_model_rewind_interval_label(const LauncherModel* model);
void launcher_model_cycle_language(LauncherModel* model);
std::string launcher_model_language_label(const LauncherModel* model);

// --- Renderer ---
bool launcher_model_renderer_offered(const LauncherModel* model);
int launcher_model_renderer_count(const LauncherModel* model);
std::string launcher_model_renderer_label_at(const LauncherModel* model, int index);
std::string launcher_model_renderer_label(const LauncherModel* model);
const char* launcher_model_renderer_note(const LauncherModel* model);
int launcher_model_renderer_id(const LauncherModel* model);
void launcher_model_set_renderer(LauncherModel* model, int index);
void launcher_model_toggle_renderer(LauncherModel* model);
void launcher_model_apply_renderer_settings(LauncherModel* model); // finds the selected renderer by its stored name
bool launcher_model_render_pipeline_offered(const LauncherModel* model);
bool launcher_model_render_pipeline_children_enabled(const LauncherModel* model);

bool launcher_model_internal_resolution_offered(const LauncherModel* model);
int launcher_model_internal_resolution_count(const LauncherModel* model);
std::string launcher_model_internal_resolution_label_at(const LauncherModel* model, int index);
int launcher_model_internal_resolution_index(const LauncherModel* model); // returns -1 if the value isn't offered
const char* launcher_model_internal_resolution_note(const LauncherModel* model);
void launcher_model_set_internal_resolution(LauncherModel* model, int index);

// Calls `callback` with every label that a setting can show, for example to measure the widest one. Leaves the model unchanged.
void launcher_model_each_cycle_label(const LauncherModel* model, void (*cycle)(LauncherModel*),
                                     std::string (*label)(const LauncherModel*),
                                     void (*callback)(const char* label, int position, void* user), void* user);
