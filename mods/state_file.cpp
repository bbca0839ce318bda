// Reads and writes state.toml and games/*.toml, which contain the player's selection.
#include "mods/mods_local.h"

#include "common/toml_text.h"
#include "platform/files.h"

namespace PSXTovelV4 {

constexpr u64 LARGEST_STATE = 8 << 20;

// --- Writing ---

static std::string quote_toml(const std::string& text) {
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '\n')
            quoted += "\\n";
        else if (c == '\r')
            quoted += "\\r";
        else if (c == '"' || c == '\\')
            (quoted += '\\') += c;
        else if ((u8(c) < ' ' && c != '\t') || c == 0x7F) // TOML requires these to be escaped
            (quoted += "\\u00") += {"0123456789ABCDEF"[u8(c) >> 4], "0123456789ABCDEF"[c & 15]};
        else
            quoted += c;
    }
    return quoted + '"';
}

static const char* as_text(bool value) { return value ? "true" : "false"; }

static std::string value_lines(const char* header, const std::map<std::string, std::string>& values) {
    if (values.empty()) return "";
    std::string text = header;
    for (const auto& [key, value] : values) text += quote_toml(key) + " = " + quote_toml(value) + "\n";
    return text;
}

static std::string feature_lines(const std::string& package_id, const ModPackage* package, const std::string& id,
                                 const ModFeatureSelection& selection) {
    const ModFeature* feature = package ? find_feature(*package, id) : nullptr;
    const bool enabled = selection.enabled_set || !feature ? selection.enabled : feature->default_enabled;
    return "\n[[feature]]\npackage_id = " + quote_toml(package_id) + "\nid = " + quote_toml(id) +
           "\nenabled = " + as_text(enabled) + "\n" + value_lines("[feature.values]\n", selection.values) +
           value_lines("[feature.resources]\n", selection.resources);
}

// Returns the selection as TOML. `catalog` shows which packages have no features of their own; more is written for these.
static std::string state_text(const ModPackageManager& manager, const ModPackageManager& catalog) {
    std::string text = "format_version = 2\n";
    if (!manager.chosen.quick_mods.empty()) text += "\n[quick_mods]\n";
    for (const auto& [key, shown] : manager.chosen.quick_mods) text += quote_toml(key) + " = " + as_text(shown) + "\n";
    if (!manager.chosen.sources.empty()) text += "\n[sources]\n";
    for (const auto& [id, path] : manager.chosen.sources) text += quote_toml(id) + " = " + quote_toml(path.string()) + "\n";
    for (const auto& [id, selection] : manager.chosen.packages) {
        text += "\n[[package]]\nid = " + quote_toml(id) + "\n";
        if (!selection.version.empty()) text += "version = " + quote_toml(selection.version) + "\n";
        const ModPackage* package = find_selected(catalog.packages, id, selection);
        if (!package || package->features.size() != 1 || !package->features[0].legacy) continue;
        text +=
            std::string("enabled = ") + as_text(selection.enabled) + "\n" + value_lines("[package.values]\n", selection.values);
    }
    for (const auto& [id, selection] : manager.chosen.packages)
        for (const auto& [feature, choice] : selection.features)
            text += feature_lines(id, find_selected(catalog.packages, id, selection), feature, choice);
    return text;
}

template <typename Choices> static void take_changes(const Choices& before, const Choices& now, Choices& stored) {
    for (const auto& [key, value] : before)
        if (!now.contains(key)) stored.erase(key);
    for (const auto& [key, value] : now) {
        const auto old = before.find(key);
        if (old == before.end() || old->second != value) stored[key] = value;
    }
}

// Adds this manager's changes to what the file contains now, because another launcher may have saved choices in the meantime.
bool ModPackageManager::save_state(std::string* error) const {
    ModPackageManager stored;
    stored.selection_file_ = selection_file_;
    const bool is_broken = !stored.load_state(nullptr);
    const std::string before = state_text(stored, *this);
    if (is_broken) {
        set_state_aside();
        stored.chosen = chosen;
    } else {
        take_changes(read_.packages, chosen.packages, stored.chosen.packages);
        take_changes(read_.quick_mods, chosen.quick_mods, stored.chosen.quick_mods);
        take_changes(read_.sources, chosen.sources, stored.chosen.sources);
    }
    const std::string path = selection_file_, text = state_text(stored, *this);
    if (text != before || is_broken) {
        std::error_code problem;
        std::filesystem::create_directories(selection_file_.parent_path(), problem);
        if (problem) return fail(error, "cannot create mods directory: " + problem.message());
        std::string why;
        if (!write_file_atomic(path, text.data(), text.size(), &why)) return fail(error, "cannot publish state: " + why);
    }
    read_ = chosen;
    return true;
}

