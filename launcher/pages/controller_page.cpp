// The page of one player's controller: where its input comes from, and what each of its buttons is bound to.
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/input.h"
#include "launcher/pages/controller_panel.h"
#include "launcher/pages/focus.h"
#include "launcher/pages/front_end.h"
#include "launcher/pages/imgui_input.h"
#include "launcher/pages/settings_page.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <algorithm>
#include <fmt/core.h>

static bool s_is_saved;       // whether the last "Save Profile" succeeded
static double s_notice_until; // time at which the message about saving disappears

static const char* button_name(const LauncherModel* model, u32 row) {
    return row < model->profile->button_count ? model->profile->buttons[row] : "?";
}

// --- Source ---

static bool has_known_pad(const LauncherModel* model) {
    const int player = model->config_player;
    return model->settings.source[player] == SOURCE_GAMEPAD && has_text(model->settings.guid[player]);
}

static void draw_rename(LauncherModel* model, bool open) {
    static char s_name[64];
    if (open) {
        copy_text(s_name, model->settings.pad_name[model->config_player]);
        ImGui::OpenPopup("Rename Gamepad");
    }
    ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Appearing, {0.5f, 0.5f});
    if (!ImGui::BeginPopupModal("Rename Gamepad", nullptr, ImGuiWindowFlags_AlwaysAutoResize)) return;
    ImGui::TextUnformatted(tr("Display name for this gamepad:"));
    ImGui::SetNextItemWidth(320);
    if (ImGui::IsWindowAppearing()) ImGui::SetKeyboardFocusHere();
    const bool entered =
        ImGui::InputText("##rename_pad", s_name, sizeof s_name, ImGuiInputTextFlags_EnterReturnsTrue) && s_name[0];
    const bool canceled = leave_button("Cancel", {120, 0});
    ImGui::SameLine();
    const bool confirmed = button_if(s_name[0], tr("OK"), {120, 0}) || entered;
    if (confirmed) console_gamepads(model)->rename(model, model->config_player + 1, s_name);
    if (confirmed || canceled) ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
}

static void draw_source(LauncherModel* model, const LauncherTheme& theme) {
    const int player = model->config_player;
    begin_panel("cfg_src");
    ImGui::TextColored(color(theme.accent), "%s %d", tr("CONTROLLER - PLAYER"), player + 1);
    row_label("Input source", theme);
    ImGui::SetNextItemWidth(200);
    if (ImGui::BeginCombo("##csrc", tr(launcher_model_player_src_label(model, player).c_str()))) {
        draw_source_selectables(model, player);
        ImGui::EndCombo();
    }
    ImGui::SameLine();
    const bool is_kept = has_known_pad(model) && console_gamepads(model);
    draw_rename(model, button_if(is_kept, tr("Rename Gamepad")));
    const float delete_width = button_width("Delete Gamepad", 130);
    align_right(delete_width);
    if (button_if(is_kept, tr("Delete Gamepad"), {delete_width, 0})) model->confirm_delete_gamepad = true;

    int deadzone = std::clamp(model->settings.deadzone[player], 0, 100);
    row_label("Deadzone", theme);
    ImGui::SetNextItemWidth(240);
    if (ImGui::SliderInt("##dz", &deadzone, 0, deadzone < 51 ? 50 : 100, "%d%%", ImGuiSliderFlags_AlwaysClamp))
        launcher_model_set_deadzone(model, player, deadzone);
    end_panel();
}

// --- Bindings ---

// Ignores buttons that are held when a capture starts until they are released. They were pressed to start the capture.
static void wait_for_release(LauncherModel* model) {
    LauncherCapture& capture = model->capture;
    capture.wait_for_release = capture.active && capture.pad;
}

static bool captures(const LauncherModel* model, bool pad) {
    return model->capture.active && !model->capture.assist && model->capture.pad == pad;
}

