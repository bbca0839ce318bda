// Precise screen positions. Guest words and registers only hold rounded positions; notes keep the exact ones. The geometry
// engine makes the notes, the processor's moves carry them along, and the GPU looks them up by a vertex's address. A note is
// only trusted while the guest word is still the one that it was made for, so code that moves data unseen costs precision, but
// never puts a vertex in the wrong place.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/include/precision_hooks.h"

enum PgxpFlag : u16 {
    PGXP_X_VALID = 0x01, // x16 is the exact value of the word's low half
    PGXP_Y_VALID = 0x02, // y16 is the exact value of the word's high half
    PGXP_Z_VALID = 0x04,
    PGXP_PROJECTION = 0x08,
    // The half isn't x16 rounded down. x16 may be anywhere in (half - 1, half + 2).
    PGXP_X_LOOSE = 0x10,
    PGXP_Y_LOOSE = 0x20,
    // The geometry engine had to clamp the vertex before it projected it, so the guest word may be far from the exact position.
    // projection[2] is the depth before clamping.
    PGXP_UNCLAMPED = 0x40
};

struct PGXPValue {
    i32 x16, y16; // precise position in pixels, 16.16 fixed point
    u16 z, flags;
    u32 value;           // the guest word that the note belongs to
    u32 generation;      // generation of the note; 0 is never current
    float projection[4]; // the position before the perspective division
};
static_assert(sizeof(PGXPValue) == 36);

// --- Switches ---
void pgxp_set_enabled(int on);
int pgxp_enabled();
int pgxp_active(); // returns whether notes are enabled and not suppressed
// In CPU mode, notes also follow the processor's arithmetic, not only its moves.
int pgxp_set_cpu_mode(int on);
int pgxp_cpu_mode();
int pgxp_set_projection_tracking(int on);
int pgxp_projection_tracking();
// Sets how many pixels a vertex may be moved by its precise position. Any distance is allowed if this is negative.
void pgxp_set_tolerance(float pixels);
float pgxp_tolerance();
// Lets vertices without a note use one from the same place on the screen.
int pgxp_set_position_fallback(int on);
int pgxp_position_fallback();
// Computes positions from the values that the geometry engine has before it clamps them.
int pgxp_set_preserve_projection(int on);
int pgxp_preserve_projection();
int pgxp_set_culling(int on); // lets precise positions decide which faces are back faces
int pgxp_culling();

// --- Invalidating notes ---
void pgxp_invalidate_all();
void pgxp_invalidate_word(u32 address);
// Suspends all notes until the matching call of pgxp_suppress_end(). Calls may be nested.
int pgxp_suppress_begin();
int pgxp_suppress_end();

// --- Rollback. Checkpoints nest, but only the outermost one is saved and restored ---
void pgxp_checkpoint_begin();
void pgxp_checkpoint_rollback();

struct PGXPWordCapture {
    u32 phys, value, generation, valid;
    i32 x16, y16;
    u16 z, flags;
    float projection[4];
};
int pgxp_capture_word_shadow(u32 address, u32 live, PGXPWordCapture* out);
int pgxp_restore_word_shadow(u32 address, u32 live, const PGXPWordCapture* from);
int pgxp_restore_relocated_word_shadow(u32 address, u32 live, const PGXPWordCapture* from);

// Turns on notes and CPU mode while a mod draws the scene again in its own projection.
struct PGXPProjectiveScope {
    u32 was_enabled, was_cpu_mode, open;
};
int pgxp_projective_scope_begin(PGXPProjectiveScope* scope);
void pgxp_projective_scope_end(PGXPProjectiveScope* scope);

// --- The geometry engine's side ---
struct PGXPMvmva {
    u32 matrix, vector, translation, shift;
    i16 operands[12]; // the matrix row by row, then the vector
    i64 terms[3];     // the translation times 4096
    u32 mac[3], ir[3];
    u32 flag;
};
void pgxp_gte_push_sxy(i32 x16, i32 y16, u16 depth, u32 sxy);
void pgxp_gte_mark_unclamped(u32 depth);
void pgxp_gte_set_projection(const float projection[4]);
// Projects a vertex precisely. Returns 0 if that fails, 2 if the engine clamps its own result, and 1 otherwise.
int pgxp_project_precise(i64 mac1, i64 mac2, i64 mac3, int shift, int ir1, int ir2, int sz3, u32 plane, int ofx, int ofy,
                         i64 x_num, i64 x_den, i32* x16, i32* y16);
int pgxp_ppp_accept(i32 x16, i32 y16, u32 sxy);
void pgxp_gte_reg_written(u32 reg, u32 value);
void pgxp_gte_op_end(u32 command);
void pgxp_gte_mvmva(const PGXPMvmva* op);
int pgxp_gte_nclip_precise(const u32 sxy[3], i64* area);
void pgxp_store_gte_reg(u32 address, u32 reg);
int pgxp_store_flagged_gte_sxy(u32 address, u32 reg, u32 live, u32 stored);
int pgxp_load_precise_word(u32 address, u32 live, i32* x16, i32* y16, u16* depth);
int pgxp_get_gte_sxy(u32 index, i32* x16, i32* y16);
int pgxp_get_gte_sxy_checked(u32 index, u32 value, int check, i32* x16, i32* y16);
int pgxp_get_gte_projection(u32 index, u32 value, float out[4]);

