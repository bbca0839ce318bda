// Lets plugins replace guest functions with functions of the host.
#include "runtime/hooks/overrides.h"
#include "runtime/include/console.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>

namespace PSXTovelV4 {

namespace {

struct PackageOverride {
    std::string name, plugin;
    u32 address;
    FuncOverride function;
    u32 expected[4];
    u32 expected_count;
    int credit;
    const ModResolution::Plugin* owner; // null unless the override is armed
};
// Each override is allocated separately, because other code keeps pointers to it.
std::vector<std::unique_ptr<PackageOverride>>& registered() {
    static std::vector<std::unique_ptr<PackageOverride>> overrides;
    return overrides;
}

} // namespace

static int invoke_package_override(CPUState* cpu, FuncOverride function, const void* context) {
    return as_plugin(*static_cast<const PackageOverride*>(context)->owner, cpu, [&] { return function(cpu); });
}

void disarm_function_overrides() {
    func_override_reset_package_armed();
    for (const auto& one : registered()) one->owner = nullptr;
}

bool arm_function_overrides(std::string& error) {
    const auto& plugins = mods().plan.plugins;
    for (const auto& one : registered()) {
        const auto owner = std::ranges::find(plugins, one->plugin, &ModResolution::Plugin::id);
        if (owner == plugins.end()) continue;
        const int result = mods().own_view ? OVERRIDE_BAD_ARGUMENT
                                           : func_override_add_package_scoped(one->name.c_str(), one->address, one->function,
                                                                              one->expected_count ? one->expected : nullptr,
                                                                              one->expected_count, one->credit,
                                                                              invoke_package_override, one.get());
        if (result != OVERRIDE_ADDED) {
            error = "Cannot arm function override " + one->name + " (registration error " + std::to_string(result) + ")";
            disarm_function_overrides();
            return false;
        }
        one->owner = &*owner;
    }
    func_override_install();
    return true;
}

} // namespace PSXTovelV4

int psx_mod_register_function_override(const char* name, u32 address, FuncOverride function, const u32* expected,
                                       u32 expected_count, int credit) {
    using namespace PSXTovelV4;
    if (!name || !physical_address(address) || address % 4 || !function || expected_count > 4 ||
        (expected_count && !expected) || credit < -1)
        return 0;
    const std::string full = name, plugin = full.substr(0, full.find(':'));
    if (full.ends_with(':') || !valid_id(plugin)) return 0;
    for (const auto& other : registered())
        if (other->name == full && other->address == address) return 0;
    PackageOverride added = {full, plugin, address, function, {}, expected_count, credit, nullptr};
    std::copy_n(expected, expected_count, added.expected);
    registered().push_back(std::make_unique<PackageOverride>(added));
    mod_register_function_override_marker(plugin);
    return 1;
}