// Shows the hint next to the waiting button, because the end of these long pages may be out of sight.
static void draw_hint_beside(const LauncherModel* model, ImVec2 from, ImVec2 to) {
    constexpr float GAP = 4, HEIGHT = 80;
    const bool below = to.y + HEIGHT < ImGui::GetIO().DisplaySize.y;
    ImGui::SetNextWindowPos({to.x, below ? to.y + GAP : from.y - GAP}, ImGuiCond_Always, {1, below ? 0.f : 1.f});
    ImGui::BeginTooltip();
    draw_listening_hint(model, *g_th);
    ImGui::EndTooltip();
}

void capture_button(LauncherModel* model, const char* label, bool listening, const char* prompt, ImVec2 size,
                    const std::function<void()>& listen) {
    std::string shown = listening ? tr(prompt) : label;
    if (shown.ends_with('#')) shown += ' ';                                            // separates this # from the ###
    const bool pressed = marked_button(listening, (shown + "###input").c_str(), size); // keeps the focus when the label changes
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    LauncherCapture& capture = model->capture;
    if (listening) capture.left = from.x, capture.top = from.y, capture.right = to.x, capture.bottom = to.y;
    if (listening && (!capture.active || capture.assist)) draw_hint_beside(model, from, to);
    const bool clears = !capture.any() && ((ImGui::IsItemHovered() && ImGui::IsMouseReleased(ImGuiMouseButton_Right)) ||
                                           (focus_is_here() && imgui_input_clears()));
    if (pressed || clears) listen();
    if (clears) capture_unbind(model);
}

void draw_clearing_hint() {
    if (g_pad_count) muted_text("On a gamepad, X (Square) clears a binding.");
}

void draw_listening_hint(const LauncherModel* model, const LauncherTheme& theme, const char* what, const char* more) {
    const LauncherCapture& capture = model->capture;
    ImGui::TextColored(color(theme.warning), "%s (Esc cancels, Backspace unbinds)%s", what, more);
    if (!g_pad_count) return;
    muted_text(!capture.pad      ? "On a gamepad, B (Circle) cancels."
               : capture.map_all ? "Wait 5 seconds to skip this button. Hold the last button for 2 seconds to finish."
                                 : "Wait 5 seconds to keep the current binding.");
}

constexpr float PAD_BUTTON = 176;

// Returns a label for inputs like "dpup, lefty-".
static std::string pad_binding_label(const std::string& inputs) {
    std::string label;
    for (size_t at = 0; at < inputs.size();) {
        const size_t end = std::min(inputs.find(", ", at), inputs.size());
        label += (at ? ", " : "") + pad_input_label(inputs.substr(at, end - at));
        at = end + 2;
    }
    return label;
}

bool share_input(const std::string& labels, const std::string& others) {
    if (labels.empty() || labels == "(unbound)") return false;
    for (size_t at = 0, end; at < labels.size(); at = end + 2) {
        end = std::min(labels.find(", ", at), labels.size());
        if ((", " + others + ", ").find(", " + labels.substr(at, end - at) + ", ") != others.npos) return true;
    }
    return false;
}

static std::string other_pad_uses(const LauncherModel* model, u32 row, const std::string& label) {
    std::string uses;
    for (u32 other = 0; other < launcher_model_active_button_count(model, model->config_player); other++)
        if (other != row && share_input(label, pad_binding_label(model->pad_labels[model->config_player][other])))
            uses += (uses.empty() ? "" : ", ") + std::string(button_name(model, other));
    return uses;
}

static void draw_pad_binding(LauncherModel* model, const LauncherTheme& theme, u32 row) {
    const std::string label = pad_binding_label(model->pad_labels[model->config_player][row]);
    const std::string others = other_pad_uses(model, row, label);
    const bool listening = captures(model, true) && model->capture.target == row;
    const char* prompt = model->capture.wait_for_release ? "[ release button... ]" : "[ press a button... ]";
    ImGui::PushStyleColor(ImGuiCol_Text, color(others.empty() ? theme.text : theme.warning));
    capture_button(model, label.empty() ? "(unbound)" : label.c_str(), listening, prompt, {PAD_BUTTON, 0}, [&] {
        launcher_model_cancel_capture(model);
        launcher_model_begin_pad_capture(model, row);
        wait_for_release(model);
    });
    ImGui::PopStyleColor();
    if (!others.empty())
        tooltip(fmt::format("{}\nAlso bound to: {}", label, others).c_str());
    else if (ImGui::CalcTextSize(label.c_str()).x > PAD_BUTTON) // the label is too long for the button
        tooltip(label.c_str());
}

