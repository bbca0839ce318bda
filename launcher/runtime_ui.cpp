#include "launcher/runtime_ui.h"

#include "launcher/runtime_ui_local.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

static constexpr i32 PROMPT_FRAMES = 180, NOTE_FRAMES = 90;
static constexpr size_t STATUS_LENGTH = 47, TOAST_TITLE_LENGTH = 95, TOAST_BODY_LENGTH = 319;
static constexpr size_t PATH_LENGTH = 191, FOLDER_DEPTH = 8;

// --- Creating and destroying ---

TovelRuntimeUi* tovel_runtime_ui_create(const TovelRuntimeUiDesc* desc) {
    if (!desc || !desc->items || !desc->item_count) return nullptr;
    auto* ui = new TovelRuntimeUi;
    ui->desc = *desc;
    for (u64 i = 0; i < desc->item_count; i++) {
        const std::string_view path = ui_section_path(desc->items[i]);
        if (!ui_is_valid_path(path)) continue;
        const std::string_view name = path.substr(0, path.find('/'));
        if (std::find(ui->sections.begin(), ui->sections.end(), name) == ui->sections.end()) ui->sections.emplace_back(name);
    }
    return ui;
}

static void report_visibility(TovelRuntimeUi& ui) {
    if (ui.desc.visibility) ui.desc.visibility(ui.desc.user, ui.open);
}

void tovel_runtime_ui_destroy(TovelRuntimeUi* ui) {
    if (!ui) return;
    if (ui->open) {
        ui->open = false;
        report_visibility(*ui);
    }
    delete ui;
}

// --- Messages and looks ---

void ui_show_status(TovelRuntimeUi& ui, std::string_view text, i32 frames) {
    ui.status = text.substr(0, STATUS_LENGTH);
    ui.status_frames = text.empty() ? 0 : frames;
    ui.status_accum = 0;
    ui.pending_confirm = nullptr;
    ui.has_new_status = !text.empty();
}

void tovel_runtime_ui_set_status(TovelRuntimeUi* ui, const char* text) {
    if (ui) ui_show_status(*ui, text ? text : "", PROMPT_FRAMES);
}

bool tovel_runtime_ui_confirm(TovelRuntimeUi* ui, const TovelRuntimeUiItem* item, const char* prompt) {
    if (!ui || !item) return false;
    const auto id = [](const TovelRuntimeUiItem* of) { return std::string_view(of->id ? of->id : ""); };
    if (ui->pending_confirm && ui->status_frames && id(ui->pending_confirm) == id(item)) {
        ui->pending_confirm = nullptr;
        return true;
    }
    ui_show_status(*ui, prompt ? prompt : "Press again to confirm", PROMPT_FRAMES);
    ui->pending_confirm = item;
    return false;
}

void tovel_runtime_ui_set_toast(TovelRuntimeUi* ui, const char* title, const char* body) {
    if (!ui) return;
    ui->toast_title = std::string_view(title ? title : "").substr(0, TOAST_TITLE_LENGTH);
    ui->toast_body = std::string_view(body ? body : "").substr(0, TOAST_BODY_LENGTH);
}

bool tovel_runtime_ui_toast_visible(const TovelRuntimeUi* ui) {
    return ui && !(ui->toast_title.empty() && ui->toast_body.empty());
}

void tovel_runtime_ui_set_backdrop(TovelRuntimeUi* ui, float dim, float opacity) {
    if (!ui) return;
    ui->backdrop_dim = std::clamp(dim, 0.f, 1.f);
    ui->backdrop_opacity = std::clamp(opacity, 0.f, 1.f);
}

// --- Opening and closing ---

bool tovel_runtime_ui_is_open(const TovelRuntimeUi* ui) { return ui && ui->open; }

void tovel_runtime_ui_leave_section(TovelRuntimeUi* ui) {
    if (!ui) return;
    ui->in_section = false;
    ui->row = 0;
    ui->path.clear();
    ui->row_stack.clear();
}

void tovel_runtime_ui_open(TovelRuntimeUi* ui) {
    if (!ui) return;
    tovel_runtime_ui_leave_section(ui);
    if (ui->open) return;
    ui->open = true;
    report_visibility(*ui);
}

