#include "textures/texture_images.h"
#include "common/text.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <new>
#include <stb/stb_image.h>
#include <webp/decode.h>

namespace {

enum Format { PNG, JPEG, WEBP, UNKNOWN };

Format format_of(const u8* data, size_t size) {
    constexpr u8 SIGNATURE[] = {137, 80, 78, 71, 13, 10, 26, 10};
    if (size >= 8 && !memcmp(data, SIGNATURE, 8)) return PNG;
    if (size >= 2 && data[0] == 255 && data[1] == 216) return JPEG;
    if (size >= 12 && !memcmp(data, "RIFF", 4) && !memcmp(data + 8, "WEBP", 4)) return WEBP;
    return UNKNOWN;
}

const char* read_header(Format format, const u8* data, size_t size, u32* width, u32* height) {
    if (format == WEBP) {
        WebPBitstreamFeatures features;
        if (WebPGetFeatures(data, size, &features) != VP8_STATUS_OK) return "malformed WebP texture image header";
        if (features.has_animation) return "animated WebP texture images are unsupported";
        *width = u32(features.width);
        *height = u32(features.height);
        return nullptr;
    }
    int w = 0, h = 0, channels = 0;
    if (!stbi_info_from_memory(data, int(size), &w, &h, &channels))
        return format == PNG ? "malformed PNG texture image header" : "malformed JPEG texture image header";
    *width = u32(w);
    *height = u32(h);
    return nullptr;
}

// What is wrong with it; null: nothing.
const char* examine(const u8* data, size_t size, u64 budget, Format* format, u32* width, u32* height) {
    if (!data || !size) return "texture image is empty";
    if (size > TEXTURE_BYTES_MAX) return "texture image exceeds 64 MiB encoded limit";
    *format = format_of(data, size);
    if (*format == UNKNOWN) return "texture image must be PNG, JPEG, or WebP";
    if (const char* wrong = read_header(*format, data, size, width, height)) return wrong;
    constexpr u32 LONGEST = 8192;
    if (*width - 1 >= LONGEST || *height - 1 >= LONGEST) return "texture image dimensions exceed 8192 pixels per side";
    if (u64(*width) * *height * 4 > std::min(budget, TEXTURE_BYTES_MAX))
        return "texture image exceeds decoded RGBA budget (maximum 64 MiB)";
    return nullptr;
}

const char* decode(Format format, const u8* data, size_t size, u32 width, u32 height, std::vector<u8>& pixels) {
    const size_t bytes = size_t(width) * height * 4;
    if (format == WEBP) {
        pixels.resize(bytes);
        const bool good = WebPDecodeRGBAInto(data, size, pixels.data(), bytes, int(width) * 4) != nullptr;
        return good ? nullptr : "malformed WebP texture image payload";
    }
    int w = 0, h = 0, channels = 0;
    stbi_uc* decoded = stbi_load_from_memory(data, int(size), &w, &h, &channels, 4);
    if (!decoded) return "malformed PNG/JPEG texture image payload";
    const bool same = u32(w) == width && u32(h) == height;
    if (same) pixels.assign(decoded, decoded + bytes);
    stbi_image_free(decoded);
    return same ? nullptr : "texture dimensions changed during decode";
}

bool report(const char* wrong, std::string* error) {
    if (wrong && error) *error = wrong;
    return !wrong;
}

} // namespace

bool texture_image_probe(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error) {
    Format format;
    TextureImage image;
    const char* wrong = examine(data, size, budget, &format, &image.width, &image.height);
    if (!wrong) *out = std::move(image);
    return report(wrong, error);
}

bool texture_image_decode(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error) {
    Format format;
    TextureImage image;
    const char* wrong = examine(data, size, budget, &format, &image.width, &image.height);
    try {
        if (!wrong) wrong = decode(format, data, size, image.width, image.height, image.pixels);
    } catch (const std::bad_alloc&) {
        wrong = "texture image allocation failed";
    }
    if (!wrong) *out = std::move(image);
    return report(wrong, error);
}

bool texture_image_extension(const std::string& path) {
    const std::string extension = lowered(std::filesystem::path(path).extension().string());
    return extension == ".png" || extension == ".jpg" || extension == ".jpeg" || extension == ".webp";
}