static std::string other_uses(const LauncherModel* model, u32 row, u32 slot, const std::string& label) {
    const int player = model->config_player;
    std::string uses;
    for (u32 other = 0; other < model->profile->button_count; other++)
        for (u32 other_slot = 0; other_slot < 2; other_slot++) {
            const auto& labels = other_slot ? model->alternate_key_labels : model->key_labels;
            if (labels[player][other] != label || (other == row && other_slot == slot)) continue;
            uses += (uses.empty() ? "" : ", ") + std::string(button_name(model, other));
        }
    for (u32 hotkey = 0; hotkey < LAUNCHER_HOTKEYS; hotkey++) {
        if (!(shown_hotkeys(model) >> hotkey & 1) || !share_input(label, hotkey_keys(model, hotkey))) continue;
        uses += (uses.empty() ? "" : ", ") + std::string(tr(launcher_hotkey_name(hotkey)));
    }
    return uses;
}

static void draw_key_binding(LauncherModel* model, const LauncherTheme& theme, u32 row, u32 slot, float width) {
    const int player = model->config_player;
    const std::string label = (slot ? model->alternate_key_labels : model->key_labels)[player][row];
    const bool bound = !label.empty() && label != "(unbound)";
    const std::string others = bound ? other_uses(model, row, slot, label) : "";
    const bool listening = captures(model, false) && model->capture.target == row && model->capture.slot == slot;
    const ThemeColor& ink = !others.empty() ? theme.warning : bound ? theme.text : theme.faint;
    ImGui::PushID(int(slot));
    ImGui::PushStyleColor(ImGuiCol_Text, color(ink));
    const char* shown = bound ? label.c_str() : slot ? "-" : "(unbound)";
    capture_button(model, shown, listening, "[ press... ]", {width, 0}, [&] {
        launcher_model_cancel_capture(model);
        launcher_model_begin_capture_slot(model, row, slot);
    });
    ImGui::PopStyleColor();
    if (!listening)
        tooltip(fmt::format("{} bind: {}{}{}\nClick to rebind (key or mouse button), right-click to clear",
                            slot ? "Alternate" : "Primary", bound ? label : "(unbound)",
                            others.empty() ? "" : "\nAlso bound to: ", others)
                    .c_str());
    ImGui::PopID();
}

static void draw_grid(LauncherModel* model, const LauncherTheme& theme, bool pad) {
    constexpr float BETWEEN = 6;
    const u32 count = launcher_model_active_button_count(model, model->config_player);
    float label_width = 90;
    for (u32 i = 0; i < count; i++) label_width = std::max(label_width, ImGui::CalcTextSize(tr(button_name(model, i))).x + 20);
    const float room = ImGui::GetContentRegionAvail().x, least_key = button_width("(unbound)", 0);
    const float needed = label_width + 8 + (pad ? PAD_BUTTON : 2 * least_key + BETWEEN);
    const u32 columns = u32(std::clamp(room / needed, 1.f, 3.f)), rows = (count + columns - 1) / columns;
    const float key_width = std::clamp((room / float(columns) - label_width - BETWEEN - 16) / 2, least_key, 112.f);
    if (!ImGui::BeginTable(pad ? "psx_pad_binds" : "psx_key_binds", int(columns), ImGuiTableFlags_SizingFixedFit)) return;
    for (u32 line = 0; line < rows; line++) {
        ImGui::TableNextRow();
        for (u32 column = 0; column < columns; column++) {
            const u32 place = column * rows + line;
            ImGui::TableNextColumn();
            if (place >= count) continue;
            const u32 row = model->profile->bind_order ? model->profile->bind_order[place] : place;
            ImGui::PushID(int(row));
            ImGui::AlignTextToFramePadding();
            const float x = ImGui::GetCursorPosX();
            ImGui::TextColored(color(theme.faint), "%s", tr(button_name(model, row)));
            ImGui::SameLine(0, 0);
            ImGui::SetCursorPosX(x + label_width);
            if (pad) {
                draw_pad_binding(model, theme, row);
            } else {
                draw_key_binding(model, theme, row, 0, key_width);
                ImGui::SameLine(0, BETWEEN);
                if (model->profile->key_slots > 1) draw_key_binding(model, theme, row, 1, key_width);
            }
            ImGui::PopID();
        }
    }
    ImGui::EndTable();
}

