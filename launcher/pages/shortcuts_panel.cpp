// Keys and gamepad buttons for fast-forward, savestates and the like, and a title's assist tools.
#include "config/keybinds.h"
#include "launcher/bindings/bindings.h"
#include "launcher/model/input.h"
#include "launcher/pages/controller_panel.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/settings_page.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cmath>
#include <fmt/core.h>

// --- Shortcuts of the host ---

std::string pad_input_label(const std::string& name) {
    static constexpr struct {
        const char *sdl, *shown;
    } names[] = {{"back", "select"},
                 {"leftstick", "l3"},
                 {"rightstick", "r3"},
                 {"leftshoulder", "l1"},
                 {"rightshoulder", "r1"},
                 {"lefttrigger", "l2"},
                 {"righttrigger", "r2"},
                 {"lefttrigger+", "l2"},
                 {"righttrigger+", "r2"},
                 {"dpup", "d-pad up"},
                 {"dpdown", "d-pad down"},
                 {"dpleft", "d-pad left"},
                 {"dpright", "d-pad right"},
                 {"leftx-", "left stick left"},
                 {"leftx+", "left stick right"},
                 {"lefty-", "left stick up"},
                 {"lefty+", "left stick down"},
                 {"rightx-", "right stick left"},
                 {"rightx+", "right stick right"},
                 {"righty-", "right stick up"},
                 {"righty+", "right stick down"}};
    for (const auto& known : names)
        if (name == known.sdl) return known.shown;
    return name;
}

static std::string pad_button_label(int button) {
    return pad_input_label(text_or(SDL_GetGamepadStringForButton(static_cast<SDL_GamepadButton>(button)), "button"));
}

std::string settings_pad_label(int code) {
    if (code >= 1 && code < 100) return pad_button_label(code - 1);
    if (code >= 100 && code < 1000) {
        const char* axis = SDL_GetGamepadStringForAxis(static_cast<SDL_GamepadAxis>((code >> 1) - 50));
        return pad_input_label(std::string(text_or(axis, "axis")) + (code & 1 ? '+' : '-'));
    }
    std::string chord;
    for (int button = 0; code >= 1000 && button < 31; button++)
        if ((code - 1000) >> button & 1) chord += (chord.empty() ? "" : " + ") + pad_button_label(button);
    return chord.empty() ? "(unbound)" : chord;
}

// Returns SDL's number for the first player's gamepad, or 0 if it isn't connected.
static u32 first_players_pad(const LauncherModel* model) {
    const TovelLauncherCSettings& s = model->settings;
    for (int i = 0; s.source[0] == SOURCE_GAMEPAD && i < g_pad_count; i++)
        if (int(g_pads[i].id) == s.pad_id[0] || !strcmp(g_pads[i].guid, s.guid[0])) return g_pads[i].id;
    return 0;
}

// If the host has no shortcut keys of its own, these hotkeys take their place.
static constexpr u32 SHORTCUT_HOTKEYS[] = {14, 15, 4, 17}; // rewind, save states, fast-forward and its toggle

static void draw_shortcut_hotkey(LauncherModel* model, const LauncherTheme& theme, u32 i) {
    if (i < std::size(SHORTCUT_HOTKEYS)) draw_hotkey(model, theme, SHORTCUT_HOTKEYS[i], "[ key... ]", -1);
}

static void draw_reset(LauncherModel* model) {
    if (!ImGui::Button(tr(model->info.assist_offered ? "Reset Assist Controls" : "Reset Host Shortcuts"))) return;
    launcher_model_reset_assist_bindings(model);
    if (model->info.key_defaults) return;
    for (const u32 hotkey : SHORTCUT_HOTKEYS) launcher_binds_reset_hotkey(model, hotkey);
    launcher_binds_reset_hotkey(model, OPEN_MENU);
}

static std::string shortcut_label(const LauncherModel* model, u32 i, bool pad) {
    const int code = model->settings.shortcut_pads[i], key = model->settings.shortcut_keys[i];
    if (!pad) return key ? psx_keybinds_control_label(key) : "(unbound)";
    return (code >= 1 && code < 1000 ? "select + " : "") + settings_pad_label(code);
}

