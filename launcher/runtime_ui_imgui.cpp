// Draws a menu with Dear ImGui. Keys and gamepads use the menu's commands; the mouse is handled here.
#include "launcher/runtime_ui_local.h"
#include "launcher/theme.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <imgui.h>

namespace {

// Sizes in pixels of the display. Everything scales with the font that the owner chose.
struct Look {
    LauncherTheme theme;
    bool touch;
    float unit; // display pixels for one of the theme's pixels
    float gap, margin, padding, rounding, window_rounding, row;
    ImVec2 window;
    float two_columns; // the smallest window width with two columns
    float button_height;
};

ImVec4 color(const ThemeColor& c, float alpha = 1) { return {c.r, c.g, c.b, c.a * alpha}; }
ImU32 packed(const ThemeColor& c, float alpha = 1) { return ImGui::GetColorU32(color(c, alpha)); }

// Returns `unit` for touch screens, where rows have to be large enough for fingers. `side` is the display's shorter side.
float touch_unit(const LauncherTheme& theme, float side) { return std::clamp(0.085f * side, 92.f, 124.f) / theme.row_height; }

Look look_for(const TovelRuntimeUi& ui) {
    Look look = {};
    const LauncherTheme& theme = look.theme = launcher_theme_by_name(ui.desc.profile);
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    const float side = std::min(display.x, display.y);
    look.touch = ui.desc.layout_flags & UI_LAYOUT_TOUCH;
    const float k = look.unit = look.touch ? touch_unit(theme, side) : ImGui::GetFontSize() / theme.font;
    look.gap = theme.gap * k;
    look.margin = theme.window_padding * k;
    look.padding = theme.padding * k;
    look.rounding = theme.rounding * k;
    look.window_rounding = theme.window_rounding * k;
    look.row = theme.row_height * k;
    look.window = {std::min(display.x - 48, 780 * k), std::min(display.y - 48, 680 * k)};
    look.two_columns = 780 * k; // in narrower windows, explanations would be cut off
    if (!look.touch) return look;
    const float beside = 2 * std::max(20.f, 0.025f * side);
    look.window = {std::max(display.x - beside, 1.f), std::max(display.y - beside, 1.f)};
    look.two_columns = 900;
    look.button_height = 0.82f * look.row;
    return look;
}

// Returns whether the mouse was moved or clicked. An idle mouse mustn't change what the keys have selected.
bool mouse_is_used() {
    const ImGuiIO& io = ImGui::GetIO();
    return io.MouseDelta.x != 0 || io.MouseDelta.y != 0 || io.MouseClicked[0];
}
bool is_pointed_at() { return mouse_is_used() && ImGui::IsItemHovered(); }

void keep_in_view(bool selected, u64 number) {
    if (!selected || mouse_is_used() || ImGui::GetIO().MouseWheel != 0) return;
    const float top = ImGui::GetWindowPos().y, bottom = top + ImGui::GetWindowHeight();
    if (ImGui::GetItemRectMax().y > bottom) ImGui::SetScrollHereY(1);
    if (ImGui::GetItemRectMin().y >= top) return;
    if (number == 0)
        ImGui::SetScrollY(0); // also shows the title above the first row
    else
        ImGui::SetScrollHereY(0);
}

ImFont* font(int number) {
    const ImVector<ImFont*>& fonts = ImGui::GetIO().Fonts->Fonts;
    return fonts.Size > number ? fonts[number] : ImGui::GetFont();
}
float size_of(ImFont* font) { return font->FontSize * ImGui::GetIO().FontGlobalScale; }

void divider(const Look& look) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float right = at.x + ImGui::GetContentRegionAvail().x;
    ImGui::GetWindowDrawList()->AddRectFilled(at, {right, at.y + 1}, packed(look.theme.border));
    ImGui::Dummy({0, 1});
}

