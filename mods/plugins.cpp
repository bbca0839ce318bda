#include "mods/plugins.h"

#include "mods/mod_packages.h"
#include "mods/providers.h"
#include "runtime/include/console.h"

#include <algorithm>
#include <set>

namespace PSXTovelV4 {

namespace {

struct Plugin {
    ModActivationFn savestate = nullptr, activation = nullptr, session_reset = nullptr, vblank = nullptr;
    ModPcmFn pcm = nullptr;
    std::vector<ModFunctionEntryHook> entry_hooks;
    std::vector<ModGuestFunction> guest_functions;
    std::vector<ModInstructionHook> instruction_hooks;
    bool overrides_functions = false;

    bool has_hooks() const {
        return savestate || activation || session_reset || vblank || pcm || !entry_hooks.empty() || !guest_functions.empty() ||
               !instruction_hooks.empty();
    }
};

} // namespace

static std::map<std::string, Plugin>& registered_plugins() {
    static std::map<std::string, Plugin> plugins;
    return plugins;
}

static const Plugin* find_plugin(const std::string& id) {
    const auto found = registered_plugins().find(id);
    return found == registered_plugins().end() ? nullptr : &found->second;
}

// --- Registering ---

template <typename Callback> static bool fill(const std::string& id, Callback Plugin::*slot, Callback callback) {
    if (!valid_id(id) || !callback) return false;
    Callback& place = registered_plugins()[id].*slot;
    if (place) return false;
    place = callback;
    return true;
}

bool mod_register_activation_plugin(const std::string& id, ModActivationFn callback) {
    return fill(id, &Plugin::activation, callback);
}
bool mod_register_session_reset_plugin(const std::string& id, ModActivationFn callback) {
    return fill(id, &Plugin::session_reset, callback);
}
bool mod_register_vblank_plugin(const std::string& id, ModActivationFn callback) { return fill(id, &Plugin::vblank, callback); }
bool mod_register_pcm_plugin(const std::string& id, ModPcmFn callback) { return fill(id, &Plugin::pcm, callback); }
bool mod_register_savestate_plugin(const std::string& id, ModActivationFn callback) {
    return fill(id, &Plugin::savestate, callback);
}
bool mod_register_function_override_marker(const std::string& id) { return fill(id, &Plugin::overrides_functions, true); }

static bool add_entry_hook(const std::string& id, const ModFunctionEntryHook& hook) {
    if (!valid_id(id) || !hook.address || (!hook.entry && !hook.filter)) return false;
    auto& hooks = registered_plugins()[id].entry_hooks;
    for (const ModFunctionEntryHook& other : hooks)
        if (physical_address(other.address) == physical_address(hook.address)) return false;
    hooks.push_back(hook);
    return true;
}

bool mod_register_function_entry_plugin(const std::string& id, u32 address, ModFunctionEntryFn callback) {
    return add_entry_hook(id, {address, callback, nullptr});
}
bool mod_register_function_filter_plugin(const std::string& id, u32 address, ModFunctionFilterFn callback) {
    return add_entry_hook(id, {address, nullptr, callback});
}

bool mod_register_guest_function_plugin(const std::string& id, u32 address, ModGuestFunctionFn callback) {
    if (!valid_id(id) || !callback || address % 4 || address > 0xBFFFFFFF || physical_address(address) >> 24 != 0x0F)
        return false;
    for (const auto& [other, plugin] : registered_plugins())
        for (const ModGuestFunction& function : plugin.guest_functions)
            if (function.physical == physical_address(address)) return false;
    registered_plugins()[id].guest_functions.push_back({physical_address(address), callback});
    return true;
}

static bool is_code_address(u32 address) { return address <= 0xBFFFFFFF && !(address & 0x1F800003); }

bool mod_register_instruction_plugin(const std::string& id, u32 address, u32 expected, ModInstructionFn callback) {
    if (!valid_id(id) || !callback || !is_code_address(address)) return false;
    auto& hooks = registered_plugins()[id].instruction_hooks;
    for (const ModInstructionHook& other : hooks)
        if (other.physical == physical_address(address)) return false;
    hooks.push_back({physical_address(address), expected, callback, nullptr});
    return true;
}

static bool is_load_or_store(u32 instruction) {
    constexpr u8 opcodes[] = {0x20, 0x21, 0x22, 0x23, 0x24, 0x25, 0x26, 0x28, 0x29, 0x2A, 0x2B, 0x2E, 0x32, 0x3A};
    return std::ranges::count(opcodes, instruction >> 26);
}

bool mod_register_memory_address_plugin(const std::string& id, u32 address, u32 expected, ModMemoryAddressFn callback) {
    if (!valid_id(id) || !callback || !is_code_address(address) || !is_load_or_store(expected)) return false;
    auto& hooks = registered_plugins()[id].instruction_hooks;
    for (const ModInstructionHook& other : hooks)
        if (other.physical == physical_address(address) && other.expected == expected && other.memory_address) return false;
    hooks.push_back({physical_address(address), expected, nullptr, callback});
    return true;
}

// --- Queries ---

bool mod_plugin_registered(const std::string& id) {
    const Plugin* plugin = find_plugin(id);
    return plugin && (plugin->has_hooks() || plugin->overrides_functions);
}

std::vector<std::string> mod_registered_plugin_ids() {
    std::vector<std::string> ids;
    for (const auto& [id, plugin] : registered_plugins())
        if (plugin.has_hooks()) ids.push_back(id);
    return ids;
}

ModPcmFn mod_pcm_callback(const std::string& id) {
    const Plugin* plugin = find_plugin(id);
    return plugin ? plugin->pcm : nullptr;
}
std::vector<ModFunctionEntryHook> mod_function_entry_hooks(const std::string& id) {
    const Plugin* plugin = find_plugin(id);
    return plugin ? plugin->entry_hooks : std::vector<ModFunctionEntryHook>();
}
std::vector<ModGuestFunction> mod_guest_functions(const std::string& id) {
    const Plugin* plugin = find_plugin(id);
    return plugin ? plugin->guest_functions : std::vector<ModGuestFunction>();
}
std::vector<ModInstructionHook> mod_instruction_hooks(const std::string& id) {
    const Plugin* plugin = find_plugin(id);
    return plugin ? plugin->instruction_hooks : std::vector<ModInstructionHook>();
}

// --- Running ---

static void invoke(const std::string& id, ModActivationFn Plugin::*slot) {
    const Plugin* plugin = find_plugin(id);
    if (plugin && plugin->*slot) (plugin->*slot)();
}
void mod_invoke_activation_plugin(const std::string& id) { invoke(id, &Plugin::activation); }
void mod_invoke_vblank_plugin(const std::string& id) { invoke(id, &Plugin::vblank); }
void mod_invoke_savestate_plugin(const std::string& id) { invoke(id, &Plugin::savestate); }

void mod_reset_plugin_sessions() {
    for (const auto& [id, plugin] : registered_plugins())
        if (plugin.session_reset) plugin.session_reset();
}

void mod_clear_plugins_for_tests() { registered_plugins().clear(); }
void mod_clear_builtin_resolvers_for_tests() { builtin_resolvers().clear(); }

// --- Audit ---

ModPluginAudit mod_audit_registered_plugins(const std::vector<std::filesystem::path>& roots) {
    namespace fs = std::filesystem;
    ModPluginAudit audit;
    std::set<std::string> declared;
    for (const fs::path& root : roots) {
        std::error_code problem, ignored;
        if (!fs::is_directory(root, ignored)) {
            audit.errors.push_back(root.string() + ": not a directory");
            continue;
        }
        for (fs::recursive_directory_iterator at(root, problem), end; !problem && at != end; at.increment(problem)) {
            if (at->path().filename() != "manifest.toml" || !at->is_regular_file(ignored)) continue;
            ModPackage package;
            std::string error;
            if (!ModPackageManager::read_manifest(at->path(), package, &error)) {
                audit.errors.push_back(error + package.fault_place);
                continue;
            }
            audit.manifests++;
            for (const ModPlugin& plugin : package.plugins) declared.insert(plugin.id);
        }
        if (problem) audit.errors.push_back(root.string() + ": " + problem.message());
    }
    audit.declared.assign(declared.begin(), declared.end());
    for (const std::string& id : mod_registered_plugin_ids())
        if (!declared.contains(id)) audit.undeclared.push_back(id);
    return audit;
}

} // namespace PSXTovelV4

