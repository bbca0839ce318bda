// The mods of this run: the player's selection becomes a plan, and the plan becomes part of the machine.
//
//     mod_runtime_initialize(...)        the mods folder is read (mods/mod_packages.h)
//     mod_runtime_set_game(...)          chooses the game whose selection is used
//     mod_runtime_commit(disc, ...)      selection -> plan, checked against the real disc; all or nothing
//     mod_runtime_activate_plugins()     before the machine has power: plugins may request more memory
//     mod_runtime_enable_disc_patches()  once the drive has its disc: mod_runtime_effective_disc_path(), if not empty
//
// Without a mods folder each of them does nothing, and a run is the same to the last cycle as without this module.
// Beside this: disc_content.h, options.h, enhancements.h. What plugins may do: runtime/include/plugin_api.h.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <string>

namespace PSXTovelV4 {

struct GameConfig;
class ModPackageManager;

// --- Start-up ---
// `apply_address`: when the guest gets there, its program is completely in memory, and the plan's writes to it are made.
// `executable` may be empty. False: `error` says what couldn't be read; the run goes on with the rest.
bool mod_runtime_initialize(const std::filesystem::path& mods_root, const std::string& game_id, u32 apply_address,
                            const std::filesystem::path& executable, std::string* error);
// Switches to the selection of the game on that disc. Only called by the player's program: others have one selection for all
// games, in state.toml. False: `error` says why a selection couldn't be read or saved.
bool mod_runtime_set_game(const GameConfig& title, const std::filesystem::path& disc, std::string* error);
// For games whose address is only known from their disc.
void mod_runtime_set_apply_address(u32 address);

// False: `error` says why, and the previous plan stays in force. `local`: this machine's own run, whose selection is saved.
bool mod_runtime_commit(const std::filesystem::path& disc, std::string* error, bool local);
// Whether the plan for that disc is already in force: the launcher commits it before start-up continues.
bool mod_runtime_is_committed(const std::filesystem::path& disc);
const std::string& mod_runtime_unsaved(); // why the selection couldn't be saved; empty: it was
// mod_runtime_commit() for the launcher. `progress` gets a fraction, or a negative number, and a text; returning false cancels.
using ModProgress = std::function<bool(float, const std::string&)>;
bool mod_runtime_prepare_for_launcher(const std::filesystem::path& disc, std::string* error, const ModProgress& progress);
bool mod_runtime_prepare_resources(const std::filesystem::path& disc, std::string* error);

void mod_runtime_activate_plugins();
const char* mod_runtime_activation_error(); // null: none
void mod_runtime_enable_disc_patches();

// --- Asking ---
ModPackageManager& mod_runtime_catalog();                // edits take effect with the next commit
std::string mod_runtime_fingerprint();                   // of the committed plan
std::string mod_runtime_with_names(std::string text);    // for messages to the player: replaces ids with names
std::filesystem::path mod_runtime_effective_disc_path(); // empty: the stock disc
bool mod_runtime_changes_game();                         // not only this player's picture, sound or input
bool mod_runtime_feature_host_only(const std::string& package, const std::string& feature);
// For savestate_set_content_scope. False: `detail` says why states can't be used.
bool mod_runtime_savestate_scope(std::string& scope, std::string* detail);

// --- The machine calls these ---
void mod_runtime_on_vblank();
void mod_runtime_on_savestate_loaded();

// --- Hooks of the program ---
void mod_runtime_set_progress_hook(void (*hook)()); // called now and then while a file of the disc is read
// Which disc of several is in the drive, and its number from 1. Null: the one that was committed.
void mod_runtime_set_mounted_disc_resolver(const char* (*path)(), int (*number)());

} // namespace PSXTovelV4
