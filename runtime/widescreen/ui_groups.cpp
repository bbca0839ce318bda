// Reads each drawing list before it is sent, and finds the pieces of the HUD in it without any help from the title.
#include "runtime/widescreen/ui_groups.h"

#include "common/json.h"
#include "runtime/memory/memory.h"
#include "runtime/widescreen/surface.h"

#include <algorithm>
#include <cstring>
#include <iterator>

WidescreenUiGroups g_ws_ui = {false, false, false, false, 0xFFFF, 0};

namespace {

enum : u32 { MOST_NODES = 8192, MOST_ITEMS = 2048, MOST_VISITS = 262145, END = 0xFFFFFF };
enum : u16 { NO_RANK = 0xFFFF };

struct Node {
    u32 key, header, words;
    u64 fingerprint;
};
// The drawing list that is being sent. Its nodes are only used if there are items.
struct {
    u32 node_count, item_count;
    u32 sent; // index of the node that was sent last
    Node nodes[MOST_NODES];
    WidescreenUiItem items[MOST_ITEMS];
    // Positions of the HUD's pieces in the last list that had any, sorted.
    u32 kept_count, kept[MOST_ITEMS];
} s_list;

enum StaleWhy { ITEM_CHANGED, NODE_UNKNOWN, HEADER_CHANGED, COUNT_CHANGED, NODE_CHANGED, STALE_WHYS };
struct {
    u32 opcode, slanted, degenerate, too_big, cap, rank, stale, backing_panels, enclosed_parts;
} s_reject;
u32 s_stale_why[STALE_WHYS], s_stale_key;

struct Dropped {
    i32 x, width, y, height;
    u16 rank;
    u8 opcode;
};
Dropped s_dropped[8];
u32 s_dropped_count;

void forget() {
    s_list.node_count = s_list.item_count = s_list.sent = 0;
    g_ws_ui.hud_rank = NO_RANK;
    g_ws_ui.is_dense = false;
}

// Called when the guest has changed the list since it was examined. From then on, nothing in the list is moved.
void distrust(StaleWhy why, u32 key) {
    s_stale_why[why]++;
    s_reject.stale++;
    s_stale_key = key;
    forget();
}

// --- One command ---

struct Walk {
    i32 left = ws_disp_x(), top = ws_disp_y(), width = ws_disp_w(), height = ws_disp_h(); // area of the console's picture
    i32 area_left = i32(g_gpu.draw_area_left), area_top = i32(g_gpu.draw_area_top), area_right = i32(g_gpu.draw_area_right);
    i32 offset_x = g_gpu.draw_offset_x, offset_y = g_gpu.draw_offset_y;
    i32 rank = -1, highest = -1;