// --- Reading ---

static std::string text_of(const toml::value& table, const char* key) {
    return table.contains(key) && table.at(key).is_string() ? toml::get<std::string>(table.at(key)) : "";
}

static const toml::array& tables_of(const toml::value& root, const char* key) {
    static const toml::array none;
    return root.contains(key) ? root.at(key).as_array() : none;
}

static const toml::table& table_of(const toml::value& root, const char* key) {
    static const toml::table none;
    return root.contains(key) ? root.at(key).as_table() : none;
}

static std::map<std::string, std::string> read_values(const toml::value& entry, const char* message) {
    std::map<std::string, std::string> values;
    for (const auto& [key, value] : table_of(entry, "values")) {
        require(value.is_string() || value.is_boolean() || value.is_integer(), message);
        if (value.is_string())
            values[key] = toml::get<std::string>(value);
        else
            values[key] = value.is_boolean() ? as_text(value.as_boolean()) : std::to_string(value.as_integer());
    }
    return values;
}

static void read_package_state(const toml::value& entry, std::map<std::string, ModSelection>& selections) {
    const std::string id = toml::find<std::string>(entry, "id");
    require(valid_id(id), "invalid state package id");
    ModSelection selection;
    selection.enabled = entry.contains("enabled") && entry.at("enabled").is_boolean() && entry.at("enabled").as_boolean();
    selection.version = text_of(entry, "version");
    selection.values = read_values(entry, "state option values must be scalar");
    selections[id] = std::move(selection);
}

static void read_feature_state(const toml::value& entry, std::map<std::string, ModSelection>& selections) {
    const std::string package = toml::find<std::string>(entry, "package_id");
    const std::string id = toml::find<std::string>(entry, "id");
    require(valid_id(package) && valid_id(id), "invalid state feature identity");
    ModFeatureSelection selection;
    selection.enabled = toml::find<bool>(entry, "enabled");
    selection.enabled_set = true;
    selection.values = read_values(entry, "state feature option values must be scalar");
    for (const auto& [key, value] : table_of(entry, "resources")) {
        require(valid_id(key), "invalid state feature resource id");
        require(value.is_string(), "state feature resource paths must be strings");
        selection.resources[key] = toml::get<std::string>(value);
    }
    selections[package].features[id] = std::move(selection);
}

bool ModPackageManager::load_state(std::string* error) {
    chosen = read_ = {};
    const std::string path = selection_file_;
    try {
        std::string text, problem;
        const FileRead read = read_text_file(path, text, LARGEST_STATE, &problem);
        if (read == FileRead::missing) return true;
        require(read == FileRead::ok, problem);
        const toml::value state = parse_toml(text, selection_file_.filename());
        const i64 format_version = toml::find<i64>(state, "format_version");
        require(format_version == 1 || format_version == 2, "unsupported state format_version");
        for (const auto& [key, value] : table_of(state, "quick_mods"))
            if (value.is_boolean()) chosen.quick_mods[key] = value.as_boolean();
        for (const auto& [key, value] : table_of(state, "sources")) {
            require(valid_id(key) && value.is_string(), "invalid shared source binding");
            chosen.sources[key] = toml::get<std::string>(value);
        }
        for (const toml::value& entry : tables_of(state, "package")) read_package_state(entry, chosen.packages);
        if (format_version == 2)
            for (const toml::value& entry : tables_of(state, "feature")) read_feature_state(entry, chosen.packages);
        read_ = chosen;
        return true;
    } catch (const std::exception& problem) {
        chosen = {};
        return fail(error, path + ": " + problem.what());
    }
}

std::string ModPackageManager::set_state_aside() const { return set_file_aside(selection_file_); }

} // namespace PSXTovelV4
