// The page with the features of the installed mods, their switches and their options.
#include "launcher/mods/mods_local.h"
#include "launcher/pages/focus.h"

#include <algorithm>
#include <fmt/core.h>
#include <memory>
#include <tuple>

namespace {

struct ModFeatureListItem {
    int index; // number that the provider uses
    // Shared, because records are large and thousands may have to be sorted.
    std::shared_ptr<const TovelLauncherCModFeature> feature;
};

bool mod_feature_less(const ModFeatureListItem& a, const ModFeatureListItem& b) {
    const auto key = [](const TovelLauncherCModFeature& f) {
        return std::tuple<std::string_view, std::string_view, std::string_view, std::string_view>(f.group, f.name, f.package_id,
                                                                                                  f.id);
    };
    return key(*a.feature) < key(*b.feature);
}

std::vector<ModFeatureListItem> listed_features(const TovelLauncherCModProvider& mods) {
    std::vector<ModFeatureListItem> listed;
    const int count = mods.feature_count(mods.user_data);
    for (int i = 0; i < count; i++) {
        const auto feature = std::make_shared<TovelLauncherCModFeature>();
        if (mods.feature_get(mods.user_data, i, feature.get()) && launcher_mod_feature_listed(&mods, feature.get()))
            listed.push_back({i, feature});
    }
    std::stable_sort(listed.begin(), listed.end(), mod_feature_less);
    return listed;
}

bool matches(const TovelLauncherCModFeature& f, const char* search) {
    if (!*search) return true;
    const char* channel = f.channel == MOD_CHANNEL_EXPERIMENTAL ? "EXPERIMENTAL"
                          : f.channel == MOD_CHANNEL_DEVELOPER  ? "DEVELOPER"
                                                                : "";
    return contains_any_case(fmt::format("{} {} {} {} {} {} {} {} {}", f.name, f.id, f.group, f.author, f.description,
                                         f.package_name, f.package_id, f.diagnostic, tr(channel)),
                             search);
}

// --- Switches ---

std::string source_of(const TovelLauncherCModFeature& f) {
    return fmt::format("{}{}{}", text_or(f.package_name, f.package_id), f.package_version[0] ? "  " : "", f.package_version);
}

// Switches all visible features off. If one of them can't be switched off, switches the previous ones on again.
void disable_all(LauncherModel* model) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    std::vector<TovelLauncherCModFeature> enabled;
    const int count = mods.feature_count(mods.user_data);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (!mods.feature_get(mods.user_data, i, &feature)) return mod_note_error(model);
        if (feature.enabled && !launcher_mod_feature_concealed(&mods, &feature)) enabled.push_back(feature);
    }
    for (size_t i = 0; i < enabled.size(); i++) {
        if (mods.feature_enable(mods.user_data, enabled[i].package_id, enabled[i].id, 0)) continue;
        mod_note_error(model);
        while (i-- > 0) mods.feature_enable(mods.user_data, enabled[i].package_id, enabled[i].id, 1);
        return;
    }
    mod_note_done(model, "All mod features disabled. Changes apply on PLAY.");
    mod_changed(model, true);
}

// --- The list ---

constexpr char EXPERIMENTAL[] = "Works, but has not been validated on this game. Expect rough edges, and turn it off "
                                "if something looks wrong.";
constexpr char DEVELOPER[] = "A work-in-progress instrument rather than a player feature. Released builds do not "
                             "include it -- you are seeing it because this is a local build.";

const char* channel_text(int channel) { return channel == MOD_CHANNEL_EXPERIMENTAL ? EXPERIMENTAL : DEVELOPER; }
const char* channel_name(int channel) { return channel == MOD_CHANNEL_EXPERIMENTAL ? "EXPERIMENTAL" : "DEVELOPER"; }

void draw_marks(const TovelLauncherCModFeature& feature, const LauncherTheme& theme) {
    if (feature.has_diagnostic) {
        ImGui::TextColored(color(theme.warning), "!");
        tooltip(feature.diagnostic);
        ImGui::SameLine(0, 6);
    }
    if (feature.channel == MOD_CHANNEL_STABLE) return;
    ImGui::TextColored(color(channel_color(feature.channel, theme)), "%s",
                       feature.channel == MOD_CHANNEL_EXPERIMENTAL ? "EXP" : "DEV");
    tooltip(fmt::format("{}\n{}", channel_name(feature.channel), channel_text(feature.channel)).c_str());
    ImGui::SameLine(0, 6);
}