    void follow_environment(u32 word) {
        switch (word >> 24) {
        case 0xE3: area_left = i32(word & 0x3FF), area_top = i32(word >> 10 & 0x3FF); break;
        case 0xE4: area_right = i32(word & 0x3FF); break;
        case 0xE5: offset_x = i32(word << 21) >> 21, offset_y = i32(word << 10) >> 21; break;
        default: return;
        }
        left = ws_disp_x(offset_x - area_left, area_right - area_left + 1), top = ws_disp_y(offset_y - area_top);
    }
};

bool read_box(const u32* words, u32 count, WidescreenUiItem& item) {
    WidescreenShape shape = ws_shape_of(words);
    if (ws_is_polyline(words)) ws_add_polyline(shape, words, int(count));
    item.x = shape.x - item.left, item.width = shape.width, item.y = shape.y - item.top, item.height = shape.height;
    item.is_projected = shape.corners && ws_is_projected(shape.places, shape.corners);
    item.is_slanted = !shape.is_upright || item.is_projected;
    return shape.corners || (shape.width > 0 && shape.height > 0);
}

// Returns a key that is equal for pieces with the same texture and palette on about the same lines.
u32 group_key(const u32* words, const WidescreenUiItem& item) {
    const u32 opcode = words[0] >> 24, family = opcode >> 5 == 3 ? 2 : 1;
    const i32 middle = item.y + item.height / 2;
    const u32 band = middle < 0 ? 0 : u32(middle / 24) << 3 & 0xFF;
    if (family == 1 && !(opcode & 4)) return middle < 0 ? 1 : band ^ 1;
    const u32 second_texel = opcode & 16 ? 5 : 4;
    const u32 page = family == 1 ? words[second_texel] >> 16 << 11 & 0xFF800 : 0;
    const u32 clut = opcode & 4 ? words[2] >> 16 : 0;
    const u32 key = band ^ page ^ clut * 0x9E3779B1u;
    return key ^ family ? key ^ family : 1;
}

u32 place_key(const WidescreenUiItem& item) { return u32(item.y) << 16 | (u32(item.x) & 0xFFFF); }

void add_item(WidescreenUiItem& item, const u32* words, u32 count, u32 address, const Walk& walk) {
    s_reject.slanted += item.is_slanted;
    item.group_key = group_key(words, item);
    item.was_kept = std::binary_search(s_list.kept, s_list.kept + s_list.kept_count, place_key(item));
    // A polyline is drawn while its words arrive, so its fingerprint covers only the first one.
    const u32 known = ws_is_polyline(words) ? 1 : count;
    item.packet = {psx_gpu_packet_key(address), ws_frame(), known, ws_fingerprint(words, known)};
    item.rank = u16(walk.rank);
    item.full_draw_area = walk.area_right - walk.area_left + 1 >= walk.width;
    s_list.items[s_list.item_count++] = item;
}

void consider(const u32* words, u32 count, u32 address, Walk& walk) {
    const u32 opcode = words[0] >> 24;
    const bool has_box = opcode >= 0x20 && opcode < 0x80;
    WidescreenUiItem item = {};
    item.left = walk.left, item.top = walk.top;
    const bool is_there = has_box && read_box(words, count, item);
    const i32 width = walk.width, height = walk.height, slack = width / 64;
    const bool spans = item.x <= slack && item.x + item.width >= width - slack;
    // While the game fades, a curtain in front of the HUD covers the whole screen. It doesn't count as the front layer.
    const bool is_curtain = is_there && spans && item.y <= 0 && item.y + item.height >= height;
    if (has_box && !is_curtain) walk.highest = walk.rank;

    item.opcode = u8(opcode);
    const bool is_low = !item.is_slanted && item.height <= height / 2;
    const bool can_be_panel = is_low || (!item.is_slanted && ws_ui_is_plain(item.opcode));
    item.is_strip = spans && is_low;
    item.is_large = item.is_strip || (item.width > width / 2 && item.height > height / 4);
    const bool is_too_big = !item.is_strip && (spans || (item.is_large && !can_be_panel));
    if (s_list.item_count == MOST_ITEMS)
        s_reject.cap++;
    else if (!has_box)
        s_reject.opcode++;
    else if (!is_there)
        s_reject.degenerate++;
    else if (is_too_big)
        s_reject.too_big++;
    else
        add_item(item, words, count, address, walk);
}

// --- The whole list ---

void read_commands(const u32* words, u32 count, u32 address, Walk& walk) {
    for (u32 at = 0; at < count;) {
        const u32 opcode = words[at] >> 24;
        const int length = ws_command_length(words + at, count - at);
        if (length < 1 || at + u32(length) > count || opcode >> 5 == 5) return;
        walk.follow_environment(words[at]);
        if (walk.rank >= 0) consider(words + at, u32(length), address + at * 4, walk);
        at += u32(length);
    }
}

// Reads all commands of a list. Returns false if the list has no end or too many nodes.
bool walk_list(u32 address, Walk& walk) {
    u32 words[256];
    for (u32 visits = 0; address != END; visits++) {
        if (s_list.node_count == MOST_NODES || visits == MOST_VISITS) {
            s_reject.cap += s_list.node_count == MOST_NODES;
            return false;
        }
        const u32 node = psx_mod_gpu_dma_resolve_address(address), header = psx_guest_read_word(node);
        const u32 count = header >> 24;
        for (u32 i = 0; i < count; i++) words[i] = psx_guest_read_word(node + 4 + i * 4);
        s_list.nodes[s_list.node_count++] = {psx_gpu_packet_key(node), header, count, ws_fingerprint(words, count)};
        if (count)
            read_commands(words, count, node + 4, walk);
        else
            walk.rank++;
        address = header & END;
        if (address & 0x800000 && address != END && !(psx_mod_gpu_dma_resolve_address(address) & 0x800000)) break;
    }
    return true;
}

WidescreenUiScreen screen_of(const Walk& walk) {
    const WidescreenModel& w = g_ws;
    const bool is_split = w.local_viewport_cfg && ws_split_is_live();
    return {.width = walk.width,
            .height = walk.height,
            .front = walk.highest,
            .has_menus = !w.gte_game_mode_cfg && !(is_split && w.local_viewport_native),
            .in_place = g_ws_ui.in_place,
            .is_shared = is_split && w.mode != WS_NATIVE_WIDE};
}

void remember(u32 count) {
    if (!count) return;
    std::transform(s_list.items, s_list.items + count, s_list.kept, place_key);
    std::sort(s_list.kept, s_list.kept + count);
    s_list.kept_count = count;
}

void report(const WidescreenUiItem* items, u32 kept, u32 count) {
    for (u32 i = 0; i < kept; i++) {
        s_reject.backing_panels += items[i].part == WS_UI_BACKING;
        s_reject.enclosed_parts += items[i].part == WS_UI_ENCLOSED;
    }
    s_reject.rank = count - kept;
    s_dropped_count = std::min(count - kept, u32(std::size(s_dropped)));
    for (u32 i = 0; i < s_dropped_count; i++) {
        const WidescreenUiItem& d = items[kept + i];
        s_dropped[i] = {d.x, d.width, d.y, d.height, d.rank, d.opcode};
    }
}

} // namespace

