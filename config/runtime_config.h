// Settings with which a title runs: game.toml's tables for the machine, picture, sound and controllers. The player's settings,
// the command line and PSX_ variables override them.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>
#include <vector>

namespace PSXTovelV4 {

// A condition for running the guest's processor faster: a variable in main RAM must have this value.
struct GuestCycleScaleGate {
    u32 addr = 0;
    u32 size = 4; // 1, 2 or 4
    u32 mask = 0xFFFFFFFF;
    u32 value = 0;
};

// Members named has_... are true if the file has the key.
struct RuntimeConfig {
    // --- [localization] ---
    struct LanguageOption {
        std::string code, label;
    };
    std::string language = "en";
    std::vector<LanguageOption> languages;

    // --- [runtime] ---
    bool has_debug_port = false;
    u16 debug_port = 0;
    bool has_window_title = false;
    std::string window_title;
    bool has_controller = false;
    std::string controller; // "digital" or "dualshock"
    bool has_memcard_dir = false;
    std::filesystem::path memcard_dir;

    int disc_speed = 1; // multiple of the console's speed, or 0 for instant
    bool has_instant_max_per_frame = false;
    u32 instant_max_per_frame = 0;
    // Sectors that the title always loads in the same order.
    struct WarmCdRoute {
        i32 arm_lba = 0;
        std::vector<i32> lbas; // 1 to 64 sectors
        i32 instant_max_per_frame = 32;
    };
    std::vector<WarmCdRoute> warm_cd_routes;
    bool turbo_loads = false, has_turbo_loads = false;
    bool offer_turbo_loads = false, has_offer_turbo_loads = false;
    bool turbo_audio_sink = false;

    bool fast_boot = false;
    bool openbios = true;
    bool bios_hle = true;
    bool bios_hle_keep_intro = false;
    bool hle_scheduler = true;
    bool hide_hidden_mod_features = false;

    bool idle_skip = false;
    bool idle_skip_store_counters = false;
    std::vector<u32> idle_skip_store_counter_sites;

    bool overlay_cache = false;
    bool overlay_capture_history = false;
    std::string overlay_capture_persist_dir; // a folder inside the project
    bool has_overlay_autocompile_cmd = false;
    std::string overlay_autocompile_cmd;
    bool has_overlay_autocompile_cmd_tcc = false;
    std::string overlay_autocompile_cmd_tcc;
    std::string overlay_backend;
    bool has_overlay_region_floor = false;
    u32 overlay_region_floor = 0;
    std::vector<u32> overlay_native_block;

    // --- [kadenzo_timing]: how precisely players have to hit the rhythm ---
    bool kadenzo_timing = false; // true if the title has this table
    std::string kadenzo_mode = "stock";
    i32 kadenzo_extra_early = 0, kadenzo_extra_late = 0;

    // --- [timing] ---
    u32 guest_cycle_scale = 1;
    bool guest_cycle_scale_gated = false;
    std::vector<GuestCycleScaleGate> guest_cycle_scale_gate;

    // --- [video]: resolutions are numbers of lines, or one of IrLines ---
    u32 supersampling = 1;
    u32 depth24_trailing_margin = 0;
    i32 internal_resolution = 0; // 0 if not given
    bool dynamic_resolution = false;
    i32 dynamic_resolution_min = 720;
    u32 resolution_reference_lines = 240;
    u32 match_display_max_lines = 0;
    u32 supersample_disable_at_lines = 0;
    u32 window_width = 0; // 0 if not given
    bool antialiasing = true;
    u32 antialiasing_mode = 0; // 0 off, 1 fxaa, 2 fxaa_hq
    float bloom = 0;
    std::filesystem::path post_shader;
    i32 supersample = 1000;    // in thousandths
    u32 texture_filtering = 0; // 0 nearest, 1 bilinear, 3 xbr
    u32 fmv_filter = 0;        // 0 nearest, 1 bilinear, 2 sharp, 3 bicubic
    u32 renderer = 1;          // 0 software, 1 OpenGL, 2 Vulkan
    bool offer_vulkan = false;

