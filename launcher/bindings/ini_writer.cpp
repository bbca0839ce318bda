// Changes one key of an INI file, and keeps all other lines.
#include "launcher/bindings/bindings.h"
#include "launcher/text.h"
#include "platform/files.h"

#include <vector>

namespace {

using Lines = std::vector<std::string>;

Lines split(const std::string& text) {
    Lines lines;
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find('\n', start), text.size());
        std::string line = text.substr(start, end - start);
        if (line.ends_with('\r')) line.pop_back();
        lines.push_back(line);
        start = end + 1;
    }
    return lines;
}

const char* after_blanks(const char* text) { return text + strspn(text, " \t"); }

bool is_header(const std::string& line) { return *after_blanks(line.c_str()) == '['; }

bool is_header_of(const std::string& line, const std::string& section) {
    if (!is_header(line)) return false;
    const std::string name = after_blanks(line.c_str()) + 1;
    return same_text_any_case(name.substr(0, name.find(']')).c_str(), section.c_str());
}

bool sets_key(const char* text, const std::string& key) {
    return same_in_any_case(std::string_view(text).substr(0, key.size()), key) && *after_blanks(text + key.size()) == '=';
}

// Finds the line that sets the key, or else a commented-out one. Returns `end` if there is neither.
size_t find_key(const Lines& lines, size_t start, size_t end, const std::string& key) {
    for (size_t i = start; i < end; i++)
        if (sets_key(after_blanks(lines[i].c_str()), key)) return i;
    for (size_t i = start; i < end; i++) {
        const char* text = after_blanks(lines[i].c_str());
        if (*text == '#' && sets_key(after_blanks(text + 1), key)) return i;
    }
    return end;
}

void set_in(Lines& lines, const std::string& section, const std::string& key, const std::string& line) {
    size_t start = 0;
    while (start < lines.size() && !is_header_of(lines[start], section)) start++;
    if (start == lines.size()) {
        if (!lines.empty() && !lines.back().empty()) lines.push_back("");
        lines.push_back("[" + section + "]");
        lines.push_back(line);
        return;
    }
    size_t end = ++start;
    while (end < lines.size() && !is_header(lines[end])) end++;
    const size_t at = find_key(lines, start, end, key);
    if (at < end) {
        lines[at] = line;
        return;
    }
    while (end > start && !*after_blanks(lines[end - 1].c_str())) end--; // the new line goes above trailing blank lines
    lines.insert(lines.begin() + long(end), line);
}

} // namespace

bool launcher_ini_kv_write(const char* path, const char* section, const char* key, const char* value) {
    constexpr u64 LARGEST = 16 << 20;
    std::string text;
    if (read_text_file(path, text, LARGEST) == FileRead::failed) return false;
    Lines lines = split(text);
    std::string line = std::string(key) + " = " + text_or(value, "");
    for (char& c : line)
        if (c == '\n' || c == '\r') c = ' ';
    set_in(lines, section, key, line);
    text.clear();
    for (const std::string& kept : lines) text += kept + "\n";
    return write_file_atomic(path, text.data(), text.size());
}
