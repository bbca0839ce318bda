// Interpolates objects between two of the guest's frames.
#include "runtime/include/plugin_api.h"
#include "runtime/mods/motion_local.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <new>
#include <numbers>
#include <tuple>
#include <vector>

// Where the values of each type are in guest memory. The halfwords are at the beginning, and the words start at `words_at`.
struct Layout {
    int halves, words;
    u32 words_at;
};
static constexpr Layout LAYOUTS[] = {{}, {9, 3, 20}, {9, 3, 20}, {0, 3, 0}, {3, 0, 0}, {3, 0, 0}, {0, 1, 0}, {9, 0, 0}};
constexpr int MOST_VALUES = 12;

static bool has_rotation(u8 type) { return type == MOTION_MATRIX || type == MOTION_PLACE || type == MOTION_ROTATION; }

// --- Guest memory ---

static void read_values(u32 type, u32 address, i32* out) {
    const Layout& l = LAYOUTS[type];
    for (int i = 0; i < l.halves; i++) *out++ = i16(psx_mod_read_half(address + 2 * u32(i)));
    for (int i = 0; i < l.words; i++) *out++ = i32(psx_mod_read_word(address + l.words_at + 4 * u32(i)));
}

static void write_values(u32 type, u32 address, const i32* values) {
    const Layout& l = LAYOUTS[type];
    const i32 mask = type == MOTION_ANGLES ? 0xFFF : 0xFFFF;
    for (int i = 0; i < l.halves && type != MOTION_PLACE; i++) psx_mod_write_half(address + 2 * u32(i), u16(values[i] & mask));
    for (int i = 0; i < l.words; i++) psx_mod_write_word(address + l.words_at + 4 * u32(i), u32(values[l.halves + i]));
}

static void to_values(const PsxGuestMatrix& m, i32* out) {
    std::copy_n(m.rotation, 9, out);
    std::copy_n(m.translation, 3, out + 9);
}

static PsxGuestMatrix to_matrix(const i32* values) {
    PsxGuestMatrix m = {};
    for (int i = 0; i < 9; i++) m.rotation[i] = i16(values[i]);
    std::copy_n(values + 9, 3, m.translation);
    return m;
}

void psx_motion_read_matrix(u32 address, PsxGuestMatrix* out) {
    i32 values[MOST_VALUES];
    read_values(MOTION_MATRIX, address, values);
    *out = to_matrix(values);
}

void psx_motion_write_matrix(u32 address, const PsxGuestMatrix* m, int with_rotation) {
    i32 values[MOST_VALUES];
    to_values(*m, values);
    write_values(with_rotation ? MOTION_MATRIX : MOTION_PLACE, address, values);
}

// --- In between ---

static i32 angle_between(i32 a, i32 b) { // returns the shorter way around; a full turn is 4096
    const i32 ahead = (b - a) & 0xFFF;
    return ahead > 2048 ? ahead - 4096 : ahead;
}

static void blend_lines(const i32* a, const i32* b, double t, int count, i32* out) {
    for (int i = 0; i < count; i++) out[i] = rounded(a[i] + t * (double(b[i]) - a[i]));
}

static void blend_values(u32 type, const i32* a, const i32* b, double t, i32* out) {
    const Layout& l = LAYOUTS[type];
    if (type == MOTION_ANGLES) {
        for (int i = 0; i < 3; i++) out[i] = rounded(a[i] + t * angle_between(a[i], b[i]));
        return;
    }
    if (!has_rotation(u8(type))) return blend_lines(a, b, t, l.halves + l.words, out);
    if (type == MOTION_PLACE)
        std::copy_n(b, 9, out);
    else
        blend_rotation(a, b, t, 2 * std::numbers::pi, out);
    blend_lines(a + 9, b + 9, t, l.words, out + 9);
}

