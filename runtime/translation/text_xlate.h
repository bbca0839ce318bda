// Translates the text of a running game: Shift-JIS strings that the game passes to functions, messages and labels in its
// memory, and words that are drawn in its textures. The disc and the game's code aren't changed.
//
// The tables are the *.toml files in the folder "translations" beside the title's description. The language selects a column,
// or none if it is "jp" or "off":
//
//     [[entry]]         src_hex, LANG or en, term = "nul" (default), "ffff" or "none"; ram_addr for a text with a fixed place
//     [[glyph_label]]   addr, width, src_hex, LANG or en: a field of fixed width
//     [[msg_sep]]       addr: a wide space that should end a message
//     [[vram_patch]]    x, y, w, h, src_hex, LANG_hex or en_hex: pixels in video memory
//
// This costs nothing without tables or capturing. With them, every call of a guest function is checked.
#pragma once

#include "common/types.h"

#include <string>

// --- Start-up. PSX_LANG overrides the language; PSX_XLATE_CAPTURE=1 records what could be translated ---
void text_xlate_init(const std::string& project_folder, const std::string& language);

// Returns a checksum of the translations, or 0 if there are none. They change the game's memory.
u32 text_xlate_checksum();

// Called after a savestate was loaded and changed_program_undo() has restored the game's own texts. The savestate may come from a
// run in another language.
void text_xlate_on_savestate_loaded();

// --- For the debug server: stats, reload, vpatch, glyph, todo; anything else lists what was captured ---
std::string text_xlate_debug_json(const std::string& command);
