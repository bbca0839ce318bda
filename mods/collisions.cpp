// No two parts of a plan may want the same byte, or the same plugin, in different ways. The earlier one stays.
#include "mods/mods_local.h"

#include <cstdio>

namespace PSXTovelV4 {

using Write = ModResolution::Write;
using Overlay = ModResolution::Overlay;

static std::string overlap_resource(ModPatchTarget target, u64 a, u64 b) {
    const char* names[] = {"main_exe", "disc_raw", "disc_user"};
    char text[64];
    snprintf(text, sizeof text, "%s:0x%llx-0x%llx", names[u32(target)], (unsigned long long)std::max(a, b),
             (unsigned long long)std::min(a + 1, b + 1));
    return text;
}

template <typename Item, typename Other>
static void report(ModResolution& plan, const Item& item, const char* what, const std::string& where,
                   const Other& other) {
    const std::string message =
        item.package + "/" + item.feature + what + where + " with " + other.package + "/" + other.feature;
    plan.errors.push_back(message);
    plan.diagnostics.push_back({message, where, item.package, item.feature, other.package, other.feature});
}

// --- Plugins ---

static void check_plugins(ModResolution& plan) {
    std::vector<ModResolution::Plugin> accepted;
    for (const ModResolution::Plugin& plugin : plan.plugins) {
        const auto same = std::ranges::find(accepted, plugin.id, &ModResolution::Plugin::id);
        if (same == accepted.end())
            accepted.push_back(plugin);
        else if (same->package != plugin.package || same->feature != plugin.feature)
            report(plan, plugin, " collides at ", "plugin:" + plugin.id, *same);
    }
    plan.plugins = std::move(accepted);
}

// --- Writes ---

static bool is_well_formed(const Write& write) {
    if (write.expected.empty()) return false;
    if (write.fields.empty()) return write.replace.size() == write.expected.size();
    u64 end = 0;
    for (const Write::Field& field : write.fields) {
        if (field.bytes.empty() || field.offset < end || field.offset > write.expected.size() ||
            field.bytes.size() > write.expected.size() - field.offset)
            return false;
        end = field.offset + field.bytes.size();
    }
    return write.replace.empty();
}

// Each byte under the guard as the write leaves it; NOT_OWNED where it changes nothing.
constexpr i16 NOT_OWNED = -1;

static std::vector<i16> owned_bytes(const Write& write) {
    std::vector<i16> owned(write.replace.begin(), write.replace.end());
    owned.resize(write.expected.size(), NOT_OWNED);
    for (const Write::Field& field : write.fields)
        std::ranges::copy(field.bytes, owned.begin() + i64(field.offset));
    return owned;
}

namespace {

// The writes accepted so far for one target, found by the addresses that they guard.
struct AcceptedWrites {
    struct Entry {
        const Write* write;
        std::vector<i16> owned;
    };
    std::vector<Entry> entries;
    std::multimap<u64, size_t> by_address;
    u64 longest = 0;