void draw_row(LauncherModel* model, const ModFeatureListItem& item, const LauncherTheme& theme) {
    constexpr float HEIGHT = 44;
    const TovelLauncherCModFeature& feature = *item.feature;
    ImGui::PushID(feature.package_id);
    ImGui::PushID(feature.id);
    const float top = ImGui::GetCursorPosY();
    ImGui::SetCursorPosY(top + (HEIGHT - ImGui::GetFrameHeight()) / 2);
    bool enabled = feature.enabled;
    const bool ticked = ImGui::Checkbox("##enabled", &enabled);
    if (ticked || focus_is_here()) model->mods.feature = item.index; // shows its requirements and options beside the list
    if (ticked) change_mod_feature(model, feature, enabled);
    tooltip(fmt::format("{} {}\n{}{}{}", tr(feature.enabled ? "Disable" : "Enable"), feature.name, feature.description,
                        feature.has_diagnostic ? "\n" : "", feature.has_diagnostic ? feature.diagnostic : "")
                .c_str());
    ImGui::SameLine(0, 8);
    ImGui::AlignTextToFramePadding();
    draw_marks(feature, theme);
    ImGui::SetCursorPosY(top);
    const bool alone = !strcmp(feature.name, feature.package_name); // set if the feature has a package of its own
    const std::string about = feature.has_diagnostic ? feature.diagnostic
                              : alone                ? feature.package_version
                                                     : source_of(feature);
    bool switched;
    if (mod_row(feature.name, about, item.index == model->mods.feature, HEIGHT, &switched)) model->mods.feature = item.index;
    if (switched) change_mod_feature(model, feature, !feature.enabled);
    if (model->mods.feature_is_new && item.index == model->mods.feature) {
        ImGui::SetScrollHereY();
        model->mods.feature_is_new = false;
    }
    ImGui::PopID();
    ImGui::PopID();
}

void draw_list(LauncherModel* model, const std::vector<ModFeatureListItem>& rows, bool any_listed, const LauncherTheme& theme) {
    if (rows.empty()) muted_text(any_listed ? "No matching features." : "No mod features installed.");
    for (size_t i = 0; i < rows.size();) {
        const std::string group = rows[i].feature->group;
        if (model->mods.search[0]) ImGui::SetNextItemOpen(true);
        const std::string title = group.empty() ? fmt::format("{}##general", tr("General")) : group;
        const bool open = ImGui::CollapsingHeader(title.c_str(), ImGuiTreeNodeFlags_DefaultOpen);
        for (; i < rows.size() && group == rows[i].feature->group; i++)
            if (open) draw_row(model, rows[i], theme);
    }
}

// --- The selected feature ---

void draw_head(LauncherModel* model, const TovelLauncherCModFeature& feature, const LauncherTheme& theme) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    ImGui::SetWindowFontScale(1.25f);
    wrapped_text(feature.name, theme.text);
    ImGui::SetWindowFontScale(1);
    if (feature.channel != MOD_CHANNEL_STABLE) {
        ImGui::TextColored(color(channel_color(feature.channel, theme)), "%s", tr(channel_name(feature.channel)));
        if (feature.group[0]) ImGui::SameLine(0, 10);
    }
    if (feature.group[0]) wrapped_text(feature.group, theme.faint);
    wrapped_text(fmt::format("{} {}", tr("From"), source_of(feature)), theme.faint);
    draw_linkified_mod_author(feature.author, feature.links, feature.link_count, theme);
    draw_mod_source(feature.source_name, feature.source_url);
    bool quick = feature.quick;
    if (model->info.quick_controls && mods.feature_set_quick && ImGui::Checkbox(tr("Show in Quick Mods"), &quick) &&
        !mods.feature_set_quick(mods.user_data, feature.package_id, feature.id, quick))
        mod_note_error(model);
    gap(4);
    if (feature.channel != MOD_CHANNEL_STABLE)
        wrapped_text(tr(channel_text(feature.channel)), channel_color(feature.channel, theme));
    if (feature.description[0]) wrapped_text(feature.description, theme.text);
}

void draw_camera(LauncherModel* model, const TovelLauncherCModFeature& feature, const LauncherTheme& theme) {
    if (!feature.camera_controls) return;
    mod_heading("3D camera controls", theme);
    if (!feature.enabled)
        return wrapped_text(tr("Enable this feature to expose its camera bindings on the Controller page."), theme.faint);
    wrapped_text(tr("This mod adds live camera input. Review the current right-stick and keyboard bindings before playing."),
                 theme.faint);
    if (ImGui::Button(tr("Review Camera Bindings"))) launcher_model_open_config(model, 0);
}

void draw_diagnostics(const TovelLauncherCModProvider& mods, const TovelLauncherCModFeature& feature,
                      const LauncherTheme& theme) {
    constexpr int WARNING = 2;
    if (!mods.diagnostic_count || !mods.diagnostic_get) return;
    const int count = mods.diagnostic_count(mods.user_data, feature.package_id, feature.id);
    if (count > 0) mod_heading("Validation", theme);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModDiagnostic d = {};
        if (!mods.diagnostic_get(mods.user_data, feature.package_id, feature.id, i, &d)) continue;
        wrapped_text(d.message, d.severity == WARNING ? theme.warning : theme.faint);
        if (d.code[0]) wrapped_text(fmt::format("{}: {}", tr("Resource"), d.code), theme.faint);
    }
}

