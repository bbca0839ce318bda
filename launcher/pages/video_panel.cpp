#include "launcher/consoles/consoles.h"
#include "launcher/model/settings.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/setting_rows.h"
#include "launcher/pages/settings_page.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/clock.h"

#include <algorithm>
#include <filesystem>

namespace fs = std::filesystem;

// --- Shaders ---

struct ShaderPresetEntry {
    std::string label, path;
    bool is_chosen;
};
static std::vector<ShaderPresetEntry> g_shader_presets;

static bool is_shader(const fs::path& path) {
    const std::string extension = lowered(path.extension().string());
    return extension == ".glsl" || extension == ".glslp";
}

// Returns the name to show for a preset, such as "Crt Royale Fast" for "crt/royale_fast.glslp". Returns "" for names that begin
// with _ or ., because these files belong to other presets.
static std::string preset_label(const fs::path& relative) {
    for (const fs::path& part : relative)
        if (part.string().starts_with('_') || part.string().starts_with('.')) return "";
    std::string label = (relative.parent_path() / relative.stem()).generic_string();
    bool begins = true;
    for (char& c : label) {
        if (strchr("-/_", c)) c = ' ';
        if (begins) c = uppered(c);
        begins = c == ' ';
    }
    return label;
}

static bool shader_path_matches(const std::string& preset, const char* stored) {
    std::error_code error;
    return has_text(stored) && (fs::equivalent(preset, stored, error) || fs::equivalent(preset, asset(stored), error));
}

static void refresh_shader_presets(const char* stored) {
    constexpr u64 SECOND_NS = 1'000'000'000; // folders may be large, so they aren't read in every frame
    static std::string s_chosen;
    static u64 s_read_again_ns;
    const u64 now = monotonic_ns();
    if (now < s_read_again_ns && s_chosen == stored) return;
    s_chosen = stored;
    s_read_again_ns = now + SECOND_NS;
    g_shader_presets.clear();
    std::error_code error;
    const fs::path root = asset("assets/shaders");
    for (auto entry = fs::recursive_directory_iterator(root, error); !error && entry != fs::recursive_directory_iterator();
         entry.increment(error)) {
        std::error_code status;
        if (!entry->is_regular_file(status) || !is_shader(entry->path())) continue;
        const std::string label = preset_label(entry->path().lexically_relative(root));
        const std::string path = entry->path().generic_string();
        if (!label.empty()) g_shader_presets.push_back({label, path, shader_path_matches(path, stored)});
    }
    std::sort(g_shader_presets.begin(), g_shader_presets.end(), [](auto& a, auto& b) { return a.label < b.label; });
}

static void choose_shader(LauncherModel* model, const std::string& preset) {
    std::error_code error;
    const fs::path relative = fs::relative(preset, error);
    launcher_model_set_shader_path(model, error || relative.empty() ? preset.c_str() : relative.c_str());
}

static void draw_shader_row(LauncherModel* model, const LauncherTheme& theme) {
    const char* stored = model->settings.shader_path;
    refresh_shader_presets(stored);
    std::string shown = has_text(stored) ? "Custom" : "None";
    for (const ShaderPresetEntry& preset : g_shader_presets)
        if (preset.is_chosen) shown = preset.label;
    row_label("Shader", theme);
    ImGui::SetNextItemWidth(std::max(ImGui::GetContentRegionAvail().x - 78 - 72 - 64 - 3 * theme.gap, 120.f));
    if (ImGui::BeginCombo("##shader_preset", shown.c_str())) {
        if (combo_choice(tr("None"), !has_text(stored))) launcher_model_clear_shader_path(model);
        for (const ShaderPresetEntry& preset : g_shader_presets) {
            if (combo_choice(preset.label.c_str(), preset.is_chosen)) choose_shader(model, preset.path);
            tooltip(preset.path.c_str());
        }
        ImGui::EndCombo();
    }
    ImGui::SameLine(0, theme.gap);
    if (ImGui::Button(tr("Browse"), {78, 30}))
        ui_pick_file(model, "Select GLSL shader", {"*.glsl", "*.glslp"}, "GLSL shader (.glsl .glslp)",
                     [model](const char* path) {
                         if (path) launcher_model_set_shader_path(model, path);
                     });
    ImGui::SameLine(0, theme.gap);
    if (ImGui::Button(tr("Folder"), {72, 30})) {
        std::error_code error;
        const std::string folder = asset("assets/shaders");
        fs::create_directories(folder, error);
        model->error = launcher_open_directory(folder.c_str());
    }
    tooltip("Open assets/shaders to add presets.");
    ImGui::SameLine(0, theme.gap);
    if (button_if(has_text(stored), tr("Clear"), {64, 30})) launcher_model_clear_shader_path(model);
    // Otherwise, the system panel shows the error.
    if (!model->error.empty() && !avail_system(model)) wrapped_text(model->error, theme.warning);
}

// --- Rows with choices of their own ---

using Choice = SettingRow::Choice;
using Settings = TovelLauncherCSettings;

