// Reads manifest.toml: disc overlays, plugins and derived discs. Each payload is read once, to check it.
#include "common/text.h"
#include "mods/manifest_local.h"
#include "platform/files.h"

namespace PSXTovelV4 {

// Limit for the total size of a package's overlays. No disc holds more.
constexpr u64 LARGEST_OVERLAYS = u64(1) << 30;

// --- Overlays ---

static void read_resource_slice(const ManifestReader& manifest, const Entry& entry, ModOverlay& overlay) {
    manifest.need_version(10, "resource overlays require format_version 10");
    overlay.resource = entry.get<std::string>("resource");
    const ModResource* resource = find_resource(manifest.package, overlay.feature, overlay.resource);
    require(resource && !resource->input_only && resource->format == "file" && resource->size && is_digest(resource->sha256),
            "overlay requires a verified same-feature file resource");
    const i64 offset = entry.fallback("resource_offset", i64(0));
    const i64 size = entry.get<i64>("size");
    require(offset >= 0 && size >= 1 && offset <= resource->size && size <= resource->size - offset,
            "overlay resource slice is out of bounds");
    overlay.resource_offset = u64(offset);
    overlay.size = u64(size);
}

static void check_payload(ModOverlay& overlay, u64 room) {
    require(::file_size(overlay.file) <= i64(room), "overlays exceed the size limit");
    std::vector<u8> bytes;
    std::string problem;
    require(read_file(overlay.file, bytes, &problem), problem);
    require(!bytes.empty(), "overlay payload is empty");
    require(sha256_text(bytes) == overlay.sha256, "overlay payload checksum failed");
    overlay.size = bytes.size();
}

static void read_when_feature(const ManifestReader& manifest, const Entry& entry, ModOverlay& overlay) {
    if (!entry.has("when_feature")) return;
    manifest.need_version(4, "overlay when_feature requires format_version 4");
    const Entry when = entry.table("when_feature");
    when.require_known_keys({"package", "feature", "enabled"}, "overlay when_feature has unknown field: ");
    overlay.has_when_feature = true;
    overlay.when_feature_package = when.get<std::string>("package");
    overlay.when_feature_feature = when.get<std::string>("feature");
    overlay.when_feature_enabled = when.get<bool>("enabled");
    require(valid_id(overlay.when_feature_package) && valid_id(overlay.when_feature_feature),
            "overlay when_feature references an invalid id");
}

void read_overlays(ManifestReader& manifest) {
    if (!manifest.root.has("overlay")) return;
    ModPackage& package = manifest.package;
    require(manifest.has_features, "disc overlays require explicit [[feature]] ownership");
    u64 total = 0;
    manifest.each("overlay", MOST_OVERLAYS, [&](const Entry& entry) {
        ModOverlay overlay;
        overlay.feature = manifest.owner(entry, "overlay references unknown feature");
        const std::string target = entry.get<std::string>("target");
        require(target == "disc_raw" || target == "disc_user", "overlay target must be disc_raw or disc_user");
        if (target == "disc_user") overlay.target = ModPatchTarget::disc_user;
        const i64 offset = entry.get<i64>("offset");
        require(offset >= 0, "overlay offset is negative");
        overlay.offset = u64(offset);
        require(entry.has("file") != entry.has("resource"), "overlay requires exactly one file or resource");
        const bool from_file = entry.has("file");
        if (from_file) {
            const std::string file = entry.get<std::string>("file");
            require(safe_archive_name(file), "overlay file path is unsafe");
            overlay.file = inside_folder(package.directory, file);
        } else {
            read_resource_slice(manifest, entry, overlay);
        }
        overlay.sha256 = entry.get<std::string>("sha256");
        overlay.expected_sha256 = entry.optional("expected_sha256");
        require(is_digest(overlay.sha256) && (overlay.expected_sha256.empty() || is_digest(overlay.expected_sha256)),
                "overlay hashes must be lowercase SHA-256");
        require(from_file || !overlay.expected_sha256.empty(), "resource overlay requires expected_sha256");
        if (from_file) check_payload(overlay, LARGEST_OVERLAYS - total);
        total += overlay.size;
        require(total <= LARGEST_OVERLAYS, "overlays exceed the size limit");
        require(overlay.offset + overlay.size >= overlay.offset, "overlay range overflows");
        overlay.order = entry.fallback("order", i64(package.overlays.size()));
        read_conditions(entry, package.options, overlay.feature, overlay.when, "overlay");
        read_when_feature(manifest, entry, overlay);
        package.overlays.push_back(std::move(overlay));
    });
    if (package.overlays.empty()) return;
    require(std::ranges::all_of(package.targets, [](const ModTarget& target) { return target.disc_sha256.size() == 64; }),
            "feature disc overlays require an exact disc_sha256 on every [[target]]");
}

// --- Plugins ---

static void read_netplay_role(const ManifestReader& manifest, const Entry& entry, ModPlugin& plugin) {
    const std::string role = entry.fallback("netplay");
    if (role.empty()) return;
    if (role == "host_only") manifest.need_version(11, "plugin netplay = \"host_only\" requires format_version 11");
    plugin.local_view = role == "local_view";
    plugin.input = role == "input";
    plugin.host_output = role == "host_output";
    plugin.host_only = role == "host_only";
    require(plugin.local_view || plugin.input || plugin.host_output || plugin.host_only,
            "plugin netplay must be \"local_view\", \"input\", \"host_output\", or \"host_only\"");
}

void read_plugins(ManifestReader& manifest) {
    if (!manifest.root.has("plugin")) return;
    ModPackage& package = manifest.package;
    require(manifest.has_features, "plugins require explicit [[feature]] ownership");
    manifest.need_version(5, "plugins require format_version 5");
    manifest.each("plugin", MOST_RULES, [&](const Entry& entry) {
        ModPlugin plugin;
        plugin.feature = manifest.owner(entry, "plugin references unknown feature");
        plugin.id = entry.get<std::string>("id");
        require(valid_id(plugin.id), "invalid plugin id");
        plugin.order = entry.fallback("order", i64(package.plugins.size()));
        read_netplay_role(manifest, entry, plugin);
        read_conditions(entry, package.options, plugin.feature, plugin.when, "plugin");
        package.plugins.push_back(std::move(plugin));
    });
}

// Marks the features that have host-only plugins. Such a plugin only concerns one machine, so its feature mustn't change
// anything that players have to agree on.
void mark_host_only_features(ModPackage& package) {
    for (ModFeature& feature : package.features) {
        const auto owned = [&](const auto& item) { return item.feature == feature.id; };
        const auto host_only = [&](const ModPlugin& plugin) { return owned(plugin) && plugin.host_only; };
        const auto other = [&](const ModPlugin& plugin) { return owned(plugin) && !plugin.host_only; };
        if (std::ranges::none_of(package.plugins, host_only)) continue;
        require(std::ranges::none_of(package.plugins, other) && std::ranges::none_of(package.patches, owned) &&
                    std::ranges::none_of(package.overlays, owned) && std::ranges::none_of(package.resources, owned) &&
                    std::ranges::none_of(package.requirements, owned),
                "feature " + feature.id +
                    ": a netplay = \"host_only\" plugin's feature may contribute nothing but host_only plugins");
        feature.host_only = true;
    }
}

// --- Derived discs ---

void read_derived_discs(ManifestReader& manifest) {
    if (!manifest.root.has("derived_disc")) return;
    ModPackage& package = manifest.package;
    require(!manifest.has_features, "derived_disc is a legacy conversion artifact and may not be used by "
                                    "feature-style packages");
    manifest.each("derived_disc", MOST_RULES, [&](const Entry& entry) {
        ModDerivedDisc disc;
        disc.kind = entry.fallback("kind", "vcdiff");
        const std::string patch = entry.get<std::string>("patch");
        disc.patch_sha256 = entry.get<std::string>("patch_sha256");
        const i64 output_size = entry.get<i64>("output_size");
        disc.output_sha256 = entry.get<std::string>("output_sha256");
        require(disc.kind == "vcdiff", "derived_disc kind must be vcdiff");
        require(safe_archive_name(patch), "derived_disc patch path is unsafe");
        require(is_digest(disc.patch_sha256) && is_digest(disc.output_sha256), "derived_disc hashes must be lowercase SHA-256");
        require(output_size >= 1, "derived_disc output_size must be positive");
        disc.output_size = u64(output_size);
        read_conditions(entry, package.options, "legacy", disc.when, "derived_disc");
        disc.patch = inside_folder(package.directory, patch);
        require(::file_exists(disc.patch), "derived_disc patch asset is missing: " + patch);
        package.derived_discs.push_back(std::move(disc));
    });
}

} // namespace PSXTovelV4
