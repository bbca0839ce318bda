// A title's own netplay profile (PSXModNetplayProfile in plugin_api.h), the program's side.
#pragma once

#include "runtime/include/plugin_api.h"

#include <filesystem>
#include <string>

namespace PSXTovelV4 {

// The profile's part of mod_runtime_commit_for_netplay and mod_runtime_commit_netplay_view.
bool mod_runtime_commit_netplay(const std::filesystem::path& disc, std::string* error);
// The digest of the options that a host offers, with which everyone in the session would play.
bool mod_runtime_netplay_settings_fingerprint(std::string& fingerprint, std::string* error);

} // namespace PSXTovelV4
