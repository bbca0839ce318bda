// Defines how the values of settings are written in settings.toml.
#pragma once

#include "config/user_settings.h"

#include <toml.hpp>

namespace PSXTovelV4::settings_file {

// Converts one type of value from and to TOML. read() returns false if the value is invalid.
template <typename T> struct Form {
    bool (*read)(const toml::value& in, T& out);
    std::string (*write)(const T& value);
    std::string (*should_be)();
    // Optional. Returns false if the value is accepted, but deserves a warning.
    bool (*is_meant)(const toml::value& in) = nullptr;
};

} // namespace PSXTovelV4::settings_file
