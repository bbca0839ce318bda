// The launcher's main loop, which handles events, gamepads and pages. After PLAY, it shows the progress of preparing the
// player's mods.
#include "launcher/pages/front_end.h"
#include "common/log.h"
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/online/emoji.h"
#include "launcher/online/moderation.h"
#include "launcher/pages/emoji_text.h"
#include "launcher/pages/game_panel.h"
#include "launcher/pages/imgui_input.h"
#include "launcher/pages/mod_commit.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/dialogs.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/gl_functions.h"

#include <SDL3/SDL.h>
#include <backends/imgui_impl_opengl3.h>
#include <cmath>
#include <utility>

const LauncherTheme* g_th;
LauncherGamepadInfo g_pads[LAUNCHER_PLAYERS];
int g_pad_count;

namespace {

struct FrontEnd {
    LauncherPlatform* shell;
    LauncherModel* model;
    LauncherModPreparation preparation;
    float font_scale = 0; // scale that the fonts were built for
    int frames_left = 0;  // frames left in a test run, or 0 for no limit
    int still_frames = 0; // number of frames since something last happened
    // Event that is held back for the next frame; its type is 0 if there is none.
    SDL_Event next = {};
    bool presented = false;
    bool is_typing = false; // set while the player is editing a text field
    std::string title;      // title of the window, which depends on the current disc
};

// --- Events ---

void to_logical_units(SDL_Event& event, float scale) {
    switch (event.type) {
    case SDL_EVENT_MOUSE_MOTION: event.motion.x /= scale, event.motion.y /= scale; return;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP: event.button.x /= scale, event.button.y /= scale; return;
    }
}

void request_close(FrontEnd& f) {
    (f.preparation.job.running ? f.preparation.close_requested : f.shell->close_requested) = true;
}

bool is_press(const SDL_Event& event) { return event.type == SDL_EVENT_KEY_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_DOWN; }
bool is_release(const SDL_Event& event) { return event.type == SDL_EVENT_KEY_UP || event.type == SDL_EVENT_MOUSE_BUTTON_UP; }

void take_event(FrontEnd& f, SDL_Event event) {
    to_logical_units(event, f.shell->pointer_scale);
    if (event.type == SDL_EVENT_QUIT) return request_close(f);
    const bool captures = !f.preparation.job.running && f.model->capture.any() && !is_release(event);
    if (captures && capture_event(f.model, event)) return;
    imgui_input_event(event);
}

// Returns whether the picture may change without an event.
bool is_moving(const FrontEnd& f) {
    const bool awaits_gamepad = f.model->capture.active && f.model->capture.pad; // some gamepads' d-pads send no events
    return f.preparation.job.running || f.model->job.running || awaits_gamepad || is_netplay_view(f.model->view) ||
           imgui_input_gamepad_holds() || ImGui::IsAnyItemActive() || launcher_debug_active() || f.frames_left > 0;
}

bool wait_for_event(SDL_Event& event, int patience) {
    constexpr int LOOK_MS = 100; // the desktop's dialog sends no event when it closes
    while (launcher_file_dialog().state() == DialogState::open && patience > LOOK_MS) {
        if (SDL_WaitEventTimeout(&event, LOOK_MS)) return true;
        if (launcher_file_dialog().state() != DialogState::open) return false;
        patience -= LOOK_MS;
    }
    return SDL_WaitEventTimeout(&event, patience);
}

void take_events(FrontEnd& f) {
    constexpr int FRAME_MS = 16, STILL_MS = 1000;
    constexpr int SETTLED = 20; // number of frames that layouts need after a change
    const bool has_to_close = f.model->info.has_to_close && f.model->info.has_to_close();
    if (has_to_close) request_close(f);
    f.still_frames = has_to_close || is_moving(f) ? 0 : f.still_frames + 1;
    SDL_Event event = std::exchange(f.next, {});
    if (!event.type && !wait_for_event(event, f.still_frames > SETTLED ? STILL_MS : FRAME_MS)) return;
    f.still_frames = 0;
    // The pages see states, not events, so a press has to last for a whole frame.
    bool pressed = false;
    do {
        if (pressed && is_release(event)) {
            f.next = event;
            return;
        }
        pressed |= is_press(event);
        take_event(f, event);
    } while (SDL_PollEvent(&event));
}

void poll_gamepads(FrontEnd& f) {
    g_pad_count = launcher_input_poll(g_pads, LAUNCHER_PLAYERS, f.model->info.motion_offered);
    launcher_binds_sync_psx_pad_sources(f.model, g_pads, g_pad_count);
    launcher_binds_hydrate_snes_pad_names(f.model, g_pads, g_pad_count);
    capture_held_buttons(f.model, ImGui::GetTime());
}

// --- The mods' commit ---

// Takes the commit's result, if the commit has ended. Returns true if the launcher can close.
bool finish_commit(FrontEnd& f) {
    LauncherModCommitJob& job = f.preparation.job;
    const bool quits = f.preparation.close_requested || f.shell->close_requested;
    if (quits) drives_may_sleep(false); // otherwise the job would keep waiting for sleeping drives
    if (!job.done) return false;
    if (job.thread.joinable()) job.thread.join();
    job.running = false;
    if (quits) return f.shell->close_requested = true;
    if (!job.ok) {
        f.model->mods.error = job.error_text;
        launcher_model_set_view(f.model, VIEW_MODS);
        return false;
    }
    f.model->mods.error.clear();
    if (f.preparation.launch_after_commit) f.model->action = ACTION_PLAY;
    return f.preparation.launch_after_commit;
}

void start_commit(FrontEnd& f) {
    const LauncherModel& model = *f.model;
    LauncherModCommitJob& job = f.preparation.job;
    const bool idle = !job.running && model.action == ACTION_NONE && !f.shell->close_requested;
    if (idle && !model.game.path.empty() && !model.job.running && !is_netplay_view(model.view) && !ImGui::IsAnyItemActive() &&
        !ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup))
        mod_prepare_in_background(f.model);
    if (job.start_pending) job.start();
}

