// Tags that mods, plugins and translated code set on single packets.
#include "runtime/widescreen/tags.h"

#include "runtime/core/events.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstring>

TagTables g_ws_tags;

enum : u32 {
    TRIANGLE = 0x20,
    FLAT_QUAD = 0x28,
    SHADED_QUAD = 0x38,
    LINE = 0x40,
    BOX = 0x60,
    SPRITE = 0x64,
    LAST_DRAWN = 0x7F,
    SEE_THROUGH = 2
};

// --- Words ---

u64 ws_fingerprint(const u32* words, u32 count) {
    constexpr u64 PRIME = 0x100000001B3;
    u64 h = 0x14650FB0739D0383;
    for (u32 i = 0; i < count; i++)
        for (int shift = 0; shift < 32; shift += 8) h = (h ^ (words[i] >> shift & 0xFF)) * PRIME;
    return (h ^ count) * PRIME;
}

u64 ws_packet_fingerprint() { return ws_fingerprint(g_gpu.gp0_cmd_buf, u32(g_gpu.gp0_words_needed)); }

static bool is_readable(u32 address, u32 size) {
    const u32 physical = physical_address(address), ram = memory_get_ram_bytes();
    return (physical < ram && size <= ram - physical) || psx_mod_gpu_dma_memory_contains(address, size);
}

int ws_hud_command_words(u32 address, u32 out[12]) {
    if (!is_readable(address, 4)) return 0;
    out[0] = psx_guest_read_word(address);
    const u32 opcode = out[0] >> 24;
    const int count = opcode >= TRIANGLE && opcode <= LAST_DRAWN ? gpu_gp0_command_word_count(u8(opcode)) : 0;
    if (count < 1 || count > 12 || !is_readable(address, u32(count) * 4)) return 0;
    for (int i = 1; i < count; i++) out[i] = psx_guest_read_word(address + u32(i) * 4);
    return count;
}

// --- Setting tags ---

namespace {

struct Packet {
    u32 words[12];
    int count = 0; // 0 if there is no packet
    TagKey tag;

    // If `by_node` is set, the key is the address of the packet's node instead of its first word.
    explicit Packet(u32 node, bool by_node = false) {
        if (node % 4 || node == 0xFFFFFFFC) return;
        if (g_ws.is_squeezed() && g_ws_is_locked()) return; // there, tags also move what is in VRAM
        count = ws_hud_command_words(node + 4, words);
        tag = {psx_gpu_packet_key(by_node ? node : node + 4), ws_frame(), u32(count), ws_fingerprint(words, u32(count))};
        if (!tag.key) count = 0;
    }
    u32 opcode() const { return words[0] >> 24; }
    bool is(u32 kind) const { return count && opcode() == kind; }
    bool is_sprite() const { return count && (opcode() & ~1u) == SPRITE; } // opaque sprites only
};

// Adds a row for a packet. The caller sets the members that only this table has.
template <typename Table> auto& note(Table& table, const TagKey& tag) {
    g_ws_tags.used = true;
    auto& row = table.claim(tag.key);
    row = {};
    row.tag = tag;
    return row;
}

} // namespace

void gpu_ws_tag_hud_prim(u32 node, i32 anchor) {
    WidescreenTagStats& stats = g_ws_tags.hud_stats;
    stats.tag_calls++;
    const Packet packet(node);
    if (!packet.count || !(g_ws.is_native_wide() || g_ws.is_squeezed())) {
        stats.rejected++;
        return;
    }
    note(g_ws_tags.hud_anchors, packet.tag).anchor = i8(std::clamp(anchor, -1, 1));
    g_ws_tags.moved_used = true;
    stats.last_tag_frame = ws_frame();
}

void gpu_ws_tag_background_prim(u32 node) {
    WidescreenTagStats& stats = g_ws_tags.background_stats;
    stats.tag_calls++;
    const Packet packet(node);
    const bool polygon = packet.count && packet.opcode() < LINE && !(packet.opcode() & SEE_THROUGH);
    if (!g_ws.is_native_wide() || !(polygon || packet.is_sprite())) {
        stats.rejected++;
        return;
    }
    note(g_ws_tags.backgrounds, packet.tag);
    g_ws_tags.background_used = true;
    g_ws_tags.background_frame = stats.last_tag_frame = ws_frame();
}

