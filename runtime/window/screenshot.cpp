#include "runtime/window/screenshot.h"

#include "common/png.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <cstring>
#include <vector>

int present_shot_request(const char* path) { return g_sdl_window ? present_shot_queue(path) : 0; }

static bool write_picture(const char* path, const SDL_Surface& rgb) {
    const size_t row_bytes = size_t(rgb.w) * 3;
    std::vector<u8> rows(row_bytes * rgb.h);
    for (int y = 0; y < rgb.h; y++)
        memcpy(rows.data() + y * row_bytes, static_cast<const u8*>(rgb.pixels) + size_t(y) * rgb.pitch, row_bytes);
    return png_write(path, u32(rgb.w), u32(rgb.h), 3, rows.data());
}

void software_present_capture(SDL_Renderer* renderer) {
    char path[SHOT_PATH_BYTES];
    if (!present_shot_take(path, SHOT_PATH_BYTES)) return;
    SDL_Surface* shown = SDL_RenderReadPixels(renderer, nullptr);
    SDL_Surface* rgb = shown ? SDL_ConvertSurface(shown, SDL_PIXELFORMAT_RGB24) : nullptr;
    present_shot_done(rgb && write_picture(path, *rgb));
    SDL_DestroySurface(rgb);
    SDL_DestroySurface(shown);
}
