// Stores the notes, invalidates them, and restores them when a checkpoint is rolled back.
#include "runtime/precision/precision_local.h"

#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <vector>

PrecisionNotes g_notes;
int g_pgxp_active, g_pgxp_watchers;
u32 *g_pgxp_words, g_pgxp_registers[34];

extern "C" u32* pgxp_far_word(u32 address) {
    const u32 at = physical_address(address);
    if (at >= 0x800000 && at < 0x1000000) return g_pgxp_words + 0x200000 + (at - 0x800000) / 4;
    if (at >= 0x1F000000 && at < 0x1F100000) return g_pgxp_words + 0x400000 + (at - 0x1F000000) / 4;
    return nullptr;
}

// --- Checkpoints ---

namespace {

struct Undo {
    u32 *word, before;
};

struct Checkpoint {
    std::vector<Undo> log;
    const u32* words;
    u32 gpr[34];
    RegisterNotes reg;
    u32 now;
    int suppress;
    bool deferred_invalidate;
    bool lossy; // the log lacks a change, so a rollback would be incomplete
} s_checkpoint;

void step_generation() {
    PrecisionNotes& n = g_notes;
    if (n.suppress) {
        n.deferred_invalidate = true;
        return;
    }
    if (++n.now) return;
    if (n.checkpoint_depth) s_checkpoint.lossy = true;
    if (n.notes) std::fill_n(n.notes, NOTES, PGXPValue{});
    n.reg = {};
    n.now = 1;
}

void update_activity() { g_pgxp_active = g_notes.enabled && !g_notes.suppress; }

bool allocate_notes() {
    if (!g_notes.notes) g_notes.notes = static_cast<PGXPValue*>(calloc(NOTES, sizeof(PGXPValue)));
    if (!g_pgxp_words) g_pgxp_words = static_cast<u32*>(calloc(PGXP_RAM_WORDS + PGXP_SCRATCH_WORDS, sizeof(u32)));
    return g_notes.notes && g_pgxp_words;
}

} // namespace

void keep_for_rollback(u32* word) {
    Checkpoint& c = s_checkpoint;
    if (c.lossy || c.words != g_pgxp_words) {
        c.lossy = true;
        return;
    }
    try {
        c.log.push_back({word, *word});
    } catch (const std::bad_alloc&) {
        c.lossy = true;
    }
}

void pgxp_checkpoint_begin() {
    PrecisionNotes& n = g_notes;
    if (n.checkpoint_depth++) return;
    update_watchers();
    Checkpoint& c = s_checkpoint;
    c.log.clear();
    c.words = g_pgxp_words;
    std::ranges::copy(g_pgxp_registers, c.gpr);
    c.reg = n.reg;
    c.now = n.now;
    c.suppress = n.suppress;
    c.deferred_invalidate = n.deferred_invalidate;
}

void pgxp_checkpoint_rollback() {
    PrecisionNotes& n = g_notes;
    if (!n.checkpoint_depth || --n.checkpoint_depth) return;
    update_watchers();
    Checkpoint& c = s_checkpoint;
    for (size_t i = c.log.size(); i-- > 0;) *c.log[i].word = c.log[i].before;
    c.log.clear();
    std::ranges::copy(c.gpr, g_pgxp_registers);
    n.reg = c.reg;
    const bool incomplete = c.lossy || g_pgxp_words != c.words;
    // After an incomplete rollback, newer notes may be left over. If the generation went back, they would become valid again.
    n.now = incomplete ? std::max(n.now, c.now) : c.now;
    n.suppress = c.suppress;
    n.deferred_invalidate = c.deferred_invalidate;
    update_activity();
    c.lossy = false;
    if (incomplete) step_generation();
}

// --- Switches ---

void pgxp_set_enabled(int on) {
    PrecisionNotes& n = g_notes;
    bool want = on != 0;
    if (want && !allocate_notes()) want = false;
    if (want == n.enabled) return;
    n.enabled = want;
    step_generation();
    update_activity();
}
int pgxp_enabled() { return g_notes.enabled; }
int pgxp_active() { return g_pgxp_active; }

void pgxp_invalidate_all() { step_generation(); }

void pgxp_invalidate_word(u32 address) {
    if (!g_pgxp_active) return;
    if (u32* word = pgxp_word(address)) set_word(word, 0);
}

int pgxp_suppress_begin() {
    g_notes.suppress++;
    update_activity();
    return g_pgxp_active;
}

