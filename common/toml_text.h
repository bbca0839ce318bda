// TOML text, read by toml11.
#pragma once

#include <string>
#include <toml.hpp>

// `name` is for messages. Throws std::exception with what is wrong. That includes what toml11 itself would break over: text
// that isn't UTF-8, and more levels than anybody writes.
toml::value parse_toml(const std::string& text, const std::string& name);
