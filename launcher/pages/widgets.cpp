#include "launcher/pages/widgets.h"

#include "launcher/launcher.h"
#include "launcher/pages/focus.h"
#include "launcher/pages/imgui_input.h"
#include "launcher/pages/pages.h"
#include "launcher/text.h"

#include <algorithm>

const ThemeColor BAD_COLOR = {0.945f, 0.322f, 0.322f, 1};

ImVec4 color(const ThemeColor& c, float alpha) { return {c.r, c.g, c.b, c.a * alpha}; }
ImU32 packed(const ThemeColor& c, float alpha) { return ImGui::GetColorU32(color(c, alpha)); }
const char* tr(const char* text) { return launcher_i18n_text(text); }

// --- Boxes ---

// The height of a region is only known once it was drawn, so it is kept for the next frame.
struct OpenPanel {
    ImGuiID key;
    // False if ImGui lays out nothing in the panel. Its last height is then kept.
    bool visible;
    bool border;
};
static struct {
    ImGuiStorage heights;
    std::vector<OpenPanel> open;
} s_panels;

void begin_panel(const char* id, float width, bool border) {
    constexpr float UNKNOWN = 200;
    const ImGuiID key = ImGui::GetID(id);
    if (!border) ImGui::PushStyleColor(ImGuiCol_ChildBg, ImVec4(0, 0, 0, 0));
    const bool visible =
        ImGui::BeginChild(id, {width, s_panels.heights.GetFloat(key, UNKNOWN)}, border,
                          ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse | ImGuiWindowFlags_NavFlattened);
    if (!border) ImGui::PopStyleColor();
    s_panels.open.push_back({key, visible, border});
}

void end_panel() {
    const OpenPanel panel = s_panels.open.back();
    const ImGuiStyle& style = ImGui::GetStyle();
    const float below = panel.border ? style.WindowPadding.y : 0;
    if (panel.visible)
        s_panels.heights.SetFloat(panel.key, std::max(ImGui::GetCursorPosY() - style.ItemSpacing.y + below, 1.f));
    s_panels.open.pop_back();
    ImGui::EndChild();
}

void begin_box(const char* id, ImVec2 size) { ImGui::BeginChild(id, size, true, ImGuiWindowFlags_NavFlattened); }

void begin_container(const char* id, ImVec2 size, ImGuiWindowFlags flags) {
    ImGui::PushStyleColor(ImGuiCol_ChildBg, ImVec4(0, 0, 0, 0));
    ImGui::BeginChild(id, size, false, flags | ImGuiWindowFlags_NavFlattened);
    ImGui::PopStyleColor();
}

void gap(float height) { ImGui::Dummy({0, height}); }

// --- Texts ---

void eyebrow_tracked(const char* text) {
    constexpr float BAR = 3, TEXT_AT = 10, TRACKING = 2.2f;
    ImDrawList* draw = ImGui::GetWindowDrawList();
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float line = ImGui::GetTextLineHeight();
    const ImU32 accent = packed(g_th->accent);
    draw->AddRectFilled({at.x, at.y + 0.12f * line}, {at.x + BAR, at.y + 0.9f * line}, accent, BAR / 2);
    float x = at.x + TEXT_AT;
    for (const char* letter = tr(text); *letter;) {
        const char* end = letter + 1;
        while ((*end & 0xC0) == 0x80) end++;
        draw->AddText({x, at.y}, accent, letter, end);
        x += ImGui::CalcTextSize(letter, end).x + TRACKING;
        letter = end;
    }
    ImGui::Dummy({x - at.x, line});
    ImGui::Spacing();
}

void muted_text(const char* text) { ImGui::TextColored(color(g_th->faint), "%s", tr(text)); }

void wrapped_text(const std::string& text, const ThemeColor& c, float width) {
    ImGui::PushTextWrapPos(width > 0 ? ImGui::GetCursorPosX() + width : 0);
    ImGui::TextColored(color(c), "%s", text.c_str());
    ImGui::PopTextWrapPos();
}

// Shows a text next to the mouse. With keys or a gamepad, shows it at the window's lower edge, so that it doesn't hide other
// items.
void tooltip(const char* text) {
    constexpr float WIDTH = 360, WIDTH_BELOW = 640;
    if (!has_text(text) || !ImGui::IsItemHovered(ImGuiHoveredFlags_AllowWhenDisabled)) return;
    const ImGuiViewport* view = ImGui::GetMainViewport();
    const bool below = focus_leads();
    const ImVec2 corner = {view->Pos.x + g_th->padding, view->Pos.y + view->Size.y - g_th->gap};
    if (below) ImGui::SetNextWindowPos(corner, ImGuiCond_Always, {0, 1});
    ImGui::PushStyleVar(ImGuiStyleVar_Alpha, 1); // disabled items have a low alpha, which would let the page shine through
    ImGui::BeginTooltip();
    ImGui::PushTextWrapPos(below ? WIDTH_BELOW : WIDTH);
    ImGui::TextUnformatted(tr(text));
    ImGui::PopTextWrapPos();
    ImGui::EndTooltip();
    ImGui::PopStyleVar();
}

