#include "launcher/model/choices.h"

#include "launcher/text.h"

#include <algorithm>
#include <fmt/core.h>

std::vector<SettingChoice> setting_choices(const LauncherModel* model, const ChoiceSetting& row) {
    std::vector<SettingChoice> choices;
    const TovelLauncherCChoices own = row.of_game ? model->info.*row.of_game : TovelLauncherCChoices{};
    for (i32 i = 0; i < own.count; i++) choices.push_back({i, text_or(own.labels[i], "")});
    for (const SettingChoice& usual : row.usual)
        if (usual.label && !own.count) choices.push_back(usual);
    return choices;
}

// Returns the index of a value, or the size of the list if it isn't there.
static size_t place_of(const std::vector<SettingChoice>& choices, i32 value) {
    return size_t(std::ranges::find(choices, value, &SettingChoice::value) - choices.begin());
}
static size_t nearest_place(const std::vector<SettingChoice>& choices, i32 value) {
    const size_t place = place_of(choices, value);
    return place < choices.size() ? place : value < choices[0].value ? 0 : choices.size() - 1;
}

std::string setting_label(const LauncherModel* model, const ChoiceSetting& row) {
    const std::vector<SettingChoice> choices = setting_choices(model, row);
    const i32 value = model->settings.*row.setting;
    if (choices.empty()) return "";
    if (row.others && place_of(choices, value) == choices.size()) return fmt::format(fmt::runtime(row.others), value);
    return choices[nearest_place(choices, value)].label;
}

void setting_step(LauncherModel* model, const ChoiceSetting& row) {
    const std::vector<SettingChoice> choices = setting_choices(model, row);
    i32& value = model->settings.*row.setting;
    if (choices.empty()) return;
    const bool is_other = place_of(choices, value) == choices.size();
    value =
        is_other && row.after_others ? *row.after_others : choices[(nearest_place(choices, value) + 1) % choices.size()].value;
}
