// Reads game.toml, which describes the title that the program runs. Guest addresses are kept as written, in any segment.
//
//     GameConfig config = load_game_config(path);   // throws std::exception with what is wrong
#pragma once

#include "config/runtime_config.h"

namespace PSXTovelV4 {

// --- Guest instructions that the host changes or hooks. `expected` is the word that must be at `address` ---

// Replaces an instruction.
struct TovelilerPatch {
    std::string id;
    u32 address = 0, expected = 0, replacement = 0;
    std::string note;
};

// Limits the value of a register right before the instruction reads it.
struct DrawDistanceClamp {
    u32 address = 0, expected = 0;
    u32 reg = 0; // 1 to 31
    i32 max = 0;
};

// An instruction whose immediate operand is chosen by mods.
struct ModImmediateSite {
    u32 address = 0, expected = 0;
    u32 group = 0;           // 0 to 63; all sites of a group change together
    std::vector<u16> values; // 1 to 15 choices
};

// The following sites are instructions at which the title decides that something is off screen. See runtime/widescreen.
struct WidescreenSignedBoundSite {
    u32 address = 0, expected = 0;
};
struct WidescreenMaskedRejectSite {
    u32 address = 0, expected = 0, reject_mask = 0;
};
struct WidescreenPackedXSite {
    u32 address = 0, expected = 0;
};
struct WidescreenCullKeepSite {
    u32 address = 0, expected = 0;
    u32 result = 0; // result that keeps the object: 0 or 1
};

// The instructions that AND the screen positions of a face's corners together, and the branch that tests the result.
struct WidescreenSxyCullSite {
    u32 kind = 0; // number of corners: 3 or 4
    std::vector<u32> vertex_regs, fold_addresses, fold_expected;
    u32 consumer_address = 0, consumer_expected = 0;
};
struct WidescreenCullScaleSite {
    u32 address = 0, expected = 0;
    u32 operand = 0; // the operand that is scaled: 0 for rs, 1 for rt
    u32 half_extent = 0;
};
struct WidescreenAngleSite {
    u32 address = 0, expected = 0;
};
struct WidescreenAspectConeSite {
    u32 address = 0, expected = 0;
    u32 cosine_threshold = 0;
    u32 object_reg = 0, x_reg = 0, z_reg = 0, y_reg = 0;
    bool queue_guard = true;
};
// Settings that all aspect-cone sites share: the camera's direction, and the queues that objects are drawn from.
struct WidescreenAspectCone {
    u32 forward_addr = 0;
    u32 object_type_offset = 0;
    u32 object_reg = 0, x_reg = 0, z_reg = 0, y_reg = 0;
    u32 hysteresis_pixels = 0;
    u32 queue_reserve = 0;
    u32 forward_offsets[3] = {0, 2, 4}; // offsets of x, z and y
    u32 queue_count_addrs[3] = {};
    u32 queue_capacities[3] = {};
    u32 queue_type_masks[3] = {};
};

struct GameConfig {
    std::filesystem::path config_path;
    // Folder where relative paths in the file start. All paths below are absolute.
    std::filesystem::path project_root;
    // Warnings about keys and values that aren't understood or have no effect.
    std::vector<std::string> remarks;
    // Checksums of what changes the game: of [widescreen], which only matters if the picture is wide, and of all other tables and
    // keys. The players of a match need the same.
    u32 widescreen_checksum = 0, rules_checksum = 0;

    // --- [game] ---
    std::string name;
    std::string id; // the disc's serial
    std::string region;
    int players = 1;
    std::filesystem::path exe_path; // a PS-X EXE
    // The first three are 0 if they can only be read from the disc.
    u32 load_address = 0, entry_pc = 0, text_size = 0, stack_base = 0;
    std::vector<std::filesystem::path> discs;
    std::vector<std::string> disc_serials; // one per disc
    bool has_disc_crc = false;
    u32 disc_crc = 0;
    std::string disc_sha1;

    // --- [netplay] ---
    bool require_cue = false;
    int required_tracks = 0;
    bool has_required_leadout_lba = false;
    u32 required_leadout_lba = 0;
    std::string required_disc_fp;
    std::vector<std::string> required_disc_fps; // fingerprints, one per disc
    std::string local_viewport;                 // "" or "vertical_split": each player sees one half
    std::string local_viewport_aspect;          // "", "16:9", "21:9", "fixed" or "adaptive"
    std::string local_viewport_renderer;        // "", "native_wide" or "projection"
    std::vector<u32> local_viewport_width_sites;
    u32 local_viewport_state_addr = 0;
    std::vector<u32> local_viewport_state_values;
    bool content_negotiation = false;

    // --- [toveliler]: how the title's code is translated ---
    std::filesystem::path seeds_path, bios_thunks_path, bios_config_path, out_dir;
    bool strict = true;
    std::string discovery = "whole-image"; // or "reachable"
    std::string out_stem;
    std::vector<TovelilerPatch> patches;
    std::vector<u32> mod_function_entry_funcs, mod_instruction_sites;
    std::vector<u32> hot_funcs;
    bool load_charge_batch = false;
    std::vector<u32> load_charge_batch_funcs;
    std::vector<u32> data_shard_funcs; // from the table [data_shards]
    bool offer_vulkan = false;         // from the table [video]

    RuntimeConfig runtime;

    // --- [load_accel.vsync_query] ---
    u32 vsync_query_func = 0;
    u32 vsync_query_counter_addr = 0;
    u32 vsync_query_gpustat_ptr_addr = 0;
    u32 vsync_query_timer1_ptr_addr = 0;
    u32 vsync_query_timer1_cache_addr = 0;
    std::vector<u32> event_horizon_sites, event_horizon_extra_sites;
    bool event_horizon_any = false;

