#include "launcher/pages/setup_wizard.h"

#include "launcher/pages/game_panel.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <algorithm>
#include <fmt/core.h>

static void heading(const LauncherTheme& theme, const std::string& title, const std::string& body) {
    ImGui::TextColored(color(theme.accent), "%s", title.c_str());
    wrapped_text(body, theme.text);
    gap(10);
}

static void draw_messages(const LauncherModel* model, const LauncherTheme& theme) {
    if (!model->status.empty()) wrapped_text(model->status, theme.note);
    if (!model->error.empty()) wrapped_text(model->error, theme.warning);
}

// --- Build tools ---

static const char* about_tools(const LauncherModel* model, bool update) {
    if (update)
        return "found a newer portable cmake/clang pack. Update now (recommended), keep your current install "
               "for this session, or install from an offline zip.";
    if (model->setup.toolchain_ready) return "builds game sources on your machine. The build tools for it are installed.";
    if (model->info.toolchain_update_available)
        return "builds game sources on your machine. Install the portable cmake/clang pack (cmake-clang-v1), "
               "or provide a matching zip for offline setup.";
    return "builds game sources on your machine. Install cmake and a C++ compiler with your system's packages, or provide a "
           "portable cmake/clang pack (cmake-clang-v1) as a zip.";
}

static void draw_tools_source(LauncherModel* model, const LauncherTheme& theme, bool update) {
    LauncherSetup& setup = model->setup;
    ImGui::TextUnformatted(tr("1. Portable toolchain"));
    if (model->info.toolchain_update_available) {
        ImGui::Checkbox(tr(update ? "Download toolchain update##tc" : "Download latest portable toolchain##tc"),
                        &setup.automatic_download);
        wrapped_text(tr("Automatic download pulls the latest cmake-clang-v1 release and caches it for reuse "
                        "across titles. Uncheck to browse a local zip instead, for offline machines."),
                     theme.faint);
    }
    if (!setup.installed_version.empty())
        muted_text(fmt::format("Installed: {}   Latest: {}", setup.installed_version, setup.latest_version).c_str());
    if (setup.automatic_download) return;
    row_label("Toolchain zip", theme);
    ImGui::TextUnformatted(setup.archive.empty() ? tr("(none selected)") : elide_left(setup.archive, 400).c_str());
    if (ImGui::Button(tr("Browse zip…##tc")))
        ui_pick(model, {PickKind::open_file,
                        "Select cmake-clang-v1 toolchain zip",
                        {"*.zip"},
                        "Toolchain zip archives",
                        "",
                        true,
                        [model](const char* path) {
                            if (!path) return;
                            model->setup.archive = path;
                            model->error.clear();
                        }});
}

static void draw_tools_page(LauncherModel* model, const LauncherTheme& theme) {
    const LauncherSetup& setup = model->setup;
    const bool update = setup.update_available && !setup.keep_current;
    heading(theme, update ? "Toolchain update" : "Build tools",
            fmt::format("{} {}", model->info.title, about_tools(model, update)));
    if (update || !setup.toolchain_ready) draw_tools_source(model, theme, update);
    draw_messages(model, theme);
    gap(14);
    const bool can_advance = launcher_model_can_advance_toolchain(model);
    if (button_if(can_advance, tr(update ? "Update##tc_next" : "Next##tc_next"), {100, 34}))
        launcher_model_start_ensure_toolchain(model);
    if (!can_advance) tooltip("Enable automatic download or select a toolchain zip");
    ImGui::SameLine();
    if (update) {
        if (ImGui::Button(tr("Skip for now##tc_skip"), {130, 34})) launcher_model_skip_toolchain_update(model);
        tooltip("Keep the installed toolchain for this session.");
        ImGui::SameLine();
    }
    if (ImGui::Button(tr("Quit"), {100, 34})) model->action = ACTION_QUIT;
}

// --- BIOS and disc ---

// Returns whether there is a built-in BIOS. For other consoles, players need a BIOS image of their own.
static bool has_openbios(const LauncherModel* model) { return model->profile->disc_media; }

