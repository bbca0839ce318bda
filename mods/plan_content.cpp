// Adds a package's content to the plan: guarded writes, overlays, plugins and resources.
#include "common/bytes.h"
#include "common/text.h"
#include "mods/mods_local.h"
#include "mods/plugins.h"

namespace PSXTovelV4 {

namespace {

using Bytes = ModPayloads::Bytes;

// A package whose content is being added to the plan.
struct PackageContent {
    const ModPackage& package;
    const PlanContext& context;
    ModResolution& plan;
    const ModSelection& selection = selection_of(context.selections, package.id);
    ModPayloads& payloads = *context.manager.payloads;

    bool feature_on(const std::string& id) const {
        const ModFeature* feature = find_feature(package, id);
        return feature && is_feature_enabled(selection, *feature);
    }
    template <typename Item> bool applies(const Item& item) const {
        return feature_on(item.feature) && conditions_match(package, selection, item.feature, item.when);
    }
    void complain(const std::string& feature, const std::string& message) const {
        plan.errors.push_back(package.id + "/" + feature + ": " + message);
    }
    std::filesystem::path path_of(const ModResource& resource) const {
        return effective_resource_path(package, selection, resource.feature, resource.id, {});
    }
    Bytes load(const ModResource& resource, std::string& problem) const {
        const std::filesystem::path path = path_of(resource);
        return payloads.get(path, 0, resource.sha256, [&] {
            Bytes bytes;
            load_mod_media(path, resource.format, u64(resource.size), resource.sha256, bytes, &problem);
            return bytes;
        });
    }
};

} // namespace

// Returns the items that apply, sorted by their `order`.
template <typename Item, typename Applies>
static std::vector<const Item*> in_order(const std::vector<Item>& items, const Applies& applies) {
    std::vector<const Item*> chosen;
    for (const Item& item : items)
        if (applies(item)) chosen.push_back(&item);
    std::ranges::stable_sort(chosen, {}, &Item::order);
    return chosen;
}

// --- Writes ---

static bool compare(i64 value, ModIntegerPredicateOp op, i64 with) {
    switch (op) {
    case ModIntegerPredicateOp::eq: return value == with;
    case ModIntegerPredicateOp::ne: return value != with;
    case ModIntegerPredicateOp::lt: return value < with;
    case ModIntegerPredicateOp::le: return value <= with;
    case ModIntegerPredicateOp::gt: return value > with;
    case ModIntegerPredicateOp::ge: return value >= with;
    }
    return false;
}

static bool integer_condition_holds(const PackageContent& content, const ModPatch& patch) {
    if (!patch.has_when_integer) return true;
    i64 value;
    return parse_canonical_int64(
               effective_option_value(content.package, content.selection, patch.feature, patch.when_integer_option), value) &&
           compare(value, patch.when_integer_op, patch.when_integer_value);
}

// Encodes the option's value as guest bytes. A LUI/ORI pair gets its high half first, each half in little-endian order.
static bool encode(const PackageContent& content, const std::string& feature, const std::string& option,
                   ModValueEncoding encoding, i64 addend, std::vector<u8>& bytes) {
    i64 value;
    if (!parse_canonical_int64(effective_option_value(content.package, content.selection, feature, option), value) ||
        __builtin_add_overflow(value, addend, &value))
        return false;
    const size_t width = encoding == ModValueEncoding::u8 ? 1 : encoding == ModValueEncoding::u16le ? 2 : 4;
    if (value < 0 || value >> (8 * width)) return false;
    u32 word = u32(value);
    if (encoding == ModValueEncoding::mips_lui_ori_u32) word = word >> 16 | word << 16;
    bytes.resize(4);
    store_le32(bytes.data(), word);
    bytes.resize(width);
    return true;
}

static void put(std::vector<u8>& to, u64 offset, const std::vector<u8>& bytes, size_t from, size_t count) {
    std::copy_n(bytes.begin() + i64(from), count, to.begin() + i64(offset));
}

// Fills in the write that sets the option's value. Returns false if there is nothing to write, or on an error.
static bool write_option(const PackageContent& content, const ModPatch& patch, ModResolution::Write& write) {
    const std::string& id = patch.replace_from_option;
    const ModOption* option = find_option(content.package, patch.feature, id);
    if (patch.omit_when_default && option &&
        effective_option_value(content.package, content.selection, patch.feature, id) == option->default_value)
        return false;
    std::vector<u8> bytes;
    if (!encode(content, patch.feature, id, patch.replace_from_encoding, patch.replace_from_addend, bytes)) {
        content.complain(patch.feature, "could not encode replace_from option " + id);
        return false;
    }
    write.replace = patch.expected;
    if (patch.replace_from_encoding == ModValueEncoding::mips_lui_ori_u32) {
        put(write.replace, 0, bytes, 0, 2);
        put(write.replace, 4, bytes, 2, 2);
    } else {
        put(write.replace, u64(patch.replace_from_offset), bytes, 0, bytes.size());
    }
    return patch.omit_when_default || write.replace != write.expected;
}

static void add_field(ModResolution::Write& write, u64 offset, std::vector<u8> bytes) {
    if (!std::equal(bytes.begin(), bytes.end(), write.expected.begin() + i64(offset)))
        write.fields.push_back({offset, std::move(bytes)});
}

static bool write_fields(const PackageContent& content, const ModPatch& patch, ModResolution::Write& write) {
    for (const ModPatchField& field : patch.fields) {
        std::vector<u8> bytes = field.replace;
        const u64 offset = u64(field.offset);
        if (!field.option.empty() && !encode(content, patch.feature, field.option, field.encoding, field.addend, bytes)) {
            content.complain(patch.feature, "could not encode sparse field option " + field.option);
            return false;
        }
        if (!field.option.empty() && field.encoding == ModValueEncoding::mips_lui_ori_u32) {
            add_field(write, offset, {bytes[0], bytes[1]});
            add_field(write, offset + 4, {bytes[2], bytes[3]});
        } else {
            add_field(write, offset, std::move(bytes));
        }
    }
    std::ranges::sort(write.fields, {}, &ModResolution::Write::Field::offset);
    return !write.fields.empty();
}

void add_declared_writes(const ModPackage& package, const PlanContext& context, ModResolution& plan) {
    const PackageContent content{package, context, plan};
    if (package.features.size() == 1 && package.features[0].legacy && content.selection.enabled)
        for (const ModDerivedDisc& disc : package.derived_discs)
            if (conditions_match(package, content.selection, "legacy", disc.when))
                plan.derived_discs.push_back(
                    {disc.kind, disc.patch, disc.patch_sha256, disc.output_size, disc.output_sha256, package.id});

    const auto applies = [&](const ModPatch& patch) {
        return content.applies(patch) && integer_condition_holds(content, patch);
    };
    for (const ModPatch* patch : in_order(package.patches, applies)) {
        ModResolution::Write write;
        write.target = patch->target;
        write.address = patch->address;
        write.expected = patch->expected;
        write.package = package.id;
        write.feature = patch->feature;
        bool emitted = true;
        if (!patch->fields.empty())
            emitted = write_fields(content, *patch, write);
        else if (!patch->replace_from_option.empty())
            emitted = write_option(content, *patch, write);
        else
            write.replace = patch->replace;
        if (emitted) plan.writes.push_back(std::move(write));
    }
}

// --- Overlays ---

static bool feature_condition_holds(const PlanContext& context, const ModOverlay& overlay) {
    if (!overlay.has_when_feature) return true;
    const auto other = context.active.find(overlay.when_feature_package);
    const ModFeature* feature =
        other == context.active.end() ? nullptr : find_feature(*other->second, overlay.when_feature_feature);
    const bool on = feature && is_feature_enabled(selection_of(context.selections, other->first), *feature);
    return on == overlay.when_feature_enabled;
}

static Bytes unless_changed(std::vector<u8> bytes, const ModOverlay& overlay, std::string& problem) {
    if (bytes.size() == overlay.size && sha256_text(bytes) == overlay.sha256)
        return std::make_shared<const std::vector<u8>>(std::move(bytes));
    problem = "overlay payload changed after installation";
    return nullptr;
}

static Bytes load_slice(const PackageContent& content, const ModOverlay& overlay, std::string& problem) {
    const auto unavailable = [&] {
        problem = "overlay resource is unavailable or out of bounds";
        return nullptr;
    };
    const ModResource* resource = find_resource(content.package, overlay.feature, overlay.resource);
    if (!resource) return unavailable();
    const Bytes data = content.load(*resource, problem);
    if (!data) return nullptr;
    if (overlay.resource_offset > data->size() || overlay.size > data->size() - overlay.resource_offset) return unavailable();
    return content.payloads.get(content.path_of(*resource), overlay.resource_offset, overlay.sha256, [&] {
        const auto begin = data->begin() + i64(overlay.resource_offset);
        return unless_changed({begin, begin + i64(overlay.size)}, overlay, problem);
    });
}

static Bytes load_payload(const PackageContent& content, const ModOverlay& overlay, std::string& problem) {
    if (!overlay.resource.empty()) return load_slice(content, overlay, problem);
    return content.payloads.get(overlay.file, 0, overlay.sha256, [&] {
        std::vector<u8> bytes;
        return read_file(overlay.file, bytes, &problem) ? unless_changed(std::move(bytes), overlay, problem) : nullptr;
    });
}

static void add_overlays(PackageContent& content) {
    const bool deferred = content.context.defer_prepared_media && !content.package.prepare.empty();
    const auto applies = [&](const ModOverlay& overlay) {
        return !(deferred && !overlay.resource.empty()) && content.applies(overlay) &&
               feature_condition_holds(content.context, overlay);
    };
    for (const ModOverlay* overlay : in_order(content.package.overlays, applies)) {
        std::string problem;
        if (const Bytes bytes = load_payload(content, *overlay, problem))
            content.plan.overlays.push_back({overlay->target, overlay->offset, bytes, overlay->sha256, overlay->expected_sha256,
                                             content.package.id, overlay->feature});
        else
            content.complain(overlay->feature, problem);
    }
}

// --- Plugins and resources ---

static void add_plugins(PackageContent& content) {
    const auto applies = [&](const ModPlugin& plugin) { return content.applies(plugin); };
    for (const ModPlugin* plugin : in_order(content.package.plugins, applies)) {
        if (mod_plugin_registered(plugin->id))
            content.plan.plugins.push_back({plugin->id, content.package.id, plugin->feature, plugin->local_view, plugin->input,
                                            plugin->host_output, plugin->host_only});
        else
            content.complain(plugin->feature, "trusted plugin is unavailable: " + plugin->id);
    }
}

static void add_resources(PackageContent& content) {
    const ModPackage& package = content.package;
    if (content.context.defer_prepared_media && !package.prepare.empty()) return;
    for (const ModResource& resource : package.resources) {
        if (resource.input_only || !content.feature_on(resource.feature)) continue;
        const auto path = effective_resource_path(
            package, content.selection, resource.feature, resource.id,
            content.context.manager.generated_resource_default(package.id, resource.feature, resource.id));
        if (path.empty()) {
            if (resource.required) content.complain(resource.feature, "required resource not selected: " + resource.id);
            continue;
        }
        Bytes data;
        std::string problem;
        if (!resource.sha256.empty() && !(data = content.load(resource, problem)))
            content.complain(resource.feature, resource.id + ": " + problem);
        else
            content.plan.resources.push_back(
                {package.id, resource.feature, resource.id, path, resource.format, resource.sha256, data});
    }
}

void add_shared_content(const ModPackage& package, const PlanContext& context, ModResolution& plan) {
    PackageContent content{package, context, plan};
    add_overlays(content);
    add_plugins(content);
    add_resources(content);
}

} // namespace PSXTovelV4
