#include "runtime/mods/options.h"

#include "common/log.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/netplay/netplay.h"

#include <algorithm>
#include <cstring>
#include <set>

using namespace PSXTovelV4;
using Plugin = ModResolution::Plugin;

// --- Values ---

// Values that have changed since the plan was committed.
static std::map<std::string, std::string> s_live_values;
// The plugins' callbacks. They are in a function because plugins register them before main() runs.
static std::map<std::string, ModOptionChangedFn>& changed_callbacks() {
    static std::map<std::string, ModOptionChangedFn> callbacks;
    return callbacks;
}

static std::string live_key(const std::string& package, const std::string& feature, const char* option) {
    return package + '\x1F' + feature + '\x1F' + option;
}

void PSXTovelV4::reset_live_option_overrides() { s_live_values.clear(); }

int psx_mod_option_value(const char* package, const char* feature, const char* option, char* out, u32 size) {
    if (!out || !size) return 0;
    *out = 0;
    if (!package || !feature || !option || !has_plan()) return 0;
    const auto live = s_live_values.find(live_key(package, feature, option));
    const std::string value = live != s_live_values.end()
                                  ? live->second
                                  : mods().catalog().feature_option_value(mods().plan, package, feature, option);
    if (value.empty() || value.size() >= size) return 0;
    memcpy(out, value.c_str(), value.size() + 1);
    return 1;
}

int psx_mod_current_option_value(const char* option, char* out, int size) {
    const Plugin* plugin = mods().scope.plugin;
    if (!out || size <= 0) return 0;
    *out = 0;
    return plugin ? psx_mod_option_value(plugin->package.c_str(), plugin->feature.c_str(), option, out, u32(size)) : 0;
}

// --- Changes while the game runs ---

int psx_mod_register_option_changed_plugin(const char* plugin, ModOptionChangedFn callback) {
    if (!plugin || !*plugin || !callback) return 0;
    changed_callbacks()[plugin] = callback;
    return 1;
}

static std::vector<const Plugin*> plugins_of(const char* package, const char* feature) {
    std::vector<const Plugin*> found;
    if (!package || !feature || !has_plan()) return found;
    for (const Plugin& plugin : mods().plan.plugins)
        if (plugin.package == package && plugin.feature == feature) found.push_back(&plugin);
    return found;
}

int psx_mod_option_live_capable(const char* package, const char* feature) {
    return std::ranges::any_of(plugins_of(package, feature),
                               [](const Plugin* plugin) { return changed_callbacks().contains(plugin->id); });
}

int psx_mod_option_live_host_only(const char* package, const char* feature) {
    const auto plugins = plugins_of(package, feature);
    return !plugins.empty() && std::ranges::all_of(plugins, &Plugin::host_only);
}

static bool offer_change(const std::vector<const Plugin*>& plugins, const char* option, const char* value) {
    bool accepted = false;
    for (const Plugin* plugin : plugins) {
        const auto callback = changed_callbacks().find(plugin->id);
        if (callback != changed_callbacks().end())
            accepted |= as_plugin(*plugin, nullptr, [&] { return callback->second(option, value) != 0; });
    }
    return accepted;
}

int psx_mod_set_option_live(const char* package, const char* feature, const char* option, const char* value) {
    if (!package || !feature || !option || !value) return 0;
    if (psx_netplay_active() && !mod_runtime_feature_host_only(package, feature)) return -1;
    if (!psx_mod_option_live_capable(package, feature)) return 0;
    const auto before = s_live_values;
    s_live_values[live_key(package, feature, option)] = value; // callbacks read the new value
    if (offer_change(plugins_of(package, feature), option, value)) return 1;
    s_live_values = before;
    return 0;
}

bool PSXTovelV4::mod_runtime_choose_option(const std::string& id, const char* option, const char* value) {
    bool is_done = false;
    if (!has_plan()) return false;
    for (const Plugin& plugin : mods().plan.plugins) {
        const char *package = plugin.package.c_str(), *feature = plugin.feature.c_str();
        is_done |= plugin.id == id && psx_mod_set_option_live(package, feature, option, value) == 1 &&
                   psx_mod_feature_set_option(package, feature, option, value);
    }
    return is_done;
}

int psx_mod_save_selection() {
    if (!mods().initialized) return 0;
    std::string& why = mods().unsaved;
    why.clear();
    bool saved = false;
    const auto save = [&](const ModPackageManager& catalog) { saved = catalog.save_state(&why); };
    if (!with_waiting_selection(save)) save(mods().catalog());
    if (saved) return 1;
    log_error("mods: could not save state.toml: %s", why.c_str());
    return 0;
}

static std::set<std::string> s_vsync_forced_features;

bool PSXTovelV4::mod_feature_forced_vsync_off(const std::string& package, const std::string& feature) {
    return s_vsync_forced_features.contains(package + "/" + feature);
}

void PSXTovelV4::mod_runtime_note_vsync_forced_off() {
    const Plugin* plugin = mods().scope.plugin;
    if (!plugin || plugin->package.empty() || plugin->feature.empty()) return;
    const std::string name = plugin->package + "/" + plugin->feature;
    if (!s_vsync_forced_features.insert(name).second) return;
    const ModFeature* feature = mods().catalog().selected_feature(plugin->package, plugin->feature);
    if (feature && feature->vsync_off) return;
    log_info("mod %s forces VSync off, but the launcher can't show it. Add vsync = \"off\" to its [[feature]].", name.c_str());
}
