// The plan for one game: everything that the selected mods change in a run, and every error found.
#pragma once

#include "mods/package.h"
#include "mods/selection.h"

#include <memory>

namespace PSXTovelV4 {

struct ModResolution {
    // Replaces the bytes of `expected`: either all of them, or single fields.
    struct Write {
        struct Field {
            u64 offset = 0; // offset of the field in `expected`
            std::vector<u8> bytes;
            bool operator==(const Field&) const = default;
        };
        ModPatchTarget target = ModPatchTarget::main_exe;
        u64 address = 0;
        std::vector<u8> expected;
        std::vector<u8> replace;   // empty if single fields are replaced
        std::vector<Field> fields; // sorted by offset, without overlaps
        std::string package, feature;
    };
    struct Overlay {
        ModPatchTarget target = ModPatchTarget::disc_raw;
        u64 offset = 0;
        std::shared_ptr<const std::vector<u8>> bytes;
        // Digests of `bytes`, and of the bytes of the disc that they replace. `expected_sha256` may be empty.
        std::string sha256, expected_sha256;
        std::string package, feature;
    };
    struct DerivedDisc {
        std::string kind;
        std::filesystem::path patch;
        std::string patch_sha256;
        u64 output_size = 0;
        std::string output_sha256;
        std::string package;
    };
    struct Plugin {
        std::string id, package, feature;
        bool local_view = false, input = false, host_output = false, host_only = false;
    };
    struct Resource {
        std::string package, feature, id;
        std::filesystem::path path;
        std::string format, sha256;
        std::shared_ptr<const std::vector<u8>> data; // content of verified media; null for other files
    };
    // A conflict, or a requirement that isn't met. The message is also in `errors`.
    struct Diagnostic {
        std::string message;
        std::string key; // the conflict's cause: an address, or ids after "plugin:" or "requirement:"
        std::string package, feature, other_package, other_feature;
    };
    // A feature that is on because another package needs it.
    struct ImplicitFeature {
        std::string package, feature, required_by_package, required_by_feature;
    };

    bool ok = false;         // if false, nothing can be applied, and `errors` says why
    std::string fingerprint; // SHA-256 of the plan's text; players with the same plan have the same fingerprint
    std::string isolated;    // the part of the selection that savestates depend on; may be empty

    // The active packages, dependencies first. They belong to the manager that made the plan, and are only valid until it scans
    // the folder, or installs or removes a package.
    std::vector<const ModPackage*> packages;
    std::vector<Write> writes;
    std::vector<Overlay> overlays;
    std::vector<DerivedDisc> derived_discs; // at most one
    std::vector<Plugin> plugins;
    std::vector<Resource> resources;
    std::vector<Diagnostic> diagnostics;
    std::vector<ImplicitFeature> implicit_features;
    std::map<std::string, ModSelection> selections; // the selection that the plan was made from
    std::vector<std::string> left_out;              // packages that are switched on, but for another game or disc
    std::vector<std::string> errors;
};

} // namespace PSXTovelV4