// Draws the selection behind the last item, before its text. An accent at the edge marks the list that the keys move through.
void draw_selection(const Look& look, bool selected, bool has_keys) {
    const bool pressed = ImGui::IsItemActive();
    if (!selected && !pressed) return;
    const LauncherTheme& t = look.theme;
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    ImDrawList* list = ImGui::GetWindowDrawList();
    const ThemeColor& bar = pressed ? t.pressed : has_keys ? t.button_hovered : t.button;
    list->AddRectFilled(from, to, packed(bar), look.rounding);
    if (has_keys)
        list->AddRectFilled({from.x, from.y + look.rounding}, {from.x + 3 * look.unit, to.y - look.rounding}, packed(t.accent),
                            look.rounding);
}

// Draws a row that consists only of a name. Returns true if it was clicked.
bool draw_name(const Look& look, const std::string& name, bool selected, bool has_keys, u64 number) {
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const bool clicked = ImGui::Selectable("##name", selected, ImGuiSelectableFlags_None, {0, look.row});
    draw_selection(look, selected, has_keys);
    ImGui::GetWindowDrawList()->AddText({at.x + look.padding, at.y + (look.row - ImGui::GetFontSize()) / 2},
                                        packed(look.theme.text), name.c_str());
    keep_in_view(selected, number);
    return clicked;
}

// --- Sections ---

void draw_sections(TovelRuntimeUi& ui, const Look& look, bool enter_on_click) {
    for (u64 i = 0; i < ui.sections.size(); i++) {
        ImGui::PushID(int(i));
        const bool clicked = draw_name(look, ui.sections[i], i == ui.section, !ui.in_section, i);
        if (clicked && enter_on_click) {
            tovel_runtime_ui_enter_section(&ui, i);
        } else if ((clicked || is_pointed_at()) && i != ui.section) {
            const bool was_in_section = ui.in_section;
            tovel_runtime_ui_enter_section(&ui, i);
            ui.in_section = was_in_section;
        }
        ImGui::PopID();
    }
}

// --- Items ---

std::string value_text(const TovelRuntimeUi& ui, const TovelRuntimeUiItem& item) {
    if (item.kind == UI_ACTION) return "";
    if (item.kind == UI_TEXT) {
        const std::string text = tovel_runtime_ui_current_text(&ui, &item);
        return text.empty() ? "(not set)" : text;
    }
    i32 value;
    if (item.id && !strcmp(item.id, "input.gyro_sensitivity") && tovel_runtime_ui_current_value(&ui, &item, &value)) {
        char text[16];
        snprintf(text, sizeof text, "%.2fx", value / 100.);
        return text;
    }
    const std::string text = tovel_runtime_ui_value_text(&ui, &item);
    return text == "?" ? "Unavailable" : text;
}

struct ItemRow {
    const TovelRuntimeUiItem& item;
    ImVec2 at;
    float width, height;
    bool enabled, selected;
};

void draw_words(const TovelRuntimeUi& ui, const Look& look, const ItemRow& row, float buttons, bool with_value) {
    ImDrawList* list = ImGui::GetWindowDrawList();
    const TovelRuntimeUiItem& item = row.item;
    const float left = row.at.x + look.padding, right = row.at.x + row.width - look.padding - buttons;
    const bool has_help = item.help && *item.help;
    const float help_size = size_of(font(UI_FONT_HELP));
    const float lines = ImGui::GetFontSize() + (has_help ? help_size + 4 : 0);
    const float y = row.at.y + (row.height - lines) / 2;
    const ImU32 label_color = packed(row.enabled ? look.theme.text : look.theme.faint);
    float value_x = right;
    if (with_value) {
        const std::string value = value_text(ui, item);
        value_x -= ImGui::CalcTextSize(value.c_str()).x;
        list->AddText({value_x, row.at.y + (row.height - ImGui::GetFontSize()) / 2},
                      packed(row.selected && row.enabled ? look.theme.accent : look.theme.faint), value.c_str());
    }
    const ImVec4 label_clip = {left, row.at.y, std::max(value_x - look.gap, left), row.at.y + row.height};
    list->AddText(ImGui::GetFont(), ImGui::GetFontSize(), {left, y}, label_color, item.label ? item.label : "", nullptr, 0,
                  &label_clip);
    if (!has_help) return;
    const ImVec4 help_clip = {left, row.at.y, right, row.at.y + row.height};
    list->AddText(font(UI_FONT_HELP), help_size, {left, y + ImGui::GetFontSize() + 4}, packed(look.theme.faint), item.help,
                  nullptr, 0, &help_clip);
}

