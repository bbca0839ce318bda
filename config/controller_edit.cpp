// Changes one line of game.toml. This works on the text, so that all other lines stay as their author wrote them.
#include "common/text.h"
#include "config/config_local.h"
#include "config/game_config.h"
#include "platform/files.h"

#include <algorithm>

namespace PSXTovelV4 {
namespace {

// Returns the name of a key or table without its quotes, if it has any.
std::string bare(const std::string& text) {
    const std::string name = trimmed(text);
    const bool is_quoted = name.size() > 1 && (name[0] == '"' || name[0] == '\'') && name.back() == name[0];
    return is_quoted ? name.substr(1, name.size() - 2) : name;
}

bool is_header(const std::string& line) { return trimmed(line).starts_with('['); }
bool is_controller_header(const std::string& line) {
    const size_t open = line.find('['), close = line.find(']');
    return is_header(line) && close != std::string::npos && bare(line.substr(open + 1, close - open - 1)) == "controller";
}
bool sets_key(const std::string& line, const std::string& key) {
    const size_t equals = line.find('=');
    return equals != std::string::npos && bare(line.substr(0, equals)) == key;
}

std::vector<std::string> split_lines(const std::string& text) {
    std::vector<std::string> lines;
    for (size_t start = 0, end; start < text.size(); start = end + 1) {
        end = std::min(text.find('\n', start), text.size());
        lines.push_back(text.substr(start, end - start));
        if (lines.back().ends_with('\r')) lines.back().pop_back();
    }
    return lines;
}

// Returns the text with the key's line replaced. If the key is missing, the line is added to the table.
std::string edited(const std::string& text, const std::string& key, const std::string& new_line) {
    std::vector<std::string> lines = split_lines(text);
    const auto header = std::ranges::find_if(lines, is_controller_header);
    if (header == lines.end()) {
        const char* const gap = text.empty() || text.ends_with('\n') ? "\n" : "\n\n";
        return text + gap + "[controller]\n" + new_line + '\n';
    }
    const auto end = std::find_if(header + 1, lines.end(), is_header);
    const auto old = std::find_if(header + 1, end, [&](const auto& line) { return sets_key(line, key); });
    if (old != end) {
        *old = new_line;
    } else {
        auto insert_at = end; // after the table's last line that isn't blank
        while (trimmed(insert_at[-1]).empty()) --insert_at;
        lines.insert(insert_at, new_line);
    }
    std::string out;
    for (const std::string& line : lines) out += line + '\n';
    if (!text.ends_with('\n')) out.pop_back();
    return out;
}

// Returns true if the key has this value in the changed text. The result has to be checked, because a line within a longer
// value can look like a key or a table.
bool is_set(const std::string& text, const char* key, bool value) {
    try {
        return parse_toml(text, "").at("controller").at(key).as_boolean() == value;
    } catch (const std::exception&) {
        return false;
    }
}

} // namespace

bool upsert_game_toml_controller_bool(const std::filesystem::path& path, const char* key, bool value) {
    constexpr u64 MOST_BYTES = 4 << 20;
    if (!key || !*key) return false;
    std::string text;
    if (read_text_file(path.string(), text, MOST_BYTES) == FileRead::failed) return false;
    text = edited(text, key, std::string(key) + " = " + (value ? "true" : "false"));
    return is_set(text, key, value) && write_file_atomic(path.string(), text.data(), text.size());
}

} // namespace PSXTovelV4