std::string elide_left(const std::string& text, float width) {
    if (ImGui::CalcTextSize(text.c_str()).x <= width) return text;
    for (size_t cut = 1; cut < text.size(); cut++) {
        if ((text[cut] & 0xC0) == 0x80) continue; // never cuts within a UTF-8 sequence
        const std::string shorter = "…" + text.substr(cut);
        if (ImGui::CalcTextSize(shorter.c_str()).x <= width) return shorter;
    }
    return "…";
}

std::string elide_right(const std::string& text, float width) {
    if (ImGui::CalcTextSize(text.c_str()).x <= width) return text;
    for (size_t cut = text.size() - 1; cut > 0 && cut < text.size(); cut--) {
        if ((text[cut] & 0xC0) == 0x80) continue; // never cuts within a UTF-8 sequence
        const std::string shorter = text.substr(0, cut) + "…";
        if (ImGui::CalcTextSize(shorter.c_str()).x <= width) return shorter;
    }
    return "…";
}

std::string elide_middle(const std::string& text, float width) {
    if (ImGui::CalcTextSize(text.c_str()).x <= width) return text;
    const std::string end = elide_left(text, width / 2), begin = elide_right(text, width - ImGui::CalcTextSize(end.c_str()).x);
    return begin.substr(0, begin.size() - strlen("…")) + end;
}

// --- Rows ---

void row_label(const char* text, const LauncherTheme& theme) {
    ImGui::AlignTextToFramePadding();
    ImGui::TextColored(color(theme.faint), "%s", tr(text));
    ImGui::SameLine(0, theme.gap);
}

static const char* label_tooltip(const char* label) {
    static constexpr struct {
        const char *label, *text;
    } tooltips[] = {
        {"Volume", "Adjust output volume without changing game speed."},
        {"Sample rate", "Choose the host audio output sample rate; game speed is unchanged."},
        {"High-quality SPU", "Enhanced audio processing where supported; audible differences can be subtle."},
        {"VSync", "Synchronize presentation with the display to reduce tearing. This does not increase game simulation speed."},
        {"Renderer", "Choose the graphics backend. OpenGL is needed for external texture replacements."},
        {"Internal resolution", "Choose the resolution used to draw the game; higher settings require more GPU work."},
        {"Dynamic resolution", "Allow internal resolution to decrease when the GPU cannot keep up."},
        {"Lowest resolution", "Lowest resolution permitted by dynamic resolution."},
        {"Antialiasing", "Smooth polygon edges; higher quality can require more GPU work."},
        {"FMV filtering", "Choose how original video frames are scaled. This does not add video detail."},
        {"Language", "The language of the game's texts."},
    };
    for (const auto& known : tooltips)
        if (!strcmp(known.label, label)) return known.text;
    return nullptr;
}

void row_label_right(const char* text, const LauncherTheme& theme, float control_width) {
    ImGui::AlignTextToFramePadding();
    ImGui::TextColored(color(theme.faint), "%s", tr(text));
    tooltip(label_tooltip(text));
    ImGui::SameLine(0, theme.gap);
    ImGui::SetCursorPosX(std::max(ImGui::GetCursorPosX(), ImGui::GetContentRegionMax().x - control_width));
}

void state_mark(Mark mark, const LauncherTheme& theme) {
    const ThemeColor& ink = mark == Mark::good ? theme.good : mark == Mark::bad ? BAD_COLOR : theme.warning;
    ImDrawList* draw = ImGui::GetWindowDrawList();
    const float size = ImGui::GetTextLineHeight();
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const auto line = [&](float x1, float y1, float x2, float y2) {
        draw->AddLine({at.x + x1 * size, at.y + y1 * size}, {at.x + x2 * size, at.y + y2 * size}, packed(ink), 2);
    };
    if (mark == Mark::good) {
        line(0.2f, 0.55f, 0.42f, 0.76f);
        line(0.42f, 0.76f, 0.82f, 0.26f);
    } else if (mark == Mark::warning) {
        line(0.5f, 0.2f, 0.5f, 0.6f);
        line(0.5f, 0.72f, 0.5f, 0.84f);
    } else {
        line(0.25f, 0.28f, 0.75f, 0.76f);
        line(0.75f, 0.28f, 0.25f, 0.76f);
    }
    ImGui::Dummy({size, size});
}

