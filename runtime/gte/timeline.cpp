// Geometry engine: keeps its records valid when the guest's history changes, or code runs whose effects will be undone.
#include "runtime/gte/view.h"

#include "runtime/precision/precision.h"

u32 g_gte_generation = 1, g_gte_speculative;
static bool s_invalidated; // set if the records have to be invalidated when speculation ends

void gte_next_generation() {
    gte_forget_facing();
    gte_forget_positions();
    if (!++g_gte_generation) g_gte_generation = 1;
}

void gte_precision_timeline_invalidate() {
    pgxp_invalidate_all();
    if (g_gte_speculative)
        s_invalidated = true;
    else
        gte_next_generation();
}

void gte_precision_speculative_begin() {
    if (!g_gte_speculative++) s_invalidated = false;
    pgxp_suppress_begin();
}

void gte_precision_speculative_end() {
    if (!g_gte_speculative) return;
    pgxp_suppress_end();
    if (--g_gte_speculative || !s_invalidated) return;
    s_invalidated = false;
    gte_next_generation();
}

// --- Rollback ---

static struct {
    int depth;
    u32 generation, speculative;
    bool invalidated;
} s_checkpoint;

int gte_precision_checkpoint_begin() {
    pgxp_checkpoint_begin();
    auto& c = s_checkpoint;
    if (c.depth++) return c.depth - 1;
    gte_positions_checkpoint();
    c.generation = g_gte_generation;
    c.speculative = g_gte_speculative;
    c.invalidated = s_invalidated;
    return 0;
}

void gte_precision_checkpoint_rollback() {
    auto& c = s_checkpoint;
    if (c.depth && --c.depth == 0) {
        g_gte_speculative = c.speculative;
        s_invalidated = c.invalidated;
        if (!gte_positions_rollback() || g_gte_generation < c.generation)
            gte_next_generation();
        else
            g_gte_generation = c.generation;
    }
    pgxp_checkpoint_rollback();
}

// --- The same code runs again ---

int gte_replay_side_effects_begin() {
    if (g_gte_replay) return 0;
    g_gte_replay = true;
    pgxp_suppress_begin();
    return 1;
}

u32 gte_replay_side_effects_end() {
    if (!g_gte_replay) return 0;
    pgxp_suppress_end();
    g_gte_replay = false;
    return 0;
}

// --- Words on their way through memory ---

extern "C" void gte_precision_store_word(u32 address, u32 reg) {
    if (reg >= SXY0 && reg <= SXYP && !g_gte_replay) pgxp_store_gte_reg(address, reg);
}

int gte_precision_load_word(u32 address, u32 value, i32* x, i32* y, u16* depth) {
    return g_gte_speculative ? 0 : pgxp_load_precise_word(address, value, x, y, depth);
}
