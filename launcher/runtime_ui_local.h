// Between the menu's own files.
#pragma once

#include "launcher/runtime_ui.h"

// "Settings" for items without one.
std::string_view ui_section_path(const TovelRuntimeUiItem& item);
// Items whose path has an empty part are listed nowhere.
bool ui_is_valid_path(std::string_view path);

struct UiPageRow {
    const TovelRuntimeUiItem* item; // null: a folder
    std::string_view folder;
};
// A folder stands where its first item is.
std::vector<UiPageRow> ui_page_rows(const TovelRuntimeUi& ui);

// A message for so many frames; whatever waited for its confirmation waits no longer.
void ui_show_status(TovelRuntimeUi& ui, std::string_view text, i32 frames);
