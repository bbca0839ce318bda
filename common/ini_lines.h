// Reads and changes the text of INI files, which players edit: lines that make no sense are ignored.
#pragma once

#include "common/text.h"
#include <string>
#include <string_view>

// Calls `take` with each piece between separators, trimmed.
template <typename Take> void for_each_piece(const std::string& text, char separator, Take take) {
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find(separator, start), text.size());
        take(trimmed(text.substr(start, end - start)));
        start = end + 1;
    }
}

// Where a comment may begin. A comment on a line of its own is always allowed.
enum class IniComments {
    anywhere,      // ; and # end a value
    behind_blanks, // only # after a blank ends a value: values are names of keys, and # is a key
    whole_lines    // values may contain ; and #
};

// A parsed line. `name` and `value` point into its text.
struct IniLine {
    enum { NOTHING, SECTION, VALUE } kind = NOTHING;
    std::string_view name, value;
};
IniLine parse_ini_line(std::string_view line, IniComments comments);
std::string_view without_comment(std::string_view value, IniComments comments); // trimmed too

// Section names and keys arrive in lower case.
template <typename Section, typename Value>
void read_ini(const std::string& text, IniComments comments, Section enter_section, Value set_value) {
    for_each_piece(text, '\n', [&](const std::string& whole_line) {
        const IniLine line = parse_ini_line(whole_line, comments);
        if (line.kind == IniLine::SECTION) enter_section(lowered(std::string(line.name)));
        if (line.kind == IniLine::VALUE) set_value(lowered(std::string(line.name)), std::string(line.value));
    });
}

// --- Changing a text, without touching the rest of it ---
// Sections and keys are given in lower case. If a key occurs several times, the last line counts.
bool has_ini_section(const std::string& text, const std::string& section);
// Replaces only the value itself; a comment after it stays. A missing key is added at the end of its section, a missing section
// at the end of the text. A new key is padded to `key_width`.
void set_ini_value(std::string& text, IniComments comments, const std::string& section, const std::string& key,
                   const std::string& value, size_t key_width = 0);
// Keeps comments above the next section: they belong to that one.
void erase_ini_section(std::string& text, const std::string& section);
void erase_ini_value(std::string& text, const std::string& section, const std::string& key);
