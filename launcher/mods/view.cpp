// The mods view, and code that its two pages share.
#include "launcher/consoles/consoles.h"
#include "launcher/mods/mods_local.h"
#include "launcher/pages/focus.h"
#include "launcher/pages/pick.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <fmt/core.h>
#include <fstream>
#include <map>

// --- The result of an action ---

void mod_note_done(LauncherModel* model, const std::string& text) {
    model->status = text;
    model->mods.error.clear();
}

void mod_changed(LauncherModel* model, bool ok) {
    if (!ok) mod_note_error(model);
    if (model->info.bios_applies && (model->info.bios_verify || model->info.bios_verify_for))
        launcher_model_refresh_bios_status(model);
}

void draw_mod_note(const LauncherModel* model, const LauncherTheme& theme) {
    const bool failed = !model->mods.error.empty();
    std::string text = failed ? model->mods.error : model->status;
    if (text.empty()) return ImGui::NewLine(); // keeps the rest of the page in place
    text[0] = uppered(text[0]);                // the runtime's messages start in lower case
    wrapped_text(tr(text.c_str()), failed ? theme.warning : theme.good);
}

// --- Parts of the pages ---

const ThemeColor& channel_color(int channel, const LauncherTheme& theme) {
    return channel == MOD_CHANNEL_DEVELOPER ? theme.note : theme.warning;
}

// Returns the installed packages, each with the number of its versions.
static std::map<std::string, int> installed_packages(const TovelLauncherCModProvider& mods) {
    std::map<std::string, int> packages;
    TovelLauncherCModPackage package;
    for (int i = 0; mods.package_get && mods.package_count && i < mods.package_count(mods.user_data); i++)
        if (mods.package_get(mods.user_data, i, &package))
            packages[package.id] = mods.version_count ? mods.version_count(mods.user_data, package.id) : 1;
    return packages;
}

// Selects a newly installed package on both pages.
static void select_new_package(LauncherModel* model, const std::map<std::string, int>& before) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    const std::map<std::string, int> now = installed_packages(mods);
    const auto is_new = [&](const char* id) {
        const auto old = before.find(id), found = now.find(id);
        return found != now.end() && (old == before.end() || old->second != found->second);
    };
    TovelLauncherCModPackage package;
    for (int i = 0; mods.package_get && mods.package_count && i < mods.package_count(mods.user_data); i++)
        if (mods.package_get(mods.user_data, i, &package) && is_new(package.id)) model->mods.package = i;
    TovelLauncherCModFeature feature;
    for (int i = 0; mods.feature_get && mods.feature_count && i < mods.feature_count(mods.user_data); i++) {
        if (!mods.feature_get(mods.user_data, i, &feature) || !is_new(feature.package_id)) continue;
        if (!launcher_mod_feature_listed(&mods, &feature)) continue;
        model->mods.feature = i;
        model->mods.feature_is_new = true;
        break;
    }
}

static bool is_archive(const char* path) {
    char start[2] = "";
    std::ifstream(path).read(start, sizeof start);
    return start[0] == 'P' && start[1] == 'K';
}

static void install_package(LauncherModel* model, const char* path) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    if (!path) return;
    const std::map<std::string, int> before = installed_packages(mods);
    if (!mods.install(mods.user_data, path)) {
        mod_note_error(model);
        if (!is_archive(path)) model->mods.error = fmt::format("This file isn't a mod package: {}", path);
        return;
    }
    select_new_package(model, before);
    mod_note_done(model, "Package installed. Changes apply when you press PLAY.");
}

void draw_mod_toolbar(LauncherModel* model, const char* search_hint) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    const std::string extension = text_or(mods.package_extension, ".psxmod");
    ImGui::PushStyleVar(ImGuiStyleVar_FramePadding, {12, 7});
    if (button_if(mods.install, fmt::format("{} {}", tr("Install"), extension).c_str()))
        ui_pick_file(model, tr("Install Mod Package"), {"*" + extension},
                     text_or(mods.package_file_description, "PSXTovel mod package (.psxmod)"),
                     [model](const char* path) { install_package(model, path); });
    ImGui::SameLine();
    ImGui::SetNextItemWidth(std::min(300.f, ImGui::GetContentRegionAvail().x));
    ImGui::InputTextWithHint("##mod_search", tr(search_hint), model->mods.search, sizeof model->mods.search);
    ImGui::PopStyleVar();
}

