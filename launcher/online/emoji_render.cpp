// Draws with the system's emoji font. The font's rules combine a sequence into one picture. If it has no such picture, the
// parts are drawn side by side, as Unicode specifies.
#include "launcher/online/emoji.h"
#include "platform/files.h"

#include <algorithm>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <hb-ft.h>

namespace {

constexpr int LARGEST_SIDE = 1024;

// Returns the first font that exists, in color or not.
FT_Face emoji_font() {
    static const FT_Face s_font = [] {
        FT_Library library;
        FT_Face face = nullptr;
        if (FT_Init_FreeType(&library)) return face;
        for (const std::string& path :
             {program_folder() + "/assets/fonts/NotoColorEmoji.ttf",
              std::string("/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf"),
              std::string("/usr/share/fonts/noto/NotoColorEmoji.ttf"),
              std::string("/usr/share/fonts/google-noto-emoji/NotoColorEmoji.ttf"),
              program_folder() + "/assets/fonts/OpenMoji-black-glyf.ttf", program_folder() + "/assets/fonts/DejaVuSans.ttf"})
            if (!FT_New_Face(library, path.c_str(), 0, &face)) return face;
        return face = nullptr;
    }();
    return s_font;
}

// Sets the font's size. Bitmap fonts have a few fixed sizes, so the largest one is used, and scaled down later.
bool choose_size(FT_Face font, int size) {
    return FT_IS_SCALABLE(font) ? !FT_Set_Pixel_Sizes(font, 0, u32(size))
                                : font->num_fixed_sizes > 0 && !FT_Select_Size(font, font->num_fixed_sizes - 1);
}

u8 straight(u8 channel, u8 alpha) { return alpha ? u8(std::min(channel * 255 / alpha, 255)) : 0; }

std::vector<u8> rgba_of(const FT_Bitmap& bitmap) {
    std::vector<u8> pixels;
    pixels.reserve(size_t(bitmap.width) * bitmap.rows * 4);
    for (u32 y = 0; y < bitmap.rows; y++)
        for (u32 x = 0; x < bitmap.width; x++) {
            const u8* row = bitmap.buffer + i64(y) * bitmap.pitch;
            if (bitmap.pixel_mode == FT_PIXEL_MODE_BGRA) {
                const u8* p = row + x * 4;
                pixels.insert(pixels.end(), {straight(p[2], p[3]), straight(p[1], p[3]), straight(p[0], p[3]), p[3]});
            } else {
                pixels.insert(pixels.end(), {255, 255, 255, row[x]});
            }
        }
    return pixels;
}

bool draw_glyph(u32 glyph, int size, TovelEmojiImage& out) {
    const FT_Face font = emoji_font();
    if (!font || !glyph || !choose_size(font, size) || FT_Load_Glyph(font, glyph, FT_LOAD_COLOR | FT_LOAD_RENDER)) return false;
    const FT_Bitmap& bitmap = font->glyph->bitmap;
    const bool known = bitmap.pixel_mode == FT_PIXEL_MODE_BGRA || bitmap.pixel_mode == FT_PIXEL_MODE_GRAY;
    if (!known || !bitmap.width || !bitmap.rows) return false;
    const std::vector<u8> pixels = rgba_of(bitmap);
    const int width = int(bitmap.width), height = int(bitmap.rows);
    const float scale = std::min(float(size) / float(height), FT_IS_SCALABLE(font) ? 1.f : float(size) / float(height));
    out.width = std::max(int(float(width) * scale + 0.5f), 1);
    out.height = std::max(int(float(height) * scale + 0.5f), 1);
    emoji_scale(pixels.data(), width, width, height, out);
    return true;
}

void put_beside(const TovelEmojiImage& next, int size, TovelEmojiImage& all) {
    TovelEmojiImage wider = {all.width + next.width, size, {}};
    wider.pixels.assign(size_t(wider.width) * size_t(size) * 4, 0);
    const auto copy = [&](const TovelEmojiImage& from, int x) {
        const int top = (size - from.height) / 2;
        for (int y = 0; y < from.height; y++)
            std::copy_n(&from.pixels[size_t(y * from.width) * 4], size_t(from.width) * 4,
                        &wider.pixels[size_t((y + top) * wider.width + x) * 4]);
    };
    if (all.width) copy(all, 0);
    copy(next, all.width);
    all = std::move(wider);
}

struct Glyph {
    u32 number; // 0 if the font has no picture
    size_t at;  // position of its first character in the sequence
};

// Applies the font's rules to a sequence, and returns the pictures to draw.
std::vector<Glyph> glyphs_of(std::string_view sequence) {
    static hb_font_t* const s_shaper = [] {
        hb_face_t* face = emoji_font() ? hb_ft_face_create_referenced(emoji_font()) : hb_face_get_empty();
        return hb_font_create(face);
    }();
    hb_buffer_t* buffer = hb_buffer_create();
    hb_buffer_add_utf8(buffer, sequence.data(), int(sequence.size()), 0, int(sequence.size()));
    hb_buffer_set_cluster_level(buffer, HB_BUFFER_CLUSTER_LEVEL_MONOTONE_CHARACTERS);
    hb_buffer_set_flags(buffer, HB_BUFFER_FLAG_REMOVE_DEFAULT_IGNORABLES);
    hb_buffer_guess_segment_properties(buffer);
    hb_shape(s_shaper, buffer, nullptr, 0);
    u32 count;
    const hb_glyph_info_t* shaped = hb_buffer_get_glyph_infos(buffer, &count);
    std::vector<Glyph> glyphs;
    for (u32 i = 0; i < count; i++) glyphs.push_back({shaped[i].codepoint, shaped[i].cluster});
    hb_buffer_destroy(buffer);
    return glyphs;
}

// Returns false for skin tones, tags and the like, which only modify the character before them.
bool is_drawn(u32 letter) {
    return letter != 0x200D && letter != 0xFE0F && letter != 0x20E3 && !(letter >= 0x1F3FB && letter <= 0x1F3FF) &&
           letter < 0xE0000;
}

bool draw_with_font(std::string_view sequence, int size, TovelEmojiImage& out) {
    for (const Glyph& glyph : glyphs_of(sequence)) {
        size_t length;
        TovelEmojiImage picture;
        if (glyph.at && !is_drawn(utf8_letter(sequence, glyph.at, length))) continue;
        if (!draw_glyph(glyph.number, size, picture) || out.width + picture.width > LARGEST_SIDE) return false;
        put_beside(picture, size, out);
    }
    return out.width > 0;
}

} // namespace

const char* tovel_emoji_backend_name() {
    static const bool s_works = [] {
        TovelEmojiImage probe;
        return draw_with_font("\U0001F600", 16, probe);
    }();
    return s_works ? "freetype" : "none";
}

bool tovel_emoji_render(std::string_view sequence, int size, TovelEmojiImage& out) {
    out = {};
    char a, b;
    if (sequence.empty() || size <= 0 || size > LARGEST_SIDE) return false;
    if (tovel_emoji_flags_code(sequence, a, b) && tovel_emoji_flags_render(a, b, size, out)) return true;
    if (!draw_with_font(sequence, size, out)) out = {};
    return out.width > 0;
}
