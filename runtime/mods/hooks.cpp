// Calls plugins where they have hooks: at functions that the guest enters, for functions that only exist on the host, at single
// instructions, when sound is mixed, and at the vertical blank. Only plugins of the committed plan are called. During netplay,
// the title's own hooks are called as well.
#include "common/launch_timing.h"
#include "platform/environment.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/traps.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/hooks/sites.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/controllers.h"
#include "runtime/mods/immediates.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/netplay_profile.h"
#include "runtime/mods/texture_banks.h"
#include "runtime/netplay/netplay.h"
#include "runtime/render_pass/render_pass.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/menu_host.h"
#include "textures/textures.h"

#include <algorithm>
#include <cstring>

namespace PSXTovelV4 {

using Plugin = ModResolution::Plugin;

namespace {

struct EntryHook : ModFunctionEntryHook {
    const Plugin* plugin;
};
struct GuestFunction : ModGuestFunction {
    const Plugin* plugin;
};
struct InstructionHook : ModInstructionHook {
    const Plugin* plugin;
};
struct PcmHook {
    ModPcmFn mix;
    const Plugin* plugin;
};
// Hooks at functions that the guest enters, sorted by address. Hooks at the same address are in the order of the plan.
std::vector<EntryHook> s_entries;
std::vector<GuestFunction> s_functions;
std::vector<InstructionHook> s_instructions;
std::vector<PcmHook> s_pcm;
// The title's own hooks. They are in a function because the title registers them before main() runs.
std::vector<ModFunctionEntryHook>& netplay_hooks() {
    static std::vector<ModFunctionEntryHook> s_hooks;
    return s_hooks;
}

} // namespace

// --- Functions ---

// Returns true if the guest function must not run, because a plugin has done its work or wants to skip it.
static bool run_entry_hooks(CPUState* cpu, u32 address) {
    const auto by_address = [](const EntryHook& hook, u32 wanted) { return hook.address < wanted; };
    size_t i = size_t(std::lower_bound(s_entries.begin(), s_entries.end(), address, by_address) - s_entries.begin());
    for (; i < s_entries.size() && s_entries[i].address == address; i++) {
        const EntryHook& hook = s_entries[i];
        const bool skip = as_plugin(*hook.plugin, cpu, [&] {
            if (hook.entry) hook.entry(cpu, address | 0x80000000);
            return mods().scope.finish_requested || (hook.filter && hook.filter(cpu, address | 0x80000000));
        });
        if (skip) return true;
    }
    return false;
}

static bool run_guest_function(CPUState* cpu, u32 address) {
    for (const GuestFunction& function : s_functions) {
        if (function.physical != address) continue;
        as_plugin(*function.plugin, cpu, [&] { function.function(cpu, address | 0x80000000); });
        return true;
    }
    return false;
}

// Returns whether plugins may change the guest. In a session, plugins that the other players don't have may only do so in
// passes that draw this player's own view, because everything is restored afterwards.
static bool may_change_guest() { return !mods().own_view || render_local_view_runs(); }

// Calls hooks of plugins that must not change the guest. They can read its memory, but only get a copy
// of the processor's state.
static void run_read_only_hooks(const CPUState* cpu, u32 address) {
    for (size_t i = 0; i < s_entries.size(); i++) {
        const EntryHook& hook = s_entries[i];
        if (hook.address != address || !hook.entry || !hook.plugin->host_output) continue;
        CPUState copy = *cpu;
        copy.read_word = psx_mod_read_word;
        copy.read_half = [](u32 at) { return u32(psx_mod_read_half(at)); };
        copy.read_byte = [](u32 at) { return u32(psx_mod_read_byte(at)); };
        copy.write_word = copy.write_half = copy.write_byte = [](u32, u32) {};
        as_plugin(*hook.plugin, &copy, [&] { hook.entry(&copy, address | 0x80000000); });
    }
}

// Calls the title's own hooks, which don't need any package. They only run during netplay, or for a test.
static bool run_netplay_hooks(CPUState* cpu, u32 address) {
    static const bool tried_out = strcmp(env_text("PSX_GAME_FILTER_OFFLINE_PROBE"), "1") == 0;
    if (!psx_netplay_active() && !tried_out) return false;
    for (const ModFunctionEntryHook& hook : netplay_hooks()) {
        if (hook.address != address) continue;
        if (hook.entry) hook.entry(cpu, address | 0x80000000);
        if (hook.filter && hook.filter(cpu, address | 0x80000000)) return true;
    }
    return false;
}

static int run_function_hooks(CPUState* cpu, u32 address) {
    if (!may_change_guest())
        run_read_only_hooks(cpu, address);
    else if (run_guest_function(cpu, address) || run_entry_hooks(cpu, address))
        return 1;
    return run_netplay_hooks(cpu, address);
}

// --- Instructions ---

static u32 access_address(const CPUState* cpu, const SiteStep& step) {
    return cpu->gpr[step.instruction >> 21 & 31] + u32(i32(i16(step.instruction))) + u32(step.shift);
}

static void run_instruction_hook(CPUState* cpu, SiteStep& step, void* user) {
    const InstructionHook& hook = *static_cast<const InstructionHook*>(user);
    // The instruction is read from memory, because other hooks may have changed the copy in `step`.
    u32 word = 0;
    psx_peek_word(step.address, &word);
    // Other code may have been loaded to this address.
    if (word != hook.expected || !may_change_guest()) return;
    if (hook.instruction) {
        const u32 pc = cpu->pc;
        as_plugin(*hook.plugin, nullptr, [&] { hook.instruction(cpu, step.address); });
        if (cpu->pc != pc) psx_fatal_halt("a mod's instruction hook changed the program counter", HALT_MOD_FAILED);
        cpu->gpr[0] = 0;
    } else {
        const u32 before = access_address(cpu, step);
        const u32 after =
            as_plugin(*hook.plugin, nullptr, [&] { return hook.memory_address(cpu, step.address, word, before); });
        if ((before ^ after) & 3)
            psx_mod_counter_add("mod.memory_address.bad_alignment", 1);
        else
            step.shift += i32(after - before);
    }
}

// --- Sound and the vertical blank ---

static void mix_plugin_pcm(i16* samples, int frames) {
    for (const PcmHook& hook : s_pcm) as_plugin(*hook.plugin, nullptr, [&] { hook.mix(samples, unsigned(frames)); });
}

void mod_runtime_on_vblank() {
    g_mod_vblanks++;
    if (!has_plan() || mods().own_view) return;
    for (const Plugin& plugin : mods().plan.plugins) as_plugin(plugin, nullptr, [&] { mod_invoke_vblank_plugin(plugin.id); });
}

// --- Arming ---

void clear_hook_tables() {
    if (!s_pcm.empty()) spu_set_pcm_overlay(nullptr);
    s_pcm.clear();
    g_psx_mod_hook = netplay_hooks().empty() ? nullptr : run_function_hooks;
    for (const EntryHook& hook : s_entries) dispatch_unwatch_address(hook.address);
    for (const GuestFunction& function : s_functions) dispatch_unwatch_address(function.physical);
    for (InstructionHook& hook : s_instructions) site_remove(hook.physical, run_instruction_hook, &hook);
    s_entries.clear();
    s_functions.clear();
    s_instructions.clear();
}

void build_hook_tables() {
    clear_hook_tables();
    for (const Plugin& plugin : mods().plan.plugins) {
        for (ModFunctionEntryHook hook : mod_function_entry_hooks(plugin.id)) {
            hook.address = physical_address(hook.address);
            s_entries.push_back({hook, &plugin});
        }
        for (const ModGuestFunction& function : mod_guest_functions(plugin.id)) s_functions.push_back({function, &plugin});
        for (const ModInstructionHook& hook : mod_instruction_hooks(plugin.id)) s_instructions.push_back({hook, &plugin});
        if (const ModPcmFn mix = mod_pcm_callback(plugin.id)) s_pcm.push_back({mix, &plugin});
    }
    std::ranges::stable_sort(s_entries, {}, &EntryHook::address);
    for (const EntryHook& hook : s_entries) dispatch_watch_address(hook.address);
    for (const GuestFunction& function : s_functions) dispatch_watch_address(function.physical);
    for (InstructionHook& hook : s_instructions) site_add(hook.physical, run_instruction_hook, &hook);
    if (!s_entries.empty() || !s_functions.empty()) g_psx_mod_hook = run_function_hooks;
    if (!s_pcm.empty()) spu_set_pcm_overlay(mix_plugin_pcm);
}

// --- Activation ---

static std::string s_activation_error;

const char* mod_runtime_activation_error() { return s_activation_error.empty() ? nullptr : s_activation_error.c_str(); }

// Undoes everything that plugins have set since the last activation.
static void reset_what_plugins_set() {
    psx_host_set_hud_draw_cb(nullptr, nullptr);
    psx_projection_reset_session();
    gpu_ws_set_native_scene_predicate(nullptr);
    render_pass_reset_session();
    mod_reset_plugin_sessions();
    disarm_function_overrides();
    psx_ram_reset_size_request();
    psx_mod_set_disc_request_provider(nullptr);
    gpu_hd_textures_shutdown();
    psx_local_mouse_clear();
    mod_controllers_reset();
    psx_mod_immediate_reset();
    mod_texture_banks_reset();
    mods().disc.extents.clear();
    mods().disc.tracks.clear();
    clear_hook_tables();
}

static void run_activation(const Plugin& plugin) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::plugin_callback, plugin.package.c_str(),
                                 plugin.feature.c_str());
    as_plugin(plugin, nullptr, [&] { mod_invoke_activation_plugin(plugin.id); });
    timing.ok = true;
}

