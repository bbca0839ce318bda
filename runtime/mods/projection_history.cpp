// Interpolates the views with which the guest projects vertices, between two of its frames.
#include "runtime/include/plugin_motion.h"

#include "runtime/core/cycle_windows.h"
#include "runtime/gte/gte.h"
#include "runtime/include/console.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

namespace {

constexpr double LARGEST_TURN = 1.2; // in radians

// A projection is identified by its call site and by what it projects.
struct Call {
    u32 site, command;
    u32 vectors[6];
    bool operator==(const Call&) const = default;
};

struct Projection {
    Call call;
    // `before` is the view of the same projection one frame earlier.
    PsxGuestMatrix view, before;
    bool blendable;
};

u64 key_of(const Call& call) {
    u64 hash = 0x14650FB0739D0383;
    const auto add = [&](u32 word) { hash = (hash ^ word) * 0x100000001B3; };
    add(call.site);
    add(call.command);
    for (const u32 word : call.vectors) add(word);
    return hash;
}

} // namespace

struct PsxProjectionHistory {
    u32 capacity;
    std::vector<Projection> current, previous;
    std::unordered_map<u64, std::vector<u32>> index; // maps each key to the positions of its projections, in ascending order
    std::vector<u8> used;                            // for each position, whether it has a partner
    PsxProjectionStats stats;
    // Whether projections of the last capture can have partners in the next one.
    bool complete;
    enum { IDLE, CAPTURING, REPLAYING } state;
    double t;
};

static std::vector<PsxProjectionHistory*> s_histories;
static PsxProjectionHistory* s_active; // the history that receives the guest's commands

static int on_projection(CPUState* cpu, u32 command);

static void activate(PsxProjectionHistory* history) {
    s_active = history;
    g_psx_projection_command = history ? on_projection : nullptr;
}

static void deactivate(const PsxProjectionHistory* history) {
    if (s_active == history) activate(nullptr);
}

static void forget(PsxProjectionHistory& h) {
    h.current.clear();
    h.previous.clear();
    h.index.clear();
    h.used.clear();
    h.stats = {};
    h.complete = false;
    h.state = h.IDLE;
}

PsxProjectionHistory* psx_projection_create(u32 capacity) {
    constexpr u32 LARGEST = 0x40000;
    if (!capacity || capacity > LARGEST) return nullptr;
    try {
        auto history = std::make_unique<PsxProjectionHistory>();
        history->capacity = capacity;
        history->current.reserve(capacity);
        history->previous.reserve(capacity);
        s_histories.push_back(history.get());
        return history.release();
    } catch (const std::exception&) {
        return nullptr;
    }
}

void psx_projection_destroy(PsxProjectionHistory* history) {
    if (!history) return;
    deactivate(history);
    std::erase(s_histories, history);
    delete history;
}

void psx_projection_invalidate(PsxProjectionHistory* history) {
    if (!history) return;
    deactivate(history);
    forget(*history);
}

void psx_projection_reset_session() {
    for (PsxProjectionHistory* history : s_histories) forget(*history);
    activate(nullptr);
}

void psx_projection_stats(const PsxProjectionHistory* history, PsxProjectionStats* out) {
    if (out) *out = history ? history->stats : PsxProjectionStats{};
}

// --- The geometry engine's registers ---

static Projection read_projection(const CPUState* cpu, u32 command) {
    enum { RA = 31, TRANSLATION = 5, RTPS = 1 };
    Projection p = {};
    p.call.site = physical_address(cpu->gpr[RA]);
    p.call.command = command;
    const int words = (command & 0x3F) == RTPS ? 2 : 6;
    for (int i = 0; i < words; i++) p.call.vectors[i] = i % 2 ? u16(cpu->gte_data[i]) : cpu->gte_data[i];
    memcpy(p.view.rotation, cpu->gte_ctrl, sizeof p.view.rotation);
    memcpy(p.view.translation, cpu->gte_ctrl + TRANSLATION, sizeof p.view.translation);
    return p;
}

static void write_view(CPUState* cpu, const PsxGuestMatrix& view) {
    for (int i = 0; i < 4; i++) cpu->gte_ctrl[i] = u16(view.rotation[2 * i]) | u32(u16(view.rotation[2 * i + 1])) << 16;
    cpu->gte_ctrl[4] = u32(i32(view.rotation[8]));
    for (int i = 0; i < 3; i++) cpu->gte_ctrl[5 + i] = u32(view.translation[i]);
}

static bool is_same(const PsxGuestMatrix& a, const PsxGuestMatrix& b) {
    return std::equal(a.rotation, std::end(a.rotation), b.rotation) &&
           std::equal(a.translation, std::end(a.translation), b.translation);
}

// --- Capture ---

void psx_projection_capture_begin(PsxProjectionHistory* history) {
    if (!history || g_psx_render_pass_active) return;
    PsxProjectionHistory& h = *history;
    std::swap(h.current, h.previous);
    h.current.clear();
    h.index.clear(); // the index belongs to the previous frame
    h.stats = {};
    h.state = h.CAPTURING;
    activate(history);
}

