// Translates the game's texts while it runs: Shift-JIS strings that it hands from function to function, messages and labels
// in its memory, and words that were drawn into its textures. The disc and the game's code stay as they are.
//
// The tables are the *.toml files in the folder "translations" beside the title's description; the language says which
// column of theirs counts, and "jp" or "off" that none does:
//
//     [[entry]]         src_hex, LANG or en, term = "nul" (usual), "ffff" or "none"; ram_addr for a text with a fixed place
//     [[glyph_label]]   addr, width, src_hex, LANG or en: a field of fixed width
//     [[msg_sep]]       addr: a wide space that should end a message
//     [[vram_patch]]    x, y, w, h, src_hex, LANG_hex or en_hex: pixels in video memory
//
// Nothing of this costs anything without tables or capturing. With them every call of a guest function is looked at.
#pragma once

#include "common/types.h"

#include <string>

// --- Start-up. PSX_LANG goes before either language; PSX_XLATE_CAPTURE=1 notes what could be translated ---
void text_xlate_init(const std::string& project_folder, const std::string& default_language);
void text_xlate_set_language(const std::string& language);

// --- For the debug server: stats, reload, vpatch, glyph, todo; anything else lists what was captured ---
std::string text_xlate_debug_json(const std::string& command);
