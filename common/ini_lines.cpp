#include "common/ini_lines.h"

#include <cstring>
#include <fmt/core.h>
#include <vector>

std::string_view without_comment(std::string_view value, IniComments comments) {
    value = trimmed_view(value);
    if (comments == IniComments::anywhere) return trimmed_view(value.substr(0, value.find_first_of(";#")));
    if (comments == IniComments::whole_lines || value.size() == 1) return value;
    size_t at = value.find('#');
    while (at != value.npos && at > 0 && value[at - 1] != ' ' && value[at - 1] != '\t') at = value.find('#', at + 1);
    return trimmed_view(value.substr(0, at));
}

IniLine parse_ini_line(std::string_view line, IniComments comments) {
    line = trimmed_view(line);
    if (line.empty() || line[0] == ';' || line[0] == '#') return {};
    if (line[0] == '[') return {IniLine::SECTION, trimmed_view(line.substr(1, line.find(']') - 1)), {}};
    const size_t equals = line.find('=');
    const std::string_view name = line.substr(0, equals);
    if (equals == line.npos || (comments == IniComments::anywhere && name.find_first_of(";#") != name.npos)) return {};
    return {IniLine::VALUE, trimmed_view(name), without_comment(line.substr(equals + 1), comments)};
}

// --- Changing a text ---

// Calls `take` with each line of the section, including its header, and with the line's bounds in the text.
// Skips blank lines and comments.
template <typename Take>
static void for_each_line_of(const std::string& text, const std::string& section, IniComments comments, Take take) {
    bool inside = false;
    for (size_t begin = 0, end; begin < text.size(); begin = end) {
        end = std::min(text.find('\n', begin), text.size() - 1) + 1;
        const IniLine line = parse_ini_line(std::string_view(text).substr(begin, end - begin), comments);
        if (line.kind == IniLine::SECTION) inside = same_in_any_case(line.name, section);
        if (inside && line.kind != IniLine::NOTHING) take(line, begin, end);
    }
}

static const char* line_end(const std::string& text) { return text.find("\r\n") != text.npos ? "\r\n" : "\n"; }

bool has_ini_section(const std::string& text, const std::string& section) {
    bool found = false;
    for_each_line_of(text, section, IniComments::whole_lines, [&](const IniLine&, size_t, size_t) { found = true; });
    return found;
}

void set_ini_value(std::string& text, IniComments comments, const std::string& section, const std::string& key,
                   const std::string& value, size_t key_width) {
    size_t value_at = text.npos, value_size = 0, section_end = text.npos;
    for_each_line_of(text, section, comments, [&](const IniLine& line, size_t, size_t end) {
        section_end = end;
        if (line.kind != IniLine::VALUE || !same_in_any_case(line.name, key)) return;
        value_at = size_t(line.value.data() - text.data());
        value_size = line.value.size();
    });
    if (value_at != text.npos) {
        text.replace(value_at, value_size, value);
        return;
    }
    const char* const line_break = line_end(text);
    const bool is_new = section_end == text.npos, is_last = is_new || section_end == text.size();
    if (is_last && !text.empty() && text.back() != '\n') text += line_break;
    if (is_new) {
        const bool is_apart = text.empty() || text.ends_with(std::string("\n") + line_break);
        text += fmt::format("{}[{}]{}", is_apart ? "" : line_break, section, line_break);
    }
    text.insert(is_last ? text.size() : section_end, fmt::format("{:<{}} = {}{}", key, key_width, value, line_break));
}

void erase_ini_section(std::string& text, const std::string& section) {
    // Start and end of the section's text. There are several entries if the section occurs more than once.
    std::vector<std::pair<size_t, size_t>> parts;
    for_each_line_of(text, section, IniComments::whole_lines, [&](const IniLine& line, size_t begin, size_t end) {
        if (line.kind == IniLine::SECTION) parts.emplace_back(begin, end);
        parts.back().second = end;
    });
    for (size_t i = parts.size(); i-- > 0;) {
        auto [begin, end] = parts[i];
        // The blank lines below the section are erased, too.
        while (end < text.size() && (text[end] == '\n' || text.compare(end, 2, "\r\n") == 0)) end = text.find('\n', end) + 1;
        text.erase(begin, end - begin);
    }
}

void erase_ini_value(std::string& text, const std::string& section, const std::string& key) {
    std::vector<std::pair<size_t, size_t>> lines;
    for_each_line_of(text, section, IniComments::whole_lines, [&](const IniLine& line, size_t begin, size_t end) {
        if (line.kind == IniLine::VALUE && same_in_any_case(line.name, key)) lines.emplace_back(begin, end);
    });
    for (size_t i = lines.size(); i-- > 0;) text.erase(lines[i].first, lines[i].second - lines[i].first);
}
