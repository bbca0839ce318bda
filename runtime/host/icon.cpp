// The window's icon, from psxtovel.png beside the program. Without one the desktop shows its own.
#include "platform/files.h"
#include "runtime/host/window.h"

#include <SDL3/SDL.h>
#include <stb/stb_image.h>
#include <string>
#include <vector>

static std::string find_icon() {
    const std::string folder = program_folder();
    for (const char* place : {"/assets/psxtovel.png", "/psxtovel.png", "/../assets/psxtovel.png"})
        if (file_exists(folder + place)) return folder + place;
    return "";
}

const char* psx_window_icon_path() {
    static const std::string s_path = find_icon();
    return s_path.c_str();
}

void psx_apply_window_icon(SDL_Window* window) {
    constexpr u64 LARGEST_FILE = 16 << 20;
    std::vector<u8> file;
    if (!window || !*psx_window_icon_path() || read_file(psx_window_icon_path(), file, LARGEST_FILE) != FileRead::ok) return;
    int w, h;
    stbi_uc* pixels = stbi_load_from_memory(file.data(), int(file.size()), &w, &h, nullptr, 4);
    if (!pixels) return;
    SDL_Surface* icon = SDL_CreateSurfaceFrom(w, h, SDL_PIXELFORMAT_ABGR8888, pixels, w * 4);
    if (icon) {
        SDL_SetWindowIcon(window, icon);
        SDL_DestroySurface(icon);
    }
    stbi_image_free(pixels);
}
