#include "launcher/pages/questions.h"

#include "launcher/consoles/other_bindings.h"
#include "launcher/consoles/settings_file.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <span>

namespace {

struct Answer {
    const char* label;
    float width;
    void (*act)(LauncherModel* model);
    bool (*enabled)(const LauncherModel* model) = nullptr;
};
enum class Tone { text, muted, warning };
struct Paragraph {
    Tone tone;
    const char* text;
};

const ThemeColor& tone_color(Tone tone, const LauncherTheme& theme) {
    return tone == Tone::muted ? theme.faint : tone == Tone::warning ? BAD_COLOR : theme.text;
}

void ask(const char* title, bool open, LauncherModel* model, const LauncherTheme& theme, float width,
         std::span<const Paragraph> paragraphs, std::span<const Answer> answers) {
    if (open && !ImGui::IsPopupOpen(title)) ImGui::OpenPopup(title);
    ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
    if (!ImGui::BeginPopupModal(title, nullptr, ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoMove)) return;
    if (!open) ImGui::CloseCurrentPopup();
    for (const Paragraph& paragraph : paragraphs) {
        if (!has_text(paragraph.text)) continue;
        wrapped_text(tr(paragraph.text), tone_color(paragraph.tone, theme), width);
        ImGui::Spacing();
    }
    const bool escapes = escape_pressed();
    for (const Answer& answer : answers) {
        if (button_if(!answer.enabled || answer.enabled(model), tr(answer.label), {answer.width, 32}) ||
            (escapes && !strcmp(answer.label, "Cancel")))
            answer.act(model);
        if (&answer != &answers.back()) ImGui::SameLine();
    }
    ImGui::EndPopup();
}

bool can_build_bios(const LauncherModel* model) {
    return launcher_model_bios_prepare_available(model) ||
           (!model->game.path.empty() && (model->info.prepare_disc || model->info.prepare_disc_with_progress));
}

void use_openbios(LauncherModel* model) {
    launcher_model_bios_confirm_cancel(model);
    launcher_model_request_bios_path(model, "");
}

void ask_about_bios(LauncherModel* model, const LauncherTheme& theme) {
    const bool prepares = launcher_model_bios_prepare_available(model);
    const char* build = prepares ? launcher_model_bios_prepare_button(model) : "Generate & rebuild…";
    const std::string chosen = text_or(model->settings.bios_path, "OpenBIOS");
    const std::string selected = "Selected: " + chosen, current = "Current selection: " + chosen;

    const Paragraph change[] = {
        {Tone::text, prepares ? launcher_model_bios_prepare_note(model)
                              : "This retail BIOS is not compiled into the current build yet. Generate & rebuild will emit "
                                "its BIOS C and rebuild the game binary with your current disc and toolchain. OpenBIOS "
                                "switches never need this — use Use OpenBIOS instead."},
        {Tone::muted, selected.c_str()},
        {Tone::warning, model->bios.message.c_str()}};
    const Answer change_answers[] = {{build, 200, launcher_model_bios_confirm_accept, can_build_bios},
                                     {"Use OpenBIOS", 130, use_openbios},
                                     {"Cancel", 100, launcher_model_bios_confirm_cancel}};
    ask("Switch BIOS?", model->bios.change_pending, model, theme, 420, change, change_answers);

    const Paragraph blocked[] = {
        {Tone::text, prepares ? launcher_model_bios_prepare_note(model)
                              : "The selected retail BIOS is not compiled into this build. Generate & rebuild with it (same "
                                "disc and toolchain), switch to OpenBIOS to Play without rebuilding, or cancel and keep the "
                                "current selection."},
        {Tone::muted, current.c_str()},
        {Tone::warning, model->bios.message.c_str()}};
    const Answer blocked_answers[] = {{build, 200, launcher_model_bios_play_generate, can_build_bios},
                                      {"Use OpenBIOS", 130, launcher_model_bios_play_use_openbios},
                                      {"Cancel", 100, launcher_model_bios_play_cancel}};
    ask("BIOS not ready to Play", model->bios.play_prompt, model, theme, 440, blocked, blocked_answers);
}

void ask_about_builds(LauncherModel* model, const LauncherTheme& theme) {
    static constexpr Paragraph films[] = {
        {Tone::text, "This will rebuild an instrumented binary, run the intro FMV in PGO training mode (video window open — do "
                     "not close or interact with it), then rebuild the game with those profiles. Existing generated C is "
                     "reused; the setup wizard is not run."},
        {Tone::warning, "Expect several minutes. Keep this launcher open until training finishes, then the optimized binary "
                        "relaunches."},
        {Tone::muted, "Each peer may run this independently for rollback netplay. Digests must still match."}};
    static constexpr Answer films_answers[] = {{"Start training", 160, launcher_model_pgo_confirm_accept},
                                               {"Cancel", 100, launcher_model_pgo_confirm_cancel}};
    ask("Optimize FMV Playback?", model->confirm_pgo, model, theme, 460, films, films_answers);

    static constexpr Paragraph timing[] = {
        {Tone::text, "This regenerates game C from game.toml (including load_charge_batch for VLC leaves), then rebuilds. It "
                     "does not disable load-delay and does not run PGO training."},
        {Tone::warning, "Expect a few minutes for generate + rebuild. The launcher will relaunch the new binary when done."},
        {Tone::muted, "Both peers need the same load_charge_batch setting for matching rollback digests."}};
    static constexpr Answer timing_answers[] = {{"Generate & rebuild", 180, launcher_model_fmv_timing_confirm_accept},
                                                {"Cancel", 100, launcher_model_fmv_timing_confirm_cancel}};
    ask("Apply FMV Timing Opt?", model->confirm_fmv_timing, model, theme, 460, timing, timing_answers);
}

void ask_about_gamepad(LauncherModel* model, const LauncherTheme& theme) {
    const std::string name = model->settings.pad_name[model->config_player];
    const Paragraph text[] = {
        {Tone::text, "The name and all bindings of this gamepad will be deleted. Its player will use the keyboard."},
        {Tone::muted, name.c_str()}};
    static constexpr Answer answers[] = {{"Cancel", 120, [](LauncherModel* m) { m->confirm_delete_gamepad = false; }},
                                         {"Delete Gamepad", 150, [](LauncherModel* m) {
                                              console_gamepads(m)->remove(m, m->config_player + 1);
                                              m->confirm_delete_gamepad = false;
                                          }}};
    ask("Delete this gamepad?", model->confirm_delete_gamepad, model, theme, 420, text, answers);
}

} // namespace

