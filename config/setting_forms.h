// How a setting's value is written in settings.toml.
#pragma once

#include "config/user_settings.h"

#include <toml.hpp>

namespace PSXTovelV4::settings_file {

// read() returns false if the value is invalid.
template <typename T> struct Form {
    bool (*read)(const toml::value& in, T& out);
    std::string (*write)(const T& value);
    std::string (*should_be)();
    bool (*is_meant)(const toml::value& in) = nullptr; // false: read() accepts the value, but with a warning
};

} // namespace PSXTovelV4::settings_file
