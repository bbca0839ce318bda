#include "launcher/pages/settings_page.h"

#include "launcher/consoles/consoles.h"
#include "launcher/model/input.h"
#include "launcher/model/settings.h"
#include "launcher/pages/controller_panel.h"
#include "launcher/pages/focus.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/setting_rows.h"
#include "launcher/pages/setup_wizard.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <algorithm>
#include <fmt/core.h>

// --- Columns: the picture at the left, everything else at the right ---

void draw_settings(LauncherModel* model, const LauncherTheme& theme, int) {
    if (model->info.settings_kept_on_close) muted_text("Changes are saved when you press Play or close the launcher.");
    const float room = ImGui::GetContentRegionAvail().x, half = (room - theme.gap) / 2;
    const bool two_columns = half >= ImGui::CalcTextSize(tr("Affine background smoothing")).x + 150 + 3 * theme.gap;
    const char* const* panels = model->profile->settings_panels;
    const auto draw = [&](const char* id) {
        const LauncherPanel* panel = find_composed(panels, id, model);
        if (!panel) return;
        panel->draw(model, &theme);
        gap(theme.gap_small);
    };
    begin_panel("set_l", two_columns ? half : 0, false);
    if (two_columns) begin_focus_column();
    draw("video");
    if (two_columns) end_focus_column();
    end_panel();
    if (two_columns) ImGui::SameLine(0, theme.gap);
    begin_panel("set_r", 0, false);
    if (two_columns) begin_focus_column();
    for (const char* const* id = panels; *id; id++)
        if (strcmp(*id, "video")) draw(*id);
    if (two_columns) end_focus_column();
    end_panel();
    if (two_columns) end_focus_columns();
}

// --- Sound ---

static void draw_volume(const SettingRow& row) {
    constexpr float BUTTON = 30, VALUE = 60;
    row_label_right("Volume", row.theme, 2 * BUTTON + VALUE + 2 * row.theme.gap);
    ImGui::PushID("vol");
    if (ImGui::Button("-", {BUTTON, 0})) launcher_model_volume_delta(row.model, -5);
    ImGui::SameLine();
    const std::string value = fmt::format("{}%", row.model->settings.volume);
    const float x = ImGui::GetCursorPosX();
    ImGui::SetCursorPosX(x + (VALUE - ImGui::CalcTextSize(value.c_str()).x) / 2);
    ImGui::TextUnformatted(value.c_str());
    ImGui::SameLine();
    ImGui::SetCursorPosX(x + VALUE + row.theme.gap);
    if (ImGui::Button("+", {BUTTON, 0})) launcher_model_volume_delta(row.model, 5);
    ImGui::PopID();
}

static void draw_msu1(const SettingRow& row) {
    LauncherModel* model = row.model;
    row.toggle("Enable MSU-1 music", &TovelLauncherCSettings::msu1_enabled);
    muted_text(text_or(model->settings.msu1_dir, "(not set)"));
    ImGui::SameLine();
    if (ImGui::Button(tr("Browse##msu1")))
        ui_pick_folder(model, "Select MSU-1 music folder", [model](const char* path) {
            if (path) launcher_model_set_msu1_dir(model, path);
        });
}

void panel_audio_draw(LauncherModel* model, const LauncherTheme* theme) {
    const SettingRow row = {model, *theme};
    begin_panel("audio");
    eyebrow_tracked("AUDIO");
    if (!model->info.sample_rate_withheld)
        row.cycle("Sample rate", SAMPLE_RATES,
                  "Choose the host audio output sample rate. Game and music speed stay unchanged.");
    draw_volume(row);
    if (model->info.audio_extras_offered)
        row.toggle("High-quality SPU", &TovelLauncherCSettings::spu_hq,
                   "Enhance supported SPU voices after verification. CD/XA movie audio immediately uses the full original mix; "
                   "other unsupported mixes fall back after verification. No extra delay is added.");
    if (model->info.msu1_supported) draw_msu1(row);
    if (model->info.languages.count) {
        eyebrow_tracked("LOCALIZATION");
        row.cycle("Language", LANGUAGES);
    }
    end_panel();
}

// --- Controllers in general ---

static bool offers_multitap(const LauncherModel* model) {
    return model->info.multitap_offered && launcher_model_multitap_available(model);
}

