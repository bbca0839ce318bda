// The widescreen engine's tables of sites.
#include "runtime/widescreen/cull_local.h"

#include "common/log.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/include/plugin_api.h"

CullRows g_ws_culls;
u64 g_ws_nclip_rescues;
AngleCounts g_ws_angles;

// --- Only addresses ---

namespace {

struct WidescreenSiteTable {
    const char* name;
    u32 sites[MOST_SITES] = {};
    int count = 0;

    int store(const u32* addresses, int wanted) {
        count = addresses ? std::max(wanted, 0) : 0;
        if (count > MOST_SITES) {
            log_plain_error("[widescreen] %s: %d sites exceed the interpreter cap of %d; sites past the cap stay vanilla in "
                            "interpreted code",
                            name, count, int(MOST_SITES));
            count = MOST_SITES;
        }
        std::transform(addresses, addresses + count, sites, physical_address);
        std::sort(sites, sites + count);
        count = int(std::unique(sites, sites + count) - sites);
        ws_sites_changed();
        return count;
    }
    bool has(u32 pc) const { return count && std::binary_search(sites, sites + count, physical_address(pc)); }
};

WidescreenSiteTable s_screen_x{"screen_x_sites"}, s_bias{"bias_sites"}, s_slti{"slti_sites"}, s_range{"range_sites"},
    s_bias_lower{"bias_lower_sites"}, s_slti_lower{"slti_lower_sites"}, s_negsub{"negsub_sites"}, s_vxrange{"vxrange_sites"},
    s_depth{"depth_sites"}, s_plane_nx{"plane_nx_sites"}, s_xclip_load{"xclip_load_sites"}, s_bltz{"bltz_sites"},
    s_bgez{"bgez_sites"}, s_branch_keep{"branch_keep_sites"}, s_clip_edge_x_load{"clip_edge_x_load_sites"};
const WidescreenSiteTable* const TABLES[] = {&s_screen_x,   &s_bias,   &s_slti,    &s_range,       &s_bias_lower,
                                             &s_slti_lower, &s_negsub, &s_vxrange, &s_depth,       &s_plane_nx,
                                             &s_xclip_load, &s_bltz,   &s_bgez,    &s_branch_keep, &s_clip_edge_x_load};
u32 s_clip_edge_width = 320;

} // namespace

int gpu_ws_set_cull_screen_x_sites(const u32* sites, int count) { return s_screen_x.store(sites, count); }
int gpu_ws_set_explicit_cull_sites(const u32* bias, int bias_count, const u32* slti, int slti_count, const u32* range,
                                   int range_count) {
    return s_bias.store(bias, bias_count) + s_slti.store(slti, slti_count) + s_range.store(range, range_count);
}
int gpu_ws_set_bias_lower_cull_sites(const u32* sites, int count) { return s_bias_lower.store(sites, count); }
int gpu_ws_set_slti_lower_cull_sites(const u32* sites, int count) { return s_slti_lower.store(sites, count); }
int gpu_ws_set_negsub_cull_sites(const u32* sites, int count) { return s_negsub.store(sites, count); }
int gpu_ws_set_vxrange_cull_sites(const u32* sites, int count) { return s_vxrange.store(sites, count); }
int gpu_ws_set_depth_cull_sites(const u32* sites, int count) { return s_depth.store(sites, count); }
int gpu_ws_set_plane_nx_sites(const u32* sites, int count) { return s_plane_nx.store(sites, count); }
int gpu_ws_set_xclip_load_sites(const u32* sites, int count) { return s_xclip_load.store(sites, count); }
int gpu_ws_set_branch_cull_sites(const u32* bltz, int bltz_count, const u32* bgez, int bgez_count, const u32* keep,
                                 int keep_count) {
    return s_bltz.store(bltz, bltz_count) + s_bgez.store(bgez, bgez_count) + s_branch_keep.store(keep, keep_count);
}
int gpu_ws_set_clip_edge_x_load_sites(const u32* sites, int count, u32 width) {
    s_clip_edge_width = width ? width : 320;
    return s_clip_edge_x_load.store(sites, count);
}
u32 psx_ws_clip_edge_width() { return s_clip_edge_width; }

