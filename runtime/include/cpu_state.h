/* The context of the guest's processor. Separately built libraries of translated code depend on the order and widths of the
 * fields, so these must never change. Valid C. */
#ifndef RUNTIME_CPU_STATE_H
#define RUNTIME_CPU_STATE_H

#include "common/types.h"

enum { COP0_SR = 12, COP0_CAUSE = 13, COP0_EPC = 14, COP0_PRID = 15 };
enum { NO_LOAD = 32 }; /* index of the "none" slot in load_ready */

typedef struct CPUState {
    u32 gpr[32];
    /* The guest's next address. When a function of a library is called (overlay_library.h), 0 stands for the function's top. */
    u32 pc;
    u32 hi;
    u32 lo;
    u32 cop0[32];
    u32 gte_data[32];
    u32 gte_ctrl[32]; /* register 31 is FLAG */
    u32 (*read_word)(u32 address);
    void (*write_word)(u32 address, u32 value);
    u32 (*read_half)(u32 address);
    void (*write_half)(u32 address, u32 value);
    u32 (*read_byte)(u32 address);
    void (*write_byte)(u32 address, u32 value);
    u64 muldiv_ready_cycle; /* cycle at which HI and LO of the last multiply or divide can be read */
    u64 gte_ready_cycle;    /* cycle at which the last geometry command's results can be read */
    u8 load_ready[33];      /* for each register: free instruction slots left in the shadow of a load (guest_cycles.h) */
    u8 load_cur;            /* register whose slots the next instruction uses up */
    u8 load_last;           /* destination of the instruction before the current one if that was a load, or else NO_LOAD */
    u8 load_pending;        /* destination of the load that was just executed, or NO_LOAD */
    u32 load_latency;       /* number of free slots that the pending load will get */
} CPUState;

#endif