// --- Called by the DMA controller ---

static bool is_wanted() { return (g_ws_ui.squash && ws_ratio_active()) || (g_ws_ui.corners && ws_native_wide_active()); }

static void look_for_hud(u32 address) {
    forget();
    auto& r = s_reject;
    r.opcode = r.slanted = r.degenerate = r.too_big = r.cap = r.rank = r.backing_panels = r.enclosed_parts = 0;
    s_dropped_count = 0;
    if (!is_wanted()) return;
    Walk walk;
    if (!walk_list(address, walk)) return forget();
    if (!s_list.item_count) return;
    const WidescreenUiGuess guess = ws_ui_guess(s_list.items, s_list.item_count, screen_of(walk));
    const u32 kept = guess.count + guess.painted;
    report(s_list.items, kept, s_list.item_count);
    remember(guess.count);
    s_list.item_count = kept;
    g_ws_ui.hud_rank = u16(walk.highest);
    g_ws_ui.is_dense = guess.is_dense;
}

void gpu_ws_prepass_linked_list(u32 address) {
    look_for_hud(address);
    ws_projected_are_sent();
}

// Returns the node that is being sent, or null if it isn't the expected one. Nodes are sent in the order of the list.
static const Node* node_that_is_sent(u32 key) {
    const auto is_it = [&](u32 i) { return i < s_list.node_count && s_list.nodes[i].key == key; };
    if (!is_it(s_list.sent) && !is_it(++s_list.sent)) return nullptr;
    return &s_list.nodes[s_list.sent];
}

void gpu_ws_validate_linked_list_header(u32 address, u32 header) {
    if (!s_list.item_count) return;
    const u32 key = psx_gpu_packet_key(psx_mod_gpu_dma_resolve_address(address));
    const Node* node = node_that_is_sent(key);
    if (!node) return distrust(NODE_UNKNOWN, key);
    if (node->header != header) distrust(HEADER_CHANGED, key);
}

void gpu_ws_validate_linked_list_node(u32 address, u32 words) {
    if (!s_list.item_count) return;
    const u32 at = psx_mod_gpu_dma_resolve_address(address), key = psx_gpu_packet_key(at);
    const Node* node = node_that_is_sent(key);
    if (!node) return distrust(NODE_UNKNOWN, key);
    if (node->words != words) return distrust(COUNT_CHANGED, key);
    u32 now[256];
    for (u32 i = 0; i < words; i++) now[i] = psx_guest_read_word(at + 4 + i * 4);
    if (ws_fingerprint(now, words) != node->fingerprint) distrust(NODE_CHANGED, key);
}

