// Handles the choice of a renderer. Renderers are remembered by name, because a title's list may change between versions.
#include "launcher/model/model_local.h"
#include "launcher/model/settings.h"

#include <algorithm>

int launcher_model_renderer_count(const LauncherModel* model) {
    return model->info.renderer_count ? model->info.renderer_count : 2;
}

bool launcher_model_renderer_offered(const LauncherModel* model) { return model->info.renderer_offered; }

std::string launcher_model_renderer_label_at(const LauncherModel* model, int index) {
    if (index < 0 || index >= launcher_model_renderer_count(model)) return "";
    if (model->info.renderer_count) return text_or(model->info.renderer_labels[index], "");
    return index ? "OpenGL" : "Software";
}

int launcher_model_renderer_id(const LauncherModel* model) {
    return std::clamp(model->settings.renderer_id, 0, launcher_model_renderer_count(model) - 1);
}

std::string launcher_model_renderer_label(const LauncherModel* model) {
    return launcher_model_renderer_label_at(model, launcher_model_renderer_id(model));
}

const char* launcher_model_renderer_note(const LauncherModel* model) { return text_or(model->info.renderer_note, ""); }

void launcher_model_set_renderer(LauncherModel* model, int index) {
    if (index < 0 || index >= launcher_model_renderer_count(model)) return;
    copy_text(model->settings.renderer, launcher_model_renderer_label_at(model, index).c_str());
    launcher_model_apply_renderer_settings(model);
}

void launcher_model_toggle_renderer(LauncherModel* model) {
    launcher_model_set_renderer(model, (launcher_model_renderer_id(model) + 1) % launcher_model_renderer_count(model));
}

void launcher_model_apply_renderer_settings(LauncherModel* model) {
    TovelLauncherCSettings& s = model->settings;
    if (has_text(s.renderer)) {
        int found = 0;
        for (int i = 0; i < launcher_model_renderer_count(model); i++)
            if (launcher_model_renderer_label_at(model, i) == s.renderer) found = i;
        s.renderer_id = found;
    }
    s.renderer_id = launcher_model_renderer_id(model);
    copy_text(s.renderer, launcher_model_renderer_label(model).c_str());
}

bool launcher_model_render_pipeline_offered(const LauncherModel* model) {
    return model->info.render_pipeline_offered && model->info.renderers_with_threads >> launcher_model_renderer_id(model) & 1;
}

bool launcher_model_render_pipeline_children_enabled(const LauncherModel* model) { return model->settings.render_thread; }

// --- Internal resolution ---

int launcher_model_internal_resolution_count(const LauncherModel* model) { return model->info.internal_resolutions.count; }

bool launcher_model_internal_resolution_offered(const LauncherModel* model) {
    return launcher_model_internal_resolution_count(model) > 0;
}

std::string launcher_model_internal_resolution_label_at(const LauncherModel* model, int index) {
    const TovelLauncherCChoices& choices = model->info.internal_resolutions;
    return index >= 0 && index < choices.count ? text_or(choices.labels[index], "") : "";
}

int launcher_model_internal_resolution_index(const LauncherModel* model) {
    const TovelLauncherCChoices& choices = model->info.internal_resolutions;
    for (int i = 0; i < choices.count; i++)
        if (choices.values[i] == model->settings.internal_resolution) return i;
    return -1;
}

const char* launcher_model_internal_resolution_note(const LauncherModel* model) {
    return text_or(model->info.internal_resolution_note, "");
}

void launcher_model_set_internal_resolution(LauncherModel* model, int index) {
    const TovelLauncherCChoices& choices = model->info.internal_resolutions;
    if (index >= 0 && index < choices.count) model->settings.internal_resolution = choices.values[index];
}
