// Writes the plan as text. Players compare its digest before they play together, so every byte matters.
#include "common/text.h"
#include "mods/mods_local.h"

#include <numeric>
#include <sstream>

namespace PSXTovelV4 {

static const char* target_name(ModPatchTarget target) {
    if (target == ModPatchTarget::main_exe) return "main_exe";
    return target == ModPatchTarget::disc_raw ? "disc_raw" : "disc_user";
}

// Writes the package's features and option values. Leaves out host-only features, which only concern one machine.
static void write_package(std::ostream& text, const ModPackage& package, const ModSelection& selection) {
    if (std::ranges::all_of(package.features, &ModFeature::host_only)) return;
    text << package.id << "@" << package.version << "\n";
    for (const ModFeature& feature : package.features) {
        if (feature.host_only) continue;
        const bool enabled = is_feature_enabled(selection, feature);
        text << "feature:" << feature.id << "=" << (enabled ? "enabled" : "disabled") << "\n";
        for (const ModOption& option : package.options)
            if (option.feature == feature.id)
                text << "feature:" << feature.id << ":" << option.id << "="
                     << effective_option_value(package, selection, feature.id, option.id) << "\n";
    }
}

static void write_write(std::ostream& text, const ModResolution::Write& write) {
    const bool sparse = !write.fields.empty();
    text << (sparse ? "sparse_" : "") << target_name(write.target) << "@" << std::hex << write.address << std::dec;
    if (sparse) {
        text << ":guard=" << hex_text(write.expected) << ":owned=";
        for (const auto& field : write.fields)
            text << std::hex << field.offset << std::dec << "=" << hex_text(field.bytes) << ",";
    } else {
        text << ":" << hex_text(write.expected) << ">" << hex_text(write.replace);
    }
    text << ":" << write.package << ":" << write.feature << "\n";
}

std::string canonical_resolution(const ModResolution& plan, const std::string& source_disc) {
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text << "source_disc=" << source_disc << "\n";
    for (const ModPackage* package : plan.packages) write_package(text, *package, selection_of(plan.selections, package->id));
    for (const auto& write : plan.writes) write_write(text, write);
    for (const auto& overlay : plan.overlays)
        text << (overlay.target == ModPatchTarget::disc_raw ? "disc_raw_overlay@" : "disc_user_overlay@") << std::hex
             << overlay.offset << std::dec << ":" << overlay.sha256 << ":" << overlay.expected_sha256 << ":" << overlay.package
             << ":" << overlay.feature << "\n";
    for (const auto& disc : plan.derived_discs)
        text << "derived_disc:" << disc.kind << ":" << disc.patch_sha256 << ":" << disc.output_size << ":" << disc.output_sha256
             << ":" << disc.package << "\n";
    for (const auto& plugin : plan.plugins)
        if (!plugin.host_only) text << "plugin:" << plugin.id << ":" << plugin.package << ":" << plugin.feature << "\n";
    for (const auto& resource : plan.resources) {
        text << "resource:" << resource.package << ":" << resource.feature << ":" << resource.id << "=";
        if (resource.data)
            text << resource.format << ":" << resource.data->size() << ":" << resource.sha256 << "\n";
        else
            text << resource.path.string() << "\n";
    }
    return text.str();
}

// Returns the part of the selection that savestates depend on. Other changes to the player's mods don't affect savestates.
std::string isolated_content(const ModResolution& plan) {
    std::set<std::string> parts; // sorted, because the plan's order also depends on other packages
    for (const ModPackage* package : plan.packages) {
        if (package->save_compatibility != "isolated") continue;
        const ModSelection& selection = selection_of(plan.selections, package->id);
        std::string text = package->id + "@" + package->version + "\n";
        for (const ModFeature& feature : package->features) {
            if (feature.host_only || !is_feature_enabled(selection, feature)) continue;
            text += "feature:" + feature.id + "\n";
            for (const ModOption& option : package->options)
                if (option.feature == feature.id)
                    text += option.id + "=" + effective_option_value(*package, selection, feature.id, option.id) + "\n";
        }
        parts.insert(text);
    }
    return std::accumulate(parts.begin(), parts.end(), std::string());
}

} // namespace PSXTovelV4
