// Helpers for the readers of configuration files, which throw at the first error.
#pragma once

#include "common/toml_text.h"
#include "common/types.h"
#include "runtime/include/console.h"

#include <filesystem>
#include <fmt/format.h>
#include <functional>
#include <initializer_list>
#include <set>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

namespace PSXTovelV4 {

template <typename... Values> [[noreturn]] void fail(fmt::format_string<Values...> text, const Values&... values) {
    throw std::runtime_error(fmt::vformat(text, fmt::make_format_args(values...)));
}

// Thrown for a value that can't be used. The message names the key, but many rows may have the same key, so
// fault_with_line() adds the line.
struct ConfigFault : std::runtime_error {
    ConfigFault(const std::string& text, const toml::value& where) : std::runtime_error(text), line(line_of(where)) {}
    size_t line;
};

class Table;
// Calls `read` with the document as a table. Returns warnings about keys that weren't asked for, and about values that have no
// effect. If `read` throws an error without a line, adds the line of the key that was asked for last.
std::vector<std::string> read_document(const toml::value& document, const std::function<void(const Table& root)>& read);

// Reads the whole file. `missing` is the message if the file doesn't exist, with {} for its path.
toml::value read_config_file(const std::filesystem::path& file, const char* missing);

// Detects duplicate addresses, even if they are written in different segments.
class UsedAddresses {
public:
    // Returns false if the address has been added before.
    bool add(u32 address) { return physical_.insert(physical_address(address)).second; }

private:
    std::set<u32> physical_;
};

// A TOML table, with the name that messages use for it. get() requires the key. read() sets `out` only if the key exists, and
// returns whether it does. Both throw if the value has another type, or is a number that `out` can't hold.
class Table {
public:
    Table(const toml::value& value, std::string name, TomlRemarks* remarks = nullptr);
    const std::string& name() const { return name_; }
    Table inner(const toml::value& value, std::string name) const { return {value, std::move(name), remarks_}; }
    Table renamed(const char* name) const { return inner(*value_, name); }
    std::string label(const char* key) const { return name_.empty() ? key : name_ + '.' + key; }

    bool has(const char* key) const;
    const toml::value& value(const char* key) const;

    Table table(const char* key) const { return inner(value(key), label(key)); }
    // Returns the rows of an array of tables, or none if the key is missing.
    std::vector<Table> rows(const char* key) const;

    // Returns the key's value. T may be bool, a number, std::string, or a vector of one of them, as listed
    // at the end of config_table.cpp.
    template <typename T> T get(const char* key) const;
    template <typename T> bool read(const char* key, T& out) const {
        if (!has(key)) return false;
        out = get<T>(key);
        return true;
    }
    // These functions read hexadecimal numbers, which are written in quotes.
    u32 hex(const char* key) const;
    std::vector<u32> hex_list(const char* key) const;
    bool read_hex(const char* key, u32& out) const;
    bool read_hex(const char* key, std::vector<u32>& out) const;

    // Reads an integer, which must be from `low` to `high`.
    template <typename T> bool read_range(const char* key, T& out, i64 low, i64 high) const {
        i64 value;
        if (!read(key, value)) return false;
        if (value < low || value > high) refuse(key, "[{}] {} out of range ({}..{}): {}", name_, key, low, high, value);
        out = T(value);
        return true;
    }
    // Reads an integer, which must pass the check `good`. In messages, `must_be` describes the valid
    // values, with {} for the actual one.
    template <typename T> bool read_checked(const char* key, T& out, bool (*good)(i64), const char* must_be) const {
        i64 value;
        if (!read(key, value)) return false;
        if (!good(value)) refuse(key, "[{}] {} must be {}", name_, key, fmt::format(fmt::runtime(must_be), value));
        out = T(value);
        return true;
    }

    // A word that read_word() accepts as a value, and the number that it stands for.
    struct Word {
        const char* text;
        i32 number;
    };
    template <typename T>
    bool read_word(const char* key, T& out, std::initializer_list<Word> words, const char* must_be) const {
        std::string text;
        if (!read(key, text)) return false;
        for (const Word& word : words)
            if (text == word.text) {
                out = T(word.number);
                return true;
            }
        refuse(key, "[{}] {} must be {}", name_, key, fmt::format(fmt::runtime(must_be), text));
    }

    // Throws, because the key's value can't be used.
    template <typename... Values>
    [[noreturn]] void refuse(const char* key, fmt::format_string<Values...> text, const Values&... values) const {
        throw ConfigFault(fmt::vformat(text, fmt::make_format_args(values...)), value_->at(key));
    }
    // Warns the file's author about a value, but doesn't throw.
    void report_invalid(const char* key, const char* should_be) const {
        if (remarks_) remarks_->report_invalid(label(key), value_->at(key), should_be);
    }
    void idle(const char* key) const {
        if (has(key) && remarks_) remarks_->idle(label(key), value_->at(key));
    }

private:
    const toml::value* value_;
    std::string name_;
    TomlRemarks* remarks_; // null if no warnings are wanted
};

} // namespace PSXTovelV4
