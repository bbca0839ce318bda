#include "launcher/pages/emoji_text.h"

#include "launcher/online/emoji.h"

#include <algorithm>
#include <cstring>
#include <imgui.h>
#include <unordered_map>
#include <vector>

// ImGui's characters may be limited to 16 bits. The private use area in this range is large enough for emoji.
constexpr u32 FIRST_MARKER = 0xE000, BOX = 0xF8FF; // BOX stands for every emoji without a picture
constexpr size_t MOST_SPRITES = BOX - FIRST_MARKER, MOST_PICTURES = 1024, MOST_BYTES = 8 << 20;

struct Sprite {
    std::string sequence;
    TovelEmojiImage image; // empty if the emoji can't be drawn, and is shown as a box
    int place = -1;        // index of its rectangle in the font's texture
};

static struct {
    std::vector<Sprite> sprites;
    std::unordered_map<std::string, size_t> lookup;
    int pixels = 0; // height of an emoji, or 0 if there is no font yet
    int box = -1;   // index of the box's rectangle in the font's texture
    size_t bytes = 0;
    bool dirty = false;
} g_emoji;

static void draw(size_t index) {
    Sprite& sprite = g_emoji.sprites[index];
    if (index >= MOST_PICTURES || g_emoji.bytes >= MOST_BYTES ||
        !tovel_emoji_render(sprite.sequence, g_emoji.pixels, sprite.image))
        sprite.image = {};
    g_emoji.bytes += sprite.image.pixels.size();
}

// Returns the character that stands for an emoji, or 0 if none is left or there is no font yet.
static u32 marker_of(const std::string& sequence) {
    const auto known = g_emoji.lookup.find(sequence);
    if (known != g_emoji.lookup.end()) return FIRST_MARKER + u32(known->second);
    const size_t index = g_emoji.sprites.size();
    if (!g_emoji.pixels || index >= MOST_SPRITES) return 0;
    g_emoji.sprites.push_back({sequence, {}, -1});
    g_emoji.lookup[sequence] = index;
    draw(index);
    g_emoji.dirty = true;
    return FIRST_MARKER + u32(index);
}

bool emoji_has_picture(const std::string& sequence) {
    const u32 marker = marker_of(sequence);
    return marker && g_emoji.sprites[marker - FIRST_MARKER].image.width;
}

std::string emoji_display(const std::string& text) {
    std::string shown;
    size_t at = 0, start, length;
    while (tovel_emoji_scan(text, at, start, length)) {
        const std::string sequence = text.substr(start, length);
        const u32 marker = marker_of(sequence);
        shown += text.substr(at, start - at);
        shown += marker ? utf8_text(marker) : sequence;
        at = start + length;
    }
    return shown + text.substr(at);
}

std::string emoji_restore(const std::string& shown) {
    std::string text;
    for (size_t at = 0, length; at < shown.size(); at += length) {
        const size_t index = utf8_letter(shown, at, length) - FIRST_MARKER;
        text += index < g_emoji.sprites.size() ? g_emoji.sprites[index].sequence : shown.substr(at, length);
    }
    return text;
}

// --- In fields ---

// ImGui refuses typed characters of the private use area, but not those that a field's callback inserts.
static struct {
    int last_frame = -1; // the last frame in which an emoji_input field was active
    std::string waiting; // text that the field's callback has to insert
} s_typed;

static int insert_waiting(ImGuiInputTextCallbackData* data) {
    if (s_typed.waiting.empty()) return 0;
    const int from = std::min(data->SelectionStart, data->SelectionEnd);
    if (data->HasSelection()) data->DeleteChars(from, std::max(data->SelectionStart, data->SelectionEnd) - from);
    data->InsertChars(data->CursorPos, s_typed.waiting.c_str());
    data->ClearSelection();
    s_typed.waiting.clear();
    return 0;
}

