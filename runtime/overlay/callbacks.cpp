// The functions and variables that the runtime provides for overlay libraries. PSX_OVERLAY_SLOTS in
// runtime/include/overlay_library.h lists them.
#include "runtime/core/interrupts.h"
#include "runtime/core/translated_code.h"
#include "runtime/gte/enhancements.h"
#include "runtime/include/plugin_api.h"
#include "runtime/interpreter/precise_slice.h"
#include "runtime/overlay/overlay_local.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/cull.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"

extern "C" {

// --- For functions in the common form ---

static void overlay_dispatch_call_probed(CPUState* ctx, u32 target, u32 return_address) {
    psx_dispatch_call(ctx, target, return_address);
}
static void overlay_ci_at_wrapper(CPUState* ctx, u32 next) { overlay_block_end(ctx, next); }
static void overlay_ci_wrapper(CPUState* ctx) { overlay_block_end(ctx, ctx->pc); }
static void overlay_cpu_charge(u32 cycles) { psx_cyc_charge(cycles); }
static void psx_icache_fetch_fn(CPUState* ctx, u32 pc) { psx_icache_fetch(ctx, pc); }
// Called when a function is entered at an address for which it has no code. The function then returns with this address in
// ctx->pc, and the interpreter continues there.
static void psx_native_bad_entry(CPUState*, u32 function, u32 pc) {
    set_loader_message("function 0x%08X was entered at 0x%08X, where it has no code", function, pc);
}

// Always 0, because calls never have to be unwound here.
static int g_psx_call_bail, g_psx_bail_first, g_psx_bail_resolved;
static int psx_restore_state_escape() { return 0; }

// Code that a mod has hooked runs interpreted. Libraries only call these functions for other code, so there is nothing to do.
static int psx_mod_function_entry(CPUState*, u32) { return 0; }
static void psx_mod_instruction(CPUState*, u32, u32) {}
static u32 psx_mod_memory_address(CPUState*, u32, u32, u32 address) { return address; }
}

#define PRESENT(name) (void*)&name,
#define ABSENT(name) nullptr,

PsxOverlayCallbacks* overlay_loader_callbacks() {
    static PsxOverlayCallbacks s_callbacks = {{PSX_OVERLAY_SLOTS(PRESENT, PRESENT, ABSENT)}};
    return &s_callbacks;
}
