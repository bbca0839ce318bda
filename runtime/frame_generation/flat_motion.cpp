// Moves text and displays between two frames. To do that, it finds out which flat triangles of both frames show the same
// object.
#include "runtime/frame_generation/camera_fit.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using Sides = std::array<float, 3>;

struct Flat {
    u32 at; // index of the triangle in the frame's list
    Sides sides;
};

// A group of triangles that look the same.
struct Look {
    u32 key;
    // The group's range in Flats::all, and the index around which the next match is searched.
    size_t first, end, middle;
};

// All flat triangles of a frame, sorted by look, and then in drawing order.
struct Flats {
    std::vector<Flat> all;
    std::vector<Look> looks;
};

// Two triangles, one from each frame, that may show the same object.
struct Pair {
    u32 own, other;
    float x, y, way;
    bool is_near;
    // Index of the pair's row. A row is a run of consecutive pairs with the same motion.
    u32 row;

    bool continues(const Pair& before) const {
        return own == before.own + 1 && other == before.other + 1 && x == before.x && y == before.y;
    }
};

struct Row {
    int length;
    // Number of triangles that look different from those of the previous letter. A letter has two triangles.
    int changes;

    bool is_text() const { return changes >= 4; }
};

} // namespace

static Sides sides(const FgPrim& prim) {
    const auto side = [&](int a, int b) {
        const float x = prim.x[b] - prim.x[a], y = prim.y[b] - prim.y[a];
        return std::sqrt(x * x + y * y);
    };
    return {side(0, 1), side(1, 2), side(2, 0)};
}

static Flats find_flats(const FgPrimList& list) {
    std::vector<u64> order; // match_key in the upper half, index in the lower half
    for (size_t i = 0; i < list.size(); i++)
        if (list[i].is_flat()) order.push_back(u64(list[i].match_key) << 32 | i);
    std::sort(order.begin(), order.end());
    Flats flats;
    for (size_t i = 0; i < order.size(); i++) {
        const u32 at = u32(order[i]), key = u32(order[i] >> 32);
        if (flats.looks.empty() || flats.looks.back().key != key) flats.looks.push_back({key, i, i, i});
        flats.looks.back().end = i + 1;
        flats.all.push_back({at, sides(list[at])});
    }
    return flats;
}

// Returns whether two triangles with these sides could show the same object, somewhat closer or turned. Objects that only look
// alike, but are at different distances, differ more in size.
static bool same_size(const Sides& a, const Sides& b) {
    for (size_t i = 0; i < 3; i++)
        if (std::abs(b[i] - a[i]) > 1.5f + a[i] / 8) return false;
    return true;
}

// Returns the largest distance that a corner has moved, horizontally or vertically.
static float way_between(const FgPrim& a, const FgPrim& b) {
    float most = 0;
    for (int c = 0; c < 3; c++) most = std::max({most, std::abs(a.x[c] - b.x[c]), std::abs(a.y[c] - b.y[c])});
    return most;
}

// Finds possible matches. Objects that look alike are drawn in almost the same order in every frame, but some may appear,
// disappear or change places.
static std::vector<Pair> find_pairs(const FgPrimList& list, const FgPrimList& other, float tolerance) {
    constexpr size_t AROUND = 8;
    Flats flats = find_flats(other);
    std::vector<Pair> pairs;
    for (size_t i = 0; i < list.size(); i++) {
        const FgPrim& prim = list[i];
        if (!prim.is_flat()) continue;
        const auto look = std::lower_bound(flats.looks.begin(), flats.looks.end(), prim.match_key,
                                           [](const Look& l, u32 key) { return l.key < key; });
        if (look == flats.looks.end() || look->key != prim.match_key) continue;
        const Sides size = sides(prim);
        const bool is_only_one = look->end - look->first == 1;
        const float near = is_only_one ? tolerance : 2 + std::max({size[0], size[1], size[2]}) / 2;
        const size_t first = std::max(look->middle, look->first + AROUND) - AROUND,
                     end = std::min(look->middle + AROUND, look->end);
        float nearest = tolerance;
        for (size_t j = first; j < end; j++) {
            const FgPrim& match = other[flats.all[j].at];
            const float way = way_between(match, prim);
            if (way >= tolerance || match.view_key != prim.view_key || !same_size(flats.all[j].sides, size)) continue;
            pairs.push_back({u32(i), flats.all[j].at, match.x[0] - prim.x[0], match.y[0] - prim.y[0], way, way < near, 0});
            if (way < nearest) nearest = way, look->middle = j + 1;
        }
    }
    return pairs;
}

static std::vector<Row> find_rows(const FgPrimList& list, const FgPrimList& other, std::vector<Pair>& pairs) {
    std::vector<Row> rows;
    // For each difference between a pair's two indices, the last pair that had it.
    std::vector<u32> last(list.size() + other.size());
    for (Pair& pair : pairs) {
        u32& before = last[list.size() + pair.other - pair.own];
        if (pair.continues(pairs[before])) {
            pair.row = pairs[before].row;
            Row& row = rows[pair.row];
            row.changes += ++row.length > 2 && list[pair.own - 2].match_key != list[pair.own].match_key;
        } else {
            pair.row = u32(rows.size());
            rows.push_back({1, 0});
        }
        before = u32(&pair - pairs.data());
    }
    return rows;
}