bool avail_input(const LauncherModel* model) {
    return offers_multitap(model) || launcher_model_virtual_stylus_available(model);
}

void panel_input_draw(LauncherModel* model, const LauncherTheme* theme) {
    const SettingRow row = {model, *theme};
    begin_panel("input");
    eyebrow_tracked("INPUT");
    if (offers_multitap(model))
        row.toggle("Multitap", launcher_model_multitap_enabled(model), launcher_model_toggle_multitap,
                   "Enable SCPH-1070 multitap for 3+ player seats. Off limits Play Local to two native controller ports. "
                   "Netplay lobbies with 3 or more players always use multitap.");
    if (model->info.multitap_offered && launcher_model_multitap_analog_available(model))
        row.toggle("Multitap analog (hack)", &TovelLauncherCSettings::multitap_analog,
                   "Allow DualShock sticks on multitap tap seats (not faithful — many titles expect digital taps). Saved to "
                   "game.toml / settings. Netplay hosts can enforce this for the lobby.");
    if (launcher_model_virtual_stylus_available(model))
        row.toggle("Virtual Stylus", launcher_model_virtual_stylus_enabled(model), launcher_model_toggle_virtual_stylus);
    end_panel();
}

// --- BIOS and builds ---

bool avail_system(const LauncherModel* model) { return launcher_model_bios_applies(model); }

static void draw_bios(LauncherModel* model, const LauncherTheme& theme) {
    const std::string path = model->settings.bios_path;
    const bool named = has_text(model->info.bios_name);
    const std::string chosen = !path.empty() ? path.substr(path.find_last_of("/\\") + 1)
                               : named       ? (model->bios.accepted ? "Found automatically" : "Not selected")
                                             : "OpenBIOS";
    row_label("BIOS", theme);
    ImGui::TextUnformatted(elide_left(chosen, ImGui::GetContentRegionAvail().x).c_str());
    if (!path.empty()) tooltip(path.c_str());
    if (!model->bios.message.empty()) wrapped_text(model->bios.message, model->bios.accepted ? theme.faint : theme.warning);
    if (!model->error.empty()) wrapped_text(model->error, theme.warning);
    draw_bios_build(model, theme);
    if (ImGui::Button(tr("Select BIOS..."))) request_bios_picker(model, nullptr, false);
    ImGui::SameLine();
    if (button_if(!path.empty(), tr(named ? "Clear" : "Use OpenBIOS"))) launcher_model_request_bios_path(model, "");
    tooltip(named ? fmt::format("Forget this file and look for {} automatically (beside the game, then in bios/).",
                                model->info.bios_name)
                        .c_str()
            : path.empty() ? "OpenBIOS is already selected."
                           : "Switch to the built-in OpenBIOS (no rebuild).");
}

void panel_system_draw(LauncherModel* model, const LauncherTheme* theme) {
    begin_panel("system");
    eyebrow_tracked("SYSTEM");
    draw_bios(model, *theme);
    if (model->info.pgo_optimize) {
        gap(theme->gap);
        wrapped_text(tr("Trains this PC on the opening movie, then rebuilds with profile-guided optimization. Safe for "
                        "rollback netplay: each peer may optimize independently."),
                     theme->faint);
        const bool has_game = !model->game.path.empty();
        if (button_if(!model->job.running && has_game, tr("Optimize FMV Playback"))) launcher_model_request_pgo_optimize(model);
        tooltip(model->job.running ? "A build job is already running."
                : !has_game        ? "Select a disc image first."
                                   : "Instruments the game, plays the opening movie for about three minutes and rebuilds with "
                                     "the existing generated code, without the setup wizard.");
    }
    end_panel();
}

// --- Hotkeys ---

u32 shown_hotkeys(const LauncherModel* model) {
    constexpr u32 SOLAR = 7u << 11;
    return model->profile->hotkeys | (model->info.solar_offered ? SOLAR : 0) |
           (model->info.hotkeys_offered ? 1u << OPEN_MENU : 0);
}

// Returns the hotkey's keys with the names that players know. SDL calls one of them "Return", but everywhere else, it is
// "Enter".
std::string hotkey_keys(const LauncherModel* model, u32 hotkey) {
    constexpr std::string_view SDLS = "Return";
    std::string keys = model->hotkey_labels[hotkey];
    for (size_t at; (at = keys.find(SDLS)) != keys.npos;) keys.replace(at, SDLS.size(), "Enter");
    return keys;
}