void kv_row(const char* key, const std::string& value, const LauncherTheme& theme, bool has_mark, bool ok) {
    ImGui::TableNextRow();
    ImGui::TableNextColumn();
    ImGui::TextColored(color(theme.faint), "%s", tr(key));
    ImGui::TableNextColumn();
    ImGui::TextUnformatted(elide_left(value, ImGui::GetContentRegionAvail().x).c_str());
    if (!has_mark) return;
    ImGui::TableNextColumn();
    state_mark(ok, theme);
}

void align_right(float width) {
    const float x = std::max(ImGui::GetContentRegionMax().x - width, 0.f);
    const float end = ImGui::GetItemRectMax().x - ImGui::GetWindowPos().x + ImGui::GetScrollX();
    if (end < x)
        ImGui::SameLine(x);
    else
        ImGui::SetCursorPosX(x); // there is no room beside the last item, so this starts a new line
}

float button_width(const char* label, float least) {
    return std::max(least, ImGui::CalcTextSize(tr(label), nullptr, true).x + 2 * ImGui::GetStyle().FramePadding.x);
}

// --- Buttons ---

bool escape_pressed() { return !ImGui::IsAnyItemActive() && imgui_input_cancels(); }

bool leave_button(const char* label, ImVec2 size) {
    const bool pressed = ImGui::Button(tr(label), size);
    return pressed || escape_pressed();
}

bool button_if(bool enabled, const char* label, ImVec2 size) {
    ImGui::BeginDisabled(!enabled);
    const bool pressed = ImGui::Button(label, size);
    ImGui::EndDisabled();
    return pressed && enabled;
}

bool wrapped_checkbox(const char* label, bool* on) {
    ImGui::BeginGroup();
    bool pressed = ImGui::Checkbox("##box", on);
    ImGui::SameLine(0, ImGui::GetStyle().ItemInnerSpacing.x);
    ImGui::TextWrapped("%s", label);
    if (ImGui::IsItemClicked()) pressed = true, *on = !*on;
    ImGui::EndGroup();
    return pressed;
}

// Draws an entry of a combo. When the combo opens, keys and gamepads start at the current choice.
bool combo_choice(const char* label, bool is_current, ImGuiSelectableFlags flags) {
    const bool chosen = ImGui::Selectable(label, is_current, flags);
    if (is_current) ImGui::SetItemDefaultFocus();
    return chosen;
}

bool marked_button(bool marked, const char* label, ImVec2 size) {
    const ImVec4 accent = color(g_th->accent);
    if (marked) ImGui::PushStyleColor(ImGuiCol_Button, accent);
    if (marked) ImGui::PushStyleColor(ImGuiCol_ButtonHovered, accent);   // the mouse is still over it after a click
    if (marked) ImGui::PushStyleColor(ImGuiCol_Text, color(g_th->text)); // other colors are hard to read on the accent
    const bool pressed = ImGui::Button(label, size);
    if (marked) ImGui::PopStyleColor(3);
    return pressed;
}

static ImVec2 grown(ImVec2 corner, float by) { return {corner.x + by, corner.y + by}; }

static void draw_neon(ImVec2 from, ImVec2 to, bool hovered) {
    const LauncherTheme& theme = *g_th;
    ImDrawList* draw = ImGui::GetWindowDrawList();
    constexpr int LAYERS = 6;
    for (int n = LAYERS; n >= 1; n--) {
        const float alpha = float(LAYERS + 1 - n) * (hovered ? 0.16f : 0.1f) / LAYERS;
        draw->AddRectFilled(grown(from, float(-2 * n)), grown(to, float(2 * n)), packed(theme.accent, alpha),
                            theme.rounding + float(2 * n));
    }
    draw->AddRectFilled(from, to, packed(theme.pressed), theme.rounding);
    const ImU32 top = packed(theme.accent), bottom = packed(theme.pressed);
    const float inset = theme.rounding / 2; // a gradient can't have rounded corners
    draw->AddRectFilledMultiColor({from.x + inset, from.y + 1}, {to.x - inset, to.y - 1}, top, top, bottom, bottom);
    draw->AddRect(from, to, packed(theme.accent, hovered ? 0.9f : 0.5f), theme.rounding);
}

