#include "launcher/mods/mods_local.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

// Puts the control next to its label, or below it if there is no room.
static void label_beside_control(const char* label) {
    constexpr float CONTROL_AT = 260, WIDTH = 230;
    const float control_at = std::max(CONTROL_AT, ImGui::CalcTextSize(label).x + 24);
    const bool fits = ImGui::GetContentRegionAvail().x >= control_at + WIDTH;
    ImGui::AlignTextToFramePadding();
    ImGui::TextWrapped("%s", label);
    if (fits) ImGui::SameLine(control_at);
    ImGui::SetNextItemWidth(WIDTH);
}

// --- Numbers ---

// Clamps a number to the option's limits, and rounds it down to a step, counted from `min`. `min` wins if `max` is smaller.
i64 mod_integer_on_grid(i64 value, const TovelLauncherCModOption& option) {
    const i64 step = std::max<i64>(option.step, 1);
    value = std::max(std::min(value, option.max), option.min);
    return i64(u64(value) - (u64(value) - u64(option.min)) % u64(step));
}

static i64 number_in(const char* text, i64 otherwise) {
    i64 value;
    const char* end = text + strlen(text);
    const auto [rest, error] = std::from_chars(text, end, value);
    return error == std::errc() && rest == end ? value : otherwise;
}

static bool draw_mod_integer_option(const TovelLauncherCModOption& option, std::string& value) {
    struct Edit {
        i64 value = 0;
        std::string source; // stored text that the number comes from
    };
    static std::unordered_map<ImGuiID, Edit> s_edits; // numbers that are being typed, kept from frame to frame
    label_beside_control(option.label);
    // The field's own ID can't be used, because GetID would mark it as already drawn.
    Edit& edit = s_edits[ImGui::GetID("edit")];
    if (edit.source != option.value) {
        edit.value = std::max(std::min(number_in(option.value, option.min), option.max), option.min);
        edit.source = option.value;
    }
    const i64 step = std::max<i64>(option.step, 1);
    const bool changed = ImGui::InputScalar("##integer", ImGuiDataType_S64, &edit.value, &step);
    if (!ImGui::IsItemDeactivatedAfterEdit() && !(changed && !ImGui::IsItemActive())) return false;
    edit.value = mod_integer_on_grid(edit.value, option);
    value = edit.source = std::to_string(edit.value);
    return true;
}

// --- Texts ---

static bool draw_mod_text_option(const TovelLauncherCModOption& option, std::string& value) {
    static char s_text[sizeof option.value];
    static ImGuiID s_edited; // 0 if no text is being edited
    label_beside_control(option.label);
    const ImGuiID id = ImGui::GetID("##text");
    char shown[sizeof s_text];
    copy_text(shown, option.value);
    ImGui::InputText("##text", s_edited == id ? s_text : shown, sizeof s_text);
    if (ImGui::IsItemActivated()) {
        copy_text(s_text, shown);
        s_edited = id;
    }
    if (!ImGui::IsItemDeactivated()) return false;
    const bool edited = ImGui::IsItemDeactivatedAfterEdit() && s_edited == id;
    s_edited = 0;
    if (edited) value = s_text;
    return edited;
}

// --- Choices ---

static const char* shown_as(const TovelLauncherCModChoice& choice) { return text_or(choice.label, choice.value); }

static bool draw_mod_choice_option(const TovelLauncherCModOption& option, const ModChoiceGet& choice_get, std::string& value) {
    TovelLauncherCModChoice choice = {};
    std::string preview = option.value;
    for (int i = 0; i < option.choice_count; i++)
        if (choice_get(i, choice) && !strcmp(choice.value, option.value)) preview = shown_as(choice);
    label_beside_control(option.label);
    if (!ImGui::BeginCombo("##choice", preview.c_str())) return false;
    bool chosen = false;
    for (int i = 0; i < option.choice_count; i++) {
        if (!choice_get(i, choice)) continue;
        const bool current = !strcmp(choice.value, option.value);
        ImGui::PushID(i);
        if (combo_choice(shown_as(choice), current)) {
            value = choice.value;
            chosen = true;
        }
        ImGui::PopID();
    }
    ImGui::EndCombo();
    return chosen;
}

// --- Options of any kind ---

bool draw_mod_option(const TovelLauncherCModOption& option, const ModChoiceGet& choice_get, std::string& value) {
    ImGui::PushID(option.id);
    ImGui::BeginGroup();
    bool changed = false;
    if (option.kind == MOD_OPTION_BOOLEAN) {
        bool on = !strcmp(option.value, "true");
        changed = wrapped_checkbox(option.label, &on);
        if (changed) value = on ? "true" : "false";
    } else if (option.kind == MOD_OPTION_CHOICE) {
        changed = draw_mod_choice_option(option, choice_get, value);
    } else if (option.kind == MOD_OPTION_TEXT) {
        changed = draw_mod_text_option(option, value);
    } else {
        changed = draw_mod_integer_option(option, value);
    }
    ImGui::EndGroup();
    tooltip(option.description);
    ImGui::PopID();
    return changed;
}

void draw_mod_feature_option(LauncherModel* model, const TovelLauncherCModFeature& feature,
                             const TovelLauncherCModOption& option) {
    const TovelLauncherCModProvider& mods = *model->info.mod_provider;
    const ModChoiceGet choice_get = [&](int index, TovelLauncherCModChoice& out) {
        return mods.feature_choice_get &&
               mods.feature_choice_get(mods.user_data, feature.package_id, feature.id, option.id, index, &out);
    };
    std::string value;
    ImGui::BeginDisabled(option.disabled);
    const bool changed = draw_mod_option(option, choice_get, value);
    ImGui::EndDisabled();
    if (changed && !option.disabled)
        mod_changed(model, mods.feature_set_option(mods.user_data, feature.package_id, feature.id, option.id, value.c_str()));
}
