#define SDL3_LAYER
#include "SDL3/SDL_render.h"

#include <SDL2/SDL.h>
#include <vector>

static int driver_index(const char* name) {
    SDL_RendererInfo info;
    for (int i = 0; name && i < SDL_GetNumRenderDrivers(); i++)
        if (SDL_GetRenderDriverInfo(i, &info) == 0 && SDL_strcasecmp(info.name, name) == 0) return i;
    return -1; // any driver
}

SDL_Renderer* sdl3_CreateRenderer(SDL_Window* window, const char* name) {
    return SDL_CreateRenderer(window, driver_index(name), 0);
}
void sdl3_DestroyRenderer(SDL_Renderer* renderer) { SDL_DestroyRenderer(renderer); }

const char* sdl3_GetRendererName(SDL_Renderer* renderer) {
    SDL_RendererInfo info;
    return SDL_GetRendererInfo(renderer, &info) == 0 ? info.name : nullptr;
}

bool sdl3_SetRenderVSync(SDL_Renderer* renderer, int vsync) { return SDL_RenderSetVSync(renderer, vsync) == 0; }
bool sdl3_GetRenderOutputSize(SDL_Renderer* renderer, int* w, int* h) { return SDL_GetRendererOutputSize(renderer, w, h) == 0; }

bool sdl3_SetRenderLogicalPresentation(SDL_Renderer* renderer, int w, int h, SDL_RendererLogicalPresentation mode) {
    const bool whole_numbers = mode == SDL_LOGICAL_PRESENTATION_INTEGER_SCALE;
    if (mode == SDL_LOGICAL_PRESENTATION_DISABLED) w = h = 0;
    return SDL_RenderSetIntegerScale(renderer, SDL_bool(whole_numbers)) == 0 && SDL_RenderSetLogicalSize(renderer, w, h) == 0;
}

bool sdl3_GetRenderLogicalPresentation(SDL_Renderer* renderer, int* w, int* h, SDL_RendererLogicalPresentation* mode) {
    if (!renderer) return false;
    int width, height;
    SDL_RenderGetLogicalSize(renderer, &width, &height);
    if (w) *w = width;
    if (h) *h = height;
    if (mode)
        *mode = !width                                ? SDL_LOGICAL_PRESENTATION_DISABLED
                : SDL_RenderGetIntegerScale(renderer) ? SDL_LOGICAL_PRESENTATION_INTEGER_SCALE
                                                      : SDL_LOGICAL_PRESENTATION_LETTERBOX;
    return true;
}

bool sdl3_SetRenderDrawColor(SDL_Renderer* renderer, Uint8 r, Uint8 g, Uint8 b, Uint8 a) {
    return SDL_SetRenderDrawColor(renderer, r, g, b, a) == 0;
}
bool sdl3_RenderClear(SDL_Renderer* renderer) { return SDL_RenderClear(renderer) == 0; }

bool sdl3_RenderTexture(SDL_Renderer* renderer, SDL_Texture* texture, const sdl3_FRect* from, const sdl3_FRect* to) {
    SDL_Rect source;
    SDL_FRect target;
    if (from) source = {int(from->x), int(from->y), int(from->w), int(from->h)};
    if (to) target = {to->x, to->y, to->w, to->h};
    return SDL_RenderCopyF(renderer, texture, from ? &source : nullptr, to ? &target : nullptr) == 0;
}

bool sdl3_RenderGeometryRaw(SDL_Renderer* renderer, SDL_Texture* texture, const float* xy, int xy_stride,
                            const sdl3_FColor* color, int color_stride, const float* uv, int uv_stride, int num_vertices,
                            const void* indices, int num_indices, int size_indices) {
    const auto byte = [](float value) { return Uint8(SDL_clamp(value, 0.f, 1.f) * 255 + 0.5f); };
    static std::vector<SDL_Color> s_colors;
    s_colors.clear();
    for (int i = 0; i < num_vertices; i++) {
        const auto* at = reinterpret_cast<const char*>(color) + size_t(i) * size_t(color_stride);
        const auto& c = *reinterpret_cast<const sdl3_FColor*>(at);
        s_colors.push_back({byte(c.r), byte(c.g), byte(c.b), byte(c.a)});
    }
    return SDL_RenderGeometryRaw(renderer, texture, xy, xy_stride, s_colors.data(), sizeof(SDL_Color), uv, uv_stride,
                                 num_vertices, indices, num_indices, size_indices) == 0;
}

