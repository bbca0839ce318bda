// What a controller may have besides buttons: a pak, a mouse, motion sensors, camera keys, a light gun.
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/consoles.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/input.h"
#include "launcher/pages/controller_panel.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <algorithm>
#include <fmt/core.h>

static void title(const char* text, const LauncherTheme& theme) { ImGui::TextColored(color(theme.accent), "%s", tr(text)); }

static void draw_pak(LauncherModel* model, const LauncherTheme& theme) {
    const int port = model->config_player;
    if (!model->info.tpak_offered || port >= launcher_model_pak_ports(model)) return;
    begin_panel("cfg_pak");
    title("CONTROLLER PAK", theme);
    const bool fitted = launcher_model_tpak_enabled(model, port);
    const auto name = [](bool is_transfer_pak) { return tr(is_transfer_pak ? "Transfer Pak" : "None"); };
    ImGui::SetNextItemWidth(200);
    if (ImGui::BeginCombo("##pakkind", name(fitted))) {
        for (const bool kind : {false, true})
            if (combo_choice(name(kind), kind == fitted) && kind != fitted) launcher_model_toggle_tpak(model, port);
        ImGui::EndCombo();
    }
    if (fitted) muted_text("Its cartridge is on the first page.");
    end_panel();
}

static void draw_mouse(LauncherModel* model, const LauncherTheme& theme) {
    static constexpr const char* buttons[] = {"Left click", "Right click", "Middle click"};
    const TovelLauncherCSettings& s = model->settings;
    const int player = model->config_player;
    if (!model->info.mouse_offered || player != 0 || s.source[0] != SOURCE_KEYBOARD || !s.mouse_source) return;
    begin_panel("cfg_mouse");
    title("MOUSE", theme);
    float sensitivity = s.mouse_sensitivity;
    row_label("Sensitivity", theme);
    ImGui::SetNextItemWidth(240);
    if (ImGui::SliderFloat("##mouse_sensitivity", &sensitivity, 0.01f, 0.5f, "%.2f", ImGuiSliderFlags_AlwaysClamp))
        launcher_model_set_mouse_sensitivity(model, sensitivity);
    bool invert_x = s.mouse_invert_x, invert_y = s.mouse_invert_y;
    ImGui::SameLine(0, 20);
    if (ImGui::Checkbox(tr("Invert X"), &invert_x)) launcher_model_toggle_mouse_invert_x(model);
    ImGui::SameLine(0, 20);
    if (ImGui::Checkbox(tr("Invert Y"), &invert_y)) launcher_model_toggle_mouse_invert_y(model);
    const auto name = [&](int row) {
        return row >= 0 && u32(row) < model->profile->button_count ? tr(model->profile->buttons[row]) : tr("None");
    };
    const float column = ImGui::GetContentRegionAvail().x / 3, left = ImGui::GetCursorPosX();
    for (int i = 0; i < 3; i++) {
        if (i) ImGui::SameLine(left + float(i) * column);
        row_label(buttons[i], theme);
        ImGui::SetNextItemWidth(std::min(left + float(i + 1) * column - ImGui::GetCursorPosX() - 12, 180.f));
        if (!ImGui::BeginCombo(fmt::format("##mouse_button{}", i).c_str(), name(s.mouse_binds[i]))) continue;
        for (int row = -1; row < int(model->profile->button_count); row++)
            if (combo_choice(name(row), row == s.mouse_binds[i])) launcher_model_set_mouse_bind(model, i, row);
        ImGui::EndCombo();
    }
    end_panel();
}

// --- Motion ---

static const LauncherGamepadInfo* connected_pad(const LauncherModel* model) {
    const TovelLauncherCSettings& s = model->settings;
    const auto is_first = [&](const LauncherGamepadInfo& pad) {
        return int(pad.id) == s.pad_id[0] || (has_text(s.guid[0]) && !strcmp(pad.guid, s.guid[0]));
    };
    const LauncherGamepadInfo* pad = std::find_if(g_pads, g_pads + g_pad_count, is_first);
    return s.source[0] == SOURCE_GAMEPAD && pad != g_pads + g_pad_count ? pad : nullptr;
}

