// Draws a menu into plain pixels, without Dear ImGui. All lengths are multiples of a unit, which is one line of a console's
// picture.
#include "launcher/runtime_ui_font.h"
#include "launcher/runtime_ui_local.h"
#include "launcher/theme.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr int LETTER_WIDTH = 5, LETTER_HEIGHT = 7, ADVANCE = 6;

struct Canvas {
    u8* pixels;
    int width, height, stride;

    u32* row(int y) const { return reinterpret_cast<u32*>(pixels + size_t(y) * size_t(stride)); }
};

u32 mixed(u32 color, u32 under, u32 alpha) {
    u32 result = 0xFF000000;
    for (int shift = 0; shift < 24; shift += 8)
        result |= (alpha * (color >> shift & 255) + (255 - alpha) * (under >> shift & 255)) / 255 << shift;
    return result;
}

void rect(const Canvas& to, int x, int y, int w, int h, u32 rgb, int alpha = 255) {
    const int left = std::clamp(x, 0, to.width), right = std::clamp(x + w, left, to.width);
    const int bottom = std::min(y + h, to.height);
    for (int at = std::max(y, 0); at < bottom; at++) {
        u32 *from = to.row(at) + left, *end = to.row(at) + right;
        if (alpha == 255)
            std::fill(from, end, 0xFF000000 | rgb);
        else
            std::transform(from, end, from, [&](u32 under) { return mixed(rgb, under, u32(alpha)); });
    }
}

void outline(const Canvas& to, int x, int y, int w, int h, int thickness, u32 rgb) {
    rect(to, x, y, w, thickness, rgb);
    rect(to, x, y + h - thickness, w, thickness, rgb);
    rect(to, x, y, thickness, h, rgb);
    rect(to, x + w - thickness, y, thickness, h, rgb);
}

// Returns false for the bytes of non-ASCII characters, which are skipped.
bool is_drawn(char letter) { return u8(letter) < 128; }
int text_width(std::string_view text, int scale) {
    return int(std::count_if(text.begin(), text.end(), is_drawn)) * ADVANCE * scale;
}

u64 glyph(char letter) {
    if (letter >= 'a' && letter <= 'z') letter = char(letter - 'a' + 'A');
    return UI_FONT_5X7[letter >= ' ' && letter <= '_' ? letter - ' ' : '?' - ' '];
}

void draw_text(const Canvas& to, int x, int y, int scale, u32 rgb, std::string_view text, int limit_x) {
    for (const char letter : text) {
        if (!is_drawn(letter)) continue;
        if (x + LETTER_WIDTH * scale > limit_x) return;
        const u64 bits = glyph(letter);
        for (int row = 0; row < LETTER_HEIGHT; row++)
            for (int column = 0; column < LETTER_WIDTH; column++)
                if (bits >> (LETTER_WIDTH * row + LETTER_WIDTH - 1 - column) & 1)
                    rect(to, x + column * scale, y + row * scale, scale, scale, rgb);
        x += ADVANCE * scale;
    }
}

struct Colors {
    u32 panel, faint, accent, divider, text, bar;
};

Colors colors_for(const TovelRuntimeUi& ui) {
    const auto rgb = [](const ThemeColor& c) {
        const auto channel = [](float value) { return u32(value * 255 + 0.5f); };
        return channel(c.r) << 16 | channel(c.g) << 8 | channel(c.b);
    };
    const LauncherTheme theme = launcher_theme_by_name(ui.desc.profile);
    return {rgb(theme.panel),  rgb(theme.faint), rgb(theme.accent),
            rgb(theme.border), rgb(theme.text),  rgb(theme.button_hovered)};
}

// --- The toast ---

