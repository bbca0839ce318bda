#include "common/texture_images.h"
#include "common/bytes.h"
#include "common/text.h"
#include "platform/files.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio> // for the libraries, which need FILE
#include <cstring>
#include <filesystem>
#include <jerror.h>
#include <jpeglib.h>
#include <new>
#include <png.h>
#include <webp/decode.h>

namespace {

struct File {
    const u8* data;
    size_t size;
};

// Functions for one file format. Both return an error message, or null on success.
struct Format {
    const char* (*read_size)(const File& file, u32* width, u32* height);
    const char* (*decode)(const File& file, u32 width, u32 height, u8* pixels);
};

// --- PNG ---

constexpr u8 PNG_SIGNATURE[] = {137, 80, 78, 71, 13, 10, 26, 10};

const char* png_size(const File& file, u32* width, u32* height) {
    constexpr size_t KIND = 12, SIZE = 16, HEADER_END = 33;
    if (file.size < HEADER_END || memcmp(file.data + KIND, "IHDR", 4)) return "malformed PNG texture image header";
    *width = load_be32(file.data + SIZE);
    *height = load_be32(file.data + SIZE + 4);
    return nullptr;
}

struct PngTarget {
    u8* pixels;
    u32 width, height;
    int passes;
    bool is_full;
};

[[noreturn]] void png_fail(png_structp png, const char*) { png_longjmp(png, 1); }
void png_ignore(png_structp, const char*) {}

void png_begins(png_structp png, png_infop info) {
    PngTarget& to = *static_cast<PngTarget*>(png_get_progressive_ptr(png));
    png_set_expand(png);
    png_set_strip_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 0xFF, PNG_FILLER_AFTER);
    to.passes = png_set_interlace_handling(png);
    png_read_update_info(png, info);
    if (png_get_rowbytes(png, info) != size_t{to.width} * 4 || png_get_image_height(png, info) != to.height)
        png_error(png, "another size");
}

void png_row(png_structp png, u8* row, u32 y, int pass) {
    PngTarget& to = *static_cast<PngTarget*>(png_get_progressive_ptr(png));
    png_progressive_combine_row(png, to.pixels + size_t{y} * to.width * 4, row);
    to.is_full = pass == to.passes - 1 && y == to.height - 1;
}

// Feeds the whole file to libpng instead of asking it for rows. In this way, libpng unpacks only the rows,
// however much data follows them.
const char* png_decode(const File& file, u32 width, u32 height, u8* pixels) {
    PngTarget to = {pixels, width, height, 0, false};
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, png_fail, png_ignore);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    if (info && !setjmp(png_jmpbuf(png))) {
        png_set_progressive_read_fn(png, &to, png_begins, png_row, nullptr);
        png_set_crc_action(png, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);         // some tools write wrong checksums
        png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1); // text and profiles may unpack to gigabytes
        png_process_data(png, info, const_cast<u8*>(file.data), file.size);
    }
    png_destroy_read_struct(&png, &info, nullptr);
    return to.is_full ? nullptr : "malformed PNG/JPEG texture image payload";
}

// --- JPEG ---

struct JpegErrors : jpeg_error_mgr {
    jmp_buf leave;
};

[[noreturn]] void jpeg_fail(j_common_ptr jpeg) { longjmp(static_cast<JpegErrors*>(jpeg->err)->leave, 1); }

// Accepts damaged data, which still gives a picture, but refuses truncated files.
void jpeg_warning(j_common_ptr jpeg, int) {
    if (jpeg->err->msg_code == JWRN_JPEG_EOF) jpeg_fail(jpeg);
}

// Limits the number of scans. A scan may take only a few bytes in the file, but as much time as decoding the whole picture.
void jpeg_progress(j_common_ptr jpeg) {
    constexpr int MOST_SCANS = 100; // graphics programs write about ten
    if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number > MOST_SCANS) jpeg_fail(jpeg);
}

// Converts CMYK, which JPEG files store inverted.
void cmyk_to_rgba(u8* pixel, u32 count) {
    for (; count--; pixel += 4) {
        for (int i = 0; i < 3; i++) pixel[i] = u8(pixel[i] * pixel[3] / 255);
        pixel[3] = 255;
    }
}

void jpeg_read_rows(j_decompress_ptr jpeg, u8* row) {
    const bool is_cmyk = jpeg->num_components == 4;
    jpeg->out_color_space = is_cmyk ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(jpeg);
    for (; jpeg->output_scanline < jpeg->output_height; row += size_t{jpeg->output_width} * 4) {
        jpeg_read_scanlines(jpeg, &row, 1);
        if (is_cmyk) cmyk_to_rgba(row, jpeg->output_width);
    }
}