static void draw_media_heading(const LauncherModel* model, const LauncherTheme& theme) {
    const char *title = model->info.title, *noun = model->info.media_noun;
    const bool bios = launcher_model_bios_applies(model);
    if (launcher_model_setup_needs_bios_regen(model)) {
        if (launcher_model_bios_prepare_available(model))
            return heading(theme, launcher_model_bios_prepare_title(model), launcher_model_bios_prepare_note(model));
        return heading(
            theme, "Rebuild required for this BIOS",
            fmt::format("{} was built against a different BIOS. Keep your selection below and choose Generate & rebuild to "
                        "compile this one in (you need a disc image for that), or switch back to OpenBIOS to play now.",
                        title));
    }
    const bool needs_bios = bios && !has_openbios(model);
    if (launcher_model_setup_media_confirm_only(model))
        return heading(theme, fmt::format("Confirm {}{}", bios ? "BIOS and " : "", noun),
                       fmt::format("This build is already generated. {} so {} can launch.",
                                   needs_bios ? "Select a BIOS image and a game"
                                   : bios     ? "Select a PlayStation BIOS (or keep OpenBIOS) and a disc image"
                                              : "Confirm a playable disc image",
                                   title));
    heading(theme, "Setup required",
            fmt::format("{} needs a {}{} to launch. You must legally own the dumps.", title,
                        needs_bios ? "BIOS image and a " : "", has_openbios(model) ? lowered(noun) : noun));
}

void draw_bios_build(LauncherModel* model, const LauncherTheme& theme) {
    if (!launcher_model_setup_needs_bios_regen(model)) return;
    const char* blocker = launcher_model_setup_bios_regen_blocker(model);
    const bool prepares = launcher_model_bios_prepare_available(model);
    if (blocker) wrapped_text(tr(blocker), theme.warning);
    if (button_if(!blocker, tr(prepares ? launcher_model_bios_prepare_button(model) : "Generate & rebuild")))
        launcher_model_setup_start_bios_regen(model);
}

static void draw_needed(const LauncherTheme& theme) {
    muted_text("(none selected)");
    ImGui::SameLine();
    ImGui::TextColored(color(theme.warning), "%s", tr("Needed"));
}

static void draw_required_bios(LauncherModel* model, const LauncherTheme& theme) {
    const std::string path = model->settings.bios_path, name = text_or(model->info.bios_name, "BIOS");
    ImGui::Text("1. %s (required)", name.c_str());
    if (path.empty() && !model->bios.accepted)
        draw_needed(theme);
    else
        muted_text(path.empty() ? "Found automatically" : elide_left(path, ImGui::GetContentRegionAvail().x).c_str());
    if (!model->bios.message.empty()) wrapped_text(model->bios.message, model->bios.accepted ? theme.faint : theme.warning);
    if (ImGui::Button(tr("Browse BIOS##setup"))) request_bios_picker(model, fmt::format("Select {}", name).c_str(), true);
    gap(10);
}

static void draw_bios_section(LauncherModel* model, const LauncherTheme& theme) {
    if (!has_openbios(model)) return draw_required_bios(model, theme);
    const std::string path = model->settings.bios_path;
    ImGui::TextUnformatted(tr("1. PlayStation BIOS (optional)"));
    wrapped_text(path.empty() ? "OpenBIOS" : elide_left(path, ImGui::GetContentRegionAvail().x), theme.faint);
    wrapped_text(tr("Optional — OpenBIOS is used unless you browse for a retail dump (exactly 512 KB)."), theme.faint);
    if (ImGui::Button(tr("Browse BIOS##setup"))) request_bios_picker(model, "Select PlayStation BIOS (SCPH1001.BIN)", true);
    ImGui::SameLine();
    if (button_if(!path.empty(), tr("Use OpenBIOS##setup"))) launcher_model_request_bios_path(model, "");
    tooltip(path.empty() ? "OpenBIOS is already selected." : "Switch to bundled OpenBIOS (no rebuild).");
    draw_bios_build(model, theme);
    gap(10);
}

