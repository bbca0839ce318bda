// Asks for files and folders that features require, and that players have to supply.
#include "launcher/mods/mods_local.h"
#include "launcher/pages/pick.h"

#include <fmt/core.h>

static bool has_resources(const TovelLauncherCModProvider* mods) {
    return mods && mods->feature_resource_count && mods->feature_resource_get && mods->feature_resource_set_path;
}

static bool is_folder(const TovelLauncherCModResource& resource) {
    return !strcmp(resource.kind, "directory") || !strcmp(resource.kind, "folder");
}

static std::vector<std::string> split_patterns(const char* text) {
    std::vector<std::string> patterns;
    for (std::string rest = text; !rest.empty();) {
        const size_t end = std::min(rest.find(','), rest.size());
        if (end) patterns.push_back(rest.substr(0, end));
        rest.erase(0, end + 1);
    }
    return patterns;
}

// --- Asking for them ---

void pick_mod_feature_resource(LauncherModel* model, const char* package, const char* feature,
                               const TovelLauncherCModResource& resource, std::function<void(const char* path, bool ok)> done) {
    if (!model || !has_resources(model->info.mod_provider)) return;
    const auto chosen = [model, package = std::string(package), feature = std::string(feature), id = std::string(resource.id),
                         label = std::string(resource.label), done = std::move(done)](const char* path) {
        const TovelLauncherCModProvider& mods = *model->info.mod_provider;
        const bool ok =
            path && mods.feature_resource_set_path(mods.user_data, package.c_str(), feature.c_str(), id.c_str(), path);
        if (ok)
            mod_note_done(model, fmt::format("{} verified. Changes apply on PLAY.", label));
        else if (path)
            mod_note_error(model);
        if (done) done(path, ok);
    };
    if (is_folder(resource))
        ui_pick_folder(model, resource.label, chosen);
    else
        ui_pick_file(model, resource.label, split_patterns(resource.patterns), resource.file_description, chosen);
}

// Asks for one missing file after the other, until the player cancels or chooses a wrong file.
void prompt_missing_mod_resources(LauncherModel* model, const std::string& package, const std::string& feature, int start) {
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    if (!has_resources(mods)) return;
    const int count = mods->feature_resource_count(mods->user_data, package.c_str(), feature.c_str());
    for (int i = start; i < count; i++) {
        TovelLauncherCModResource resource = {};
        if (!mods->feature_resource_get(mods->user_data, package.c_str(), feature.c_str(), i, &resource)) continue;
        if (!resource.required || resource.path[0]) continue;
        const auto go_on = [=, label = std::string(resource.label)](const char* path, bool ok) {
            if (ok) return prompt_missing_mod_resources(model, package, feature, i + 1);
            if (!path) model->mods.error = fmt::format("{} not selected. Select it under Files before PLAY.", label);
        };
        return pick_mod_feature_resource(model, package.c_str(), feature.c_str(), resource, go_on);
    }
}

// --- The list beside a feature ---

static constexpr char TEXTURE_PACK[] = "HD texture pack";

static const ThemeColor& status_color(const TovelLauncherCModResource& resource, const LauncherTheme& theme) {
    if (resource.verified) return theme.good;
    const bool just_missing =
        !strcmp(resource.status, "Not installed") || !strcmp(resource.status, "No texture pack installed");
    return !just_missing && (resource.required || resource.path[0]) ? theme.warning : theme.faint;
}

static const char* select_label(const TovelLauncherCModResource& resource) {
    if (!strcmp(resource.file_description, TEXTURE_PACK)) return "Select Texture Pack Folder";
    if (resource.path[0]) return is_folder(resource) ? "Change folder" : "Change file";
    return is_folder(resource) ? "Select folder" : "Select file";
}

static void clear_path(LauncherModel* model, const TovelLauncherCModFeature& feature,
                       const TovelLauncherCModResource& resource) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    if (!mods.feature_resource_set_path(mods.user_data, feature.package_id, feature.id, resource.id, ""))
        return mod_note_error(model);
    mod_note_done(model, fmt::format("{} selection cleared. Changes apply on PLAY.", resource.label));
}

static void open_folder(LauncherModel* model, const TovelLauncherCModResource& resource) {
    const std::string error = launcher_open_directory(resource.path);
    if (error.empty()) return mod_note_done(model, fmt::format("{} opened.", resource.label));
    model->mods.error = error;
}

// Puts the next item, which has this width, beside the last one, or below it if there is no room.
static void continue_line(float width) {
    ImGui::SameLine();
    if (ImGui::GetContentRegionAvail().x < width) ImGui::NewLine();
}

static void draw_resource(LauncherModel* model, const TovelLauncherCModFeature& feature,
                          const TovelLauncherCModResource& resource, const LauncherTheme& theme) {
    const std::string label = resource.label;
    wrapped_text(resource.required ? label : fmt::format("{} {}", label, tr("(optional)")), theme.text);
    if (resource.description[0]) wrapped_text(resource.description, theme.faint);
    wrapped_text(text_or(resource.status, "Not selected"), status_color(resource, theme));
    const std::string path = resource.path;
    if (!path.empty()) {
        const std::string name = path.substr(path.find_last_of("/\\") + 1);
        continue_line(ImGui::CalcTextSize(name.c_str()).x);
        muted_text(elide_middle(name, ImGui::GetContentRegionAvail().x).c_str());
        tooltip(path.c_str());
    }
    if (ImGui::Button(tr(select_label(resource))))
        pick_mod_feature_resource(model, feature.package_id, feature.id, resource, {});
    if (!path.empty() && !resource.required) {
        continue_line(button_width("Clear selection", 0));
        if (ImGui::Button(tr("Clear selection"))) clear_path(model, feature, resource);
    }
    if (!path.empty() && is_folder(resource)) {
        continue_line(button_width("Open folder", 0));
        if (ImGui::Button(tr("Open folder"))) open_folder(model, resource);
    }
    gap(4);
}

void draw_mod_files(LauncherModel* model, const TovelLauncherCModFeature& feature, const LauncherTheme& theme) {
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    if (!has_resources(mods)) return;
    const int count = mods->feature_resource_count(mods->user_data, feature.package_id, feature.id);
    if (count > 0) mod_heading("Files", theme);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModResource resource = {};
        if (!mods->feature_resource_get(mods->user_data, feature.package_id, feature.id, i, &resource)) continue;
        ImGui::PushID(resource.id);
        draw_resource(model, feature, resource, theme);
        ImGui::PopID();
    }
}
