#include "runtime/window/osd.h"

#include "runtime/window/canvas.h"
#include "runtime/window/menu_host.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cmath>

// An image of the on-screen display, and the texture that shows it. The texture belongs to one renderer.
struct OsdTexture {
    OsdImage image;
    SDL_Texture* texture;
    int width, height;
    u32 version; // version of the image that was uploaded last
};

namespace {

// The texture for a picture that another module owns.
struct OverlayTexture {
    SDL_Texture* texture;
    int width, height;
};

} // namespace

static OsdTexture s_text, s_bar;
static OverlayTexture s_rewind, s_menu;

template <typename Texture> static void release(Texture& t) {
    if (t.texture) SDL_DestroyTexture(t.texture);
    t.texture = nullptr;
}

void host_osd_release_sdl() {
    release(s_text);
    release(s_bar);
    release(s_rewind);
    release(s_menu);
    menu_canvas_release();
}

static bool upload(SDL_Renderer* renderer, OsdTexture& t) {
    const OsdImage& image = t.image;
    if (!t.texture || t.width != image.width || t.height != image.height) {
        release(t);
        t.texture =
            SDL_CreateTexture(renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING, image.width, image.height);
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

static void draw_overlay(SDL_Renderer* renderer, OverlayTexture& t, const OverlayImages::Image& image, const SDL_FRect& to) {
    const auto [pixels, width, height] = image;
    if (!pixels) return;
    if (!t.texture || t.width != width || t.height != height) {
        release(t);
        t = {SDL_CreateTexture(renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING, width, height), width, height};
        if (!t.texture) return;
        SDL_SetTextureBlendMode(t.texture, SDL_BLENDMODE_BLEND);
    }
    SDL_UpdateTexture(t.texture, nullptr, pixels, width * 4);
    SDL_RenderTexture(renderer, t.texture, nullptr, &to);
}

// Draws the open menu. The rewind browser slides in from below, and the other menus cover the whole window.
static void draw_menus(SDL_Renderer* renderer, int w, int h) {
    constexpr int DESIGNED_HEIGHT = 480;
    const auto [rewind, menu, slide] = psx_host_overlay_images(w, h, false);
    const float shown = float(rewind.h * std::max(h, DESIGNED_HEIGHT)) / DESIGNED_HEIGHT;
    draw_overlay(renderer, s_rewind, rewind, {0, float(h) - std::round(shown * slide), float(w), shown});
    draw_overlay(renderer, s_menu, menu, {0, 0, float(w), float(h)});
    g_host_overlay_renderer = renderer;
    int width = 0, height = 0;
    SDL_GetRenderOutputSize(renderer, &width, &height);
    psx_host_overlay_draw(width, height);
    g_host_overlay_renderer = nullptr;
}

void host_osd_draw_sdl(SDL_Renderer* renderer) {
    int w = 0, h = 0;
    SDL_GetRenderLogicalPresentation(renderer, &w, &h, nullptr);
    if (!w || !h) SDL_GetRenderOutputSize(renderer, &w, &h);
    draw_menus(renderer, w, h);
    const auto [scale, margin, room] = host_osd_layout(w, h);
    if (host_osd_image(s_text.image, room)) draw(renderer, s_text, margin, margin, scale);
    if (host_osd_volume_image(s_bar.image)) {
        const int x = w - margin - s_bar.image.width * scale, y = (h - s_bar.image.height * scale) / 2;
        draw(renderer, s_bar, std::max(x, margin), std::max(y, margin), scale);
    }
}
