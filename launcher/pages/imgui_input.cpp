#include "launcher/pages/imgui_input.h"

#include "launcher/pages/emoji_text.h"
#include "launcher/pages/focus.h"
#include "launcher/pages/pages.h"
#include "platform/clock.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <bitset>
#include <cstdlib>
#include <imgui.h>

constexpr int SCANCODE_ENTER = 40, SCANCODE_ESCAPE = 41, SCANCODE_SPACE = 44, SCANCODE_DELETE = 76;

// The state of an action that has both a key and a gamepad button.
struct Press {
    bool held, is_new;
    void take(bool is_held) {
        is_new = is_held && !held;
        held = is_held;
    }
};

static struct {
    u64 last_ns;
    bool held[5];
    std::bitset<512> held_keys;
    u32 gamepad_buttons;    // buttons held on any gamepad; 0 while gamepads_wait is set
    bool gamepads_wait;     // set until all held buttons are released
    bool gamepads_are_used; // set from a gamepad's first press on
    Press cancel, clear;
    float x, y;
} s_input;

// --- Set-up ---

static const char* clipboard_text(void*) {
    static std::string s_text;
    char* text = SDL_GetClipboardText();
    s_text = emoji_typed(text ? text : "");
    SDL_free(text);
    return s_text.c_str();
}

void imgui_input_init() {
#if IMGUI_VERSION_NUM < 18700
    constexpr ImGuiKey ImGuiKey_KeypadEnter = ImGuiKey_KeyPadEnter;
#endif
    static constexpr struct {
        ImGuiKey key;
        int scancode;
    } keys[] = {{ImGuiKey_Tab, 43},       {ImGuiKey_LeftArrow, 80}, {ImGuiKey_RightArrow, 79}, {ImGuiKey_UpArrow, 82},
                {ImGuiKey_DownArrow, 81}, {ImGuiKey_PageUp, 75},    {ImGuiKey_PageDown, 78},   {ImGuiKey_Home, 74},
                {ImGuiKey_End, 77},       {ImGuiKey_Insert, 73},    {ImGuiKey_Delete, 76},     {ImGuiKey_Backspace, 42},
                {ImGuiKey_Space, 44},     {ImGuiKey_Enter, 40},     {ImGuiKey_Escape, 41},     {ImGuiKey_KeypadEnter, 88},
                {ImGuiKey_A, 4},          {ImGuiKey_C, 6},          {ImGuiKey_V, 25},          {ImGuiKey_X, 27},
                {ImGuiKey_Y, 28},         {ImGuiKey_Z, 29}};
    ImGuiIO& io = ImGui::GetIO();
    for (const auto& key : keys) io.KeyMap[key.key] = key.scancode;
    io.GetClipboardTextFn = clipboard_text;
    io.SetClipboardTextFn = [](void*, const char* text) { SDL_SetClipboardText(emoji_restore(text).c_str()); };
    io.BackendFlags |= ImGuiBackendFlags_HasGamepad;
    s_input = {};
}

// --- Events ---

static void move_mouse(float x, float y) { s_input.x = x, s_input.y = y; }

static void take_key(const SDL_KeyboardEvent& key) {
    ImGuiIO& io = ImGui::GetIO();
    if (key.repeat) return; // the first press has been handled, here or elsewhere
    // Alt+Enter fills the screen in the game, so it presses no button here.
    const bool is_for_pages = !(key.mod & SDL_KMOD_ALT);
    if (key.scancode < s_input.held_keys.size()) s_input.held_keys[key.scancode] = key.down && is_for_pages;
    io.KeyShift = key.mod & SDL_KMOD_SHIFT;
    io.KeyCtrl = key.mod & SDL_KMOD_CTRL;
    io.KeyAlt = key.mod & SDL_KMOD_ALT;
}

void imgui_input_event(const SDL_Event& event) {
    static constexpr int buttons[] = {-1, 0, 2, 1, 3, 4}; // SDL counts left, middle, right; ImGui left, right, middle
    ImGuiIO& io = ImGui::GetIO();
    switch (event.type) {
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP: return take_key(event.key);
    case SDL_EVENT_TEXT_INPUT: return io.AddInputCharactersUTF8(emoji_typed(event.text.text).c_str());
    case SDL_EVENT_MOUSE_MOTION: return move_mouse(event.motion.x, event.motion.y);
    case SDL_EVENT_MOUSE_WHEEL:
        io.MouseWheelH += event.wheel.x;
        io.MouseWheel += event.wheel.y;
        return;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP: {
        if (event.button.button < 1 || event.button.button > 5) return;
        const int button = buttons[event.button.button];
        move_mouse(event.button.x, event.button.y);
        s_input.held[button] = event.button.down;
        return;
    }
    }
}

// --- Frames ---

