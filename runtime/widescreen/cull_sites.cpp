// The widescreen engine's tables of sites.
#include "runtime/widescreen/cull_local.h"

#include "common/log.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/include/plugin_api.h"

u64 g_ws_nclip_rescues;
AngleCounts g_ws_angles;

// --- All but faces ---

static std::vector<WidescreenSite> s_sites[WS_SITE_KINDS]; // each list is sorted by address

static int refuse(const char* what, int count) {
    log_error("[widescreen] %s: invalid list of %d sites", what, count);
    return 0;
}

int ws_set_sites(WidescreenSiteKind kind, std::vector<WidescreenSite> sites) {
    if (g_ws_is_locked()) return kind == WS_SITE_MASKED_REJECT ? -1 : 0;
    const size_t most = kind == WS_SITE_SIGNED_X_BOUND ? 64 : MOST_SITES;
    if (sites.size() > most) {
        if (kind == WS_SITE_MASKED_REJECT) {
            refuse("masked reject", int(sites.size()));
            return -1;
        }
        static constexpr const char* NAMES[WS_SITE_WITH_WORD] = {"screen_x_sites", "bias_sites",       "bias_lower_sites",
                                                                 "range_sites",    "slti_sites",       "slti_lower_sites",
                                                                 "negsub_sites",   "vxrange_sites",    "depth_sites",
                                                                 "plane_nx_sites", "xclip_load_sites", "clip_edge_x_load_sites",
                                                                 "bltz_sites",     "bgez_sites",       "branch_keep_sites"};
        if (kind < WS_SITE_WITH_WORD)
            log_plain_error("[widescreen] %s: %d sites exceed the interpreter cap of %d; sites past the cap stay vanilla in "
                            "interpreted code",
                            NAMES[kind], int(sites.size()), int(most));
        sites.resize(most);
    }
    for (WidescreenSite& site : sites) site.address = physical_address(site.address);
    std::ranges::stable_sort(sites, {}, &WidescreenSite::address);
    if (kind < WS_SITE_WITH_WORD) {
        const auto is_same = [](const WidescreenSite& a, const WidescreenSite& b) { return a.address == b.address; };
        sites.erase(std::unique(sites.begin(), sites.end(), is_same), sites.end());
    }
    if (kind == WS_SITE_ANGLE) g_ws_angles = {};
    s_sites[kind] = std::move(sites);
    ws_sites_changed();
    return int(s_sites[kind].size());
}

static WidescreenSite* find(WidescreenSiteKind kind, u32 pc, u32 word) {
    std::vector<WidescreenSite>& sites = s_sites[kind];
    if (sites.empty()) return nullptr;
    const u32 address = physical_address(pc);
    auto at = std::ranges::lower_bound(sites, address, {}, &WidescreenSite::address);
    for (; at != sites.end() && at->address == address; ++at)
        if (kind < WS_SITE_WITH_WORD || at->word == word) return &*at;
    return nullptr;
}
const WidescreenSite* ws_find_site(WidescreenSiteKind kind, u32 pc, u32 word) { return find(kind, pc, word); }

// --- By name ---

static int set(WidescreenSiteKind kind, const u32* sites, int count) {
    std::vector<WidescreenSite> rows;
    for (int i = 0; sites && i < count; i++) rows.push_back({sites[i]});
    return ws_set_sites(kind, std::move(rows));
}
static int set(WidescreenSiteKind kind, const u32* sites, const u32* words, int count, const u32* a = nullptr,
               const u32* b = nullptr) {
    std::vector<WidescreenSite> rows;
    for (int i = 0; sites && words && i < count; i++) rows.push_back({sites[i], words[i], a ? a[i] : 0, b ? b[i] : 0});
    return ws_set_sites(kind, std::move(rows));
}
int gpu_ws_set_cull_screen_x_sites(const u32* sites, int count) { return set(WS_SITE_SCREEN_X, sites, count); }
int gpu_ws_set_explicit_cull_sites(const u32* bias, int bias_count, const u32* slti, int slti_count, const u32* range,
                                   int range_count) {
    return set(WS_SITE_BIAS, bias, bias_count) + set(WS_SITE_SLTI, slti, slti_count) + set(WS_SITE_RANGE, range, range_count);
}
int gpu_ws_set_bias_lower_cull_sites(const u32* sites, int count) { return set(WS_SITE_BIAS_LOWER, sites, count); }
int gpu_ws_set_slti_lower_cull_sites(const u32* sites, int count) { return set(WS_SITE_SLTI_LOWER, sites, count); }
int gpu_ws_set_negsub_cull_sites(const u32* sites, int count) { return set(WS_SITE_NEGSUB, sites, count); }
int gpu_ws_set_vxrange_cull_sites(const u32* sites, int count) { return set(WS_SITE_VXRANGE, sites, count); }
int gpu_ws_set_depth_cull_sites(const u32* sites, int count) { return set(WS_SITE_DEPTH, sites, count); }
int gpu_ws_set_plane_nx_sites(const u32* sites, int count) { return set(WS_SITE_PLANE_NX, sites, count); }
int gpu_ws_set_xclip_load_sites(const u32* sites, int count) { return set(WS_SITE_XCLIP_LOAD, sites, count); }
int gpu_ws_set_branch_cull_sites(const u32* bltz, int bltz_count, const u32* bgez, int bgez_count, const u32* keep,
                                 int keep_count) {
    return set(WS_SITE_BLTZ, bltz, bltz_count) + set(WS_SITE_BGEZ, bgez, bgez_count) +
           set(WS_SITE_BRANCH_KEEP, keep, keep_count);
}

