// Reads and changes the text of INI files. Players edit these files, so lines that make no sense are ignored.
#pragma once

#include "common/text.h"
#include <string>
#include <string_view>

// Calls `take` with each piece of the text between two separators, without the white space around it.
template <typename Take> void for_each_piece(const std::string& text, char separator, Take take) {
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find(separator, start), text.size());
        take(trimmed(text.substr(start, end - start)));
        start = end + 1;
    }
}

// Says where a comment may begin. A comment on a line of its own is always allowed.
enum class IniComments {
    anywhere,      // ; and # begin a comment
    behind_blanks, // # begins a comment only after a blank, because values are names of keys, and # is a key
    whole_lines    // values may contain ; and #
};

// A parsed line. `name` and `value` point into its text.
struct IniLine {
    enum { NOTHING, SECTION, VALUE } kind = NOTHING;
    std::string_view name, value;
};
IniLine parse_ini_line(std::string_view line, IniComments comments);
// Returns the value without its comment and without the white space around it.
std::string_view without_comment(std::string_view value, IniComments comments);

// Calls `enter_section` and `set_value` for the lines of the text, with section names and keys in lower case.
template <typename Section, typename Value>
void read_ini(const std::string& text, IniComments comments, Section enter_section, Value set_value) {
    for_each_piece(text, '\n', [&](const std::string& whole_line) {
        const IniLine line = parse_ini_line(whole_line, comments);
        if (line.kind == IniLine::SECTION) enter_section(lowered(std::string(line.name)));
        if (line.kind == IniLine::VALUE) set_value(lowered(std::string(line.name)), std::string(line.value));
    });
}

// --- Changing a text, without touching the rest of it ---
// Section names and keys are found in any case, and new ones are written as given. If a key occurs several times, the last line
// counts.
bool has_ini_section(const std::string& text, const std::string& section);
// Replaces the value of a key, and keeps the comment after it. A missing key is added at the end of its section, and a missing
// section at the end of the text. A new key is padded to `key_width`.
void set_ini_value(std::string& text, IniComments comments, const std::string& section, const std::string& key,
                   const std::string& value, size_t key_width = 0);
// Erases a section, but keeps the comments right above the next section, which belong to that one.
void erase_ini_section(std::string& text, const std::string& section);
void erase_ini_value(std::string& text, const std::string& section, const std::string& key);
