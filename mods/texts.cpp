// Parses and checks versions, ids, numbers, bytes and file names.
#include "mods/mods_local.h"
#include "platform/files.h"

#include <charconv>
#include <cstring>
#include <fstream>

namespace PSXTovelV4 {

// --- Versions ---

static bool take_number(std::string_view& text, i64& out) {
    const char* end = text.data() + text.size();
    if (text.empty() || text[0] < '0' || text[0] > '9') return false;
    const auto [next, problem] = std::from_chars(text.data(), end, out);
    text.remove_prefix(size_t(next - text.data()));
    return problem == std::errc();
}

SemVer parse_semver(const std::string& text) {
    SemVer version;
    const size_t dash = text.find('-');
    std::string_view core = std::string_view(text).substr(0, dash);
    for (i64* part : {&version.major, &version.minor, &version.patch}) {
        if (part != &version.major) {
            if (core.empty() || core[0] != '.') return {};
            core.remove_prefix(1);
        }
        if (!take_number(core, *part)) return {};
    }
    if (!core.empty()) return {};
    if (dash != std::string::npos) version.prerelease = text.substr(dash + 1);
    version.valid = true;
    return version;
}

static int sign(int value) { return (value > 0) - (value < 0); }

int compare_semver(const std::string& a, const std::string& b) {
    const SemVer x = parse_semver(a), y = parse_semver(b);
    if (!x.valid || !y.valid) return sign(a.compare(b));
    for (const auto part : {&SemVer::major, &SemVer::minor, &SemVer::patch})
        if (x.*part != y.*part) return x.*part < y.*part ? -1 : 1;
    if (x.prerelease.empty() != y.prerelease.empty()) return x.prerelease.empty() ? 1 : -1;
    return sign(x.prerelease.compare(y.prerelease));
}

bool version_satisfies(const std::string& version, const std::string& constraint) {
    if (constraint.empty() || constraint == "*") return true;
    if (constraint.starts_with(">=")) return compare_semver(version, constraint.substr(2)) >= 0;
    if (constraint.starts_with("<=")) return compare_semver(version, constraint.substr(2)) <= 0;
    const std::string operand = constraint.substr(1);
    if (constraint[0] == '>') return compare_semver(version, operand) > 0;
    if (constraint[0] == '<') return compare_semver(version, operand) < 0;
    if (constraint[0] != '^') return version == constraint;
    const SemVer has = parse_semver(version), wants = parse_semver(operand);
    return has.valid && wants.valid && has.major == wants.major && compare_semver(version, operand) >= 0;
}

// --- Ids and values ---

bool valid_id(const std::string& id) {
    if (id.empty() || id.size() > 96 || id.front() == '.' || id.back() == '.') return false;
    return id.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-._") == std::string::npos;
}

const char* mod_channel_name(ModChannel channel) {
    if (channel == ModChannel::experimental) return "experimental";
    return channel == ModChannel::developer ? "developer" : "stable";
}

bool mod_channel_from_name(const std::string& name, ModChannel& out) {
    for (const ModChannel channel : {ModChannel::stable, ModChannel::experimental, ModChannel::developer})
        if (name == mod_channel_name(channel)) {
            out = channel;
            return true;
        }
    return false;
}

bool parse_canonical_int64(const std::string& text, i64& out) {
    const char* end = text.data() + text.size();
    const auto [next, problem] = std::from_chars(text.data(), end, out);
    return problem == std::errc() && next == end && text == std::to_string(out);
}

bool valid_option_value(const ModOption& option, const std::string& value) {
    switch (option.type) {
    case ModOptionType::boolean: return value == "true" || value == "false";
    case ModOptionType::choice:
        return std::ranges::any_of(option.choices, [&](const ModChoice& c) { return c.value == value; });
    case ModOptionType::integer:
        i64 number;
        return parse_canonical_int64(value, number) && option.min <= number && number <= option.max && option.step > 0 &&
               (u64(number) - u64(option.min)) % u64(option.step) == 0;
    }
    return false;
}

// --- Bytes ---

static int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

bool parse_hex_bytes(const std::string& text, std::vector<u8>& out) {
    std::string digits;
    for (const char c : text)
        if (!strchr(" \t\n\v\f\r_", c) || !c) digits += c;
    if (digits.size() % 2) return false;
    out.clear();
    for (size_t i = 0; i < digits.size(); i += 2) {
        const int high = hex_digit(digits[i]), low = hex_digit(digits[i + 1]);
        if (high < 0 || low < 0) return false;
        out.push_back(u8(high << 4 | low));
    }
    return true;
}

bool is_digest(const std::string& text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == std::string::npos;
}

// --- Files ---

bool read_file(const std::filesystem::path& path, std::vector<u8>& bytes, std::string* error) {
    if (::read_file(path, bytes, LARGEST_FILE) == FileRead::ok) return true;
    if (::file_size(path) > i64(LARGEST_FILE)) return fail(error, "archive is too large");
    const bool readable = ::file_exists(path) && std::ifstream(path).is_open();
    return fail(error, (readable ? "cannot read " : "cannot open ") + path.string());
}

// Returns the name as a path. Both kinds of slash separate folders, and ".." is resolved where possible.
static std::filesystem::path normal_name(std::string name) {
    std::ranges::replace(name, '\\', '/');
    return std::filesystem::path(name).lexically_normal();
}

bool safe_archive_name(const std::string& name) {
    if (name.empty() || name.size() > 512 || name.find('\0') != std::string::npos) return false;
    if (name[0] == '/' || name[0] == '\\') return false;
    if (name.size() >= 2 && isalpha(u8(name[0])) && name[1] == ':') return false;
    for (const std::filesystem::path& part : normal_name(name))
        if (part.empty() || part == "." || part == "..") return false;
    return true;
}

std::filesystem::path inside_folder(const std::filesystem::path& folder, const std::string& name) {
    return folder / normal_name(name);
}

// --- Lookups ---

const ModFeature* find_feature(const ModPackage& package, const std::string& id) {
    const auto found = std::ranges::find(package.features, id, &ModFeature::id);
    return found == package.features.end() ? nullptr : &*found;
}

template <typename Item>
static const Item* find_owned(const std::vector<Item>& items, const std::string& feature, const std::string& id) {
    for (const Item& item : items)
        if (item.id == id && item.feature == feature) return &item;
    return nullptr;
}

const ModOption* find_option(const ModPackage& package, const std::string& feature, const std::string& id) {
    return find_owned(package.options, feature, id);
}

const ModResource* find_resource(const ModPackage& package, const std::string& feature, const std::string& id) {
    return find_owned(package.resources, feature, id);
}

} // namespace PSXTovelV4
