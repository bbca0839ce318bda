// The notes themselves: where they lie, how they age, how a checkpoint brings them back.
#include "runtime/precision/precision_local.h"

#include "runtime/include/guest_memory.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <vector>

PrecisionNotes g_notes;
int g_pgxp_active;

// --- Memory ---

PGXPValue* note_at(u32 address) {
    PrecisionNotes& n = g_notes;
    if (!n.ram) return nullptr;
    const u32 at = address & 0x1FFFFFFF;
    if (at < 0x800000) return n.ram + (at & g_psx_ram_mask) / 4;
    if (at < 0x1000000) return n.ram + 0x200000 + (at - 0x800000) / 4;
    if (at >= 0x1F000000 && at < 0x1F100000) return n.ram + 0x400000 + (at - 0x1F000000) / 4;
    if ((at & ~0x3FFu) == 0x1F800000) return n.scratch + (at / 4) % SCRATCH_SLOTS;
    return nullptr;
}

void follow_word(PGXPValue& v, u32 word) {
    if (word == v.value) return;
    u16 lost = PGXP_PROJECTION | PGXP_UNCLAMPED;
    if ((v.flags & PGXP_X_VALID) && half_of(word, 0) != half_of(v.value, 0))
        lost |= PGXP_X_VALID | PGXP_Z_VALID | PGXP_X_LOOSE;
    if ((v.flags & PGXP_Y_VALID) && half_of(word, 1) != half_of(v.value, 1))
        lost |= PGXP_Y_VALID | PGXP_Z_VALID | PGXP_Y_LOOSE;
    v.flags &= u16(~lost);
    v.value = word;
}

// --- Checkpoints ---

namespace {

struct Undo {
    PGXPValue* note;
    u32 slot;
    PGXPValue before;
};

struct Checkpoint {
    std::vector<bool> kept; // slots that the log has already
    std::vector<Undo> log;
    PGXPValue* ram;
    RegisterNotes reg;
    u32 now;
    int suppress;
    bool deferred_invalidate;
    bool lossy; // something changed that the log doesn't have
} s_checkpoint;

void step_generation() {
    PrecisionNotes& n = g_notes;
    if (n.suppress) {
        n.deferred_invalidate = true;
        return;
    }
    if (++n.now) return;
    if (n.checkpoint_depth) s_checkpoint.lossy = true;
    if (n.ram) std::fill_n(n.ram, RAM_SLOTS, PGXPValue{});
    std::fill_n(n.scratch, SCRATCH_SLOTS, PGXPValue{});
    n.reg = {};
    n.now = 1;
}

void update_activity() { g_pgxp_active = g_notes.enabled && !g_notes.suppress; }

bool keep_for_rollback(PGXPValue* note) {
    PrecisionNotes& n = g_notes;
    Checkpoint& c = s_checkpoint;
    if (!n.checkpoint_depth) return true;
    if (c.lossy || c.ram != n.ram) return !(c.lossy = true);
    const bool in_scratch = note >= n.scratch && note < n.scratch + SCRATCH_SLOTS;
    const u32 slot = in_scratch ? RAM_SLOTS + u32(note - n.scratch) : u32(note - n.ram);
    if (c.kept[slot]) return true;
    try {
        c.log.push_back({note, slot, *note});
    } catch (const std::bad_alloc&) {
        return !(c.lossy = true);
    }
    c.kept[slot] = true;
    return true;
}

bool allocate_notes() {
    if (!g_notes.ram) g_notes.ram = static_cast<PGXPValue*>(calloc(RAM_SLOTS, sizeof(PGXPValue)));
    return g_notes.ram != nullptr;
}

} // namespace

PGXPValue* note_to_change(u32 address) {
    PGXPValue* note = note_at(address);
    if (note) keep_for_rollback(note);
    return note;
}

void pgxp_checkpoint_begin() {
    PrecisionNotes& n = g_notes;
    if (n.checkpoint_depth++) return;
    Checkpoint& c = s_checkpoint;
    c.log.clear();
    try {
        c.kept.resize(RAM_SLOTS + SCRATCH_SLOTS);
    } catch (const std::bad_alloc&) {
        c.lossy = true;
    }
    c.ram = n.ram;
    c.reg = n.reg;
    c.now = n.now;
    c.suppress = n.suppress;
    c.deferred_invalidate = n.deferred_invalidate;
}

void pgxp_checkpoint_rollback() {
    PrecisionNotes& n = g_notes;
    if (!n.checkpoint_depth || --n.checkpoint_depth) return;
    Checkpoint& c = s_checkpoint;
    for (size_t i = c.log.size(); i-- > 0;) {
        *c.log[i].note = c.log[i].before;
        c.kept[c.log[i].slot] = false;
    }
    c.log.clear();
    n.reg = c.reg;
    const bool incomplete = c.lossy || n.ram != c.ram;
    n.now = incomplete ? std::max(n.now, c.now) : c.now; // notes that stayed mustn't count again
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
    if (PGXPValue* note = note_to_change(address)) note->generation = 0;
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
    n.cpu_mode = true;
    scope->open = 1;
    return 1;
}

void pgxp_projective_scope_end(PGXPProjectiveScope* scope) {
    if (!scope || !scope->open) return;
    g_notes.cpu_mode = scope->was_cpu_mode;
    if (!scope->was_enabled) pgxp_set_enabled(0);
    scope->open = 0;
}

// --- Notes that travel outside ---

namespace {

u32 canonical(u32 address) {
    const u32 at = address & 0x1FFFFFFF;
    return at < 0x800000 ? at & g_psx_ram_mask : at;
}

bool may_travel(u32 address) {
    if ((address & 3) || address > 0xBFFFFFFF) return false;
    const u32 at = address & 0x1FFFFFFF;
    return at < 0x800000 || (at & ~0x3FFu) == 0x1F800000 || psx_mod_gpu_dma_memory_contains(address, 4);
}

int restore(u32 address, u32 live, const PGXPWordCapture* from, bool elsewhere) {
    PrecisionNotes& n = g_notes;
    if (!from || !n.checkpoint_depth || s_checkpoint.lossy || !may_travel(address)) return 0;
    if (from->phys != canonical(from->phys) || (!elsewhere && from->phys != canonical(address))) return 0;
    if (from->value != live || from->valid > 1 || from->generation != s_checkpoint.now) return 0;
    if (from->valid && !n.enabled) return 0;
    PGXPValue* note = note_at(address);
    if (!note) return !from->valid;
    if (!keep_for_rollback(note)) return 0;
    *note = {};
    if (!from->valid) return 1;
    *note = {from->x16, from->y16, from->z, from->flags, from->value, n.now, {}};
    std::copy_n(from->projection, 4, note->projection);
    return 1;
}

} // namespace

int pgxp_capture_word_shadow(u32 address, u32 live, PGXPWordCapture* out) {
    if (!out || !may_travel(address)) return 0;
    *out = {canonical(address), live, g_notes.now, 0, 0, 0, 0, 0, {}};
    const PGXPValue* note = note_at(address);
    if (!g_notes.enabled || !note || !is_current(*note) || note->value != live) return 1;
    out->valid = 1;
    out->x16 = note->x16;
    out->y16 = note->y16;
    out->z = note->z;
    out->flags = note->flags;
    std::copy_n(note->projection, 4, out->projection);
    return 1;
}

int pgxp_restore_word_shadow(u32 address, u32 live, const PGXPWordCapture* from) {
    return restore(address, live, from, false);
}
int pgxp_restore_relocated_word_shadow(u32 address, u32 live, const PGXPWordCapture* from) {
    return restore(address, live, from, true);
}