// Draws the buttons that change a range. Returns the width that they take.
float draw_steps(TovelRuntimeUi& ui, const Look& look, const ItemRow& row, u64 number) {
    const float width = look.touch ? std::max(76.f, 0.9f * row.height) : 38 * look.unit;
    const float apart = look.touch ? 12 : 6 * look.unit;
    const float height = std::max(look.touch ? 0.72f * row.height : 0, ImGui::GetFrameHeight());
    const float room = 2 * width + apart;
    const float x = row.at.x + row.width - look.padding - room, y = row.at.y + (row.height - height) / 2;
    for (const int direction : {-1, 1}) {
        ImGui::SetCursorScreenPos({direction < 0 ? x : x + width + apart, y});
        if (!ImGui::Button(direction < 0 ? "-" : "+", {width, height})) continue;
        ui.row = number;
        ui.in_section = true;
        tovel_runtime_ui_adjust_current(&ui, direction, false, false);
    }
    return room + look.gap;
}

bool escape_is_pressed() {
#if IMGUI_VERSION_NUM < 18700
    return ImGui::IsKeyPressed(ImGui::GetIO().KeyMap[ImGuiKey_Escape]);
#else
    return ImGui::IsKeyPressed(ImGuiKey_Escape);
#endif
}

void edit_text(TovelRuntimeUi& ui, const Look& look, const ItemRow& row) {
    const float width = look.touch ? std::clamp(0.42f * row.width, 240.f, 520.f) : 200 * look.unit;
    ImGui::SetCursorScreenPos(
        {row.at.x + row.width - look.padding - width, row.at.y + (row.height - ImGui::GetFrameHeight()) / 2});
    ImGui::SetNextItemWidth(width);
    const bool begins = !ImGui::IsAnyItemActive();
    if (begins) ImGui::SetKeyboardFocusHere();
    const bool entered = ImGui::InputText("##edit", ui.text_buf, sizeof ui.text_buf, ImGuiInputTextFlags_EnterReturnsTrue);
    const bool left = !begins && ImGui::IsAnyItemActive() && !ImGui::IsItemActive();
    if (entered) tovel_runtime_ui_commit_text(&ui, &row.item, ui.text_buf);
    if (entered || left || escape_is_pressed()) ui.text_active = false;
}

void draw_item(TovelRuntimeUi& ui, const Look& look, const TovelRuntimeUiItem& item, u64 number) {
    const bool has_help = item.help && *item.help, enabled = tovel_runtime_ui_item_enabled(&ui, &item);
    const ItemRow row = {
        item,    ImGui::GetCursorScreenPos(),      ImGui::GetContentRegionAvail().x, look.row + (has_help ? look.gap : 0),
        enabled, ui.in_section && ui.row == number};
    ImGui::BeginDisabled(!enabled);
    const bool clicked = ImGui::Selectable("##setting", row.selected, ImGuiSelectableFlags_AllowItemOverlap, {0, row.height});
    draw_selection(look, row.selected, true);
    keep_in_view(row.selected, number);
    if (clicked || is_pointed_at()) {
        ui.row = number;
        ui.in_section = true;
    }
    const ImVec2 next = ImGui::GetCursorScreenPos();
    const bool edited = ui.text_active && row.selected && item.kind == UI_TEXT;
    const float buttons = item.kind == UI_RANGE && enabled ? draw_steps(ui, look, row, number) : 0;
    draw_words(ui, look, row, buttons, !edited);
    if (edited) edit_text(ui, look, row);
    ImGui::SetCursorScreenPos(next);
    ImGui::EndDisabled();
    // This comes last, because it may close the menu.
    if (clicked && item.kind != UI_RANGE) tovel_runtime_ui_adjust_current(&ui, 1, true, false);
}

