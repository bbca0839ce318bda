/* The geometry engine (coprocessor 2) as guest code sees it: 32 data and 32 control registers in CPUState, and one function for
 * all commands. Valid C, because translated code calls these functions directly. */
#ifndef RUNTIME_GTE_H
#define RUNTIME_GTE_H

#include "common/types.h"
#include "runtime/include/cpu_state.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Read and write a data register. MFC2 and SWC2 read, MTC2 and LWC2 write. */
u32 gte_read_data(CPUState* cpu, u32 reg);
void gte_write_data(CPUState* cpu, u32 reg, u32 value);

/* Read and write a control register, for CFC2 and CTC2. */
u32 gte_read_ctrl(CPUState* cpu, u32 reg);
void gte_write_ctrl(CPUState* cpu, u32 reg, u32 value);

/* Runs one command (the low 25 bits of the instruction) and starts the engine's busy time. */
void gte_execute(CPUState* cpu, u32 command);

#ifdef __cplusplus
}
#endif
#endif
