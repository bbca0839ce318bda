#include "runtime/host/graphics_card.h"

#include "common/log.h"
#include "platform/desktop_windows.h"
#include "runtime/host/session.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <iterator>
#include <string>

static std::string driver_name() {
    constexpr unsigned GL_RENDERER = 0x1F01;
    using GetString = const char* (*)(unsigned);
    std::string name;
    SDL_Window* window = create_window("", 64, 64, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    const SDL_GLContext context = window ? SDL_GL_CreateContext(window) : nullptr;
    const auto get_string = context ? reinterpret_cast<GetString>(SDL_GL_GetProcAddress("glGetString")) : nullptr;
    if (const char* told = get_string ? get_string(GL_RENDERER) : nullptr) name = told;
    if (context) SDL_GL_DestroyContext(context);
    if (window) destroy_window(window);
    return name;
}

static bool look_for_card() {
    if (!session_start_sdl() || !has_screen()) return true;
    constexpr const char* ON_THE_PROCESSOR[] = {"llvmpipe", "softpipe", "swrast", "SwiftShader", "Basic Render"};
    const std::string name = driver_name();
    const auto is_named = [&](const char* driver) { return name.find(driver) != name.npos; };
    if (std::none_of(std::begin(ON_THE_PROCESSOR), std::end(ON_THE_PROCESSOR), is_named)) return true;
    log_info("OpenGL runs without a graphics card (%s)", name.c_str());
    return false;
}

bool opengl_has_card() {
    static const bool s_has_card = look_for_card();
    return s_has_card;
}