void draw_commit(const FrontEnd& f) {
    constexpr ImGuiWindowFlags FIXED =
        ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings;
    const ImGuiViewport* view = ImGui::GetMainViewport();
    draw_crt_background(view->Pos, view->Size);
    ImGui::SetNextWindowPos(view->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
    ImGui::SetNextWindowSize({420, 0});
    ImGui::Begin("Preparing game##launch_commit", nullptr, FIXED);
    ImGui::TextUnformatted(tr("Preparing your game..."));
    const float position = float(ImGui::GetTime() - double(i64(ImGui::GetTime()))); // the job's progress isn't known
    ImGui::ProgressBar(position, {-1, 12}, "");
    ImGui::TextWrapped("%s", tr(f.preparation.close_requested ? "Closing when preparation finishes."
                                                              : "Checking and preparing your selected content. Please wait."));
    ImGui::End();
}

// --- Frames ---

// Returns whether the window can close. A running job can't be interrupted, so the window stays open until the job ends.
bool is_done(FrontEnd& f) {
    if (f.preparation.job.running) return finish_commit(f);
    return !f.model->job.running && (f.model->action != ACTION_NONE || f.shell->close_requested);
}

void draw(FrontEnd& f) {
    ImGui_ImplOpenGL3_NewFrame();
    imgui_input_new_frame(*f.shell);
    ImGui::NewFrame();
    f.model->job.closes_after = f.shell->close_requested;
    if (f.preparation.job.running)
        draw_commit(f);
    else
        draw_ui(f.model, *g_th, f.shell->width);
    ImGui::Render();
}

// On high-density displays, clip rectangles may end between pixels. ImGui's OpenGL backend truncates their corner and size,
// counted from the bottom left, and so cuts off a whole pixel at the top and right, where frames are.
void clip_at_pixels(const ImDrawData& data) {
    const ImVec2 scale = data.FramebufferScale;
    for (int i = 0; i < data.CmdListsCount; i++)
        for (ImDrawCmd& command : data.CmdLists[i]->CmdBuffer) {
            ImVec4& clip = command.ClipRect;
            clip = {(std::floor(clip.x * scale.x) + 0.25f) / scale.x, (std::floor(clip.y * scale.y) - 0.5f) / scale.y,
                    (std::ceil(clip.z * scale.x) + 0.5f) / scale.x, (std::ceil(clip.w * scale.y) - 0.25f) / scale.y};
        }
}

void show(FrontEnd& f) {
    const ThemeColor& back = g_th->window;
    p_glViewport(0, 0, f.shell->pixel_width, f.shell->pixel_height);
    p_glClearColor(back.r, back.g, back.b, back.a);
    p_glClear(GL_COLOR_BUFFER_BIT);
    clip_at_pixels(*ImGui::GetDrawData());
    ImGui_ImplOpenGL3_RenderDrawData(ImGui::GetDrawData());
    if (!f.preparation.job.running)
        launcher_debug_step(f.shell, f.model);
    else if (launcher_debug_step_pending(f.shell))
        f.preparation.close_requested = true;
    launcher_platform_present(f.shell);
    if (!f.presented) launcher_boot_timing_mark("tui:first_swap");
    f.presented = true;
}

// Turns text input on only while a field is edited, because it may open an on-screen keyboard.
void follow_text_field(FrontEnd& f) {
    if (f.is_typing == ImGui::GetIO().WantTextInput) return;
    f.is_typing = !f.is_typing;
    (f.is_typing ? SDL_StartTextInput : SDL_StopTextInput)(f.shell->window);
}

void follow_files(FrontEnd& f) {
    launcher_model_poll_disc(f.model);
    launcher_model_poll_memcards(f.model);
    const char* title = f.model->disc.window_title;
    if (!has_text(title) || f.title == title) return;
    f.title = title;
    SDL_SetWindowTitle(f.shell->window, title);
}

void follow_window(FrontEnd& f) {
    const LauncherPlatform before = *f.shell;
    launcher_platform_refresh_metrics(f.shell);
    if (f.shell->width != before.width || f.shell->height != before.height) f.still_frames = 0;
}

void run_frame(FrontEnd& f) {
    // This comes before take_events, which may end a capture while its button is still held.
    if (f.preparation.job.running || f.model->capture.any()) imgui_input_gamepads_wait();
    take_events(f);
    follow_window(f);
    if (f.font_scale != f.shell->content_scale || emoji_letters_wanted()) {
        apply_scale(*f.shell, *g_th);
        f.font_scale = f.shell->content_scale;
        if (!f.presented) launcher_boot_timing_mark("tui:fonts_built");
    }
    if (!f.preparation.job.running) {
        poll_gamepads(f);
        follow_files(f); // during a commit, this would wait for sleeping drives, too
    }
    launcher_model_poll_prepare_disc(f.model);
    draw(f);
    follow_text_field(f);
    start_commit(f);
    show(f);
}

void set_up(FrontEnd& f, const LauncherTheme* theme) {
    launcher_boot_timing_mark("tui:backend_run:begin");
    g_th = theme;
    s_launch_commit = &f.preparation;
    IMGUI_CHECKVERSION();
    ImGui::CreateContext();
    ImGui::GetIO().ConfigFlags |= ImGuiConfigFlags_NavEnableKeyboard;
    ImGui::GetIO().IniFilename = nullptr;
    imgui_input_init();
    ImGui_ImplOpenGL3_Init("#version 330");
    SDL_StopTextInput(f.shell->window); // SDL 2 starts with text input turned on
    launcher_boot_timing_mark("tui:imgui_gl_ready");
    load_pictures(*f.model);
    launcher_boot_timing_mark("tui:textures_loaded");
    tovel_moderation_load(program_folder());
    const bool has_flags = tovel_emoji_flags_load(asset("assets/img/flags.png").c_str());
    if (!has_flags) log_plain_error("[tui] no flag sheet at assets/img/flags.png; flags fall back to the emoji provider");
    log_plain_error("[tui] color emoji backend: %s; flags: %s", tovel_emoji_backend_name(),
                    has_flags ? "bundled sheet" : "provider");
    launcher_debug_init();
    f.frames_left = env_number("RAZ_SMOKE_FRAMES", 0);
}

void clean_up(FrontEnd& f) {
    launcher_boot_timing_mark("tui:action_requested");
    close_picker();
    launcher_input_shutdown();
    launcher_boot_timing_mark("tui:input_closed");
    free_pictures();
    free_covers();
    SDL_StopTextInput(f.shell->window);
    ImGui_ImplOpenGL3_Shutdown();
    ImGui::DestroyContext();
    s_launch_commit = nullptr;
    launcher_boot_timing_mark("tui:backend_closed");
}

} // namespace

LauncherAction launcher_backend_run(LauncherPlatform* shell, LauncherModel* model, const LauncherTheme* theme) {
    FrontEnd f = {};
    f.shell = shell;
    f.model = model;
    set_up(f, theme);
    const bool is_limited = f.frames_left > 0;
    while (!is_done(f)) {
        if (is_limited && f.frames_left-- == 0) {
            request_close(f);
            continue;
        }
        run_frame(f);
    }
    clean_up(f);
    if (model->action == ACTION_NONE) {
        if (model->info.resume_mode) mod_commit_launch(model); // closing the window resumes the game, with the chosen mods
        model->action = model->info.resume_mode ? ACTION_PLAY : ACTION_QUIT;
    }
    if (model->action == ACTION_PLAY || model->action == ACTION_RELAUNCH)
        launcher_binds_prepare_psx_launch(model, g_pads, g_pad_count);
    return model->action;
}
