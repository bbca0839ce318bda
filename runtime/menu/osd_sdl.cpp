#include "runtime/menu/osd.h"

#include <SDL3/SDL.h>
#include <algorithm>

// An image and the texture that shows it, made for one renderer.
struct OsdTexture {
    OsdImage image;
    SDL_Texture* texture;
    int width, height;
    u32 version; // of the image in it
};
static OsdTexture s_text, s_bar;

static void release(OsdTexture& t) {
    if (t.texture) SDL_DestroyTexture(t.texture);
    t.texture = nullptr;
}

void host_osd_release_sdl() {
    release(s_text);
    release(s_bar);
}

static bool upload(SDL_Renderer* renderer, OsdTexture& t) {
    const OsdImage& image = t.image;
    if (!t.texture || t.width != image.width || t.height != image.height) {
        release(t);
        t.texture = SDL_CreateTexture(renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING,
                                      image.width, image.height);
        if (!t.texture) return false;
        t.width = image.width;
        t.height = image.height;
        t.version = 0;
    }
    if (t.version != image.version) SDL_UpdateTexture(t.texture, nullptr, image.pixels, image.width * 4);
    t.version = image.version;
    return true;
}

static void draw(SDL_Renderer* renderer, OsdTexture& t, int x, int y, int scale) {
    const SDL_FRect to = {float(x), float(y), float(t.image.width * scale), float(t.image.height * scale)};
    if (upload(renderer, t)) SDL_RenderTexture(renderer, t.texture, nullptr, &to);
}

void host_osd_draw_sdl(SDL_Renderer* renderer) {
    int w = 0, h = 0;
    SDL_GetRenderLogicalPresentation(renderer, &w, &h, nullptr);
    if (!w || !h) SDL_GetRenderOutputSize(renderer, &w, &h);
    const int scale = std::clamp(h / 480, 1, 8), margin = 8 * scale;
    if (host_osd_image(s_text.image)) draw(renderer, s_text, margin, margin, scale);
    if (host_osd_volume_image(s_bar.image)) {
        const int x = w - margin - s_bar.image.width * scale, y = (h - s_bar.image.height * scale) / 2;
        draw(renderer, s_bar, std::max(x, margin), std::max(y, margin), scale);
    }
}
