// Lets the player turn and aim with the mouse in Halvering. The hooks are where the game stores its direction, and where it
// reads the point to aim at.
#include "mods/plugins.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/halvering.h"
#include "runtime/mods/mouse_look.h"
#include "runtime/mods/options.h"

#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static const char PLUGIN[] = "hlv.mouse-look", PACKAGE[] = "hlv.input.mouse-keyboard", FEATURE[] = "mouse-look";

static HlvMouseLook g_look;
static bool g_hook_seen;
// Time of the latest hook, and the current time. Both are in vertical blanks since activation.
static u32 g_hook_vblank, g_vblanks;

static bool is_playing() { return hlv_look_eligible(hlv_game_mode(), 0, g_vblanks, g_hook_vblank, g_hook_seen); }

// --- Motion by command: from another thread, in thousandths ---

static std::atomic<i64> g_inbox_x, g_inbox_y;
static double g_debug_x, g_debug_y; // motion that the next hook adds

static int move_command(const char* arguments, char* reply, int size) {
    double dx, dy;
    if (sscanf(arguments, "move %lf %lf", &dx, &dy) != 2 || !std::isfinite(dx) || !std::isfinite(dy)) {
        snprintf(reply, size_t(size), "usage: move <dx> <dy>");
        return -1;
    }
    g_inbox_x += llround(dx * 1000);
    g_inbox_y += llround(dy * 1000);
    snprintf(reply, size_t(size), "queued %g %g", dx, dy);
    return 0;
}

static void take_inbox() {
    g_vblanks++;
    const i64 x = g_inbox_x.exchange(0), y = g_inbox_y.exchange(0);
    if (!x && !y) return;
    if (!is_playing()) return psx_mod_counter_add("hlv_mouse.dropped", 1);
    g_debug_x += double(x) / 1000;
    g_debug_y += double(y) / 1000;
}

// --- Hooks ---

static bool begin_hook(const CPUState* cpu, const char* counter) {
    if (!hlv_is_player(cpu)) return false;
    if (counter) psx_mod_counter_add(counter, 1);
    return true;
}

static void add_motion() {
    hlv_look_motion(&g_look, g_debug_x, g_debug_y);
    g_debug_x = g_debug_y = 0;
    g_hook_seen = true;
    g_hook_vblank = g_vblanks;
}

static void add_to_word(const CPUState* cpu, int steps) {
    enum : u32 { SP = 29, PLACE = 16 };
    const u32 address = cpu->gpr[SP] + PLACE;
    if (steps) psx_mod_write_word(address, psx_mod_read_word(address) + u32(steps));
}

static void turn(CPUState* cpu, u32) {
    enum : u32 { V0 = 2 };
    if (!begin_hook(cpu, "hlv_mouse.yaw_hook")) return;
    add_motion();
    cpu->gpr[V0] += u32(hlv_look_take_yaw(&g_look));
}
static void aim_sideways(CPUState* cpu, u32) {
    if (!begin_hook(cpu, "hlv_mouse.aim_x_hook")) return;
    add_motion();
    add_to_word(cpu, hlv_look_take_aim_x(&g_look));
}
static void aim_up(CPUState* cpu, u32) {
    if (begin_hook(cpu, "hlv_mouse.aim_y_hook")) add_to_word(cpu, hlv_look_take_aim_y(&g_look));
}
static void look_up(CPUState* cpu, u32) {
    if (g_look.free_look && begin_hook(cpu, "hlv_mouse.tilt_hook")) add_to_word(cpu, hlv_look_take_aim_y(&g_look));
}

// --- The mouse itself ---

static void mouse_event(const PSXModMouseEvent* event) {
    if (event->kind == MOUSE_RESET) hlv_look_reset(&g_look);
    if (event->kind == MOUSE_TAKEN) psx_mod_counter_add("hlv_mouse.acquired", 1);
    if (event->kind == MOUSE_MOTION) hlv_look_motion(&g_look, event->dx, event->dy);
}

static int option_changed(const char* option, const char* value) {
    const bool on = !strcmp(value, "true");
    if (!strcmp(option, "sensitivity"))
        hlv_look_set(&g_look, atoi(value), g_look.invert_y);
    else if (!strcmp(option, "invert_y"))
        hlv_look_set(&g_look, g_look.sensitivity, on);
    else if (!strcmp(option, "free_look"))
        hlv_look_set_free_look(&g_look, on);
    else
        return 0;
    return 1;
}

static void activate() {
    constexpr int USUAL_SENSITIVITY = 40, Y_FACTOR = 2;
    char sensitivity[16], invert[16], free_look[16];
    const bool has_sensitivity = psx_mod_option_value(PACKAGE, FEATURE, "sensitivity", sensitivity, sizeof sensitivity);
    psx_mod_option_value(PACKAGE, FEATURE, "invert_y", invert, sizeof invert);
    const bool has_free_look = psx_mod_option_value(PACKAGE, FEATURE, "free_look", free_look, sizeof free_look);
    hlv_look_init(&g_look, has_sensitivity ? atoi(sensitivity) : USUAL_SENSITIVITY, !strcmp(invert, "true"), Y_FACTOR);
    hlv_look_set_free_look(&g_look, !has_free_look || !strcmp(free_look, "true"));
    g_hook_seen = false;
    g_hook_vblank = g_vblanks = 0;
    g_inbox_x = g_inbox_y = 0;
    g_debug_x = g_debug_y = 0;

    psx_mod_set_controller_mode_override(0, 1);
    PSXModMousePolicy policy;
    policy.allow = [](u32) { return int(is_playing()); };
    policy.event = mouse_event;
    // The policy doesn't move the stick, because the hooks apply the motion.
    policy.sample = [](u64, PSXModMouseSample* sample) { sample->active = 0; };
    if (psx_mod_set_local_mouse_policy(&policy)) psx_mod_set_local_mouse_persistent_capture(1);
    psx_mod_counter_add("hlv_mouse.activate", 1);
}

void register_halvering_mouse() {
    using namespace PSXTovelV4;
    mod_register_activation_plugin(PLUGIN, activate);
    mod_register_vblank_plugin(PLUGIN, take_inbox);
    mod_register_instruction_plugin(PLUGIN, 0x800801E0, 0xAE020184, turn);
    mod_register_instruction_plugin(PLUGIN, 0x8007FC94, 0x8FA20010, aim_sideways);
    mod_register_instruction_plugin(PLUGIN, 0x8007FE7C, 0x8FA40010, aim_up);
    mod_register_instruction_plugin(PLUGIN, 0x80080470, 0x8FA30010, look_up);
    psx_mod_register_option_changed_plugin(PLUGIN, option_changed);
    psx_mod_register_command("hlv_mouse", move_command);
}
