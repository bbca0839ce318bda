/* Hooks for the precise positions of guest words. A word that holds a vertex position has a note with the exact
 * value, and the hooks move the notes along when instructions move the words. Each hook is called after its
 * instruction. The interpreter calls the hooks for words that have a note. Translated code only follows words that it
 * moves unchanged. Valid C. */
#ifndef RUNTIME_PRECISION_HOOKS_H
#define RUNTIME_PRECISION_HOOKS_H

#include "runtime/include/guest_memory.h"

#ifdef __cplusplus
extern "C" {
#endif

extern int g_pgxp_active; /* while this is 0, nothing below may be used */

/* The number of each word's note, or 0 if the word has none. When a word moves, only this number is copied. */
extern u32* g_pgxp_words;        /* for words in memory */
extern u32 g_pgxp_registers[34]; /* for the general registers, HI and LO */

/* Flags in g_pgxp_watchers. While any flag is set, every store has to call its hook, even if it could just move the note. */
enum {
    /* Set if words without a note matter as well, because CPU mode is on or all stores are recorded. */
    PGXP_SEES_ALL = 1,
    /* Set while a checkpoint is active that will restore the notes of memory words. */
    PGXP_SEES_CHANGES = 2
};
extern int g_pgxp_watchers;

/* Numbers of entries in g_pgxp_words. The words of RAM, of the mods' memory and of the expansion region come first, then
 * those of the scratchpad. */
enum { PGXP_RAM_WORDS = 0x440000, PGXP_SCRATCH_WORDS = 256 };
u32* pgxp_far_word(u32 address);

/* Returns the entry of g_pgxp_words for the word at this address; null if the word can't have a note. */
static inline u32* pgxp_word(u32 address) {
    if (!(address & NOT_MAIN_RAM)) return g_pgxp_words + (address & g_psx_ram_mask) / 4;
    if ((address & 0x1FFFFC00) == 0x1F800000) return g_pgxp_words + PGXP_RAM_WORDS + address / 4 % PGXP_SCRATCH_WORDS;
    return pgxp_far_word(address);
}
static inline int pgxp_word_is_noted(u32 address) {
    const u32* word = pgxp_word(address);
    return word && *word;
}

/* Move the notes for LW and SW in translated code. If pgxp_follow_store returns 1, the caller has to
 * call the store hook instead. */
static inline void pgxp_follow_load(u32 reg, u32 address) {
    const u32* word = pgxp_word(address);
    g_pgxp_registers[reg] = word ? *word : 0;
}
static inline int pgxp_follow_store(u32 reg, u32 address) {
    u32* word;
    if (g_pgxp_watchers) return 1;
    word = pgxp_word(address);
    if (word) *word = g_pgxp_registers[reg];
    return 0;
}

/* Called after SWC2 has stored register `reg` of the geometry engine at `address`. */
void gte_precision_store_word(u32 address, u32 reg);

/* The hooks. Each receives the instruction and its operands. */
void psx_pgxp_load(CPUState* cpu, u32 instruction, u32 address, u32 value);
void psx_pgxp_store(CPUState* cpu, u32 instruction, u32 address, u32 value);
void psx_pgxp_alu(CPUState* cpu, u32 instruction, u32 result, u32 a, u32 b);
void psx_pgxp_muldiv(CPUState* cpu, u32 instruction, u32 hi, u32 lo, u32 a, u32 b);
void psx_pgxp_cop2(CPUState* cpu, u32 instruction, u32 value, u32 address);

typedef struct PsxPgxpHooks {
    void (*load)(CPUState*, u32, u32, u32);
    void (*store)(CPUState*, u32, u32, u32);
    void (*alu)(CPUState*, u32, u32, u32, u32);
    void (*muldiv)(CPUState*, u32, u32, u32, u32, u32);
    void (*cop2)(CPUState*, u32, u32, u32);
} PsxPgxpHooks;
extern const PsxPgxpHooks pgxp_hooks_table;

#ifdef __cplusplus
}
#endif
#endif
