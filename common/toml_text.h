// TOML text, read by toml11.
#pragma once

#include <set>
#include <string>
#include <toml.hpp>
#include <unordered_set>
#include <vector>

// `name` is for messages. Throws std::exception with what is wrong; also for input that toml11 itself can't cope with, such as
// invalid UTF-8 or absurdly many levels.
toml::value parse_toml(const std::string& text, const std::string& name);

inline size_t line_of(const toml::value& value) {
    const auto line = [](const auto& place) -> size_t { // renamed in toml11 4
        if constexpr (requires { place.line(); })
            return place.line();
        else
            return place.first_line_number();
    };
    return line(value.location());
}

// Collects the parts of a document that aren't understood. Its reader ignores them, and its author gets a warning.
class TomlRemarks {
public:
    void mark_known(const toml::value& value) { known_.insert(&value); } // a reader has asked for this value
    void report_invalid(const std::string& key, const std::string& should_be);
    void idle(const std::string& key); // understood, but without effect
    // One sentence for each. Includes keys that no reader has asked for: most of them are misspelled.
    std::vector<std::string> of(const toml::value& document) const;

private:
    std::unordered_set<const toml::value*> known_;
    std::set<std::string> invalid_;
};