bool neon_cta(const char* id, const char* label, ImVec2 size, bool enabled, bool primary) {
    const LauncherTheme& theme = *g_th;
    ImGui::BeginDisabled(!enabled);
    const bool pressed = ImGui::InvisibleButton(id, size) && enabled;
    ImGui::EndDisabled();
    const bool focused = ImGui::IsItemFocused();
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    ImDrawList* draw = ImGui::GetWindowDrawList();
    if (enabled) {
        draw_neon(from, to, ImGui::IsItemHovered());
    } else {
        draw->AddRectFilled(from, to, packed(theme.button), theme.rounding);
        draw->AddRect(from, to, packed(theme.border), theme.rounding);
    }
    if (focused) draw->AddRect(grown(from, -2), grown(to, 2), packed(theme.note), theme.rounding + 2, 0, theme.focus_ring);

    constexpr float TRIANGLE = 11, TRIANGLE_GAP = 10;
    const ImVec2 text = ImGui::CalcTextSize(label);
    const float before = primary ? TRIANGLE + TRIANGLE_GAP : 0;
    const float x = (from.x + to.x - text.x - before) / 2, middle = (from.y + to.y) / 2;
    const ImU32 ink = packed(enabled ? theme.on_accent : theme.faint);
    if (primary)
        draw->AddTriangleFilled({x, middle - 0.55f * TRIANGLE}, {x, middle + 0.55f * TRIANGLE}, {x + TRIANGLE, middle}, ink);
    draw->AddText({x + before, middle - text.y / 2}, ink, label);
    return pressed;
}

// --- Pictures ---

static ImTextureID texture_id(const LauncherTexture& texture) {
    return reinterpret_cast<ImTextureID>(static_cast<uintptr_t>(texture.id));
}

static ImVec2 fitted(const LauncherTexture& texture, float max_width, float max_height) {
    const float scale = std::min(max_width / float(texture.width), max_height / float(texture.height));
    return {float(texture.width) * scale, float(texture.height) * scale};
}

static bool is_there(const LauncherTexture& texture) { return texture.id && texture.width > 0 && texture.height > 0; }

void image_fit(const LauncherTexture& texture, float max_width, float max_height) {
    if (is_there(texture))
        ImGui::Image(texture_id(texture), fitted(texture, max_width, max_height));
    else
        ImGui::Dummy({max_width, max_height});
}

static void center(float width) {
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::max((ImGui::GetContentRegionAvail().x - width) / 2, 0.f));
}

// Draws a disc's case, for games without a cover.
static void draw_case(ImVec2 at, ImVec2 size) {
    const LauncherTheme& theme = *g_th;
    ImDrawList* draw = ImGui::GetWindowDrawList();
    const ImVec2 end = {at.x + size.x, at.y + size.y};
    draw->AddRectFilled(at, end, packed(theme.hovered), 6);
    draw->AddRect(at, end, packed(theme.border), 6);
    const float label = 0.52f * size.x, x = at.x + (size.x - label) / 2, y = at.y + 0.24f * size.y;
    draw->AddRectFilled({x, y}, {x + label, y + label}, packed(theme.pressed), 0.1f * label);
    draw->AddCircle({x + label / 2, y + label / 2}, 0.3f * label, packed(theme.on_accent, 0.6f), 0, 2);
    draw->AddCircleFilled({x + label / 2, y + label / 2}, 0.07f * label, packed(theme.on_accent, 0.6f));
    for (int bar = 0; bar < 5; bar++) {
        const float left = x + label * float(bar) / 5, top = at.y + 0.82f * size.y;
        draw->AddRectFilled({left, top}, {left + label / 8, top + 4}, packed(theme.accent), 2);
    }
}

void hero_boxart_centered(const LauncherTexture& texture, float max_width, float max_height) {
    ImVec2 size = {0.72f * max_height, max_height};
    if (is_there(texture)) size = fitted(texture, max_width, max_height);
    center(size.x);
    const ImVec2 at = ImGui::GetCursorScreenPos(), end = {at.x + size.x, at.y + size.y};
    if (is_there(texture)) {
        ImDrawList* draw = ImGui::GetWindowDrawList();
        draw->AddImageRounded(texture_id(texture), at, end, {0, 0}, {1, 1}, IM_COL32_WHITE, 4);
        draw->AddRect(at, end, packed(g_th->border), 4);
    } else {
        draw_case(at, size);
    }
    ImGui::Dummy(size);
}

void draw_crt_background(ImVec2 at, ImVec2 size) {
    constexpr float GLOW = 90, LINE_DISTANCE = 3;
    const LauncherTheme& theme = *g_th;
    ImDrawList* draw = ImGui::GetBackgroundDrawList();
    const ImVec2 end = {at.x + size.x, at.y + size.y};
    const float middle = at.y + 0.42f * size.y;
    const ImU32 edge = packed(theme.window), inner = packed(theme.page);
    draw->AddRectFilledMultiColor(at, {end.x, middle}, edge, edge, inner, inner);
    draw->AddRectFilledMultiColor({at.x, middle}, end, inner, inner, edge, edge);
    const ImU32 glow = packed(theme.accent, 0.1f), none = packed(theme.accent, 0);
    draw->AddRectFilledMultiColor(at, {end.x, at.y + GLOW}, glow, glow, none, none);
    if (!theme.scanlines) return;
    ImDrawList* front = ImGui::GetForegroundDrawList();
    for (float y = at.y; y < end.y; y += LINE_DISTANCE) front->AddLine({at.x, y}, {end.x, y}, packed(theme.scanline));
}