void draw_items(TovelRuntimeUi& ui, const Look& look) {
    const std::vector<UiPageRow> rows = ui_page_rows(ui);
    for (u64 i = 0; i < rows.size(); i++) {
        ImGui::PushID(int(i));
        bool entered = false;
        if (rows[i].item) {
            draw_item(ui, look, *rows[i].item, i);
        } else {
            const bool selected = ui.in_section && ui.row == i;
            const bool clicked = draw_name(look, std::string(rows[i].folder) + "  >", selected, true, i);
            if (clicked || is_pointed_at()) {
                ui.row = i;
                ui.in_section = true;
            }
            entered = clicked && tovel_runtime_ui_enter_folder(&ui, i);
        }
        ImGui::PopID();
        if (entered) return; // the remaining rows belong to the previous page
    }
}

// --- The window ---

void draw_header(const TovelRuntimeUi& ui, const Look& look) {
    const float top = ImGui::GetCursorPosY();
    ImGui::PushFont(font(UI_FONT_TITLE));
    const float title_height = ImGui::GetFontSize();
    ImGui::TextColored(color(look.theme.accent), "%s", ui.desc.title ? ui.desc.title : "Settings");
    ImGui::PopFont();
    const char* subtitle = ui.desc.subtitle;
    if (subtitle && *subtitle) {
        const float below = ImGui::GetCursorPosY();
        ImGui::SetCursorPos({ImGui::GetWindowWidth() - look.margin - ImGui::CalcTextSize(subtitle).x,
                             top + (title_height - ImGui::GetFontSize()) / 2});
        ImGui::TextDisabled("%s", subtitle);
        ImGui::SetCursorPosY(below);
    }
    divider(look);
}

void draw_page(TovelRuntimeUi& ui, const Look& look, bool with_back_at_root) {
    if (!ui.path.empty() || with_back_at_root) {
        if (ImGui::SmallButton("< Back") && !tovel_runtime_ui_leave_folder(&ui)) {
            tovel_runtime_ui_leave_section(&ui);
            return;
        }
        ImGui::SameLine();
    }
    ImGui::TextColored(color(look.theme.accent), "%s", tovel_runtime_ui_page_title(&ui).c_str());
    divider(look);
    ImGui::Dummy({0, look.theme.gap_small * look.unit});
    draw_items(ui, look);
}

void draw_body(TovelRuntimeUi& ui, const Look& look, float height) {
    constexpr ImGuiWindowFlags CHILD = ImGuiWindowFlags_AlwaysUseWindowPadding;
    if (look.window.x >= look.two_columns) {
        const float list = look.touch ? std::clamp(0.2f * look.window.x, 280.f, 520.f) : 190 * look.unit;
        ImGui::BeginChild("##sections", {list, height}, false, CHILD);
        draw_sections(ui, look, false);
        ImGui::EndChild();
        ImGui::SameLine();
        ImGui::BeginChild("##items", {0, height}, false, CHILD);
        draw_page(ui, look, false);
        ImGui::EndChild();
        return;
    }
    ImGui::BeginChild("##content", {0, height}, false, CHILD);
    if (ui.in_section)
        draw_page(ui, look, true);
    else
        draw_sections(ui, look, true);
    ImGui::EndChild();
}

