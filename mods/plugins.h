// Native plugins: code of this program that a mod package switches on by naming its id.
//
// Plugins register their callbacks before packages are read. register_builtin_plugins does this for the program's own
// plugins. A title's plugins register themselves, through the same functions in runtime/include/plugin_api.h. Only plugins
// that the committed plan names ever run. The first registration wins; a refused one returns false and changes nothing.
#pragma once

#include "runtime/include/plugin_api.h"

#include <filesystem>
#include <string>
#include <vector>

namespace PSXTovelV4 {

// --- What a plugin does: at boot, when sessions end, every vertical blank, with sound, after a savestate was loaded ---
bool mod_register_activation_plugin(const std::string& id, ModActivationFn callback);
// The callback runs even if no active mod uses the plugin.
bool mod_register_session_reset_plugin(const std::string& id, ModActivationFn callback);
bool mod_register_vblank_plugin(const std::string& id, ModActivationFn callback);
bool mod_register_pcm_plugin(const std::string& id, ModPcmFn callback);
bool mod_register_savestate_plugin(const std::string& id, ModActivationFn callback);

// --- Hooks in guest code ---
bool mod_register_function_entry_plugin(const std::string& id, u32 address, ModFunctionEntryFn callback);
bool mod_register_function_filter_plugin(const std::string& id, u32 address, ModFunctionFilterFn callback);
// Registers a function that guest code can call at an address without memory: physical 0x0F000000 to 0x0FFFFFFF.
bool mod_register_guest_function_plugin(const std::string& id, u32 address, ModGuestFunctionFn callback);
// `expected` is the instruction that must be at the address.
bool mod_register_instruction_plugin(const std::string& id, u32 address, u32 expected, ModInstructionFn callback);
bool mod_register_memory_address_plugin(const std::string& id, u32 address, u32 expected, ModMemoryAddressFn callback);
// States that the plugin replaces guest functions, using psx_mod_register_function_override.
bool mod_register_function_override_marker(const std::string& id);

// --- Queries ---
struct ModFunctionEntryHook {
    u32 address;
    ModFunctionEntryFn entry; // null if `filter` is set
    ModFunctionFilterFn filter;
};
struct ModGuestFunction {
    u32 physical;
    ModGuestFunctionFn function;
};
struct ModInstructionHook {
    u32 physical, expected;
    ModInstructionFn instruction; // null if `memory_address` is set
    ModMemoryAddressFn memory_address;
};
bool mod_plugin_registered(const std::string& id); // true if the plugin has a callback or replaces functions
std::vector<std::string> mod_registered_plugin_ids();
ModPcmFn mod_pcm_callback(const std::string& id);
std::vector<ModFunctionEntryHook> mod_function_entry_hooks(const std::string& id);
std::vector<ModGuestFunction> mod_guest_functions(const std::string& id);
std::vector<ModInstructionHook> mod_instruction_hooks(const std::string& id);

// --- Running ---
void mod_invoke_activation_plugin(const std::string& id);
void mod_invoke_vblank_plugin(const std::string& id);
void mod_invoke_savestate_plugin(const std::string& id);
void mod_reset_plugin_sessions();

void mod_clear_plugins_for_tests();
void mod_clear_builtin_resolvers_for_tests();

// --- Audit: finds plugins that can never run, because no manifest in the folders names them ---
struct ModPluginAudit {
    std::vector<std::string> undeclared, declared, errors;
    size_t manifests = 0;
};
ModPluginAudit mod_audit_registered_plugins(const std::vector<std::filesystem::path>& roots);

} // namespace PSXTovelV4