// Returns the d-pad button that the left stick stands for. The stick works as a second d-pad.
static u32 stick_direction(int pad) {
    constexpr int PUSHED = 20000;
    int axes[LAUNCHER_AXES];
    launcher_input_gamepad_axes(pad, axes);
    const int x = axes[SDL_GAMEPAD_AXIS_LEFTX], y = axes[SDL_GAMEPAD_AXIS_LEFTY];
    if (std::max(abs(x), abs(y)) < PUSHED) return 0;
    if (abs(x) > abs(y)) return 1u << (x < 0 ? SDL_GAMEPAD_BUTTON_DPAD_LEFT : SDL_GAMEPAD_BUTTON_DPAD_RIGHT);
    return 1u << (y < 0 ? SDL_GAMEPAD_BUTTON_DPAD_UP : SDL_GAMEPAD_BUTTON_DPAD_DOWN);
}

static u32 held_gamepad_buttons() {
    u32 held = 0;
    for (int i = 0; i < g_pad_count; i++) {
        const int pad = int(g_pads[i].id);
        held |= launcher_input_gamepad_button_mask(pad) | stick_direction(pad);
    }
    return held;
}

static void move_with_gamepads(u32 held) {
    static constexpr struct {
        ImGuiNavInput input;
        u32 button;
    } moves[] = {
        {ImGuiNavInput_Activate, SDL_GAMEPAD_BUTTON_SOUTH},      {ImGuiNavInput_Cancel, SDL_GAMEPAD_BUTTON_EAST},
        {ImGuiNavInput_Input, SDL_GAMEPAD_BUTTON_NORTH},         {ImGuiNavInput_DpadUp, SDL_GAMEPAD_BUTTON_DPAD_UP},
        {ImGuiNavInput_DpadDown, SDL_GAMEPAD_BUTTON_DPAD_DOWN},  {ImGuiNavInput_DpadLeft, SDL_GAMEPAD_BUTTON_DPAD_LEFT},
        {ImGuiNavInput_DpadRight, SDL_GAMEPAD_BUTTON_DPAD_RIGHT}};
    for (const auto& move : moves) ImGui::GetIO().NavInputs[move.input] = float(held >> move.button & 1);
}

void imgui_input_gamepads_wait() { s_input.gamepads_wait = true; }

bool imgui_input_gamepad_activates() { return s_input.gamepad_buttons >> SDL_GAMEPAD_BUTTON_SOUTH & 1; }
bool imgui_input_gamepad_holds() { return s_input.gamepad_buttons != 0; }
bool imgui_input_cancels() { return s_input.cancel.is_new; }
bool imgui_input_clears() { return s_input.clear.is_new; }

void imgui_input_new_frame(const LauncherPlatform& shell) {
    ImGuiIO& io = ImGui::GetIO();
    const u64 now = monotonic_ns();
    const bool is_timed = s_input.last_ns && now > s_input.last_ns && !launcher_debug_active(); // scripts count frames
    io.DeltaTime = is_timed ? float(now - s_input.last_ns) / 1e9f : 1 / 60.f;
    s_input.last_ns = now;

    const bool minimized = SDL_GetWindowFlags(shell.window) & SDL_WINDOW_MINIMIZED;
    io.DisplaySize = minimized ? ImVec2(0, 0) : ImVec2(float(shell.width), float(shell.height));
    if (shell.width > 0 && shell.height > 0)
        io.DisplayFramebufferScale = {float(shell.pixel_width) / float(shell.width),
                                      float(shell.pixel_height) / float(shell.height)};
    io.MousePos = {s_input.x, s_input.y};
    std::copy(std::begin(s_input.held), std::end(s_input.held), io.MouseDown);
    for (size_t i = 0; i < s_input.held_keys.size(); i++) io.KeysDown[i] = s_input.held_keys[i];
    if (!io.WantTextInput) io.KeysDown[SCANCODE_SPACE] |= io.KeysDown[SCANCODE_ENTER]; // Enter presses buttons, too

    const u32 held_buttons = held_gamepad_buttons();
    s_input.gamepads_are_used |= held_buttons != 0;
    if (s_input.gamepads_are_used) io.ConfigFlags |= ImGuiConfigFlags_NavEnableGamepad;
    s_input.gamepads_wait &= held_buttons != 0;
    s_input.gamepad_buttons = s_input.gamepads_wait ? 0 : held_buttons;
    move_with_gamepads(s_input.gamepad_buttons);

    s_input.cancel.take(s_input.held_keys[SCANCODE_ESCAPE] || s_input.gamepad_buttons >> SDL_GAMEPAD_BUTTON_EAST & 1);
    s_input.cancel.is_new &= !focus_is_in_popup(); // in a popup, the press only closes the popup
    s_input.clear.take(s_input.held_keys[SCANCODE_DELETE] || s_input.gamepad_buttons >> SDL_GAMEPAD_BUTTON_WEST & 1);
}
