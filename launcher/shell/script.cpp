// Runs the commands in RAZ_SCRIPT, which simulate a player. Some of them send events that look real to the window, and others
// change the model directly.
#include "common/log.h"
#include "common/png.h"
#include "launcher/model/input.h"
#include "launcher/shell/shell.h"
#include "launcher/text.h"
#include "platform/dialogs.h"
#include "platform/environment.h"
#include "platform/gl_functions.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

namespace {

constexpr SDL_JoystickID SCRIPT_GAMEPAD = 42;

struct Script {
    std::vector<std::string> commands;
    size_t next = 0;
    int wait = 0;
    char text[256];             // text of the latest text event, which has a pointer to it
    SDL_JoystickID gamepad = 0; // a virtual device, which the launcher uses like a real one
    int held_button = -1;       // button that is held on that device, or -1
} s_script;

struct Step {
    const char* argument;
    LauncherPlatform* shell;
    LauncherModel* model; // null for commands that only need the window
};

template <typename... T> bool numbers(const Step& step, const char* format, T*... out) {
    return sscanf(step.argument, format, out...) == int(sizeof...(T));
}

// --- Through the window ---

void size(Step& step) {
    int width, height;
    if (!numbers(step, "%dx%d", &width, &height) || width <= 0 || height <= 0) return;
    SDL_SetWindowSize(step.shell->window, width, height);
    launcher_platform_refresh_metrics(step.shell);
}

void click(Step& step) {
    float x, y;
    if (!numbers(step, "%f,%f", &x, &y)) return;
    SDL_WarpMouseInWindow(step.shell->window, x, y);
    SDL_Event motion = {};
    motion.type = SDL_EVENT_MOUSE_MOTION;
    motion.motion.x = x;
    motion.motion.y = y;
    SDL_PushEvent(&motion);
    for (const bool down : {true, false}) {
        SDL_Event event = {};
        event.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
        event.button.button = 1;
        event.button.down = down;
        event.button.clicks = 1;
        event.button.x = x;
        event.button.y = y;
        SDL_PushEvent(&event);
    }
}

void key(Step& step) {
    const SDL_Keycode code = SDL_GetKeyFromName(step.argument);
    if (!code) return log_plain_error("[dbg] unknown key: %s", step.argument);
    for (const bool down : {true, false}) {
        SDL_Event event = {};
        event.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
        event.key.key = code;
        event.key.scancode = SDL_GetScancodeFromName(step.argument);
        event.key.down = down;
        SDL_PushEvent(&event);
    }
}

void text(Step& step) {
    copy_text(s_script.text, step.argument);
    SDL_Event event = {};
    event.type = SDL_EVENT_TEXT_INPUT;
    event.text.text = s_script.text;
    SDL_PushEvent(&event);
}

void wait(Step& step) { numbers(step, "%d", &s_script.wait); }

void shot(Step& step) {
    const int width = step.shell->pixel_width, height = step.shell->pixel_height;
    if (width <= 0 || height <= 0) return;
    if (launcher_capture_png(step.argument, width, height))
        log_plain_error("[dbg] shot -> %s (%dx%d)", step.argument, width, height);
    else
        log_plain_error("[dbg] shot FAILED -> %s", step.argument);
}

void idle(Step& step) {
    const bool is_busy = step.model->job.running || launcher_file_dialog().state() == DialogState::open;
    if (is_busy) s_script.next--; // runs this command again in the next frame
}

void quit(Step&) { s_script.next = s_script.commands.size(); }

// --- Straight to the model ---

void view(Step& step) {
    static constexpr struct {
        const char* name;
        int view;
    } views[] = {{"dashboard", VIEW_DASHBOARD}, {"settings", VIEW_SETTINGS}, {"controller", VIEW_CONTROLLER},
                 {"netplay", VIEW_NETPLAY},     {"mods", VIEW_MODS},         {"assist_tools", VIEW_ASSIST_TOOLS},
                 {"credits", VIEW_CREDITS},     {"lobby", VIEW_LOBBY},       {"netplay_mode", VIEW_NETPLAY_MODE}};
    for (const auto& known : views)
        if (!strcmp(known.name, step.argument)) launcher_model_set_view(step.model, known.view);
}

void player(Step& step) {
    int number;
    if (numbers(step, "%d", &number)) step.model->config_player = std::clamp(number, 0, LAUNCHER_PLAYERS - 1);
}

template <auto begin> void capture(Step& step) {
    u32 number;
    if (numbers(step, "%u", &number)) begin(step.model, number);
}

void pad_button(Step& step) {
    u32 number;
    if (!numbers(step, "%u", &number) || number > 31) return;
    for (const bool down : {true, false}) {
        SDL_Event event = {};
        event.type = down ? SDL_EVENT_GAMEPAD_BUTTON_DOWN : SDL_EVENT_GAMEPAD_BUTTON_UP;
        event.gbutton.which = SCRIPT_GAMEPAD;
        event.gbutton.button = u8(number);
        event.gbutton.down = down;
        SDL_PushEvent(&event);
    }
}

void hold_button(int button) {
    SDL_Joystick* device = SDL_GetGamepadJoystick(SDL_GetGamepadFromID(s_script.gamepad));
    if (s_script.held_button >= 0) SDL_SetJoystickVirtualButton(device, s_script.held_button, false);
    if (button >= 0) SDL_SetJoystickVirtualButton(device, button, true);
    s_script.held_button = button;
}

void plug_in_gamepad() {
    SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1");
    SDL_VirtualJoystickDesc desc;
    SDL_INIT_INTERFACE(&desc);
    desc.type = SDL_JOYSTICK_TYPE_GAMEPAD;
    desc.naxes = SDL_GAMEPAD_AXIS_COUNT;
    desc.nbuttons = 15;
    desc.name = "Script";
    s_script.gamepad = SDL_AttachVirtualJoystick(&desc);
}

void gamepad(Step& step) {
    int button;
    if (!numbers(step, "%d", &button) || button < 0 || button > 14) return;
    if (!s_script.gamepad) plug_in_gamepad();
    constexpr int PRESS = 10; // frames for which a person would hold the button
    if (SDL_GetGamepadFromID(s_script.gamepad))
        hold_button(button), s_script.wait = PRESS;
    else if (s_script.gamepad)
        s_script.next--; // tries again in the next frame, because the launcher hasn't opened the gamepad yet
}

void pad_axis(Step& step) {
    int axis, value;
    if (!numbers(step, "%d,%d", &axis, &value) || axis < 0 || axis > 5 || value != i16(value)) return;
    SDL_Event event = {};
    event.type = SDL_EVENT_GAMEPAD_AXIS_MOTION;
    event.gaxis.which = SCRIPT_GAMEPAD;
    event.gaxis.axis = u8(axis);
    event.gaxis.value = i16(value);
    SDL_PushEvent(&event);
}

constexpr struct Command {
    const char* name;
    void (*run)(Step& step);
    bool of_window; // set if the command also works while the pages aren't drawn
} COMMANDS[] = {
    {"size", size, true},
    {"click", click, true},
    {"key", key, true},
    {"text", text, true},
    {"wait", wait, true},
    {"shot", shot, true},
    {"quit", quit, true},
    {"idle", idle, false},
    {"view", view, false},
    {"player", player, false},
    {"capbtn", capture<launcher_model_begin_capture>, false},
    {"cappad", capture<launcher_model_begin_pad_capture>, false},
    {"caphk", capture<launcher_model_begin_hk_capture>, false},
    {"padbutton", pad_button, false},
    {"padaxis", pad_axis, false},
    {"gamepad", gamepad, false},
};

// --- Steps ---

// Runs the next step of the script. Returns true if the script has ended.
bool run_step(LauncherPlatform* shell, LauncherModel* model) {
    Script& script = s_script;
    if (script.wait > 0) {
        script.wait--;
        return false;
    }
    if (script.held_button >= 0) {
        hold_button(-1);
        return false;
    }
    if (script.next >= script.commands.size()) return true;
    const std::string& line = script.commands[script.next];
    const size_t colon = std::min(line.find(':'), line.size());
    const std::string name = line.substr(0, colon);
    Step step = {line.c_str() + std::min(colon + 1, line.size()), shell, model};
    const Command* command =
        std::find_if(std::begin(COMMANDS), std::end(COMMANDS), [&](const Command& known) { return name == known.name; });
    const bool is_known = command != std::end(COMMANDS);
    if (!model && !(is_known && command->of_window)) return false;
    script.next++;
    if (is_known)
        command->run(step);
    else
        log_plain_error("[dbg] unknown command: %s", line.c_str());
    return is_known && command->run == quit;
}

} // namespace