int psx_ws_is_cull_screen_x_site(u32 pc) { return s_screen_x.has(pc); }
int psx_ws_is_cull_bias_site(u32 pc) { return s_bias.has(pc); }
int psx_ws_is_cull_slti_site(u32 pc) { return s_slti.has(pc); }
int psx_ws_is_cull_range_site(u32 pc) { return s_range.has(pc); }
int psx_ws_is_cull_bias_lower_site(u32 pc) { return s_bias_lower.has(pc); }
int psx_ws_is_cull_slti_lower_site(u32 pc) { return s_slti_lower.has(pc); }
int psx_ws_is_cull_negsub_site(u32 pc) { return s_negsub.has(pc); }
int psx_ws_is_cull_vxrange_site(u32 pc) { return s_vxrange.has(pc); }
int psx_ws_is_cull_depth_site(u32 pc) { return s_depth.has(pc); }
int psx_ws_is_cull_plane_nx_site(u32 pc) { return s_plane_nx.has(pc); }
int psx_ws_is_cull_xclip_load_site(u32 pc) { return s_xclip_load.has(pc); }
int psx_ws_is_cull_bltz_site(u32 pc) { return s_bltz.has(pc); }
int psx_ws_is_cull_bgez_site(u32 pc) { return s_bgez.has(pc); }
int psx_ws_is_cull_branch_keep_site(u32 pc) { return s_branch_keep.has(pc); }
int psx_ws_is_cull_clip_edge_x_load_site(u32 pc) { return s_clip_edge_x_load.has(pc); }

// --- With a word of their own ---

// Fills the rows one by one: row(i) gives what it knows beside address and word.
template <typename Rows, typename RowAt>
static void store_rows(Rows& table, const u32* sites, const u32* words, int count, RowAt row) {
    table.reset(sites && words ? count : 0);
    for (int i = 0; i < table.count; i++) {
        table.rows[i] = row(i);
        table.rows[i].pc = physical_address(sites[i]);
        table.rows[i].word = words[i];
    }
    ws_sites_changed();
}
static WordSite nothing_more(int) { return {}; }

static int refuse(const char* what, int count) {
    log_error("[widescreen] %s: a list of %d sites is refused", what, count);
    return 0;
}

int gpu_ws_set_masked_reject_sites(const u32* sites, const u32* words, const u32* masks, int count) {
    if (count > MOST_SITES) return refuse("masked reject", count);
    store_rows(g_ws_culls.masked_rejects, sites, words, count, [&](int i) { return MaskedSite{0, 0, masks[i]}; });
    return 1;
}
void gpu_ws_set_packed_x_sites(const u32* sites, const u32* words, int count) {
    store_rows(g_ws_culls.packed_x, sites, words, count, nothing_more);
}
void gpu_ws_set_cull_keep_sites(const u32* sites, const u32* words, const u32* results, int count) {
    store_rows(g_ws_culls.keeps, sites, words, count, [&](int i) { return KeepSite{0, 0, results[i] != 0}; });
}
void gpu_ws_set_cull_scale_sites(const u32* sites, const u32* words, const u32* operands, const u32* half_extents, int count) {
    store_rows(g_ws_culls.scales, sites, words, count, [&](int i) {
        return ScaleSite{0, 0, operands[i] != 0, i32(half_extents[i])};
    });
}
void gpu_ws_set_angle_sites(const u32* sites, const u32* words, int count) {
    g_ws_angles = {};
    store_rows(g_ws_culls.angles, sites, words, count, nothing_more);
}
void gpu_ws_set_signed_x_bound_sites(const u32* sites, const u32* words, int count) {
    store_rows(g_ws_culls.signed_x_bounds, sites, words, count, nothing_more);
}
int psx_ws_is_signed_x_bound_site(u32 pc, u32 word) { return g_ws_culls.signed_x_bounds.find(pc, word) != nullptr; }

