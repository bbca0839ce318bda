// Reads [widescreen.cull], which lists instructions at which the title decides that something is off screen. Each kind of
// decision needs instructions of a certain form, because the hook that widens the decision relies on it.
#include "config/game_config_local.h"

#include <algorithm>

namespace PSXTovelV4 {

constexpr size_t MOST_SITES = 256, MOST_SXY_SITES = 64;

static bool is_aligned(u32 address) { return address % 4 == 0; }

// --- Lists of addresses ---

static void read_address_lists(const Table& cull, GameConfig& config) {
    using C = GameConfig;
    constexpr struct {
        const char* key;
        std::vector<u32> C::*member;
    } LISTS[] = {{"bias_sites", &C::ws_cull_bias_sites},
                 {"bias_lower_sites", &C::ws_cull_bias_lower_sites},
                 {"range_sites", &C::ws_cull_range_sites},
                 {"a1_sites", &C::ws_cull_a1_sites},
                 {"screen_x_sites", &C::ws_cull_screen_x_sites},
                 {"slti_sites", &C::ws_cull_slti_sites},
                 {"slti_lower_sites", &C::ws_cull_slti_lower_sites},
                 {"bltz_sites", &C::ws_cull_bltz_sites},
                 {"negsub_sites", &C::ws_cull_negsub_sites},
                 {"vxrange_sites", &C::ws_cull_vxrange_sites},
                 {"depth_sites", &C::ws_cull_depth_sites},
                 {"plane_nx_sites", &C::ws_cull_plane_nx_sites},
                 {"xclip_load_sites", &C::ws_cull_xclip_load_sites},
                 {"nclip_keep_sites", &C::ws_cull_nclip_keep_sites},
                 {"nclip_exact_sites", &C::ws_cull_nclip_exact_sites},
                 {"branch_keep_sites", &C::ws_cull_branch_keep_sites},
                 {"bgez_sites", &C::ws_cull_bgez_sites},
                 {"clip_edge_x_load_sites", &C::ws_cull_clip_edge_x_load_sites}};
    for (const auto& list : LISTS) cull.read_hex(list.key, config.*list.member);
}

// --- Single comparisons, each with its expected instruction ---

static void read_masked_rejects(const Table& cull, GameConfig& config) {
    UsedAddresses used;
    for (const Table& row : cull.rows("masked_reject")) {
        const WidescreenMaskedRejectSite site = {row.hex("address"), row.hex("expected"), row.hex("reject_mask")};
        const Instruction in = {site.expected};
        const bool branches = (in.opcode() == OP_BNE || in.opcode() == OP_REGIMM) && in.rt() == 0 && in.rs();
        if (!branches || !is_aligned(site.address) || !site.reject_mask)
            fail("masked_reject needs aligned BNE reg,zero or BLTZ reg and nonzero reject_mask");
        if (!used.add(site.address)) fail("duplicate masked_reject address");
        if (config.ws_cull_masked_reject.size() == MOST_SITES) fail("masked_reject supports at most 256 sites");
        config.ws_cull_masked_reject.push_back(site);
    }
}

static void read_packed_x(const Table& cull, GameConfig& config) {
    UsedAddresses used;
    for (const Table& row : cull.rows("packed_x")) {
        const WidescreenPackedXSite site = {row.hex("address"), row.hex("expected")};
        const Instruction in = {site.expected};
        const bool compares = in.opcode() == 0 && (site.expected & 0x7FF) == FN_SLTU && in.rs() && in.rt() && in.rd();
        if (!compares || !is_aligned(site.address)) fail("packed_x needs aligned SLTU rd,rs,rt with nonzero registers");
        if (!used.add(site.address)) fail("duplicate packed_x address");
        if (config.ws_cull_packed_x.size() == MOST_SITES) fail("packed_x supports at most 256 sites");
        config.ws_cull_packed_x.push_back(site);
    }
}

static bool is_register_compare(Instruction in) {
    return in.opcode() == OP_SPECIAL && (in.function() == FN_SLT || in.function() == FN_SLTU);
}

static void read_keeps(const Table& cull, const std::string& path, GameConfig& config) {
    UsedAddresses used;
    for (const Table& row : cull.rows("keep")) {
        WidescreenCullKeepSite site = {row.hex("address"), row.hex("expected"), 0};
        const i64 result = row.get<i64>("result");
        const Instruction in = {site.expected};
        if (in.opcode() != OP_SLTI && in.opcode() != OP_SLTIU && !is_register_compare(in))
            fail("{}: [[widescreen.cull.keep]] expected must be SLT/SLTU/SLTI/SLTIU", path);
        if (result != 0 && result != 1) fail("{}: [[widescreen.cull.keep]] result must be 0 or 1", path);
        site.result = u32(result);
        if (!used.add(site.address)) fail("{}: duplicate [[widescreen.cull.keep]] address 0x{:08X}", path, site.address);
        config.ws_cull_keep.push_back(site);
    }
}

static void read_scales(const Table& cull, const std::string& path, GameConfig& config) {
    UsedAddresses used;
    for (const Table& row : cull.rows("scale")) {
        WidescreenCullScaleSite site = {row.hex("address"), row.hex("expected"), 0, 0};
        const std::string operand = row.get<std::string>("operand");
        if (operand != "rs" && operand != "rt") fail("{}: [[widescreen.cull.scale]] operand must be rs or rt", path);
        site.operand = operand == "rt";
        const i64 half_extent = row.get<i64>("half_extent");
        if (half_extent < 1 || half_extent > 1024) fail("{}: [[widescreen.cull.scale]] half_extent must be 1..1024", path);
        site.half_extent = u32(half_extent);
        if (!is_register_compare({site.expected})) fail("{}: [[widescreen.cull.scale]] expected must be SLT/SLTU", path);
        if (!used.add(site.address)) fail("{}: duplicate [[widescreen.cull.scale]] address 0x{:08X}", path, site.address);
        config.ws_cull_scale.push_back(site);
    }
}

static void read_angles(const Table& cull, const std::string& path, GameConfig& config) {
    constexpr u32 MOST = 1023;
    UsedAddresses used;
    for (const Table& row : cull.rows("angle")) {
        const WidescreenAngleSite site = {row.hex("address"), row.hex("expected")};
        const Instruction in = {site.expected};
        if ((in.opcode() != OP_ADDI && in.opcode() != OP_ADDIU) || in.rs() || !in.immediate() || in.immediate() > MOST)
            fail("{}: [[widescreen.cull.angle]] expected must be ADDI/ADDIU rt,zero,imm with imm in [1, 1023]", path);
        if (!is_aligned(site.address)) fail("{}: cull-angle address 0x{:08X} is not instruction-aligned", path, site.address);
        if (!used.add(site.address)) fail("{}: duplicate cull-angle address 0x{:08X}", path, site.address);
        config.ws_cull_angle.push_back(site);
    }
}

// --- Faces: the corners' positions are ANDed into one register, which a branch compares with zero ---

// Checks the addresses of a site. Throws a message without the file's name, which the caller adds.
static void check_sxy_addresses(const WidescreenSxyCullSite& site, UsedAddresses& used) {
    constexpr u32 MOST_FOLD_BYTES = 60, MOST_CONSUMER_BYTES = 16;
    std::vector<u32> addresses = site.fold_addresses;
    addresses.push_back(site.consumer_address);
    for (size_t i = 0; i < addresses.size(); i++) {
        const u32 address = addresses[i];
        if (!is_aligned(address) || address >> 29 != addresses[0] >> 29)
            fail("0x{:08X} must be word-aligned and in the segment of the first AND", address);
        if (i && address <= addresses[i - 1]) fail("0x{:08X} must follow 0x{:08X}", address, addresses[i - 1]);
        if (!used.add(address)) fail("address 0x{:08X} is already used by another sxy site", address);
    }
    const u32 last = site.fold_addresses.back();
    if (last - addresses[0] > MOST_FOLD_BYTES) fail("the AND fold spans more than 16 instructions");
    if (site.consumer_address - last > MOST_CONSUMER_BYTES)
        fail("consumer_address must be within 4 instructions of the last AND");
}

static void check_sxy_instructions(const WidescreenSxyCullSite& site) {
    const std::vector<u32>& corners = site.vertex_regs;
    const u32 fold = Instruction{site.fold_expected[0]}.rd();
    if (!fold) fail("the AND fold must not write $zero");
    for (size_t i = 0; i < corners.size(); i++) {
        const u32 word = site.fold_expected[i], corner = corners[i];
        const Instruction in = {word};
        if (in.opcode() || (word & 0x7FF) != FN_AND || in.rd() != fold)
            fail("fold_expected 0x{:08X} must be `and r, ...` with the same destination as the first AND", word);
        if (corner == fold) fail("vertex register {} is the fold register", corner);
        if (in.rs() != corner && in.rt() != corner)
            fail("fold_expected 0x{:08X} does not read vertex register {}", word, corner);
        const u32 other = in.rs() == corner ? in.rt() : in.rs();
        const bool is_mask = other && other != fold && std::ranges::find(corners, other) == corners.end();
        if (i == 0 && !is_mask)
            fail("first AND 0x{:08X} must combine vertex register {} with a separate mask register", word, corner);
        if (i && other != fold)
            fail("fold_expected 0x{:08X} must combine vertex register {} with the fold register {}", word, corner, fold);
    }
    const Instruction branch = {site.consumer_expected};
    if ((branch.opcode() != OP_BEQ && branch.opcode() != OP_BNE) ||
        !((branch.rs() == fold && !branch.rt()) || (branch.rt() == fold && !branch.rs())))
        fail("consumer_expected 0x{:08X} must be beq/bne of the fold register {} against $zero", branch.word, fold);
}

static WidescreenSxyCullSite parse_sxy_cull_site(const Table& row, UsedAddresses& used) {
    WidescreenSxyCullSite site;
    const std::string kind = row.get<std::string>("kind");
    if (kind != "tri" && kind != "quad") fail("kind must be \"tri\" or \"quad\"");
    site.kind = kind == "tri" ? 3 : 4;
    for (const i64 reg : row.get<std::vector<i64>>("vertex_regs")) {
        if (reg < 1 || reg > 31) fail("vertex_regs: {} is not a GPR 1..31", reg);
        site.vertex_regs.push_back(u32(reg));
    }
    site.fold_addresses = row.hex_list("fold_addresses");
    site.fold_expected = row.hex_list("fold_expected");
    site.consumer_address = row.hex("consumer_address");
    site.consumer_expected = row.hex("consumer_expected");
    for (const std::vector<u32>* list : {&site.vertex_regs, &site.fold_addresses, &site.fold_expected})
        if (list->size() != site.kind)
            fail("{} needs exactly {} vertex_regs, fold_addresses and fold_expected", kind, site.kind);
    if (std::set(site.vertex_regs.begin(), site.vertex_regs.end()).size() != site.kind) fail("vertex_regs must be distinct");
    check_sxy_addresses(site, used);
    check_sxy_instructions(site);
    return site;
}

static void read_sxy(const Table& cull, const std::string& path, GameConfig& config) {
    UsedAddresses used;
    for (const Table& row : cull.rows("sxy")) {
        if (config.ws_cull_sxy.size() == MOST_SXY_SITES) fail("{}: [[widescreen.cull.sxy]] supports at most 64 sites", path);
        try {
            config.ws_cull_sxy.push_back(parse_sxy_cull_site(row, used));
        } catch (const std::exception& fault) {
            fail("{}: [[widescreen.cull.sxy]] {}", path, fault.what());
        }
    }
}

// --- Objects tested against the cone that the camera sees ---

template <typename T>
static void store_three(const std::vector<T>& values, u32 (&out)[3], const std::string& path, const char* key) {
    if (values.size() != 3) fail("{}: [widescreen.cull.aspect_cone] {} must contain exactly three values", path, key);
    std::copy(values.begin(), values.end(), out);
}

static void read_three(const Table& cone, const char* key, u32 (&out)[3], const std::string& path) {
    const auto values = cone.get<std::vector<i64>>(key);
    store_three(values, out, path, key);
    if (std::ranges::min(values) < 0) fail("{}: [widescreen.cull.aspect_cone] {} values must be non-negative", path, key);
}

static void read_cone_queues(const Table& table, const std::string& path, WidescreenAspectCone& cone) {
    const auto refuse = [&](const char* why) { fail("{}: [widescreen.cull.aspect_cone] {}", path, why); };
    store_three(table.hex_list("queue_count_addrs"), cone.queue_count_addrs, path, "queue_count_addrs");
    read_three(table, "queue_capacities", cone.queue_capacities, path);
    store_three(table.hex_list("queue_type_masks"), cone.queue_type_masks, path, "queue_type_masks");
    for (const u32 address : cone.queue_count_addrs)
        if (address & 1) refuse("queue_count_addrs values must be halfword-aligned");
    for (const u32 capacity : cone.queue_capacities)
        if (capacity < 1 || capacity > 0x7FFF) refuse("queue_capacities values must be in [1, 32767]");
    for (const u32 capacity : cone.queue_capacities)
        if (cone.queue_reserve >= capacity) refuse("queue_reserve must be smaller than every queue capacity");
    const auto& [a, b, c] = cone.queue_type_masks;
    if ((a & b) | (a & c) | (b & c)) refuse("queue_type_masks must not overlap");
}

static void read_cone(const Table& table, const std::string& path, WidescreenAspectCone& cone) {
    const auto refuse = [&](const char* why) { fail("{}: [widescreen.cull.aspect_cone] {}", path, why); };
    const auto read = [&](const char* key, u32& out, i64 most, const char* why) {
        i64 value = 0;
        table.read(key, value);
        if (value < 0 || value > most) refuse(why);
        out = u32(value);
    };
    cone.forward_addr = table.hex("forward_addr");
    read("object_type_offset", cone.object_type_offset, 0xFFFF, "object_type_offset must be in [0, 65535]");
    const char* const registers = "register indices must be in [0, 31]";
    read("object_reg", cone.object_reg, 31, registers);
    read("x_reg", cone.x_reg, 31, registers);
    read("z_reg", cone.z_reg, 31, registers);
    read("y_reg", cone.y_reg, 31, registers);
    const char* const margins = "hysteresis_pixels and queue_reserve must be in [0, 256]";
    read("hysteresis_pixels", cone.hysteresis_pixels, 256, margins);
    read("queue_reserve", cone.queue_reserve, 256, margins);
    if (cone.forward_addr & 1) refuse("forward_addr must be halfword-aligned");
    if (table.has("forward_offsets")) read_three(table, "forward_offsets", cone.forward_offsets, path);
    constexpr u32 OFFSETS[] = {0, 2, 4};
    if (!std::ranges::is_permutation(cone.forward_offsets, OFFSETS))
        refuse("forward_offsets must be a permutation of [0, 2, 4] for X, Z, Y (Y is world vertical)");
    read_cone_queues(table, path, cone);
}

static u32 cosine_threshold(const Table& row, const Instruction in, const std::string& path) {
    const bool is_slt = in.opcode() == OP_SPECIAL && in.function() == FN_SLT;
    if (in.opcode() != OP_SLTI && !is_slt)
        fail("{}: [[widescreen.cull.aspect_cone.sites]] expected must be signed SLTI or SLT", path);
    i64 threshold = is_slt ? 0 : in.immediate();
    row.read("cosine_threshold", threshold);
    if (threshold < 1 || threshold > 1023)
        fail("{}: [[widescreen.cull.aspect_cone.sites]] cosine_threshold must be in [1, 1023] (and is required for SLT)", path);
    return u32(threshold);
}

static void read_cone_sites(const Table& table, const std::string& path, GameConfig& config) {
    const WidescreenAspectCone& cone = config.ws_cull_aspect_cone;
    UsedAddresses used;
    for (const Table& row : table.rows("sites")) {
        const auto reg = [&](const char* key, u32 usual) {
            i64 number = usual;
            row.read(key, number);
            if (number < 0 || number > 31) fail("{}: [[widescreen.cull.aspect_cone.sites]] {} must be in [0, 31]", path, key);
            return u32(number);
        };
        WidescreenAspectConeSite site;
        site.address = row.hex("address");
        site.expected = row.hex("expected");
        site.cosine_threshold = cosine_threshold(row, {site.expected}, path);
        site.object_reg = reg("object_reg", cone.object_reg);
        site.x_reg = reg("x_reg", cone.x_reg);
        site.z_reg = reg("z_reg", cone.z_reg);
        site.y_reg = reg("y_reg", cone.y_reg);
        row.read("queue_guard", site.queue_guard);
        if (!is_aligned(site.address)) fail("{}: aspect-cone address 0x{:08X} is not instruction-aligned", path, site.address);
        if (!used.add(site.address)) fail("{}: duplicate aspect-cone address 0x{:08X}", path, site.address);
        config.ws_cull_aspect_cone_sites.push_back(site);
    }
    if (config.ws_cull_aspect_cone_sites.empty())
        fail("{}: [widescreen.cull.aspect_cone] requires at least one [[...sites]] entry", path);
}

// --- The table ---

static void read_pixels(const Table& cull, const char* key, i32& out, const std::string& path) {
    i64 pixels = 0;
    cull.read(key, pixels);
    if (pixels < 0 || pixels > 256) fail("{}: [widescreen.cull] {} must be in [0, 256]", path, key);
    out = i32(pixels);
}

void read_widescreen_cull(const Table& widescreen, GameConfig& config) {
    if (!widescreen.has("cull")) return;
    const Table cull = widescreen.table("cull");
    const std::string path = config.config_path.string();

    read_address_lists(cull, config);
    if (i64 width; cull.read("clip_edge_width", width)) {
        if (width < 1 || width > 1024) fail("{}: [widescreen.cull] clip_edge_width must be 1..1024", path);
        config.ws_cull_clip_edge_width = u32(width);
    }
    read_masked_rejects(cull, config);
    read_packed_x(cull, config);
    read_keeps(cull, path, config);
    read_sxy(cull, path, config);
    read_scales(cull, path, config);
    read_angles(cull, path, config);
    if (cull.has("aspect_cone")) {
        const Table cone = cull.table("aspect_cone");
        read_cone(cone, path, config.ws_cull_aspect_cone);
        read_cone_sites(cone, path, config);
    }
    read_pixels(cull, "guard_pixels", config.ws_cull_guard_pixels, path);
    read_pixels(cull, "activation_guard_pixels", config.ws_cull_activation_guard_pixels, path);
    cull.read_hex("screen_w_imms", config.ws_cull_screen_w_imms);
    cull.read_hex("screen_h_imms", config.ws_cull_screen_h_imms);
    cull.read("auto_screen_x", config.ws_auto_screen_x);
    cull.read("auto_backdrop", config.ws_auto_backdrop);
}

} // namespace PSXTovelV4
