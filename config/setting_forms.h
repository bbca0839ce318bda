// How a setting's value stands in settings.toml.
#pragma once

#include "config/user_settings.h"

#include <toml.hpp>

namespace PSXTovelV4::settings_file {

// read: false when the value isn't what it should be.
template <typename T> struct Form {
    bool (*read)(const toml::value& in, T& out);
    std::string (*write)(const T& value);
    std::string (*should_be)();
    bool (*is_meant)(const toml::value& in) = nullptr; // where read takes more than it should be
};

} // namespace PSXTovelV4::settings_file