static void draw_motion(LauncherModel* model, const LauncherTheme& theme) {
    constexpr float MOST = 1536, PER_RADIAN = -128;
    const ImVec2 METER = {360, 26};
    if (!model->info.motion_offered || model->config_player != 0) return;
    begin_panel("cfg_motion");
    title("MOTION", theme);
    float sensitivity = model->settings.gyro_sensitivity;
    row_label("Gyro sensitivity", theme);
    ImGui::SetNextItemWidth(240);
    if (ImGui::SliderFloat("##gyro_sensitivity", &sensitivity, 0.25f, 4, "%.2fx", ImGuiSliderFlags_AlwaysClamp))
        launcher_model_set_gyro_sensitivity(model, sensitivity);
    const LauncherGamepadInfo* pad = connected_pad(model);
    if (!pad || !pad->motion_valid) {
        muted_text(pad ? "Selected controller has no gyro sensor" : "No gyro controller detected");
        return end_panel();
    }
    const float output = std::clamp(PER_RADIAN * pad->motion_rate * sensitivity, -MOST, MOST);
    const ImVec2 at = ImGui::GetCursorScreenPos(), end = {at.x + METER.x, at.y + METER.y};
    const float middle = at.x + METER.x / 2, tip = middle + output / MOST * METER.x / 2;
    ImDrawList* draw = ImGui::GetWindowDrawList();
    draw->AddRectFilled(at, end, packed(theme.button), theme.rounding);
    draw->AddRectFilled({std::min(middle, tip), at.y + 3}, {std::max(middle, tip), end.y - 3}, packed(theme.accent), 3);
    draw->AddLine({middle, at.y}, {middle, end.y}, packed(theme.faint));
    ImGui::Dummy(METER);
    muted_text(fmt::format("Output {:+.0f} / 1536   Sensor {:+.2f} rad/s", output, pad->motion_rate).c_str());
    end_panel();
}

// --- Camera: for mods that let the player turn it ---

static bool has_camera(const LauncherModel* model) {
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    const int count = mods && mods->feature_count && mods->feature_get ? mods->feature_count(mods->user_data) : 0;
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (mods->feature_get(mods->user_data, i, &feature) && feature.enabled && feature.camera_controls) return true;
    }
    return false;
}

static void draw_camera(LauncherModel* model, const LauncherTheme& theme) {
    static constexpr const char* actions[LAUNCHER_CAMERA_KEYS] = {
        "Look up", "Look down", "Look left",       "Look right",     "Roll left", "Roll right",
        "Zoom in", "Zoom out",  "Smaller sprites", "Larger sprites", "Reset",     "On / off"};
    const LauncherCapture& capture = model->capture;
    if (model->config_player != 0 || !has_camera(model)) return;
    begin_panel("cfg_camera");
    title("3D CAMERA", theme);
    if (ImGui::BeginTable("camera_keys", 3)) {
        for (u32 i = 0; i < LAUNCHER_CAMERA_KEYS; i++) {
            const bool listening = capture.camera && capture.camera_index == i;
            ImGui::TableNextColumn();
            ImGui::PushID(int(i));
            row_label(actions[i], theme);
            align_right(130);
            const char* label = text_or(model->camera_labels[i].c_str(), "(unbound)");
            capture_button(model, label, listening, "[ press... ]", {130, 0},
                           [&] { launcher_model_begin_camera_capture(model, i); });
            ImGui::PopID();
        }
        ImGui::EndTable();
    }
    if (ImGui::Button(tr("Reset to Defaults"))) launcher_binds_reset_camera(model);
    end_panel();
}

static void draw_light_gun(LauncherModel* model, const LauncherTheme& theme) {
    if (!model->info.light_gun_offered) return;
    begin_panel("cfg_zapper");
    title("ZAPPER (LIGHT GUN)", theme);
    bool mouse = model->zapper_mouse, crosshair = model->zapper_crosshair;
    if (ImGui::Checkbox(tr("Aim with the mouse"), &mouse)) launcher_model_toggle_zapper_mouse(model);
    ImGui::SameLine(0, 20);
    if (ImGui::Checkbox(tr("Show a crosshair"), &crosshair)) launcher_model_toggle_zapper_crosshair(model);
    end_panel();
}

void draw_controller_extras(LauncherModel* model, const LauncherTheme& theme) {
    draw_pak(model, theme);
    draw_mouse(model, theme);
    draw_motion(model, theme);
    draw_camera(model, theme);
    draw_light_gun(model, theme);
}