void launcher_debug_init() {
    constexpr size_t MOST = 256;
    s_script = {};
    std::string rest = env_text("RAZ_SCRIPT");
    while (!rest.empty() && s_script.commands.size() < MOST) {
        const size_t end = std::min(rest.find(';'), rest.size());
        const size_t start = std::min(rest.find_first_not_of(" \t"), end);
        if (start < end) s_script.commands.push_back(rest.substr(start, end - start));
        rest.erase(0, end + 1);
    }
    if (launcher_debug_active()) log_plain_error("[dbg] script: %d commands", int(s_script.commands.size()));
}

bool launcher_debug_active() { return !s_script.commands.empty(); }

bool launcher_debug_step_pending(LauncherPlatform* shell) { return launcher_debug_active() && run_step(shell, nullptr); }

void launcher_debug_step(LauncherPlatform* shell, LauncherModel* model) {
    if (!launcher_debug_active() || model->action != ACTION_NONE) return;
    if (run_step(shell, model)) model->action = ACTION_QUIT;
}

bool launcher_capture_png(const char* path, int width, int height) {
    if (width <= 0 || height <= 0) return false;
    const size_t row = size_t(width) * 3;
    std::vector<u8> pixels(row * size_t(height));
    p_glPixelStorei(GL_PACK_ALIGNMENT, 1);
    p_glReadPixels(0, 0, width, height, GL_RGB, GL_UNSIGNED_BYTE, pixels.data());
    for (int top = 0, bottom = height - 1; top < bottom; top++, bottom--)
        std::swap_ranges(&pixels[row * size_t(top)], &pixels[row * size_t(top)] + row, &pixels[row * size_t(bottom)]);
    return png_write(path, u32(width), u32(height), 3, pixels.data(), PngData::compressed);
}
