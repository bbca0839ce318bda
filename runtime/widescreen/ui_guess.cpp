// Recognizes the HUD by how games draw it: last, in the front layers of the list, as small upright pieces or on panels.
#include "runtime/widescreen/ui_guess.h"

#include <algorithm>
#include <bitset>
#include <span>
#include <utility>

static i32 gap(i32 a, i32 a_size, i32 b, i32 b_size) { return std::max({b - (a + a_size), a - (b + b_size), 0}); }

namespace {

struct Bounds {
    i32 x0 = 1 << 20, y0 = 1 << 20, x1 = -(1 << 20), y1 = -(1 << 20);
    bool is_near(const WidescreenUiItem& i) const {
        return gap(x0, x1 - x0, i.x, i.width) + gap(y0, y1 - y0, i.y, i.height) < 2;
    }
    void add(const WidescreenUiItem& i) {
        x0 = std::min(x0, i.x), x1 = std::max(x1, i.x + i.width);
        y0 = std::min(y0, i.y), y1 = std::max(y1, i.y + i.height);
    }
    bool holds(const WidescreenUiItem& i) const {
        return x0 <= i.x && x1 >= i.x + i.width && y0 <= i.y && y1 >= i.y + i.height;
    }
};

bool is_line(const WidescreenUiItem& item) { return item.opcode >> 5 == 2; }

// --- Which pieces are the HUD ---

bool overlap(const WidescreenUiItem& a, const WidescreenUiItem& b) {
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

bool is_on(const WidescreenUiItem& piece, const WidescreenUiItem& panel) {
    Bounds box;
    box.add(panel);
    return box.holds(piece);
}

// Returns whether the item is a panel behind a piece of the HUD, or directly above or below that piece.
bool is_backing(const WidescreenUiItem& item, const WidescreenUiItem& kept, const WidescreenUiScreen& screen) {
    if (ws_ui_is_plain(item.opcode) && is_on(kept, item)) return true;
    if (item.width > screen.width / 4 || item.height > screen.height / 4) return false;
    const bool above = item.x < kept.x + kept.width && kept.x < item.x + item.width;
    return above && gap(item.y, item.height, kept.y, kept.height) < 5;
}

// Returns whether pieces of the HUD together surround the item, as a frame surrounds its gauge. The gauge may have any length.
bool is_framed(const WidescreenUiItem& item, const WidescreenUiItem* items, u32 count) {
    Bounds around;
    for (u32 i = 0; i < count; i++)
        if (items[i].part && overlap(item, items[i])) around.add(items[i]);
    return around.holds(item);
}

void mark_backings(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen) {
    i32 previous = -1;
    for (u32 i = 0; i < count; i++)
        if (items[i].rank < screen.front && !items[i].is_slanted && !items[i].is_large)
            previous = std::max(previous, i32(items[i].rank));
    // If the scene is in front of this layer, the layer is part of the scene: a tiled sky, or a map.
    const auto covers = [&](const auto& i) {
        return i.is_slanted && !is_line(i) && i.rank > previous && i.rank < screen.front;
    };
    if (std::any_of(items, items + count, covers)) return;
    for (bool changed = true; changed;) {
        changed = false;
        for (u32 i = 0; i < count; i++) {
            WidescreenUiItem& item = items[i];
            if (item.part || item.is_slanted || item.is_large || item.rank != previous) continue;
            const auto is_behind = [&](const auto& k) { return k.part && is_backing(item, k, screen); };
            if (std::none_of(items, items + count, is_behind) && !is_framed(item, items, count)) continue;
            item.part = WS_UI_BACKING;
            changed = true;
        }
    }
}

// Returns the index after the last piece of the scene. If any pieces were projected, those are the scene. Otherwise, all
// slanted pieces count as the scene, even though some of them may be needles of the HUD.
u32 first_after_scene(const WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen) {
    const auto is_projected = [&](const auto& i) { return i.is_projected && i.rank < screen.front; };
    const bool is_known = std::any_of(items, items + count, is_projected);
    const auto is_scene = [&](const auto& i) {
        return is_known ? is_projected(i) : i.is_slanted && !is_line(i) && i.rank < screen.front;
    };
    while (count && !is_scene(items[count - 1])) count--;
    return count;
}

// Returns whether two pieces are neighbors in a line of text, such as letters or digits.
bool is_beside(const WidescreenUiItem& a, const WidescreenUiItem& b) {
    const bool are_letters = a.opcode & b.opcode & 4 && std::max(a.width, b.width) <= 2 * a.height;
    return are_letters && a.y == b.y && a.height == b.height && gap(a.x, a.width, b.x, b.width) <= 2 * a.height;
}

// Adds pieces to the HUD that were part of it in the last list, and letters beside known pieces. `items` are the pieces after
// the scene. Their layer may be farther back, because the menu of a paused game is in front of the HUD.
void mark_neighbors(std::span<WidescreenUiItem> items) {
    for (bool changed = true; changed;) {
        changed = false;
        for (WidescreenUiItem& item : items) {
            if (item.part || item.is_large || (item.is_slanted && !item.was_kept)) continue;
            const auto is_neighbor = [&](const auto& k) { return k.part && !k.is_slanted && is_beside(item, k); };
            if (!item.was_kept && std::none_of(items.begin(), items.end(), is_neighbor)) continue;
            item.part = WS_UI_BACKING;
            changed = true;
        }
    }
}

// Adds panels to the HUD that have a piece of it on them, together with everything else on these panels.
void mark_panels(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen) {
    for (u32 i = first_after_scene(items, count, screen); i < count; i++) {
        const WidescreenUiItem& panel = items[i];
        if (panel.part || panel.is_slanted || !ws_ui_is_plain(panel.opcode)) continue;
        const auto is_on_it = [&](const auto& k) { return !k.is_slanted && is_on(k, panel); };
        if (std::none_of(items + i, items + count, [&](const auto& k) { return k.part && is_on_it(k); })) continue;
        for (u32 k = i; k < count; k++)
            if (!items[k].part && !items[k].is_strip && is_on_it(items[k])) items[k].part = WS_UI_BACKING;
    }
}

void mark_enclosed(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen) {
    // Slanted pieces in the front layer are needles and arrows. If some of them are projected, though, they may be polygons of
    // the scene that are cut off because they are too close to the camera.
    const auto in_front = [&](const auto& i) { return i.rank == screen.front; };
    const bool is_flat = std::any_of(items, items + count, [&](const auto& i) { return in_front(i) && i.part; }) &&
                         std::none_of(items, items + count, [&](const auto& i) { return in_front(i) && i.is_projected; });
    for (u32 i = 0; i < count; i++) {
        if (!items[i].is_slanted || is_line(items[i]) || !in_front(items[i])) continue;
        if (is_flat && !items[i].is_large) {
            items[i].part = WS_UI_ENCLOSED;
            continue;
        }
        Bounds around;
        for (u32 k = 0; k < count; k++)
            if (items[k].part && !items[k].is_slanted && overlap(items[i], items[k])) around.add(items[k]);
        if (around.holds(items[i])) items[i].part = WS_UI_ENCLOSED;
    }
}

// Adds what is inside of outlines. Dials and maps have lines around pieces of the HUD, with needles and dots inside. Rain
// consists of lines, too, but doesn't surround anything.
void mark_outlines(std::span<WidescreenUiItem> items, const WidescreenUiScreen& screen) {
    constexpr u32 FREE = 1, USED = 2; // stored in `group`, which isn't needed yet
    for (WidescreenUiItem& item : items) item.group = is_line(item) && !item.is_projected ? FREE : USED;
    for (const WidescreenUiItem& first : items) {
        if (first.group != FREE) continue;
        Bounds box;
        box.add(first);
        for (bool grows = true; grows;) {
            grows = false;
            for (WidescreenUiItem& item : items) {
                if (item.group != FREE || !box.is_near(item)) continue;
                box.add(item);
                item.group = USED;
                grows = true;
            }
        }
        const auto is_in_it = [&](const auto& i) { return i.part && box.holds(i); };
        if (box.x1 - box.x0 > screen.width / 2 || std::none_of(items.begin(), items.end(), is_in_it)) continue;
        for (WidescreenUiItem& item : items) {
            const bool is_textured = !is_line(item) && item.opcode & 4;
            if (!item.part && !item.is_projected && !is_textured && box.holds(item)) item.part = WS_UI_ENCLOSED;
        }
    }
}

// Finds panels that consist of pictures side by side, from edge to edge of the screen. Everything on these lines belongs to
// them, because gauges and digits have to stay in their painted frames.
void mark_painted(std::span<WidescreenUiItem> items, const WidescreenUiScreen& screen) {
    const i32 slack = screen.width / 64;
    std::bitset<512> lines; // lines that such pictures cover
    const auto is_picture = [](const auto& i) { return !i.is_slanted && !ws_ui_is_plain(i.opcode); };
    for (const WidescreenUiItem& first : items) {
        if (!is_picture(first) || first.x > slack || first.y < 0 || first.y + first.height > i32(lines.size())) continue;
        const WidescreenUiItem* last = &first;
        const auto goes_on = [&](const auto& i) {
            const i32 end = last->x + last->width;
            return is_picture(i) && i.y == first.y && i.height == first.height && i.x <= end && i.x + i.width > end;
        };
        while (last && last->x + last->width < screen.width - slack) {
            const auto next = std::find_if(items.begin(), items.end(), goes_on);
            last = next == items.end() ? nullptr : &*next;
        }
        for (i32 y = first.y; last && y < first.y + first.height; y++) lines.set(size_t(y));
    }
    if (lines.none() || i32(lines.count()) > screen.height / 2) return; // so many lines are a map or another screen
    for (WidescreenUiItem& item : items) {
        i32 y = std::max(item.y, 0);
        while (y < item.y + item.height && y < i32(lines.size()) && lines[size_t(y)]) y++;
        if (y == item.y + item.height) item.part = WS_UI_PAINTED;
    }
}

// --- Where groups are attached ---

void place_groups(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen, bool is_dense) {
    const i32 width = screen.width, height = screen.height;
    for (u32 first = 0; first < count; first++) {
        if (items[first].group != first) continue;
        Bounds b;
        bool is_full = true;
        for (u32 i = first; i < count; i++) {
            if (items[i].group != first) continue;
            b.add(items[i]);
            is_full &= items[i].full_draw_area;
        }
        const bool is_for_both = screen.is_shared && is_full && b.x0 < width / 2 && b.x1 > width / 2 &&
                                 b.x1 - b.x0 <= width / 2 && b.y1 - b.y0 <= height / 4;
        for (u32 i = first; i < count; i++) {
            WidescreenUiItem& item = items[i];
            if (item.group != first) continue;
            item.anchor_x = item.left + (is_for_both ? width / 2 : item.anchor_x);
            item.side = is_dense ? 0 : ws_ui_side(b.x0, b.x1 - b.x0, width);
            item.anchor_y = item.top + (b.y0 + b.y1 > height ? b.y0 : b.y1);
        }
    }
}

} // namespace

i32 ws_ui_side(i32 x, i32 width, i32 display_width) {
    const i32 middle = 6 * x + 3 * width;
    return middle < 2 * display_width ? -1 : middle > 4 * display_width ? 1 : 0;
}
i32 ws_ui_anchor_for_bounds(i32 x, i32 width, i32 display_width) {
    return (ws_ui_side(x, width, display_width) + 1) * display_width / 2;
}

// Returns whether two pieces are part of the same group. This is more likely if they are `neighbors` in the list.
static bool belong_together(const WidescreenUiItem& a, const WidescreenUiItem& b, bool neighbors) {
    const bool same = a.group_key == b.group_key;
    const i32 across = gap(a.x, a.width, b.x, b.width), down = gap(a.y, a.height, b.y, b.height);
    if (across == 0) return down <= 4 || same;
    return across <= 24 && (same || (neighbors && down <= 4));
}

void ws_ui_group_assign(WidescreenUiItem* items, u32 count, i32 display_width, bool is_dense, bool in_place) {
    for (u32 i = 0; i < count; i++) {
        items[i].group = i;
        items[i].anchor_x = display_width / 2;
    }
    if (is_dense) return;
    const auto root = [&](u32 i) {
        while (items[i].group != i) i = items[i].group = items[items[i].group].group;
        return i;
    };
    for (u32 i = 0; i < count; i++)
        for (u32 k = i + 1; k < count; k++)
            if (belong_together(items[i], items[k], k == i + 1)) {
                const u32 a = root(i), b = root(k);
                items[std::max(a, b)].group = std::min(a, b);
            }
    for (u32 i = 0; i < count; i++) items[i].group = root(i);
    for (u32 i = 0; i < count; i++) {
        if (items[i].group != i) { // the first piece of its group has been placed already
            items[i].anchor_x = items[items[i].group].anchor_x;
            continue;
        }
        Bounds box;
        for (u32 k = i; k < count; k++)
            if (items[k].group == i) box.add(items[k]);
        const i32 width = box.x1 - box.x0;
        items[i].anchor_x = in_place ? box.x0 + width / 2 : ws_ui_anchor_for_bounds(box.x0, width, display_width);
    }
}

WidescreenUiGuess ws_ui_guess(WidescreenUiItem* items, u32 count, const WidescreenUiScreen& screen) {
    for (WidescreenUiItem& item : std::span(items, count))
        item.part = item.rank == screen.front && !item.is_slanted && !item.is_large ? WS_UI_FRONT : WS_UI_SCENE;
    mark_backings(items, count, screen);
    const u32 scene = first_after_scene(items, count, screen);
    if (scene) mark_neighbors(std::span(items + scene, count - scene));
    mark_panels(items, count, screen);
    mark_enclosed(items, count, screen);
    mark_outlines(std::span(items + scene, count - scene), screen);
    if (scene && !screen.is_shared) mark_painted(std::span(items + scene, count - scene), screen);
    WidescreenUiGuess guess = {};
    for (u32 i = 0; i < count; i++)
        if (items[i].part && items[i].part != WS_UI_PAINTED) std::swap(items[guess.count++], items[i]);
    for (u32 i = guess.count; i < count; i++)
        if (items[i].part) std::swap(items[guess.count + guess.painted++], items[i]);
    guess.is_dense = screen.has_menus && guess.count >= 32;
    ws_ui_group_assign(items, guess.count, screen.width, guess.is_dense, screen.in_place);
    place_groups(items, guess.count, screen, guess.is_dense);
    return guess;
}
