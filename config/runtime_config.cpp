// Reads the tables of RuntimeConfig. Those for the picture and the controllers are read by video_config.cpp.
#include "common/text.h"
#include "config/game_config_local.h"
#include "config/values.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

namespace PSXTovelV4 {

static void read_localization(const Table& table, RuntimeConfig& out) {
    table.read("language", out.language);
    table.read("default", out.language);
    if (!table.has("languages") || !table.value("languages").is_array()) return;
    for (const Table& row : table.rows("languages")) {
        RuntimeConfig::LanguageOption option;
        if (!row.read("code", option.code)) continue;
        option.label = option.code;
        row.read("label", option.label);
        if (!option.code.empty()) out.languages.push_back(std::move(option));
    }
}

// --- [runtime] ---

static void read_route(const Table& route, const std::string& context, RuntimeConfig& out) {
    constexpr size_t MOST_LBAS = 64;
    constexpr i64 LAST_LBA = 0x7FFFFFFF;
    const auto lba = [&](const char* what, i64 value) {
        if (value < 0 || value > LAST_LBA) fail("{} {} out of range: {}", context, what, value);
        return i32(value);
    };
    if (!route.has("arm_lba") || !route.has("lbas")) fail("{} arm_lba and lbas are required", context);
    RuntimeConfig::WarmCdRoute read;
    read.arm_lba = lba("arm_lba", route.get<i64>("arm_lba"));
    const auto lbas = route.get<std::vector<i64>>("lbas");
    if (lbas.empty() || lbas.size() > MOST_LBAS) fail("{} lbas must contain 1..64 entries", context);
    for (const i64 value : lbas) read.lbas.push_back(lba("LBA", value));
    i64 rate = read.instant_max_per_frame;
    route.read("instant_max_per_frame", rate);
    if (rate < 1 || rate > 4096) fail("{} instant_max_per_frame out of range (1..4096): {}", context, rate);
    read.instant_max_per_frame = i32(rate);
    for (const RuntimeConfig::WarmCdRoute& other : out.warm_cd_routes)
        if (other.arm_lba == read.arm_lba && other.lbas[0] == read.lbas[0])
            fail("{} duplicates route arm {} / first LBA {}", context, read.arm_lba, read.lbas[0]);
    out.warm_cd_routes.push_back(std::move(read));
}

static void read_routes(const Table& runtime, RuntimeConfig& out) {
    constexpr size_t MOST_ROUTES = 16;
    if (runtime.has("warm_cd_route")) {
        fputs("psxtovel: warning: [runtime.warm_cd_route] is deprecated; use [[runtime.warm_cd_routes]]\n", stderr);
        read_route(runtime.table("warm_cd_route"), "[runtime.warm_cd_route]", out);
    }
    if (!runtime.has("warm_cd_routes")) return;
    const toml::value& routes = runtime.value("warm_cd_routes");
    if (!routes.is_array() || routes.size() < 1 || routes.size() > MOST_ROUTES)
        fail("[[runtime.warm_cd_routes]] must contain 1..16 routes");
    for (size_t i = 0; i < routes.size(); i++) {
        const toml::value& route = routes.as_array()[i];
        if (!route.is_table()) fail("[[runtime.warm_cd_routes]] entries must be tables");
        read_route(runtime.inner(route, "runtime.warm_cd_routes"), fmt::format("[[runtime.warm_cd_routes]] entry {}", i), out);
    }
}

// Throws unless the path is relative and stays inside the project.
static void check_inner_path(const std::string& path, const std::string& label) {
    if (path.find('\0') != std::string::npos) fail("{} must not contain a NUL byte", label);
    const bool rooted = path.starts_with('/') || path.starts_with('\\');
    if (rooted || (path.size() > 1 && isalpha(u8(path[0])) && path[1] == ':')) fail("{} must be project-relative", label);
    for (size_t start = 0, end; start <= path.size(); start = end + 1) {
        end = std::min(path.find_first_of("/\\", start), path.size());
        if (path.substr(start, end - start) == "..") fail("{} must stay inside the project", label);
    }
}

static void read_disc_speed(const Table& runtime, RuntimeConfig& out) {
    std::string speed;
    if (!runtime.read("disc_speed", speed)) return;
    for (const auto& [word, times] : {std::pair{"1x", 1}, {"2x", 2}, {"4x", 4}, {"instant", 0}})
        if (speed == word) {
            out.disc_speed = times;
            return;
        }
    runtime.report_invalid("disc_speed", R"("1x", "2x", "4x" or "instant")");
}

static void read_region_floor(const Table& runtime, RuntimeConfig& out) {
    constexpr u32 LOWEST = 0x10000, HIGHEST = 0x7FFFFF;
    constexpr char TEXT[] = "[runtime] overlay_region_floor out of range (0x10000..0x7FFFFF physical, "
                            "KSEG0/KSEG1 prefix allowed): ";
    out.has_overlay_region_floor = runtime.has("overlay_region_floor");
    if (!out.has_overlay_region_floor) return;
    if (runtime.value("overlay_region_floor").is_integer()) {
        const i64 value = runtime.get<i64>("overlay_region_floor");
        if (value < 0 || value > 0xFFFFFFFF) fail("{}{}", TEXT, value);
        out.overlay_region_floor = u32(value);
    } else {
        out.overlay_region_floor = runtime.hex("overlay_region_floor");
    }
    const u32 physical = physical_address(out.overlay_region_floor);
    if (physical < LOWEST || physical > HIGHEST) fail("{}0x{:08X}", TEXT, out.overlay_region_floor);
}

static void read_runtime(const Table& table, const std::filesystem::path& config_path, RuntimeConfig& out) {
    table.read("language", out.language);
    out.has_debug_port = table.read_range("debug_port", out.debug_port, 0, 65535);
    out.has_window_title = table.read("window_title", out.window_title);
    out.has_controller = table.read("controller", out.controller);
    out.controller = lowered(out.controller);
    if (out.has_controller && out.controller != "digital" && out.controller != "dualshock")
        table.refuse("controller", "[runtime] controller must be 'digital' or 'dualshock', got '{}'", out.controller);
    std::string folder;
    out.has_memcard_dir = table.read("memcard_dir", folder);
    if (out.has_memcard_dir) out.memcard_dir = find_named_file(config_path, folder);
    read_disc_speed(table, out);
    out.has_instant_max_per_frame = table.read_range("instant_max_per_frame", out.instant_max_per_frame, 1, 4096);
    read_routes(table, out);
    table.read("fast_boot", out.fast_boot);
    table.read("openbios", out.openbios);
    table.read("bios_hle", out.bios_hle);
    table.read("bios_hle_keep_intro", out.bios_hle_keep_intro);
    table.read("hide_hidden_mod_features", out.hide_hidden_mod_features);
    table.read("hle_scheduler", out.hle_scheduler);
    table.read("overlay_cache", out.overlay_cache);
    table.read("overlay_capture_history", out.overlay_capture_history);
    table.read("overlay_capture_persist_dir", out.overlay_capture_persist_dir);
    check_inner_path(out.overlay_capture_persist_dir, table.label("overlay_capture_persist_dir"));
    out.has_turbo_loads = table.read("turbo_loads", out.turbo_loads);
    out.has_offer_turbo_loads = table.read("offer_turbo_loads", out.offer_turbo_loads);
    table.read("turbo_audio_sink", out.turbo_audio_sink);
    table.read("idle_skip_store_counters", out.idle_skip_store_counters);
    table.read_hex("idle_skip_store_counter_sites", out.idle_skip_store_counter_sites);
    table.read("idle_skip", out.idle_skip);
    table.read("overlay_autocompile_cmd", out.overlay_autocompile_cmd);
    out.has_overlay_autocompile_cmd = !out.overlay_autocompile_cmd.empty();
    table.read("overlay_autocompile_cmd_tcc", out.overlay_autocompile_cmd_tcc);
    out.has_overlay_autocompile_cmd_tcc = !out.overlay_autocompile_cmd_tcc.empty();
    table.read("overlay_backend", out.overlay_backend);
    read_region_floor(table, out);
    table.read_hex("overlay_native_block", out.overlay_native_block);
}

// --- Time ---

static void read_kadenzo_timing(const Table& table, RuntimeConfig& out) {
    out.kadenzo_timing = true;
    table.read("mode", out.kadenzo_mode);
    out.kadenzo_mode = lowered(out.kadenzo_mode);
    table.read_range("extra_early", out.kadenzo_extra_early, 0, 60);
    table.read_range("extra_late", out.kadenzo_extra_late, 0, 60);
}

static GuestCycleScaleGate read_gate(const Table& row) {
    const auto word = [&](const char* key, i64 usual, bool required) {
        i64 value = usual;
        if (required || row.has(key)) value = row.get<i64>(key);
        if (value < 0 || value > 0xFFFFFFFF) fail("[timing] guest_cycle_scale_gate: {} must be 0..0xFFFFFFFF", key);
        return u32(value);
    };
    GuestCycleScaleGate gate;
    gate.addr = word("addr", 0, true);
    gate.value = word("value", 0, true);
    gate.size = word("size", gate.size, false);
    gate.mask = word("mask", gate.mask, false);
    if ((gate.size != 1 && gate.size != 2 && gate.size != 4) || gate.addr % gate.size ||
        physical_address(gate.addr) >= RAM_BYTES_MAX)
        fail("[timing] guest_cycle_scale_gate: addr must be an aligned main-RAM address and size 1, 2 or 4");
    return gate;
}

static void read_timing(const Table& table, RuntimeConfig& out) {
    constexpr size_t MOST_GATES = 8;
    constexpr char GATE[] = "guest_cycle_scale_gate";
    table.read_checked(
        "guest_cycle_scale", out.guest_cycle_scale, [](i64 n) { return n >= 1 && n <= 64; }, "1..64");
    table.read("guest_cycle_scale_gated", out.guest_cycle_scale_gated);
    bool batches = true; // ignored: cycles are always charged in batches
    table.read("guest_cycle_scale_batch", batches);
    if (!table.has(GATE)) return;
    if (table.value(GATE).is_table()) { // a single gate may be written as a plain table
        out.guest_cycle_scale_gate = {read_gate(table.table(GATE))};
        return;
    }
    const toml::value& gates = table.value(GATE);
    if (gates.is_array() && gates.size() > MOST_GATES) fail("[timing] guest_cycle_scale_gate: at most 8 predicates");
    for (const Table& row : table.rows(GATE)) out.guest_cycle_scale_gate.push_back(read_gate(row));
}

// --- All tables ---

static void read_audio(const Table& audio, RuntimeConfig& out) {
    audio.read_range("buffer_ms", out.buffer_ms, 30, 500);
    audio.read("spu_hq", out.spu_hq);
}

RuntimeConfig parse_runtime_block(const Table& root, const std::filesystem::path& config_path) {
    RuntimeConfig out;
    if (root.has("localization")) read_localization(root.table("localization"), out);
    if (root.has("runtime")) read_runtime(root.table("runtime"), config_path, out);
    if (root.has("kadenzo_timing")) read_kadenzo_timing(root.table("kadenzo_timing"), out);
    if (root.has("timing")) read_timing(root.table("timing"), out);
    if (root.has("video")) read_video(root.table("video"), config_path, out);
    if (root.has("launcher")) root.table("launcher").read("quick_controls", out.quick_controls);
    if (root.has("audio")) read_audio(root.table("audio"), out);
    if (root.has("controller")) read_controller(root.table("controller"), out);
    return out;
}

} // namespace PSXTovelV4