void render_toast_argb(const TovelRuntimeUi& ui, const Canvas& to, int scale) {
    constexpr size_t MOST_LINES = 8;
    const bool has_title = !ui.toast_title.empty();
    std::vector<std::string_view> lines;
    if (has_title) lines.push_back(ui.toast_title);
    for (std::string_view rest = ui.toast_body; !rest.empty() && lines.size() < MOST_LINES;) {
        const size_t end = std::min(rest.find('\n'), rest.size());
        lines.push_back(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    int widest = 0;
    for (const std::string_view line : lines) widest = std::max(widest, text_width(line, scale));

    const Colors colors = colors_for(ui);
    const int width = std::min(widest + 8 * scale, to.width - 2 * scale);
    const int height = int(lines.size()) * 9 * scale + 6 * scale;
    const int x = (to.width - width) / 2, y = 4 * scale;
    rect(to, x, y, width, height, colors.panel, int(230 * ui.backdrop_opacity));
    outline(to, x, y, width, height, std::max(scale / 2, 1), colors.accent);
    for (size_t i = 0; i < lines.size(); i++)
        draw_text(to, x + 4 * scale, (8 + 9 * int(i)) * scale, scale, i == 0 && has_title ? colors.accent : colors.text,
                  lines[i], x + width - 4 * scale);
}

// --- The panel ---

struct Panel {
    const Canvas& to;
    Colors colors;
    int unit;
    int x, width;    // position and width of the panel
    int left, right; // edges of its content

    void text(int at_x, int y, u32 rgb, std::string_view text, int limit) const {
        draw_text(to, at_x, y, unit, rgb, text, limit);
    }
    void text_at_right(int y, u32 rgb, std::string_view text) const {
        this->text(std::max(left, right - text_width(text, unit)), y, rgb, text, right);
    }
    void divider(int y) const { rect(to, left, y, right - left, unit, colors.divider); }
};

// Draws the header. Returns how far everything below it moves down, which is 0 if the subtitle fits beside the title.
int draw_header(const TovelRuntimeUi& ui, const Panel& panel) {
    const int e = panel.unit;
    const std::string_view title = ui.desc.title ? ui.desc.title : "Settings";
    const std::string page = tovel_runtime_ui_page_title(&ui);
    const bool in_folder = ui.in_section && !ui.path.empty();
    const std::string_view subtitle = in_folder ? page.c_str() : ui.desc.subtitle ? ui.desc.subtitle : "";
    const int needed = text_width(title, e) + text_width(subtitle, e) + 4 * e;
    const int moved = !subtitle.empty() && panel.right - panel.left < needed ? 10 * e : 0;
    panel.text(panel.left, 14 * e, panel.colors.accent, title, panel.right);
    panel.text_at_right(14 * e + moved, panel.colors.faint, subtitle);
    panel.divider(30 * e + moved);
    return moved;
}

void draw_row(const Panel& panel, int y, const TovelRuntimeUiRow& row, bool selected) {
    const int e = panel.unit;
    if (selected) rect(panel.to, panel.x + 4 * e, y - 3 * e, panel.width - 8 * e, 15 * e, panel.colors.bar);
    const bool lit = selected && row.enabled;
    const u32 label_color = lit ? panel.colors.text : panel.colors.faint;
    const u32 value_color = lit ? panel.colors.accent : panel.colors.faint;
    if (!row.item) {
        panel.text(panel.left, y, label_color, row.label, panel.right - 12 * e);
        panel.text(panel.right - 5 * e, y, value_color, ">", panel.right);
        return;
    }
    const int value_x = panel.right - text_width(row.value, e);
    panel.text(value_x, y, value_color, row.value, panel.right);
    panel.text(panel.left, y, label_color, row.label, value_x - 8 * e);
}

std::string_view footer_text(const TovelRuntimeUi& ui) {
    if (ui.in_section && ui.row < tovel_runtime_ui_page_entry_count(&ui)) {
        const TovelRuntimeUiItem* item = tovel_runtime_ui_page_entry(&ui, ui.row, nullptr);
        if (!item) return "ENTER OPEN  ESC BACK";
        if (item->help && *item->help) return item->help;
    }
    return "UP/DOWN SELECT  LEFT/RIGHT CHANGE  ENTER ACCEPT";
}

// Splits a text into its first line and the rest.
std::pair<std::string_view, std::string_view> split_line(std::string_view text, size_t room) {
    const size_t space = text.size() > room ? text.rfind(' ', room) : text.npos;
    if (space == text.npos) return {text, {}};
    return {text.substr(0, space), text.substr(space + 1)};
}

// Draws two lines of help. A short message replaces the second line, a long one both.
void draw_footer(TovelRuntimeUi& ui, const Panel& panel, int bottom) {
    const int e = panel.unit;
    panel.divider(bottom - 4 * e);
    const size_t room = size_t(std::max((panel.right - panel.left + e) / (ADVANCE * e), 1));
    const bool has_message = ui.status_frames > 0;
    if (has_message) ui.status_frames--;
    const bool fits = has_message && ui.status.size() <= room;
    const auto [first, second] = split_line(has_message && !fits ? ui.status : footer_text(ui), room);
    const u32 color = has_message && !fits ? panel.colors.accent : panel.colors.faint;
    panel.text(panel.left, bottom + 3 * e, color, first, panel.right);
    if (fits)
        panel.text_at_right(panel.to.height - 18 * e, panel.colors.accent, ui.status);
    else
        panel.text(panel.left, bottom + 13 * e, color, second, panel.right);
}

void draw_panel(TovelRuntimeUi& ui, const Canvas& to, int e) {
    const int width = std::min(244 * e, to.width - 12 * e), x = (to.width - width) / 2;
    const int y = 6 * e, height = to.height - 12 * e;
    const Panel panel = {to, colors_for(ui), e, x, width, x + 8 * e, x + width - 8 * e};
    rect(to, x, y, width, height, panel.colors.panel, int(238 * ui.backdrop_opacity));
    outline(to, x, y, width, height, e, panel.colors.accent);

    const int first_y = 38 * e + draw_header(ui, panel), bottom = to.height - 34 * e, pitch = 15 * e;
    const u64 shown = u64(std::max(1, (bottom - first_y) / pitch));
    const u64 selected = tovel_runtime_ui_view_selected_row(&ui);
    const u64 first = selected < shown ? 0 : selected - shown + 1;
    TovelRuntimeUiRow row;
    for (u64 i = 0; i < shown && tovel_runtime_ui_view_row(&ui, first + i, &row); i++)
        draw_row(panel, first_y + int(i) * pitch, row, first + i == selected);
    draw_footer(ui, panel, bottom);
}

} // namespace

void tovel_runtime_ui_render_argb8888(TovelRuntimeUi* ui, u32* pixels, int width, int height, int stride) {
    constexpr int CONSOLE_LINES = 224;
    if (!ui || !pixels || width <= 0 || height <= 0 || i64(stride) < i64(width) * 4) return;
    const Canvas canvas = {reinterpret_cast<u8*>(pixels), width, height, stride};
    const int unit = std::max(height / CONSOLE_LINES, 1);
    if (ui->open) {
        constexpr float USUAL_DIM = 150.f / 255;
        rect(canvas, 0, 0, width, height, 0, std::min(255, int(130 * (ui->backdrop_dim / USUAL_DIM))));
        draw_panel(*ui, canvas, unit);
    }
    if (tovel_runtime_ui_toast_visible(ui)) render_toast_argb(*ui, canvas, unit);
}
