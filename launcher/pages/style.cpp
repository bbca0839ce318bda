#include "launcher/pages/emoji_text.h"
#include "launcher/pages/front_end.h"
#include "launcher/pages/widgets.h"
#include "platform/files.h"
#include "platform/process.h"

#include <backends/imgui_impl_opengl3.h>
#include <sstream>
#include <stb/stb_truetype.h>

// --- Letters ---

// Games, discs and languages have names from everywhere, so the font needs European and Vietnamese letters, punctuation and
// currencies.
static constexpr ImWchar LETTERS[] = {0x20, 0x52F, 0x1E00, 0x1EFF, 0x2010, 0x2027, 0x20A0, 0x214F, 0};
static constexpr ImWchar SYMBOLS[] = {0x2000, 0x206F, 0x2190, 0x21FF, 0x2300, 0x23FF, 0x2460, 0x24FF, 0x25A0,
                                      0x25FF, 0x2600, 0x26FF, 0x2700, 0x27BF, 0x2B00, 0x2BFF, 0};

struct FontFile {
    std::string path;
    int number = 0; // index of the font in the file
};

// Returns whether a font has Japanese letters, and ImGui can use it. ImGui doesn't support all formats.
static bool has_japanese(const FontFile& font) {
    constexpr int LETTER_A = 0x3042, LARGEST = 64 << 20;
    std::vector<u8> content;
    if (read_file(font.path, content, LARGEST) != FileRead::ok || content.empty()) return false;
    const int at = stbtt_GetFontOffsetForIndex(content.data(), font.number);
    stbtt_fontinfo info;
    return at >= 0 && stbtt_InitFont(&info, content.data(), at) && stbtt_FindGlyphIndex(&info, LETTER_A);
}

// Returns our own font if it is installed, or else the system's best one.
static FontFile find_japanese_font() {
    constexpr int PATIENCE_MS = 2000, TRIES = 5, NUMBER = 0xFFFF;
    const FontFile own = {asset("assets/fonts/NotoSansJP-Subset.ttf")};
    if (file_exists(own.path)) return own;
    ProcessStart question;
    // fc-match lists the best fonts first.
    question.arguments = {"fc-match", "-s", "-f", "%{index} %{file}\n", "sans-serif:lang=ja"};
    question.errors = ProcessOutput::discarded;
    std::istringstream answer(process_run(question, PATIENCE_MS).output);
    FontFile font;
    for (int i = 0; i < TRIES && answer >> font.number && std::getline(answer >> std::ws, font.path); i++) {
        font.number &= NUMBER; // the higher bits are for variants of the font
        if (has_japanese(font)) return font;
    }
    return {};
}

// Builds the fonts' letters at the display's resolution. ImGui measures them in logical units.
static void make_letters(float size, float scale) {
    std::string own_font = asset("assets/fonts/DejaVuSans.ttf");
    if (!file_exists(own_font)) own_font = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
    ImFontAtlas* atlas = ImGui::GetIO().Fonts;
    atlas->Clear();
    ImFontConfig config;
    const int oversample = scale < 2 ? 2 : 1; // high-density displays don't need oversampling, which takes time
    config.OversampleH = config.OversampleV = oversample;
    std::string text_font = asset("assets/fonts/LatoLatin-Regular.ttf");
    if (!file_exists(text_font)) text_font = own_font;
    if (!file_exists(text_font)) {
        config.SizePixels = size * scale;
        atlas->AddFontDefault(&config);
    } else {
        atlas->AddFontFromFileTTF(text_font.c_str(), size * scale, &config, LETTERS);
    }
    static const FontFile s_japanese = find_japanese_font();
    const struct {
        FontFile file;
        const ImWchar* ranges;
    } others[] = {{s_japanese, atlas->GetGlyphRangesJapanese()},
                  {{asset("assets/fonts/NotoSansSymbols2-Regular.ttf")}, SYMBOLS},
                  {{own_font}, SYMBOLS}};
    config.MergeMode = true;
    for (const auto& font : others) {
        config.PixelSnapH = font.ranges == SYMBOLS;
        // Japanese letters aren't oversampled, because there are thousands of them.
        config.OversampleH = config.OversampleV = font.ranges == SYMBOLS ? oversample : 1;
        config.FontNo = font.file.number;
        if (file_exists(font.file.path)) atlas->AddFontFromFileTTF(font.file.path.c_str(), size * scale, &config, font.ranges);
    }
    emoji_add_letters(int(size * scale + 0.5f));
    atlas->Build();
    emoji_draw_letters();
    ImGui::GetIO().FontGlobalScale = 1 / scale;
}

// --- Colors and sizes ---

