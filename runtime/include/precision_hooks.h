/* Precise geometry as guest code meets it: after such an instruction, these calls carry noted positions along. Translated
 * code makes the first one, and the others where it only carries words around; what runs in the interpreter makes all.
 * Valid C. */
#ifndef RUNTIME_PRECISION_HOOKS_H
#define RUNTIME_PRECISION_HOOKS_H

#include "runtime/include/cpu_state.h"

#ifdef __cplusplus
extern "C" {
#endif

extern int g_pgxp_active; /* the calls are only of use while this is set */

/* SWC2: register `reg` of the geometry engine was stored at `address`. */
void gte_precision_store_word(u32 address, u32 reg);

/* Each gets the instruction and what it worked on. */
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