static const char* menu_chord_label(const LauncherModel* model) {
    SDL_Gamepad* pad = SDL_GetGamepadFromID(first_players_pad(model));
    const bool has_stick = SDL_GamepadHasButton(pad, SDL_GAMEPAD_BUTTON_LEFT_STICK);
    return has_stick ? "select + l3" : "select + start"; // as in runtime/input/shortcuts.cpp
}

static void draw_shortcut(LauncherModel* model, const LauncherTheme& theme, u32 i, bool pad) {
    if (!pad && !model->info.key_defaults) return draw_shortcut_hotkey(model, theme, i);
    const LauncherCapture& capture = model->capture;
    const bool listening = capture.active && capture.assist && capture.pad == pad && capture.target == i;
    const std::string label = shortcut_label(model, i, pad);
    bool is_shared = pad && share_input(label, menu_chord_label(model));
    for (u32 other = 0; other < u32(model->info.host_shortcut_count); other++)
        is_shared |= other != i && share_input(label, shortcut_label(model, other, pad));
    ImGui::PushID(int(i * 2 + pad));
    ImGui::PushStyleColor(ImGuiCol_Text, color(is_shared ? theme.warning : theme.text));
    capture_button(model, label.c_str(), listening, pad ? "[ button... ]" : "[ key... ]", {-1, 0},
                   [&] { launcher_model_begin_assist_capture(model, i, pad); });
    ImGui::PopStyleColor();
    ImGui::PopID();
}

// Draws the row for the game menu. Its button combination can't be changed, so that there is always a way out of the game.
static void draw_menu_row(LauncherModel* model, const LauncherTheme& theme, bool has_pad) {
    if (!(shown_hotkeys(model) >> OPEN_MENU & 1)) return;
    ImGui::TableNextRow();
    ImGui::TableNextColumn();
    ImGui::AlignTextToFramePadding();
    ImGui::TextUnformatted(tr(launcher_hotkey_name(OPEN_MENU)));
    ImGui::TableNextColumn();
    draw_hotkey(model, theme, OPEN_MENU, "[ key... ]", -1);
    if (!has_pad) return;
    const char* chord = menu_chord_label(model);
    ImGui::TableNextColumn();
    ImGui::AlignTextToFramePadding();
    const float room = ImGui::GetContentRegionAvail().x - ImGui::CalcTextSize(chord).x;
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + room / 2);
    ImGui::TextUnformatted(chord);
}

static void draw_shortcut_table(LauncherModel* model, const LauncherTheme& theme) {
    const bool has_pad = first_players_pad(model) != 0;
    bool any_single = false;
    if (ImGui::BeginTable("controller_assist_binds", has_pad ? 3 : 2,
                          ImGuiTableFlags_RowBg | ImGuiTableFlags_SizingStretchSame)) {
        ImGui::TableSetupColumn(tr("Action"));
        ImGui::TableSetupColumn(tr("Keyboard"));
        if (has_pad) ImGui::TableSetupColumn(tr("Controller"));
        ImGui::TableHeadersRow();
        draw_menu_row(model, theme, has_pad);
        for (u32 i = 0; i < u32(model->info.host_shortcut_count); i++) {
            ImGui::TableNextRow();
            ImGui::TableNextColumn();
            ImGui::AlignTextToFramePadding();
            ImGui::TextUnformatted(tr(model->info.host_shortcut_labels[i]));
            ImGui::TableNextColumn();
            draw_shortcut(model, theme, i, false);
            const int code = model->settings.shortcut_pads[i];
            any_single |= code >= 1 && code < 1000;
            if (!has_pad) continue;
            ImGui::TableNextColumn();
            draw_shortcut(model, theme, i, true);
        }
        ImGui::EndTable();
    }
    if (!has_pad)
        muted_text(model->settings.source[0] == SOURCE_GAMEPAD
                       ? "Controller shortcuts hidden: Player 1's gamepad is not connected."
                       : "Controller shortcuts hidden: set Player 1's input source to a gamepad.");
    else if (any_single)
        muted_text("Single-button shortcuts fire with Select held; capture two buttons together for a chord without Select.");
    draw_clearing_hint();
    draw_reset(model);
}

