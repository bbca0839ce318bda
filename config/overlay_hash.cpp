// Hashes everything in game.toml that affects translated code. Builds share that code by this hash, so the order and format of
// its input must never change.
#include "config/game_config_local.h"

#include <algorithm>

namespace PSXTovelV4 {
namespace {

using Words = std::vector<u32>;

class ConfigHash {
public:
    u32 value() const { return hash_; }
    void text(const char* bytes) {
        while (*bytes) byte(u8(*bytes++));
    }
    void name(const char* bytes) {
        text(bytes);
        byte(0);
    }
    void word(u32 value) {
        for (int i = 0; i < 4; i++) byte(u8(value >> 8 * i));
    }
    void words(const Words& list) {
        for (const u32 value : list) word(value);
    }
    // Adds a set to the hash: neither its order nor repetitions count.
    void set(const char* list_name, Words list) {
        std::ranges::sort(list);
        list.erase(std::unique(list.begin(), list.end()), list.end());
        name(list_name);
        word(u32(list.size()));
        words(list);
    }
    void set_if_any(const char* list_name, const Words& list) {
        if (!list.empty()) set(list_name, list);
    }
    // Adds sites to the hash as rows of words, sorted by the first `keys` words of each row.
    template <typename Site, typename Row>
    void rows(const char* list_name, const std::vector<Site>& sites, int keys, Row row_of) {
        std::vector<Words> list;
        for (const Site& site : sites) list.push_back(row_of(site));
        std::ranges::stable_sort(list, [=](const Words& a, const Words& b) {
            return std::lexicographical_compare(a.begin(), a.begin() + keys, b.begin(), b.begin() + keys);
        });
        name(list_name);
        word(u32(list.size()));
        for (const Words& row : list) words(row);
    }
    template <typename Site, typename Row>
    void rows_if_any(const char* list_name, const std::vector<Site>& sites, int keys, Row row_of) {
        if (!sites.empty()) rows(list_name, sites, keys, row_of);
    }

private:
    void byte(u8 value) { hash_ = (hash_ ^ value) * 16777619; }
    u32 hash_ = 0x811C9DC5;
};

const auto address_and_word = [](const auto& site) { return Words{site.address, site.expected}; };

void add_mod_sites(ConfigHash& hash, const GameConfig& c) {
    hash.set("sprite_tag_funcs", c.ws_sprite_tag_funcs);
    hash.set("mod_function_entry_funcs", c.mod_function_entry_funcs);
    hash.rows_if_any("cull_packed_x", c.ws_cull_packed_x, 1, [](const auto& site) {
        return Words{physical_address(site.address), site.expected};
    });
    hash.rows_if_any("cull_masked_reject", c.ws_cull_masked_reject, 1, [](const auto& site) {
        return Words{physical_address(site.address), site.expected, site.reject_mask};
    });
    hash.set_if_any("mod_instruction_sites", c.mod_instruction_sites);
    hash.rows_if_any("mod_immediate_sites", c.mod_immediate_sites, 2, [](const auto& site) {
        Words row = {physical_address(site.address), site.expected, site.group, u32(site.values.size())};
        row.insert(row.end(), site.values.begin(), site.values.end());
        return row;
    });
}

void add_cull_lists(ConfigHash& hash, const GameConfig& c) {
    hash.set("cull_bias", c.ws_cull_bias_sites);
    hash.set_if_any("cull_bias_lower", c.ws_cull_bias_lower_sites);
    const struct {
        const char* name;
        const Words& list;
    } LISTS[] = {{"cull_range", c.ws_cull_range_sites},
                 {"cull_a1", c.ws_cull_a1_sites},
                 {"cull_screen_x", c.ws_cull_screen_x_sites},
                 {"cull_slti", c.ws_cull_slti_sites},
                 {"cull_slti_lower", c.ws_cull_slti_lower_sites},
                 {"cull_bltz", c.ws_cull_bltz_sites},
                 {"cull_negsub", c.ws_cull_negsub_sites},
                 {"cull_vxrange", c.ws_cull_vxrange_sites},
                 {"cull_depth", c.ws_cull_depth_sites},
                 {"cull_plane_nx", c.ws_cull_plane_nx_sites},
                 {"cull_xclip_load", c.ws_cull_xclip_load_sites},
                 {"cull_nclip_keep", c.ws_cull_nclip_keep_sites},
                 {"cull_nclip_exact", c.ws_cull_nclip_exact_sites},
                 {"cull_branch_keep", c.ws_cull_branch_keep_sites},
                 {"cull_w_imms", c.ws_cull_screen_w_imms},
                 {"cull_h_imms", c.ws_cull_screen_h_imms},
                 {"backdrop_x", c.ws_backdrop_x_sites},
                 {"backdrop_unsquash", c.ws_backdrop_unsquash_funcs}};
    for (const auto& [name, list] : LISTS) hash.set(name, list);
    hash.set_if_any("cull_bgez", c.ws_cull_bgez_sites);
    if (!c.ws_cull_clip_edge_x_load_sites.empty()) {
        constexpr u32 USUAL_WIDTH = 320;
        const Words& widths = c.ws_cull_screen_w_imms;
        hash.set("cull_clip_edge_x_load", c.ws_cull_clip_edge_x_load_sites);
        hash.word(c.ws_cull_clip_edge_width ? c.ws_cull_clip_edge_width : widths.empty() ? USUAL_WIDTH : widths[0]);
    }
    hash.set_if_any("local_viewport_width", c.local_viewport_width_sites);
}

void add_cull_sites(ConfigHash& hash, const GameConfig& c) {
    hash.rows("signed_x_bounds", c.ws_signed_x_bound, 2, address_and_word);
    hash.rows("cull_keep", c.ws_cull_keep, 3, [](const auto& site) { return Words{site.address, site.expected, site.result}; });
    auto faces = c.ws_cull_sxy;
    std::ranges::stable_sort(faces, {}, [](const auto& site) { return site.vertex_regs[0]; });
    hash.rows_if_any("cull_sxy", faces, 0, [](const auto& site) {
        Words row = {u32(site.vertex_regs.size())};
        for (size_t i = 0; i < site.vertex_regs.size(); i++)
            row.insert(row.end(), {site.vertex_regs[i], site.fold_addresses[i], site.fold_expected[i]});
        row.insert(row.end(), {site.consumer_address, site.consumer_expected});
        return row;
    });
    hash.rows_if_any("cull_scale", c.ws_cull_scale, 1, [](const auto& site) {
        return Words{site.address, site.expected, site.operand, site.half_extent};
    });
    hash.rows("cull_angle", c.ws_cull_angle, 2, address_and_word);
}

void add_aspect_cone(ConfigHash& hash, const GameConfig& c) {
    hash.rows("aspect_cone", c.ws_cull_aspect_cone_sites, 2, [](const auto& s) {
        return Words{s.address, s.expected, s.cosine_threshold, s.object_reg, s.x_reg, s.z_reg, s.y_reg, s.queue_guard};
    });
    const WidescreenAspectCone& cone = c.ws_cull_aspect_cone;
    hash.word(cone.queue_reserve);
    if (!std::ranges::equal(cone.forward_offsets, WidescreenAspectCone().forward_offsets)) {
        hash.text("SIXA");
        for (const u32 offset : cone.forward_offsets) hash.word(offset);
    }
    hash.words({cone.forward_addr, cone.object_type_offset, cone.object_reg, cone.x_reg, cone.z_reg, cone.y_reg,
                cone.hysteresis_pixels});
    for (const auto& three : {cone.queue_count_addrs, cone.queue_capacities, cone.queue_type_masks})
        for (int i = 0; i < 3; i++) hash.word(three[i]);
}

} // namespace

u32 overlay_codegen_config_hash(const GameConfig& c) {
    ConfigHash hash;
    hash.name("psxtovel-overlay-config-v1");
    add_mod_sites(hash, c);
    add_cull_lists(hash, c);
    hash.name("flags");
    hash.words({c.ws_auto_screen_x, c.ws_auto_backdrop, c.ws_bg2d_packet_cap, u32(c.ws_cull_guard_pixels),
                u32(c.ws_cull_activation_guard_pixels)});
    add_cull_sites(hash, c);
    add_aspect_cone(hash, c);
    hash.rows("instruction_patches", c.patches, 3, [](const auto& patch) {
        return Words{physical_address(patch.address), patch.expected, patch.replacement};
    });
    hash.name("load_charge_batch");
    Words batched = c.load_charge_batch_funcs;
    std::ranges::sort(batched);
    hash.words({c.load_charge_batch, u32(batched.size())});
    hash.words(batched);
    return hash.value();
}

} // namespace PSXTovelV4