void tovel_runtime_ui_close(TovelRuntimeUi* ui) {
    if (!ui) return;
    ui->text_active = false;
    if (ui->pending_confirm) ui_show_status(*ui, "", 0);
    if (!ui->open) return;
    ui->open = ui->in_section = false;
    ui->path.clear();
    ui->row_stack.clear();
    report_visibility(*ui);
}

bool tovel_runtime_ui_open_section(TovelRuntimeUi* ui, const char* name) {
    if (!ui || !name) return false;
    const auto section = std::find(ui->sections.begin(), ui->sections.end(), name);
    if (section == ui->sections.end()) return false;
    tovel_runtime_ui_open(ui);
    tovel_runtime_ui_enter_section(ui, u64(section - ui->sections.begin()));
    return true;
}

// --- Moving ---

static bool can_select(const TovelRuntimeUi& ui, const UiPageRow& row) {
    return !(ui.desc.nav_flags & UI_NAV_SKIP_DISABLED) || !row.item || tovel_runtime_ui_item_enabled(&ui, row.item);
}

static void select_first_row(TovelRuntimeUi& ui) {
    const std::vector<UiPageRow> rows = ui_page_rows(ui);
    const auto first = std::find_if(rows.begin(), rows.end(), [&](const UiPageRow& row) { return can_select(ui, row); });
    ui.row = first == rows.end() ? 0 : u64(first - rows.begin());
}

void tovel_runtime_ui_enter_section(TovelRuntimeUi* ui, u64 index) {
    if (!ui || index >= ui->sections.size()) return;
    tovel_runtime_ui_leave_section(ui);
    ui->section = index;
    ui->in_section = true;
    select_first_row(*ui);
}

bool tovel_runtime_ui_enter_folder(TovelRuntimeUi* ui, u64 row) {
    if (!ui || ui->row_stack.size() == FOLDER_DEPTH) return false;
    const std::vector<UiPageRow> rows = ui_page_rows(*ui);
    if (row >= rows.size() || rows[row].item) return false;
    const std::string path = ui->path.empty() ? std::string(rows[row].folder) : ui->path + '/' + std::string(rows[row].folder);
    if (path.size() > PATH_LENGTH) return false;
    ui->row_stack.push_back(ui->row);
    ui->path = path;
    select_first_row(*ui);
    return true;
}

bool tovel_runtime_ui_leave_folder(TovelRuntimeUi* ui) {
    if (!ui || ui->path.empty()) return false;
    const size_t slash = ui->path.rfind('/');
    ui->path.resize(slash == std::string::npos ? 0 : slash);
    ui->row = 0;
    if (ui->row_stack.empty()) return true;
    ui->row = ui->row_stack.back();
    ui->row_stack.pop_back();
    return true;
}

static void go_back(TovelRuntimeUi& ui) {
    if (!ui.in_section)
        tovel_runtime_ui_close(&ui);
    else if (!tovel_runtime_ui_leave_folder(&ui))
        tovel_runtime_ui_leave_section(&ui);
}

static void move(TovelRuntimeUi& ui, int direction) {
    const auto next = [&](u64 at, u64 count) { return (at + count + u64(i64(direction))) % count; };
    if (!ui.in_section) {
        ui.section = ui.sections.empty() ? 0 : next(ui.section, ui.sections.size());
        return;
    }
    const std::vector<UiPageRow> rows = ui_page_rows(ui);
    u64 row = ui.row;
    for (size_t step = 0; step < rows.size(); step++) {
        row = next(row, rows.size());
        if (!can_select(ui, rows[row])) continue;
        ui.row = row;
        return;
    }
}

bool tovel_runtime_ui_handle_input(TovelRuntimeUi* ui, u32 command, bool pressed, bool repeat) {
    if (!ui) return false;
    if (!ui->open) {
        if (command != UI_MENU || !pressed || repeat) return false;
        tovel_runtime_ui_open(ui);
        return true;
    }
    if (!pressed) return true;
    switch (command) {
    case UI_MENU:
        if (!repeat) tovel_runtime_ui_close(ui);
        break;
    case UI_BACK:
        if (!repeat) go_back(*ui);
        break;
    case UI_UP: move(*ui, -1); break;
    case UI_DOWN: move(*ui, 1); break;
    case UI_LEFT:
    case UI_RIGHT:
        if (ui->in_section) tovel_runtime_ui_adjust_current(ui, command == UI_LEFT ? -1 : 1, false, repeat);
        break;
    case UI_ACCEPT:
        if (ui->in_section)
            tovel_runtime_ui_adjust_current(ui, 1, true, repeat);
        else if (!repeat)
            tovel_runtime_ui_enter_section(ui, ui->section);
        break;
    }
    return true;
}

