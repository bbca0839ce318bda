// The program's side of a title's own netplay profile (PSXModNetplayProfile in plugin_api.h).
#pragma once

#include "runtime/include/plugin_api.h"

#include <filesystem>
#include <string>

namespace PSXTovelV4 {

// Does the work of mod_runtime_commit_for_netplay and mod_runtime_commit_netplay_view if the title has such a profile.
bool mod_runtime_commit_netplay(const std::filesystem::path& disc, std::string* error);
// Computes the digest of the options that a host offers. All players of the session would use these options.
bool mod_runtime_netplay_settings_fingerprint(std::string& fingerprint, std::string* error);

} // namespace PSXTovelV4
