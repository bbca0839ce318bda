// Readers for the tables of game.toml. They are called in this order, which matters because only the first error is reported.
#pragma once

#include "config/config_local.h"
#include "config/game_config.h"
#include "runtime/include/guest_instruction.h"

namespace PSXTovelV4 {

// `root` is the whole document, and `path` is the file's path for error messages.
void read_load_accel(const Table& root, GameConfig& config);
void read_widescreen(const Table& root, GameConfig& config);
void read_widescreen_cull(const Table& widescreen, GameConfig& config);
RuntimeConfig parse_runtime_block(const Table& root, const std::filesystem::path& config_path);
void read_video(const Table& video, const std::filesystem::path& config_path, RuntimeConfig& runtime);
void read_controller(const Table& controller, RuntimeConfig& runtime);
std::vector<DrawDistanceClamp> parse_draw_distance_clamps(const Table& root, const std::string& path);
std::vector<ModImmediateSite> parse_mod_immediate_sites(const Table& root, const std::string& path);
void report_idle_keys(const Table& root);

} // namespace PSXTovelV4