void count_status_down(TovelRuntimeUi& ui) {
    const float frames = 60 * ImGui::GetIO().DeltaTime + ui.status_accum;
    if (frames >= float(ui.status_frames)) {
        ui.status_frames = 0;
        ui.status_accum = 0;
        return;
    }
    ui.status_frames -= i32(frames);
    ui.status_accum = frames - float(i32(frames));
}

// Draws the footer with as much text as fits. A message takes precedence over the hints on how to use the menu.
void draw_footer(TovelRuntimeUi& ui, const Look& look) {
    divider(look);
    const char* resume = "Resume";
    const float button = std::max(ImGui::CalcTextSize(resume).x + 2 * look.padding, look.touch ? 320.f : 0);
    const float right = ImGui::GetWindowWidth() - look.margin - button;
    const float room = right - look.margin - look.gap;
    const float top = ImGui::GetCursorPosY();

    const bool has_status = ui.status_frames > 0;
    const float apart = 3 * look.gap;
    const float status = has_status ? ImGui::CalcTextSize(ui.status.c_str()).x + apart : 0;
    const std::string accept = ui.desc.accept_hint ? ui.desc.accept_hint : "Select";
    const std::string back = ui.desc.back_hint ? ui.desc.back_hint : "Back";
    const std::string controls = accept + "  Select    " + back + "  Back";
    const std::string hints[] = {look.touch ? "Tap a section or setting" : controls + "    D-pad / Arrows  Navigate", controls};
    ImGui::AlignTextToFramePadding();
    for (const std::string& hint : hints) {
        if (ImGui::CalcTextSize(hint.c_str()).x + status > room) continue;
        ImGui::TextDisabled("%s", hint.c_str());
        if (has_status) ImGui::SameLine(0, apart);
        break;
    }
    if (has_status) {
        ImGui::TextColored(color(look.theme.accent), "%s", ui.status.c_str());
        count_status_down(ui);
    }
    ImGui::SetCursorPos({right, top});
    if (ImGui::Button(resume, {button, std::max(look.button_height, ImGui::GetFrameHeight())})) tovel_runtime_ui_close(&ui);
}

// Sets the menu's colors and sizes, and restores the previous ones when it is destroyed.
class Style {
public:
    Style(const TovelRuntimeUi& ui, const Look& look) {
        const LauncherTheme& t = look.theme;
        const float opacity = ui.backdrop_opacity;
        push(ImGuiStyleVar_WindowRounding, look.window_rounding);
        push(ImGuiStyleVar_ChildRounding, look.rounding);
        push(ImGuiStyleVar_FrameRounding, look.rounding);
        push(ImGuiStyleVar_WindowPadding, ImVec2(look.margin, look.margin));
        push(ImGuiStyleVar_ItemSpacing, ImVec2(look.gap, look.gap));
        push(ImGuiStyleVar_SelectableTextAlign, ImVec2(0, 0.5f));
        if (look.touch) push(ImGuiStyleVar_ScrollbarSize, std::max(30.f, 1.5f * look.padding));
        if (look.touch) push(ImGuiStyleVar_GrabMinSize, std::max(30.f, 1.5f * look.padding));
        const std::pair<ImGuiCol, ImVec4> colors[] = {
            {ImGuiCol_WindowBg, color(t.window, 0.98f * opacity)},
            {ImGuiCol_ChildBg, color(t.panel, 0.96f * opacity)},
            {ImGuiCol_Border, color(t.border)},
            {ImGuiCol_ScrollbarBg, color(t.panel, 0)},
            {ImGuiCol_ScrollbarGrab, color(t.border)},
            {ImGuiCol_ScrollbarGrabHovered, color(t.faint)},
            {ImGuiCol_ScrollbarGrabActive, color(t.accent)},
            {ImGuiCol_Text, color(t.text)},
            {ImGuiCol_TextDisabled, color(t.faint)},
            {ImGuiCol_Header, {}}, // draw_selection draws the selection instead
            {ImGuiCol_HeaderHovered, {}},
            {ImGuiCol_HeaderActive, {}},
            {ImGuiCol_Button, color(t.button)},
            {ImGuiCol_ButtonHovered, color(t.button_hovered)},
            {ImGuiCol_ButtonActive, color(t.pressed)},
        };
        for (const auto& [which, value] : colors) ImGui::PushStyleColor(which, value);
        colors_ = int(std::size(colors));
    }
    ~Style() {
        ImGui::PopStyleColor(colors_);
        ImGui::PopStyleVar(vars_);
    }
    Style(const Style&) = delete;

private:
    template <typename Value> void push(ImGuiStyleVar which, Value value) {
        ImGui::PushStyleVar(which, value);
        vars_++;
    }
    int vars_ = 0, colors_ = 0;
};

