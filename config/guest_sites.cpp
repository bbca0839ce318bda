// Reads the places in the title's code that game.toml names for features of the runtime.
#include "config/game_config_local.h"

namespace PSXTovelV4 {

// --- [load_accel.vsync_query]: the routine that waits for the vertical blank ---

void read_load_accel(const Table& root, GameConfig& config) {
    if (!root.has("load_accel") || !root.table("load_accel").has("vsync_query")) return;
    const Table query = root.table("load_accel").table("vsync_query");
    constexpr struct {
        const char* key;
        u32 GameConfig::*member;
    } WORDS[] = {{"func", &GameConfig::vsync_query_func},
                 {"counter_addr", &GameConfig::vsync_query_counter_addr},
                 {"gpustat_ptr_addr", &GameConfig::vsync_query_gpustat_ptr_addr},
                 {"timer1_ptr_addr", &GameConfig::vsync_query_timer1_ptr_addr},
                 {"timer1_cache_addr", &GameConfig::vsync_query_timer1_cache_addr}};
    size_t given = 0;
    for (const auto& word : WORDS) given += query.has(word.key);
    if (given == 0) return;
    if (given != std::size(WORDS))
        fail("{}: [load_accel.vsync_query] func, counter_addr, gpustat_ptr_addr, timer1_ptr_addr, and "
             "timer1_cache_addr must be set together",
             config.config_path.string());
    for (const auto& word : WORDS) config.*word.member = query.hex(word.key);
    query.read_hex("event_horizon_sites", config.event_horizon_sites);
    query.read_hex("event_horizon_extra_sites", config.event_horizon_extra_sites);
    query.read("event_horizon_any", config.event_horizon_any);
}

// --- [[draw_distance.clamp]] ---

bool draw_distance_clamp_reads(u32 word, u32 reg) {
    const Instruction in = {word};
    if (reg < 1 || reg > 31) return false;
    if (in.opcode() >= OP_ADDI && in.opcode() <= OP_XORI) return in.rs() == reg;
    if (in.opcode() != OP_SPECIAL) return false;
    const u32 function = in.function();
    if (function == FN_SLL || function == FN_SRL || function == FN_SRA) return in.rt() == reg; // shifts by a fixed amount
    const bool alu = function == FN_SLLV || function == FN_SRLV || function == FN_SRAV ||
                     (function >= FN_ADD && function <= FN_NOR) || function == FN_SLT || function == FN_SLTU;
    return alu && (in.rs() == reg || in.rt() == reg);
}

std::vector<DrawDistanceClamp> parse_draw_distance_clamps(const Table& root, const std::string& path) {
    std::vector<DrawDistanceClamp> clamps;
    if (!root.has("draw_distance")) return clamps;
    UsedAddresses used;
    for (const Table& row : root.table("draw_distance").rows("clamp")) {
        const u32 address = row.hex("address"), expected = row.hex("expected");
        const i64 reg = row.get<i64>("reg"), max = row.get<i64>("max");
        if (address & 3) fail("{}: draw-distance clamp address 0x{:08X} is not instruction-aligned", path, address);
        if (!used.add(address)) fail("{}: duplicate draw-distance clamp address 0x{:08X}", path, address);
        const auto refuse = [&](const std::string& why) {
            fail("{}: draw-distance clamp at 0x{:08X}: {}", path, address, why);
        };
        if (reg < 1 || reg > 31) refuse("reg must be 1..31");
        if (max != i32(max)) refuse("max is not a signed 32-bit value");
        if (!draw_distance_clamp_reads(expected, u32(reg)))
            refuse(fmt::format("expected 0x{:08X} must be an ALU instruction that reads reg {}", expected, reg));
        clamps.push_back({address, expected, u32(reg), i32(max)});
    }
    return clamps;
}

// --- [[mod_immediate.sites]] ---

std::string mod_immediate_site_error(const ModImmediateSite& site) {
    constexpr u32 OUTSIDE_RAM = 0x1F800000, LAST_SEGMENT_END = 0xBFFFFFFF;
    constexpr u32 GROUPS = 64, MOST_VALUES = 15;
    const Instruction in = {site.expected};
    const u32 opcode = in.opcode();
    const bool load_or_store = is_load(in) || (opcode >= OP_SB && opcode <= OP_SW);
    if (site.address & 3) return "address is not instruction-aligned";
    if ((site.address & OUTSIDE_RAM) || site.address > LAST_SEGMENT_END) return "address is not main RAM";
    if (!(opcode >= OP_ADDI && opcode <= OP_LUI) && !load_or_store)
        return "expected is not an I-type ALU/load/store instruction (ADDI..LUI or LB..SW)";
    if (site.group >= GROUPS) return "group must be 0..63";
    if (site.values.empty()) return "values must list at least one immediate";
    return site.values.size() > MOST_VALUES ? "at most 15 values" : "";
}

std::vector<ModImmediateSite> parse_mod_immediate_sites(const Table& root, const std::string& path) {
    std::vector<ModImmediateSite> sites;
    if (!root.has("mod_immediate")) return sites;
    std::set<std::pair<u32, u32>> used;
    for (const Table& row : root.table("mod_immediate").rows("sites")) {
        const u32 group = u32(std::clamp<i64>(row.get<i64>("group"), -1, UINT32_MAX)); // clamped values are refused below
        ModImmediateSite site = {row.hex("address"), row.hex("expected"), group, {}};
        const auto refuse = [&](const std::string& why) {
            fail("{}: mod_immediate site 0x{:08X}: {}", path, site.address, why);
        };
        for (const i64 value : row.get<std::vector<i64>>("values")) {
            if (value < -0x8000 || value > 0xFFFF) refuse(fmt::format("value {} does not fit 16 bits", value));
            site.values.push_back(u16(value));
        }
        if (const std::string why = mod_immediate_site_error(site); !why.empty()) refuse(why);
        if (!used.insert({physical_address(site.address), site.expected}).second)
            fail("{}: duplicate mod_immediate site 0x{:08X}", path, site.address);
        sites.push_back(std::move(site));
    }
    return sites;
}

} // namespace PSXTovelV4
