// Shared by the menu's own files.
#pragma once

#include "launcher/runtime_ui.h"

// Returns the item's section path; "Settings" if it has none.
std::string_view ui_section_path(const TovelRuntimeUiItem& item);
// Items whose path has an empty part are listed nowhere.
bool ui_is_valid_path(std::string_view path);

struct UiPageRow {
    const TovelRuntimeUiItem* item; // null: a folder
    std::string_view folder;
};
// A folder is listed at the position of its first item.
std::vector<UiPageRow> ui_page_rows(const TovelRuntimeUi& ui);

// Shows a message for that many frames, and cancels a pending confirmation.
void ui_show_status(TovelRuntimeUi& ui, std::string_view text, i32 frames);
