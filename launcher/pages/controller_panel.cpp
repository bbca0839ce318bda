#include "launcher/pages/controller_panel.h"

#include "config/names.h"
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/input.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <algorithm>
#include <fmt/core.h>
#include <span>

// --- Sources ---

namespace {

struct KnownPad {
    std::string guid, name;
    int id;     // 0 if it isn't connected
    int number; // number among the connected gamepads of this model, counted from 1
};

// Adds all connected gamepads with this GUID. If there is none, adds the unplugged one.
void add_pads(std::vector<KnownPad>& pads, const std::string& guid, const std::string& name, bool own_name = false) {
    constexpr size_t MOST = 32;
    const auto is_same = [&](const KnownPad& pad) { return pad.guid == guid; };
    if (guid.empty() || std::any_of(pads.begin(), pads.end(), is_same)) return;
    const auto add = [&](const std::string& shown, int id, int number) {
        if (pads.size() >= MOST) return;
        pads.push_back({guid, shown.empty() || shown == "Gamepad" ? "Controller" : shown, id, number});
    };
    int count = 0;
    for (const LauncherGamepadInfo& pad : std::span(g_pads, size_t(g_pad_count)))
        if (guid == pad.guid) add(own_name || !strcmp(pad.name, "Gamepad") ? name : pad.name, int(pad.id), ++count);
    if (!count) add(name, 0, 1);
}

std::vector<KnownPad> known_pads(const LauncherModel* model, int player) {
    std::vector<KnownPad> pads;
    char guid[40], name[64];
    const bool is_psx = !console_bindings(model); // other consoles only list connected gamepads
    for (int i = 0; is_psx && launcher_binds_psx_known_at(i, guid, sizeof guid, name, sizeof name); i++)
        add_pads(pads, guid, name, launcher_binds_psx_name_is_custom(guid));
    if (model->settings.source[player] == SOURCE_GAMEPAD)
        add_pads(pads, model->settings.guid[player], model->settings.pad_name[player]);
    for (int i = 0; i < g_pad_count; i++) add_pads(pads, g_pads[i].guid, g_pads[i].name);
    return pads;
}

bool is_used_by_other(const LauncherModel* model, const KnownPad& pad, int player) {
    const TovelLauncherCSettings& s = model->settings;
    for (int i = 0; i < launcher_model_visible_player_count(model); i++)
        if (i != player && s.source[i] == SOURCE_GAMEPAD && pad.guid == s.guid[i] && pad.id == s.pad_id[i]) return true;
    return false;
}

} // namespace

void draw_source_selectables(LauncherModel* model, int player) {
    const TovelLauncherCSettings& s = model->settings;
    const bool has_mouse = model->info.mouse_offered && player == 0, with_mouse = has_mouse && s.mouse_source;
    const struct {
        const char* label;
        int source;
        bool mouse, offered;
    } sources[] = {{"None", SOURCE_NONE, false, true},
                   {"Keyboard + Mouse", SOURCE_KEYBOARD, true, has_mouse},
                   {"Keyboard", SOURCE_KEYBOARD, false, true}};
    for (const auto& entry : sources) {
        const bool selected = s.source[player] == entry.source && (!entry.source || entry.mouse == with_mouse);
        if (!entry.offered || !combo_choice(tr(entry.label), selected)) continue;
        launcher_model_set_source(model, player, entry.source, 0, nullptr, nullptr);
        if (has_mouse) launcher_model_set_mouse_source(model, entry.mouse);
        launcher_binds_refresh(model);
    }
    const std::vector<KnownPad> pads = known_pads(model, player);
    if (pads.empty()) ImGui::TextDisabled("%s", tr("(no gamepad connected)"));
    for (const KnownPad& pad : pads) {
        const std::string number = pad.number > 1 ? fmt::format(" ({})", pad.number) : "";
        const std::string state = pad.id ? "" : std::string(" ") + tr("(disconnected)");
        const std::string label = fmt::format("{}{}{}##{}{}", pad.name, number, state, pad.guid, pad.number);
        const bool selected = s.source[player] == SOURCE_GAMEPAD && pad.guid == s.guid[player] && pad.id == s.pad_id[player];
        const auto flags = is_used_by_other(model, pad, player) ? ImGuiSelectableFlags_Disabled : 0;
        if (!combo_choice(label.c_str(), selected, flags)) continue;
        launcher_model_set_source(model, player, SOURCE_GAMEPAD, pad.id, pad.name.c_str(), pad.guid.c_str());
        launcher_binds_apply_psx_pad_profile(model, player);
        launcher_binds_apply_snes_pad_profile(model, player + 1);
        launcher_binds_refresh(model);
    }
}

// --- On the dashboard ---

