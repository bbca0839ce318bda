// A mod package as its manifest.toml describes it: one record for each version.
//
// Every record owns its data. Lists keep the manifest's order. Digests are 64 lower-case hexadecimal digits.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace PSXTovelV4 {

enum class ModChannel : u32 { stable, experimental, developer };
enum class ModPackageOrigin : u32 { bundled, installed };
// Where bytes are written: to guest memory, to the disc's raw sectors of 2352 bytes, or to their 2048 bytes of user data.
enum class ModPatchTarget : u32 { main_exe, disc_raw, disc_user };
// mips_lui_ori_u32 splits a value over two instructions: a LUI with the upper half, and an ORI with the lower half.
enum class ModValueEncoding : u32 { u8, u16le, u32le, mips_lui_ori_u32 };
enum class ModIntegerPredicateOp : u32 { eq, ne, lt, le, gt, ge };
enum class ModOptionType : u32 { boolean, choice, integer };
enum class ModConstraintKind : u32 { ordered_integer, requires_feature };
enum class ModConstraintDirection : u32 { nondecreasing, nonincreasing };

// Maps the ids of options to the values that they must have.
using ModConditions = std::map<std::string, std::string>;

struct ModAuthorLink {
    std::string name, url;
};

// A game that the package is for. The id "*" stands for any game, and an empty digest for any image.
struct ModTarget {
    std::string game_id, exe_sha256, disc_sha256;
};

struct ModRequirement { // an entry of [[dependency]] in the manifest
    std::string id, version;
};

struct ModFeature {
    std::string id, name, author, description;
    std::string group = "General";
    ModChannel channel = ModChannel::stable;
    bool default_enabled = false;
    bool hidden = false;
    bool legacy = false; // set if the feature stands for a package that declares no features
    bool quick = false;  // set if the launcher also lists the feature under "Quick Mods" by default
    bool host_only = false;
    bool vsync_off = false;
};

struct ModChoice {
    std::string value, label;
};

struct ModOption {
    std::string feature, id, label, description;
    std::string group = "General";
    ModOptionType type = ModOptionType::boolean;
    std::string default_value; // as text, whatever the type
    i64 min = 0, max = 0, step = 1;
    std::vector<ModChoice> choices;
    std::string disabled_by; // id of a boolean option of the same feature
};

// A file or folder that a feature needs.
struct ModResource {
    std::string feature, id, label, description, file_patterns, file_description, texture_game_id;
    std::string format = "file"; // one of file, directory, folder, psx-disc, n64-rom
    bool required = false;
    i64 size = 0; // only set for verified media, like the digest
    std::string sha256;
    std::string shared_source;
    bool input_only = false; // only an input for the package's preparer, and never in the plan
    bool hidden = false;
    std::string default_path; // relative to the package's folder
};

struct ModConstraint {
    std::string feature;
    ModConstraintKind kind = ModConstraintKind::ordered_integer;
    ModConstraintDirection direction = ModConstraintDirection::nondecreasing;
    std::vector<std::string> options;
    std::string requires_feature, requires_option, requires_value;
};

// States that a feature needs a feature of another package.
struct ModFeatureRequirement {
    std::string feature, package, version = "*", requires_feature;
    ModConditions when;
};

struct ModPatchField {
    i64 offset = 0;          // offset of the field in the guard
    std::vector<u8> replace; // the new bytes; if empty, `option` supplies the value
    std::string option;
    ModValueEncoding encoding = ModValueEncoding::u8;
    i64 addend = 0;
};

struct ModPatch {
    std::string feature;
    ModPatchTarget target = ModPatchTarget::main_exe;
    u64 address = 0;          // a guest address, or an offset in bytes into the disc's raw sectors or their user data
    std::vector<u8> expected; // the guard: the bytes that must be there before
    std::vector<u8> replace;
    std::string replace_from_option;
    ModValueEncoding replace_from_encoding = ModValueEncoding::u8;
    i64 replace_from_offset = 0;
    i64 replace_from_addend = 0;
    bool omit_when_default = false;
    ModConditions when;
    bool has_when_integer = false;
    std::string when_integer_option;
    ModIntegerPredicateOp when_integer_op = ModIntegerPredicateOp::eq;
    i64 when_integer_value = 0;
    std::vector<ModPatchField> fields;
    i64 order = 0;
};

// A range of the disc that is replaced by a file of the package, or by a part of a resource.
struct ModOverlay {
    std::string feature;
    ModPatchTarget target = ModPatchTarget::disc_raw;
    u64 offset = 0;
    std::filesystem::path file;
    std::string resource;
    u64 resource_offset = 0;
    std::string sha256, expected_sha256; // digests of the payload, and of the bytes that it replaces
    u64 size = 0;
    ModConditions when;
    bool has_when_feature = false;
    std::string when_feature_package, when_feature_feature;
    bool when_feature_enabled = true;
    i64 order = 0;
};

// Code of this program that a feature switches on. At most one of the four netplay roles is set.
struct ModPlugin {
    std::string feature, id;
    ModConditions when;
    i64 order = 0;
    bool local_view = false, input = false, host_output = false, host_only = false;
};

// A complete disc image that a delta file makes from the game's own image.
struct ModDerivedDisc {
    std::string kind = "vcdiff";
    std::filesystem::path patch;
    std::string patch_sha256;
    u64 output_size = 0;
    std::string output_sha256;
    ModConditions when;
};

struct ModPackage {
    i32 format_version = 0;
    std::string id, version, name, author;
    std::vector<ModAuthorLink> author_links;
    std::string description, license, source_name, source_url;
    std::string resolver = "declarative"; // or "builtin:" and an id
    std::string prepare;                  // id of the media preparer
    std::string save_compatibility = "shared";
    ModChannel channel = ModChannel::stable;
    ModPackageOrigin origin = ModPackageOrigin::installed;
    std::filesystem::path directory;
    std::vector<ModTarget> targets;
    std::vector<ModRequirement> dependencies;
    std::vector<std::string> conflicts;
    std::vector<ModFeature> features;
    std::vector<ModOption> options;
    std::vector<ModConstraint> constraints;
    std::vector<ModFeatureRequirement> requirements;
    std::vector<ModPatch> patches;
    std::vector<ModOverlay> overlays;
    std::vector<ModPlugin> plugins;
    std::vector<ModResource> resources;
    std::vector<ModDerivedDisc> derived_discs;
    std::vector<std::string> remarks; // warnings about keys and values that aren't understood
    std::string fault_place;          // position of the fault in a refused manifest, to be appended to the reason
};

// --- Lookup: the first match, or null ---
const ModFeature* find_feature(const ModPackage& package, const std::string& id);
const ModOption* find_option(const ModPackage& package, const std::string& feature, const std::string& id);
const ModResource* find_resource(const ModPackage& package, const std::string& feature, const std::string& id);

// Returns the games that the package is for, such as "A, B", or "" if it may be used with this game.
std::string other_games_of(const ModPackage& package, const std::string& game_id);

// --- Texts ---
// Returns whether `id` has 1 to 96 of the characters a-z 0-9 . - _ and no dot at either end.
bool valid_id(const std::string& id);
const char* mod_channel_name(ModChannel channel);
bool mod_channel_from_name(const std::string& name, ModChannel& out);
bool valid_option_value(const ModOption& option, const std::string& value);

} // namespace PSXTovelV4