void mod_runtime_activate_plugins() {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::plugin_activation);
    s_activation_error.clear();
    reset_what_plugins_set();
    if (!has_plan()) return;
    if (!arm_function_overrides(s_activation_error)) {
        mods().last_error = s_activation_error;
        mods().plan.ok = false;
        return;
    }
    g_ws_is_locked = [] { return mods().own_view && mods().scope.plugin; };
    mods().activating = true;
    psx_mod_immediate_begin_activation();
    for (const Plugin& plugin : mods().plan.plugins) run_activation(plugin);
    mods().activating = false;
    psx_mod_immediate_end_activation();
    if (mods().own_view) psx_ram_reset_size_request(); // all players need the same amount of RAM
    psx_ram_apply_size_request();
    build_hook_tables();
    watch_for_program();
    timing.ok = true;
}

} // namespace PSXTovelV4

// --- For plugins ---

static int add_netplay_hook(const PSXTovelV4::ModFunctionEntryHook& hook) {
    using namespace PSXTovelV4;
    if (!hook.address || (!hook.entry && !hook.filter)) return 0;
    const auto is_same = [&](const ModFunctionEntryHook& other) {
        return other.address == hook.address && other.entry == hook.entry && other.filter == hook.filter;
    };
    if (std::ranges::any_of(netplay_hooks(), is_same)) return 1;
    netplay_hooks().push_back(hook);
    dispatch_watch_address(hook.address);
    g_psx_mod_hook = run_function_hooks;
    return 1;
}
int psx_game_register_netplay_function_entry(u32 address, ModFunctionEntryFn callback) {
    return add_netplay_hook({physical_address(address), callback, nullptr});
}
int psx_game_register_netplay_function_filter(u32 address, ModFunctionFilterFn callback) {
    return add_netplay_hook({physical_address(address), nullptr, callback});
}

int psx_mod_finish_function(CPUState* cpu) {
    PSXTovelV4::PluginScope& scope = PSXTovelV4::mods().scope;
    if (!cpu || !scope.plugin || cpu != scope.cpu || PSXTovelV4::plugin_is_read_only()) return 0;
    scope.finish_requested = true;
    return 1;
}
