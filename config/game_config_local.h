// The tables of game.toml, in the order in which they are read: the first fault is the one that is told.
#pragma once

#include "config/config_local.h"
#include "config/game_config.h"

namespace PSXTovelV4 {

// Each gets the whole document. Faults begin with the file's path, config.config_path, where a reader knows it.
void read_load_accel(const Table& root, GameConfig& config);
void read_widescreen(const Table& root, GameConfig& config);
void read_widescreen_cull(const Table& widescreen, GameConfig& config);
RuntimeConfig parse_runtime_block(const Table& root, const std::filesystem::path& project_root);
void read_video(const Table& video, const std::filesystem::path& project_root, RuntimeConfig& runtime);
void read_controller(const Table& controller, RuntimeConfig& runtime);
std::vector<DrawDistanceClamp> parse_draw_distance_clamps(const Table& root, const std::string& path);
std::vector<ModImmediateSite> parse_mod_immediate_sites(const Table& root, const std::string& path);

// --- Guest instructions ---
struct Instruction {
    u32 word;
    u32 opcode() const { return word >> 26; }
    u32 rs() const { return word >> 21 & 31; }
    u32 rt() const { return word >> 16 & 31; }
    u32 rd() const { return word >> 11 & 31; }
    u32 immediate() const { return word & 0xFFFF; }
    u32 function() const { return word & 63; }
    bool is_special(u32 number) const { return opcode() == 0 && function() == number; }
};
enum Opcode : u32 {
    OP_REGIMM = 1,
    OP_BEQ = 4,
    OP_BNE = 5,
    OP_ADDI = 8,
    OP_ADDIU = 9,
    OP_SLTI = 10,
    OP_SLTIU = 11,
    OP_ORI = 13,
    OP_XORI = 14,
    OP_LUI = 15,
    OP_LB = 32,
    OP_SW = 43
};
enum SpecialFunction : u32 { SPECIAL_AND = 36, SPECIAL_SLT = 42, SPECIAL_SLTU = 43 };

} // namespace PSXTovelV4
