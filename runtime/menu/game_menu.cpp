#include "runtime/menu/game_menu.h"

#include "launcher/runtime_ui.h"
#include "platform/clock.h"
#include "runtime/input/shortcuts.h"
#include "runtime/menu/disc_menu.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/render/features.h"
#include "runtime/window/canvas.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

std::atomic<bool> g_pause_in_menu = true;

namespace tui_psx {

// Protects the menu. Events come from the emulation thread, and drawing from the presenter's thread. The menu's callbacks run
// while this lock is held.
static std::mutex& lock() {
    static std::mutex s_mutex;
    return s_mutex;
}

static TovelRuntimeUi* s_ui; // null while detached
static const PsxMenuHost* s_host;
static PsxHostVideoSettings s_video; // the settings that the menu shows
static bool s_paused;                // the menu has paused the guest
// Bits for the changes that need a restart. If there are any, the game restarts when the menu is closed.
static u32 s_restart;
static i32 s_disc = 1;
static char s_subtitle[96];
static SDL_Window* s_window;
static float s_desktop_scale;
static MenuMouse s_mouse = {-1, -1, false, false, 0};

static void set_status(const char* text) { tovel_runtime_ui_set_status(s_ui, text); }

// --- What the rows do ---

static int disc_count() { return s_host->disc_count ? s_host->disc_count() : 0; }

// Updates the text beside the menu's title.
static void update_subtitle() {
    const int mounted = s_host->disc_mounted ? s_host->disc_mounted() : 0;
    *s_subtitle = 0;
    if (s_restart)
        snprintf(s_subtitle, sizeof s_subtitle, "Restarts the game");
    else if (mounted)
        snprintf(s_subtitle, sizeof s_subtitle, "Mounted: Disc %d", mounted);
    else if (disc_count() > 1) // the last disc that was chosen couldn't be opened
        snprintf(s_subtitle, sizeof s_subtitle, "No disc inserted");
}

static void apply_video() {
    if (!s_host->video_apply) return;
    const u32 left = s_host->video_apply(&s_video);
    // A restart would end a match for everyone. After the match, the program restarts anyway.
    const bool in_match = s_host->netplay_active && s_host->netplay_active();
    s_restart = in_match ? 0 : left & VIDEO_RESTART_ALL;
    update_subtitle();
    if (in_match && left)
        set_status("Applies after the match");
    else if (s_restart)
        set_status("The game restarts when you close the menu");
}

static void hold_guest(bool on) {
    if (on == s_paused || !s_host->set_paused) return;
    const bool done = s_host->set_paused(on) != 0;
    s_paused = on && done;
}

static void hold_guest_or_explain() {
    hold_guest(true);
    if (!s_paused) set_status("Online: the game keeps running");
}

// Returns the current fullscreen mode. It may have changed, because the fullscreen key also works in the menu.
static i32 fullscreen_now() {
    PsxHostVideoSettings now = s_video;
    if (s_host->video_get) s_host->video_get(&now);
    return s_video.fullscreen = now.fullscreen;
}

struct Value {
    const char* id;
    i32 (*get)();
    bool (*set)(i32 value);
};

static const Value VALUES[] = {
    {"display.fullscreen", fullscreen_now,
     [](i32 value) {
         s_video.fullscreen = value;
         apply_video();
         return true;
     }},
    {"graphics.render_thread", [] { return s_video.render_thread; },
     [](i32 value) {
         s_video.render_thread = value != 0;
         apply_video();
         return true;
     }},
    {"system.pause_in_menu", [] { return i32(g_pause_in_menu); },
     [](i32 value) {
         g_pause_in_menu = value != 0;
         g_pause_in_menu ? hold_guest_or_explain() : hold_guest(false);
         return true;
     }},
    {"media.disc", [] { return s_disc; },
     [](i32 value) {
         if (value <= 0 || value > disc_count()) return false;
         s_disc = value;
         set_status(disc_choice_note(s_host->disc_mounted && value == s_host->disc_mounted()));
         return true;
     }},
};

static const Value* value_of(const TovelRuntimeUiItem* item) {
    for (const Value& value : VALUES)
        if (item && item->id && !strcmp(item->id, value.id)) return &value;
    return nullptr;
}

static int cb_get(void*, const TovelRuntimeUiItem* item, i32* out) {
    const Value* value = value_of(item);
    if (value) *out = value->get();
    return value != nullptr;
}
static int cb_set(void*, const TovelRuntimeUiItem* item, i32 to) {
    const Value* value = value_of(item);
    return value && value->set(to);
}

static void leave(int kind) {
    tovel_runtime_ui_close(s_ui);
    if (s_host->request_exit) s_host->request_exit(kind);
}

static void insert_disc() {
    const int result = s_host->disc_insert ? s_host->disc_insert(s_disc) : -1;
    if (result == 0) return tovel_runtime_ui_close(s_ui);
    set_status(result == 3 ? "Disc changes are unavailable in this game mode." : "That disc could not be inserted.");
}

struct Action {
    const char* id;
    void (*run)();
};
static const Action ACTIONS[] = {
    {"system.resume", [] { tovel_runtime_ui_close(s_ui); }},
    {"system.return_to_launcher", [] { leave(MENU_EXIT_FRONT_END); }},
    {"system.quit", [] { leave(MENU_EXIT_QUIT); }},
    {"media.insert", insert_disc},
};

static int cb_action(void*, const TovelRuntimeUiItem* item) {
    for (const Action& action : ACTIONS)
        if (item && item->id && !strcmp(item->id, action.id)) action.run();
    return 0; // the actions set their own status text
}

static int cb_enabled(void*, const TovelRuntimeUiItem* item) {
    const char* id = item && item->id ? item->id : "";
    if (strncmp(id, "graphics.", 9) == 0) return gr_features_of(s_video.renderer).threads != nullptr;
    if (strncmp(id, "media.", 6) != 0) return 1;
    return disc_count() >= 2 && !(s_host->netplay_active && s_host->netplay_active());
}

static void on_open() {
    tovel_runtime_ui_enter_section(s_ui, 0);
    tovel_runtime_ui_leave_section(s_ui);
    if (s_host->video_get) s_host->video_get(&s_video);
    s_restart = 0;
    const int mounted = s_host->disc_mounted ? s_host->disc_mounted() : 0;
    s_disc = disc_to_offer(mounted, disc_count());
    update_subtitle();
    if (!mounted && disc_count() > 1) set_status("Disc unavailable. Check files and choose again.");
    if (g_pause_in_menu) hold_guest_or_explain();
}

static void cb_visibility(void*, int open) {
    if (!s_host) return;
    if (open) return on_open();
    hold_guest(false);
    if (s_restart && s_host->request_exit) s_host->request_exit(MENU_EXIT_RELAUNCH);
    s_restart = 0;
}

// --- Input ---

// The command that is held on a gamepad. Gamepads have no key repeat, so the menu repeats the command itself.
static struct {
    u32 command; // UI_MENU if there is none
    u64 next_ms;
} s_held;

// What is held on one gamepad.
struct PadState {
    u32 buttons;   // one bit for each
    u32 pushed[2]; // command that each axis of the left stick gives at the moment
};
static std::map<u32, PadState> s_pads; // by SDL's number for the gamepad

static void input(u32 command, bool repeat = false) {
    // The mouse is ignored until it moves again, so that it doesn't undo what the keys select.
    s_mouse.x = s_mouse.y = -1;
    if (command == UI_MENU)
        tovel_runtime_ui_is_open(s_ui) ? tovel_runtime_ui_close(s_ui) : tovel_runtime_ui_open(s_ui);
    else
        tovel_runtime_ui_handle_input(s_ui, command, true, repeat);
}

static void hold(u32 command) {
    constexpr u64 FIRST_MS = 400;
    if (command == s_held.command) return;
    s_held = {command, psx_host_mono_ms() + FIRST_MS};
    if (command != UI_MENU) input(command);
}

static void repeat_held() {
    constexpr u64 NEXT_MS = 90;
    const u64 now = psx_host_mono_ms();
    if (s_held.command == UI_MENU || now < s_held.next_ms) return;
    s_held.next_ms = now + NEXT_MS;
    input(s_held.command, true);
}

static bool key_down(const SDL_KeyboardEvent& key) {
    const bool open = tovel_runtime_ui_is_open(s_ui), is_back = key.key == SDLK_ESCAPE || key.key == SDLK_BACKSPACE;
    if (is_menu_key(key, open) && !(open && is_back)) {
        input(UI_MENU);
        return true;
    }
    if (!open) return false;
    static const struct {
        u32 key, command;
    } commands[] = {{SDLK_ESCAPE, UI_BACK},  {SDLK_BACKSPACE, UI_BACK},  {SDLK_RETURN, UI_ACCEPT},
                    {SDLK_SPACE, UI_ACCEPT}, {SDLK_KP_ENTER, UI_ACCEPT}, {SDLK_UP, UI_UP},
                    {SDLK_DOWN, UI_DOWN},    {SDLK_LEFT, UI_LEFT},       {SDLK_RIGHT, UI_RIGHT}};
    for (const auto& c : commands)
        if (key.key == c.key) input(c.command, key.repeat);
    return true;
}

static bool pad_button_down(const SDL_GamepadButtonEvent& event) {
    constexpr u32 BACK = 1u << SDL_GAMEPAD_BUTTON_BACK;
    SDL_Gamepad* pad = SDL_GetGamepadFromID(event.which);
    const u32 button = event.button, both = BACK | 1u << menu_chord_button(pad);
    u32& held = s_pads[event.which].buttons;
    // Back (Select) closes the rewind browser, which doesn't pass the press on.
    if (button != SDL_GAMEPAD_BUTTON_BACK && SDL_GetGamepadButton(pad, SDL_GAMEPAD_BUTTON_BACK)) held |= BACK;
    const u32 before = held;
    held |= 1u << (button & 31);
    const bool chord = (held & both) == both && (before & both) != both;
    if (chord || button == SDL_GAMEPAD_BUTTON_GUIDE) {
        input(UI_MENU);
        return true;
    }
    if (!tovel_runtime_ui_is_open(s_ui)) return false;
    switch (button) {
    case SDL_GAMEPAD_BUTTON_SOUTH: input(UI_ACCEPT); break;
    case SDL_GAMEPAD_BUTTON_EAST: input(UI_BACK); break;
    case SDL_GAMEPAD_BUTTON_DPAD_UP: hold(UI_UP); break;
    case SDL_GAMEPAD_BUTTON_DPAD_DOWN: hold(UI_DOWN); break;
    case SDL_GAMEPAD_BUTTON_DPAD_LEFT: hold(UI_LEFT); break;
    case SDL_GAMEPAD_BUTTON_DPAD_RIGHT: hold(UI_RIGHT); break;
    }
    return true;
}

static void pad_button_up(const SDL_GamepadButtonEvent& event) {
    const u32 button = event.button;
    s_pads[event.which].buttons &= ~(1u << (button & 31));
    if (button >= SDL_GAMEPAD_BUTTON_DPAD_UP && button <= SDL_GAMEPAD_BUTTON_DPAD_RIGHT) hold(UI_MENU);
}

static void stick_moved(const SDL_GamepadAxisEvent& event) {
    constexpr int PUSHED = 16000, AT_REST = 8000;
    if (event.axis > SDL_GAMEPAD_AXIS_LEFTY) return;
    const bool vertical = event.axis == SDL_GAMEPAD_AXIS_LEFTY;
    u32& pushed = s_pads[event.which].pushed[vertical];
    if (pushed != UI_MENU && std::abs(int(event.value)) < AT_REST) {
        pushed = UI_MENU;
        hold(UI_MENU);
    } else if (tovel_runtime_ui_is_open(s_ui) && pushed == UI_MENU && std::abs(int(event.value)) > PUSHED) {
        pushed = event.value < 0 ? (vertical ? UI_UP : UI_LEFT) : (vertical ? UI_DOWN : UI_RIGHT);
        hold(pushed);
    }
}

static void mouse_at(float x, float y) {
    int width = 0, height = 0;
    SDL_GetWindowSize(s_window, &width, &height);
    s_mouse.x = x / float(std::max(width, 1));
    s_mouse.y = y / float(std::max(height, 1));
}

static void mouse_button(const SDL_MouseButtonEvent& event) {
    constexpr int LEFT = 1;
    mouse_at(event.x, event.y);
    if (event.button != LEFT) return;
    s_mouse.held = event.down;
    s_mouse.clicked |= event.down;
}

// Releases count even while the menu is closed. Otherwise, it would open with something that seems to be held.
static bool sdl_event(const SDL_Event& event) {
    const bool open = tovel_runtime_ui_is_open(s_ui);
    switch (event.type) {
    case SDL_EVENT_KEY_DOWN: return key_down(event.key);
    case SDL_EVENT_KEY_UP: return open;
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN: return pad_button_down(event.gbutton);
    case SDL_EVENT_GAMEPAD_BUTTON_UP: pad_button_up(event.gbutton); return open;
    case SDL_EVENT_GAMEPAD_AXIS_MOTION: stick_moved(event.gaxis); return open;
    case SDL_EVENT_MOUSE_MOTION: mouse_at(event.motion.x, event.motion.y); return false;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
        if (open || !event.button.down) mouse_button(event.button);
        return open;
    case SDL_EVENT_MOUSE_WHEEL:
        if (open) s_mouse.wheel += event.wheel.y;
        return open;
    default: return false;
    }
}

// --- Drawing ---

static void draw(int width, int height) {
    if (!tovel_runtime_ui_is_open(s_ui)) return;
    repeat_held();
    const std::string fonts = std::string(s_host->assets_dir ? s_host->assets_dir : "") + "/fonts";
    if (!menu_canvas_begin(width, height, s_desktop_scale, s_mouse, fonts)) return;
    s_mouse.clicked = false;
    s_mouse.wheel = 0;
    tovel_runtime_ui_render_imgui(s_ui);
    menu_canvas_end();
}

// --- The provider ---

// Returns the rows that are added to the standard ones.
static std::vector<TovelRuntimeUiItem> own_rows() {
    const char* thread_help = "Use a second CPU thread; restarts when this menu closes.";
    if (!gr_features_of(s_video.renderer).threads)
        thread_help = g_failed_renderer == GR_OPENGL ? "Needs the OpenGL renderer, which isn't available."
                                                     : "Needs OpenGL: select it in the launcher's settings.";
    std::vector<TovelRuntimeUiItem> rows = {
        {"graphics.render_thread", "Graphics", "Render thread", thread_help, UI_TOGGLE, 0, 1, 1, nullptr, 0, nullptr}};
    if (const int discs = disc_count(); discs >= 2) {
        rows.push_back({"media.disc", "Disc", "Selected disc", "Choose a disc, then Insert disc and resume.", UI_RANGE, 1,
                        discs, 1, nullptr, 0, nullptr});
        rows.push_back({"media.insert", "Disc", "Insert disc and resume", "Change the disc while the game keeps running.",
                        UI_ACTION, 0, 0, 0, nullptr, 0, nullptr});
    }
    return rows;
}

static int p_attach(void*, SDL_Window* window, void*, const PsxMenuHost* host) {
    if (!host || host->version != 1) return 0;
    std::lock_guard guard(lock());
    tovel_runtime_ui_destroy(s_ui);
    s_host = host;
    s_window = window;
    s_desktop_scale = SDL_GetWindowDisplayScale(window);
    if (host->video_get) host->video_get(&s_video);
    TovelRuntimeUiStandardDesc desc = {};
    desc.title = "Game menu";
    desc.subtitle = s_subtitle;
    desc.profile = "psx";
    desc.accept_hint = "Enter / Cross";
    desc.back_hint = "Esc / Circle";
    desc.get = cb_get;
    desc.set = cb_set;
    desc.action = cb_action;
    desc.enabled = cb_enabled;
    desc.visibility = cb_visibility;
    desc.pages = UI_PAGE_FULLSCREEN | UI_PAGE_RESUME | UI_PAGE_PAUSE_IN_MENU | UI_PAGE_LAUNCHER | UI_PAGE_QUIT;
    const std::vector<TovelRuntimeUiItem> rows = own_rows();
    desc.extra_items = rows.data();
    desc.extra_count = rows.size();
    s_ui = tovel_runtime_ui_create_standard(&desc);
    return s_ui != nullptr;
}

static int p_event(void*, const void* event) {
    std::lock_guard guard(lock());
    return event && s_ui && sdl_event(*static_cast<const SDL_Event*>(event));
}
static int p_is_open(void*) {
    std::lock_guard guard(lock());
    return tovel_runtime_ui_is_open(s_ui);
}
static void p_set_open(void*, int open) {
    std::lock_guard guard(lock());
    open ? tovel_runtime_ui_open(s_ui) : tovel_runtime_ui_close(s_ui);
}
static void p_draw(void*, int width, int height) {
    std::lock_guard guard(lock());
    draw(width, height);
}
static void p_detach(void*) {
    std::lock_guard guard(lock());
    tovel_runtime_ui_close(s_ui);
    tovel_runtime_ui_destroy(s_ui);
    s_ui = nullptr;
    s_host = nullptr;
}

static const PsxMenuProvider s_provider = {1, "tovel-ui", nullptr, p_attach, p_event, p_is_open, p_set_open, p_draw, p_detach};

} // namespace tui_psx

