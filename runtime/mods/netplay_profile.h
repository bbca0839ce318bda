// A title's own way to be played over the net. Its code registers one profile before start-up reads the mods. Sessions then
// have no mods but what the profile names: a plugin that keeps the machines alike, perhaps one that draws, and the
// options of one feature, which everyone takes from the host.
#pragma once

#include "mods/plugins.h"

#include <filesystem>
#include <string>

struct PSXModNetplayProfile { // texts stay valid; all but the first two may be null
    const char* id;
    const char* simulation_plugin;
    const char* renderer_plugin;
    const char *settings_package, *settings_feature;
    const char *renderer_option, *renderer_value; // the option's value that brings the renderer plugin, too
    u32 aspects;                                  // shapes of the picture that bring it as well: 1 to aspects
    int rollback_supported, savestates_supported;
};

int psx_mod_register_netplay_profile(
    const PSXModNetplayProfile* profile);              // 0: there is one, or a plugin is missing
const PSXModNetplayProfile* psx_mod_netplay_profile(); // null: none
int psx_mod_netplay_is_active();                       // this run's mods are the profile's
int psx_mod_netplay_set_aspect(int aspect);            // 0: the profile hasn't got it
// 1 without a profile.
int psx_mod_netplay_rollback_supported();
int psx_mod_netplay_savestates_supported();

// Its code at guest functions, in sessions alone; a filter that isn't 0 leaves the function out. 0: refused
int psx_game_register_netplay_function_entry(u32 address, PSXTovelV4::ModFunctionEntryFn callback);
int psx_game_register_netplay_function_filter(u32 address, PSXTovelV4::ModFunctionFilterFn callback);

namespace PSXTovelV4 {

// The profile's part of mod_runtime_commit_for_netplay and mod_runtime_commit_netplay_view.
bool mod_runtime_commit_netplay(const std::filesystem::path& disc, std::string* error);
// What a host offers: the digest of the options that he and everyone who joins would play with.
bool mod_runtime_netplay_settings_fingerprint(std::string& fingerprint, std::string* error);

} // namespace PSXTovelV4