void gpu_ws_tag_black_reveal_rect(u32 node) {
    const Packet packet(node);
    if (g_ws.is_native_wide() && packet.is_sprite()) note(g_ws_tags.reveal_clears, packet.tag);
}

void gpu_ws_tag_repeat_rect(u32 node, u32 repeat_width) {
    const Packet packet(node);
    if (!g_ws.is_native_wide() || !packet.is_sprite() || repeat_width < 1 || repeat_width > 4096) return;
    const u32 w = packet.words[3] & 0xFFFF, h = packet.words[3] >> 16, u = packet.words[2] & 0xFF;
    if (w < 1 || w > 256 || h < 1 || h > 511 || u + w > 256) return;
    note(g_ws_tags.repeat_rects, packet.tag).width = i32(repeat_width);
}

void gpu_ws_tag_feedback_rect(u32 node) {
    const Packet packet(node);
    if (g_ws.is_native_wide() && packet.count && (packet.opcode() & ~3u) == SPRITE) note(g_ws_tags.feedback_rects, packet.tag);
}

void gpu_ws_tag_screen_mask_quad(u32 node) {
    const Packet packet(node);
    if (!g_ws.is_native_wide() || !(packet.is(FLAT_QUAD) || packet.is(FLAT_QUAD | SEE_THROUGH))) return;
    note(g_ws_tags.screen_masks, packet.tag);
    g_ws_tags.moved_used = true;
}

void gpu_ws_tag_radial_screen_mask_quad(u32 node, float scale) {
    const Packet packet(node);
    const u32 opcode = packet.count ? packet.opcode() & ~u32(SEE_THROUGH) : 0;
    if (!g_ws.is_native_wide() || (opcode != FLAT_QUAD && opcode != SHADED_QUAD) || g_ws_is_locked()) return;
    if (scale >= 1 && scale <= 64) note(g_ws_tags.radial_masks, packet.tag).scale = scale; // the comparison is false for NaN
}

static WidescreenPrimTag* ws_tag_screen_packet(u32 node, i32 anchor, i32 period, i32 tile_width) {
    const Packet packet(node, true);
    if (!g_ws_on || !packet.count) return nullptr;
    WidescreenPrimTag& row = note(g_ws_tags.prims, packet.tag);
    row.anchor = anchor;
    row.period = period;
    row.tile_width = tile_width;
    row.is_screen = true;
    return &row;
}

void gpu_ws_tag_screen_prim(u32 node, i32 anchor) { ws_tag_screen_packet(node, anchor, 0, 0); }
void gpu_ws_tag_tiled_strip(u32 node, i32 anchor, u32 period, u32 tile_width) {
    if (tile_width >= 1 && tile_width <= 256 && period >= tile_width && period <= 4096)
        ws_tag_screen_packet(node, anchor, i32(period), i32(tile_width));
}
void gpu_ws_tag_stretched_prim(u32 node, i32 x0, i32 x1, i32 anchor_left, i32 anchor_right) {
    WidescreenPrimTag* row = x1 > x0 ? ws_tag_screen_packet(node, anchor_left, 0, 0) : nullptr;
    if (!row) return;
    row->x0 = x0;
    row->x1 = x1;
    row->anchor_left = anchor_left;
    row->anchor_right = anchor_right;
}

void psx_ws_sprite_tag(CPUState* cpu) {
    const u32 key = g_ws_on && g_ws.anchor_addr ? psx_gpu_packet_key(cpu->gpr[4]) : 0;
    if (!key) return;
    note(g_ws_tags.prims, {key, ws_frame(), 0, 0}).anchor = i16(psx_guest_read_word(g_ws.anchor_addr));
    g_ws_seen.last_tag_stamp = i32(ws_frame());
}

