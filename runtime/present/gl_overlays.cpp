// Draws what the host shows together with the picture: a bezel around it, and over it messages, the volume, menus, and what
// mods draw.
#include "runtime/present/gl_present_local.h"

#include "common/log.h"
#include "common/texture_images.h"
#include "runtime/window/canvas.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/osd.h"

#include <SDL3/SDL.h>
#include <cmath>

static Overlays s_overlays;

WindowSize window_size() { return s_overlays.window; }

Overlays collect_overlays() {
    Overlays o = {};
    SDL_GetWindowSizeInPixels(g_gl.win, &o.window.w, &o.window.h);
    o.window = {std::max(o.window.w, 1), std::max(o.window.h, 1)};
    o.images = psx_host_overlay_images(o.window.w, o.window.h, false);
    o.wanted = o.images.menu.pixels || host_osd_needs_present();
    return o;
}

void use_overlays(const Overlays& overlays) { s_overlays = overlays; }
bool overlays_wanted() { return s_overlays.wanted; }

// --- Pictures ---

namespace {

// The texture of one overlay. Messages and the volume bar are only uploaded again if their `version` has changed.
struct OverlayTexture {
    GLuint tex;
    int w, h;
    u32 version;
};

} // namespace

static OverlayTexture s_text, s_bar, s_rewind, s_menu, s_bezel;

static void free_texture(OverlayTexture& t) {
    if (t.tex) p_glDeleteTextures(1, &t.tex);
    t = {};
}

static void upload(OverlayTexture& t, const u32* pixels, int w, int h) {
    if (!t.tex || t.w != w || t.h != h) {
        if (t.tex) p_glDeleteTextures(1, &t.tex);
        t = {make_texture(GL_RGBA8, w, h), w, h, 0};
    }
    p_glBindTexture(GL_TEXTURE_2D, t.tex);
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, w, h, GL_BGRA, GL_UNSIGNED_BYTE, pixels);
}

// Draws an overlay at `to`, which counts from the window's top.
static void draw(const OverlayTexture& t, const WindowSize& window, const WindowRect& to) {
    draw_picture(whole_texture(t.tex, t.w, t.h), {to.x, window.h - to.y - to.h, to.w, to.h}, {.plain = true, .blended = true});
}

static void draw_osd_image(OverlayTexture& t, const OsdImage& image, const WindowSize& window, WindowRect to) {
    if (!t.tex || t.version != image.version) upload(t, image.pixels, image.width, image.height);
    t.version = image.version;
    draw(t, window, to);
}

static void draw_osd(const WindowSize& window) {
    static OsdImage s_text_image, s_bar_image;
    static bool s_has_text, s_has_bar;
    const auto [scale, margin, room] = host_osd_layout(window.w, window.h);
    // A generated picture gets the same text as the guest's picture that follows it. That one is already finished.
    if (!g_present_kind.generated) {
        s_has_text = host_osd_image(s_text_image, room);
        s_has_bar = host_osd_volume_image(s_bar_image);
    }
    if (s_has_text) {
        const int w = s_text_image.width * scale, h = s_text_image.height * scale;
        draw_osd_image(s_text, s_text_image, window, {margin, margin, w, h});
    }
    if (s_has_bar) {
        const int w = s_bar_image.width * scale, h = s_bar_image.height * scale;
        draw_osd_image(s_bar, s_bar_image, window,
                       {std::max(window.w - margin - w, margin), std::max((window.h - h) / 2, margin), w, h});
    }
}

static void draw_menus(const WindowSize& window) {
    if (const OverlayImages::Image& image = s_overlays.images.rewind; image.pixels) {
        upload(s_rewind, image.pixels, image.w, image.h);
        const int scaled = window.h * image.h / 480, h = scaled < 8 ? image.h : scaled;
        const int visible = int(std::lround(float(h) * s_overlays.images.slide));
        draw(s_rewind, window, {0, window.h - visible, window.w, h});
    }
    if (const OverlayImages::Image& image = s_overlays.images.menu; image.pixels) {
        upload(s_menu, image.pixels, image.w, image.h);
        draw(s_menu, window, {0, 0, window.w, window.h});
    }
}

void draw_overlays() {
    const WindowSize window = window_size();
    gl_reset_state();
    draw_menus(window);
    bind_window();
    p_glViewport(0, 0, window.w, window.h);
    psx_host_hud_draw(window.w, window.h);
    psx_host_overlay_draw(window.w, window.h);
    gl_reset_state();
    // This comes last, because a menu would hide the messages that it has just caused.
    draw_osd(window);
    gl_reset_state();
    host_osd_present_done();
}

// --- The bezel ---

bool gl_renderer_set_bezel(const u32* rgba, int w, int h) {
    gl_enter("set_bezel");
    free_texture(s_bezel);
    gl_present_redraw();
    if (!rgba || w <= 0 || h <= 0) return true;
    if (!g_gl.raster_ok) return false;
    s_bezel = {make_texture(GL_RGBA8, w, h), w, h, 0};
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, w, h, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
    return true;
}

bool gl_renderer_load_bezel(const char* path) {
    TextureImage image;
    std::string why;
    const bool is_shown =
        texture_image_load(path, TEXTURE_BYTES_MAX, &image, &why) &&
        gl_renderer_set_bezel(reinterpret_cast<u32*>(image.pixels.data()), int(image.width), int(image.height));
    if (!is_shown) log_warn("bezel artwork %s can't be used%s%s", path, why.empty() ? "" : ": ", why.c_str());
    return is_shown;
}

// Draws the bezel over the whole window. The bezel keeps its shape; what doesn't fit is cut off. Returns false if there is no
// bezel.
bool draw_bezel() {
    if (!s_bezel.tex) return false;
    const WindowSize window = window_size();
    const float scale = std::max(float(window.w) / float(s_bezel.w), float(window.h) / float(s_bezel.h));
    const int w = int(std::ceil(float(s_bezel.w) * scale)), h = int(std::ceil(float(s_bezel.h) * scale));
    draw_picture(whole_texture(s_bezel.tex, s_bezel.w, s_bezel.h), {(window.w - w) / 2, (window.h - h) / 2, w, h},
                 {.linear = true, .plain = true});
    return true;
}

void overlays_end() {
    menu_canvas_release();
    for (OverlayTexture* t : {&s_text, &s_bar, &s_rewind, &s_menu, &s_bezel}) free_texture(*t);
}