static void build_index(PsxProjectionHistory& h, const std::vector<Projection>& projections) {
    h.index.clear();
    for (u32 i = 0; i < projections.size(); i++) h.index[key_of(projections[i].call)].push_back(i);
    h.used.assign(projections.size(), false);
}

static double distance(const PsxGuestMatrix& a, const PsxGuestMatrix& b) {
    double sum = 0;
    for (int i = 0; i < 3; i++) sum += std::pow(double(a.translation[i]) - b.translation[i], 2);
    for (int i = 0; i < 9; i++) sum += std::pow((a.rotation[i] - b.rotation[i]) * 0.0625, 2);
    return sum;
}

// Returns the same projection in the previous frame, or null. If there are several, returns the one with the most similar view.
static const Projection* take_partner(PsxProjectionHistory& h, const Projection& p) {
    const auto found = h.index.find(key_of(p.call));
    if (found == h.index.end()) return nullptr;
    int nearest = -1;
    double least = 0;
    for (const u32 i : found->second) {
        if (h.used[i] || h.previous[i].call != p.call) continue;
        const double d = distance(h.previous[i].view, p.view);
        if (nearest >= 0 && d >= least) continue;
        nearest = int(i);
        least = d;
    }
    if (nearest < 0) return nullptr;
    h.used[size_t(nearest)] = true;
    return &h.previous[size_t(nearest)];
}

static bool can_blend(const Projection& p, double max_move) {
    for (int i = 0; i < 3; i++)
        if (std::abs(double(p.view.translation[i]) - p.before.translation[i]) > max_move) return false;
    PsxGuestMatrix between;
    return psx_motion_blend_matrix(&p.before, &p.view, 0.5, LARGEST_TURN, &between) != 0;
}

static void find_partners(PsxProjectionHistory& h, double max_move) {
    build_index(h, h.previous);
    for (Projection& p : h.current) {
        const Projection* partner = take_partner(h, p);
        if (!partner) {
            h.stats.unmatched++;
            continue;
        }
        p.before = partner->view;
        p.blendable = can_blend(p, max_move);
        (p.blendable ? h.stats.blendable : h.stats.rejected)++;
        h.stats.changed += p.blendable && !is_same(p.before, p.view);
    }
}

void psx_projection_capture_end(PsxProjectionHistory* history, i32 frames, double max_move) {
    if (!history) return;
    constexpr i32 MOST_FRAMES = 8;
    PsxProjectionHistory& h = *history;
    deactivate(history);
    h.state = h.IDLE;
    h.stats.captured = u32(h.current.size());
    if (h.complete && frames >= 1 && frames <= MOST_FRAMES && !h.stats.dropped)
        find_partners(h, frames * max_move);
    else
        h.stats.unmatched = h.stats.captured;
    h.complete = !h.stats.dropped && h.stats.captured;
    build_index(h, h.current);
}

// --- Replay ---

void psx_projection_replay_begin(PsxProjectionHistory* history, u32 t16) {
    if (!history || !g_psx_render_pass_active) return;
    PsxProjectionHistory& h = *history;
    h.state = h.REPLAYING;
    h.used.assign(h.current.size(), false);
    h.stats.replayed = 0;
    h.t = std::min(t16, 65536u) / 65536.0;
    activate(history);
}

void psx_projection_replay_end(PsxProjectionHistory* history) {
    if (!history) return;
    history->state = history->IDLE;
    deactivate(history);
}

static int replay(PsxProjectionHistory& h, CPUState* cpu, const Projection& p) {
    const auto found = h.index.find(key_of(p.call));
    if (found == h.index.end()) return 0;
    for (const u32 i : found->second) {
        const Projection& captured = h.current[i];
        if (h.used[i] || captured.call != p.call || !is_same(captured.view, p.view)) continue;
        h.used[i] = true;
        if (!captured.blendable || is_same(captured.before, captured.view)) return 0;
        PsxGuestMatrix between;
        psx_motion_blend_matrix(&captured.before, &captured.view, h.t, LARGEST_TURN, &between);
        write_view(cpu, between);
        h.stats.replayed++;
        return 1;
    }
    return 0;
}

static int on_projection(CPUState* cpu, u32 command) {
    PsxProjectionHistory& h = *s_active;
    if (h.state == h.REPLAYING) {
        if (g_psx_render_pass_active) return replay(h, cpu, read_projection(cpu, command));
        psx_projection_replay_end(&h); // the pass has ended without calling psx_projection_replay_end
        return 0;
    }
    if (h.state != h.CAPTURING || g_psx_render_pass_active) return 0;
    if (h.current.size() < h.capacity)
        h.current.push_back(read_projection(cpu, command));
    else
        h.stats.dropped++;
    return 0;
}