const WidescreenUiItem* ws_auto_ui_item() {
    if (!s_list.item_count || !is_wanted()) return nullptr;
    const u32 key = ws_packet_key();
    const auto* item =
        std::find_if(s_list.items, s_list.items + s_list.item_count, [&](const auto& i) { return i.packet.key == key; });
    if (!key || item == s_list.items + s_list.item_count) return nullptr;
    if (!item->packet.fits_packet()) {
        distrust(ITEM_CHANGED, key);
        return nullptr;
    }
    g_ws_ui.hits++;
    return item;
}

void ws_forget_ui_groups() {
    forget();
    s_list.kept_count = 0;
    g_ws_ui.hits = 0;
}

void ws_note_ui_groups(std::vector<u8>& moment) {
    moment.resize(s_list.item_count ? sizeof s_list + sizeof g_ws_ui : 0);
    if (moment.empty()) return;
    memcpy(moment.data(), &s_list, sizeof s_list);
    memcpy(moment.data() + sizeof s_list, &g_ws_ui, sizeof g_ws_ui);
}

void ws_return_to_ui_groups(const std::vector<u8>& moment) {
    if (moment.empty()) return forget();
    memcpy(&s_list, moment.data(), sizeof s_list);
    memcpy(&g_ws_ui, moment.data() + sizeof s_list, sizeof g_ws_ui);
}

// --- Diagnostics ---

size_t psx_ws_ui_groups_json(char* text, size_t size) {
    constexpr size_t LONGEST = 220;
    const auto& r = s_reject;
    const u32* why = s_stale_why;
    JsonText json(text, size);
    json.format(
        "\"active\":%d,\"squash\":%d,\"dense\":%d,\"rank\":%d,\"disp_x\":%d,\"disp_w\":%d,\"join_gap\":24,\"rejected\":{"
        "\"opcode\":%u,\"not_axis\":%u,\"degenerate\":%u,\"too_big\":%u,\"cap\":%u,\"rank\":%u,\"stale\":%u},"
        "\"stale_why\":[%u,%u,%u,%u,%u],\"stale_addr\":\"0x%08X\",\"backing_panels\":%u,\"enclosed_parts\":%u,\"n\":%u,"
        "\"rank_dropped\":[",
        ws_ratio_active(), g_ws_ui.squash, g_ws_ui.is_dense, g_ws_ui.hud_rank == NO_RANK ? -1 : g_ws_ui.hud_rank, ws_disp_x(),
        ws_disp_w(), r.opcode, r.slanted, r.degenerate, r.too_big, r.cap, r.rank, r.stale, why[0], why[1], why[2], why[3],
        why[4], s_stale_key, r.backing_panels, r.enclosed_parts, s_list.item_count);
    for (u32 i = 0; i < s_dropped_count && json.length() + LONGEST < size; i++) {
        const Dropped& d = s_dropped[i];
        json.format("%s{\"op\":\"%02x\",\"rank\":%u,\"x\":%d,\"w\":%d,\"y\":%d,\"h\":%d}", i ? "," : "", d.opcode, d.rank, d.x,
                    d.width, d.y, d.height);
    }
    json.raw("],\"items\":[");
    for (u32 i = 0; i < s_list.item_count && json.length() + LONGEST < size; i++) {
        const WidescreenUiItem& item = s_list.items[i];
        const i32 middle = item.y + item.height / 2;
        json.format("%s{\"i\":%u,\"op\":\"%02x\",\"key\":\"%08x\",\"root\":%u,\"x\":%d,\"w\":%d,\"y\":%d,\"h\":%d,"
                    "\"band\":%u,\"family\":%u,\"anchor\":%d,\"src\":\"%08x\"}",
                    i ? "," : "", i, item.opcode, item.group_key, item.group, item.x, item.width, item.y, item.height,
                    middle < 0 ? 0 : u32(middle / 24) & 31, item.opcode >> 5 == 3 ? 2 : 1, item.anchor_x, item.packet.key);
    }
    json.raw("]");
    return json.length();
}
