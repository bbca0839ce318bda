#include "common/toml_text.h"

#include "common/text.h"

#include <algorithm>
#include <sstream>
#include <stdexcept>

namespace {

// Prepares a text for toml11, which recurses for each level, needs a kilobyte for each dot of a key, and copies a list's whole
// line again and again. So absurd input is refused, and long lists get line breaks. Comments are removed, because toml11 4
// hangs at some that follow a mistake.
class Preparation {
public:
    Preparation(const std::string& text, const std::string& name) : m_text(text), m_name(name) {}

    std::string prepared() {
        if (!is_utf8(m_text)) refuse("not UTF-8 text");
        for (; m_at < m_text.size(); m_at++) take(m_text[m_at]);
        return m_prepared + m_text.substr(m_taken);
    }
    bool added_breaks() const { return m_added_breaks; }

private:
    enum { MOST_LEVELS = 64, MOST_DOTS = 100000, LONG_LINE = 200, MOST_IN_LINE = 1000 };
    struct Bracket {
        char kind;
        int levels; // outside of the bracket
    };

    const std::string &m_text, &m_name;
    std::string m_prepared;      // the text so far
    size_t m_taken = 0;          // how much of m_text has been copied to m_prepared
    size_t m_at = 0, m_line = 0; // the current position, and the start of its line
    int m_commas = 0;            // in the current line, between keys
    std::vector<Bracket> m_open;
    bool m_added_breaks = false;
    bool m_in_key = true; // or in the name of a table
    int m_levels = 0, m_dots = 0;

    [[noreturn]] void refuse(const std::string& why) const { throw std::runtime_error(why + "\n --> " + m_name); }

    void go_deeper() {
        if (++m_levels > MOST_LEVELS) refuse("too many levels");
    }
    void begin_line() {
        m_line = m_at + 1;
        m_commas = 0;
    }
    void begin_key() {
        m_in_key = true;
        m_levels = m_open.empty() ? 0 : m_open.back().levels + 1;
    }

    void take(char c) {
        switch (c) {
        case '"':
        case '\'': skip_string(c); break;
        case '#': leave_comment_out(); break;
        case '\n':
            begin_line();
            if (m_open.empty()) begin_key();
            break;
        case '=': m_in_key = false; break;
        case '.':
            if (!m_in_key) break;
            go_deeper();
            if (++m_dots > MOST_DOTS) refuse("too many dots in keys");
            break;
        case '[':
        case '{':
            m_open.push_back({c, m_levels});
            go_deeper();
            m_in_key |= c == '{';
            break;
        case ']':
        case '}':
            if (m_open.empty()) break;
            m_levels = m_open.back().levels;
            m_open.pop_back();
            m_in_key = false;
            break;
        case ',':
            if (m_open.empty()) break;
            if (m_open.back().kind == '[') {
                if (m_at - m_line > LONG_LINE) break_line();
                break;
            }
            begin_key();
            if (++m_commas > MOST_IN_LINE) refuse("too many keys in one line");
            break;
        }
    }

    void leave_comment_out() {
        m_prepared.append(m_text, m_taken, m_at - m_taken);
        m_taken = std::min(m_text.find('\n', m_at), m_text.size());
        m_at = m_taken - 1;
    }

    void break_line() {
        m_added_breaks = true;
        m_prepared.append(m_text, m_taken, m_at + 1 - m_taken) += '\n';
        m_taken = m_at + 1;
        begin_line();
    }

    // Moves to the closing quote. A long string may itself end with up to two quotes.
    void skip_string(char quote) {
        const std::string three(3, quote);
        const bool is_long = !m_text.compare(m_at, 3, three);
        for (m_at += is_long ? 3 : 1; m_at < m_text.size(); m_at++) {
            const bool is_escaped = m_text[m_at] == '\\' && quote == '"';
            const char c = m_text[m_at += is_escaped]; // 0 after the last
            if (c == '\n') begin_line();
            if (!is_escaped && (is_long ? !m_text.compare(m_at, 3, three) : c == quote || c == '\n')) break;
        }
        if (!is_long) return;
        m_at += 2;
        for (int more = 0; more < 2 && m_at + 1 < m_text.size() && m_text[m_at + 1] == quote; more++) m_at++;
    }
};

} // namespace

toml::value parse_toml(const std::string& text, const std::string& name) {
    Preparation preparation(text, name);
    std::istringstream stream(preparation.prepared());
    return toml::parse(stream, preparation.added_breaks() ? name + " (with long lists split into lines)" : name);
}

void TomlRemarks::report_invalid(const std::string& key, const std::string& should_be) {
    m_invalid.insert(key + " should be " + should_be);
}

void TomlRemarks::idle(const std::string& key) { m_invalid.insert(key + " has no effect in this program"); }

static void add_unknown(const toml::value& value, const std::string& name, const std::unordered_set<const toml::value*>& known,
                        std::set<std::string>& remarks) {
    if (value.is_array())
        for (const toml::value& row : value.as_array()) add_unknown(row, name, known, remarks);
    if (!value.is_table()) return;
    for (const auto& [key, inner] : value.as_table()) {
        const std::string label = name.empty() ? key : name + '.' + key;
        if (known.contains(&inner))
            add_unknown(inner, label, known, remarks);
        else
            remarks.insert("unknown key " + label + "; is it misspelled?");
    }
}

std::vector<std::string> TomlRemarks::of(const toml::value& document) const {
    std::set<std::string> remarks = m_invalid;
    add_unknown(document, "", m_known, remarks);
    return {remarks.begin(), remarks.end()};
}