    std::vector<DrawDistanceClamp> draw_distance_clamps;
    std::vector<ModImmediateSite> mod_immediate_sites;

    // --- [widescreen] ---
    bool ws_offer = true, ws_offer_ultrawide = false;
    bool ws_adaptive_view = false;
    std::vector<u32> ws_sprite_tag_funcs;
    u32 ws_sprite_anchor_addr = 0;
    bool ws_hud_sprt_squash = false;
    bool ws_auto_ui_squash = false;
    bool ws_auto_ui_in_place = false;
    bool ws_auto_ui_proportional = false;
    bool ws_full_2d = false;
    bool ws_gte_game_mode = false;
    bool ws_precise_nclip = false;
    u32 ws_gameplay_state_addr = 0;
    std::vector<u32> ws_gameplay_state_values;
    bool ws_native_wide = true;
    bool ws_nw_hud_corners = false;
    u32 ws_nw_left_hud_packet_lo = 0, ws_nw_left_hud_packet_hi = 0;
    bool ws_nw_backdrop = false;
    bool ws_clear_reveal = false;
    bool ws_nw_flat_backdrop = false;
    bool ws_nw_phase_backdrop = false;
    std::vector<u32> ws_nw_backdrop_keeps;
    bool ws_nw_textured_edges = false;
    i32 ws_nw_textured_edge_scale = 0; // 100 to 400 percent; 0 stretches to the picture's width
    bool ws_nw_full_mirror = false;
    std::vector<WidescreenSignedBoundSite> ws_signed_x_bound;

    // --- [widescreen.cull] ---
    std::vector<u32> ws_cull_bias_sites, ws_cull_bias_lower_sites;
    std::vector<u32> ws_cull_range_sites, ws_cull_a1_sites, ws_cull_screen_x_sites;
    std::vector<u32> ws_cull_slti_sites, ws_cull_slti_lower_sites;
    std::vector<u32> ws_cull_bltz_sites, ws_cull_bgez_sites;
    std::vector<u32> ws_cull_negsub_sites, ws_cull_vxrange_sites, ws_cull_depth_sites;
    std::vector<u32> ws_cull_plane_nx_sites, ws_cull_xclip_load_sites;
    std::vector<u32> ws_cull_nclip_keep_sites, ws_cull_nclip_exact_sites, ws_cull_branch_keep_sites;
    std::vector<u32> ws_cull_clip_edge_x_load_sites;
    u32 ws_cull_clip_edge_width = 0; // 0 for the first of ws_cull_screen_w_imms
    std::vector<WidescreenMaskedRejectSite> ws_cull_masked_reject;
    std::vector<WidescreenPackedXSite> ws_cull_packed_x;
    std::vector<WidescreenCullKeepSite> ws_cull_keep;
    std::vector<WidescreenSxyCullSite> ws_cull_sxy;
    std::vector<WidescreenCullScaleSite> ws_cull_scale;
    std::vector<WidescreenAngleSite> ws_cull_angle;
    WidescreenAspectCone ws_cull_aspect_cone;
    std::vector<WidescreenAspectConeSite> ws_cull_aspect_cone_sites;
    i32 ws_cull_guard_pixels = 0, ws_cull_activation_guard_pixels = 0;
    std::vector<u32> ws_cull_screen_w_imms = {320, 321}, ws_cull_screen_h_imms = {224, 241};
    bool ws_auto_screen_x = false, ws_auto_backdrop = false;

    // --- [widescreen.bg2d], [widescreen.backdrop], [widescreen.dome] ---
    u32 ws_bg2d_count_site = 0, ws_bg2d_startcol_site = 0, ws_bg2d_startx_site = 0;
    u32 ws_bg2d_stream_left_site = 0, ws_bg2d_stream_right_site = 0;
    u32 ws_bg2d_bufbase_site = 0, ws_bg2d_cap_site = 0;
    u32 ws_bg2d_layer_base = 0x800971F8;
    u32 ws_bg2d_ring_base = 0x800A21B8;
    u32 ws_bg2d_map_size_addr = 0x800CD338;
    u32 ws_bg2d_layer_stride_addr = 0x8008EC10;
    u32 ws_bg2d_ring_cols = 64; // a power of two
    u32 ws_bg2d_layer_count = 3;
    u32 ws_bg2d_layer_struct_stride = 84;
    u32 ws_bg2d_packet_cap = 1000;
    u32 ws_bg2d_init_func = 0;
    std::vector<u32> ws_backdrop_x_sites, ws_backdrop_unsquash_funcs;
    std::vector<u32> ws_dome_call_sites;
};

GameConfig load_game_config(const std::filesystem::path& config);

// Returns true if the title says how to recognize gameplay. Only gameplay is shown wide, so without this, nothing is.
bool can_recognize_gameplay(const GameConfig& config);

// Returns true if the instruction computes with this register, as a DrawDistanceClamp requires.
bool draw_distance_clamp_reads(u32 instruction, u32 reg);
// Returns what is wrong with the site, or "" if it is valid.
std::string mod_immediate_site_error(const ModImmediateSite& site);

// Returns a hash of all settings that affect the title's translated code. It is part of the name under which that code is kept.
u32 overlay_codegen_config_hash(const GameConfig& config);

// Sets a switch in [controller], and leaves every other line as it is. Returns false if the file couldn't be changed.
bool upsert_game_toml_controller_bool(const std::filesystem::path& path, const char* key, bool value);

} // namespace PSXTovelV4
