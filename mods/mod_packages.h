// The mods folder: its packages, what the player chose of them, and the resulting plan.
//
//   bundled/ID/VERSION/manifest.toml     ships with the game
//   installed/ID/VERSION/manifest.toml   from archives
//   state.toml                           the player's selection
//   games/NAME.toml                      the same for games other than the bundled one
//
// A manager is a value: copy it to try a selection, move it back to keep it. It isn't thread-safe: use each manager
// from one thread at a time. On failure, functions return false and set `error`, which may be null, to a text for the player;
// nothing has changed then.
#pragma once

#include "mods/payloads.h"
#include "mods/plan.h"

#include <functional>
#include <tuple>

namespace PSXTovelV4 {

class ModPackageManager {
public:
    // For long work: a fraction (below 0: unknown) and what is being done. False cancels.
    using Progress = std::function<bool(float, const std::string&)>;

    explicit ModPackageManager(std::filesystem::path root = {});
    void set_root(std::filesystem::path root); // forgets packages and selection
    void set_game(const std::string& name);    // load_state and save_state use its selection from now on; "": state.toml
    std::filesystem::path installed_root() const;

    // --- The catalog ---
    // Finds every package. `warnings` names those that were refused. False: one of the two folders couldn't be opened; packages
    // from the other one are still found.
    bool scan(std::string* error);
    // Reads and checks one manifest; `package` is only valid if this returns true.
    static bool read_manifest(const std::filesystem::path& path, ModPackage& package, std::string* error);
    bool install_archive(const std::filesystem::path& archive, std::string* installed_id, std::string* installed_version,
                         std::string* error);
    // Also removes a damaged package, given the names of its folders.
    bool remove_version(const std::string& id, const std::string& version, std::string* error);

    // --- The selection ---
    bool load_state(std::string* error); // false: nothing is chosen
    // Writes only what has changed. If the file can't be read, it is set aside first.
    bool save_state(std::string* error) const;
    std::string set_state_aside() const; // returns its new path; "": it couldn't be renamed
    // Replaces chosen versions that are gone with the newest one, if there is any. Returns the packages' ids.
    std::vector<std::string> clear_lost_pins();
    // Resets chosen values that the selected version doesn't offer to its defaults. Returns "ID/FEATURE/OPTION".
    std::vector<std::string> clear_lost_values();
    const ModPackage* selected_package(const std::string& id) const; // the chosen version, else the newest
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
    std::vector<std::string> dormant_selections() const; // chosen, but not installed

    // Edits stay in memory until save_state; only set_quick_visible saves at once.
    bool set_enabled(const std::string& id, bool on, std::string* error); // packages without features
    bool set_option(const std::string& id, const std::string& option, const std::string& value,
                    std::string* error); // packages without features
    bool select_version(const std::string& id, const std::string& version, std::string* error);
    bool set_feature_enabled(const std::string& id, const std::string& feature, bool on, std::string* error);
    bool set_feature_option(const std::string& id, const std::string& feature, const std::string& option,
                            const std::string& value, std::string* error);
    bool set_feature_resource_path(const std::string& id, const std::string& feature, const std::string& resource,
                                   const std::filesystem::path& path, std::string* error);
    bool set_quick_visible(const std::string& id, const std::string& feature, bool visible, std::string* error);

    // --- The plan ---
    // Runs the packages' preparers, which make files for their features. These become part of the selection.
    bool prepare_resources(const std::string& game_id, const std::filesystem::path& disc_path,
                           const std::filesystem::path& imports_dir, std::string* error, bool alternate,
                           const Progress& progress);
    // `defer_prepared_media`: only for a preview; leaves out what preparers make.
    ModResolution resolve(const std::string& game_id, const std::string& exe_sha256, const std::string& disc_sha256,
                          bool defer_prepared_media) const;
    // Returns the selection with all features that other packages require switched on. Outputs may be null and are appended to.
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
    bool leaves_out_other_games = false; // packages that are only for another game aren't errors
    bool leaves_out_other_discs = false; // packages for any game that need another disc aren't errors
    bool game_has_several_discs = false; // packages for this game that need another disc aren't errors
    std::vector<std::string> warnings;
    std::map<std::string, std::map<std::string, ModPackage>> packages; // by id, by version
    std::vector<std::string> excluded_packages;                        // a scan leaves them out silently
    ModSelections chosen;                                              // cheap to copy, to try something or to restore it later
    std::shared_ptr<ModPayloads> payloads = std::make_shared<ModPayloads>(); // copies share it

private:
    void add_version(const std::filesystem::path& folder, ModPackageOrigin origin);
    bool scan_root(const std::filesystem::path& packages_root, ModPackageOrigin origin, std::string* error);
    void migrate_legacy_root();
    bool forget_warnings(const std::filesystem::path& folder); // of a version; false: there are none
    bool remove_damaged(const std::filesystem::path& folder, std::string* error);
    bool may_leave_out(const ModPackage& package, const std::string& game_id) const;

    std::filesystem::path selection_file_;
    mutable ModSelections read_; // as last read from the file or written to it
};

} // namespace PSXTovelV4