static bool is_where_another_was(const FgPrim& prim, const FgPrimList& other, size_t around) {
    constexpr size_t AROUND = 8;
    for (size_t i = std::max(around, AROUND) - AROUND; i < std::min(around + AROUND, other.size()); i++)
        if (std::equal(prim.x, prim.x + 3, other[i].x) && std::equal(prim.y, prim.y + 3, other[i].y)) return true;
    return false;
}

// Returns whether the triangles are the two halves of a quad.
static bool are_halves(const FgPrim& a, const FgPrim& b) {
    return a.is_flat() && b.is_flat() && a.x[1] == b.x[1] && a.y[1] == b.y[1] && a.x[2] == b.x[0] && a.y[2] == b.y[0];
}

// Makes both halves of a quad move the same way, or not at all.
static void join_halves(const FgPrimList& list, const FgPrimList& other, std::vector<const FgPrim*>& matches) {
    for (size_t i = 0; i + 1 < list.size(); i++) {
        const FgPrim *&one = matches[i], *&two = matches[i + 1];
        if ((!one && !two) || !are_halves(list[i], list[i + 1])) continue;
        const size_t first = one ? size_t(one - other.data()) : size_t(two - other.data()) - 1;
        const bool whole = first < other.size() - 1 && are_halves(other[first], other[first + 1]) &&
                           other[first].match_key == list[i].match_key && other[first + 1].match_key == list[i + 1].match_key;
        one = whole ? &other[first] : nullptr;
        two = whole ? &other[first + 1] : nullptr;
        i++;
    }
}

// Returns each triangle's counterpart in the other frame, or null if the triangle hasn't moved or has no counterpart.
//
// Two triangles match if they look alike, and each of them is the other's closest match. If many triangles look alike, a match
// can't have moved far. An object that is exactly where another one was hasn't moved there. It has replaced the other one, like
// a digit of a score.
//
// Sliding text is different, because the next "l" may be closer than the right one. But several different letters in a row then
// move the same way, and the more of them do, the less their distance matters.
static std::vector<const FgPrim*> match_flat(const FgPrimList& list, const FgPrimList& other, float tolerance) {
    constexpr float LETTER = 8; // pixels
    struct Best {
        float cost;
        const Pair* pair;
    };
    std::vector<Pair> pairs = find_pairs(list, other, tolerance);
    const std::vector<Row> rows = find_rows(list, other, pairs);
    const Best nobody = {INFINITY, nullptr};
    std::vector<Best> best(list.size(), nobody), takers(other.size(), nobody);
    for (const Pair& pair : pairs) {
        const Row& row = rows[pair.row];
        if (!row.is_text() && !pair.is_near) continue;
        const float letters = row.is_text() ? float(row.changes) / 2 : 1;
        // The last term makes the longer row win a tie.
        const float cost = (pair.way + LETTER) / (letters * letters) - float(row.length) / 1024;
        for (Best* own : {&best[pair.own], &takers[pair.other]})
            if (cost < own->cost) *own = {cost, &pair};
    }
    std::vector<const FgPrim*> matches(list.size());
    for (const auto& [cost, pair] : best) {
        if (!pair || pair->way == 0 || takers[pair->other].pair != pair) continue;
        if (rows[pair->row].is_text() || !is_where_another_was(list[pair->own], other, pair->other))
            matches[pair->own] = &other[pair->other];
    }
    join_halves(list, other, matches);
    return matches;
}

void fg_hud_lerp(const FgPrimList& list, const FgPrimList& other, float t, float* x, float* y, float tolerance) {
    if (t <= 0 || t >= 1) return;
    const std::vector<const FgPrim*> matches = match_flat(list, other, tolerance);
    for (size_t i = 0; i < list.size(); i++)
        for (size_t c = 0; matches[i] && c < 3; c++) {
            x[3 * i + c] = list[i].x[c] + (matches[i]->x[c] - list[i].x[c]) * t;
            y[3 * i + c] = list[i].y[c] + (matches[i]->y[c] - list[i].y[c]) * t;
        }
}

std::vector<bool> fg_hud_match(const FgPrimList& list, const FgPrimList& other, float tolerance) {
    constexpr float SMALL = 48;
    const auto is_small = [](const float c[3]) { return std::max({c[0], c[1], c[2]}) - std::min({c[0], c[1], c[2]}) <= SMALL; };
    const std::vector<const FgPrim*> matches = match_flat(list, other, tolerance);
    std::vector<bool> flags(list.size());
    for (size_t i = 0; i < list.size(); i++) flags[i] = matches[i] && is_small(list[i].x) && is_small(list[i].y);
    return flags;
}