bool mod_row(const char* name, const std::string& about, bool selected, float height, bool* switched) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float width = ImGui::GetContentRegionAvail().x, line = ImGui::GetTextLineHeight();
    const bool pressed = ImGui::Selectable("##row", selected, 0, {0, height});
    if (switched) *switched = pressed && focus_leads();
    const bool chosen = focus_list_entry(selected, pressed, !switched);
    ImDrawList* draw = ImGui::GetWindowDrawList();
    const float top = at.y + (height - 2 * line - 2) / 2;
    draw->PushClipRect(at, {at.x + width, at.y + height}, true);
    draw->AddText({at.x + 4, top}, packed(g_th->text), elide_right(name, width - 8).c_str());
    draw->AddText({at.x + 4, top + line + 2}, packed(g_th->faint), elide_right(about, width - 8).c_str());
    draw->PopClipRect();
    return chosen;
}

void draw_mod_removal(LauncherModel* model, const char* package, const char* version, const char* name, const char* obstacle) {
    constexpr char QUESTION[] = "Remove mod package?";
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    if (!mods.remove) return;
    ImGui::PushID(package);
    ImGui::PushID(version);
    if (button_if(!obstacle, tr("Remove"), {110, 0})) ImGui::OpenPopup(QUESTION);
    if (obstacle) { // a tooltip isn't enough, because keys and gamepads skip disabled buttons
        ImGui::SameLine();
        wrapped_text(obstacle, g_th->faint);
    }
    ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
    if (ImGui::BeginPopupModal(QUESTION, nullptr, ImGuiWindowFlags_AlwaysAutoResize)) {
        ImGui::Text("Remove %s %s from this installation?", name, version);
        gap(4);
        const bool canceled = leave_button("Cancel", {110, 0});
        ImGui::SameLine();
        const bool confirmed = ImGui::Button(tr("Remove"), {110, 0});
        if (confirmed && mods.remove(mods.user_data, package, version))
            mod_note_done(model, fmt::format("{} {} removed.", name, version));
        else if (confirmed)
            mod_note_error(model);
        if (confirmed || canceled) ImGui::CloseCurrentPopup();
        ImGui::EndPopup();
    }
    ImGui::PopID();
    ImGui::PopID();
}

void mod_heading(const char* text, const LauncherTheme& theme) {
    gap(6);
    ImGui::TextColored(color(theme.accent), "%s", tr(text));
    ImGui::Separator();
    gap(2);
}

bool contains_any_case(std::string_view text, std::string_view part) {
    return lowered(std::string(text)).find(lowered(std::string(part))) != std::string::npos;
}

// --- Links: their addresses come from the package's author ---

void mod_link(const char* text, const char* url) {
    const std::string_view address = url;
    if (!address.starts_with("https://") && !address.starts_with("http://")) return ImGui::TextUnformatted(text);
    ImGui::TextColored(color(g_th->note), "%s", text);
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    if (ImGui::IsItemHovered()) {
        ImGui::SetMouseCursor(ImGuiMouseCursor_Hand);
        ImGui::GetWindowDrawList()->AddLine({from.x, to.y}, to, packed(g_th->note));
    }
    tooltip(url);
    if (ImGui::IsItemClicked()) SDL_OpenURL(url);
}

void draw_mod_source(const char* name, const char* url) {
    if (!has_text(url)) return;
    muted_text("Source:");
    ImGui::SameLine(0, 6);
    ImGui::PushTextWrapPos(0);
    mod_link(text_or(name, "Project page"), url);
    ImGui::PopTextWrapPos();
}

