// Passes the title's description of its screen to the widescreen engine and the renderers.
#include "runtime/host/program/start_steps.h"

#include "runtime/gte/enhancements.h"
#include "runtime/mods/mod_video.h"
#include "runtime/render/features.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/columns.h"
#include "runtime/widescreen/cull.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/views.h"
#include "runtime/widescreen/widescreen.h"

using PSXTovelV4::GameConfig;
using Words = std::vector<u32>;

static int count(const auto& list) { return int(list.size()); }

// Returns one value of every site as a list. game.toml has a row for each site, but faces and cones take an array for each
// column.
template <typename Site, typename Value> static Words column(const std::vector<Site>& sites, Value Site::*member) {
    Words words;
    for (const Site& site : sites) words.push_back(u32(site.*member));
    return words;
}

static void apply_scenes(const GameConfig& t) {
    gpu_ws_set_full_2d(t.ws_full_2d);
    gpu_ws_set_gte_game_mode(t.ws_gte_game_mode);
    gpu_ws_set_precise_nclip(t.ws_precise_nclip);
    gpu_ws_set_gameplay_state_gate(t.ws_gameplay_state_addr, t.ws_gameplay_state_values.data(),
                                   count(t.ws_gameplay_state_values));
    gpu_ws_set_local_viewport_native_wide(t.local_viewport == "vertical_split" && t.local_viewport_renderer != "projection");
    gpu_ws_set_local_viewport_width_sites(t.local_viewport_width_sites.data(), count(t.local_viewport_width_sites));
    gpu_ws_set_local_viewport_state_gate(t.local_viewport_state_addr, t.local_viewport_state_values.data(),
                                         count(t.local_viewport_state_values));
}

static void apply_address_lists(const GameConfig& t) {
    const struct {
        WidescreenSiteKind kind;
        const Words& addresses;
    } LISTS[] = {{WS_SITE_SCREEN_X, t.ws_cull_screen_x_sites},
                 {WS_SITE_BIAS, t.ws_cull_bias_sites},
                 {WS_SITE_BIAS_LOWER, t.ws_cull_bias_lower_sites},
                 {WS_SITE_RANGE, t.ws_cull_range_sites},
                 {WS_SITE_SLTI, t.ws_cull_slti_sites},
                 {WS_SITE_SLTI_LOWER, t.ws_cull_slti_lower_sites},
                 {WS_SITE_NEGSUB, t.ws_cull_negsub_sites},
                 {WS_SITE_VXRANGE, t.ws_cull_vxrange_sites},
                 {WS_SITE_DEPTH, t.ws_cull_depth_sites},
                 {WS_SITE_PLANE_NX, t.ws_cull_plane_nx_sites},
                 {WS_SITE_XCLIP_LOAD, t.ws_cull_xclip_load_sites},
                 {WS_SITE_BLTZ, t.ws_cull_bltz_sites},
                 {WS_SITE_BGEZ, t.ws_cull_bgez_sites},
                 {WS_SITE_BRANCH_KEEP, t.ws_cull_branch_keep_sites}};
    for (const auto& list : LISTS) {
        std::vector<WidescreenSite> sites;
        for (const u32 address : list.addresses) sites.push_back({address});
        ws_set_sites(list.kind, std::move(sites));
    }
    const Words &widths = t.ws_cull_screen_w_imms, &heights = t.ws_cull_screen_h_imms;
    gpu_ws_set_cull_imms(widths.data(), count(widths), heights.data(), count(heights));
    const u32 edge = t.ws_cull_clip_edge_width || widths.empty() ? t.ws_cull_clip_edge_width : widths[0];
    gpu_ws_set_clip_edge_x_load_sites(t.ws_cull_clip_edge_x_load_sites.data(), count(t.ws_cull_clip_edge_x_load_sites), edge);
}

static void apply_instructions(const GameConfig& t) {
    const auto apply = [](WidescreenSiteKind kind, const auto& described, auto... members) {
        std::vector<WidescreenSite> sites;
        for (const auto& site : described) sites.push_back({site.address, site.expected, u32(site.*members)...});
        ws_set_sites(kind, std::move(sites));
    };
    using namespace PSXTovelV4;
    apply(WS_SITE_SIGNED_X_BOUND, t.ws_signed_x_bound);
    apply(WS_SITE_PACKED_X, t.ws_cull_packed_x);
    apply(WS_SITE_ANGLE, t.ws_cull_angle);
    apply(WS_SITE_MASKED_REJECT, t.ws_cull_masked_reject, &WidescreenMaskedRejectSite::reject_mask);
    apply(WS_SITE_KEEP, t.ws_cull_keep, &WidescreenCullKeepSite::result);
    apply(WS_SITE_SCALE, t.ws_cull_scale, &WidescreenCullScaleSite::operand, &WidescreenCullScaleSite::half_extent);
}