void draw_questions(LauncherModel* model, const LauncherTheme& theme) {
    ask_about_bios(model, theme);
    ask_about_builds(model, theme);
    ask_about_gamepad(model, theme);

    const Paragraph skip[] = {
        {Tone::text, launcher_settings_supported(&model->info)
                         ? "The launcher will no longer appear - the game boots straight in. Run with \"--launcher\" or "
                           "set \"SkipLauncher = 0\" in config.ini to bring it back."
                         : "The launcher will no longer appear - the game boots straight in. To come back here, press "
                           "Escape in the game, or Select and the left stick on a gamepad, and choose \"Return to "
                           "launcher\". Or run with \"--launcher\" or set \"skip_launcher = false\" in settings.toml."}};
    static constexpr Answer skip_answers[] = {{"Cancel", 120, launcher_model_skip_cancel},
                                              {"Skip on Boot", 140, launcher_model_skip_confirm}};
    ask("Skip the launcher on boot?", model->confirm_skip_launcher, model, theme, 420, skip, skip_answers);

    static constexpr Paragraph defaults[] = {{Tone::text, "This resets display, audio, controller, and launcher choices. Your "
                                                          "selected ROM, SRAM, and save states are not changed."}};
    static constexpr Answer defaults_answers[] = {{"Cancel", 120, launcher_model_cancel_restore_defaults},
                                                  {"Restore Defaults", 150, launcher_model_restore_defaults}};
    ask("Restore default settings?", model->confirm_restore_defaults, model, theme, 420, defaults, defaults_answers);
}