int psx_motion_blend_matrix(const PsxGuestMatrix* a, const PsxGuestMatrix* b, double t, double max_angle, PsxGuestMatrix* out) {
    i32 from[MOST_VALUES], to[MOST_VALUES], values[MOST_VALUES];
    to_values(*a, from);
    to_values(*b, to);
    std::copy_n(to, MOST_VALUES, values);
    const bool blended = blend_rotation(from, to, t, max_angle, values);
    if (blended) blend_lines(from + 9, to + 9, t, 3, values + 9);
    *out = to_matrix(values);
    return blended;
}

// --- Sets ---

namespace {

struct Entry {
    u32 address, key, sequence;
    u8 type;
    i32 values[MOST_VALUES];

    auto place() const { return std::tie(address, type); }
};

struct Capture {
    std::vector<Entry> entries;
    u32 frame;
    bool open, sorted;
};

struct Pair {
    u32 before, now;
};

} // namespace

struct PsxMotionSet {
    u32 capacity;
    Capture captures[2];
    int current;
    std::vector<Pair> pairs; // in the order of the current capture

    Capture& now() { return captures[current]; }
    Capture& before() { return captures[1 - current]; }
};

PsxMotionSet* psx_motion_set_create(u32 capacity) {
    if (!capacity) return nullptr;
    try {
        auto set = std::make_unique<PsxMotionSet>();
        set->capacity = capacity;
        for (Capture& c : set->captures) c.entries.reserve(capacity);
        set->pairs.reserve(capacity);
        return set.release();
    } catch (const std::exception&) {
        return nullptr;
    }
}

void psx_motion_set_destroy(PsxMotionSet* set) { delete set; }

void psx_motion_invalidate(PsxMotionSet* set) {
    if (!set) return;
    for (Capture& c : set->captures) {
        c.entries.clear();
        c.open = false;
    }
    set->pairs.clear();
}

void psx_motion_begin(PsxMotionSet* set, u32 frame) {
    if (!set) return;
    set->current = 1 - set->current;
    set->now().entries.clear();
    set->now().frame = frame;
    set->now().open = true;
    set->now().sorted = false;
    set->pairs.clear();
}

int psx_motion_track(PsxMotionSet* set, u32 type, u32 address, u32 key) {
    if (!set || type < MOTION_MATRIX || type > MOTION_ROTATION) return 0;
    Capture& c = set->now();
    if (!c.open || c.entries.size() == set->capacity) return 0;
    Entry e = {address, key, u32(c.entries.size()), u8(type), {}};
    read_values(type, address, e.values);
    c.entries.push_back(e);
    c.sorted = false;
    return 1;
}

u32 psx_motion_identity(u32 a, u32 b, u32 c) {
    u32 hash = 0x811C9DC5;
    for (const u32 word : {a, b, c})
        for (int shift = 0; shift < 32; shift += 8) hash = (hash ^ (word >> shift & 0xFF)) * 0x01000193;
    return hash;
}

static void sort(Capture& c) {
    if (c.sorted) return;
    std::sort(c.entries.begin(), c.entries.end(), [](const Entry& a, const Entry& b) {
        return std::tie(a.address, a.type, a.sequence) < std::tie(b.address, b.type, b.sequence);
    });
    // If there are several entries for the same place, only the last one is kept.
    const auto same = [](const Entry& a, const Entry& b) { return a.place() == b.place(); };
    const auto first = std::unique(c.entries.rbegin(), c.entries.rend(), same).base();
    c.entries.erase(c.entries.begin(), first);
    c.sorted = true;
}

static Entry* find(Capture& c, u32 address, u8 type) {
    const auto e = std::lower_bound(c.entries.begin(), c.entries.end(), std::tie(address, type),
                                    [](const Entry& a, const auto& place) { return a.place() < place; });
    return e != c.entries.end() && e->place() == std::tie(address, type) ? &*e : nullptr;
}

// --- Pairs ---

struct Limits {
    double distance, angle; // 0 for no limit
};

static bool is_within(const i32* a, const i32* b, int count, double distance) {
    double sum = 0;
    for (int i = 0; i < count; i++) sum += (double(b[i]) - a[i]) * (double(b[i]) - a[i]);
    return distance <= 0 || std::sqrt(sum) <= distance;
}