static u32 s_clip_edge_width = 320;
int gpu_ws_set_clip_edge_x_load_sites(const u32* sites, int count, u32 width) {
    s_clip_edge_width = width ? width : 320;
    return set(WS_SITE_CLIP_EDGE_X_LOAD, sites, count);
}
u32 psx_ws_clip_edge_width() { return s_clip_edge_width; }

int psx_ws_is_cull_screen_x_site(u32 pc) { return ws_find_site(WS_SITE_SCREEN_X, pc) != nullptr; }
int psx_ws_is_cull_bias_site(u32 pc) { return ws_find_site(WS_SITE_BIAS, pc) != nullptr; }
int psx_ws_is_cull_slti_site(u32 pc) { return ws_find_site(WS_SITE_SLTI, pc) != nullptr; }
int psx_ws_is_cull_range_site(u32 pc) { return ws_find_site(WS_SITE_RANGE, pc) != nullptr; }
int psx_ws_is_cull_bias_lower_site(u32 pc) { return ws_find_site(WS_SITE_BIAS_LOWER, pc) != nullptr; }
int psx_ws_is_cull_slti_lower_site(u32 pc) { return ws_find_site(WS_SITE_SLTI_LOWER, pc) != nullptr; }
int psx_ws_is_cull_negsub_site(u32 pc) { return ws_find_site(WS_SITE_NEGSUB, pc) != nullptr; }
int psx_ws_is_cull_vxrange_site(u32 pc) { return ws_find_site(WS_SITE_VXRANGE, pc) != nullptr; }
int psx_ws_is_cull_depth_site(u32 pc) { return ws_find_site(WS_SITE_DEPTH, pc) != nullptr; }
int psx_ws_is_cull_plane_nx_site(u32 pc) { return ws_find_site(WS_SITE_PLANE_NX, pc) != nullptr; }
int psx_ws_is_cull_xclip_load_site(u32 pc) { return ws_find_site(WS_SITE_XCLIP_LOAD, pc) != nullptr; }
int psx_ws_is_cull_bltz_site(u32 pc) { return ws_find_site(WS_SITE_BLTZ, pc) != nullptr; }
int psx_ws_is_cull_bgez_site(u32 pc) { return ws_find_site(WS_SITE_BGEZ, pc) != nullptr; }
int psx_ws_is_cull_branch_keep_site(u32 pc) { return ws_find_site(WS_SITE_BRANCH_KEEP, pc) != nullptr; }
int psx_ws_is_cull_clip_edge_x_load_site(u32 pc) { return ws_find_site(WS_SITE_CLIP_EDGE_X_LOAD, pc) != nullptr; }

int gpu_ws_set_masked_reject_sites(const u32* sites, const u32* words, const u32* masks, int count) {
    return set(WS_SITE_MASKED_REJECT, sites, words, count, masks) >= 0;
}
void gpu_ws_set_packed_x_sites(const u32* sites, const u32* words, int count) { set(WS_SITE_PACKED_X, sites, words, count); }
void gpu_ws_set_cull_keep_sites(const u32* sites, const u32* words, const u32* results, int count) {
    set(WS_SITE_KEEP, sites, words, count, results);
}
void gpu_ws_set_cull_scale_sites(const u32* sites, const u32* words, const u32* operands, const u32* half_extents, int count) {
    set(WS_SITE_SCALE, sites, words, count, operands, half_extents);
}
void gpu_ws_set_angle_sites(const u32* sites, const u32* words, int count) { set(WS_SITE_ANGLE, sites, words, count); }
void gpu_ws_set_signed_x_bound_sites(const u32* sites, const u32* words, int count) {
    set(WS_SITE_SIGNED_X_BOUND, sites, words, count);
}
int psx_ws_is_signed_x_bound_site(u32 pc, u32 word) { return ws_find_site(WS_SITE_SIGNED_X_BOUND, pc, word) != nullptr; }

