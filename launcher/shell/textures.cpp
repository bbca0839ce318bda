#include "launcher/shell/shell.h"
#include "launcher/text.h"
#include "platform/files.h"
#include "platform/gl_functions.h"

#include <algorithm>
#include <cstdlib>
#include <stb/stb_image.h>
#include <vector>

static bool read_image_file(const char* path, std::vector<u8>& file) {
    constexpr u64 LARGEST = 64 << 20;
    return has_text(path) && read_file(path, file, LARGEST) == FileRead::ok;
}

// A header may promise any size: it is believed only up to a limit.
static u8* decode(const std::vector<u8>& file, int* width, int* height, int largest_side) {
    constexpr i64 MOST_PIXELS = 1 << 24;
    const int size = int(file.size());
    if (!stbi_info_from_memory(file.data(), size, width, height, nullptr) || *width < 1 || *height < 1) return nullptr;
    if (i64(*width) * *height > MOST_PIXELS || std::max(*width, *height) > largest_side) return nullptr;
    return stbi_load_from_memory(file.data(), size, width, height, nullptr, 4);
}

u8* launcher_image_load_rgba(const char* path, int* width, int* height) {
    std::vector<u8> file;
    int w = 0, h = 0;
    u8* pixels = read_image_file(path, file) ? decode(file, &w, &h, INT32_MAX) : nullptr;
    if (width) *width = w;
    if (height) *height = h;
    return pixels;
}

void launcher_image_free(void* pixels) { stbi_image_free(pixels); }

static void clear_key_color(u8* pixels, size_t count, int tolerance) {
    const u8 key[3] = {pixels[0], pixels[1], pixels[2]};
    for (u8* pixel = pixels; count--; pixel += 4) {
        int distance = 0;
        for (int i = 0; i < 3; i++) distance = std::max(distance, abs(pixel[i] - key[i]));
        if (distance <= tolerance) pixel[3] = 0;
    }
}

static u32 upload(const u8* pixels, int width, int height) {
    u32 id = 0;
    p_glGenTextures(1, &id);
    p_glBindTexture(GL_TEXTURE_2D, id);
    p_glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    p_glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    p_glGenerateMipmap(GL_TEXTURE_2D);
    p_glBindTexture(GL_TEXTURE_2D, 0);
    return id;
}

static LauncherTexture* load(LauncherTexture* out, const char* path, bool has_key, int tolerance) {
    *out = {};
    GLint largest_side = 0;
    p_glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest_side);
    std::vector<u8> file;
    int width, height;
    u8* pixels = read_image_file(path, file) ? decode(file, &width, &height, largest_side) : nullptr;
    if (!pixels) return out;
    if (has_key) clear_key_color(pixels, size_t(width) * size_t(height), tolerance);
    *out = {upload(pixels, width, height), width, height};
    stbi_image_free(pixels);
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