// Returns the row with a primitive's roles, or null if the address is invalid. A primitive can be part of the HUD and part of
// the world in the same frame.
static WidescreenPrimRole* role_of(u32 node) {
    const u32 key = psx_gpu_packet_key(node);
    if (!key) return nullptr;
    WidescreenPrimRole& row = g_ws_tags.roles.claim(key);
    const bool is_new = row.tag.key != key || row.tag.stamp != ws_frame();
    return is_new ? &note(g_ws_tags.roles, {key, ws_frame(), 0, 0}) : &row;
}
void gpu_ws_tag_hud_primitive(u32 node, i32 anchor) {
    WidescreenPrimRole* role = role_of(node);
    if (!role) return;
    role->hud = i8(std::clamp(anchor, -1, 1));
    g_ws_tags.moved_used = true;
}
void gpu_ws_tag_world_primitive(u32 node, i32 world) {
    if (g_ws_is_locked()) return;
    if (WidescreenPrimRole* role = role_of(node)) role->world = world != 0;
}

// --- Looking up tags ---

u32 ws_node_key() { return ws_has_source() ? psx_gpu_packet_key(g_gpu.gp0_cmd_source_addr - 4) : 0; }
u32 ws_packet_key() { return ws_has_source() ? psx_gpu_packet_key(g_gpu.gp0_cmd_source_addr) : 0; }

const WidescreenPrimRole* ws_role() { return g_ws_tags.used ? g_ws_tags.roles.find_alive(ws_node_key()) : nullptr; }

static const WidescreenPrimTag* tag_of_packet() {
    if (!g_ws_on || !g_ws_tags.used) return nullptr;
    const WidescreenPrimTag* tag = g_ws_tags.prims.find_alive(ws_node_key());
    if (tag && (!tag->is_screen || (g_ws.mode == WS_RATIO && tag->tag.fits_packet()))) return tag;
    tag = g_ws_tags.prims.find_alive(ws_packet_key());
    return tag && !tag->is_screen ? tag : nullptr;
}
int psx_ws_prim_is_tagged() { return tag_of_packet() != nullptr; }
bool ws_tagged_anchor(i32* anchor) {
    const WidescreenPrimTag* tag = tag_of_packet();
    if (tag) *anchor = tag->anchor;
    return tag != nullptr;
}

const WidescreenPrimTag* ws_screen_tag() {
    if (!g_ws_tags.used || g_ws.mode != WS_RATIO || !ws_ratio_active()) return nullptr;
    const WidescreenPrimTag* tag = g_ws_tags.prims.find_alive(ws_node_key());
    return tag && tag->is_screen && tag->tag.fits_packet() ? tag : nullptr;
}

bool ws_explicit_hud_anchor(i32* anchor) {
    if (!g_ws_tags.used) return false;
    const AnchorTag* tag = g_ws_tags.hud_anchors.find(ws_packet_key());
    if (!tag) return false;
    WidescreenTagStats& stats = g_ws_tags.hud_stats;
    if (!ws_stamp_is_valid(tag->tag.stamp)) {
        stats.stale++;
        return false;
    }
    if (!tag->tag.fits_packet()) {
        stats.mismatched++;
        return false;
    }
    stats.hits++;
    stats.last_hit_frame = ws_frame();
    *anchor = tag->anchor;
    return true;
}

// Converts the engine's frame numbers to counts of vertical blanks, which other records use.
static WidescreenTagStats with_public_frames(WidescreenTagStats stats) {
    const u32 ahead = u32(interrupts_vblank_count()) - ws_frame();
    for (auto* frame : {&stats.last_tag_frame, &stats.last_hit_frame})
        if (*frame) *frame += ahead;
    return stats;
}
void gpu_ws_get_tag_stats(WidescreenTagStats* hud, WidescreenTagStats* background) {
    if (hud) *hud = with_public_frames(g_ws_tags.hud_stats);
    if (background) *background = with_public_frames(g_ws_tags.background_stats);
}
void gpu_ws_get_role_stats(WidescreenTagStats* hud, WidescreenTagStats* world) {
    if (hud) *hud = {};
    if (world) *world = {};
}

void ws_forget_tags() {
    if (g_ws_tags.used) memset(&g_ws_tags, 0, sizeof g_ws_tags); // assigning an empty table would need too much stack
}
