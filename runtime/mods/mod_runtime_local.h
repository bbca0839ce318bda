// What the files of this module share.
#pragma once

#include "config/game_config.h"
#include "mods/mod_packages.h"
#include "mods/plugins.h"
#include "runtime/include/cpu_state.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/owner.h"
#include "runtime/mods/disc_content.h"
#include "runtime/mods/mod_runtime.h"

namespace PSXTovelV4 {

// The plugin whose callback is running.
struct PluginScope {
    const ModResolution::Plugin* plugin;
    CPUState* cpu;
    bool finish_requested;
};

struct DiscContent {
    struct Track {
        u32 start, count;
        u32 image_sector; // where the track is in the image, if `data` is null
        const u8* data;   // null: the track is the image's
    };
    struct Extent {
        u32 start, count;
        const u8* data; // 2336 bytes for each sector
    };
    std::vector<Extent> extents;
    std::vector<Track> tracks;
    // Sector -> positions in the plan's writes or overlays.
    using Index = std::map<u32, std::vector<size_t>>;
    Index raw_writes, user_writes, raw_overlays, user_overlays;
    int number = 0;        // which of the title's discs this is for
    bool rejected = false; // a guard didn't hold: the disc stays as it is
};

// The game that the mods are for.
struct Game {
    GameConfig title;      // without an id, the game is known by its disc
    Owner owner;           // of the selection; without a name, all games share one
    std::string id;        // the title's, else the disc's serial
    bool is_known = false; // even if the id is empty: not every disc has a serial
};

class RuntimeMods {
public:
    const ModPackageManager& catalog() const { return catalog_; }
    ModPackageManager& change_catalog() { // call once for each change
        edition_ = next_edition();
        return catalog_;
    }
    u64 edition() const { return edition_; } // changes with the catalog

    ModResolution plan;                                 // committed
    std::vector<ModResolution::Diagnostic> diagnostics; // of what was resolved last, good or not
    std::string unsaved;                                // why the selection couldn't be saved; empty: it was
    bool initialized = false, committed = false;
    u64 committed_edition = 0;            // of the catalog, when this machine's own selection was committed last...
    std::filesystem::path committed_disc; // ...and for which disc
    Game game;
    std::string last_error;
    std::string exe_sha256, disc_sha256; // of the program that the disc boots, and of the disc
    std::filesystem::path measured_disc; // that they belong to
    std::filesystem::path effective_disc;

    bool from_profile = false; // the title's, for sessions (netplay_profile.h)
    bool own_view = false;     // for this player alone in a session: the plan may not change the game

    u32 apply_address = 0; // the guest gets there once its program is completely in memory; 0: not known yet
    bool writes_applied = false;
    bool writes_refused = false; // so far, no program was the one that the writes were made for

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
std::string sha256_program(const BootProgram& program); // its whole file; empty: it can't be read
bool measured_disc_digest(const std::filesystem::path& disc, std::string& digest, std::string* error);
bool sha256_disc_range(const std::filesystem::path& disc, ModPatchTarget target, u64 offset, u64 length, std::string& digest,
                       std::string* error);

// Whether the running plugin may only look at the guest.
inline bool plugin_is_read_only() { return mods().own_view && mods().scope.plugin && mods().scope.plugin->host_output; }
// Wraps everything with which a plugin can change the guest. 0: refused.
template <typename Work> auto changes_guest(const Work& work) {
    using Result = decltype(work());
    return plugin_is_read_only() ? Result() : work();
}

// Package and feature.
using FeatureKey = std::pair<std::string, std::string>;
void switch_off(ModPackageManager& catalog, const FeatureKey& feature); // netplay_plan.cpp

// A feature as the player knows it (names.cpp).
std::string mod_feature_title(const std::string& package, const std::string& feature);

// Replaces chosen versions that are gone with the newest ones, and option values that a version doesn't offer with the defaults
// (mod_runtime.cpp).
void forget_lost_choices(ModPackageManager& catalog);
void identify_game_by_disc(const std::filesystem::path& disc); // unless the game is known already

// --- Installing a plan ---
enum PlanUse { PLAN_OWN_RUN, PLAN_SHARED, PLAN_OWN_VIEW };                                 // the last two: in a session
bool commit_selection(const std::filesystem::path& disc, PlanUse use, std::string* error); // commit.cpp
bool measure_disc(const std::filesystem::path& disc, bool compared, std::string* error);   // as above
std::filesystem::path player_cache_folder();                                               // commit.cpp; empty: there is none
bool preparation_continues(float progress, const char* message, std::string* error);       // commit.cpp
bool materialize_derived_disc(const ModResolution& plan, std::filesystem::path& disc, std::string* error);
void remove_unfinished_discs(); // that a killed program has left; each is as large as a disc
// If the player's disc has more than one track, `image` becomes a cue sheet with all of them (derived_tracks.cpp).
bool add_stock_tracks(std::filesystem::path& image, std::string* error);
inline bool is_program_write(const ModResolution::Write& write) { return write.target == ModPatchTarget::main_exe; }
bool writes_fit(const ModResolution& plan, const std::filesystem::path& image, std::string* error); // guards.cpp
void index_disc_content();                                                                          // disc_patches.cpp
void patch_raw_sector(u32 sector, u8* data);
void patch_user_data(u32 sector, u8* data);
void watch_for_program();                                                                  // program_writes.cpp
void forget_program();                                                                     // as above
void reset_live_option_overrides();                                                        // options.cpp
bool mod_feature_forced_vsync_off(const std::string& package, const std::string& feature); // as above
void build_hook_tables();                                                                  // hooks.cpp
void clear_hook_tables();                                                                  // as above

// While a session uses another selection, runs `work` on the catalog with the player's own. Otherwise returns false
// (netplay_plan.cpp).
bool with_waiting_selection(const std::function<void(ModPackageManager&)>& work);
// Sets the options that a session's plan has for a feature (netplay_plan.cpp).
bool feat_csv_apply_options(ModPackageManager& catalog, const std::string& package, const std::string& feature,
                            const std::string& features, std::string* error);

// --- The disc that a plan is for (guards.cpp) ---
BootProgram program_for_mods(const std::filesystem::path& image);
// Features whose changes don't fit this disc, but fit another of the title's discs.
std::vector<FeatureKey> features_of_other_discs(const ModResolution& plan, const std::filesystem::path& image);

// --- Texture packs (texture_packs.cpp) ---
struct TexturePackStatus {
    bool fits = false;
    bool unfinished = false; // still being checked
    std::string message;
    std::string root; // the pack's own folder, at or below the one that was chosen
};
TexturePackStatus texture_pack_status(const std::string& folder, const std::string& game_id, bool again);
// Whether a feature's texture packs can be used, if it uses any. Also called before the player's edit is made, with that edit.
struct TexturePackChange {
    std::string resource = {}, folder = {}; // only this resource, and its future folder
    bool shown = false;                     // the edit switches them on
};
bool texture_packs_fit(const std::string& package, const std::string& feature, const TexturePackChange& change,
                       std::string* error);

// --- Function overrides (function_overrides.cpp) ---
bool arm_function_overrides(std::string& error); // all that the plan's plugins have, or none
void disarm_function_overrides();

} // namespace PSXTovelV4
