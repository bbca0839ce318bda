// Reads manifest.toml: the package itself, its targets, features, options and resources.
#include "mods/manifest_local.h"
#include "platform/files.h"

#include <cstring>

namespace PSXTovelV4 {

constexpr u64 LARGEST_MANIFEST = 8 << 20;

// --- Helpers of all three files ---

void ManifestReader::need_version(int version, const char* message) const {
    require(package.format_version >= version, message);
}

std::string ManifestReader::owner(const Entry& entry, const char* message) const {
    const std::string feature = has_features ? entry.get<std::string>("feature") : "legacy";
    require(find_feature(package, feature), message);
    return feature;
}

void ManifestReader::each(const char* key, size_t most, const std::function<void(const Entry&)>& read) const {
    for (const Entry& entry : root.rows(key, most)) {
        try {
            read(entry);
        } catch (const std::runtime_error&) {
            // This is one of our own rules. Messages from toml11 already contain the line.
            package.fault_place = std::string(" (the [[") + key + "]] in line " + std::to_string(entry.line()) + ')';
            throw;
        }
    }
}

bool Entry::has(const char* key) const {
    const bool is_there = table_.contains(key);
    if (is_there) remarks_.mark_known(table_.at(key));
    return is_there;
}

void Entry::mark_table_known(const char* key) const {
    if (!has(key) || !table_.at(key).is_table()) return;
    for (const auto& [name, value] : table_.at(key).as_table()) remarks_.mark_known(value);
}

std::vector<Entry> Entry::rows(const char* key, size_t most) const {
    std::vector<Entry> rows;
    if (!has(key)) return rows;
    const toml::array& found = table_.at(key).as_array();
    require(found.size() <= most, std::string("too many [[") + key + "]] entries");
    for (const toml::value& row : found) rows.push_back(inner(row, key));
    return rows;
}

void Entry::require_known_keys(std::initializer_list<const char*> known, const char* message) const {
    for (const auto& [key, value] : table_.as_table()) require(std::ranges::count(known, key), message + key);
}

static bool is_web_address(const std::string& url) { return url.starts_with("https://") || url.starts_with("http://"); }

// --- The package ---

// Returns whether the version can be the name of the package's folder.
static bool fits_folder_name(const std::string& version) {
    return version.size() <= 128 && std::ranges::none_of(version, [](char c) { return u8(c) < ' ' || strchr("/\\:\x7f", c); });
}

static void read_author_links(ManifestReader& manifest) {
    std::set<std::string> names;
    manifest.each("author_link", MOST_FEATURES, [&](const Entry& entry) {
        ModAuthorLink link{entry.get<std::string>("name"), entry.get<std::string>("url")};
        require(!link.name.empty() && names.insert(link.name).second, "empty or duplicate author link name");
        require(is_web_address(link.url), "author link URL must use http or https");
        manifest.package.author_links.push_back(link);
    });
}

static void read_header(ManifestReader& manifest) {
    const Entry& root = manifest.root;
    ModPackage& package = manifest.package;
    const i64 format_version = root.get<i64>("format_version");
    package.id = root.get<std::string>("id");
    package.version = root.get<std::string>("version");
    package.name = root.get<std::string>("name");
    package.author = root.optional("author");
    read_author_links(manifest);
    package.description = root.optional("description");
    package.license = root.optional("license");
    package.source_name = root.optional("source_name");
    package.source_url = root.optional("source_url");
    if (!package.source_url.empty()) {
        require(is_web_address(package.source_url), "source URL must use http or https");
        if (package.source_name.empty()) package.source_name = "Project page";
    }
    package.resolver = root.optional("resolver", "declarative");
    package.save_compatibility = root.optional("save_compatibility", "shared");
    require(mod_channel_from_name(root.optional("channel", "stable"), package.channel),
            "channel must be stable, experimental or developer");

    require(format_version >= 1 && format_version <= 11, "unsupported format_version");
    package.format_version = i32(format_version);
    require(valid_id(package.id), "invalid package id");
    require(parse_semver(package.version).valid && fits_folder_name(package.version), "invalid semantic version");
    require(!package.name.empty(), "package name is empty");
    require(package.resolver == "declarative" || package.resolver.starts_with("builtin:"),
            "resolver must be declarative or builtin:<id>");
    require(package.save_compatibility == "shared" || package.save_compatibility == "isolated",
            "save_compatibility must be shared or isolated");
    package.prepare = root.fallback("prepare");
    require(package.prepare.empty() || (format_version >= 9 && valid_id(package.prepare)),
            "media preparation requires format_version 9 and a valid provider id");
}

static void read_relations(ManifestReader& manifest) {
    ModPackage& package = manifest.package;
    manifest.each("target", MOST_FEATURES, [&](const Entry& entry) {
        package.targets.push_back(
            {entry.get<std::string>("game_id"), entry.optional("exe_sha256"), entry.optional("disc_sha256")});
        require(!package.targets.back().game_id.empty(), "target game_id is empty");
    });
    require(!package.targets.empty(), "package has no [[target]] entries");

    manifest.each("dependency", MOST_RULES, [&](const Entry& entry) {
        package.dependencies.push_back({entry.get<std::string>("id"), entry.optional("version", "*")});
        require(valid_id(package.dependencies.back().id), "invalid dependency id");
    });
    package.conflicts = manifest.root.optional<std::vector<std::string>>("conflicts", {});
    require(std::ranges::all_of(package.conflicts, valid_id), "invalid conflict id");
}

// --- Features ---

static ModFeature read_feature(const ManifestReader& manifest, const Entry& entry) {
    ModFeature feature;
    feature.id = entry.get<std::string>("id");
    feature.name = entry.get<std::string>("name");
    feature.author = entry.optional("author");
    feature.description = entry.optional("description");
    feature.group = entry.optional("group", "General");
    feature.default_enabled = entry.fallback("default_enabled", false);
    feature.hidden = entry.fallback("hidden", false);
    feature.quick = entry.fallback("quick", false);
    const std::string vsync = entry.optional("vsync");
    const std::string channel = entry.optional("channel");

    if (entry.has("vsync")) {
        manifest.need_version(11, "feature vsync requires format_version 11");
        require(vsync == "off", "feature vsync must be \"off\"");
        feature.vsync_off = true;
    }
    feature.channel = manifest.package.channel;
    if (entry.has("channel")) {
        manifest.need_version(6, "per-feature channel requires format_version 6");
        require(mod_channel_from_name(channel, feature.channel), "channel must be stable, experimental or developer");
    }
    require(valid_id(feature.id) && !find_feature(manifest.package, feature.id), "invalid or duplicate feature id");
    require(!feature.name.empty(), "feature name is empty");
    return feature;
}

static void read_features(ManifestReader& manifest) {
    ModPackage& package = manifest.package;
    if (manifest.has_features) {
        manifest.each("feature", MOST_FEATURES,
                      [&](const Entry& entry) { package.features.push_back(read_feature(manifest, entry)); });
        require(!package.features.empty(), "package has no [[feature]] entries");
        return;
    }
    ModFeature feature;
    feature.id = "legacy";
    feature.name = package.name;
    feature.author = package.author;
    feature.description = package.description;
    feature.channel = package.channel;
    feature.legacy = true;
    package.features.push_back(feature);
}

// --- Options ---

static void read_choices(const Entry& entry, ModOption& option) {
    option.default_value = entry.get<std::string>("default");
    require(entry.has("choice"), "key \"choice\" not found");
    for (const Entry& choice : entry.rows("choice", MOST_OPTIONS))
        option.choices.push_back({choice.get<std::string>("value"), choice.get<std::string>("label")});
    require(valid_option_value(option, option.default_value), "choice default is not declared");
}

static void read_bounds(const Entry& entry, ModOption& option) {
    option.min = entry.get<i64>("min");
    option.max = entry.get<i64>("max");
    option.default_value = std::to_string(entry.get<i64>("default"));
    option.step = entry.fallback("step", i64(1));
    require(valid_option_value(option, option.default_value), "invalid integer bounds/default");
}

static void read_options(ManifestReader& manifest) {
    ModPackage& package = manifest.package;
    std::set<std::pair<std::string, std::string>> ids;
    manifest.each("option", MOST_OPTIONS, [&](const Entry& entry) {
        ModOption option;
        option.id = entry.get<std::string>("id");
        option.label = entry.get<std::string>("label");
        option.description = entry.optional("description");
        option.group = entry.optional("group", "General");
        option.disabled_by = entry.optional("disabled_by");
        const std::string type = entry.get<std::string>("type");
        option.feature = manifest.owner(entry, "option references unknown feature");
        require(valid_id(option.id) && ids.insert({option.feature, option.id}).second, "invalid or duplicate option id");
        if (type == "boolean") {
            option.default_value = entry.fallback("default", "false");
            require(valid_option_value(option, option.default_value), "boolean default must be true or false");
        } else if (type == "choice") {
            option.type = ModOptionType::choice;
            read_choices(entry, option);
        } else if (type == "integer") {
            option.type = ModOptionType::integer;
            read_bounds(entry, option);
        } else {
            require(false, "unknown option type");
        }
        package.options.push_back(std::move(option));
    });
    size_t at = 0;
    manifest.each("option", MOST_OPTIONS, [&](const Entry&) {
        // `disabled_by` may name a later option, so it is checked after all options have been read.
        const ModOption& option = package.options[at++];
        if (option.disabled_by.empty()) return;
        require(option.disabled_by != option.id, "option disabled_by references itself");
        const ModOption* other = find_option(package, option.feature, option.disabled_by);
        require(other && other->type == ModOptionType::boolean,
                "option disabled_by must name a boolean option in the same feature");
    });
}

// --- Resources ---

static void read_media_identity(const ManifestReader& manifest, const Entry& entry, ModResource& resource) {
    const bool is_medium = resource.format == "n64-rom" || resource.format == "psx-disc";
    if (!is_medium && !entry.has("size") && !entry.has("sha256")) return;
    manifest.need_version(8, "verified media requires format_version 8");
    resource.size = entry.get<i64>("size");
    resource.sha256 = entry.get<std::string>("sha256");
    require(resource.size >= 1 && u64(resource.size) <= LARGEST_MEDIUM && is_digest(resource.sha256) &&
                (is_medium || resource.format == "file"),
            "invalid verified media identity or format");
}

// Checks the rules for default paths, shared sources and preparers' inputs.
static void check_source(const ManifestReader& manifest, const ModResource& resource) {
    const bool has_default = !resource.default_path.empty();
    if (has_default)
        require(safe_archive_name(resource.default_path) && !resource.input_only && resource.sha256.empty() &&
                    resource.shared_source.empty() && (resource.format == "file" || is_folder_format(resource.format)),
                "resource default must be a safe package-relative file or folder");
    const bool binds = resource.input_only || resource.hidden || !resource.shared_source.empty();
    if (!binds) return;
    manifest.need_version(9, "source bindings require format_version 9");
    require(resource.shared_source.empty() || (resource.input_only && valid_id(resource.shared_source)),
            "shared_source requires an input resource and valid id");
    require(!resource.input_only || !manifest.package.prepare.empty(), "source inputs require a trusted preparer");
}

static void read_resources(ManifestReader& manifest) {
    if (manifest.root.has("resource")) manifest.need_version(5, "resources require format_version 5");
    std::set<std::pair<std::string, std::string>> ids;
    manifest.each("resource", MOST_OPTIONS, [&](const Entry& entry) {
        ModResource resource;
        resource.id = entry.get<std::string>("id");
        resource.label = entry.get<std::string>("label");
        resource.description = entry.fallback("description");
        resource.file_patterns = entry.fallback("file_patterns");
        std::ranges::replace(resource.file_patterns, ';', ','); // some packages use semicolons
        resource.file_description = entry.fallback("file_description");
        resource.texture_game_id = entry.fallback("texture_game_id");
        resource.format = entry.fallback("format", "file");
        resource.required = entry.fallback("required", false);
        read_media_identity(manifest, entry, resource);
        resource.shared_source = entry.fallback("shared_source");
        resource.input_only = entry.fallback("input_only", false);
        resource.hidden = entry.fallback("hidden", false);
        resource.default_path = entry.fallback("default");
        check_source(manifest, resource);
        resource.feature = manifest.owner(entry, "resource references unknown feature");
        require(valid_id(resource.id) && ids.insert({resource.feature, resource.id}).second,
                "invalid or duplicate resource id");
        require(!resource.label.empty(), "resource label is empty");
        require(resource.format == "file" || is_folder_format(resource.format) || resource.format == "n64-rom" ||
                    resource.format == "psx-disc",
                "unsupported resource format");
        manifest.package.resources.push_back(std::move(resource));
    });
}

// --- The whole manifest ---

bool ModPackageManager::read_manifest(const std::filesystem::path& path, ModPackage& package, std::string* error) {
    package = {};
    try {
        std::string text, problem;
        require(read_text_file(path, text, LARGEST_MANIFEST, &problem) == FileRead::ok, problem);
        const toml::value document = parse_toml(text, path.filename());
        package.directory = path.parent_path();
        TomlRemarks remarks;
        const Entry root(document, "", remarks);
        ManifestReader manifest{root, package, root.has("feature")};
        read_header(manifest);
        read_relations(manifest);
        read_features(manifest);
        read_options(manifest);
        read_resources(manifest);
        read_constraints(manifest);
        read_requirements(manifest);
        read_patches(manifest);
        read_overlays(manifest);
        read_plugins(manifest);
        read_derived_discs(manifest);
        mark_host_only_features(package);
        package.remarks = remarks.of(document);
        return true;
    } catch (const std::exception& problem) {
        return fail(error, path.string() + ": " + problem.what());
    }
}

} // namespace PSXTovelV4