static void draw_disc_list(LauncherModel* model, const LauncherTheme& theme) {
    const int count = launcher_model_disc_count(model);
    muted_text(
        fmt::format("{} of {} located - all discs are required.", launcher_model_discs_ready_count(model), count).c_str());
    begin_panel("##setup_discs");
    for (int slot = 0; slot < count; slot++) {
        ImGui::PushID(slot);
        const bool ready = launcher_model_disc_ready(model, slot);
        state_mark(ready, theme);
        ImGui::SameLine();
        ImGui::TextUnformatted(launcher_model_disc_label(model, slot).c_str());
        ImGui::SameLine();
        const float room = ImGui::GetContentRegionAvail().x - 100;
        muted_text(ready ? elide_left(launcher_model_disc_path(model, slot), room).c_str() : "(not selected)");
        tooltip(fmt::format("Look for a file named:\n{}", launcher_model_disc_suggested_name(model, slot)).c_str());
        align_right(88);
        if (ImGui::Button(tr("Browse"), {88, 0}))
            request_disc_slot_picker(
                model, slot, fmt::format("Select {} (.cue/.bin/.car/.chd)", launcher_model_disc_label(model, slot)).c_str(),
                model->profile->rom_patterns, true);
        ImGui::PopID();
    }
    end_panel();
    if (!ImGui::Button(tr("Find other discs"))) return;
    const int found = launcher_model_autofill_sibling_discs(model);
    model->status = found ? fmt::format("Located {} more disc image(s).", found)
                    : launcher_model_discs_ready_count(model)
                        ? "No sibling disc images found next to the one you picked -- browse for them."
                        : "Pick one disc first, then this looks for the rest.";
}

static void draw_disc(LauncherModel* model, const LauncherTheme& theme) {
    const char* noun = model->info.media_noun;
    const std::string& path = model->game.path;
    if (model->profile->disc_media)
        wrapped_text(tr("Select a .cue sheet with its track files beside it, or a .chd. A single .bin or .iso holds "
                        "only the first track."),
                     theme.faint);
    if (path.empty())
        draw_needed(theme);
    else
        wrapped_text(elide_left(path, ImGui::GetContentRegionAvail().x), theme.faint);
    const char* kinds = model->profile->disc_media ? " (.cue/.bin/.car/.chd)" : "";
    if (ImGui::Button(fmt::format("Browse {}##setup", noun).c_str()))
        request_rom_picker(model, fmt::format("Select {}{}", noun, kinds).c_str(), model->profile->rom_patterns, true);
    if (model->profile->disc_media) draw_verdict_block(model, theme, ImGui::GetContentRegionAvail().x);
    const std::string name = lowered(path);
    if (name.ends_with(".bin") || name.ends_with(".img"))
        wrapped_text(fmt::format("You picked a track image ({}). Prefer the matching .cue in the same folder so multitrack "
                                 "discs are handled correctly.",
                                 model->game.name),
                     theme.warning);
}

static void draw_generate_section(LauncherModel* model, const LauncherTheme& theme, int number) {
    const TovelLauncherCGameInfo& info = model->info;
    if (!info.prepare_disc && !info.prepare_disc_with_progress) return;
    if (launcher_model_setup_media_confirm_only(model)) return;
    const bool generates = info.codegen_present && info.generates_before_build;
    gap(10);
    ImGui::Text("%d. %s", number, tr(generates ? "Generate from disc" : "Convert raw dump (optional)"));
    wrapped_text(
        tr(text_or(info.setup_action_note,
                   generates ? "Uses the selected disc image with the local SDK, then verifies digests against the game "
                               "identity. Always point Generate at the .cue when one exists."
                             : "If your disc image is a raw dump that this game cannot boot directly, convert it here. "
                               "Output is written next to the game.")),
        theme.faint);
    const char* label = text_or(info.setup_action_label, generates ? "Generate & rebuild…" : "Convert raw dump…");
    if (generates) {
        const bool ready = launcher_model_rom_verified(model);
        if (button_if(ready, tr(label))) launcher_model_start_prepare_disc(model, std::string(model->game.path).c_str());
        if (!ready) tooltip(fmt::format("Select a verified {} first", info.media_noun).c_str());
    } else if (ImGui::Button(tr(label))) {
        request_dump_picker(model, true, launcher_model_start_prepare_disc);
    }
}