int psx_mod_set_native_wide_nclip_zero_sites(const u32* sites, const u32* words, int count) {
    bool is_sound = count >= 0 && count <= MOST_SITES && (!count || (sites && words));
    for (int i = 0; is_sound && i < count; i++) {
        const Instruction in = {words[i]};
        is_sound = sites[i] % 4 == 0 && in.opcode() == OP_BLEZ && !in.rt() && in.rs();
    }
    if (!is_sound) return refuse("native-wide NCLIP zero", count);
    store_rows(g_ws_culls.nclip_zeros, sites, words, count, nothing_more);
    return 1;
}

int psx_mod_set_native_wide_nclip_sites(const u32* sites, const u32* words, int count) {
    bool is_sound = count >= 0 && count <= MOST_SITES && (!count || (sites && words));
    for (int i = 0; is_sound && i < count; i++) {
        const Instruction in = {words[i]};
        const bool compares = in.opcode() == OP_BLEZ || in.opcode() == OP_BGTZ;
        is_sound = (in.opcode() == OP_REGIMM && in.rt() <= RT_BGEZ) || (compares && !in.rt());
    }
    if (!is_sound) return refuse("native-wide NCLIP", count);
    g_ws_nclip_rescues = 0;
    store_rows(g_ws_culls.nclips, sites, words, count, [](int) { return NclipSite{}; });
    return 1;
}

int psx_mod_set_native_wide_nclip_previous_site(u32 site, u32 word) {
    NclipSite* row = g_ws_culls.nclips.find(site, word);
    if (!row) return refuse("native-wide NCLIP previous", 1);
    row->previous = true;
    return 1;
}
u64 gpu_ws_native_wide_nclip_rescues() { return g_ws_nclip_rescues; }

// --- Corners ANDed together ---

void gpu_ws_set_sxy_cull_sites(const u32* kinds, const u32* folds, const u32* fold_words, const u32* registers,
                               const u32* consumers, const u32* consumer_words, int count) {
    auto& table = g_ws_culls.folds;
    table.count = 0;
    for (int i = 0; i < std::min(count, 64); i++) {
        if (kinds[i] != 3 && kinds[i] != 4) continue;
        WidescreenSxyCullSite& site = table.rows[table.count++];
        site = {kinds[i], {}, {}, {}, physical_address(consumers[i]), consumer_words[i]};
        for (u32 step = 0; step < site.kind; step++) {
            site.folds[step] = physical_address(folds[i * 4 + int(step)]);
            site.words[step] = fold_words[i * 4 + int(step)];
            site.registers[step] = registers[i * 4 + int(step)] & 31;
        }
    }
    ws_sites_changed();
}

static bool stands(const WidescreenSxyCullSite& site, u32 but, u32 (*read_word)(u32)) {
    if (read_word(site.consumer) != site.consumer_word) return false;
    for (u32 step = 0; step < site.kind; step++)
        if (step != but && read_word(site.folds[step]) != site.words[step]) return false;
    return true;
}

u32 psx_ws_sxy_cull_vertex_reg(u32 pc, u32 word, u32 (*read_word)(u32 address)) {
    for (const WidescreenSxyCullSite& site : g_ws_culls.folds)
        for (u32 step = 0; step < site.kind; step++)
            if (site.folds[step] == physical_address(pc) && site.words[step] == word && stands(site, step, read_word))
                return site.registers[step];
    return 0;
}

// --- All of them ---

void ws_each_cull_site(void (*tell)(u32 address)) {
    for (const WidescreenSiteTable* table : TABLES) std::for_each_n(table->sites, table->count, tell);
    const auto tell_rows = [&](auto& rows) {
        for (const auto& row : rows) tell(row.pc);
    };
    CullRows& c = g_ws_culls;
    tell_rows(c.masked_rejects), tell_rows(c.packed_x), tell_rows(c.keeps), tell_rows(c.scales), tell_rows(c.angles);
    tell_rows(c.signed_x_bounds), tell_rows(c.nclip_zeros), tell_rows(c.nclips);
    for (const WidescreenSxyCullSite& site : c.folds) std::for_each_n(site.folds, site.kind, tell);
}