bool emoji_input(const char* id, const char* hint, char* text, size_t size, int flags) {
    const bool entered =
        ImGui::InputTextWithHint(id, hint, text, size, flags | ImGuiInputTextFlags_CallbackAlways, insert_waiting);
    if (ImGui::IsItemActive()) s_typed.last_frame = ImGui::GetFrameCount();
    return entered;
}

std::string emoji_typed(const std::string& text) {
    const bool takes_pictures = s_typed.last_frame >= 0 && ImGui::GetFrameCount() - s_typed.last_frame <= 1;
    std::string shown = takes_pictures ? emoji_display(text) : text;
    if (shown == text) return text;
    for (char& c : shown)
        if (u8(c) < ' ') c = ' ';
    s_typed.waiting += shown;
    return "";
}

// --- In the font ---

bool emoji_letters_wanted() { return g_emoji.dirty; }

static int box_side() { return std::max(g_emoji.pixels * 7 / 8, 5); }

// Draws the box with a transparent margin, because letters may be drawn between pixels.
static void draw_box(u8* pixels, int width) {
    const ImFontAtlasCustomRect* place = ImGui::GetIO().Fonts->GetCustomRectByIndex(g_emoji.box);
    const int last = box_side() - 1;
    for (int y = 0; y <= last; y++)
        for (int x = 0; x <= last; x++) {
            const bool line = std::min({x, y, last - x, last - y}) == 1;
            memset(pixels + (size_t(place->Y + y) * size_t(width) + size_t(place->X + x)) * 4, line ? 255 : 0, 4);
        }
}

void emoji_add_letters(int pixels) {
    ImFontAtlas* atlas = ImGui::GetIO().Fonts;
    if (g_emoji.pixels != pixels) {
        g_emoji.pixels = pixels;
        g_emoji.bytes = 0;
        for (size_t i = 0; i < g_emoji.sprites.size(); i++) draw(i);
    }
    const int side = box_side();
    g_emoji.box =
        atlas->AddCustomRectFontGlyph(atlas->Fonts[0], ImWchar(BOX), side, side, float(side), {0, float(pixels - side) / 2});
    for (size_t i = 0; i < g_emoji.sprites.size(); i++) {
        Sprite& sprite = g_emoji.sprites[i];
        const int width = sprite.image.width, height = sprite.image.height;
        if (!width) continue;
        sprite.place = atlas->AddCustomRectFontGlyph(atlas->Fonts[0], ImWchar(FIRST_MARKER + i), width, height,
                                                     float(width + 1), {0, float(pixels - height) / 2});
    }
    g_emoji.dirty = false;
}

void emoji_draw_letters() {
    ImFontAtlas* atlas = ImGui::GetIO().Fonts;
    u8* pixels;
    int width, height;
    atlas->GetTexDataAsRGBA32(&pixels, &width, &height);
    draw_box(pixels, width);
    for (size_t i = 0; i < g_emoji.sprites.size(); i++) {
        const Sprite& sprite = g_emoji.sprites[i];
        if (!sprite.image.width) {
            atlas->Fonts[0]->AddRemapChar(ImWchar(FIRST_MARKER + i), ImWchar(BOX));
            continue;
        }
        const ImFontAtlasCustomRect* place = atlas->GetCustomRectByIndex(sprite.place);
        const size_t row = std::min<size_t>(size_t(sprite.image.width), place->Width) * 4;
        for (int y = 0; y < std::min<int>(sprite.image.height, place->Height); y++)
            memcpy(pixels + (size_t(place->Y + y) * size_t(width) + place->X) * 4,
                   &sprite.image.pixels[size_t(y) * size_t(sprite.image.width) * 4], row);
        const ImFontGlyph* letter = atlas->Fonts[0]->FindGlyphNoFallback(ImWchar(FIRST_MARKER + i));
        if (letter) const_cast<ImFontGlyph*>(letter)->Colored = 1; // keeps the picture's own colors instead of the text's
    }
}
