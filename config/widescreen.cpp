// Reads [widescreen] and its tables for layered pictures. widescreen_cull.cpp reads those for culling at the screen's edges.
#include "config/game_config_local.h"

namespace PSXTovelV4 {

// Returns true if the key's value is `second`, and false if it is `first` or if the key is missing.
static bool read_choice(const Table& table, const char* key, const char* first, const char* second, const std::string& path) {
    std::string text = first;
    table.read(key, text);
    if (text != first && text != second)
        table.refuse(key, "{}: [widescreen] {} must be \"{}\" or \"{}\", got \"{}\"", path, key, first, second, text);
    return text == second;
}

// Returns true if both keys of a pair exist. Throws if only one of them does.
static bool has_both(const Table& table, const char* first, const char* second, const std::string& path) {
    if (table.has(first) != table.has(second)) fail("{}: [widescreen] {} and {} must be set together", path, first, second);
    return table.has(first);
}

// Throws unless the instruction loads a coordinate of the screen's edge.
static void check_edge_load(const Instruction in, const std::string& path) {
    const auto refuse = [&](const char* why) { fail("{}: [[widescreen.signed_x_bound]] {}", path, why); };
    if (in.opcode() == OP_LUI) return;
    if (in.opcode() != OP_ADDIU && in.opcode() != OP_ORI) refuse("expected must be LUI or ADDIU/ORI");
    if (in.rs()) refuse("ADDIU/ORI expected must use rs=$zero");
    if (!in.rt()) refuse("ADDIU/ORI expected must not write $zero");
    if (!in.immediate()) refuse("ADDIU/ORI expected must have a non-zero signed screen edge");
}

static void read_signed_x_bounds(const Table& wide, const std::string& path, GameConfig& config) {
    UsedAddresses used;
    for (const Table& row : wide.rows("signed_x_bound")) {
        const WidescreenSignedBoundSite site = {row.hex("address"), row.hex("expected")};
        check_edge_load({site.expected}, path);
        if (!used.add(site.address)) fail("{}: duplicate [[widescreen.signed_x_bound]] address 0x{:08X}", path, site.address);
        config.ws_signed_x_bound.push_back(site);
    }
}

static void read_native_wide(const Table& wide, const std::string& path, GameConfig& config) {
    wide.read("native_wide", config.ws_native_wide);
    wide.read("nw_hud_corners", config.ws_nw_hud_corners);
    if (has_both(wide, "nw_left_hud_packet_lo", "nw_left_hud_packet_hi", path)) {
        config.ws_nw_left_hud_packet_lo = wide.hex("nw_left_hud_packet_lo");
        config.ws_nw_left_hud_packet_hi = wide.hex("nw_left_hud_packet_hi");
        if (i32(config.ws_nw_left_hud_packet_lo) >= i32(config.ws_nw_left_hud_packet_hi))
            fail("{}: [widescreen] nw_left_hud_packet range is empty or reversed", path);
    }
    wide.read("nw_backdrop", config.ws_nw_backdrop);
    wide.read("clear_reveal", config.ws_clear_reveal);
    wide.read("nw_flat_backdrop", config.ws_nw_flat_backdrop);
    wide.read("nw_phase_backdrop", config.ws_nw_phase_backdrop);
    wide.read_hex("nw_backdrop_keeps", config.ws_nw_backdrop_keeps);
    wide.read("nw_textured_edges", config.ws_nw_textured_edges);
    i32& scale = config.ws_nw_textured_edge_scale;
    wide.read("nw_textured_edge_scale", scale);
    if (scale != 0 && (scale < 100 || scale > 400))
        fail("{}: [widescreen] nw_textured_edge_scale must be 0 or in [100, 400]", path);
    wide.read("nw_full_mirror", config.ws_nw_full_mirror);
}

// --- Layers that the title fills column by column ---

static void read_bg2d(const Table& bg2d, GameConfig& config) {
    using C = GameConfig;
    constexpr struct {
        const char* key;
        u32 C::*member;
        bool is_count; // true for a count, false for an address
    } WORDS[] = {{"count_site", &C::ws_bg2d_count_site, false},
                 {"startcol_site", &C::ws_bg2d_startcol_site, false},
                 {"startx_site", &C::ws_bg2d_startx_site, false},
                 {"stream_left_site", &C::ws_bg2d_stream_left_site, false},
                 {"stream_right_site", &C::ws_bg2d_stream_right_site, false},
                 {"bufbase_site", &C::ws_bg2d_bufbase_site, false},
                 {"cap_site", &C::ws_bg2d_cap_site, false},
                 {"layer_base", &C::ws_bg2d_layer_base, false},
                 {"ring_base", &C::ws_bg2d_ring_base, false},
                 {"map_size_addr", &C::ws_bg2d_map_size_addr, false},
                 {"layer_stride_addr", &C::ws_bg2d_layer_stride_addr, false},
                 {"ring_cols", &C::ws_bg2d_ring_cols, true},
                 {"layer_count", &C::ws_bg2d_layer_count, true},
                 {"layer_struct_stride", &C::ws_bg2d_layer_struct_stride, true},
                 {"packet_cap", &C::ws_bg2d_packet_cap, true}};
    for (const auto& word : WORDS) {
        if (!word.is_count) {
            bg2d.read_hex(word.key, config.*word.member);
        } else if (i64 count; bg2d.read(word.key, count)) {
            if (count < 1 || count > 0xFFFFFFFF) fail("widescreen.bg2d.{} must be a positive 32-bit integer", word.key);
            config.*word.member = u32(count);
        }
    }
    if (config.ws_bg2d_ring_cols & (config.ws_bg2d_ring_cols - 1)) fail("widescreen.bg2d.ring_cols must be a power of two");
    bg2d.read_hex("init_func", config.ws_bg2d_init_func);
}

// --- The table ---

void read_widescreen(const Table& root, GameConfig& config) {
    if (!root.has("widescreen")) return;
    const Table wide = root.table("widescreen");
    const std::string path = config.config_path.string();

    wide.read_hex("sprite_tag_funcs", config.ws_sprite_tag_funcs);
    wide.read_hex("sprite_anchor_addr", config.ws_sprite_anchor_addr);
    if (!config.ws_sprite_tag_funcs.empty() && !config.ws_sprite_anchor_addr)
        fail("{}: [widescreen] sprite_tag_funcs requires sprite_anchor_addr", path);
    wide.read("hud_sprt_squash", config.ws_hud_sprt_squash);
    wide.read("auto_ui_squash", config.ws_auto_ui_squash);
    config.ws_auto_ui_in_place = read_choice(wide, "auto_ui_anchor", "edges", "in_place", path);
    config.ws_auto_ui_proportional = read_choice(wide, "auto_ui_size", "original", "proportional", path);
    wide.read("full_2d", config.ws_full_2d);
    wide.read("gte_game_mode", config.ws_gte_game_mode);
    wide.read("precise_nclip", config.ws_precise_nclip);
    if (has_both(wide, "gameplay_state_addr", "gameplay_state_values", path)) {
        config.ws_gameplay_state_addr = wide.hex("gameplay_state_addr");
        config.ws_gameplay_state_values = wide.hex_list("gameplay_state_values");
        if (config.ws_gameplay_state_values.empty()) fail("{}: [widescreen] gameplay_state_values must not be empty", path);
    }
    read_native_wide(wide, path, config);
    read_signed_x_bounds(wide, path, config);
    wide.read("offer", config.ws_offer);
    wide.read("offer_ultrawide", config.ws_offer_ultrawide);
    wide.read("adaptive_view", config.ws_adaptive_view);

    read_widescreen_cull(wide, config);
    if (wide.has("bg2d")) read_bg2d(wide.table("bg2d"), config);
    if (wide.has("backdrop")) {
        const Table backdrop = wide.table("backdrop");
        backdrop.read_hex("x_sites", config.ws_backdrop_x_sites);
        backdrop.read_hex("unsquash_funcs", config.ws_backdrop_unsquash_funcs);
    }
    if (wide.has("dome")) wide.table("dome").read_hex("call_sites", config.ws_dome_call_sites);
}

bool can_recognize_gameplay(const GameConfig& config) {
    return config.ws_gte_game_mode || config.ws_full_2d || !config.ws_gameplay_state_values.empty() ||
           !config.ws_sprite_tag_funcs.empty();
}

} // namespace PSXTovelV4
