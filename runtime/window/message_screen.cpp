#include "runtime/window/message_screen.h"

#include "common/overlay_picture.h"
#include "common/text.h"
#include "platform/clock.h"
#include "platform/desktop_windows.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <vector>

// --- The picture ---

static constexpr int LINES = 480, SCALE = 2, LETTER = 8 * SCALE, LINE = 20, MARGIN = 40;

// Breaks text into lines of at most `room` letters, at spaces if possible.
static std::vector<std::string_view> broken(std::string_view text, size_t room) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        size_t end = std::min(text.find('\n'), text.size());
        if (end > room) {
            const size_t space = text.rfind(' ', room);
            end = space == text.npos ? room : space;
        }
        lines.push_back(text.substr(0, end));
        const bool at_break = end < text.size() && (text[end] == ' ' || text[end] == '\n');
        text.remove_prefix(end + at_break);
    }
    return lines;
}

// Draws the message into a picture of this size. Returns false if the text is too long for it.
static bool draw_message(OverlayPicture& picture, int width, int height, const std::string& title, const std::string& text) {
    constexpr u32 BACKGROUND = 0xFF101010, WHITE = 0xFFFFFFFF, GRAY = 0xFFA0A0A0, TITLE = 0xFFFFC040;
    draw::clear(picture, width, height, BACKGROUND);
    draw::text(picture, MARGIN, MARGIN, SCALE, TITLE, title);
    draw::text(picture, MARGIN, height - MARGIN - LINE, SCALE, GRAY, "PRESS ANY BUTTON");
    int y = MARGIN + 2 * LINE;
    for (const std::string_view line : broken(text, size_t((width - 2 * MARGIN) / LETTER))) {
        if (y > height - MARGIN - 3 * LINE) return false;
        draw::text(picture, MARGIN, y, SCALE, WHITE, line);
        y += LINE;
    }
    return true;
}

static void show(SDL_Renderer* renderer, const std::string& title, const std::string& text) {
    int w = 0, h = 0;
    SDL_GetRenderOutputSize(renderer, &w, &h);
    OverlayPicture picture;
    // Letters get smaller for long texts, down to a fourth of their usual size.
    for (int lines = LINES; lines <= 4 * LINES; lines += LINES / 4)
        if (draw_message(picture, std::max(lines * w / std::max(h, 1), lines), lines, title, text)) break;
    SDL_Texture* texture =
        SDL_CreateTexture(renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING, picture.width, picture.height);
    if (texture) SDL_UpdateTexture(texture, nullptr, picture.pixels.data(), picture.width * 4);
    if (texture) SDL_RenderTexture(renderer, texture, nullptr, nullptr);
    SDL_RenderPresent(renderer);
    if (texture) SDL_DestroyTexture(texture);
}

// --- The player ---

static std::vector<SDL_Gamepad*> open_gamepads() {
    std::vector<SDL_Gamepad*> gamepads;
    SDL_JoystickID* ids = SDL_GetGamepads(nullptr);
    for (int i = 0; ids && ids[i]; i++) gamepads.push_back(SDL_OpenGamepad(ids[i]));
    SDL_free(ids);
    return gamepads;
}

static void wait_for_player(SDL_Renderer* renderer, const std::string& title, const std::string& text,
                            std::vector<SDL_Gamepad*>& gamepads) {
    // The message stays at least this long, because the player may be in the middle of a game and pressing buttons.
    constexpr u64 LEAST_MS = 700;
    constexpr int REDRAW_MS = 100;
    const u64 start = psx_host_mono_ms();
    for (bool seen = false; !seen;) {
        show(renderer, title, text);
        SDL_Event event;
        for (bool more = SDL_WaitEventTimeout(&event, REDRAW_MS); more; more = SDL_PollEvent(&event)) {
            if (event.type == SDL_EVENT_GAMEPAD_ADDED) gamepads.push_back(SDL_OpenGamepad(event.gdevice.which));
            // Keys that the player was already holding repeat.
            const bool pressed = event.type == SDL_EVENT_GAMEPAD_BUTTON_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_DOWN ||
                                 (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat);
            const bool closed = event.type == SDL_EVENT_QUIT || event.type == SDL_EVENT_WINDOW_CLOSE_REQUESTED;
            seen |= closed || (pressed && psx_host_mono_ms() - start >= LEAST_MS);
        }
    }
}

// Returns a window that fills the screen, or two thirds of it. Its size is right from the start, because there may be no desktop
// that could enlarge it.
static SDL_Window* open_window(const std::string& title, bool fills_screen) {
    SDL_Rect screen = {0, 0, 640, LINES};
    SDL_GetDisplayBounds(SDL_GetPrimaryDisplay(), &screen);
    if (fills_screen) return create_window(title.c_str(), screen.w, screen.h, SDL_WINDOW_FULLSCREEN);
    return create_window(title.c_str(), screen.w * 2 / 3, screen.h * 2 / 3, 0);
}

bool message_screen_show(const std::string& title, const std::string& text, bool on_television) {
    constexpr auto NEEDED = SDL_INIT_VIDEO | SDL_INIT_GAMEPAD;
    SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1"); // desktops don't give the focus to every new window
    if (!SDL_InitSubSystem(NEEDED)) return false;
    SDL_Window* const current = SDL_GL_GetCurrentWindow();
    const SDL_GLContext context = SDL_GL_GetCurrentContext();
    std::vector<SDL_Gamepad*> gamepads = open_gamepads();
    const bool is_wanted = has_screen() && (on_television || !gamepads.empty());
    SDL_Window* window = is_wanted ? open_window(title, on_television) : nullptr;
    SDL_Renderer* renderer = window ? SDL_CreateRenderer(window, nullptr) : nullptr;
    if (renderer) {
        wait_for_player(renderer, as_ascii(title), as_ascii(text), gamepads);
        SDL_DestroyRenderer(renderer);
    }
    for (SDL_Gamepad* gamepad : gamepads)
        if (gamepad) SDL_CloseGamepad(gamepad);
    if (window) destroy_window(window);
    if (current) SDL_GL_MakeCurrent(current, context);
    SDL_QuitSubSystem(NEEDED);
    return renderer != nullptr;
}
