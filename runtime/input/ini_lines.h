// Lines of an INI text, for files that players edit: whatever makes no sense is passed over.
#pragma once

#include "common/text.h"
#include <algorithm>
#include <string>

// Calls `take` with each piece between separators, trimmed.
template <typename Take> void for_each_piece(const std::string& text, char separator, Take take) {
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find(separator, start), text.size());
        take(trimmed(text.substr(start, end - start)));
        start = end + 1;
    }
}

// Section names and keys arrive in lower case. Where values may hold ; and # themselves, only whole lines are comments.
enum class IniComments { anywhere, whole_lines };
template <typename Section, typename Value>
void read_ini(const std::string& text, IniComments comments, Section enter_section, Value set_value) {
    for_each_piece(text, '\n', [&](const std::string& whole_line) {
        const size_t comment = whole_line.find_first_of(";#");
        const bool is_cut = comment == 0 || comments == IniComments::anywhere;
        const std::string line = is_cut ? trimmed(whole_line.substr(0, comment)) : whole_line;
        if (line.empty()) return;
        if (line[0] == '[') return enter_section(lowered(trimmed(line.substr(1, line.find(']') - 1))));
        const size_t equals = line.find('=');
        if (equals == std::string::npos) return;
        set_value(lowered(trimmed(line.substr(0, equals))), trimmed(line.substr(equals + 1)));
    });
}
