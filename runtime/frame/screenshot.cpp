#include "runtime/frame/screenshot.h"

#include "common/png.h"
#include "runtime/host/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <vector>

constexpr int PATH_BYTES = 512;
static std::mutex s_present_shot_mtx;
static char s_present_shot_path[PATH_BYTES]; // "": nothing is asked for
static std::atomic<u32> s_present_shot_seq;
static std::atomic<int> s_present_shot_ok;

int present_shot_request(const char* path) {
    if (!path || !*path || strlen(path) >= PATH_BYTES || !g_sdl_window) return 0;
    std::lock_guard lock(s_present_shot_mtx);
    strcpy(s_present_shot_path, path);
    return 1;
}

int present_shot_take(char* path, int size) {
    if (!path || size <= 0) return 0;
    std::lock_guard lock(s_present_shot_mtx);
    if (!*s_present_shot_path) return 0;
    strncpy(path, s_present_shot_path, size_t(size));
    path[size - 1] = 0;
    *s_present_shot_path = 0;
    return 1;
}

void present_shot_done(int ok) {
    s_present_shot_ok = ok != 0;
    s_present_shot_seq++;
}

u32 present_shot_seq() { return s_present_shot_seq; }
int present_shot_ok() { return s_present_shot_ok; }

static bool write_picture(const char* path, const SDL_Surface& rgb) {
    const size_t row_bytes = size_t(rgb.w) * 3;
    std::vector<u8> rows(row_bytes * rgb.h);
    for (int y = 0; y < rgb.h; y++)
        memcpy(rows.data() + y * row_bytes, static_cast<const u8*>(rgb.pixels) + size_t(y) * rgb.pitch,
               row_bytes);
    return png_write(path, u32(rgb.w), u32(rgb.h), 3, rows.data());
}

void software_present_capture(SDL_Renderer* renderer) {
    char path[PATH_BYTES];
    if (!present_shot_take(path, PATH_BYTES)) return;
    SDL_Surface* shown = SDL_RenderReadPixels(renderer, nullptr);
    SDL_Surface* rgb = shown ? SDL_ConvertSurface(shown, SDL_PIXELFORMAT_RGB24) : nullptr;
    present_shot_done(rgb && write_picture(path, *rgb));
    SDL_DestroySurface(rgb);
    SDL_DestroySurface(shown);
}
