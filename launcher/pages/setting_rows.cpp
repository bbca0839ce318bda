#include "launcher/pages/setting_rows.h"

#include "launcher/model/settings.h"
#include "launcher/pages/widgets.h"

#include <algorithm>

float settings_fit_w(const char* label, const LauncherTheme& theme, float content_width, bool with_arrow) {
    constexpr float LEAST = 150;
    const float wanted =
        std::max(LEAST, content_width + 2 * ImGui::GetStyle().FramePadding.x + (with_arrow ? ImGui::GetFrameHeight() : 0));
    const float room = ImGui::GetContentRegionAvail().x - ImGui::CalcTextSize(tr(label)).x - theme.gap;
    return wanted <= room ? wanted : std::max(room, LEAST);
}

bool SettingRow::button(const char* label, float widest, const std::string& text, const char* help) const {
    const float width = settings_fit_w(label, theme, widest, false);
    constexpr float GAP = 8;
    row_label_right(label, theme, width + (mark ? GAP + ImGui::CalcTextSize(tr(mark)).x : 0));
    const bool pressed = ImGui::Button((std::string(tr(text.c_str())) + "###" + label).c_str(), {width, 30});
    tooltip(help);
    if (mark) {
        ImGui::SameLine(0, GAP);
        ImGui::TextColored(color(theme.warning), "%s", tr(mark));
    }
    return pressed;
}

void SettingRow::cycle(const char* label, const ChoiceSetting& setting, const char* help) const {
    float widest = 0;
    for (const SettingChoice& choice : setting_choices(model, setting))
        widest = std::max(widest, ImGui::CalcTextSize(tr(choice.label)).x);
    if (button(label, widest, setting_label(model, setting), help)) setting_step(model, setting);
}

void SettingRow::cycle(const char* label, void (*next)(LauncherModel*), std::string (*text)(const LauncherModel*),
                       const char* help) const {
    float widest = 0;
    launcher_model_each_cycle_label(
        model, next, text,
        [](const char* shown, int, void* user) {
            float& width = *static_cast<float*>(user);
            width = std::max(width, ImGui::CalcTextSize(tr(shown)).x);
        },
        &widest);
    if (button(label, widest, text(model), help)) next(model);
}

void SettingRow::toggle(const char* label, i32 TovelLauncherCSettings::*setting, const char* help) const {
    toggle(
        label, model->settings.*setting, [&](LauncherModel* m) { m->settings.*setting = !(m->settings.*setting); }, help);
}

void SettingRow::toggle(const char* label, i32 value, const std::function<void(LauncherModel*)>& flip, const char* help) const {
    bool on = value;
    row_label_right(label, theme, ImGui::GetFrameHeight());
    if (ImGui::Checkbox((std::string("##") + label).c_str(), &on)) flip(model);
    tooltip(help);
}

std::vector<SettingRow::Choice> SettingRow::choices_of(const LauncherModel* model, const ChoiceSetting& setting) {
    std::vector<Choice> choices;
    for (const SettingChoice& choice : setting_choices(model, setting)) choices.push_back({choice.value, choice.label});
    return choices;
}

void SettingRow::choose(const char* label, const ChoiceSetting& setting, const char* help) const {
    const std::vector<Choice> choices = choices_of(model, setting);
    const auto shown = std::ranges::find(choices, setting_label(model, setting), &Choice::label);
    const i32 value = shown == choices.end() ? 0 : shown->value;
    choose(
        label, choices, value, [&](LauncherModel* m, int chosen) { m->settings.*setting.setting = chosen; }, help);
}

void SettingRow::choose(const char* label, std::span<const Choice> choices, int value,
                        const std::function<void(LauncherModel*, int)>& set, const char* help) const {
    float widest = 0;
    const char* shown = "";
    for (const Choice& choice : choices) {
        widest = std::max(widest, ImGui::CalcTextSize(tr(choice.label.c_str())).x);
        if (choice.value == value) shown = tr(choice.label.c_str());
    }
    const float width = settings_fit_w(label, theme, widest, true);
    row_label_right(label, theme, width);
    ImGui::SetNextItemWidth(width);
    const bool open = ImGui::BeginCombo((std::string("##") + label).c_str(), shown);
    if (!open) return tooltip(help);
    for (const Choice& choice : choices)
        if (!choice.label.empty() && combo_choice(tr(choice.label.c_str()), choice.value == value)) set(model, choice.value);
    ImGui::EndCombo();
}
