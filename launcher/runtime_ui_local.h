// Internal declarations that the menu's files share.
#pragma once

#include "launcher/runtime_ui.h"

// Returns the path of the item's section, or "Settings" if it has none.
std::string_view ui_section_path(const TovelRuntimeUiItem& item);
// Returns false if a part of the path is empty. Such items are listed nowhere.
bool ui_is_valid_path(std::string_view path);

struct UiPageRow {
    const TovelRuntimeUiItem* item; // null for a folder
    std::string_view folder;
};
// Returns the rows of the current page. A folder is listed at the position of its first item.
std::vector<UiPageRow> ui_page_rows(const TovelRuntimeUi& ui);

// Shows a message for this many frames, and cancels a pending confirmation.
void ui_show_status(TovelRuntimeUi& ui, std::string_view text, i32 frames);