// --- The same functions for titles' plugins (plugin_api.h) ---

int psx_mod_register_activation_plugin(const char* id, ModActivationFn callback) {
    return id && PSXTovelV4::mod_register_activation_plugin(id, callback);
}
int psx_mod_register_session_reset_plugin(const char* id, ModActivationFn callback) {
    return id && PSXTovelV4::mod_register_session_reset_plugin(id, callback);
}
int psx_mod_register_vblank_plugin(const char* id, ModActivationFn callback) {
    return id && PSXTovelV4::mod_register_vblank_plugin(id, callback);
}
int psx_mod_register_pcm_plugin(const char* id, ModPcmFn callback) {
    return id && PSXTovelV4::mod_register_pcm_plugin(id, callback);
}
int psx_mod_register_savestate_plugin(const char* id, ModActivationFn callback) {
    return id && PSXTovelV4::mod_register_savestate_plugin(id, callback);
}
int psx_mod_register_function_entry_plugin(const char* id, u32 address, ModFunctionEntryFn callback) {
    return id && PSXTovelV4::mod_register_function_entry_plugin(id, address, callback);
}
int psx_mod_register_function_filter_plugin(const char* id, u32 address, ModFunctionFilterFn callback) {
    return id && PSXTovelV4::mod_register_function_filter_plugin(id, address, callback);
}
int psx_mod_register_guest_function_plugin(const char* id, u32 address, ModGuestFunctionFn callback) {
    return id && PSXTovelV4::mod_register_guest_function_plugin(id, address, callback);
}
int psx_mod_register_instruction_plugin(const char* id, u32 address, u32 expected, ModInstructionFn callback) {
    return id && PSXTovelV4::mod_register_instruction_plugin(id, address, expected, callback);
}
int psx_mod_register_memory_address_plugin(const char* id, u32 address, u32 expected, ModMemoryAddressFn callback) {
    return id && PSXTovelV4::mod_register_memory_address_plugin(id, address, expected, callback);
}