void draw_linkified_mod_author(const char* author, const TovelLauncherCModAuthorLink* links, int count,
                               const LauncherTheme& theme) {
    if (!has_text(author)) return;
    muted_text("by:");
    const std::string text = author;
    ImGui::PushTextWrapPos(0);
    for (size_t at = 0, end; at < text.size(); at = end) { // draws a link, or a word between links
        const TovelLauncherCModAuthorLink* link = nullptr;
        end = std::min(text.find_first_of(" \n", at), text.size() - 1) + 1;
        for (int i = 0; i < std::min<int>(count, MOD_AUTHOR_LINKS) && !link; i++) {
            if (!has_text(links[i].name) || !has_text(links[i].url)) continue;
            const size_t found = text.find(links[i].name, at);
            if (found == at) link = &links[i];
            end = found == at ? at + strlen(links[i].name) : std::min(end, found);
        }
        const std::string piece = text.substr(at, end - at);
        ImGui::SameLine(0, at ? 0 : 6);
        if (ImGui::GetContentRegionAvail().x < ImGui::CalcTextSize(piece.c_str()).x) ImGui::NewLine();
        if (link)
            mod_link(piece.c_str(), link->url);
        else
            ImGui::TextColored(color(theme.faint), "%s", piece.c_str());
    }
    ImGui::PopTextWrapPos();
}

// --- The view ---

static void draw_rom_patch(LauncherModel* model, const LauncherTheme& theme) {
    if (!model->info.rom_patch_offered) return;
    const std::string path = model->settings.rom_patch_path;
    begin_panel("##rom_patch");
    eyebrow_tracked(text_or(model->info.rom_patch_label, "ROM PATCH"));
    bool apply = model->settings.rom_patch_apply;
    if (ImGui::Checkbox(tr("Enable ROM patch"), &apply)) launcher_model_toggle_rom_patch(model);
    ImGui::SameLine();
    if (ImGui::Button(tr("Browse..."), {95, 0}))
        ui_pick_file(model, "Select ROM patch", {"*.ips", "*.bps"}, "ROM patches", [model](const char* chosen) {
            if (chosen) launcher_model_set_rom_patch(model, chosen);
        });
    ImGui::SameLine();
    if (button_if(!path.empty(), tr("Clear"), {70, 0})) launcher_model_clear_rom_patch(model);
    muted_text(path.empty() ? "No patch selected" : elide_left(path, ImGui::GetContentRegionAvail().x).c_str());
    tooltip(path.c_str());
    if (!model->rom_patch_status.empty()) wrapped_text(model->rom_patch_status, theme.warning);
    end_panel();
}

static void draw_load_errors(LauncherModel* model) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    const int count = mods.load_error_count && mods.load_error_get ? mods.load_error_count(mods.user_data) : 0;
    if (count < 1) return;
    const std::string title = fmt::format("{} mod package{} could not be loaded###load_errors", count, count == 1 ? "" : "s");
    if (!ImGui::CollapsingHeader(title.c_str())) return;
    wrapped_text("Reinstall or remove each one, or fix its manifest and restart.", g_th->faint);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModDiagnostic problem = {};
        if (!mods.load_error_get(mods.user_data, i, &problem)) continue;
        ImGui::TextColored(color(BAD_COLOR), "%s", problem.code);
        wrapped_text(problem.message, g_th->faint);
        if (*problem.other_package)
            draw_mod_removal(model, problem.other_package, problem.other_feature, problem.other_package, nullptr);
    }
}

bool offers_features(const TovelLauncherCModProvider& mods) {
    return mods.feature_count && mods.feature_get && mods.feature_option_get && mods.feature_enable && mods.feature_set_option;
}

void draw_mods(LauncherModel* model, const LauncherTheme& theme, int) {
    draw_rom_patch(model, theme);
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    if (!mods) return draw_mod_note(model, theme);
    draw_load_errors(model);
    if (!offers_features(*mods)) return draw_mod_packages(model, theme);
    bool& packages = model->mods.shows_packages;
    if (ImGui::RadioButton(tr("Features"), !packages)) packages = false;
    ImGui::SameLine(0, 20);
    if (ImGui::RadioButton(tr("Installed packages"), packages)) packages = true;
    gap(2);
    (packages ? draw_mod_packages : draw_mod_features)(model, theme);
}
