// The mods of a match. The host picks them, and everyone runs them. Some of them need files that each player has to supply.
#include "launcher/mods/mod_pages.h"
#include "launcher/netplay/room_local.h"
#include "launcher/pages/mod_commit.h"

#include <algorithm>
#include <fmt/core.h>

static std::vector<std::string> split(const std::string& text, char separator) {
    std::vector<std::string> parts;
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find(separator, at), text.size());
        if (end > at) parts.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    return parts;
}

template <typename Visit>
static void each_file(const TovelLauncherCModProvider* mods, const std::string& package, const std::string& feature,
                      const Visit& visit) {
    if (!mods || !mods->feature_resource_count || !mods->feature_resource_get) return;
    const int count = mods->feature_resource_count(mods->user_data, package.c_str(), feature.c_str());
    for (int i = 0; i < count; i++) {
        TovelLauncherCModResource resource = {};
        if (mods->feature_resource_get(mods->user_data, package.c_str(), feature.c_str(), i, &resource)) visit(resource);
    }
}

// --- Files ---

std::vector<LobbyMissingFile> lobby_local_missing_files(const LauncherModel* model, const Net& net) {
    std::vector<LobbyMissingFile> missing;
    const auto is_listed = [&](const char* label) {
        return std::ranges::any_of(missing, [&](const auto& file) { return !strcmp(file.resource.label, label); });
    };
    const int count = net.count(&NetLayer::plan_count);
    for (int i = 0; i < count; i++) {
        TovelLauncherCNetplayPlanEntry entry;
        if (!net.get(&NetLayer::plan_get, i, entry) || !entry.included) continue;
        for (const std::string& feature : split(entry.features, ','))
            each_file(model->info.mod_provider, entry.package, feature, [&](const auto& resource) {
                if (resource.required && !resource.verified && !is_listed(resource.label))
                    missing.push_back({entry.package, feature, entry.name, resource});
            });
    }
    return missing;
}

std::string lobby_files_labels(const LauncherModel* model, const char* files) {
    std::vector<std::string> labels;
    for (const std::string& item : split(files, ';')) {
        const size_t colon = std::min(item.find(':'), item.size());
        each_file(model->info.mod_provider, item.substr(0, colon), item.substr(std::min(colon + 1, item.size())),
                  [&](const auto& resource) {
                      if (resource.required && std::ranges::find(labels, resource.label) == labels.end())
                          labels.push_back(resource.label);
                  });
    }
    std::string joined;
    for (const std::string& label : labels) joined += (joined.empty() ? "" : ", ") + label;
    return joined;
}

void draw_files_dialog(LauncherModel* model, const LauncherTheme& theme) {
    const Net net(model);
    wrapped_text(tr(net(&NetLayer::is_host) ? "Mods enabled for this lobby use files from your own copy of other games. "
                                              "Select them before you start the match."
                                            : "The host enabled mods that use files from your own copy of other games. "
                                              "Select them so the match can start."),
                 theme.text);
    for (const LobbyMissingFile& file : lobby_local_missing_files(model, net)) {
        const TovelLauncherCModResource& resource = file.resource;
        ImGui::PushID(resource.id);
        ImGui::Separator();
        ImGui::TextUnformatted(resource.label);
        ImGui::SameLine(0, 6);
        muted_text(fmt::format("({})", file.package_label).c_str());
        if (resource.description[0]) wrapped_text(resource.description, theme.faint);
        wrapped_text(text_or(resource.status, "Not selected"), theme.warning);
        if (ImGui::Button(tr(resource.path[0] ? "Change file" : "Select file")))
            pick_mod_feature_resource(model, file.package.c_str(), file.feature.c_str(), resource, {});
        ImGui::PopID();
    }
    gap(4);
    if (leave_button("Later", {120, 32})) model->netplay.open.files = false;
}

// --- Whether anything changed ---

std::string mods_of_match(const LauncherModel* model, const Net& net) {
    std::string all = text_or(launcher_model_effective_rom_path(model), "");
    const auto add = [&](const auto&... parts) { ((all += fmt::format("\n{}", parts)), ...); };
    const int entries = net.count(&NetLayer::plan_count);
    for (int i = 0; i < entries; i++) {
        TovelLauncherCNetplayPlanEntry entry;
        if (net.get(&NetLayer::plan_get, i, entry))
            add(entry.package, entry.version, entry.features, entry.included, entry.present);
    }
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    void* const user = mods.user_data;
    TovelLauncherCModPackage package = {};
    const int packages = mods.package_count && mods.package_get ? mods.package_count(user) : 0;
    for (int i = 0; i < packages; i++) {
        if (!mods.package_get(user, i, &package)) continue;
        add(package.id, package.version);
        TovelLauncherCModOption option = {};
        for (int j = 0; mods.option_get && j < package.option_count; j++)
            if (mods.option_get(user, package.id, j, &option)) add(option.value);
    }
    TovelLauncherCModFeature feature = {};
    const int features = mods.feature_count && mods.feature_get ? mods.feature_count(user) : 0;
    for (int i = 0; i < features; i++) {
        if (!mods.feature_get(user, i, &feature)) continue;
        add(feature.package_id, feature.id, feature.enabled);
        each_file(&mods, feature.package_id, feature.id, [&](const auto& file) { add(file.path, file.verified); });
    }
    return all;
}