    void add(const Write& write, std::vector<i16> owned) {
        by_address.emplace(write.address, entries.size());
        longest = std::max(longest, u64(write.expected.size()));
        entries.push_back({&write, std::move(owned)});
    }
    // In the order in which they came.
    std::vector<size_t> touching(u64 begin, u64 size) const {
        std::vector<size_t> found;
        const u64 first = begin < longest ? 0 : begin - longest + 1;
        for (auto at = by_address.lower_bound(first); at != by_address.end() && at->first < begin + size;
             ++at)
            if (at->first + entries[at->second].write->expected.size() > begin) found.push_back(at->second);
        std::ranges::sort(found);
        return found;
    }
};

} // namespace

static bool is_same(const Write& a, const Write& b) {
    return a.address == b.address && a.expected == b.expected && a.replace == b.replace &&
           a.fields == b.fields;
}

// Whether the write can stay beside the accepted ones. One that repeats another goes silently.
static bool check_write(ModResolution& plan, const Write& write, const std::vector<i16>& owned,
                        const AcceptedWrites& accepted) {
    for (const size_t index : accepted.touching(write.address, write.expected.size())) {
        const auto& [other, other_owned] = accepted.entries[index];
        if (is_same(write, *other)) return false;
        const u64 begin = std::max(write.address, other->address);
        const u64 end =
            std::min(write.address + write.expected.size(), other->address + other->expected.size());
        for (u64 at = begin; at < end; at++)
            if (write.expected[at - write.address] != other->expected[at - other->address]) {
                report(plan, write, " has an incompatible guard at ", overlap_resource(write.target, at, at),
                       *other);
                return false;
            }
        for (u64 at = begin; at < end; at++) {
            const i16 mine = owned[at - write.address], theirs = other_owned[at - other->address];
            if (mine == NOT_OWNED || theirs == NOT_OWNED || mine == theirs) continue;
            report(plan, write, " collides at ", overlap_resource(write.target, at, at), *other);
            return false;
        }
    }
    return true;
}

static void check_writes(ModResolution& plan, AcceptedWrites (&accepted)[3]) {
    std::vector<Write> kept;
    kept.reserve(plan.writes.size()); // `accepted` points into it
    for (Write& write : plan.writes) {
        if (!is_well_formed(write)) {
            plan.errors.push_back(write.package + "/" + write.feature + ": resolver emitted invalid write");
            continue;
        }
        AcceptedWrites& others = accepted[u32(write.target)];
        std::vector<i16> owned = owned_bytes(write);
        if (!check_write(plan, write, owned, others)) continue;
        kept.push_back(std::move(write));
        others.add(kept.back(), std::move(owned));
    }
    plan.writes = std::move(kept);
}

// --- Overlays ---

static bool fits_writes(ModResolution& plan, const Overlay& overlay, const AcceptedWrites& accepted) {
    for (const size_t index : accepted.touching(overlay.offset, overlay.bytes.size())) {
        const auto& [write, owned] = accepted.entries[index];
        const u64 begin = std::max(overlay.offset, write->address);
        const u64 end = std::min(overlay.offset + overlay.bytes.size(), write->address + owned.size());
        for (u64 at = begin; at < end; at++) {
            const i16 wanted = owned[at - write->address];
            if (wanted == NOT_OWNED || wanted == overlay.bytes[at - overlay.offset]) continue;
            report(plan, overlay, " collides at ", overlap_resource(overlay.target, at, at), *write);
            return false;
        }
    }
    return true;
}

static bool fits_overlays(ModResolution& plan, const Overlay& overlay, const std::vector<Overlay>& accepted) {
    for (const Overlay& other : accepted) {
        const u64 begin = std::max(overlay.offset, other.offset);
        const u64 end = std::min(overlay.offset + overlay.bytes.size(), other.offset + other.bytes.size());
        if (overlay.target != other.target || begin >= end) continue;
        const u8 *mine = &overlay.bytes[begin - overlay.offset], *theirs = &other.bytes[begin - other.offset];
        const u64 same = u64(std::mismatch(mine, mine + (end - begin), theirs).first - mine);
        if (same < end - begin) {
            const u64 at = begin + same;
            report(plan, overlay, " collides at ", overlap_resource(overlay.target, at, at), other);
            return false;
        }
        if (overlay.offset == other.offset && overlay.bytes.size() == other.bytes.size() &&
            overlay.expected_sha256 == other.expected_sha256)
            return false; // the same once more
    }
    return true;
}

void check_collisions(ModResolution& plan) {
    if (plan.derived_discs.size() > 1) {
        std::string owners;
        for (const auto& disc : plan.derived_discs) owners += (owners.empty() ? "" : ", ") + disc.package;
        plan.errors.push_back("more than one derived-disc provider is active: " + owners);
    }
    check_plugins(plan);
    AcceptedWrites accepted[3];
    check_writes(plan, accepted);
    std::vector<Overlay> overlays;
    for (Overlay& overlay : plan.overlays)
        if (fits_writes(plan, overlay, accepted[u32(overlay.target)]) &&
            fits_overlays(plan, overlay, overlays))
            overlays.push_back(std::move(overlay));
    plan.overlays = std::move(overlays);
}

} // namespace PSXTovelV4
