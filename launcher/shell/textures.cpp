#include "common/bytes.h"
#include "common/texture_images.h"
#include "launcher/shell/shell.h"
#include "launcher/text.h"
#include "platform/files.h"
#include "platform/gl_functions.h"

#include <algorithm>
#include <cstdlib>
#include <stb/stb_image.h>

// Loads a TGA file. The format has no signature, but the second byte is 0 or 1. In all other formats that the decoder would
// recognize, it has another value.
static bool load_tga(const std::string& path, TextureImage& image) {
    constexpr size_t HAS_PALETTE = 1, WIDTH = 12, HEIGHT = 14, HEADER_SIZE = 18;
    std::vector<u8> file;
    if (!lowered(path).ends_with(".tga") || read_file(path, file, TEXTURE_BYTES_MAX) != FileRead::ok) return false;
    if (file.size() < HEADER_SIZE || file[HAS_PALETTE] > 1) return false;
    if (u64(load_le16(&file[WIDTH])) * load_le16(&file[HEIGHT]) * 4 > TEXTURE_BYTES_MAX) return false;
    int width = 0, height = 0;
    u8* pixels = stbi_load_from_memory(file.data(), int(file.size()), &width, &height, nullptr, 4);
    if (!pixels) return false;
    image = {u32(width), u32(height), {pixels, pixels + size_t(width) * size_t(height) * 4}};
    stbi_image_free(pixels);
    return true;
}

static void clear_key_color(std::vector<u8>& pixels, int tolerance) {
    const u8 key[3] = {pixels[0], pixels[1], pixels[2]};
    for (size_t at = 0; at < pixels.size(); at += 4) {
        int distance = 0;
        for (size_t i = 0; i < 3; i++) distance = std::max(distance, abs(pixels[at + i] - key[i]));
        if (distance <= tolerance) pixels[at + 3] = 0;
    }
}

static u32 upload(const TextureImage& image) {
    u32 id = 0;
    p_glGenTextures(1, &id);
    p_glBindTexture(GL_TEXTURE_2D, id);
    p_glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    p_glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, GLsizei(image.width), GLsizei(image.height), 0, GL_RGBA, GL_UNSIGNED_BYTE,
                   image.pixels.data());
    p_glGenerateMipmap(GL_TEXTURE_2D);
    p_glBindTexture(GL_TEXTURE_2D, 0);
    return id;
}

static LauncherTexture* load(LauncherTexture* out, const char* path, bool has_key, int tolerance) {
    *out = {};
    GLint largest_side = 0;
    p_glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest_side);
    TextureImage image;
    if (!has_text(path) || !(load_tga(path, image) || texture_image_load(path, TEXTURE_BYTES_MAX, &image))) return out;
    if (std::max(image.width, image.height) > u32(largest_side)) return out;
    if (has_key) clear_key_color(image.pixels, tolerance);
    *out = {upload(image), i32(image.width), i32(image.height)};
    return out;
}

LauncherTexture* launcher_texture_load(LauncherTexture* out, const char* path) { return load(out, path, false, 0); }
LauncherTexture* launcher_texture_load_colorkey(LauncherTexture* out, const char* path, int tolerance) {
    return load(out, path, true, std::max(tolerance, 0));
}

void launcher_texture_free(LauncherTexture* texture) {
    if (!texture || !texture->id) return;
    p_glDeleteTextures(1, &texture->id);
    texture->id = 0;
}