static std::vector<Choice> numbered(int count, std::string (*label)(const LauncherModel*, int), const LauncherModel* model) {
    std::vector<Choice> choices;
    for (int i = 0; i < count; i++) choices.push_back({i, label(model, i)});
    return choices;
}

static void draw_resolution(const SettingRow& row) {
    LauncherModel* model = row.model;
    const std::vector<Choice> choices =
        numbered(launcher_model_internal_resolution_count(model), launcher_model_internal_resolution_label_at, model);
    row.choose(
        "Internal resolution", choices, launcher_model_internal_resolution_index(model), launcher_model_set_internal_resolution,
        "Renders the game at this height, not an upscale.\nCost grows with the square of the scale.\nMatch display uses your "
        "monitor's full resolution.\nApplies when the game starts.\nAuto renders at your monitor's resolution and steps "
        "down\nwhen the game would miss frames, then back up.\nNetplay: your view only; other players are unaffected.");
    const char* note = launcher_model_internal_resolution_note(model);
    if (has_text(note)) wrapped_text(tr(note), row.theme.faint);
}

static void draw_vsync(const SettingRow& row) {
    const std::string mod = launcher_model_vsync_forced_off_by(row.model);
    ImGui::BeginDisabled(!mod.empty());
    row.choose("VSync", row.choices_of(row.model, VSYNC_MODES), mod.empty() ? row.model->settings.vsync : LAUNCHER_VSYNC_OFF,
               launcher_model_set_vsync,
               "On: the swap waits for the panel — no tearing.\nOff: swap immediately — lowest display latency, may "
               "tear.\nAdaptive: vsync while the game keeps up, immediate when it drops below the refresh rate.\n\nThe runtime "
               "still paces frames to the console's own rate either way, so Off does not run the game fast.");
    ImGui::EndDisabled();
    if (!mod.empty()) wrapped_text(std::string(tr("Off while this mod is on:")) + " " + mod, row.theme.faint);
}

static void draw_threads(const SettingRow& row) {
    row.toggle("Render thread", &Settings::render_thread,
               "Draws on a separate thread so the game keeps running while a frame renders.\nTurn off if you see stutter or "
               "glitches. Applies at next launch.");
    ImGui::BeginDisabled(!launcher_model_render_pipeline_children_enabled(row.model));
    row.toggle("Present thread", &Settings::present_thread,
               "Shows finished frames from another thread so waiting for the display never stalls drawing.\nNeeds Render "
               "thread. Applies at next launch.");
    row.toggle("Smooth motion", &Settings::smooth_motion,
               "Adds extra in-between frames up to your display's refresh rate, made from the camera.\nAdds up to one frame of "
               "delay. Needs Render thread. Applies at next launch.");
    ImGui::EndDisabled();
}

static void draw_scanlines(const SettingRow& row) {
    row.toggle("Scanlines", row.model->settings.scanlines, launcher_model_toggle_scanlines,
               "Darkens the gaps between display lines for a CRT look.\nApplied at the console's own scanline pitch; cleanest "
               "when the\nwindow is at least twice the console's line count tall.");
    if (!row.model->settings.scanlines) return;
    int strength = launcher_model_scanline_strength_pct(row.model);
    row_label_right("Scanline strength", row.theme, 150);
    ImGui::SetNextItemWidth(150);
    if (ImGui::SliderInt("##scanline_strength", &strength, 1, 100, "%d%%"))
        launcher_model_set_scanline_strength_pct(row.model, strength);
}

static void draw_rewind(const SettingRow& row) {
    row.toggle(
        "Rewind", &Settings::rewind_enabled,
        "Preview earlier moments and continue from one (F8, or Select+R3).\nTurning rewind off clears the stored history.");
    ImGui::BeginDisabled(!row.model->settings.rewind_enabled);
    row.cycle("Rewind buffer", REWIND_DEPTHS,
              "How many local rewind snapshots to keep (50 / 100 / 150 / 200).\nKeeping more history uses more memory.\nTakes "
              "effect on the next launch.");
    row.cycle("Rewind interval", REWIND_INTERVALS,
              "Frames between rewind snapshots (1 / 4 / 8 / 12 / 15).\nSmaller intervals give finer control when choosing a "
              "moment.\nTakes effect on the next launch.");
    ImGui::EndDisabled();
}

static void draw_run_ahead(const SettingRow& row) {
    row.choose("Run-ahead", RUN_AHEAD,
               "Emulate ahead and show a frame from the future, so\nthe game's own input lag is hidden. Each frame of "
               "depth\ncosts one extra emulated frame -- start at 1.\n\nLocal only: the runtime turns it off during "
               "netplay,\nwhere a peer's input cannot be predicted.");
}

static void draw_hd_textures(const SettingRow& row) {
    LauncherModel* model = row.model;
    row.toggle("HD textures", &Settings::hdpack_enabled);
    const char* folder = text_or(model->settings.hdpack_dir, "(not set)");
    muted_text(elide_left(folder, ImGui::GetContentRegionAvail().x - 78 - 2 * row.theme.gap).c_str());
    tooltip(folder);
    align_right(78);
    if (ImGui::Button(tr("Browse##hdpack"), {78, 30}))
        ui_pick_folder(model, "Select HD pack folder (contains hires.txt)", [model](const char* path) {
            if (path) launcher_model_set_hdpack_dir(model, path);
        });
}

