// The page with the installed packages. If the host's mods have features, their switches and options are on the features page
// instead.
#include "launcher/mods/mods_local.h"
#include "launcher/pages/focus.h"

#include <algorithm>
#include <fmt/core.h>

namespace {

bool mod_text_matches(const char* query, const TovelLauncherCModPackage& package) {
    return contains_any_case(fmt::format("{} {} {} {}", package.name, package.id, package.author, package.description), query);
}

bool listed_package(const TovelLauncherCModProvider& mods, int index, TovelLauncherCModPackage& out) {
    out = {};
    return mods.package_get(mods.user_data, index, &out) && launcher_mod_package_listed(&mods, out.id);
}

void draw_list(LauncherModel* model, const LauncherTheme& theme) {
    constexpr float HEIGHT = 52;
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    const int count = mods.package_count(mods.user_data);
    int shown = 0, first = -1;
    bool selection_listed = false;
    for (int i = 0; i < count; i++) {
        TovelLauncherCModPackage package;
        if (!listed_package(mods, i, package)) continue;
        if (first < 0) first = i;
        selection_listed |= i == model->mods.package;
        if (!mod_text_matches(model->mods.search, package)) continue;
        shown++;
        const char* state = offers_features(mods) ? "" : package.any_enabled ? "  [enabled]" : "  [disabled]";
        ImGui::PushID(i);
        if (mod_row(package.name, std::string(package.version) + state, i == model->mods.package, HEIGHT)) {
            model->mods.package = i;
            selection_listed = true;
        }
        if (package.has_notice) wrapped_text(package.notice, theme.warning);
        ImGui::PopID();
    }
    if (!shown) muted_text("No matching packages.");
    if (!selection_listed) model->mods.package = std::max(first, 0);
}

// --- The selected package ---

void draw_version_choice(LauncherModel* model, const TovelLauncherCModPackage& package, int count) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    ImGui::SetNextItemWidth(170);
    if (ImGui::BeginCombo("##mod_version", package.version)) {
        for (int i = 0; i < count; i++) {
            TovelLauncherCModVersion version = {};
            if (!mods.version_get(mods.user_data, package.id, i, &version)) continue;
            if (combo_choice(version.version, version.active))
                mod_changed(model, mods.select(mods.user_data, package.id, version.version));
        }
        ImGui::EndCombo();
    } else {
        tooltip("Select an installed version (rollback)");
    }
}

// Returns why a version can't be removed, or null if it can.
const char* why_kept(const TovelLauncherCModPackage& package, bool active, bool removable) {
    if (removable) return nullptr;
    return active && package.any_enabled ? "This mod is enabled. Disable it on the \"Features\" page first."
                                         : "This mod comes with the program, or another mod needs it.";
}

// Lists the versions, with a button to remove each of them, not only the chosen one.
void draw_versions(LauncherModel* model, const TovelLauncherCModPackage& package) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    const int count =
        mods.version_count && mods.version_get && mods.select ? mods.version_count(mods.user_data, package.id) : 0;
    if (count < 2)
        return draw_mod_removal(model, package.id, package.version, package.name, why_kept(package, true, package.removable));
    draw_version_choice(model, package, count);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModVersion version = {};
        if (!mods.version_get(mods.user_data, package.id, i, &version)) continue;
        ImGui::AlignTextToFramePadding();
        ImGui::TextUnformatted(version.version);
        ImGui::SameLine(170 + ImGui::GetStyle().ItemSpacing.x);
        draw_mod_removal(model, package.id, version.version, package.name,
                         why_kept(package, version.active, version.removable));
    }
}

bool option_matches(const char* search, TovelLauncherCModPackage package, const TovelLauncherCModOption& option) {
    copy_text(package.name, option.label);
    copy_text(package.description, fmt::format("{} {}", option.description, option.group).c_str());
    return mod_text_matches(search, package);
}

void draw_options(LauncherModel* model, const TovelLauncherCModPackage& package, const LauncherTheme& theme) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    if (!mods.option_get || !mods.set_option) return;
    std::string group;
    bool first = true;
    for (int i = 0; i < package.option_count; i++) {
        TovelLauncherCModOption option = {};
        if (!mods.option_get(mods.user_data, package.id, i, &option) || !option_matches(model->mods.search, package, option))
            continue;
        if (first || group != option.group) mod_heading(text_or(option.group, "General"), theme);
        first = false;
        group = option.group;
        const ModChoiceGet choice_get = [&](int index, TovelLauncherCModChoice& out) {
            return mods.choice_get && mods.choice_get(mods.user_data, package.id, option.id, index, &out);
        };
        std::string value;
        if (draw_mod_option(option, choice_get, value))
            mod_changed(model, mods.set_option(mods.user_data, package.id, option.id, value.c_str()));
    }
}

void draw_detail(LauncherModel* model, const LauncherTheme& theme) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    TovelLauncherCModPackage package;
    if (!listed_package(mods, model->mods.package, package)) return muted_text("Install or select a package to configure it.");
    ImGui::PushID(package.id);
    ImGui::SetWindowFontScale(1.25f);
    wrapped_text(package.name, theme.text);
    ImGui::SetWindowFontScale(1);
    muted_text(package.version);
    draw_linkified_mod_author(package.author, package.links, package.link_count, theme);
    draw_mod_source(package.source_name, package.source_url);
    if (package.license[0]) wrapped_text(fmt::format("{}: {}", tr("License"), package.license), theme.faint);
    gap(4);
    if (package.description[0]) wrapped_text(package.description, theme.text);
    gap(8);
    bool enabled = package.any_enabled;
    if (!offers_features(mods) && mods.enable) {
        if (ImGui::Checkbox(tr("Enabled"), &enabled)) mod_changed(model, mods.enable(mods.user_data, package.id, enabled));
        ImGui::SameLine();
    }
    draw_versions(model, package);
    ImGui::NewLine();
    if (!offers_features(mods)) draw_options(model, package, theme);
    ImGui::PopID();
}

} // namespace

void draw_mod_packages(LauncherModel* model, const LauncherTheme& theme) {
    constexpr float LIST_WIDTH = 300;
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    if (!mods.package_count || !mods.package_get) return;
    draw_mod_toolbar(model, "Search mods and options...");
    draw_mod_note(model, theme);
    gap(2);
    const ImVec2 room = ImGui::GetContentRegionAvail();
    const float height = std::max(room.y, MOD_BOX_LEAST);
    begin_box("##mod_list", {std::min(LIST_WIDTH, room.x / 2), height});
    begin_focus_list();
    draw_list(model, theme);
    end_focus_list();
    ImGui::EndChild();
    ImGui::SameLine();
    begin_box("##mod_detail", {0, height});
    begin_focus_detail();
    draw_detail(model, theme);
    end_focus_detail();
    ImGui::EndChild();
}
