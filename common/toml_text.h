// TOML text, read by toml11.
#pragma once

#include <set>
#include <string>
#include <toml.hpp>
#include <unordered_set>
#include <vector>

// `name` is for messages. Throws std::exception with what is wrong. That includes what toml11 itself would break over: text
// that isn't UTF-8, and more levels than anybody writes.
toml::value parse_toml(const std::string& text, const std::string& name);

inline size_t line_of(const toml::value& value) {
    const auto line = [](const auto& place) -> size_t { // named otherwise in toml11 4 than in 3
        if constexpr (requires { place.line(); })
            return place.line();
        else
            return place.first_line_number();
    };
    return line(value.location());
}

// What in a document nobody understands: its reader goes on without that, and its author is told.
class TomlRemarks {
public:
    void know(const toml::value& value) { m_known.insert(&value); } // some reader asks for it
    void doubt(const std::string& key, const std::string& should_be);
    void idle(const std::string& key); // it is understood, and changes nothing
    // A sentence each. Keys that nobody asked for are misspelt, mostly.
    std::vector<std::string> of(const toml::value& document) const;

private:
    std::unordered_set<const toml::value*> m_known;
    std::set<std::string> m_doubts;
};