// --- Their names ---

static std::vector<std::string> names_of_mods(const LauncherModel* model, const Net& net) {
    std::vector<std::string> names;
    if (!net(&NetLayer::is_host)) {
        TovelLauncherCNetplayPlanEntry entry;
        for (int i = 0; i < net.count(&NetLayer::plan_count); i++)
            if (net.get(&NetLayer::plan_get, i, entry) && entry.included) names.push_back(text_or(entry.name, entry.package));
        return names;
    }
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    const int count = mods.feature_count && mods.feature_get ? mods.feature_count(mods.user_data) : 0;
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (mods.feature_get(mods.user_data, i, &feature) && feature.enabled && launcher_mod_feature_listed(&mods, &feature))
            names.push_back(feature.name);
    }
    return names;
}

std::string room_mods_summary(const LauncherModel* model) {
    if (!model->info.mod_provider) return "LOBBY";
    const std::vector<std::string> names = names_of_mods(model, Net(model));
    if (names.empty()) return "Mods: vanilla match";
    return "Mods: " + names[0] + (names.size() > 1 ? fmt::format(" +{} more", names.size() - 1) : "");
}

// --- The host's choice ---

static void draw_host_feature(LauncherModel* model, const Net& net, const TovelLauncherCModFeature& feature,
                              const LauncherTheme& theme) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    ImGui::PushID(feature.package_id);
    ImGui::PushID(feature.id);
    bool enabled = feature.enabled;
    if (ImGui::Checkbox("##en", &enabled) && mods.feature_enable) {
        model->mods.error.clear();
        if (!mods.feature_enable(mods.user_data, feature.package_id, feature.id, enabled)) mod_note_error(model);
        net(&NetLayer::plan_changed);
    }
    ImGui::SameLine();
    ImGui::TextUnformatted(feature.name);
    if (feature.has_diagnostic) {
        ImGui::SameLine(0, 6);
        ImGui::TextColored(color(theme.warning), "!");
        tooltip(feature.diagnostic);
    }
    ImGui::SameLine(0, 6);
    muted_text(
        fmt::format("({}{}{})", feature.package_name, feature.package_version[0] ? " " : "", feature.package_version).c_str());
    ImGui::Indent(34);
    for (int i = 0; feature.enabled && mods.feature_option_get && i < feature.option_count; i++) {
        TovelLauncherCModOption option = {}, after = {};
        const auto get = [&](TovelLauncherCModOption& out) {
            return mods.feature_option_get(mods.user_data, feature.package_id, feature.id, i, &out);
        };
        if (!get(option)) continue;
        draw_mod_feature_option(model, feature, option);
        if (get(after) && strcmp(after.value, option.value)) net(&NetLayer::plan_changed);
    }
    ImGui::Unindent(34);
    ImGui::PopID();
    ImGui::PopID();
}

static void draw_host_mods(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    wrapped_text(tr("Everyone in this lobby runs the mods you pick here."), theme.faint);
    begin_box("##lobby_mod_list", {0, 340});
    const int count = mods.feature_count && mods.feature_get ? mods.feature_count(mods.user_data) : 0;
    int listed = 0;
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (!mods.feature_get(mods.user_data, i, &feature) || !launcher_mod_feature_listed(&mods, &feature)) continue;
        draw_host_feature(model, net, feature, theme);
        listed++;
    }
    if (!listed) muted_text(count > 0 ? "No mods enabled — vanilla match." : "No mod features installed.");
    ImGui::EndChild();
    if (!model->mods.error.empty()) wrapped_text(model->mods.error, theme.warning);
}

// --- What a guest sees ---

static void download_one(LauncherModel* model, const Net& net, int index, const char* name) {
    constexpr int BUSY = -2;
    const int result = net(&NetLayer::download, index);
    if (result)
        model->netplay.status = result == BUSY ? fmt::format("Already downloading — let it finish, then get {}.", name)
                                               : fmt::format("Could not start the download for {}.", name);
}

static std::string download_tip(const TovelLauncherCNetplayPlanEntry& entry, bool possible, int percent) {
    if (percent >= 0 && percent < 100) return fmt::format("Downloading… {}%", percent);
    if (!possible) return fmt::format("{} {} cannot be downloaded from the host in this build", entry.name, entry.version);
    if (!entry.present) return fmt::format("Download {} {} from the host", entry.name, entry.version);
    return fmt::format("Get {} {} from the host again (replaces your copy — use this if the mod is not working)", entry.name,
                       entry.version);
}

