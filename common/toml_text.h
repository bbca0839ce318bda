// Reads TOML text with toml11.
#pragma once

#include "common/types.h"

#include <map>
#include <string>
#include <toml.hpp>
#include <unordered_set>
#include <vector>

// Parses a TOML document. `name` is what messages call it. Throws std::exception with a message if the document is invalid.
// This includes input that toml11 itself can't cope with, such as invalid UTF-8 or absurdly many levels.
toml::value parse_toml(const std::string& text, const std::string& name);

// Returns a checksum of the values. Comments, spacing and the order of keys don't matter.
u32 toml_checksum(const toml::value& value);

inline size_t line_of(const toml::value& value) {
    const auto line = [](const auto& place) -> size_t { // the function was renamed in toml11 4
        if constexpr (requires { place.line(); })
            return place.line();
        else
            return place.first_line_number();
    };
    return line(value.location());
}

// Collects the parts of a document that its reader doesn't understand. The reader ignores them, and the author gets a warning.
class TomlRemarks {
public:
    // Must be called for each value that a reader has asked for.
    void mark_known(const toml::value& value) { known_.insert(&value); }
    void report_invalid(const std::string& key, const toml::value& value, const std::string& should_be);
    // Reports a key that is understood, but has no effect.
    void idle(const std::string& key, const toml::value& value);
    // Returns one sentence for each remark, with its line. Keys that no reader has asked for are included, because most of them
    // are misspelled. If many rows have the same mistake, only the first one is named.
    std::vector<std::string> of(const toml::value& document) const;

    const toml::value* latest = nullptr; // value that was asked for last, or the table in which it is missing

private:
    std::unordered_set<const toml::value*> known_;
    std::map<std::string, size_t> invalid_; // remarks and their lines
};
