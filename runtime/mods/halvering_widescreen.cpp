// Widescreen support for Halvering. Determines which scenes are shown wide, and which primitives belong to the HUD or the sky.
#include "mods/plugins.h"
#include "runtime/mods/halvering.h"
#include "runtime/mods/mod_video.h"
#include "runtime/mods/mouse_look.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"

#include <atomic>
#include <cstdio>
#include <cstring>

static const char PLUGIN[] = "hlv.widescreen";

static std::atomic<bool> g_sky_off; // set by a command, on another thread
static bool g_in_gameplay, g_frame_seen;
// Time of the latest frame, and the current time. Both are in vertical blanks since activation.
static u32 g_frame_vblank, g_vblanks;

enum : u32 { V1 = 3, S0 = 16, S2 = 18, S3 = 19 };
enum { RIGHT = 1 };

// --- Which scenes ---

static void look_at_scene() {
    g_vblanks++;
    g_in_gameplay = hlv_look_eligible(hlv_game_mode(), 0, g_vblanks, g_frame_vblank, g_frame_seen);
}

static void frame_begins(CPUState*, u32) {
    g_frame_seen = true;
    g_frame_vblank = g_vblanks;
    g_in_gameplay = hlv_game_mode() == 5;
}

// --- Which primitives ---

// Returns whether the word sets the draw mode. Such a word may precede the primitive itself.
static bool is_draw_mode(u32 address) { return psx_mod_read_word(address) >> 24 == 0xE1; }

static void place_letter(CPUState* cpu, u32) {
    constexpr i16 LEFT_EDGE = 342, BOTTOM_EDGE = 20;
    const i16 x = i16(psx_mod_read_half(cpu->gpr[S2] + 4)), y = i16(psx_mod_read_half(cpu->gpr[S2] + 6));
    const u32 primitive = cpu->gpr[S3];
    if (x >= LEFT_EDGE && y <= BOTTOM_EDGE) gpu_ws_tag_hud_prim(is_draw_mode(primitive + 4) ? primitive + 4 : primitive, RIGHT);
}

static void place_ammunition(CPUState* cpu, u32) {
    const u32 icon = cpu->gpr[V1] + 184;
    if (hlv_is_player(cpu)) gpu_ws_tag_hud_prim(is_draw_mode(icon + 4) ? icon + 4 : icon, RIGHT);
}

static void widen_sky(CPUState* cpu, u32) {
    if (g_in_gameplay && !g_sky_off) gpu_ws_tag_background_prim(cpu->gpr[S0]);
}

// --- The plugin ---

static int sky_command(const char* arguments, char* reply, int size) {
    const bool off = !strcmp(arguments, "sky off");
    if (!off && strcmp(arguments, "sky on") != 0) {
        snprintf(reply, size_t(size), "usage: sky off|on");
        return -1;
    }
    g_sky_off = off;
    snprintf(reply, size_t(size), "%s", arguments);
    return 0;
}

static void activate() {
    g_sky_off = g_in_gameplay = g_frame_seen = false;
    g_frame_vblank = g_vblanks = 0;
    psx_mod_set_fixed_display_aspect(16, 9);
    psx_mod_set_native_wide_projection_correction(1);
    psx_mod_set_world_scene_predicate([] { return int(g_in_gameplay); });
    psx_mod_counter_add("hlv_widescreen.activate", 1);
}

void register_halvering_widescreen() {
    using namespace PSXTovelV4;
    mod_register_activation_plugin(PLUGIN, activate);
    mod_register_vblank_plugin(PLUGIN, look_at_scene);
    mod_register_instruction_plugin(PLUGIN, 0x800801E0, 0xAE020184, frame_begins);
    mod_register_instruction_plugin(PLUGIN, 0x8007FC94, 0x8FA20010, frame_begins);
    mod_register_instruction_plugin(PLUGIN, 0x8005FC1C, 0xAE620000, place_letter);
    mod_register_instruction_plugin(PLUGIN, 0x800807C8, 0xAC6400B8, place_ammunition);
    mod_register_instruction_plugin(PLUGIN, 0x8008A098, 0xAE030000, widen_sky);
    psx_mod_register_command("hlv_widescreen", sky_command);
}
