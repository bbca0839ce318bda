// The mods folder: its packages, the player's selection, and the plan that results from both.
//
//   bundled/ID/VERSION/manifest.toml     ships with the game
//   installed/ID/VERSION/manifest.toml   from archives
//   state.toml                           the player's selection
//   games/NAME.toml                      the selection for a game other than the bundled one
//
// A manager is a value: callers copy it to try out a selection, and move the copy back to keep it. Managers aren't thread-safe,
// and copies share a cache, so a manager and all its copies must be used from one thread at a time.
//
// Functions that fail return false and set `error`, which may be null, to a message for the player. Except for scan,
// remove_version, load_state and save_state, they then leave everything unchanged.
#pragma once

#include "mods/payloads.h"
#include "mods/plan.h"

#include <functional>
#include <tuple>

namespace PSXTovelV4 {

class ModPackageManager {
public:
    // Called during long work with the fraction that is done, or a negative number if that is unknown, and a description of the
    // current step. Returns false to cancel the work.
    using Progress = std::function<bool(float, const std::string&)>;

    explicit ModPackageManager(std::filesystem::path root = {});
    void set_root(std::filesystem::path root); // also forgets the packages and the selection
    // Makes load_state and save_state use games/NAME.toml, or state.toml if `name` is empty.
    void set_game(const std::string& name);
    std::filesystem::path installed_root() const;

    // --- The catalog ---
    // Finds all packages. `warnings` lists those that were refused. Returns false if one of the two folders couldn't be opened;
    // packages in the other one are still found.
    bool scan(std::string* error);
    // Reads and checks one manifest; `package` is only valid if this returns true.
    static bool read_manifest(const std::filesystem::path& path, ModPackage& package, std::string* error);
    bool install_archive(const std::filesystem::path& archive, std::string* installed_id, std::string* installed_version,
                         std::string* error);
    // Removes an installed version. For a damaged package, `id` and `version` are the names of its folders.
    bool remove_version(const std::string& id, const std::string& version, std::string* error);

    // --- The selection ---
    // Returns false if the file can't be read; nothing is chosen then.
    bool load_state(std::string* error);
    // Writes only what has changed. If the file can't be read, it is set aside first.
    bool save_state(std::string* error) const;
    // Renames the selection's file. Returns its new path, or "" if it couldn't be renamed.
    std::string set_state_aside() const;
    // Chooses the newest version of each package whose chosen version is gone. Returns the ids of these packages.
    std::vector<std::string> clear_lost_pins();
    // Resets option values that the selected version doesn't offer to their defaults. Returns them as "ID/FEATURE/OPTION".
    std::vector<std::string> clear_lost_values();
    // Returns the chosen version, or the newest one if the player hasn't chosen any. Returns null if it isn't installed.
    const ModPackage* selected_package(const std::string& id) const;
    const ModPackage* newest_package(const std::string& id) const;
    const ModFeature* selected_feature(const std::string& id, const std::string& feature) const;
    bool feature_enabled(const std::string& id, const std::string& feature) const;
    bool feature_implicitly_enabled(const std::string& id, const std::string& feature) const;
    bool quick_visible(const std::string& id, const std::string& feature) const;
    std::string feature_option_value(const std::string& id, const std::string& feature, const std::string& option) const;
    std::string feature_option_value(const ModResolution& plan, const std::string& id, const std::string& feature,
                                     const std::string& option) const;
    std::filesystem::path feature_resource_path(const std::string& id, const std::string& feature,
                                                const std::string& resource) const;
    std::vector<std::string> dormant_selections() const; // ids of packages that are chosen, but not installed

    // Edits stay in memory until save_state; only set_quick_visible saves at once. set_enabled and set_option are only for
    // packages without features of their own.
    bool set_enabled(const std::string& id, bool on, std::string* error);
    bool set_option(const std::string& id, const std::string& option, const std::string& value, std::string* error);
    bool select_version(const std::string& id, const std::string& version, std::string* error);
    bool set_feature_enabled(const std::string& id, const std::string& feature, bool on, std::string* error);
    bool set_feature_option(const std::string& id, const std::string& feature, const std::string& option,
                            const std::string& value, std::string* error);
    bool set_feature_resource_path(const std::string& id, const std::string& feature, const std::string& resource,
                                   const std::filesystem::path& path, std::string* error);
    bool set_quick_visible(const std::string& id, const std::string& feature, bool visible, std::string* error);

    // --- The plan ---
    // Runs the packages' preparers, which make files for their features. The selection then contains the paths of these files.
    bool prepare_resources(const std::string& game_id, const std::filesystem::path& disc_path,
                           const std::filesystem::path& imports_dir, std::string* error, bool alternate,
                           const Progress& progress);
    // Makes the plan. `defer_prepared_media` leaves out the files that preparers make, which is only right for a preview.
    ModResolution resolve(const std::string& game_id, const std::string& exe_sha256, const std::string& disc_sha256,
                          bool defer_prepared_media) const;
    // Returns what the selected packages change, without checking for conflicts. The result can't be applied.
    ModResolution collect(const std::string& game_id, const std::string& exe_sha256, const std::string& disc_sha256,
                          bool defer_prepared_media) const;
    // Returns the selection, with all features that other packages require switched on. Appends to the three lists, each of
    // which may be null.
    std::map<std::string, ModSelection> effective_selections(std::vector<ModResolution::ImplicitFeature>* implicit_features,
                                                             std::vector<ModResolution::Diagnostic>* diagnostics,
                                                             std::vector<std::string>* errors) const;

    // Sets the path that a resource has if neither the player nor the package gives one. It is relative to the mods folder.
    bool set_generated_feature_resource_default(const std::string& id, const std::string& feature, const std::string& resource,
                                                const std::filesystem::path& relative_path, std::string* error);
    std::filesystem::path generated_resource_default(const std::string& id, const std::string& feature,
                                                     const std::string& resource) const;

    std::map<std::tuple<std::string, std::string, std::string>, std::filesystem::path> generated_defaults;
    std::filesystem::path root;
    bool developer_channel_available = false;
    bool leaves_out_other_games = false; // packages for another game are left out without an error
    bool leaves_out_other_discs = false; // packages for any game that need another disc are left out without an error
    bool game_has_several_discs = false; // packages for this game that need another disc are left out without an error
    std::vector<std::string> warnings;
    std::map<std::string, std::map<std::string, ModPackage>> packages;       // id -> version -> package
    std::vector<std::string> excluded_packages;                              // ids of packages that a scan leaves out silently
    ModSelections chosen;                                                    // the player's selection; cheap to copy
    std::shared_ptr<ModPayloads> payloads = std::make_shared<ModPayloads>(); // shared by the manager's copies

private:
    void add_version(const std::filesystem::path& folder, ModPackageOrigin origin);
    bool scan_root(const std::filesystem::path& packages_root, ModPackageOrigin origin, std::string* error);
    void migrate_legacy_root();
    // Removes the warnings about a version's folder. Returns false if there are none.
    bool forget_warnings(const std::filesystem::path& folder);
    bool remove_damaged(const std::filesystem::path& folder, std::string* error);
    bool may_leave_out(const ModPackage& package, const std::string& game_id) const;

    std::filesystem::path selection_file_;
    mutable ModSelections read_; // the selection when the file was last read or written
};

} // namespace PSXTovelV4
