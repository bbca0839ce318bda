#include "common/log.h"
#include "common/texture_images.h"
#include "launcher/launcher.h"
#include "launcher/shell/shell_local.h"
#include "launcher/text.h"
#include "platform/desktop_windows.h"
#include "platform/environment.h"
#include "platform/gl_functions.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>
#include <cstdlib>

static bool s_quit_sdl = true;

void launcher_platform_set_quit_sdl(int quit) { s_quit_sdl = quit; }

// --- Sizes ---

LauncherWindowSize fit_launcher_window(LauncherWindowSize wished, LauncherWindowSize area) {
    constexpr int AROUND = 64; // room for the desktop's panels and borders
    // Smallest size, if the display has room for it. In a narrower window, the dashboard has only one column.
    constexpr LauncherWindowSize LEAST = {820, 600};
    const LauncherWindowSize room = {area.width - AROUND, area.height - AROUND};
    const bool fits = wished.width <= room.width && wished.height <= room.height;
    if (fits || room.width <= 0 || room.height <= 0) return wished;
    const float scale = std::min(float(room.width) / float(wished.width), float(room.height) / float(wished.height));
    const auto scaled = [&](int size, int room_for_it, int least) {
        const int smaller = int(float(size) * scale);
        return smaller < least && room_for_it >= least ? least : std::min(smaller, room_for_it);
    };
    return {scaled(wished.width, room.width, LEAST.width), scaled(wished.height, room.height, LEAST.height)};
}

// Reads RAZ_FORCE_USABLE_BOUNDS, with which tests simulate a display of another size. Returns false if it isn't set.
static bool forced_area(LauncherWindowSize& area) {
    LauncherWindowSize forced;
    if (sscanf(env_text("RAZ_FORCE_USABLE_BOUNDS"), "%dx%d", &forced.width, &forced.height) != 2) return false;
    if (forced.width <= 0 || forced.height <= 0) return false;
    area = forced;
    return true;
}

static bool usable_area(SDL_DisplayID display, SDL_Rect& area) {
    LauncherWindowSize forced;
    if (forced_area(forced)) {
        area = {0, 0, forced.width, forced.height};
        return true;
    }
    return SDL_GetDisplayUsableBounds(display, &area) && area.w > 0 && area.h > 0;
}

static float content_scale(const LauncherPlatform& shell) {
    // Height of the screen in logical units. It makes letters a 44th of the screen's height.
    constexpr float LINES_FROM_SOFA = 800;
    const float forced = strtof(env_text("RAZ_FORCE_SCALE"), nullptr);
    if (forced > 1 && forced <= 4) return forced;
    if (shell.fills_screen) return std::max(float(shell.pixel_height) / LINES_FROM_SOFA, 1.f);
    const float scale = SDL_GetWindowDisplayScale(shell.window);
    return scale > 0 ? scale : 1;
}

void launcher_platform_refresh_metrics(LauncherPlatform* shell) {
    if (!shell || !shell->window) return;
    int width = 0, height = 0;
    SDL_GetWindowSize(shell->window, &width, &height);
    SDL_GetWindowSizeInPixels(shell->window, &shell->pixel_width, &shell->pixel_height);
    const float scale = shell->content_scale = content_scale(*shell);
    shell->width = width;
    shell->height = height;
    shell->pointer_scale = 1;
    // Some desktops measure windows in pixels, whatever the display's scale. The launcher then has to do the scaling.
    if (width <= 0 || scale <= 1 || (width != shell->pixel_width && !shell->fills_screen)) return;
    shell->width = int(float(shell->pixel_width) / scale);
    shell->height = int(float(shell->pixel_height) / scale);
    if (shell->width > 0) shell->pointer_scale = float(width) / float(shell->width);
}

// --- Place ---

static void resize(SDL_Window* window, LauncherWindowSize size) {
    SDL_SetWindowSize(window, size.width, size.height);
    SDL_SyncWindow(window); // the window reports its old size until the desktop has responded
}

static void center_in(SDL_Window* window, const SDL_Rect& area, int top, int left, int bottom, int right) {
    int width = 0, height = 0;
    SDL_GetWindowSize(window, &width, &height);
    const int x = area.x + left + (area.w - (width + left + right)) / 2;
    const int y = area.y + top + (area.h - (height + top + bottom)) / 2;
    SDL_SetWindowPosition(window, std::max(x, area.x + left), std::max(y, area.y + top));
}

// Places the window. The requested size is in logical units, whose size is only known once the window is open.
static void place_window(LauncherPlatform* shell, LauncherWindowSize wished) {
    SDL_Window* window = shell->window;
    const float scale = shell->pointer_scale > 0 ? shell->pointer_scale : 1;
    const LauncherWindowSize target = {int(float(wished.width) * scale), int(float(wished.height) * scale)};
    const SDL_DisplayID display = SDL_GetDisplayForWindow(window);
    SDL_Rect area;
    if (!usable_area(display, area)) {
        if (scale == 1) return;
        resize(window, target);
        if (SDL_GetDisplayBounds(display, &area)) center_in(window, area, 0, 0, 0, 0);
        return launcher_platform_refresh_metrics(shell);
    }
    int top = 0, left = 0, bottom = 0, right = 0;
    SDL_GetWindowBordersSize(window, &top, &left, &bottom, &right);
    const int margin = 2 * int(16 * scale);
    const LauncherWindowSize room = {area.w - left - right - margin, area.h - top - bottom - margin};
    const bool too_large = room.width > 0 && room.height > 0 && (target.width > room.width || target.height > room.height);
    resize(window,
           too_large ? LauncherWindowSize{std::min(target.width, room.width), std::min(target.height, room.height)} : target);
    center_in(window, area, top, left, bottom, right);
    if (too_large) SDL_MaximizeWindow(window);
    launcher_platform_refresh_metrics(shell);
}

