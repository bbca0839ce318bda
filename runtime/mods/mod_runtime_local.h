// Declarations that the files of this module share.
#pragma once

#include "config/game_config.h"
#include "mods/mod_packages.h"
#include "mods/plugins.h"
#include "runtime/include/cpu_state.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/owner.h"
#include "runtime/mods/disc_content.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/render_pass/render_pass.h"

namespace PSXTovelV4 {

// The plugin whose callback is running, if any.
struct PluginScope {
    const ModResolution::Plugin* plugin;
    CPUState* cpu;
    bool finish_requested;
};

struct DiscContent {
    struct Track {
        u32 start, count;
        u32 image_sector; // if `data` is null, the track's first sector in the image
        const u8* data;   // null if the track is in the image
    };
    struct Extent {
        u32 start, count;
        const u8* data; // 2336 bytes for each sector
    };
    std::vector<Extent> extents;
    std::vector<Track> tracks;
    // Maps a sector to indexes in the plan's writes or overlays.
    using Index = std::map<u32, std::vector<size_t>>;
    Index raw_writes, user_writes, raw_overlays, user_overlays;
    int number = 0; // number of the title's disc that this is for
    // True if the disc doesn't have the bytes that a write expects. The disc stays unchanged then.
    bool rejected = false;
};

// The game that the mods are for.
struct Game {
    GameConfig title; // if it has no id, the game is known by its disc
    // Owner of the selection. Without a name, all games share one selection.
    Owner owner;
    std::string id; // the title's id, or else the disc's serial
    // True once the game is known. `id` may still be empty, because not every disc has a serial.
    bool is_known = false;
};

class RuntimeMods {
public:
    const ModPackageManager& catalog() const { return catalog_; }
    ModPackageManager& change_catalog() { // call once before each change
        edition_ = next_edition();
        return catalog_;
    }
    u64 edition() const { return edition_; } // a new number after each change of the catalog

    ModResolution plan;                                 // the committed plan
    std::vector<ModResolution::Diagnostic> diagnostics; // results of the last resolution, whether or not it succeeded
    std::string unsaved;                                // why the selection couldn't be saved; empty if it was saved
    bool initialized = false, committed = false;
    // Edition of the catalog, and the disc, when this machine's own selection was committed last.
    u64 committed_edition = 0;
    std::filesystem::path committed_disc;
    Game game;
    std::string last_error;
    std::string exe_sha256, disc_sha256; // digests of the program that the disc boots, and of the disc
    std::filesystem::path measured_disc; // the disc that these digests belong to; empty if they are unknown
    std::filesystem::path chosen_disc;   // the disc that the player has chosen
    std::filesystem::path effective_disc;

    // True if the plan comes from the title's own profile for sessions (netplay_profile.h).
    bool from_profile = false;
    // True if the plan is for this player alone in a session. Such a plan may not change the game.
    bool own_view = false;

    // The guest reaches this address once its program is completely in memory. 0 if the address isn't known yet.
    u32 apply_address = 0;
    bool writes_applied = false;
    // True if the writes have never been made, because the guest has run another program than the one that they were made for.
    bool writes_refused = false;

