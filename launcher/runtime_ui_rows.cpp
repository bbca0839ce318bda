// Finds the rows of a menu's pages from the section paths of its items.
#include "launcher/runtime_ui_local.h"

#include <algorithm>

// --- Paths ---

std::string_view ui_section_path(const TovelRuntimeUiItem& item) {
    return item.section && *item.section ? item.section : "Settings";
}

bool ui_is_valid_path(std::string_view path) {
    return path.front() != '/' && path.back() != '/' && path.find("//") == path.npos;
}

static std::string current_path(const TovelRuntimeUi& ui) {
    std::string path = ui.sections[ui.section];
    if (!ui.path.empty()) path += '/' + ui.path;
    return path;
}

std::vector<UiPageRow> ui_page_rows(const TovelRuntimeUi& ui) {
    std::vector<UiPageRow> rows;
    if (ui.section >= ui.sections.size()) return rows;
    const std::string page = current_path(ui), inside = page + '/';
    for (u64 i = 0; i < ui.desc.item_count; i++) {
        const TovelRuntimeUiItem& item = ui.desc.items[i];
        const std::string_view path = ui_section_path(item);
        if (!ui_is_valid_path(path)) continue;
        if (path == page) rows.push_back({&item, {}});
        if (!path.starts_with(inside)) continue;
        const std::string_view below = path.substr(inside.size());
        const std::string_view folder = below.substr(0, below.find('/'));
        const auto is_it = [&](const UiPageRow& row) { return row.folder == folder; };
        if (std::none_of(rows.begin(), rows.end(), is_it)) rows.push_back({nullptr, folder});
    }
    return rows;
}

// --- Pages ---

u64 tovel_runtime_ui_page_entry_count(const TovelRuntimeUi* ui) { return ui ? ui_page_rows(*ui).size() : 0; }

const TovelRuntimeUiItem* tovel_runtime_ui_page_entry(const TovelRuntimeUi* ui, u64 row, std::string* folder) {
    if (folder) folder->clear();
    if (!ui) return nullptr;
    const std::vector<UiPageRow> rows = ui_page_rows(*ui);
    if (row >= rows.size()) return nullptr;
    if (folder) *folder = rows[row].folder;
    return rows[row].item;
}

std::string tovel_runtime_ui_page_title(const TovelRuntimeUi* ui) {
    if (!ui || ui->section >= ui->sections.size()) return "";
    std::string title;
    for (const char letter : current_path(*ui)) {
        if (letter == '/')
            title += " > ";
        else
            title += letter;
    }
    return title;
}

u64 tovel_runtime_ui_view_row_count(const TovelRuntimeUi* ui) {
    if (!ui) return 0;
    return ui->in_section ? tovel_runtime_ui_page_entry_count(ui) : ui->sections.size();
}

u64 tovel_runtime_ui_view_selected_row(const TovelRuntimeUi* ui) {
    if (!ui) return 0;
    return ui->in_section ? ui->row : ui->section;
}

bool tovel_runtime_ui_view_row(const TovelRuntimeUi* ui, u64 index, TovelRuntimeUiRow* out) {
    if (!out || index >= tovel_runtime_ui_view_row_count(ui)) return false;
    *out = {nullptr, "", "", true};
    if (!ui->in_section) {
        out->label = ui->sections[index];
        return true;
    }
    out->item = tovel_runtime_ui_page_entry(ui, index, &out->label);
    if (!out->item) return true;
    out->label = out->item->label ? out->item->label : "";
    out->enabled = tovel_runtime_ui_item_enabled(ui, out->item);
    out->value =
        out->item->kind == UI_TEXT ? tovel_runtime_ui_current_text(ui, out->item) : tovel_runtime_ui_value_text(ui, out->item);
    return true;
}

const TovelRuntimeUiItem* tovel_runtime_ui_section_item(const TovelRuntimeUi* ui, u64 section, u64 number) {
    if (!ui || section >= ui->sections.size()) return nullptr;
    for (u64 i = 0; i < ui->desc.item_count; i++) {
        const char* path = ui->desc.items[i].section;
        if (path && ui->sections[section] == path && number-- == 0) return &ui->desc.items[i];
    }
    return nullptr;
}

u64 tovel_runtime_ui_section_item_count(const TovelRuntimeUi* ui, u64 section) {
    u64 count = 0;
    while (tovel_runtime_ui_section_item(ui, section, count)) count++;
    return count;
}

// --- Values ---

bool tovel_runtime_ui_item_enabled(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item) {
    return ui && (!ui->desc.enabled || ui->desc.enabled(ui->desc.user, item) != 0);
}

bool tovel_runtime_ui_current_value(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item, i32* value) {
    return ui && value && ui->desc.get && ui->desc.get(ui->desc.user, item, value) != 0;
}

static const char* choice_label(const TovelRuntimeUiItem& item, i32 value) {
    u64 number = u64(i64(value) - item.min);
    if (item.choice_values)
        number = u64(std::find(item.choice_values, item.choice_values + item.choice_count, value) - item.choice_values);
    return number < item.choice_count ? item.choices[number] : "?";
}

std::string tovel_runtime_ui_value_text(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item) {
    i32 value = 0;
    if (item->kind == UI_ACTION) return ">";
    if (!tovel_runtime_ui_current_value(ui, item, &value)) return "?";
    if (item->kind == UI_TOGGLE) return value ? "On" : "Off";
    if (item->kind == UI_CHOICE && item->choices && item->choice_count) return choice_label(*item, value);
    return std::to_string(value);
}

std::string tovel_runtime_ui_current_text(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item) {
    char text[sizeof TovelRuntimeUi::text_buf] = "";
    if (!ui || !ui->desc.get_text || !ui->desc.get_text(ui->desc.user, item, text, sizeof text)) return "";
    text[sizeof text - 1] = 0;
    return text;
}