// Returns the other hotkeys and controller buttons that share a key with this hotkey. Only the first hotkey gets that key.
static std::string other_uses(const LauncherModel* model, u32 hotkey) {
    std::string others;
    const auto add = [&](const char* name) { others += (others.empty() ? "" : ", ") + std::string(tr(name)); };
    const std::string keys = hotkey_keys(model, hotkey);
    for (u32 i = 0; i < LAUNCHER_HOTKEYS; i++)
        if (i != hotkey && shown_hotkeys(model) >> i & 1 && share_input(hotkey_keys(model, i), keys))
            add(launcher_hotkey_name(i));
    for (int player = 0; player < launcher_model_visible_player_count(model); player++) {
        if (model->settings.source[player] != SOURCE_KEYBOARD) continue;
        for (u32 row = 0; row < launcher_model_active_button_count(model, player); row++)
            if (share_input(model->key_labels[player][row], keys) ||
                share_input(model->alternate_key_labels[player][row], keys))
                add(model->profile->buttons[row]);
    }
    return others;
}

void draw_hotkey(LauncherModel* model, const LauncherTheme& theme, u32 hotkey, const char* prompt, float width) {
    const std::string others = other_uses(model, hotkey);
    const bool listening = model->capture.hotkey && model->capture.hotkey_index == hotkey;
    ImGui::PushID(int(hotkey));
    ImGui::PushStyleColor(ImGuiCol_Text, color(others.empty() ? theme.text : theme.warning));
    capture_button(model, text_or(hotkey_keys(model, hotkey).c_str(), "(unbound)"), listening, prompt, {width, 0},
                   [&] { launcher_model_begin_hk_capture(model, hotkey); });
    ImGui::PopStyleColor();
    if (!others.empty()) tooltip(fmt::format("Also bound to: {}", others).c_str());
    ImGui::PopID();
}

void panel_hotkeys_draw(LauncherModel* model, const LauncherTheme* theme) {
    constexpr float BUTTON = 130;
    begin_panel("hotkeys");
    eyebrow_tracked("HOTKEYS");
    const u32 shown = shown_hotkeys(model);
    float label_width = 0;
    for (u32 i = 0; i < LAUNCHER_HOTKEYS; i++)
        if (shown >> i & 1) label_width = std::max(label_width, ImGui::CalcTextSize(tr(launcher_hotkey_name(i))).x + 16);
    const float column = label_width + BUTTON + 2 * ImGui::GetStyle().CellPadding.x;
    const int columns = std::clamp(int(ImGui::GetContentRegionAvail().x / column), 1, 3);
    if (ImGui::BeginTable("hk", columns)) {
        for (u32 i = 0; i < LAUNCHER_HOTKEYS; i++) {
            if (!(shown >> i & 1)) continue;
            ImGui::TableNextColumn();
            ImGui::AlignTextToFramePadding();
            const float x = ImGui::GetCursorPosX();
            ImGui::TextColored(color(theme->faint), "%s", tr(launcher_hotkey_name(i)));
            ImGui::SameLine(0, 0);
            ImGui::SetCursorPosX(columns > 1 ? x + label_width : ImGui::GetContentRegionMax().x - BUTTON);
            draw_hotkey(model, *theme, i, "[ press... ]", BUTTON);
        }
        ImGui::EndTable();
    }
    draw_clearing_hint();
    if (g_pad_count && model->info.host_shortcut_count) muted_text("Gamepad shortcuts: see \"Configure\" on the first page.");
    end_panel();
}

// --- Name online ---

bool avail_identity(const LauncherModel* model) { return launcher_model_netplay_available(model); }

void panel_identity_draw(LauncherModel* model, const LauncherTheme* theme) {
    begin_panel("identity");
    eyebrow_tracked("ONLINE");
    row_label("Player name", *theme);
    ImGui::SetNextItemWidth(-1);
    ImGui::InputTextWithHint("##identity_name", tr("console default"), model->settings.player_name,
                             sizeof model->settings.player_name);
    tooltip("The name other players see online (the console nickname). Leave empty for the default.");
    end_panel();
}