static void draw_fast_forward(LauncherModel* model, const LauncherTheme& theme) {
    const TovelLauncherCGameInfo& info = model->info;
    TovelLauncherCSettings& s = model->settings;
    const auto scale = float(info.fast_forward_scale);
    const float least = float(info.fast_forward_speed) / scale, most = float(info.fast_forward_max) / scale;
    const auto store = [&](float speed) {
        if (std::isfinite(speed)) s.fast_forward_speed = int(std::lround(std::clamp(speed, least, most) * scale));
    };
    muted_text("FAST FORWARD");
    float speed = float(s.fast_forward_speed) / scale;
    ImGui::SetNextItemWidth(220);
    if (ImGui::SliderFloat("##ff_slider", &speed, least, most, "%.1fx")) store(speed);
    tooltip("Set fast-forward speed in 0.1 steps. Music and sound also speed up. Normal play remains at the original speed.");
    ImGui::SameLine();
    ImGui::SetNextItemWidth(120);
    if (ImGui::InputFloat(tr("Speed"), &speed, 0.1f, 1, "%.1f")) store(speed);
    tooltip("Enter a target speed from 1.0x to 5.0x. Actual speed depends on your PC.");
    for (int preset = 2; preset <= 5; preset++) {
        if (ImGui::Button(fmt::format("{}x", preset).c_str())) store(float(preset));
        tooltip("Select this fast-forward speed preset.");
        ImGui::SameLine();
    }
    ImGui::SetNextItemWidth(120);
    ImGui::Combo(tr("Shortcut mode"), &s.fast_forward_mode, "Hold\0Toggle\0");
    tooltip("Hold: fast-forward while pressed. Toggle: press once to start and again to stop.");
    wrapped_text(tr("Target speed: 1.0x to 5.0x in 0.1 steps. Actual speed depends on hardware. Fast-forward Toggle always "
                    "switches on/off independently."),
                 theme.faint);
}

void draw_shortcuts(LauncherModel* model, const LauncherTheme& theme) {
    if (!model->info.host_shortcut_count) return;
    const bool assist = model->info.assist_offered;
    begin_panel("cfg_assist_binds");
    ImGui::TextColored(color(theme.accent), "%s", tr(assist ? "ASSIST SHORTCUTS" : "HOST SHORTCUTS"));
    ImGui::SameLine();
    muted_text(assist ? "(global; requires Assist Tools)" : "(keyboard and controller)");
    if (model->info.fast_forward_scale > 1) draw_fast_forward(model, theme);
    draw_shortcut_table(model, theme);
    end_panel();
}

// --- Assist tools ---

void draw_assist_tools(LauncherModel* model, const LauncherTheme& theme, int) {
    const TovelLauncherCGameInfo& info = model->info;
    TovelLauncherCSettings& s = model->settings;
    begin_panel("assist_tools_page");
    eyebrow_tracked("ASSIST TOOLS / CHEATS");
    bool enabled = s.assist_enabled;
    if (ImGui::Checkbox(tr("Enable Assist Tools / Cheats"), &enabled)) s.assist_enabled = enabled;
    gap(8);
    wrapped_text(tr(text_or(info.assist_note, "This optional host mode enables game-specific convenience features. The game "
                                              "window should disclose when it is active.")),
                 theme.faint);
    if (info.fast_forward_scale < 2 && info.fast_forward_speed < info.fast_forward_max) {
        eyebrow_tracked("FAST-FORWARD SPEED");
        muted_text("Target emulation speed while Fast-forward is held or latched.");
        ImGui::SetNextItemWidth(360);
        ImGui::SliderInt("##assist_fast_forward_speed", &s.fast_forward_speed, info.fast_forward_speed, info.fast_forward_max,
                         "%dx", ImGuiSliderFlags_AlwaysClamp);
    }
    if (info.host_shortcuts_offered && info.host_shortcut_count) {
        eyebrow_tracked("ASSIST CONTROLS");
        muted_text("Global controls; they only operate while Assist Tools is enabled.");
        draw_shortcut_table(model, theme);
    }
    end_panel();
}