bool sdl3_SetRenderClipRect(SDL_Renderer* renderer, const sdl3_Rect* rect) {
    SDL_Rect limit;
    if (rect) limit = {rect->x, rect->y, rect->w, rect->h};
    return SDL_RenderSetClipRect(renderer, rect ? &limit : nullptr) == 0;
}

// Returns the part of the window that the logical picture covers, without the bars beside it.
static SDL_Rect picture_area(SDL_Renderer* renderer, int logical_w, int logical_h) {
    int w = 0, h = 0;
    SDL_GetRendererOutputSize(renderer, &w, &h);
    if (!logical_w || !logical_h) return {0, 0, w, h};
    float scale;
    SDL_RenderGetScale(renderer, &scale, nullptr);
    const int width = SDL_min(w, int(float(logical_w) * scale + 0.01f));
    const int height = SDL_min(h, int(float(logical_h) * scale + 0.01f));
    return {(w - width) / 2, (h - height) / 2, width, height};
}

sdl3_Surface* sdl3_RenderReadPixels(SDL_Renderer* renderer, const sdl3_Rect* rect) {
    if (!renderer) return nullptr;
    int logical_w, logical_h;
    SDL_RenderGetLogicalSize(renderer, &logical_w, &logical_h);
    SDL_Rect area = picture_area(renderer, logical_w, logical_h);
    if (rect) {
        const SDL_Rect wanted = {rect->x, rect->y, rect->w, rect->h};
        if (!SDL_IntersectRect(&wanted, &area, &area)) return nullptr;
    }
    std::vector<Uint32> pixels(size_t(area.w) * area.h);
    // SDL 2 takes the area in pixels only while no logical size is set.
    SDL_RenderSetLogicalSize(renderer, 0, 0);
    const int failed = SDL_RenderReadPixels(renderer, &area, SDL_PIXELFORMAT_ARGB8888, pixels.data(), area.w * 4);
    SDL_RenderSetLogicalSize(renderer, logical_w, logical_h);
    if (failed) return nullptr;
    sdl3_Surface view = {0, SDL_PIXELFORMAT_ARGB8888, area.w, area.h, area.w * 4, pixels.data(), 1, nullptr};
    return sdl3_ConvertSurface(&view, SDL_PIXELFORMAT_ARGB8888);
}

bool sdl3_RenderPresent(SDL_Renderer* renderer) {
    if (!renderer) return false;
    SDL_RenderPresent(renderer);
    return true;
}

SDL_Texture* sdl3_CreateTexture(SDL_Renderer* renderer, sdl3_PixelFormat format, sdl3_TextureAccess access, int w, int h) {
    SDL_Texture* texture = SDL_CreateTexture(renderer, format, access, w, h);
    if (texture) SDL_SetTextureScaleMode(texture, SDL_ScaleModeLinear); // SDL3's default
    return texture;
}
void sdl3_DestroyTexture(SDL_Texture* texture) { SDL_DestroyTexture(texture); }

bool sdl3_UpdateTexture(SDL_Texture* texture, const sdl3_Rect* rect, const void* pixels, int pitch) {
    SDL_Rect part;
    if (rect) part = {rect->x, rect->y, rect->w, rect->h};
    return SDL_UpdateTexture(texture, rect ? &part : nullptr, pixels, pitch) == 0;
}
bool sdl3_SetTextureScaleMode(SDL_Texture* texture, sdl3_ScaleMode mode) {
    return SDL_SetTextureScaleMode(texture, static_cast<SDL_ScaleMode>(mode)) == 0;
}
bool sdl3_SetTextureBlendMode(SDL_Texture* texture, sdl3_BlendMode mode) {
    return SDL_SetTextureBlendMode(texture, static_cast<SDL_BlendMode>(mode)) == 0;
}
