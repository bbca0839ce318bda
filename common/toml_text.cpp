#include "common/toml_text.h"

#include "common/crc32.h"
#include "common/text.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <sstream>
#include <stdexcept>

namespace {

// Prepares a text for toml11. This library recurses for each level, needs a kilobyte for each dot of a key, and copies a list's
// whole line again and again. So absurd input is refused, and long lists get line breaks. Comments are removed, because toml11
// 4 hangs at some comments that follow a mistake.
class Preparation {
public:
    Preparation(const std::string& text, const std::string& name) : text_(text), name_(name) {}

    std::string prepared() {
        if (!is_utf8(text_)) refuse("not UTF-8 text");
        for (; at_ < text_.size(); at_++) take(text_[at_]);
        return prepared_ + text_.substr(taken_);
    }
    bool added_breaks() const { return added_breaks_; }

private:
    // Messages name wrong lines after a line break that was added here, so real files shouldn't need any. After the first one,
    // lists are split into lines of SHORT_LINE characters, which toml11 reads faster.
    enum { MOST_LEVELS = 64, MOST_DOTS = 100000, LONG_LINE = 4000, SHORT_LINE = 200, MOST_IN_LINE = 1000 };
    struct Bracket {
        char kind;
        int levels; // nesting level outside of the bracket
    };

    const std::string &text_, &name_;
    std::string prepared_;     // the prepared text so far
    size_t taken_ = 0;         // how much of text_ has been copied to prepared_
    size_t at_ = 0, line_ = 0; // the current position, and the start of its line
    int commas_ = 0;           // number of commas between keys in the current line
    std::vector<Bracket> open_;
    bool added_breaks_ = false;
    bool in_key_ = true; // true in a key, and in the name of a table
    int levels_ = 0, dots_ = 0;

    [[noreturn]] void refuse(const std::string& why) const { throw std::runtime_error(why + "\n --> " + name_); }

    void go_deeper() {
        if (++levels_ > MOST_LEVELS) refuse("too many levels");
    }
    void begin_line() {
        line_ = at_ + 1;
        commas_ = 0;
    }
    void begin_key() {
        in_key_ = true;
        levels_ = open_.empty() ? 0 : open_.back().levels + 1;
    }

    void take(char c) {
        switch (c) {
        case '"':
        case '\'': skip_string(c); break;
        case '#': skip_comment(); break;
        case '\n':
            begin_line();
            if (open_.empty()) begin_key();
            break;
        case '=': in_key_ = false; break;
        case '.':
            if (!in_key_) break;
            go_deeper();
            if (++dots_ > MOST_DOTS) refuse("too many dots in keys");
            break;
        case '[':
        case '{':
            open_.push_back({c, levels_});
            go_deeper();
            in_key_ |= c == '{';
            break;
        case ']':
        case '}':
            if (open_.empty()) break;
            levels_ = open_.back().levels;
            open_.pop_back();
            in_key_ = false;
            break;
        case ',':
            if (open_.empty()) break;
            if (open_.back().kind == '[') {
                if (at_ - line_ > (added_breaks_ ? SHORT_LINE : LONG_LINE)) break_line();
                break;
            }
            begin_key();
            if (++commas_ > MOST_IN_LINE) refuse("too many keys in one line");
            break;
        }
    }

    void skip_comment() {
        prepared_.append(text_, taken_, at_ - taken_);
        taken_ = std::min(text_.find('\n', at_), text_.size());
        at_ = taken_ - 1;
    }

    void break_line() {
        added_breaks_ = true;
        prepared_.append(text_, taken_, at_ + 1 - taken_) += '\n';
        taken_ = at_ + 1;
        begin_line();
    }

    // Moves to the closing quote. A long string may itself end with up to two quotes.
    void skip_string(char quote) {
        const std::string three(3, quote);
        const bool is_long = !text_.compare(at_, 3, three);
        for (at_ += is_long ? 3 : 1; at_ < text_.size(); at_++) {
            const bool is_escaped = text_[at_] == '\\' && quote == '"';
            const char c = text_[at_ += is_escaped]; // 0 at the end of the text
            if (c == '\n') begin_line();
            if (!is_escaped && (is_long ? !text_.compare(at_, 3, three) : c == quote || c == '\n')) break;
        }
        if (!is_long) return;
        at_ += 2;
        for (int more = 0; more < 2 && at_ + 1 < text_.size() && text_[at_ + 1] == quote; more++) at_++;
    }
};

} // namespace

toml::value parse_toml(const std::string& text, const std::string& name) {
    Preparation preparation(text, name);
    std::istringstream stream(preparation.prepared());
    return toml::parse(stream, preparation.added_breaks() ? name + " (with long lists split into lines)" : name);
}

u32 toml_checksum(const toml::value& value) {
    std::string text;
    if (value.is_table()) {
        std::map<std::string, u32> rows;
        for (const auto& [key, inner] : value.as_table()) rows[key] = toml_checksum(inner);
        text = fmt::format("{}", rows);
    } else if (value.is_array()) {
        std::vector<u32> rows;
        for (const toml::value& inner : value.as_array()) rows.push_back(toml_checksum(inner));
        text = fmt::format("{}", rows);
    } else if (value.is_string()) {
        text = toml::get<std::string>(value);
    } else if (value.is_floating()) {
        text = fmt::format("{}", value.as_floating());
    } else if (value.is_integer()) {
        text = fmt::format("{}", value.as_integer());
    } else {
        text = value.is_boolean() && value.as_boolean() ? "true" : "false";
    }
    return crc32_compute(text.data(), text.size());
}

void TomlRemarks::report_invalid(const std::string& key, const toml::value& value, const std::string& should_be) {
    invalid_.emplace(key + " should be " + should_be, line_of(value));
}

void TomlRemarks::idle(const std::string& key, const toml::value& value) {
    invalid_.emplace(key + " has no effect in this program", line_of(value));
}

static void add_unknown(const toml::value& value, const std::string& name, const std::unordered_set<const toml::value*>& known,
                        std::map<std::string, size_t>& remarks) {
    if (value.is_array())
        for (const toml::value& row : value.as_array()) add_unknown(row, name, known, remarks);
    if (!value.is_table()) return;
    for (const auto& [key, inner] : value.as_table()) {
        const std::string label = name.empty() ? key : name + '.' + key;
        if (known.contains(&inner))
            add_unknown(inner, label, known, remarks);
        else
            remarks.emplace("unknown key " + label + "; is it misspelled?", line_of(inner));
    }
}

std::vector<std::string> TomlRemarks::of(const toml::value& document) const {
    std::map<std::string, size_t> remarks = invalid_;
    add_unknown(document, "", known_, remarks);
    std::vector<std::string> texts;
    for (const auto& [text, line] : remarks) texts.push_back(text + " (line " + std::to_string(line) + ')');
    return texts;
}