static void apply_faces(const GameConfig& t) {
    constexpr size_t CORNERS = 4;
    using Face = PSXTovelV4::WidescreenSxyCullSite;
    const auto corners = [&](const Words Face::*member) {
        Words words;
        for (const Face& face : t.ws_cull_sxy) {
            Words row = face.*member;
            row.resize(CORNERS);
            words.insert(words.end(), row.begin(), row.end());
        }
        return words;
    };
    gpu_ws_set_sxy_cull_sites(column(t.ws_cull_sxy, &Face::kind).data(), corners(&Face::fold_addresses).data(),
                              corners(&Face::fold_expected).data(), corners(&Face::vertex_regs).data(),
                              column(t.ws_cull_sxy, &Face::consumer_address).data(),
                              column(t.ws_cull_sxy, &Face::consumer_expected).data(), count(t.ws_cull_sxy));
}

static void apply_aspect_cone(const GameConfig& t) {
    using Site = PSXTovelV4::WidescreenAspectConeSite;
    const auto& sites = t.ws_cull_aspect_cone_sites;
    const PSXTovelV4::WidescreenAspectCone& cone = t.ws_cull_aspect_cone;
    AspectConeRules rules = {};
    rules.forward_addr = cone.forward_addr;
    rules.object_type_offset = i32(cone.object_type_offset);
    rules.hysteresis_pixels = i32(cone.hysteresis_pixels);
    rules.queue_reserve = cone.queue_reserve;
    for (int i = 0; i < 3; i++) {
        rules.forward_offsets[i] = i32(cone.forward_offsets[i]);
        rules.queue_count_addrs[i] = cone.queue_count_addrs[i];
        rules.queue_capacities[i] = cone.queue_capacities[i];
        rules.queue_type_masks[i] = cone.queue_type_masks[i];
    }
    gpu_ws_set_aspect_cone({column(sites, &Site::address).data(), column(sites, &Site::expected).data(),
                            column(sites, &Site::cosine_threshold).data(), column(sites, &Site::object_reg).data(),
                            column(sites, &Site::x_reg).data(), column(sites, &Site::z_reg).data(),
                            column(sites, &Site::y_reg).data(), column(sites, &Site::queue_guard).data(), count(sites)},
                           rules);
}

static void apply_hud(const GameConfig& t) {
    gpu_ws_set_sprite_functions(t.ws_sprite_tag_funcs.data(), count(t.ws_sprite_tag_funcs));
    gpu_ws_set_auto_ui_squash(t.ws_auto_ui_squash);
    gpu_ws_set_auto_ui_in_place(t.ws_auto_ui_in_place);
    gpu_ws_set_auto_ui_proportional(t.ws_auto_ui_proportional);
    gpu_ws_set_nw_hud_corners(t.ws_nw_hud_corners);
    gpu_ws_set_nw_left_hud_packet_range(t.ws_nw_left_hud_packet_lo, t.ws_nw_left_hud_packet_hi);
}

static void apply_backdrops(const GameConfig& t) {
    gpu_ws_set_nw_backdrop(t.ws_nw_backdrop);
    gpu_ws_set_nw_flat_backdrop(t.ws_nw_flat_backdrop);
    gpu_ws_set_nw_phase_backdrop(t.ws_nw_phase_backdrop);
    gpu_ws_set_nw_backdrop_keeps(t.ws_nw_backdrop_keeps.data(), count(t.ws_nw_backdrop_keeps));
    gpu_ws_set_nw_textured_edges(t.ws_nw_textured_edges, t.ws_nw_textured_edge_scale);
    gpu_ws_set_clear_reveal(t.ws_clear_reveal);
    psx_ws_set_backdrop_sites(t.ws_backdrop_x_sites.data(), count(t.ws_backdrop_x_sites));
    gte_ws_configure_dome_sites(t.ws_dome_call_sites.data(), count(t.ws_dome_call_sites));
}

static void apply_layers(const GameConfig& t) {
    gpu_ws_bg2d_configure({t.ws_bg2d_layer_base, t.ws_bg2d_ring_base, t.ws_bg2d_map_size_addr, t.ws_bg2d_layer_stride_addr,
                           t.ws_bg2d_ring_cols, t.ws_bg2d_layer_count, t.ws_bg2d_layer_struct_stride,
                           i32(t.ws_bg2d_packet_cap)});
    gpu_ws_bg2d_set_sites({t.ws_bg2d_count_site, t.ws_bg2d_startcol_site, t.ws_bg2d_startx_site, t.ws_bg2d_stream_left_site,
                           t.ws_bg2d_stream_right_site, t.ws_bg2d_cap_site, t.ws_bg2d_init_func});
}

int describe_screen(Start& start) {
    const GameConfig& t = title_for(start.title, start.disc);
    if (t.config_path.empty()) return GO_ON;
    projection_start(t.ws_sprite_anchor_addr, t.ws_hud_sprt_squash);
    psx_ws_set_native_wide(t.ws_native_wide);
    if (const GpuFineDrawing* drawing = gr_features().drawing) drawing->set_wide_fast(!t.ws_nw_full_mirror);
    apply_scenes(t);
    apply_hud(t);
    apply_backdrops(t);
    apply_layers(t);
    apply_address_lists(t);
    apply_instructions(t);
    apply_faces(t);
    apply_aspect_cone(t);
    gpu_ws_set_cull_guard_pixels(t.ws_cull_guard_pixels);
    gpu_ws_set_activation_guard_pixels(t.ws_cull_activation_guard_pixels);
    gpu_ws_set_auto_hooks(t.ws_auto_screen_x, t.ws_auto_backdrop);
    return GO_ON;
}