void draw_options(LauncherModel* model, const TovelLauncherCModFeature& feature, const LauncherTheme& theme) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    std::string group;
    bool first = true;
    for (int i = 0; i < feature.option_count; i++) {
        TovelLauncherCModOption option = {};
        if (!mods.feature_option_get(mods.user_data, feature.package_id, feature.id, i, &option)) continue;
        if (first || group != option.group) mod_heading(text_or(option.group, "Configuration"), theme);
        first = false;
        group = option.group;
        draw_mod_feature_option(model, feature, option);
    }
}

void draw_detail(LauncherModel* model, bool any_listed, const LauncherTheme& theme) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    TovelLauncherCModFeature feature = {};
    if (!any_listed || !mods.feature_get(mods.user_data, model->mods.feature, &feature) ||
        !launcher_mod_feature_listed(&mods, &feature))
        return muted_text("Install or select a feature to configure it.");
    ImGui::PushID(feature.package_id);
    ImGui::PushID(feature.id);
    draw_head(model, feature, theme);
    begin_focus_detail();
    draw_camera(model, feature, theme);
    draw_mod_files(model, feature, theme);
    if (feature.diagnostic[0]) {
        gap(4);
        wrapped_text(feature.diagnostic, feature.has_diagnostic ? theme.warning : theme.faint);
    }
    draw_diagnostics(mods, feature, theme);
    draw_options(model, feature, theme);
    end_focus_detail();
    ImGui::PopID();
    ImGui::PopID();
}

} // namespace

void change_mod_feature(LauncherModel* model, const TovelLauncherCModFeature& feature, bool enable) {
    const TovelLauncherCModProvider* mods = model ? model->info.mod_provider : nullptr;
    const bool ok = mods && mods->feature_enable && launcher_model_can_open_mods(model) &&
                    launcher_mod_feature_listed(mods, &feature) &&
                    mods->feature_enable(mods->user_data, feature.package_id, feature.id, enable);
    if (!model) return;
    if (ok) model->mods.error.clear(), model->status.clear();
    if (ok && enable) prompt_missing_mod_resources(model, feature.package_id, feature.id, 0);
    mod_changed(model, ok);
}

void draw_mod_features(LauncherModel* model, const LauncherTheme& theme) {
    constexpr float LIST_WIDTH = 350; // wide enough to show which game a mod is for
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    draw_mod_toolbar(model, "Search features, groups, packages...");
    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, {12, 7});
    const float disable_width = button_width("Disable all", 0);
    align_right(disable_width);
    if (ImGui::Button(tr("Disable all"), {disable_width, 0})) disable_all(model);
    ImGui::PopStyleVar();
    tooltip("Disable every installed mod feature");
    draw_mod_note(model, theme);
    gap(2);

    const std::vector<ModFeatureListItem> listed = listed_features(mods);
    std::vector<ModFeatureListItem> rows;
    for (const ModFeatureListItem& item : listed)
        if (matches(*item.feature, model->mods.search)) rows.push_back(item);
    int& selected = model->mods.feature;
    if (!listed.empty() && std::ranges::find(listed, selected, &ModFeatureListItem::index) == listed.end())
        selected = (rows.empty() ? listed : rows)[0].index;

    const ImVec2 room = ImGui::GetContentRegionAvail();
    const float height = std::max(room.y, MOD_BOX_LEAST);
    begin_box("##mod_feature_list", {std::min(LIST_WIDTH, room.x / 2), height});
    begin_focus_list();
    draw_list(model, rows, !listed.empty(), theme);
    end_focus_list();
    ImGui::EndChild();
    ImGui::SameLine();
    begin_box("##mod_feature_detail", {0, height});
    draw_detail(model, !listed.empty(), theme);
    ImGui::EndChild();
}

// --- Quick mods ---

static std::vector<ModFeatureListItem> quick_features(const LauncherModel* model) {
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    if (!mods || !mods->feature_count || !mods->feature_get || !mods->feature_enable) return {};
    std::vector<ModFeatureListItem> rows = listed_features(*mods);
    std::erase_if(rows, [](const ModFeatureListItem& item) { return !item.feature->quick; });
    return rows;
}

bool has_quick_mods(const LauncherModel* model) { return !quick_features(model).empty(); }

void draw_quick_mods(LauncherModel* model) {
    eyebrow_tracked("Quick Mods");
    ImGui::BeginDisabled(!launcher_model_can_open_mods(model));
    for (const ModFeatureListItem& item : quick_features(model)) {
        const TovelLauncherCModFeature& feature = *item.feature;
        ImGui::PushID(feature.package_id);
        ImGui::PushID(feature.id);
        bool enabled = feature.enabled;
        if (wrapped_checkbox(feature.name, &enabled)) change_mod_feature(model, feature, enabled);
        tooltip(feature.has_diagnostic ? feature.diagnostic : model->mods.error.c_str());
        ImGui::PopID();
        ImGui::PopID();
    }
    ImGui::EndDisabled();
    if (!model->mods.error.empty()) draw_mod_note(model, *g_th);
}
