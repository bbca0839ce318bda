#include "runtime/host/session.h"

#include "common/log.h"
#include "platform/desktop_windows.h"
#include "platform/environment.h"
#include "runtime/audio/audio.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/frame/frame.h"
#include "runtime/frame/pause.h"
#include "runtime/gpu/gpu.h"
#include "runtime/menu/menu.h"
#include "runtime/render/backend.h"
#include "runtime/reports/quit.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"

#include <SDL3/SDL.h>
#include <string>

// Makes gamepads report input while another window has the focus, and with all of their features.
static void set_hints() {
    SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1");
    SDL_SetHint("SDL_JOYSTICK_HIDAPI", "1");
    SDL_SetHint("SDL_JOYSTICK_RAWINPUT", "0");
    SDL_SetHintWithPriority("SDL_JOYSTICK_ENHANCED_REPORTS", "1", SDL_HINT_OVERRIDE);
    SDL_SetHint("SDL_JOYSTICK_HIDAPI_XBOX", "1");
}

bool session_start_sdl() {
    set_hints();
    if (SDL_InitSubSystem(SDL_INIT_VIDEO | SDL_INIT_GAMEPAD)) return true;
    log_plain_error("SDL_Init failed: %s", SDL_GetError());
    return false;
}

// Returns whether the game would be played unseen. Without a display, SDL takes a driver that shows nothing.
static bool is_unseen(const SessionOptions& options) {
    if (options.headless || options.window.hidden || has_screen()) return false;
    return !env_is_set("SDL_VIDEODRIVER") && !env_is_set("SDL_VIDEO_DRIVER");
}

static bool open_window(const WindowOptions& options) {
    if (window_open(options)) return true;
    if (gr_backend() == GR_SOFTWARE) return false;
    log_error("can't open a window for this renderer; falling back to software");
    gpu_use_renderer(GR_SOFTWARE);
    return window_open(options);
}

static bool open_screen(const SessionOptions& options) {
    const int wanted = gr_backend();
    if (!open_window(options.window) || !present_start()) return false;
    g_failed_renderer = gr_backend() == wanted ? int(GR_SOFTWARE) : wanted;
    if (g_failed_renderer) {
        const std::string name = g_failed_renderer == GR_OPENGL ? "OpenGL" : "Vulkan";
        host_osd_warn((name + " isn't available.\nUsing the Software renderer instead.").c_str(), 6000);
    }
    // This must come after present_start(), for which SDL may recreate the window.
    const int fullscreen = options.window.hidden ? FULLSCREEN_OFF : options.fullscreen;
    if (psx_window_fullscreen_set(g_sdl_window, &g_window_fullscreen, fullscreen) != 0)
        log_plain_error("Fullscreen setup failed: %s", SDL_GetError());
    refresh_host_display_cadence(true);
    log_present_cadence();
    return true;
}

bool session_start(const SessionOptions& options) {
    session_quit_reset();
    g_headless = options.headless;
    const bool has_window = !g_headless || options.draws_hidden;
    const bool is_unattended = g_headless || options.window.hidden; // nobody is there to bring a missing file back
    g_cdrom_wait_for_file = is_unattended ? nullptr : host_pause_loops;
    g_memcard_wait_for_drive = is_unattended ? nullptr : host_wait_for_card;
    // SDL's signal handlers turn Ctrl+C into an event, but nobody reads events in a headless run.
    if (g_headless) SDL_SetHint("SDL_NO_SIGNAL_HANDLERS", "1");
    if (has_window && !session_start_sdl()) return false;
    if (has_window && is_unseen(options)) {
        log_plain_error("SDL_Init failed: there is no display to show the game on");
        SDL_Quit();
        return false;
    }
    if (!g_headless) input_start(options.input);
    audio_start(!g_headless, options.audio_buffer_ms);
    if (has_window && !open_screen(options)) {
        session_end();
        return false;
    }
    present_session_reset();
    gpu_set_vblank_callback(sdl_vblank_present);
    return true;
}

void session_end() {
    g_memcard_wait_for_drive = nullptr; // cards may still be written at exit, when nothing can wait for a drive
    // If another program follows, sound isn't stopped, because a sound server that hangs would delay that program.
    const bool is_last = session_next() == AFTER_SESSION_EXIT;
    gpu_set_vblank_callback(nullptr);
    menu_detach();
    input_end();
    if (is_last) audio_stop();
    present_end();
    window_close();
    if (is_last) SDL_Quit();
}
