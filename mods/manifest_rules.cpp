// Reads manifest.toml: rules between options and features, conditions, and guarded patches.
#include "common/bytes.h"
#include "mods/manifest_local.h"

namespace PSXTovelV4 {

static const ModOption* integer_option(const ModPackage& package, const std::string& feature, const std::string& id) {
    const ModOption* option = find_option(package, feature, id);
    return option && option->type == ModOptionType::integer ? option : nullptr;
}

// --- Constraints and requirements ---

static void read_ordered_integer(const ModPackage& package, const Entry& entry, ModConstraint& constraint) {
    const std::string direction = entry.get<std::string>("direction");
    constraint.options = entry.get<std::vector<std::string>>("options");
    require(direction == "nondecreasing" || direction == "nonincreasing",
            "ordered_integer direction must be nondecreasing or nonincreasing");
    if (direction == "nonincreasing") constraint.direction = ModConstraintDirection::nonincreasing;
    require(constraint.options.size() >= 2, "ordered_integer requires at least two options");
    std::set<std::string> seen;
    for (const std::string& id : constraint.options) {
        require(integer_option(package, constraint.feature, id), "ordered_integer must reference same-feature integer options");
        require(seen.insert(id).second, "ordered_integer contains a duplicate option");
    }
    std::string why;
    const auto default_of = [&](const std::string& id) { return find_option(package, constraint.feature, id)->default_value; };
    const bool valid = constraint_satisfied(package, constraint, default_of, &why);
    require(valid, "constraint defaults are invalid: " + why);
}

static void read_requires_feature(const ModPackage& package, const Entry& entry, ModConstraint& constraint) {
    constraint.kind = ModConstraintKind::requires_feature;
    constraint.requires_feature = entry.get<std::string>("requires_feature");
    require(find_feature(package, constraint.requires_feature), "requires_feature references unknown feature");
    constraint.requires_option = entry.fallback("requires_option");
    constraint.requires_value = entry.fallback("requires_value");
    require(constraint.requires_option.empty() == constraint.requires_value.empty(),
            "requires_feature option constraint requires both requires_option and requires_value");
    if (constraint.requires_option.empty()) return;
    const ModOption* option = find_option(package, constraint.requires_feature, constraint.requires_option);
    require(option, "requires_feature references unknown option");
    require(valid_option_value(*option, constraint.requires_value), "requires_feature references invalid option value");
}

void read_constraints(ManifestReader& manifest) {
    if (manifest.root.has("constraint")) manifest.need_version(3, "constraints require format_version 3");
    manifest.each("constraint", MOST_RULES, [&](const Entry& entry) {
        ModConstraint constraint;
        constraint.feature = entry.get<std::string>("feature");
        const std::string kind = entry.get<std::string>("kind");
        require(find_feature(manifest.package, constraint.feature), "constraint references unknown feature");
        if (kind == "ordered_integer") {
            read_ordered_integer(manifest.package, entry, constraint);
        } else {
            require(kind == "requires_feature", "unknown constraint kind");
            manifest.need_version(4, "requires_feature constraints require format_version 4");
            read_requires_feature(manifest.package, entry, constraint);
        }
        manifest.package.constraints.push_back(std::move(constraint));
    });
}

void read_requirements(ManifestReader& manifest) {
    if (!manifest.root.has("requirement")) return;
    ModPackage& package = manifest.package;
    require(manifest.has_features, "requirements require explicit [[feature]] ownership");
    manifest.need_version(7, "requirements require format_version 7");
    manifest.each("requirement", MOST_RULES, [&](const Entry& entry) {
        entry.require_known_keys({"feature", "package", "version", "requires_feature", "when", "when_option", "when_value"},
                                 "requirement has unknown field: ");
        ModFeatureRequirement requirement;
        requirement.feature = manifest.owner(entry, "requirement references unknown feature");
        requirement.package = entry.get<std::string>("package");
        requirement.requires_feature = entry.get<std::string>("requires_feature");
        requirement.version = entry.fallback("version", "*");
        require(valid_id(requirement.package) && valid_id(requirement.requires_feature),
                "requirement references an invalid id");
        require(requirement.package != package.id,
                "requirement names its own package; use a requires_feature [[constraint]] instead");
        require(!requirement.version.empty(), "requirement version is empty");
        read_conditions(entry, package.options, requirement.feature, requirement.when, "requirement");
        package.requirements.push_back(std::move(requirement));
    });
}

// --- Conditions ---

void read_conditions(const Entry& entry, const std::vector<ModOption>& options, const std::string& feature, ModConditions& when,
                     const char* name) {
    const std::string option = entry.optional("when_option"), value = entry.optional("when_value");
    const std::string prefix = name;
    require(option.empty() == value.empty(), prefix + " condition requires both when_option and when_value");
    if (!option.empty()) when[option] = value;
    for (const auto& [id, wanted] : entry.optional<ModConditions>("when", {}))
        require(when.emplace(id, wanted).first->second == wanted, prefix + " has conflicting conditions for " + id);
    for (const auto& [id, wanted] : when) {
        const ModOption* known = nullptr;
        for (size_t i = 0; i < options.size() && !known; i++)
            if (options[i].feature == feature && options[i].id == id) known = &options[i];
        require(known, prefix + " references unknown option");
        require(valid_option_value(*known, wanted), prefix + " condition has invalid option value");
    }
}

// --- Values in patches ---

static bool parse_value_encoding(const std::string& name, ModValueEncoding& out) {
    static constexpr std::pair<const char*, ModValueEncoding> values[] = {
        {"u8", ModValueEncoding::u8},
        {"u16le", ModValueEncoding::u16le},
        {"u32le", ModValueEncoding::u32le},
        {"mips_lui_ori_u32", ModValueEncoding::mips_lui_ori_u32}};
    for (const auto& [known, value] : values)
        if (name == known) {
            out = value;
            return true;
        }
    return false;
}

static bool parse_integer_predicate_op(const std::string& name, ModIntegerPredicateOp& out) {
    static constexpr std::pair<const char*, ModIntegerPredicateOp> values[] = {
        {"eq", ModIntegerPredicateOp::eq}, {"ne", ModIntegerPredicateOp::ne}, {"lt", ModIntegerPredicateOp::lt},
        {"le", ModIntegerPredicateOp::le}, {"gt", ModIntegerPredicateOp::gt}, {"ge", ModIntegerPredicateOp::ge}};
    for (const auto& [known, value] : values)
        if (name == known) {
            out = value;
            return true;
        }
    return false;
}

static u64 width_of(ModValueEncoding encoding) {
    constexpr u64 widths[] = {1, 2, 4, 8};
    return widths[u32(encoding)];
}

static bool option_range_fits_encoding(const ModOption& option, ModValueEncoding encoding, i64 addend) {
    constexpr i64 largest[] = {0xFF, 0xFFFF, 0xFFFFFFFF, 0xFFFFFFFF};
    i64 low, high;
    if (__builtin_add_overflow(option.min, addend, &low) || __builtin_add_overflow(option.max, addend, &high)) return false;
    return low >= 0 && high <= largest[u32(encoding)];
}

// Returns whether the guard consists of LUI R and ORI R,R, which together load a 32-bit value.
static bool is_value_load(const u8* guard) {
    const u32 lui = load_le32(guard), ori = load_le32(guard + 4);
    const u32 target = lui >> 16 & 31;
    return target && lui >> 21 == 15u << 5 && ori >> 16 == (13u << 10 | target << 5 | target);
}

static bool fits(u64 offset, u64 size, const std::vector<u8>& guard) {
    return offset <= guard.size() && size <= guard.size() - offset;
}

static void read_replace_from(const ManifestReader& manifest, const Entry& entry, ModPatch& patch) {
    manifest.need_version(2, "replace_from requires format_version 2");
    const Entry from = entry.table("replace_from");
    from.require_known_keys({"option", "encoding", "offset", "addend", "omit_when_default"},
                            "replace_from has unknown field: ");
    patch.replace_from_option = from.get<std::string>("option");
    const std::string encoding = from.get<std::string>("encoding");
    patch.replace_from_offset = from.fallback("offset", i64(0));
    require(patch.replace_from_offset >= 0, "replace_from offset must not be negative");
    patch.replace_from_addend = from.fallback("addend", i64(0));
    patch.omit_when_default = from.fallback("omit_when_default", false);

    require(parse_value_encoding(encoding, patch.replace_from_encoding), "replace_from encoding is unsupported");
    const bool is_pair = patch.replace_from_encoding == ModValueEncoding::mips_lui_ori_u32;
    if (is_pair || patch.omit_when_default)
        manifest.need_version(3, "typed MIPS encodings and omit_when_default require format_version 3");
    const ModOption* option = integer_option(manifest.package, patch.feature, patch.replace_from_option);
    require(option, "replace_from must reference a same-feature integer option");
    require(fits(patch.replace_from_offset, width_of(patch.replace_from_encoding), patch.expected),
            "replace_from value exceeds expected byte range");
    require(option_range_fits_encoding(*option, patch.replace_from_encoding, patch.replace_from_addend),
            "replace_from option range/addend does not fit encoding");
    if (!is_pair) return;
    require(patch.target == ModPatchTarget::main_exe && patch.expected.size() == 8 && patch.address % 4 == 0 &&
                !patch.replace_from_addend && !patch.replace_from_offset,
            "typed MIPS LUI/ORI encoding requires one aligned complete main_exe instruction pair at offset "
            "zero without an addend");
    require(is_value_load(patch.expected.data()), "typed MIPS encoding guard is not a linked LUI/ORI register pair");
}

static void read_option_field(const ManifestReader& manifest, const Entry& entry, const ModPatch& patch, ModPatchField& field) {
    require(entry.has("option") && entry.has("encoding"), "sparse dynamic field requires option and encoding");
    field.option = entry.get<std::string>("option");
    const std::string encoding = entry.get<std::string>("encoding");
    field.addend = entry.fallback("addend", i64(0));
    require(parse_value_encoding(encoding, field.encoding), "sparse dynamic field encoding is unsupported");
    const ModOption* option = integer_option(manifest.package, patch.feature, field.option);
    require(option, "sparse dynamic field must reference a same-feature integer option");
    require(option_range_fits_encoding(*option, field.encoding, field.addend),
            "sparse dynamic field option range/addend does not fit encoding");
    if (field.encoding == ModValueEncoding::mips_lui_ori_u32)
        require(patch.target == ModPatchTarget::main_exe && !field.addend && (patch.address + u64(field.offset)) % 4 == 0 &&
                    fits(field.offset, 8, patch.expected) && is_value_load(patch.expected.data() + field.offset),
                "sparse typed MIPS field requires an aligned linked main_exe LUI/ORI guard without an addend");
}

static void read_fields(const ManifestReader& manifest, const Entry& entry, ModPatch& patch) {
    manifest.need_version(4, "sparse patch fields require format_version 4");
    const std::vector<Entry> fields = entry.rows("fields", MOST_PATCHES);
    require(!fields.empty(), "sparse patch fields must not be empty");
    std::map<u64, u64> taken; // ranges of the fields read so far: begin -> end
    for (const Entry& item : fields) {
        item.require_known_keys({"offset", "replace", "option", "encoding", "addend"},
                                "sparse patch field has unknown field: ");
        ModPatchField field;
        field.offset = item.fallback("offset", i64(0));
        require(field.offset >= 0, "sparse patch field offset must not be negative");
        const bool literal = item.has("replace");
        const bool dynamic = item.has("option") || item.has("encoding") || item.has("addend");
        require(literal != dynamic, "sparse patch field requires exactly one of literal replace or option encoding");
        if (literal)
            require(parse_hex_bytes(item.get<std::string>("replace"), field.replace) && !field.replace.empty(),
                    "sparse patch literal field must be non-empty hex");
        else
            read_option_field(manifest, item, patch, field);
        const u64 begin = field.offset, size = literal ? field.replace.size() : width_of(field.encoding);
        require(fits(begin, size, patch.expected), "sparse patch field exceeds expected guard");
        const auto next = taken.lower_bound(begin);
        require((next == taken.end() || next->first >= begin + size) &&
                    (next == taken.begin() || std::prev(next)->second <= begin),
                "sparse patch fields overlap");
        taken[begin] = begin + size;
        patch.fields.push_back(std::move(field));
    }
}

static void read_when_integer(const ManifestReader& manifest, const Entry& entry, ModPatch& patch) {
    if (!entry.has("when_integer")) return;
    manifest.need_version(4, "when_integer requires format_version 4");
    const Entry when = entry.table("when_integer");
    when.require_known_keys({"option", "op", "value"}, "when_integer has unknown field: ");
    patch.has_when_integer = true;
    patch.when_integer_option = when.get<std::string>("option");
    require(parse_integer_predicate_op(when.get<std::string>("op"), patch.when_integer_op),
            "when_integer op must be eq, ne, lt, le, gt, or ge");
    patch.when_integer_value = when.get<i64>("value");
    const ModOption* option = integer_option(manifest.package, patch.feature, patch.when_integer_option);
    require(option, "when_integer must reference a same-feature integer option");
    require(option->min <= patch.when_integer_value && patch.when_integer_value <= option->max,
            "when_integer value is outside option bounds");
    if (patch.when_integer_op == ModIntegerPredicateOp::eq || patch.when_integer_op == ModIntegerPredicateOp::ne)
        require(valid_option_value(*option, std::to_string(patch.when_integer_value)),
                "when_integer equality value is not selectable");
}

// --- Patches ---

static void read_place(const Entry& entry, ModPatch& patch) {
    const std::string target = entry.get<std::string>("target");
    i64 place = 0;
    if (target == "main_exe") {
        place = entry.get<i64>("address");
        require(place >= 0, "patch address is negative");
    } else {
        require(target == "disc_raw" || target == "disc" || target == "disc_user",
                "patch target must be main_exe, disc_raw, or disc_user");
        patch.target = target == "disc_user" ? ModPatchTarget::disc_user : ModPatchTarget::disc_raw;
        place = entry.get<i64>("offset");
        require(place >= 0, "patch offset is negative");
    }
    patch.address = u64(place);
}

static void check_range(const ModPatch& patch) {
    const u64 length = patch.expected.size();
    if (patch.target == ModPatchTarget::main_exe) {
        require(patch.address + length <= u64(1) << 32, "main_exe patch exceeds 32-bit guest address space");
        return;
    }
    const u64 sector = patch.target == ModPatchTarget::disc_raw ? 2352 : 2048;
    require(patch.address % sector + length <= sector, "disc patch may not cross a sector boundary");
    require(patch.address / sector < u64(1) << 32, "disc patch LBA exceeds runtime index range");
}

void read_patches(ManifestReader& manifest) {
    ModPackage& package = manifest.package;
    manifest.each("patch", MOST_PATCHES, [&](const Entry& entry) {
        ModPatch patch;
        patch.feature = manifest.owner(entry, "patch references unknown feature");
        read_place(entry, patch);
        require(parse_hex_bytes(entry.get<std::string>("expected"), patch.expected) && !patch.expected.empty(),
                "patch expected must be non-empty hex");
        require(entry.has("replace") + entry.has("replace_from") + entry.has("fields") == 1,
                "patch requires exactly one of replace, replace_from, or fields");
        if (entry.has("replace"))
            require(parse_hex_bytes(entry.get<std::string>("replace"), patch.replace) &&
                        patch.replace.size() == patch.expected.size(),
                    "patch expected/replace must be equal-length non-empty hex");
        else if (entry.has("replace_from"))
            read_replace_from(manifest, entry, patch);
        else
            read_fields(manifest, entry, patch);
        check_range(patch);
        patch.order = entry.fallback("order", i64(package.patches.size()));
        read_conditions(entry, package.options, patch.feature, patch.when, "patch");
        read_when_integer(manifest, entry, patch);
        package.patches.push_back(std::move(patch));
    });
}

} // namespace PSXTovelV4