void draw_window(TovelRuntimeUi& ui, const Look& look) {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    ImGui::GetBackgroundDrawList()->AddRectFilled({0, 0}, display, IM_COL32(0, 0, 0, int(255 * ui.backdrop_dim + 0.5f)));
    const Style style(ui, look);
    ImGui::SetNextWindowPos({display.x / 2, display.y / 2}, ImGuiCond_Always, {0.5f, 0.5f});
    ImGui::SetNextWindowSize(look.window);
    ImGuiWindowFlags flags = ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoMove |
                             ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoScrollbar;
    if (!ui.text_active) flags |= ImGuiWindowFlags_NoNav;
    ImGui::Begin("##tovel-runtime-ui", nullptr, flags);
    if (look.touch) {
        const float side = std::min(display.x, display.y);
        ImGui::SetWindowFontScale(std::clamp(std::clamp(0.036f * side, 34.f, 48.f) / size_of(ImGui::GetFont()), 1.f, 4.f));
    }
    draw_header(ui, look);
    const float footer = look.touch ? 2 * look.gap + std::max(look.button_height, ImGui::GetFrameHeight())
                                    : ImGui::GetFrameHeightWithSpacing() + look.gap + 2;
    draw_body(ui, look, ImGui::GetContentRegionAvail().y - footer);
    draw_footer(ui, look);
    ImGui::End();
}

// --- The toast ---

void draw_toast(const TovelRuntimeUi& ui) {
    const LauncherTheme theme = launcher_theme_by_name(ui.desc.profile);
    ImGui::SetNextWindowPos({ImGui::GetIO().DisplaySize.x / 2, theme.window_padding}, ImGuiCond_Always, {0.5f, 0});
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, theme.window_rounding);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(theme.window_padding, theme.padding));
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 1);
    ImGui::PushStyleColor(ImGuiCol_WindowBg, color(theme.panel, 0.92f * ui.backdrop_opacity));
    ImGui::PushStyleColor(ImGuiCol_Border, color(theme.accent, 0.85f));
    ImGui::PushStyleColor(ImGuiCol_Text, color(theme.text));
    ImGui::Begin("##tovel-runtime-ui-toast", nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoInputs |
                     ImGuiWindowFlags_NoFocusOnAppearing | ImGuiWindowFlags_NoNav | ImGuiWindowFlags_NoSavedSettings);
    if (!ui.toast_title.empty()) ImGui::TextColored(color(theme.accent), "%s", ui.toast_title.c_str());
    if (!ui.toast_title.empty() && !ui.toast_body.empty()) ImGui::Separator();
    if (!ui.toast_body.empty()) ImGui::TextUnformatted(ui.toast_body.c_str());
    ImGui::End();
    ImGui::PopStyleColor(3);
    ImGui::PopStyleVar(3);
}

} // namespace

void tovel_runtime_ui_render_imgui(TovelRuntimeUi* ui) {
    if (!ui || !ImGui::GetCurrentContext()) return;
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    if (display.x <= 0 || display.y <= 0) return;
    if (ui->open) draw_window(*ui, look_for(*ui));
    if (tovel_runtime_ui_toast_visible(ui)) draw_toast(*ui);
}