static void draw_capture_hint(const LauncherModel* model, const LauncherTheme& theme, bool pad) {
    if (!captures(model, pad)) return;
    const LauncherCapture& capture = model->capture;
    const char* all = capture.map_all ? " — Map All" : "";
    const char* name = button_name(model, capture.target);
    const std::string what = !pad
                                 ? fmt::format("Map {} to {}", capture.slot ? "an alternate key / mouse button" : "a key", name)
                             : capture.wait_for_release ? "Release Button"
                                                        : fmt::format("Map an input to {}", name);
    ImGui::PushTextWrapPos(0);
    draw_listening_hint(model, theme, what.c_str(), all);
    ImGui::PopTextWrapPos();
}

static void draw_bindings(LauncherModel* model, const LauncherTheme& theme) {
    constexpr double NOTICE_SECONDS = 2.5;
    const int number = model->config_player + 1;
    const bool pad = has_known_pad(model) && binds_gamepads(model);
    begin_panel("cfg_binds");
    ImGui::TextColored(color(theme.accent), pad ? "GAMEPAD BINDINGS - PLAYER %d" : "KEYBOARD BINDINGS - PLAYER %d", number);
    constexpr float BETWEEN = 16;
    const char* hint = tr(pad ? "(yellow = bound more than once; a stick's directions press buttons in D-Pad mode only)"
                              : "(click to rebind, right-click to clear; yellow = bound more than once)");
    const float room = ImGui::GetContentRegionAvail().x - ImGui::GetItemRectSize().x - BETWEEN;
    if (ImGui::CalcTextSize(hint).x < room) ImGui::SameLine(0, BETWEEN);
    wrapped_text(hint, theme.faint);
    draw_grid(model, theme, pad);
    if (ImGui::Button(tr(model->profile->bind_order ? "Map All Bindings" : "Auto Map All"))) {
        launcher_model_begin_map_all(model);
        wait_for_release(model);
    }
    ImGui::SameLine();
    if (ImGui::Button(tr("Reset to Defaults"))) launcher_binds_reset_player(model, number);
    const ConsoleGamepads* gamepads = pad ? console_gamepads(model) : nullptr;
    const bool has_psx_keys = !pad && !console_bindings(model); // other consoles' keys are saved as they change
    if (gamepads || has_psx_keys) {
        const float save_width = button_width("Save Profile", 120);
        align_right(save_width);
        if (ImGui::Button(tr("Save Profile"), {save_width, 0})) {
            s_is_saved = (gamepads ? gamepads->save : launcher_binds_save_psx_keyboard)(model, number);
            s_notice_until = ImGui::GetTime() + NOTICE_SECONDS;
        }
    }
    draw_capture_hint(model, theme, pad);
    if (!model->capture.any()) draw_clearing_hint();
    if (ImGui::GetTime() < s_notice_until)
        ImGui::TextColored(color(s_is_saved ? theme.accent : theme.warning), "%s",
                           tr(s_is_saved ? "Input Profile Saved!" : "Input Profile Not Saved!"));
    end_panel();
}

void panel_controller_config_draw(LauncherModel* model, const LauncherTheme* theme) {
    draw_source(model, *theme);
    draw_controller_extras(model, *theme);
    draw_bindings(model, *theme);
    draw_shortcuts(model, *theme);
}