// --- All rows ---

static void draw_size_rows(const SettingRow& row) {
    LauncherModel* model = row.model;
    const TovelLauncherCGameInfo& info = model->info;
    if (info.display_extras_offered)
        row.cycle("Window size", launcher_model_cycle_window_size, launcher_model_window_size_label);
    else
        row.choose("Window scale", WINDOW_SCALES);
    if (info.integer_scale_offered) row.toggle("Integer scaling", &Settings::integer_scale);
    if (launcher_model_renderer_offered(model)) {
        row.choose("Renderer", numbered(launcher_model_renderer_count(model), launcher_model_renderer_label_at, model),
                   launcher_model_renderer_id(model), launcher_model_set_renderer);
        const char* note = launcher_model_renderer_note(model);
        if (has_text(note)) wrapped_text(tr(note), row.theme.faint);
    }
    if (launcher_model_render_pipeline_offered(model)) draw_threads(row);
    if (launcher_model_internal_resolution_offered(model))
        draw_resolution(row);
    else if (info.supersampling_offered)
        row.cycle("Supersampling", SUPERSAMPLING,
                  "Internal-resolution SSAA.\nOffline: full software/GL supersampling.\nNetplay (OpenGL): present quality via "
                  "GPU FBO;\nCPU VRAM authority stays at 1x for snaps/digests.");
    if (info.on_television)
        muted_text("Game mode is always fullscreen.");
    else
        row.choose("Fullscreen", FULLSCREEN_MODES);
    if (info.display_layouts.count) row.cycle("Screen layout", DISPLAY_LAYOUTS);
    if (info.aspects.count || model->profile->aspects)
        SettingRow{model, row.theme, info.aspect_experimental ? "EXPERIMENTAL" : nullptr}.cycle(
            text_or(info.aspect_label, "Aspect ratio"), launcher_model_cycle_aspect, launcher_model_aspect_label,
            info.aspect_note);
}

static void draw_filter_rows(const SettingRow& row) {
    LauncherModel* model = row.model;
    const TovelLauncherCGameInfo& info = model->info;
    const TovelLauncherCSettings& s = model->settings;
    if (info.scaling_filter_offered)
        row.cycle("Scaling filter", launcher_model_cycle_scaling_filter, launcher_model_scaling_filter_label);
    else if (info.texture_filter_offered || info.texture_filters.count)
        row.cycle("Texture filtering", launcher_model_toggle_texture_filter, launcher_model_texture_filter_label);
    else if (!info.linear_filtering_withheld)
        row.toggle("Linear filtering", s.linear_filtering, launcher_model_toggle_filter);
    if (info.frame_blend_offered)
        row.toggle("Frame blending", &Settings::frame_blend,
                   "Average each frame with the previous one.\nSteadies alternate-frame flicker transparency\n(thrusters, "
                   "explosions) as a CRT would; costs a\nlittle motion ghosting.");
    if (info.antialiasing_offered) row.cycle("Antialiasing", ANTIALIASING);
    if (info.fmv_filter_offered) {
        const bool hard_pixels = info.antialiasing_offered && !s.antialiasing;
        ImGui::BeginDisabled(hard_pixels);
        row.cycle("FMV filtering", FMV_FILTERS,
                  hard_pixels ? "Antialiasing is off, so video is presented with hard pixels." : nullptr);
        ImGui::EndDisabled();
    }
    if (info.affine_filter_offered) row.toggle("Affine background smoothing", &Settings::affine_filter);
    if (info.shaders_offered) draw_shader_row(model, row.theme);
    if (info.screen_kind_offered) row.cycle("Screen model", SCREEN_KINDS);
    if (info.scanlines_offered) draw_scanlines(row);
}

void panel_video_draw(LauncherModel* model, const LauncherTheme* theme) {
    const SettingRow row = {model, *theme};
    const TovelLauncherCGameInfo& info = model->info;
    begin_panel("disp");
    eyebrow_tracked("DISPLAY");
    draw_size_rows(row);
    draw_filter_rows(row);
    if (info.frame_interp_offered && launcher_model_renderer_id(model) != 0) {
        row.toggle("Frame interpolation", &Settings::frame_interp);
        if (model->settings.frame_interp) row.cycle("Presentation target", INTERPOLATED_RATES);
    }
    if (info.vsync_offered) draw_vsync(row);
    if (info.skip_fmv_offered) row.toggle("Skip FMVs", &Settings::skip_fmv);
    if (info.rewind_offered) draw_rewind(row);
    if (info.run_ahead_offered) draw_run_ahead(row);
    if (info.hdpack_offered) draw_hd_textures(row);
    if (info.mod_provider)
        wrapped_text(launcher_mod_feature_works(info.mod_provider, "widescreen")
                         ? tr("For resolution, filters and widescreen, see Mods.")
                         : tr("For resolution and filters, see Mods."),
                     theme->faint);
    end_panel();
}
