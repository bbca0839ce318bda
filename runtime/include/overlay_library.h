/* The interface between the runtime and separately built libraries of translated overlay code. Valid C.
 *
 * The library exports these functions:
 *     u32 overlay_abi(void)                      PSX_OVERLAY_ABI
 *     u64 overlay_pair_id(void)                  the value of the P line in its manifest; must be missing if there is no P line
 *     void overlay_init(PsxOverlayCallbacks*)    called once, before the functions below
 *     void overlay_flush_cycles(void)            charges the cycles that the library has counted by itself
 *     void func_8003A000(CPUState*)              one for each F line, the common form: runs the guest from ctx->pc, or from the
 *                                                function's top when that is 0, and leaves the next address there
 * It may also export this one, so that the dispatcher and other translated code can call its functions directly:
 *     PsxCode overlay_code(u32 address)          the same functions in the form of translated_code.h */
#ifndef RUNTIME_OVERLAY_LIBRARY_H
#define RUNTIME_OVERLAY_LIBRARY_H

#include "common/types.h"

enum { PSX_OVERLAY_ABI = 0x22 };

/* The functions and variables whose addresses a library gets. Their order must never change.
 *   SLOT  provided by the runtime
 *   CODE  the same, and translated code uses it by this name
 *   NONE  null, and not to be used by libraries from elsewhere. To provide one, include the header that declares it in
 *         runtime/overlay/callbacks.cpp, and change it to SLOT here */
#define PSX_OVERLAY_SLOTS(SLOT, CODE, NONE)                                                                                    \
    SLOT(overlay_dispatch_call_probed)                                                                                         \
    SLOT(overlay_ci_wrapper)                                                                                                   \
    SLOT(overlay_ci_at_wrapper)                                                                                                \
    SLOT(overlay_cpu_charge)                                                                                                   \
    CODE(gte_execute)                                                                                                          \
    SLOT(psx_syscall)                                                                                                          \
    SLOT(psx_unknown_dispatch)                                                                                                 \
    NONE(reserved)                                                                                                             \
    SLOT(psx_restore_state_escape)                                                                                             \
    SLOT(g_psx_call_bail)                                                                                                      \
    SLOT(g_psx_bail_first)                                                                                                     \
    SLOT(g_psx_bail_resolved)                                                                                                  \
    SLOT(psx_ws_backdrop_x)                                                                                                    \
    SLOT(psx_ws_x_margin)                                                                                                      \
    SLOT(psx_ws_sprite_tag)                                                                                                    \
    SLOT(psx_ws_backdrop_value)                                                                                                \
    SLOT(psx_native_bad_entry)                                                                                                 \
    SLOT(psx_cyc_load_word_slow)                                                                                               \
    SLOT(psx_cyc_load_half_slow)                                                                                               \
    SLOT(psx_cyc_load_byte)                                                                                                    \
    SLOT(psx_cyc_lwc2_read)                                                                                                    \
    SLOT(psx_icache_fetch_fn)                                                                                                  \
    SLOT(psx_muldiv_set)                                                                                                       \
    SLOT(psx_muldiv_stall)                                                                                                     \
    SLOT(psx_mult_latency_s)                                                                                                   \
    SLOT(psx_mult_latency_u)                                                                                                   \
    SLOT(psx_gte_stall)                                                                                                        \
    SLOT(psx_gte_read)                                                                                                         \
    SLOT(psx_slice_block_impl)                                                                                                 \
    CODE(gte_read_data)                                                                                                        \
    CODE(gte_read_ctrl)                                                                                                        \
    CODE(gte_write_data)                                                                                                       \
    CODE(gte_write_ctrl)                                                                                                       \
    SLOT(psx_rfe_mark_escape)                                                                                                  \
    SLOT(psx_ws_player_x_bound)                                                                                                \
    CODE(gte_precision_store_word)                                                                                             \
    SLOT(psx_ws_depth_bound)                                                                                                   \
    SLOT(psx_ws_plane_nx)                                                                                                      \
    SLOT(psx_ws_xclip_bound)                                                                                                   \
    SLOT(psx_ws_cull_keep_result)                                                                                              \
    SLOT(psx_ws_aspect_cone_result)                                                                                            \
    SLOT(psx_ws_angle_widen)                                                                                                   \
    SLOT(psx_game_text_native_ok)                                                                                              \
    CODE(pgxp_hooks_table)                                                                                                     \
    SLOT(psx_ws_screen_x_bound)                                                                                                \
    SLOT(psx_mod_function_entry)                                                                                               \
    SLOT(g_debug_last_store_pc)                                                                                                \
    SLOT(psx_ws_masked_reject)                                                                                                 \
    SLOT(psx_ws_nclip_branch)                                                                                                  \
    SLOT(psx_ws_cull_scale)                                                                                                    \
    SLOT(gte_nclip_exact_sign)                                                                                                 \
    SLOT(psx_mod_instruction)                                                                                                  \
    SLOT(psx_mod_memory_address)                                                                                               \
    SLOT(psx_mod_immediate_select)                                                                                             \
    /* What translated_code.h needs. */                                                                                        \
    CODE(g_psx_ram_code)                                                                                                       \
    CODE(g_psx_rom_code)                                                                                                       \
    CODE(g_psx_stack_floor)                                                                                                    \
    CODE(g_psx_until)                                                                                                          \
    CODE(g_psx_ram)                                                                                                            \
    CODE(g_psx_scratchpad)                                                                                                     \
    CODE(g_psx_ram_mask)                                                                                                       \
    CODE(g_psx_block_watch)                                                                                                    \
    CODE(g_psx_icache_tv)                                                                                                      \
    CODE(psx_cycle_count)                                                                                                      \
    NONE(psx_fetch_line)                                                                                                       \
    CODE(psx_arrive)                                                                                                           \
    CODE(psx_shadow_after)                                                                                                     \
    CODE(psx_step_aside)                                                                                                       \
    CODE(psx_run_stub)                                                                                                         \
    CODE(psx_enter)                                                                                                            \
    CODE(psx_store_slow)                                                                                                       \
    CODE(psx_run_as_function)                                                                                                  \
    CODE(g_pgxp_active)                                                                                                        \
    CODE(g_pgxp_words)                                                                                                         \
    CODE(g_pgxp_registers)                                                                                                     \
    CODE(g_pgxp_watchers)                                                                                                      \
    CODE(pgxp_far_word)

#define PSX_SLOT_NUMBER(name) SLOT_##name,
enum { PSX_OVERLAY_SLOTS(PSX_SLOT_NUMBER, PSX_SLOT_NUMBER, PSX_SLOT_NUMBER) PSX_OVERLAY_SLOT_COUNT };

typedef struct PsxOverlayCallbacks {
    void* slots[PSX_OVERLAY_SLOT_COUNT];
} PsxOverlayCallbacks;

#endif
