#include "config/game_config.h"

#include "common/text.h"
#include "config/game_config_local.h"
#include "config/host_paths.h"
#include "config/values.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/disc/exe_file.h"

#include <algorithm>
#include <cctype>

namespace fs = std::filesystem;

namespace PSXTovelV4 {

// --- [game] ---

// Reads the program's addresses. Those that game.toml doesn't give are taken from the program's own header. If the program is
// only on the disc, they are unknown until the disc is in the drive.
static void read_program_addresses(const Table& game, GameConfig& config) {
    constexpr u32 MOST_RAM = 8 << 20, PAGE = 0x1000, USUAL_STACK = 0x801FFFF0;
    std::vector<u8> file;
    ExeHeader header = {};
    const std::string path = config.exe_path.string();
    ask_drive(path, file, [path](std::vector<u8>& found) { read_file(path, found, MOST_RAM + EXE_HEADER_BYTES); });
    if (read_exe_header(file, MOST_RAM, header)) header = {};
    config.load_address = header.load_address;
    game.read_hex("load_address", config.load_address);
    config.entry_pc = header.size ? header.entry : config.load_address;
    game.read_hex("entry_pc", config.entry_pc);
    config.text_size = (header.size + PAGE - 1) / PAGE * PAGE;
    game.read_hex("text_size", config.text_size);
    config.stack_base = header.stack ? header.stack : USUAL_STACK;
    game.read_hex("stack_base", config.stack_base);
}

// Reads the table [game]. Returns the program's file name as it is written there.
static std::string read_game(const Table& game, const std::string& path, GameConfig& config) {
    const auto anchored = [&](const std::string& file) { return find_named_file(config.config_path, file); };
    config.name = game.get<std::string>("name");
    game.read("id", config.id);
    const bool is_program = config.id.size() == 11 && config.id[4] == '_' && config.id[8] == '.';
    if (is_program) game.report_invalid("id", "the disc's serial, such as \"SLES-00001\"; mods identify the game by it");
    game.read("region", config.region);
    if (game.read("players", config.players) && (config.players < 1 || config.players > 2))
        game.report_invalid("players", "1 or 2");
    std::string program;
    if (!game.read("exe", program) && !game.read("rom", program)) fail("{}: [game] missing 'exe' or 'rom' field", path);
    config.exe_path = anchored(program);
    std::vector<std::string> discs;
    if (!game.read("discs", discs) && game.has("disc")) discs = {game.get<std::string>("disc")};
    for (const std::string& disc : discs) config.discs.push_back(anchored(disc));
    read_program_addresses(game, config);
    if (game.read("disc_serials", config.disc_serials) && !discs.empty() && config.disc_serials.size() != discs.size())
        game.report_invalid("disc_serials", "a list with one serial for each disc");
    config.has_disc_crc = game.read_hex("disc_crc", config.disc_crc);
    game.read("disc_sha1", config.disc_sha1);
    config.disc_sha1 = lowered(config.disc_sha1);
    constexpr size_t SHA1_DIGITS = 40;
    const bool is_sha1 = config.disc_sha1.size() == SHA1_DIGITS && std::ranges::all_of(config.disc_sha1, isxdigit);
    if (!config.disc_sha1.empty() && !is_sha1) game.report_invalid("disc_sha1", "40 hexadecimal digits");
    return fs::path(program).filename().string();
}

// --- [netplay] ---

// Reads a key whose value must be one of `words`, in upper or lower case. Returns it in lower case. `words`
// includes "" if the key is optional.
static std::string read_any_case(const Table& table, const char* key, std::initializer_list<const char*> words,
                                 const char* must_be) {
    std::string text;
    table.read(key, text);
    text = lowered(text);
    for (const char* word : words)
        if (text == word) return text;
    fail("[{}] {} must be {}, got '{}'", table.name(), key, must_be, text);
}

static void check_width_sites(const GameConfig& config) {
    constexpr size_t MOST = 16;
    constexpr u32 OUTSIDE_RAM = 0x1F800003; // bits that are set in addresses outside of RAM, or not aligned
    if (config.local_viewport_width_sites.empty()) return;
    if (config.local_viewport_renderer != "projection")
        fail("[netplay] local_viewport_width_sites requires projection renderer");
    if (config.local_viewport_width_sites.size() > MOST) fail("[netplay] local_viewport_width_sites supports at most 16 sites");
    UsedAddresses used;
    for (const u32 address : config.local_viewport_width_sites) {
        if (address & OUTSIDE_RAM) fail("[netplay] local_viewport_width_sites requires aligned main RAM addresses");
        if (!used.add(address)) fail("[netplay] duplicate local_viewport_width_sites address");
    }
}

static void read_netplay(const Table& netplay, GameConfig& config) {
    netplay.read("content_negotiation", config.content_negotiation);
    netplay.read("require_cue", config.require_cue);
    netplay.read("required_tracks", config.required_tracks);
    config.has_required_leadout_lba = netplay.read("required_leadout_lba", config.required_leadout_lba);
    netplay.read("required_disc_fp", config.required_disc_fp);
    config.required_disc_fp = lowered(config.required_disc_fp);
    netplay.read("required_disc_fps", config.required_disc_fps);
    for (std::string& fingerprint : config.required_disc_fps) fingerprint = lowered(fingerprint);

    // A local viewport is one half of a split screen: each player sees only their own half.
    const auto require_viewport = [&](const char* key) {
        if (config.local_viewport.empty()) fail("[netplay] {} requires local_viewport", key);
    };
    config.local_viewport = read_any_case(netplay, "local_viewport", {"", "vertical_split"}, "\"vertical_split\"");
    config.local_viewport_aspect = read_any_case(netplay, "local_viewport_aspect", {"", "16:9", "21:9", "fixed", "adaptive"},
                                                 "\"16:9\", \"21:9\", \"fixed\", or \"adaptive\"");
    if (!config.local_viewport_aspect.empty()) require_viewport("local_viewport_aspect");
    netplay.read_hex("local_viewport_width_sites", config.local_viewport_width_sites);
    if (netplay.has("local_viewport_renderer")) {
        config.local_viewport_renderer = read_any_case(netplay, "local_viewport_renderer", {"native_wide", "projection"},
                                                       "\"native_wide\" or \"projection\"");
        require_viewport("local_viewport_renderer");
    }
    check_width_sites(config);

    if (netplay.has("local_viewport_state_addr") != netplay.has("local_viewport_state_values"))
        fail("[netplay] local_viewport_state_addr and local_viewport_state_values must be set together");
    if (!netplay.has("local_viewport_state_addr")) return;
    require_viewport("local_viewport_state_addr");
    netplay.read_hex("local_viewport_state_addr", config.local_viewport_state_addr);
    netplay.read_hex("local_viewport_state_values", config.local_viewport_state_values);
    if (config.local_viewport_state_values.empty()) fail("[netplay] local_viewport_state_values must not be empty");
}

// --- [toveliler] ---

static std::vector<TovelilerPatch> read_patches(const Table& toveliler, const std::string& path) {
    std::vector<TovelilerPatch> patches;
    std::set<std::string> ids;
    UsedAddresses used;
    for (const Table& row : toveliler.rows("patch")) {
        TovelilerPatch patch = {row.get<std::string>("id"), row.hex("address"), row.hex("expected"), row.hex("replacement"),
                                ""};
        row.read("note", patch.note);
        if (patch.id.empty()) fail("toveliler.patch.id must not be empty");
        if (patch.address & 3)
            fail("{}: toveliler patch '{}' address 0x{:08X} is not instruction-aligned", path, patch.id, patch.address);
        if (!ids.insert(patch.id).second) fail("{}: duplicate [[toveliler.patch]] id '{}'", path, patch.id);
        if (!used.add(patch.address))
            fail("{}: duplicate [[toveliler.patch]] physical address 0x{:08X} (KUSEG/KSEG aliases are one site)", path,
                 physical_address(patch.address));
        patches.push_back(std::move(patch));
    }
    return patches;
}

static void read_toveliler(const Table& root, const std::string& path, const std::string& program, GameConfig& config) {
    if (!root.has("toveliler")) fail("{}: missing [toveliler] block", path);
    const Table toveliler = root.table("toveliler");
    const auto read_path = [&](const char* key, fs::path& out) {
        std::string text;
        if (toveliler.read(key, text)) out = find_named_file(config.config_path, text);
    };
    if (!toveliler.has("seeds")) fail("{}: [toveliler] missing 'seeds' field", path);
    read_path("seeds", config.seeds_path);
    read_path("bios_thunks", config.bios_thunks_path);
    read_path("bios_config", config.bios_config_path);
    config.out_dir = host_resolve(config.project_root, "generated");
    read_path("out_dir", config.out_dir);
    toveliler.read("strict", config.strict);
    toveliler.read("discovery", config.discovery);
    if (config.discovery != "whole-image" && config.discovery != "reachable")
        toveliler.refuse("discovery", "{}: [toveliler].discovery must be 'whole-image' or 'reachable'", path);
    config.out_stem = derive_out_stem(program);
    toveliler.read("out_stem", config.out_stem);
    config.patches = read_patches(toveliler, path);

    if (root.has("video")) root.table("video").read("offer_vulkan", config.offer_vulkan);
    if (root.has("data_shards")) root.table("data_shards").read_hex("funcs", config.data_shard_funcs);

    toveliler.read_hex("mod_instruction_sites", config.mod_instruction_sites);
    constexpr u32 OUTSIDE_RAM = 0x1F800003, LAST_SEGMENT_END = 0xBFFFFFFF;
    for (const u32 address : config.mod_instruction_sites)
        if ((address & OUTSIDE_RAM) || address > LAST_SEGMENT_END) fail("mod instruction site must be aligned main RAM");
    toveliler.read_hex("mod_function_entry_funcs", config.mod_function_entry_funcs);
    toveliler.read_hex("hot_funcs", config.hot_funcs);
    toveliler.read("load_charge_batch", config.load_charge_batch);
    toveliler.read_hex("load_charge_batch_funcs", config.load_charge_batch_funcs);
    if (config.load_charge_batch && config.load_charge_batch_funcs.empty()) config.load_charge_batch_funcs = config.hot_funcs;
}

// --- The file ---

static void read_tables(const Table& root, GameConfig& config) {
    const std::string path = config.config_path.string();
    const char* const identity = root.has("game") ? "game" : "program";
    if (!root.has(identity)) fail("{}: missing [game] (or [program]) block", path);
    const std::string program = read_game(root.table(identity).renamed("game"), path, config);
    if (root.has("netplay")) read_netplay(root.table("netplay"), config);
    read_toveliler(root, path, program, config);
    read_load_accel(root, config);
    read_widescreen(root, config);
    config.runtime = parse_runtime_block(root, config.config_path);
    config.draw_distance_clamps = parse_draw_distance_clamps(root, path);
    if (root.has("quality"))
        fail("{}: [quality.*] graphics presets are no longer supported; delete the [quality] tables (the "
             "title's [video] keys are its only look, and players adjust it through the built-in CRT Filter "
             "and Image Filtering mods, docs/config_schema.md)",
             path);
    config.mod_immediate_sites = parse_mod_immediate_sites(root, path);
    report_idle_keys(root);
}

// Apart from [widescreen], all other keys only matter to the player's own computer.
static u32 checksum_of_rules(const toml::value& document) {
    static constexpr const char* TABLES[] = {"timing", "load_accel", "draw_distance", "mod_immediate"};
    static constexpr struct {
        const char *table, *key;
    } KEYS[] = {{"toveliler", "patch"},
                {"runtime", "disc_speed"},
                {"runtime", "instant_max_per_frame"},
                {"runtime", "warm_cd_route"},
                {"runtime", "warm_cd_routes"},
                {"runtime", "fast_boot"},
                {"runtime", "bios_hle"},
                {"runtime", "bios_hle_keep_intro"},
                {"runtime", "hle_scheduler"},
                {"controller", "legacy_pad_config"},
                {"netplay", "local_viewport"},
                {"netplay", "local_viewport_aspect"},
                {"netplay", "local_viewport_renderer"},
                {"netplay", "local_viewport_width_sites"},
                {"netplay", "local_viewport_state_addr"},
                {"netplay", "local_viewport_state_values"}};
    toml::table rules;
    for (const char* table : TABLES)
        if (document.contains(table)) rules[table] = document.at(table);
    for (const auto& [table, key] : KEYS)
        if (document.contains(table) && document.at(table).contains(key)) rules[key] = document.at(table).at(key);
    return rules.empty() ? 0 : toml_checksum(rules); // without a game.toml, it is 0 as well
}

GameConfig load_game_config(const fs::path& file) {
    GameConfig config;
    std::error_code ignored;
    config.config_path = host_absolute(file, ignored);
    const toml::value document = read_config_file(config.config_path, "game config not found: {}");
    config.project_root = find_project_root(config.config_path);
    config.remarks = read_document(document, [&](const Table& root) { read_tables(root, config); });
    config.rules_checksum = checksum_of_rules(document);
    if (document.contains("widescreen")) config.widescreen_checksum = toml_checksum(document.at("widescreen"));
    return config;
}

} // namespace PSXTovelV4