int pgxp_suppress_end() {
    PrecisionNotes& n = g_notes;
    if (!n.suppress) return 0;
    if (--n.suppress) return n.suppress;
    if (n.deferred_invalidate) {
        n.deferred_invalidate = false;
        step_generation();
    }
    update_activity();
    return g_pgxp_active;
}

void update_watchers() {
    g_pgxp_watchers =
        (g_notes.cpu_mode || g_notes.is_recorded ? PGXP_SEES_ALL : 0) | (g_notes.checkpoint_depth ? PGXP_SEES_CHANGES : 0);
}

int pgxp_set_cpu_mode(int on) {
    if (on && !g_notes.cpu_mode) { // exact values are only kept up to date in CPU mode
        std::ranges::fill(g_notes.reg.gpr_s, PGXPScalar{});
        std::ranges::fill(g_notes.reg.gte_s, PGXPScalar{});
        std::ranges::fill(g_notes.reg.gtc_s, PGXPScalar{});
    }
    g_notes.cpu_mode = on != 0;
    update_watchers();
    return g_notes.cpu_mode;
}
int pgxp_cpu_mode() { return g_notes.cpu_mode; }

int pgxp_set_projection_tracking(int on) {
    if (g_notes.projection_tracking != (on != 0)) step_generation();
    return g_notes.projection_tracking = on != 0;
}

int pgxp_projective_scope_begin(PGXPProjectiveScope* scope) {
    PrecisionNotes& n = g_notes;
    if (!scope || scope->open) return 0;
    scope->was_enabled = n.enabled;
    scope->was_cpu_mode = n.cpu_mode;
    if (!n.enabled) {
        pgxp_set_enabled(1);
        if (!n.enabled) return 0;
    }
    pgxp_set_cpu_mode(1);
    scope->open = 1;
    return 1;
}

void pgxp_projective_scope_end(PGXPProjectiveScope* scope) {
    if (!scope || !scope->open) return;
    pgxp_set_cpu_mode(scope->was_cpu_mode);
    if (!scope->was_enabled) pgxp_set_enabled(0);
    scope->open = 0;
}

// --- Notes that other code saves and restores ---

namespace {

u32 canonical(u32 address) {
    const u32 at = physical_address(address);
    return at < 0x800000 ? at & g_psx_ram_mask : at;
}

bool may_travel(u32 address) {
    if ((address & 3) || address > 0xBFFFFFFF) return false;
    const u32 at = physical_address(address);
    return at < 0x800000 || (at & ~0x3FFu) == 0x1F800000 || psx_mod_gpu_dma_memory_contains(address, 4);
}

int restore(u32 address, u32 live, const PGXPWordCapture* from, bool elsewhere) {
    PrecisionNotes& n = g_notes;
    if (!from || !n.checkpoint_depth || s_checkpoint.lossy || !may_travel(address)) return 0;
    if (from->phys != canonical(from->phys) || (!elsewhere && from->phys != canonical(address))) return 0;
    if (from->value != live || from->valid > 1 || from->generation != s_checkpoint.now) return 0;
    if (from->valid && !n.enabled) return 0;
    u32* word = g_pgxp_words ? pgxp_word(address) : nullptr;
    if (!word) return !from->valid;
    PGXPValue v = {from->x16, from->y16, from->z, from->flags, from->value, n.now, {}};
    std::copy_n(from->projection, 4, v.projection);
    set_word(word, from->valid ? new_note(v) : 0);
    return !s_checkpoint.lossy;
}

} // namespace

int pgxp_capture_word_shadow(u32 address, u32 live, PGXPWordCapture* out) {
    if (!out || !may_travel(address)) return 0;
    *out = {canonical(address), live, g_notes.now, 0, 0, 0, 0, 0, {}};
    const PGXPValue& note = note_at(address);
    if (!g_notes.enabled || !is_current(note) || note.value != live) return 1;
    out->valid = 1;
    out->x16 = note.x16;
    out->y16 = note.y16;
    out->z = note.z;
    out->flags = note.flags;
    std::copy_n(note.projection, 4, out->projection);
    return 1;
}

int pgxp_restore_word_shadow(u32 address, u32 live, const PGXPWordCapture* from) { return restore(address, live, from, false); }
int pgxp_restore_relocated_word_shadow(u32 address, u32 live, const PGXPWordCapture* from) {
    return restore(address, live, from, true);
}