// --- Changing ---

// Applies a change. Shows `note` on success, unless the callback has set a message of its own.
template <typename Change> static bool show_default_note(TovelRuntimeUi& ui, const char* note, Change change) {
    ui.has_new_status = false;
    const bool done = change() != 0;
    if (done && !ui.has_new_status) ui_show_status(ui, note, NOTE_FRAMES);
    return done;
}

static void act(TovelRuntimeUi& ui, const TovelRuntimeUiItem& item) {
    if (!ui.desc.action) return;
    const size_t number = size_t(&item - ui.desc.items);
    const char* prompt = number < ui.prompts.size() ? ui.prompts[number] : nullptr;
    if (prompt && !tovel_runtime_ui_confirm(&ui, &item, prompt)) return;
    show_default_note(ui, "Done", [&] { return ui.desc.action(ui.desc.user, &item); });
}

static void edit_text(TovelRuntimeUi& ui, const TovelRuntimeUiItem& item) {
    snprintf(ui.text_buf, sizeof ui.text_buf, "%s", tovel_runtime_ui_current_text(&ui, &item).c_str());
    ui.text_active = true;
}

static i32 next_choice(const TovelRuntimeUiItem& item, i32 value, int direction) {
    const i64 count = item.choice_count ? i64(item.choice_count) : i64(item.max) - item.min + 1;
    if (count < 1) return value;
    i64 number = i64(value) - item.min;
    if (item.choice_values && item.choice_count) {
        const i32* found = std::find(item.choice_values, item.choice_values + count, value);
        number = found == item.choice_values + count ? 0 : found - item.choice_values;
    }
    number = ((number + direction) % count + count) % count;
    return item.choice_values && item.choice_count ? item.choice_values[number] : i32(item.min + number);
}

static i32 next_value(const TovelRuntimeUiItem& item, i32 value, int direction, bool repeat) {
    switch (item.kind) {
    case UI_TOGGLE: return repeat ? value : !value;
    case UI_CHOICE: return next_choice(item, value, direction);
    default: {
        const i64 next = i64(value) + i64(direction) * std::max(item.step, 1);
        return i32(std::min<i64>(std::max<i64>(next, item.min), item.max));
    }
    }
}

void tovel_runtime_ui_adjust_current(TovelRuntimeUi* ui, int direction, bool accept, bool repeat) {
    if (!ui) return;
    const std::vector<UiPageRow> rows = ui_page_rows(*ui);
    if (ui->row >= rows.size()) return;
    const TovelRuntimeUiItem* item = rows[ui->row].item;
    const bool use = accept && !repeat;
    if (!item) {
        if (use) tovel_runtime_ui_enter_folder(ui, ui->row);
        return;
    }
    if (!tovel_runtime_ui_item_enabled(ui, item)) return;
    if (item->kind == UI_ACTION || item->kind == UI_TEXT) {
        if (use && item->kind == UI_ACTION) act(*ui, *item);
        if (use && item->kind == UI_TEXT) edit_text(*ui, *item);
        return;
    }
    i32 value;
    if (!ui->desc.set || !tovel_runtime_ui_current_value(ui, item, &value)) return;
    const i32 next = next_value(*item, value, direction < 0 ? -1 : 1, repeat);
    if (next == value) return;
    const auto set = [&] { return ui->desc.set(ui->desc.user, item, next); };
    if (show_default_note(*ui, "Saved", set) && ui->desc.changed) ui->desc.changed(ui->desc.user);
}

bool tovel_runtime_ui_commit_text(TovelRuntimeUi* ui, const TovelRuntimeUiItem* item, const char* text) {
    if (!ui || !item || !text || !ui->desc.set_text || !ui->desc.set_text(ui->desc.user, item, text)) return false;
    ui_show_status(*ui, "Saved", NOTE_FRAMES);
    if (ui->desc.changed) ui->desc.changed(ui->desc.user);
    return true;
}

bool tovel_runtime_ui_wants_text_input(const TovelRuntimeUi* ui) { return ui && ui->open && ui->text_active; }