const PsxMenuProvider* tovel_ui_psx_menu_provider() { return &tui_psx::s_provider; }

// Computes a pixel's color and alpha from its color over black and its color over white.
static u32 find_color_and_alpha(u32 on_black, u32 on_white) {
    const u32 alpha = 255 - ((on_white & 255) - (on_black & 255));
    u32 pixel = alpha << 24;
    for (int shift = 0; shift < 24 && alpha; shift += 8) pixel |= (on_black >> shift & 255) * 255 / alpha << shift;
    return pixel;
}

bool tovel_ui_psx_menu_image(int window_w, int window_h, const u32** pixels, int* width, int* height) {
    constexpr int LINES = 480, NARROWEST = 320, WIDEST = 1920;
    static std::vector<u32> s_image, s_on_white;
    std::lock_guard guard(tui_psx::lock());
    TovelRuntimeUi* ui = tui_psx::s_ui;
    if (!tovel_runtime_ui_is_open(ui)) return false;
    tui_psx::repeat_held();
    const int w = std::clamp(LINES * window_w / std::max(window_h, 1), NARROWEST, WIDEST);
    s_image.assign(size_t(w) * LINES, 0xFF000000);
    s_on_white.assign(s_image.size(), 0xFFFFFFFF);
    const i32 status_frames = ui->status_frames; // drawing twice counts as one frame
    tovel_runtime_ui_render_argb8888(ui, s_on_white.data(), w, LINES, w * 4);
    ui->status_frames = status_frames;
    tovel_runtime_ui_render_argb8888(ui, s_image.data(), w, LINES, w * 4);
    std::transform(s_image.begin(), s_image.end(), s_on_white.begin(), s_image.begin(), find_color_and_alpha);
    *pixels = s_image.data();
    *width = w;
    *height = LINES;
    return true;
}

void tovel_ui_psx_menu_input(u32 command) {
    std::lock_guard guard(tui_psx::lock());
    tui_psx::input(command);
}

void tovel_ui_psx_menu_show_status(const char* text) {
    std::lock_guard guard(tui_psx::lock());
    if (tovel_runtime_ui_is_open(tui_psx::s_ui)) tui_psx::set_status(text);
}