void launcher_platform_fill_screen(LauncherPlatform* shell) {
    SDL_Window* window = shell->window;
    SDL_Rect screen;
    // Resizes the window first, because without a desktop, nothing else may enlarge it.
    if (SDL_GetDisplayBounds(SDL_GetDisplayForWindow(window), &screen)) {
        SDL_SetWindowPosition(window, screen.x, screen.y);
        resize(window, {screen.w, screen.h});
    }
    SDL_SetWindowFullscreen(window, true);
    SDL_SyncWindow(window);
    shell->fills_screen = true;
    launcher_platform_refresh_metrics(shell);
}

// --- Opening and closing ---

static bool fail(const char* what) {
    log_plain_error("[launcher] %s failed: %s", what, SDL_GetError());
    return false;
}

static bool open_window(LauncherPlatform& shell, const char* title, LauncherWindowSize size, Uint64 flags) {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);
    shell.window = create_window(title, size.width, size.height, flags | SDL_WINDOW_OPENGL);
    if (!shell.window) return fail("SDL_CreateWindow");
    shell.context = SDL_GL_CreateContext(shell.window);
    if (!shell.context) return fail("SDL_GL_CreateContext");
    SDL_GL_MakeCurrent(shell.window, shell.context);
    return gl_load_functions() || fail("OpenGL");
}

static void close_window(LauncherPlatform& shell) {
    if (shell.context) SDL_GL_DestroyContext(shell.context);
    if (shell.window) destroy_window(shell.window);
    shell.context = nullptr;
    shell.window = nullptr;
}

bool launcher_platform_can_open() {
    SDL_Window* const window = SDL_GL_GetCurrentWindow();
    const SDL_GLContext context = SDL_GL_GetCurrentContext();
    LauncherPlatform shell;
    const bool can_open = open_window(shell, "", {64, 64}, SDL_WINDOW_HIDDEN);
    close_window(shell);
    SDL_GL_MakeCurrent(window, context);
    return can_open;
}

bool launcher_platform_open(LauncherPlatform* shell, const char* title, int width, int height) {
    if (!shell) return false;
    *shell = {};
    launcher_boot_timing_mark("tui:platform_open:begin");
    SDL_SetHint("SDL_JOYSTICK_HIDAPI_PS5", "1");
    if (!SDL_Init(SDL_INIT_VIDEO | SDL_INIT_GAMEPAD | SDL_INIT_SENSOR)) {
        log_plain_error("[launcher] SDL_Init failed: %s", SDL_GetError());
        return false;
    }
    const int version = SDL_GetVersion();
    log_plain_error("[launcher] SDL runtime %d.%d.%d (%s)", version / 1000000, version / 1000 % 1000, version % 1000,
                    SDL_GetRevision());

    Uint64 flags = SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIGH_PIXEL_DENSITY;
    if (*env_text("RAZ_SCRIPT") && *env_text("RAZ_TEST_HIDDEN")) flags |= SDL_WINDOW_HIDDEN;
    const bool has_wish = width > 0 && height > 0;
    LauncherWindowSize size = {width, height};
    SDL_Rect area;
    if (has_wish && usable_area(SDL_GetPrimaryDisplay(), area)) size = fit_launcher_window(size, {area.w, area.h});

    if (!open_window(*shell, text_or(title, "Launcher"), size, flags)) {
        launcher_platform_close(shell);
        return false;
    }
    SDL_GL_SetSwapInterval(1);
    launcher_platform_refresh_metrics(shell);
    if (has_wish) place_window(shell, {width, height});
    launcher_boot_timing_mark("tui:platform_open:window+gl_ready");
    return true;
}

void launcher_platform_present(LauncherPlatform* shell) {
    if (shell && shell->window) SDL_GL_SwapWindow(shell->window);
}

void launcher_platform_close(LauncherPlatform* shell) {
    if (!shell) return;
    close_window(*shell);
    if (s_quit_sdl) SDL_Quit();
}

void launcher_platform_set_icon(LauncherPlatform* shell, const char* path) {
    TextureImage image;
    if (!shell || !shell->window || !has_text(path) || !texture_image_load(path, TEXTURE_BYTES_MAX, &image)) return;
    const int width = int(image.width), height = int(image.height);
    if (SDL_Surface* icon = SDL_CreateSurfaceFrom(width, height, SDL_PIXELFORMAT_ABGR8888, image.pixels.data(), width * 4)) {
        SDL_SetWindowIcon(shell->window, icon);
        SDL_DestroySurface(icon);
    }
}