static void draw_plan_entry(LauncherModel* model, const Net& net, int index, const TovelLauncherCNetplayPlanEntry& entry,
                            const LauncherTheme& theme) {
    constexpr int FAILED = -2;
    const int percent = net.has(&NetLayer::transfer_percent) ? net(&NetLayer::transfer_percent) : -1;
    const char* state = net(&NetLayer::download_state, index) == FAILED ? "download failed"
                        : !entry.present                                ? text_or(entry.note, "not installed")
                                                                        : entry.note;
    ImGui::TextColored(color(entry.present ? theme.good : theme.warning), "%s", entry.present ? "OK" : "--");
    ImGui::SameLine(44);
    ImGui::Text("%s%s%s%s", text_or(entry.name, entry.package), *state ? "  — " : "", state,
                entry.built_in ? "  [built-in]" : "");
    if (entry.features[0]) {
        ImGui::Indent(36);
        wrapped_text(fmt::format("host runs: {}", entry.features), theme.faint);
        ImGui::Unindent(36);
    }
    const bool possible = net(&NetLayer::downloads_supported) && net.has(&NetLayer::download);
    if (entry.built_in || (entry.present && !possible)) return;
    ImGui::SameLine();
    ImGui::BeginDisabled(!possible);
    if (ImGui::ArrowButton("##get", ImGuiDir_Down)) download_one(model, net, index, entry.name);
    ImGui::EndDisabled();
    tooltip(download_tip(entry, possible, percent).c_str());
}

static void draw_transfer(LauncherModel* model, const Net& net, int missing, const LauncherTheme& theme) {
    const int percent = net.has(&NetLayer::transfer_percent) ? net(&NetLayer::transfer_percent) : -1;
    if (percent >= 0 && percent < 100) {
        ImGui::ProgressBar(float(percent) / 100, {320, 0});
        ImGui::SameLine();
        if (ImGui::Button(tr("Cancel"), {100, 0})) net(&NetLayer::transfer_cancel);
    } else if (missing > 0 && net(&NetLayer::downloads_supported)) {
        wrapped_text(fmt::format("Download All fetches the {} missing mod(s) one after another; the arrow beside a row "
                                 "fetches just that one. Downloading runs the host's code on your machine — only accept "
                                 "mods from a host you trust.",
                                 missing),
                     theme.faint);
        if (ImGui::Button(tr(missing > 1 ? "Download All" : "Download"), {200, 32}) && !net.succeeds(&NetLayer::download_all))
            model->netplay.status = "The download did not start. Leave and re-join to be offered these mods, or install "
                                    "them yourself.";
    } else if (missing > 0) {
        wrapped_text(tr("This build cannot download mods from the host yet. Install them yourself to play. You can stay in the "
                        "lobby — the match simply will not start until every player has them."),
                     theme.faint);
    }
    char error[256] = "";
    if (!net(&NetLayer::transfer_error, error, int(sizeof error))) return;
    end_text(error);
    if (error[0]) wrapped_text(fmt::format("Transfer failed: {}", error), theme.warning);
}

static void draw_guest_mods(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    wrapped_text(tr("The host picks this lobby's mods. You will run this set when the match starts."), theme.faint);
    const int count = net.count(&NetLayer::plan_count);
    int missing = 0;
    bool other_dump = false;
    begin_box("##lobby_plan_list", {0, 260});
    for (int i = 0; i < count; i++) {
        TovelLauncherCNetplayPlanEntry entry;
        if (!net.get(&NetLayer::plan_get, i, entry) || !entry.included) continue;
        ImGui::PushID(i);
        draw_plan_entry(model, net, i, entry, theme);
        ImGui::PopID();
        missing += !entry.present;
        other_dump |= entry.other_dump != 0;
    }
    if (count < 1) muted_text("No mods enabled — vanilla match.");
    ImGui::EndChild();
    if (missing)
        wrapped_text(fmt::format("{} mod(s) unavailable. The match cannot start until they are.", missing), theme.warning);
    else
        wrapped_text(tr("You have every mod this lobby needs."), theme.good);
    if (other_dump)
        wrapped_text(tr("One or more mods target a different dump of this game than yours. Downloading will not help — the "
                        "host and you need the same disc image."),
                     theme.warning);
    draw_transfer(model, net, missing, theme);
}

void draw_room_mods_dialog(LauncherModel* model, const LauncherTheme& theme) {
    const Net net(model);
    if (model->info.mod_provider) (net(&NetLayer::is_host) ? draw_host_mods : draw_guest_mods)(model, net, theme);
    if (!model->netplay.status.empty()) wrapped_text(model->netplay.status, theme.warning);
    gap(4);
    if (leave_button("Close", {120, 32})) model->netplay.open.room_mods = false;
}