static const char* why_not_finish(const LauncherModel* model) {
    if (model->job.running) return "Wait for the current job to finish";
    if (!has_openbios(model)) return launcher_model_bios_missing(model) ? "Select a BIOS image first" : "Select a game first";
    if (launcher_model_bios_missing(model))
        return launcher_model_bios_prepare_available(model) ? "Prepare this BIOS first, or switch to OpenBIOS"
                                                            : "Generate & rebuild with this BIOS first, or switch to OpenBIOS";
    return model->game.path.empty() ? "Select a disc first" : "Disc mount / track layout not accepted";
}

static void draw_media_page(LauncherModel* model, const LauncherTheme& theme) {
    const char* noun = model->info.media_noun;
    int number = 1;
    draw_media_heading(model, theme);
    if (launcher_model_bios_applies(model)) {
        draw_bios_section(model, theme);
        number++;
    }
    const int discs = launcher_model_disc_count(model);
    if (discs > 1) {
        ImGui::Text("%d. Disc images (%d)", number, discs);
        draw_disc_list(model, theme);
    } else {
        ImGui::Text("%d. %s image", number, noun);
        draw_disc(model, theme);
    }
    draw_generate_section(model, theme, number + 1);
    draw_messages(model, theme);
    gap(14);
    if (model->info.toolchain_step && ImGui::Button(tr("Back"), {100, 34})) {
        model->setup.media_step = false;
        model->status.clear();
    }
    if (model->info.toolchain_step) ImGui::SameLine();
    if (ImGui::Button(tr("Quit"), {100, 34})) model->action = ACTION_QUIT;
    ImGui::SameLine();
    const bool can_finish = launcher_model_can_finish_setup(model);
    const std::string finish = launcher_model_setup_media_confirm_only(model)
                                   ? fmt::format("Confirm {}{}", launcher_model_bios_applies(model) ? "BIOS and " : "", noun)
                                   : "Continue to launcher";
    if (button_if(can_finish, tr(finish.c_str()), {button_width(finish.c_str(), 200), 34})) launcher_model_finish_setup(model);
    if (!can_finish) tooltip(why_not_finish(model));
}

// --- While the host works ---

static void draw_setup_progress(const LauncherModel* model, const LauncherTheme& theme) {
    const std::string status = model->status.empty() ? tr("Working…") : model->status;
    const bool warns = status.starts_with("WARNING") || status.find("Do not close") != std::string::npos ||
                       status.find("DO NOT") != std::string::npos;
    ImGui::TextColored(color(theme.accent), "%s", text_or(model->job.title.c_str(), tr("Setup")));
    wrapped_text(fmt::format("Please wait — {} is working. Do not close this window.", model->info.title), theme.faint);
    gap(14);
    wrapped_text(status, warns ? theme.warning : theme.text);
    if (model->job.closes_after) wrapped_text(tr("Closing when preparation finishes."), theme.text);
    gap(8);
    ImGui::ProgressBar(model->job.progress < 0 ? model->job.pulse : model->job.progress, {-1, 0}, "");
}

static bool begin_modal(const char* title, float width, bool wanted) {
    const ImGuiViewport* view = ImGui::GetMainViewport();
    if (wanted && !ImGui::IsPopupOpen(title)) ImGui::OpenPopup(title);
    width = std::min(width, view->Size.x - 32);
    ImGui::SetNextWindowPos(view->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
    ImGui::SetNextWindowSizeConstraints({width, 0}, {width, 0.92f * view->Size.y});
    if (!ImGui::BeginPopupModal(title, nullptr,
                                ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_AlwaysAutoResize))
        return false;
    if (!wanted) ImGui::CloseCurrentPopup();
    return true;
}

void draw_setup_wizard_modal(LauncherModel* model, const LauncherTheme& theme) {
    const bool browsing = picker_is_open(true);
    if (begin_modal("Setup progress", 480, model->job.running)) {
        draw_setup_progress(model, theme);
        ImGui::EndPopup();
    }
    if (!begin_modal("First-run setup", browsing ? 760 : 640, model->setup.open && !model->job.running)) return;
    if (browsing)
        draw_builtin_rom_picker_contents(model, theme, false);
    else if (model->info.toolchain_step && !model->setup.media_step)
        draw_tools_page(model, theme);
    else
        draw_media_page(model, theme);
    ImGui::EndPopup();
}
