#include "config/config_local.h"

#include "config/values.h"
#include "platform/files.h"

#include <sstream>

namespace fs = std::filesystem;

namespace PSXTovelV4 {

toml::value read_config_file(const fs::path& file, const char* missing) {
    constexpr u64 MOST_BYTES = 4 << 20;
    std::error_code error;
    if (!fs::exists(file, error)) fail("{}", fmt::format(fmt::runtime(missing), file.string()));
    std::string text, fault;
    if (read_text_file(file, text, MOST_BYTES, &fault) != FileRead::ok) fail("{}", fault);
    try {
        return parse_toml(text, file.string());
    } catch (const std::exception& syntax) {
        fail("TOML syntax error in {}: {}", file.string(), syntax.what());
    }
}

std::vector<std::string> read_document(const toml::value& document, const std::function<void(const Table& root)>& read) {
    TomlRemarks remarks;
    try {
        read(Table(document, "", &remarks));
    } catch (const ConfigFault&) {
        throw;
    } catch (const std::exception& fault) {
        if (remarks.latest == &document) throw; // a table is missing
        throw ConfigFault(fault.what(), *remarks.latest);
    }
    return remarks.of(document);
}

std::string fault_with_line(const std::exception& fault) {
    const auto* const known = dynamic_cast<const ConfigFault*>(&fault);
    return known ? fmt::format("{} (line {})", fault.what(), known->line) : fault.what();
}

[[noreturn]] static void wrong_type(const toml::value& value, const std::string& label, const char* expected) {
    const std::string type = (std::ostringstream() << value.type()).str();
    throw ConfigFault(fmt::format("config field '{}': expected {}, got {}", label, expected, type), value);
}

template <typename T> static T convert(const toml::value& value, const std::string& label) {
    if constexpr (std::is_same_v<T, bool>) {
        if (!value.is_boolean()) wrong_type(value, label, "true or false");
        return value.as_boolean();
    } else if constexpr (std::is_integral_v<T>) {
        if (!value.is_integer()) wrong_type(value, label, "an integer");
        if (!std::in_range<T>(value.as_integer()))
            throw ConfigFault(fmt::format("config field '{}': {} is out of range", label, value.as_integer()), value);
        return T(value.as_integer());
    } else if constexpr (std::is_floating_point_v<T>) {
        if (value.is_integer()) return T(value.as_integer());
        if (!value.is_floating()) wrong_type(value, label, "a number");
        return T(value.as_floating());
    } else if constexpr (std::is_same_v<T, std::string>) {
        if (!value.is_string()) wrong_type(value, label, "a string");
        return toml::get<std::string>(value);
    } else {
        if (!value.is_array()) wrong_type(value, label, "an array");
        T list;
        for (const toml::value& entry : value.as_array()) list.push_back(convert<typename T::value_type>(entry, label));
        return list;
    }
}

template <typename T> T Table::get(const char* key) const { return convert<T>(value(key), label(key)); }

Table::Table(const toml::value& value, std::string name, TomlRemarks* remarks)
    : value_(&value), name_(std::move(name)), remarks_(remarks) {
    if (!value.is_table()) wrong_type(value, name_, "a table");
}

bool Table::has(const char* key) const {
    const bool is_there = value_->contains(key);
    if (!remarks_) return is_there;
    if (is_there) remarks_->mark_known(value_->at(key));
    remarks_->latest = is_there ? &value_->at(key) : value_;
    return is_there;
}

const toml::value& Table::value(const char* key) const {
    if (!has(key)) throw ConfigFault(fmt::format("config field '{}' is missing", label(key)), *value_);
    return value_->at(key);
}

std::vector<Table> Table::rows(const char* key) const {
    std::vector<Table> rows;
    if (!has(key)) return rows;
    const toml::value& list = value(key);
    if (!list.is_array()) wrong_type(list, label(key), "an array of tables");
    for (const toml::value& row : list.as_array()) rows.push_back(inner(row, label(key)));
    return rows;
}

static u32 convert_hex(const toml::value& value, const std::string& label) {
    const std::string text = convert<std::string>(value, label);
    try {
        return parse_hex(text, label);
    } catch (const std::runtime_error& fault) {
        throw ConfigFault(fault.what(), value);
    }
}

u32 Table::hex(const char* key) const { return convert_hex(value(key), label(key)); }

std::vector<u32> Table::hex_list(const char* key) const {
    std::vector<u32> list;
    if (!value(key).is_array()) wrong_type(value(key), label(key), "an array");
    for (const toml::value& entry : value(key).as_array()) list.push_back(convert_hex(entry, label(key)));
    return list;
}

bool Table::read_hex(const char* key, u32& out) const {
    if (has(key)) out = hex(key);
    return has(key);
}

bool Table::read_hex(const char* key, std::vector<u32>& out) const {
    if (has(key)) out = hex_list(key);
    return has(key);
}

// Instantiates get() for all types that values may have.
template bool Table::get<bool>(const char*) const;
template int Table::get<int>(const char*) const;
template i64 Table::get<i64>(const char*) const;
template u8 Table::get<u8>(const char*) const;
template u16 Table::get<u16>(const char*) const;
template u32 Table::get<u32>(const char*) const;
template float Table::get<float>(const char*) const;
template double Table::get<double>(const char*) const;
template std::string Table::get<std::string>(const char*) const;
template std::vector<i64> Table::get<std::vector<i64>>(const char*) const;
template std::vector<std::string> Table::get<std::vector<std::string>>(const char*) const;

} // namespace PSXTovelV4
