// What plugins may call while their callbacks run. On the emulation thread, unless said otherwise; 0 means refused.
#pragma once

#include "common/types.h"
#include "runtime/hooks/overrides.h"
#include "runtime/include/cpu_state.h"

// --- Guest memory; reads have the side effects of the guest's own ---
u32 psx_mod_read_word(u32 address);
u16 psx_mod_read_half(u32 address);
u8 psx_mod_read_byte(u32 address);
void psx_mod_write_word(u32 address, u32 value);
void psx_mod_write_half(u32 address, u16 value);
void psx_mod_write_byte(u32 address, u8 value);
void psx_mod_write_code_word(u32 address, u32 word);
// Memory that only mods have (runtime/memory/arenas.h); the second kind can be reached by the graphics unit's DMA.
u32 psx_mod_alloc_guest_memory(u32 size, u32 alignment);
u32 psx_mod_alloc_gpu_dma_memory(u32 size, u32 alignment);

// --- Guest functions ---
// From a function-entry callback: the guest function is left out. `cpu` is the callback's.
int psx_mod_finish_function(CPUState* cpu);
// A host function in place of a guest one, from the next activation on (runtime/hooks/overrides.h). The name is the
// plugin's id, or the id, ':' and a name of its own. `expected`: up to four words that must stand at the address.
int psx_mod_register_function_override(const char* name, u32 address, FuncOverride function,
                                       const u32* expected, u32 expected_count, int credit);

// --- Commands: by name, for the debug server; on any thread ---
using ModCommandFn = int (*)(const char* arguments, char* reply, int reply_size);
int psx_mod_register_command(const char* name, ModCommandFn handler); // at most 16
int psx_mod_run_command(const char* name, const char* arguments, char* reply,
                        int reply_size); // -1: there is none

// --- Counters: names stay where they are; 128 of them ---
extern u64 g_mod_vblanks;
void psx_mod_counter_add(const char* name, u32 delta);
int psx_mod_counters_snapshot(const char** names, u64* values, u64* vblanks, int capacity, u64* overflow);

// --- The plugin's own: resources of its feature that the player chose ---
int psx_mod_current_resource_path(const char* resource, char* out, int size);
int psx_mod_current_resource_bytes(const char* resource, const u8** data, u64* size);

// --- Texture packs (textures/textures.h): the folder is a resource of the plugin's ---
int psx_mod_set_hd_texture_pack(const char* resource, int replacements, int dump);
int psx_mod_set_hd_texture_dump(int on);
int psx_mod_reload_hd_texture_pack();

// --- The picture ---
u32 psx_mod_display_width();
u32 psx_mod_display_height();
int psx_mod_game_started();

// --- In a wider picture (runtime/widescreen) ---
int psx_mod_widescreen_x_margin();      // columns beyond each side of the console's picture that the game is to count as seen
int psx_mod_widescreen_view_x_margin(); // those that are shown
void psx_mod_set_widescreen_view_anchor(int on, int anchor); // where the extra columns go, for this frame and the next
// What a drawing command is: by its node in the list, for this frame and the next two. Anchors: -1 left, 0 middle, 1 right.
void psx_mod_tag_hud_primitive(u32 node, int anchor);
void psx_mod_anchor_hud_primitive(u32 node, int anchor); // the same, as long as its words don't change
void psx_mod_tag_world_primitive(u32 node, int world);
void psx_mod_tag_screen_mask_quad(u32 node);
void psx_mod_tag_radial_screen_mask_quad(u32 node, float scale);
void psx_mod_tag_feedback_rect(u32 node);
int psx_mod_set_adaptive_backdrop_preload(int on);
void psx_mod_set_native_wide_near_clip(); // has no effect