static bool turns_too_far(const i32* a, const i32* b, double limit) {
    if (!is_rotation(a) || !is_rotation(b)) return !elements_are_near(a, b);
    const double angle = rotation_angle(a, b);
    if (angle < 0) return limit < 2 * std::numbers::pi;
    return limit > 0 && angle > limit;
}

static bool is_plausible(const Entry& a, const Entry& b, const Limits& limits) {
    const Layout& l = LAYOUTS[a.type];
    if (a.type == MOTION_ANGLES) {
        const double most = limits.angle * 4096 / (2 * std::numbers::pi);
        return limits.angle <= 0 || std::equal(a.values, a.values + 3, b.values,
                                               [=](i32 x, i32 y) { return std::abs(angle_between(x, y)) <= most; });
    }
    if (!has_rotation(a.type)) return is_within(a.values, b.values, l.halves + l.words, limits.distance);
    return is_within(a.values + 9, b.values + 9, l.words, limits.distance) &&
           (a.type == MOTION_PLACE || !turns_too_far(a.values, b.values, limits.angle));
}

u32 psx_motion_prepare(PsxMotionSet* set, const double limits[2], PsxMotionStats* out) {
    PsxMotionStats stats = {};
    if (set && set->now().open) {
        constexpr u32 LONGEST_GAP = 8;
        Capture &now = set->now(), &before = set->before();
        sort(now);
        sort(before);
        set->pairs.clear();
        const u32 gap = now.frame - before.frame;
        const bool follows = before.open && gap >= 1 && gap <= LONGEST_GAP;
        const Limits most = limits ? Limits{gap * std::max(limits[0], 0.0), limits[1]} : Limits{};
        for (u32 i = 0; i < now.entries.size(); i++) {
            const Entry& e = now.entries[i];
            const Entry* partner = follows ? find(before, e.address, e.type) : nullptr;
            if (!partner || partner->key != e.key)
                stats.unmatched++;
            else if (!is_plausible(*partner, e, most))
                stats.rejected++;
            else
                set->pairs.push_back({u32(partner - before.entries.data()), i});
        }
        stats.captured = u32(now.entries.size());
        stats.pairs = u32(set->pairs.size());
        stats.frame_gap = follows ? gap : 0;
    }
    if (out) *out = stats;
    return stats.pairs;
}

void psx_motion_apply(PsxMotionSet* set, double t) {
    if (!set) return;
    for (const Pair& pair : set->pairs) {
        const Entry& now = set->now().entries[pair.now];
        i32 values[MOST_VALUES];
        blend_values(now.type, set->before().entries[pair.before].values, now.values, t, values);
        write_values(now.type, now.address, values);
    }
}

static void hand_out(u8 type, const i32* values, void* out) {
    if (has_rotation(type))
        *static_cast<PsxGuestMatrix*>(out) = to_matrix(values);
    else
        std::copy_n(values, type == MOTION_WORD ? 1 : 3, static_cast<i32*>(out));
}

int psx_motion_blend_at(PsxMotionSet* set, u32 type, u32 address, double t, void* out) {
    if (!set || !out || !set->now().open) return -1;
    Capture& now = set->now();
    const Entry* e = nullptr;
    if (now.sorted) {
        e = find(now, address, u8(type));
    } else {
        const auto is_wanted = [=](const Entry& x) { return x.address == address && x.type == type; };
        const auto latest = std::find_if(now.entries.rbegin(), now.entries.rend(), is_wanted);
        if (latest != now.entries.rend()) e = &*latest;
    }
    if (!e || e->type != type) return -1;

    i32 values[MOST_VALUES];
    std::copy_n(e->values, MOST_VALUES, values);
    const u32 index = u32(e - now.entries.data());
    const auto pair =
        std::lower_bound(set->pairs.begin(), set->pairs.end(), index, [](const Pair& p, u32 i) { return p.now < i; });
    const bool paired = now.sorted && pair != set->pairs.end() && pair->now == index;
    if (paired) blend_values(type, set->before().entries[pair->before].values, e->values, t, values);
    hand_out(e->type, values, out);
    return paired;
}