// Reads the picture's size and, unless `pixels` is null, its pixels.
bool jpeg_read(const File& file, u32* width, u32* height, u8* pixels) {
    jpeg_decompress_struct jpeg = {};
    jpeg_progress_mgr progress = {};
    progress.progress_monitor = jpeg_progress;
    JpegErrors errors;
    jpeg.err = jpeg_std_error(&errors);
    errors.error_exit = jpeg_fail;
    errors.emit_message = jpeg_warning;
    volatile bool good = false;
    if (!setjmp(errors.leave)) {
        jpeg_create_decompress(&jpeg);
        jpeg.progress = &progress;
        jpeg_mem_src(&jpeg, file.data, file.size);
        jpeg_read_header(&jpeg, TRUE);
        *width = jpeg.image_width;
        *height = jpeg.image_height;
        if (pixels) jpeg_read_rows(&jpeg, pixels);
        good = true;
    }
    jpeg_destroy_decompress(&jpeg);
    return good;
}

const char* jpeg_size(const File& file, u32* width, u32* height) {
    return jpeg_read(file, width, height, nullptr) ? nullptr : "malformed JPEG texture image header";
}

const char* jpeg_decode(const File& file, u32 width, u32 height, u8* pixels) {
    return jpeg_read(file, &width, &height, pixels) ? nullptr : "malformed PNG/JPEG texture image payload";
}

// --- WebP ---

const char* webp_size(const File& file, u32* width, u32* height) {
    WebPBitstreamFeatures features;
    if (WebPGetFeatures(file.data, file.size, &features) != VP8_STATUS_OK) return "malformed WebP texture image header";
    if (features.has_animation) return "animated WebP texture images are unsupported";
    *width = u32(features.width);
    *height = u32(features.height);
    return nullptr;
}

const char* webp_decode(const File& file, u32 width, u32 height, u8* pixels) {
    const size_t row = size_t{width} * 4;
    const bool good = WebPDecodeRGBAInto(file.data, file.size, pixels, row * height, int(row)) != nullptr;
    return good ? nullptr : "malformed WebP texture image payload";
}

// --- All ---

const Format* format_of(const File& file) {
    static constexpr Format PNG = {png_size, png_decode}, JPEG = {jpeg_size, jpeg_decode}, WEBP = {webp_size, webp_decode};
    const auto has = [&](size_t at, const void* bytes, size_t count) {
        return file.size >= at + count && !memcmp(file.data + at, bytes, count);
    };
    if (has(0, PNG_SIGNATURE, sizeof PNG_SIGNATURE)) return &PNG;
    if (has(0, "\xFF\xD8", 2)) return &JPEG;
    if (has(0, "RIFF", 4) && has(8, "WEBP", 4)) return &WEBP;
    return nullptr;
}

const char* examine(const File& file, u64 budget, const Format** format, u32* width, u32* height) {
    if (!file.data || !file.size) return "texture image is empty";
    if (file.size > TEXTURE_BYTES_MAX) return "texture image exceeds 64 MiB encoded limit";
    *format = format_of(file);
    if (!*format) return "texture image must be PNG, JPEG, or WebP";
    if (const char* wrong = (*format)->read_size(file, width, height)) return wrong;
    constexpr u32 LONGEST = 8192;
    if (*width - 1 >= LONGEST || *height - 1 >= LONGEST) return "texture image dimensions exceed 8192 pixels per side";
    if (u64(*width) * *height * 4 > std::min(budget, TEXTURE_BYTES_MAX))
        return "texture image exceeds decoded RGBA budget (maximum 64 MiB)";
    return nullptr;
}

bool report(const char* wrong, std::string* error) {
    if (wrong && error) *error = wrong;
    return !wrong;
}

} // namespace

bool texture_image_probe(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error) {
    const Format* format;
    TextureImage image;
    const char* wrong = examine({data, size}, budget, &format, &image.width, &image.height);
    if (!wrong) *out = std::move(image);
    return report(wrong, error);
}

bool texture_image_decode(const u8* data, size_t size, u64 budget, TextureImage* out, std::string* error) {
    const Format* format;
    TextureImage image;
    const char* wrong = examine({data, size}, budget, &format, &image.width, &image.height);
    try {
        if (!wrong) {
            image.pixels.resize(size_t{image.width} * image.height * 4);
            wrong = format->decode({data, size}, image.width, image.height, image.pixels.data());
        }
    } catch (const std::bad_alloc&) {
        wrong = "texture image allocation failed";
    }
    if (!wrong) *out = std::move(image);
    return report(wrong, error);
}

bool texture_image_load(const std::string& path, u64 budget, TextureImage* out, std::string* error) {
    std::vector<u8> file;
    return read_file(path, file, TEXTURE_BYTES_MAX, error) == FileRead::ok &&
           texture_image_decode(file.data(), file.size(), budget, out, error);
}

bool texture_image_extension(const std::string& path) {
    const std::string extension = lowered(std::filesystem::path(path).extension().string());
    return extension == ".png" || extension == ".jpg" || extension == ".jpeg" || extension == ".webp";
}