    bool activating = false;
    PluginScope scope = {};
    DiscContent disc;

private:
    static u64 next_edition() {
        static u64 s_last;
        return ++s_last;
    }
    ModPackageManager catalog_;
    u64 edition_ = next_edition();
};
RuntimeMods& mods();

inline bool has_plan() { return mods().initialized && mods().committed && mods().plan.ok; }

// Runs a plugin's callback on behalf of that plugin. No destructor restores the scope, because a callback may call the guest,
// which may leave by a long jump.
template <typename Work> auto as_plugin(const ModResolution::Plugin& plugin, CPUState* cpu, const Work& work) {
    const PluginScope outer = mods().scope;
    mods().scope = {&plugin, cpu, false};
    if constexpr (std::is_void_v<decltype(work())>) {
        work();
        mods().scope = outer;
    } else {
        const auto result = work();
        mods().scope = outer;
        return result;
    }
}

inline bool set_error(std::string* error, const std::string& text) {
    if (error) *error = text;
    return false;
}

// --- Digests (digests.cpp) ---
bool sha256_file(const std::filesystem::path& path, std::string& digest, std::string* error);
// Returns the digest of the program's whole file, or "" if the file can't be read.
std::string sha256_program(const BootProgram& program);
bool measured_disc_digest(const std::filesystem::path& disc, std::string& digest, std::string* error);
bool sha256_disc_range(const std::filesystem::path& disc, ModPatchTarget target, u64 offset, u64 length, std::string& digest,
                       std::string* error);

// Returns whether the running plugin may only read the guest. In a session, this is true for plugins that the other players
// don't have, except while a pass draws this player's own view.
inline bool plugin_is_read_only() {
    const ModResolution::Plugin* plugin = mods().scope.plugin;
    return mods().own_view && plugin && (plugin->host_output || !render_local_view_runs());
}
// Runs `work`, which changes the guest for a plugin. Returns 0 without calling `work` if the running plugin may only read. All
// functions with which plugins can change the guest use this, or call plugin_is_read_only() themselves.
template <typename Work> auto changes_guest(const Work& work) {
    using Result = decltype(work());
    return plugin_is_read_only() ? Result() : work();
}

// The ids of a package and of one of its features.
using FeatureKey = std::pair<std::string, std::string>;
void switch_off(ModPackageManager& catalog, const FeatureKey& feature); // netplay_plan.cpp

// Returns the name under which the player knows a feature (names.cpp).
std::string mod_feature_title(const std::string& package, const std::string& feature);

// Corrects a selection after packages have changed (mod_runtime.cpp). If a chosen version is gone, the newest one replaces it.
// If a version doesn't offer a chosen value for an option, the default replaces it.
void forget_lost_choices(ModPackageManager& catalog);
void identify_game_by_disc(const std::filesystem::path& disc); // does nothing if the game is known already

// --- Installing a plan ---
enum PlanUse { PLAN_OWN_RUN, PLAN_SHARED, PLAN_OWN_VIEW };                                 // the last two are for sessions
bool commit_selection(const std::filesystem::path& disc, PlanUse use, std::string* error); // commit.cpp
bool measure_disc(const std::filesystem::path& disc, bool compared, std::string* error);   // commit.cpp
// Returns an empty path if there is no folder for caches (commit.cpp).
std::filesystem::path player_cache_folder();
bool preparation_continues(float progress, const char* message, std::string* error); // commit.cpp
bool materialize_derived_disc(const ModResolution& plan, std::filesystem::path& disc, std::string* error);
// Removes images that a killed program has left. Each of them is as large as a disc.
void remove_unfinished_discs();
// Adds the tracks of the player's disc to a derived disc (derived_tracks.cpp). If there is more than one track, `image` becomes
// a cue sheet with all of them.
bool add_stock_tracks(std::filesystem::path& image, std::string* error);
inline bool is_program_write(const ModResolution::Write& write) { return write.target == ModPatchTarget::main_exe; }
bool writes_fit(const ModResolution& plan, const std::filesystem::path& image, std::string* error); // guards.cpp
void index_disc_content();                                                                          // disc_patches.cpp
void patch_raw_sector(u32 sector, u8* data);
void patch_user_data(u32 sector, u8* data);
void watch_for_program();                                                                  // program_writes.cpp
void forget_program();                                                                     // program_writes.cpp
void reset_live_option_overrides();                                                        // options.cpp
bool mod_feature_forced_vsync_off(const std::string& package, const std::string& feature); // options.cpp
void build_hook_tables();                                                                  // hooks.cpp
void clear_hook_tables();                                                                  // hooks.cpp

// Runs `work` on the catalog with the player's own selection, if a session uses another one at the moment. Otherwise returns
// false (netplay_plan.cpp).
bool with_waiting_selection(const std::function<void(ModPackageManager&)>& work);
// Sets a feature's options to the values in a session's plan (netplay_plan.cpp).
bool feat_csv_apply_options(ModPackageManager& catalog, const std::string& package, const std::string& feature,
                            const std::string& features, std::string* error);

// --- The disc that a plan is for (guards.cpp) ---
BootProgram program_for_mods(const std::filesystem::path& image);
// Returns the selected features whose changes don't fit this disc, but do fit another of the title's discs.
std::vector<FeatureKey> features_of_other_discs(const std::filesystem::path& image);
// Returns the conflicts between the selected features that are for this disc, and their unmet requirements (launcher_edits.cpp).
std::vector<ModResolution::Diagnostic> conflicts_in_selection();

// --- Texture packs (texture_packs.cpp) ---
struct TexturePackStatus {
    bool fits = false;
    bool unfinished = false; // the pack is still being checked
    std::string message;
    // The pack's own folder. This is the folder that the player chose, or one inside it.
    std::string root;
};
TexturePackStatus texture_pack_status(const std::string& folder, const std::string& game_id, bool again);
// Returns whether a feature's texture packs can be used. Returns true if the feature doesn't use any. `change` describes an
// edit by the player that hasn't been made yet, and which is checked as if it had been made.
struct TexturePackChange {
    std::string resource = {}, folder = {}; // if set, only this resource is checked, with this folder
    bool shown = false;                     // the edit turns the textures on
};
bool texture_packs_fit(const std::string& package, const std::string& feature, const TexturePackChange& change,
                       std::string* error);

// --- Function overrides (function_overrides.cpp) ---
bool arm_function_overrides(std::string& error); // arms the overrides of all plugins in the plan, or none
void disarm_function_overrides();

} // namespace PSXTovelV4
