// Lines of an INI text, for files that players edit: whatever makes no sense is passed over.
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

// Where a comment may begin. Everywhere it may be a whole line.
enum class IniComments {
    anywhere,      // ; and # end a value
    behind_blanks, // a # with a blank before it does: the values are keys, and # is one
    whole_lines    // values hold both signs
};

// What a line says, as parts of it.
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

// --- Changing a text, and nothing in it but what is named ---
// Sections and keys are given in lower case. Of several lines for one key the last one counts.
bool has_ini_section(const std::string& text, const std::string& section);
// Only the value itself is replaced, a comment behind it stays. What isn't there yet comes last in its place; a new line's
// key is filled up to the width.
void set_ini_value(std::string& text, IniComments comments, const std::string& section, const std::string& key,
                   const std::string& value, size_t key_width = 0);
// Comments above the section that follows belong to that one.
void erase_ini_section(std::string& text, const std::string& section);
void erase_ini_value(std::string& text, const std::string& section, const std::string& key);