// --- The GPU's side ---
// Finds the precise position of a vertex. `address` is where the guest has stored the vertex, or 0xFFFFFFFF if that is
// unknown. `x` and `y` are the position as the GPU decoded it. Returns 2 if the vertex has a note of its own, 1 if the
// position comes from a note for the same place on the screen, and 0 if the rounded position has to be used.
int pgxp_get_precise_vertex(u32 address, u32 word, i32 x, i32 y, i32* x16, i32* y16, u16* depth);
int pgxp_probe_precise_vertex(u32 address, u32 word, i32 x, i32 y);
float pgxp_get_unclamped_depth(u32 address, u32 word);
int pgxp_load_projection(u32 address, u32 word, float out[4]);

// --- At start-up: settings, environment and mods decide together ---
void pgxp_mod_request(int on, int cpu, int cull);
int pgxp_mod_requested(int* cpu, int* cull);
int pgxp_mod_request_take(int* cpu, int* cull);

struct PGXPSessionConfig {
    i32 geometry_correction, perspective_texturing, cpu_mode;
    float tolerance;
    i32 position_fallback, tolerance_set, position_fallback_set, preserve_projection, mod_only, netplay_enabled;
};
struct PGXPSessionResult {
    i32 geometry_correction, perspective_texturing, cpu_mode, culling;
};
struct PGXPSessionReport {
    i32 config[3];      // geometry, perspective, CPU mode
    i32 environment[4]; // geometry, perspective, CPU mode, culling; -1 if unset
    i32 mod_request, mod_cpu_mode, mod_culling, mod_only, netplay;
};
static_assert(sizeof(PGXPSessionReport) == 48);
void psx_pgxp_session_arm(PGXPSessionResult* result, const PGXPSessionConfig* config, PGXPSessionReport* report);

// --- Diagnostics ---
// clang-format off
#define PGXP_COUNTERS(X) \
    X(lookups) X(dataflow_hit) X(fallback_hit) X(native) X(value_mismatch) X(trunc_reject) X(tolerance_reject) \
    X(depth_only) X(w_valid) X(produced) X(swc2_stores) X(ppp_produced) X(ppp_window_fallback) X(tri_precise) \
    X(tri_mixed) X(tri_native) X(rect_bypass) X(rect_partial) X(nclip_precise) X(nclip_disagree) X(nclip_corrected) \
    X(word_lookups) X(word_hit) X(word_untracked) X(word_mismatch) X(word_partial) X(word_no_z)
// clang-format on
struct PGXPStats {
#define PGXP_COUNTER(name) u64 name;
    PGXP_COUNTERS(PGXP_COUNTER)
#undef PGXP_COUNTER
};
void pgxp_get_stats(PGXPStats* out);
void pgxp_note_rect_bypass(int whole);
void pgxp_note_nclip(int disagree, int corrected);
void pgxp_note_triangle(int precise_vertices);

struct PGXPStoreRecord {
    u64 sequence;
    u32 frame, pc, address, value;
    u8 kind, reg, was_current, reserved; // `kind` is the instruction's opcode
    u16 old_flags, new_flags;
    i32 new_x16, new_y16;
};
static_assert(sizeof(PGXPStoreRecord) == 40);
struct PGXPTriangleRecord {
    u64 sequence;
    u32 frame, source;
    u8 opcode, in_checkpoint, precise, reserved;
    struct {
        u32 word;
        i32 x16, y16;
        u16 depth, from; // `from` is the result of pgxp_get_precise_vertex
    } vertex[3];
    u32 unused[3];
};
static_assert(sizeof(PGXPTriangleRecord) == 80);
struct PGXPMissRecord {
    u64 sequence;
    u32 address;
    i32 live;
    u32 noted;
    // `kind` is the reason for the miss: 1 untracked, 2 another word, 3 half a position, 4 no depth.
    u8 flags, was_current, kind, reserved;
};
static_assert(sizeof(PGXPMissRecord) == 24);
void pgxp_note_triangle_detail(const PGXPTriangleRecord* record);
// Each of these returns the number of records that were ever written. The index of a record is its sequence modulo the
// capacity.
u64 pgxp_store_ring(const PGXPStoreRecord** ring, u32* capacity);
u64 pgxp_tri_ring(const PGXPTriangleRecord** ring, u32* capacity);
u64 pgxp_word_miss_ring(const PGXPMissRecord** ring, u32* capacity);
void pgxp_set_trace_sources(u32 (*pc)(), u32 (*frame)()); // also starts recording
enum PgxpShadowKind { PGXP_MEMORY, PGXP_GPR, PGXP_GTE };
int pgxp_debug_shadow(int kind, u32 index, int* current, PGXPValue* out);