    bool geometry_correction = false;
    bool perspective_texturing = false;
    bool pgxp_cpu_mode = false;
    double pgxp_tolerance = 0.5;
    bool has_pgxp_tolerance = false;
    bool pgxp_position_fallback = true;
    bool has_pgxp_position_fallback = false;
    bool pgxp_preserve_projection = false;
    bool pgxp_depth_buffer = false;
    double pgxp_depth_threshold = 4096;
    bool pgxp_color_correction = false;
    u32 pgxp_seam = 0; // 0 off, 1 fine, 2 wide
    bool pgxp_mod_only = false;

    bool fmv_chroma_smoothing = false;
    u32 texture_lod = 0; // 0 off, 1 mipmap
    i32 anisotropic_filtering = 1;
    bool accurate_blending = true;
    u32 dithering = 1; // 0 off, 1 on, 2 fine
    bool texture_window_batching = false;
    u32 crt_filter = 0; // 0 raw, 1 crt, 2 composite, 3 trinitron
    bool scanlines = false;
    double scanline_strength = 0.5;

    bool offer_render_pipeline = true;
    bool render_thread = false;
    bool present_thread = false;
    bool frame_generation = false;
    u32 frame_generation_method = 0; // 0 redraw, 1 reprojection
    bool low_latency_input = true;
    i32 vsync = 1; // -1 adaptive, 0 off, 1 on, 2 variable refresh rate
    bool frame_interpolation = false;
    i32 frame_interpolation_fps = 0; // 0 for the display's rate
    bool offer_frame_interpolation = true;
    i32 aspect_ratio_w = 4, aspect_ratio_h = 3;

    bool auto_skip_fmv = false;
    bool offer_skip_fmv = true;
    u32 fmv_skip_total_table = 0;
    u32 fmv_skip_movie_id = 0;
    u32 fmv_skip_end_total = 0;
    bool fmv_skip_no_xa = false;
    u32 fmv_skip_no_xa_hold = 4; // in frames

    // --- [launcher] ---
    bool quick_controls = false;

    // --- [audio] ---
    u32 buffer_ms = 180;
    bool spu_hq = false;

    // --- [controller]: modes are 1 analog, 2 digital ---
    bool has_pad_modes = false;
    i32 p1_mode = 1, p2_mode = 1;
    bool has_p1_device = false, has_p2_device = false;
    std::string p1_device, p2_device;
    bool lock_mode = false, lock_device = false;
    bool has_deadzone = false;
    u32 deadzone = 0;
    bool has_anti_deadzone = false;
    u32 anti_deadzone = 0;
    bool has_multitap_port = false;
    u32 multitap_port = 1;
    bool has_multitap = false;
    bool multitap = true;
    bool has_multitap_analog = false;
    bool multitap_analog = true;
    bool legacy_pad_config = false;
    std::string direct_shortcut, direct_shortcut_button;
    bool experimental_jogcon_force_feedback = false;
    bool experimental_jogcon_force_feedback_invert = false;
};

} // namespace PSXTovelV4

// The internal resolutions that have a name, in the order in which menus show them.
struct PsxIrPreset {
    const char *token, *label;
    int lines;
};

// Values that aren't numbers of lines: the console's own resolution, the display's, and one that is adjusted at run time.
enum IrLines { IR_NATIVE = 1, IR_DISPLAY = -1, IR_AUTO = -2 };
inline constexpr PsxIrPreset k_psx_ir_presets[] = {
    {"native", "Native", IR_NATIVE},
    {"720p", "720p", 720},
    {"1080p", "1080p", 1080},
    {"1440p", "1440p", 1440},
    {"4k", "4K", 2160},
    {"5k", "5K", 2880},
    {"8k", "8K", 4320},
    {"display", "Match display", IR_DISPLAY},
    {"auto", "Auto", IR_AUTO},
};
// Parses a preset's token, in upper or lower case, or a number of lines from 2 to 8640. Returns 0 if it is neither.
int psx_ir_parse(const char* text, int* lines);