int psx_mod_set_native_wide_nclip_zero_sites(const u32* sites, const u32* words, int count) {
    if (g_ws_is_locked()) return 0;
    bool is_valid = count >= 0 && count <= MOST_SITES && (!count || (sites && words));
    for (int i = 0; is_valid && i < count; i++) {
        const Instruction in = {words[i]};
        is_valid = sites[i] % 4 == 0 && in.opcode() == OP_BLEZ && !in.rt() && in.rs();
    }
    if (!is_valid) return refuse("native-wide NCLIP zero", count);
    set(WS_SITE_NCLIP_ZERO, sites, words, count);
    return 1;
}

int psx_mod_set_native_wide_nclip_sites(const u32* sites, const u32* words, int count) {
    if (g_ws_is_locked()) return 0;
    bool is_valid = count >= 0 && count <= MOST_SITES && (!count || (sites && words));
    for (int i = 0; is_valid && i < count; i++) {
        const Instruction in = {words[i]};
        const bool compares = in.opcode() == OP_BLEZ || in.opcode() == OP_BGTZ;
        is_valid = (in.opcode() == OP_REGIMM && in.rt() <= RT_BGEZ) || (compares && !in.rt());
    }
    if (!is_valid) return refuse("native-wide NCLIP", count);
    g_ws_nclip_rescues = 0;
    set(WS_SITE_NCLIP, sites, words, count);
    return 1;
}

int psx_mod_set_native_wide_nclip_previous_site(u32 site, u32 word) {
    if (g_ws_is_locked()) return 0;
    WidescreenSite* row = find(WS_SITE_NCLIP, site, word);
    if (!row) return refuse("native-wide NCLIP previous", 1);
    row->a = 1;
    return 1;
}
u64 gpu_ws_native_wide_nclip_rescues() { return g_ws_nclip_rescues; }

// --- Faces: their corners are ANDed together ---

static SiteRows<WidescreenSxyCullSite, 64> s_faces;

void gpu_ws_set_sxy_cull_sites(const u32* kinds, const u32* folds, const u32* fold_words, const u32* registers,
                               const u32* consumers, const u32* consumer_words, int count) {
    s_faces.count = 0;
    for (int i = 0; i < std::min(count, 64); i++) {
        if (kinds[i] != 3 && kinds[i] != 4) continue;
        WidescreenSxyCullSite& site = s_faces.rows[s_faces.count++];
        site = {kinds[i], {}, {}, {}, physical_address(consumers[i]), consumer_words[i]};
        for (u32 step = 0; step < site.kind; step++) {
            site.folds[step] = physical_address(folds[i * 4 + int(step)]);
            site.words[step] = fold_words[i * 4 + int(step)];
            site.registers[step] = registers[i * 4 + int(step)] & 31;
        }
    }
    ws_sites_changed();
}

static bool code_is_unchanged(const WidescreenSxyCullSite& site, u32 but, u32 (*read_word)(u32)) {
    if (read_word(site.consumer) != site.consumer_word) return false;
    for (u32 step = 0; step < site.kind; step++)
        if (step != but && read_word(site.folds[step]) != site.words[step]) return false;
    return true;
}

u32 psx_ws_sxy_cull_vertex_reg(u32 pc, u32 word, u32 (*read_word)(u32 address)) {
    for (const WidescreenSxyCullSite& site : s_faces)
        for (u32 step = 0; step < site.kind; step++)
            if (site.folds[step] == physical_address(pc) && site.words[step] == word &&
                code_is_unchanged(site, step, read_word))
                return site.registers[step];
    return 0;
}

// --- All sites ---

void ws_each_cull_site(void (*visit)(u32 address)) {
    for (const std::vector<WidescreenSite>& sites : s_sites)
        for (const WidescreenSite& site : sites) visit(site.address);
    for (const WidescreenSxyCullSite& site : s_faces) std::for_each_n(site.folds, site.kind, visit);
}
