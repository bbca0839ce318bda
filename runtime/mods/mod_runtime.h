// The mods of this run. The player's selection is resolved into a plan, and the plan is installed in the machine. The functions
// are called in this order:
//
//     mod_runtime_initialize(...)        reads the mods folder (mods/mod_packages.h)
//     mod_runtime_set_game(...)          chooses the game whose selection is used
//     mod_runtime_commit(disc, ...)      makes a plan from the selection, and checks it against the disc
//     mod_runtime_activate_plugins()     before the machine has power, because plugins may request more memory
//     mod_runtime_enable_disc_patches()  once the disc is in the drive
//
// If mod_runtime_effective_disc_path() isn't empty, that disc has to be in the drive instead of the player's.
//
// If there is no mods folder, don't call mod_runtime_initialize(). The other functions then do nothing, and a run is the same
// to the last cycle as without this module.
// See also disc_content.h, options.h and enhancements.h. The functions for plugins are in runtime/include/plugin_api.h.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <string>

namespace PSXTovelV4 {

struct GameConfig;

// --- Start-up ---
// Reads the mods folder and the selection. When the guest reaches `apply_address`, its program is completely in memory, and the
// plan's writes to the program are made. `executable` may be empty. Returns false if something couldn't be read. `error` says
// what it was, and the run continues with the rest.
bool mod_runtime_initialize(const std::filesystem::path& mods_root, const std::string& game_id, u32 apply_address,
                            const std::filesystem::path& executable, std::string* error);
// Switches to the selection of the game on that disc. Only the player's program calls this. Other programs have one selection
// for all games, in state.toml. Returns false if a selection couldn't be read or saved; `error` says why.
bool mod_runtime_set_game(const GameConfig& title, const std::filesystem::path& disc, std::string* error);
// Sets `apply_address` for games whose address is only known from their disc.
void mod_runtime_set_apply_address(u32 address);

// Makes a plan from the current selection and installs it. With `local`, this is for this machine's own run, and the selection
// is saved. Returns false on failure. `error` says why, and the previous plan stays in force.
bool mod_runtime_commit(const std::filesystem::path& disc, std::string* error, bool local);
// Returns whether the plan for that disc is already in force, because the launcher has committed it.
bool mod_runtime_is_committed(const std::filesystem::path& disc);
// Returns why the selection couldn't be saved, or "" if it was saved.
const std::string& mod_runtime_unsaved();
// Does the work of mod_runtime_commit() for a launcher. `progress` may be empty. It receives a text and a fraction, which is
// negative if it isn't known. If it returns false, the commit is canceled.
using ModProgress = std::function<bool(float, const std::string&)>;
bool mod_runtime_prepare_for_launcher(const std::filesystem::path& disc, std::string* error, const ModProgress& progress);
bool mod_runtime_prepare_resources(const std::filesystem::path& disc, std::string* error);

void mod_runtime_activate_plugins();
const char* mod_runtime_activation_error(); // null if there was no error
void mod_runtime_enable_disc_patches();

// --- Asking ---
std::string mod_runtime_fingerprint();                   // fingerprint of the committed plan
std::string mod_runtime_with_names(std::string text);    // replaces ids with names, for messages to the player
std::filesystem::path mod_runtime_effective_disc_path(); // empty for the player's own disc
// Returns false if the mods only affect this player's picture, sound or input.
bool mod_runtime_changes_game();
bool mod_runtime_feature_host_only(const std::string& package, const std::string& feature);
// Determines the scope for savestate_set_content_scope. Returns false if savestates can't be used; `detail` says why.
bool mod_runtime_savestate_scope(std::string& scope, std::string* detail);

// --- The machine calls these ---
void mod_runtime_on_vblank();
void mod_runtime_on_savestate_loaded();

// --- Hooks of the program ---
// The hook is called from time to time while a file of the disc is read.
void mod_runtime_set_progress_hook(void (*hook)());
// Sets the functions that return which of several discs is in the drive, and its number from 1. With null, the committed disc
// is assumed to be in the drive.
void mod_runtime_set_mounted_disc_resolver(const char* (*path)(), int (*number)());

} // namespace PSXTovelV4
