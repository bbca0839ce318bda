// Tags that mods, plugins and translated code set on drawing packets, and how the widescreen engine looks them up.
#pragma once

#include "runtime/gpu/state.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen_local.h"

// --- A packet's words ---
u64 ws_fingerprint(const u32* words, u32 count);
// Reads the drawing command at the address. Returns its length in words, or 0 if there is no command that can be tagged.
int ws_hud_command_words(u32 address, u32 out[12]);
// Returns the fingerprint of the packet being drawn.
u64 ws_packet_fingerprint();

// Identifies a packet. Most tags also have a fingerprint of its words, because games reuse addresses.
struct TagKey {
    u32 key, stamp; // the key is 0 if the row is free; the stamp is the frame of the tag
    u32 word_count;
    u64 fingerprint;
    bool fits_packet() const { return word_count == u32(g_gpu.gp0_words_needed) && fingerprint == ws_packet_fingerprint(); }
};
// A hash table of fixed size. Each key can be in one of PROBES rows. If all of them are taken, the new key replaces another.
template <typename Row, u32 SIZE, u32 PROBES> struct TagTable {
    Row rows[SIZE];

    Row& place(u32 at, u32 i) { return rows[(at / 4 + i) % SIZE]; }
    Row& claim(u32 key) {
        Row* victim = &place(key, 0);
        for (u32 i = 0; i < PROBES; i++) {
            Row& row = place(key, i);
            if (!row.tag.key || row.tag.key == key) return row;
            if (i && !ws_stamp_is_valid(row.tag.stamp)) victim = &row;
        }
        return *victim;
    }
    Row* find(u32 key) {
        for (u32 i = 0; key && i < PROBES; i++)
            if (Row& row = place(key, i); row.tag.key == key) return &row;
        return nullptr;
    }
    Row* find_alive(u32 key) {
        Row* row = find(key);
        return row && ws_stamp_is_valid(row->tag.stamp) ? row : nullptr;
    }
    // Returns the row for the packet being drawn, or null if the packet has no tag or has changed since it was tagged.
    Row* of_packet(u32 key) {
        Row* row = find_alive(key);
        return row && row->tag.fits_packet() ? row : nullptr;
    }
};

struct WidescreenPrimTag {
    TagKey tag;
    i32 anchor, period, tile_width;
    bool is_screen; // false for sprites from psx_ws_sprite_tag(), whose tags have no fingerprint
    i32 x0, x1, anchor_left, anchor_right;
};
struct AnchorTag {
    TagKey tag;
    i8 anchor;
};
struct PlainTag {
    TagKey tag;
};
struct ScaleTag {
    TagKey tag;
    float scale;
};
struct WidthTag {
    TagKey tag;
    i32 width;
};
struct WidescreenPrimRole {
    TagKey tag;
    i8 hud; // edge that the primitive moves to: -1 left, 1 right, 0 neither
    bool world;
};
struct TagTables {
    TagTable<WidescreenPrimTag, 4096, 8> prims;
    TagTable<AnchorTag, 4096, 8> hud_anchors;
    TagTable<PlainTag, 4096, 8> backgrounds, reveal_clears, screen_masks;
    TagTable<ScaleTag, 4096, 8> radial_masks;
    TagTable<WidthTag, 256, 8> repeat_rects;
    TagTable<PlainTag, 256, 8> feedback_rects;
    TagTable<WidescreenPrimRole, 4096, 4> roles;
    // Whether any packet has a tag, whether a background has one, and whether a tag moves its packet in wide pictures.
    bool used, background_used, moved_used;
    u32 background_frame;
    WidescreenTagStats hud_stats, background_stats;
};
extern TagTables g_ws_tags;

// --- The packet being drawn ---
inline bool ws_has_source() { return g_gpu.gp0_cmd_source_addr != NO_SOURCE; }
// Return the keys of the packet's node and of its first word. They are 0 if the packet's address isn't known.
u32 ws_node_key();
u32 ws_packet_key();
const WidescreenPrimRole* ws_role();
int psx_ws_prim_is_tagged();
bool ws_tagged_anchor(i32* anchor);
// Returns whether a mod or plugin has chosen where the packet goes, and sets `anchor` to -1 (left), 0 (middle) or 1 (right).
bool ws_explicit_hud_anchor(i32* anchor);
const WidescreenPrimTag* ws_screen_tag();