static void make_style(const LauncherTheme& theme) {
    ImGuiStyle style;
    ImGui::StyleColorsDark(&style);
    style.WindowPadding = {theme.padding, theme.padding};
    style.FramePadding = style.ItemSpacing = {theme.gap, theme.gap_small};
    style.WindowRounding = style.ChildRounding = style.PopupRounding = theme.window_rounding;
    style.FrameRounding = style.GrabRounding = theme.rounding;
    style.ChildBorderSize = style.FrameBorderSize = 1;
    const struct {
        ThemeColor color;
        std::initializer_list<ImGuiCol> roles;
    } colors[] = {
        {theme.text, {ImGuiCol_Text}},
        {theme.faint, {ImGuiCol_TextDisabled}},
        {theme.window, {ImGuiCol_WindowBg}},
        {theme.panel, {ImGuiCol_ChildBg, ImGuiCol_PopupBg, ImGuiCol_ScrollbarBg}},
        {theme.border, {ImGuiCol_Border, ImGuiCol_ScrollbarGrab, ImGuiCol_Separator}},
        {theme.button, {ImGuiCol_FrameBg, ImGuiCol_Button}},
        {theme.button_hovered,
         {ImGuiCol_FrameBgHovered, ImGuiCol_FrameBgActive, ImGuiCol_ScrollbarGrabHovered, ImGuiCol_ButtonHovered,
          ImGuiCol_Header, ImGuiCol_HeaderHovered}},
        {theme.accent,
         {ImGuiCol_CheckMark, ImGuiCol_ButtonActive, ImGuiCol_HeaderActive, ImGuiCol_SliderGrab, ImGuiCol_SliderGrabActive,
          ImGuiCol_PlotHistogram}},
        {theme.panel, {ImGuiCol_TitleBg, ImGuiCol_TitleBgActive}},
        {theme.hovered, {ImGuiCol_TableHeaderBg, ImGuiCol_TableRowBgAlt}},
        {theme.note, {ImGuiCol_NavHighlight}},
    };
    for (const auto& entry : colors)
        for (const ImGuiCol role : entry.roles) style.Colors[role] = color(entry.color);
    style.Colors[ImGuiCol_ModalWindowDimBg] = color(theme.window, 0.75f);
    ImGui::GetStyle() = style;
}

void apply_scale(const LauncherPlatform& shell, const LauncherTheme& theme) {
    const bool has_texture = ImGui::GetIO().Fonts->TexID; // ImGui's first frame creates the texture
    if (has_texture) ImGui_ImplOpenGL3_DestroyFontsTexture();
    make_letters(theme.font, shell.content_scale > 0 ? shell.content_scale : 1);
    make_style(theme);
    if (has_texture) ImGui_ImplOpenGL3_CreateFontsTexture();
}

// --- Pictures ---

LauncherPictures g_pictures;

static void load_picture(LauncherTexture& texture, const char* name) {
    if (name && *name) launcher_texture_load(&texture, asset((std::string("assets/img/") + name).c_str()).c_str());
}

// Loads the picture of a pad. If it has no alpha channel, its plain background becomes transparent.
static void load_pad(LauncherTexture& texture, const char* name) {
    constexpr int NEAR = 24, BITS_AT = 16;
    const std::string file = asset((std::string("assets/img/") + name).c_str());
    std::vector<u8> content;
    read_file(file, content, 64 << 20);
    if (content.size() > 18 && content[BITS_AT] == 32)
        launcher_texture_load(&texture, file.c_str());
    else
        launcher_texture_load_colorkey(&texture, file.c_str(), NEAR);
}

void load_pictures(const LauncherModel& model) {
    const LauncherProfile& profile = *model.profile;
    LauncherPictures& p = g_pictures;
    load_picture(p.box_art, "boxart.tga");
    load_pad(p.pad, profile.pad_image ? profile.pad_image : "pad.tga");
    load_picture(p.pad_analog, profile.pad_analog_image);
    load_picture(p.pad_digital, profile.pad_digital_image);
    load_picture(p.brand, profile.brand_image ? profile.brand_image : "brand_mark.tga");
    load_picture(p.wordmark, profile.wordmark_image);
    load_picture(p.memory_card, "memcard.tga");
    load_picture(p.verdict_ok, "verdict_ok.tga");
    load_picture(p.verdict_warning, "verdict_warn.tga");
    load_picture(p.verdict_bad, "verdict_bad.tga");
    load_picture(p.verdict_none, "verdict_none.tga");
    if (!profile.pak_per_player && !model.info.pak_ports) return;
    static constexpr const char* cartridges[] = {"cart_empty.tga", "cart_red.tga", "cart_blue.tga", "cart_yellow.tga",
                                                 "cart_green.tga"};
    for (size_t i = 0; i < std::size(cartridges); i++) load_picture(p.cartridges[i], cartridges[i]);
    load_picture(p.transfer_pak, "tpak_empty.tga");
}

void free_pictures() {
    LauncherPictures& p = g_pictures;
    for (LauncherTexture* texture : {&p.box_art, &p.pad, &p.pad_analog, &p.pad_digital, &p.brand, &p.wordmark, &p.memory_card,
                                     &p.verdict_ok, &p.verdict_warning, &p.verdict_bad, &p.verdict_none, &p.transfer_pak})
        launcher_texture_free(texture);
    for (LauncherTexture& texture : p.cartridges) launcher_texture_free(&texture);
    p = {};
}