// Returns whether the game starts with a digital pad. Unless the player has chosen a mode, a pad is digital until the game
// turns on its sticks.
static bool starts_digital(const LauncherModel* model, int player) {
    const i32 type = model->settings.pad_type[player];
    return type == PLAYER_DIGITAL || (type == PLAYER_BY_GAME && model->info.pad_modes_offered);
}

static const LauncherTexture& pad_picture(const LauncherModel* model, int player) {
    if (!g_pictures.pad_analog.id) return g_pictures.pad;
    return starts_digital(model, player) ? g_pictures.pad_digital : g_pictures.pad_analog;
}

static void draw_pad_modes(LauncherModel* model, int player) {
    static constexpr const char* modes[] = {"Analog", "D-Pad"};
    const float width = (ImGui::GetContentRegionAvail().x - 4) / 2;
    for (int mode = 1; mode <= 2; mode++) {
        const bool current = starts_digital(model, player) == (mode == PLAYER_DIGITAL);
        if (marked_button(current, tr(modes[mode - 1]), {width, 28})) launcher_model_set_pad_mode(model, player, mode);
        if (mode == PLAYER_DIGITAL && model->settings.pad_type[player] == PLAYER_BY_GAME)
            tooltip("As on a console: games that support the sticks turn them on.");
        if (mode == 1) ImGui::SameLine(0, 4);
    }
}

static void draw_player_panel(LauncherModel* model, const LauncherTheme& theme, int player) {
    begin_panel(fmt::format("player{}", player).c_str());
    eyebrow_tracked(fmt::format("{} {}", tr("PLAYER"), player + 1).c_str());
    const LauncherTexture& picture = pad_picture(model, player);
    if (picture.id) {
        constexpr float WIDTH = 220, HEIGHT = 143;
        ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::max((ImGui::GetContentRegionAvail().x - WIDTH) / 2, 0.f));
        image_fit(picture, WIDTH, HEIGHT);
        gap(6);
    }
    if (model->info.pad_modes_offered && player < 2) draw_pad_modes(model, player);
    ImGui::SetNextItemWidth(-1);
    if (ImGui::BeginCombo("##src", tr(launcher_model_player_src_label(model, player).c_str()))) {
        draw_source_selectables(model, player);
        ImGui::EndCombo();
    }
    gap(4);
    const float half = (ImGui::GetContentRegionAvail().x - theme.gap) / 2;
    if (ImGui::Button(tr("Configure"), {half, 32})) launcher_model_open_config(model, player);
    ImGui::SameLine(0, theme.gap);
    const i32 source = model->settings.source[player];
    const bool is_there = source == SOURCE_KEYBOARD || (source == SOURCE_GAMEPAD && model->settings.pad_id[player]);
    const char* state = tr(is_there ? "connected" : source == SOURCE_GAMEPAD ? "disconnected" : "not assigned");
    const ThemeColor& ink = is_there ? theme.good : theme.faint;
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::max((half - 18 - ImGui::CalcTextSize(state).x) / 2, 0.f));
    const ImVec2 at = ImGui::GetCursorScreenPos(), center = {at.x + 5, at.y + 16};
    if (is_there)
        ImGui::GetWindowDrawList()->AddCircleFilled(center, 5, packed(ink));
    else
        ImGui::GetWindowDrawList()->AddCircle(center, 5, packed(ink), 0, 1.5f);
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + 18);
    ImGui::SetCursorPosY(ImGui::GetCursorPosY() + (32 - ImGui::GetFrameHeight()) / 2);
    ImGui::TextColored(color(ink), "%s", state);
    end_panel();
}

void panel_controller_draw(LauncherModel* model, const LauncherTheme* theme) {
    static int s_player_tab;
    const int players = launcher_model_visible_player_count(model);
    if (s_player_tab >= players) s_player_tab = 0;
    const float width = std::min(120.f, (ImGui::GetContentRegionAvail().x - 4 * float(players - 1)) / float(players));
    for (int player = 0; players > 1 && player < players; player++) {
        const bool current = player == s_player_tab;
        ImGui::PushStyleColor(ImGuiCol_Text, color(current                          ? theme->on_accent
                                                   : model->settings.source[player] ? theme->text
                                                                                    : theme->faint));
        const std::string label = width < 80 ? fmt::format("P{}###ptab{}", player + 1, player)
                                             : fmt::format("{} {}###ptab{}", tr("PLAYER"), player + 1, player);
        if (marked_button(current, label.c_str(), {width, 30})) s_player_tab = player;
        ImGui::PopStyleColor();
        if (player < players - 1) ImGui::SameLine(0, 4);
    }
    draw_player_panel(model, *theme, s_player_tab);
}
