// Finds conflicts in a plan: different values for the same byte, or a plugin that two features use. The earlier part wins.
#include "mods/mods_local.h"
#include "runtime/include/console.h"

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

// --- Where bytes are: guest memory is mapped at several addresses, and user data is inside raw sectors ---

constexpr u64 HEADER = 24; // bytes before the user data in a raw sector of the console's discs

static u64 place_of(ModPatchTarget target, u64 address) {
    if (target == ModPatchTarget::main_exe) return physical_address(address);
    return target == ModPatchTarget::disc_raw ? address
                                              : address / USER_DATA_SIZE * RAW_SECTOR_SIZE + HEADER + address % USER_DATA_SIZE;
}
static u64 first_place(const Overlay& overlay) { return place_of(overlay.target, overlay.offset); }
static u64 end_place(const Overlay& overlay) {
    return place_of(overlay.target, overlay.offset + overlay.bytes->size() - 1) + 1;
}

// Returns the overlay's byte for a place on the disc, or null if the overlay doesn't cover that place.
static const u8* byte_at(const Overlay& overlay, u64 place) {
    u64 at = place;
    if (overlay.target == ModPatchTarget::disc_user) {
        const u64 in_sector = place % RAW_SECTOR_SIZE - HEADER;
        if (in_sector >= USER_DATA_SIZE) return nullptr;
        at = place / RAW_SECTOR_SIZE * USER_DATA_SIZE + in_sector;
    }
    at -= overlay.offset;
    return at < overlay.bytes->size() ? &(*overlay.bytes)[at] : nullptr;
}

template <typename Item, typename Other>
static void report(ModResolution& plan, const Item& item, const char* what, const std::string& where, const Other& other) {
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

constexpr i16 NOT_OWNED = -1;

// Returns the new value of each byte that the write guards, or NOT_OWNED for bytes that the write doesn't change.
static std::vector<i16> owned_bytes(const Write& write) {
    std::vector<i16> owned(write.replace.begin(), write.replace.end());
    owned.resize(write.expected.size(), NOT_OWNED);
    for (const Write::Field& field : write.fields) std::ranges::copy(field.bytes, owned.begin() + i64(field.offset));
    return owned;
}

namespace {

// The writes accepted so far, in memory or on the disc, indexed by the places that they guard.
struct AcceptedWrites {
    struct Entry {
        const Write* write;
        u64 place;
        std::vector<i16> owned;
    };
    std::vector<Entry> entries;
    std::multimap<u64, size_t> by_place;
    u64 longest = 0;

    void add(const Write& write, std::vector<i16> owned) {
        const u64 place = place_of(write.target, write.address);
        by_place.emplace(place, entries.size());
        longest = std::max(longest, u64(write.expected.size()));
        entries.push_back({&write, place, std::move(owned)});
    }
    // Returns the entries that overlap the range, in the order in which they were added.
    std::vector<size_t> touching(u64 begin, u64 size) const {
        std::vector<size_t> found;
        const u64 first = begin < longest ? 0 : begin - longest + 1;
        for (auto at = by_place.lower_bound(first); at != by_place.end() && at->first < begin + size; ++at)
            if (at->first + entries[at->second].write->expected.size() > begin) found.push_back(at->second);
        std::ranges::sort(found);
        return found;
    }
};

} // namespace

static bool is_same(const Write& a, const Write& b) {
    return a.target == b.target && a.address == b.address && a.expected == b.expected && a.replace == b.replace &&
           a.fields == b.fields;
}

// Returns whether the write can be accepted. A conflict is reported; an exact repetition is dropped silently.
static bool check_write(ModResolution& plan, const Write& write, const std::vector<i16>& owned,
                        const AcceptedWrites& accepted) {
    const u64 place = place_of(write.target, write.address);
    for (const size_t index : accepted.touching(place, write.expected.size())) {
        const auto& [other, other_place, other_owned] = accepted.entries[index];
        if (is_same(write, *other)) return false;
        const u64 begin = std::max(place, other_place);
        const u64 end = std::min(place + write.expected.size(), other_place + other->expected.size());
        const auto refuse = [&, other = other](const char* what, u64 at) {
            const u64 address = write.address + (at - place);
            report(plan, write, what, overlap_resource(write.target, address, address), *other);
            return false;
        };
        for (u64 at = begin; at < end; at++)
            if (write.expected[at - place] != other->expected[at - other_place])
                return refuse(" has an incompatible guard at ", at);
        for (u64 at = begin; at < end; at++) {
            const i16 mine = owned[at - place], theirs = other_owned[at - other_place];
            if (mine != NOT_OWNED && theirs != NOT_OWNED && mine != theirs) return refuse(" collides at ", at);
        }
    }
    return true;
}

static void check_writes(ModResolution& plan, AcceptedWrites& memory, AcceptedWrites& disc) {
    std::vector<Write> kept;
    kept.reserve(plan.writes.size()); // `memory` and `disc` keep pointers to its elements
    for (Write& write : plan.writes) {
        if (!is_well_formed(write)) {
            plan.errors.push_back(write.package + "/" + write.feature + ": resolver emitted invalid write");
            continue;
        }
        AcceptedWrites& others = write.target == ModPatchTarget::main_exe ? memory : disc;
        std::vector<i16> owned = owned_bytes(write);
        if (!check_write(plan, write, owned, others)) continue;
        kept.push_back(std::move(write));
        others.add(kept.back(), std::move(owned));
    }
    plan.writes = std::move(kept);
}

// --- Overlays ---

static bool refuse(ModResolution& plan, const Overlay& overlay, const u8* byte, const auto& other) {
    const u64 at = overlay.offset + u64(byte - overlay.bytes->data());
    report(plan, overlay, " collides at ", overlap_resource(overlay.target, at, at), other);
    return false;
}

static bool fits_writes(ModResolution& plan, const Overlay& overlay, const AcceptedWrites& accepted) {
    const u64 begin = first_place(overlay);
    for (const size_t index : accepted.touching(begin, end_place(overlay) - begin)) {
        const auto& [write, place, owned] = accepted.entries[index];
        for (u64 i = 0; i < owned.size(); i++) {
            const u8* byte = owned[i] == NOT_OWNED ? nullptr : byte_at(overlay, place + i);
            if (byte && *byte != owned[i]) return refuse(plan, overlay, byte, *write);
        }
    }
    return true;
}

// Returns the first byte of `mine` that differs, or null if both agree wherever they overlap.
static const u8* first_difference(const Overlay& mine, const Overlay& theirs, u64 begin, u64 end) {
    if (mine.target == theirs.target) {
        const u8 *first = byte_at(mine, begin), *last = byte_at(mine, end - 1) + 1;
        const u8* found = std::mismatch(first, last, byte_at(theirs, begin)).first;
        return found == last ? nullptr : found;
    }
    for (u64 place = begin; place < end; place++) {
        const u8 *a = byte_at(mine, place), *b = byte_at(theirs, place);
        if (a && b && *a != *b) return a;
    }
    return nullptr;
}

static bool fits_overlays(ModResolution& plan, const Overlay& overlay, const std::vector<Overlay>& accepted) {
    for (const Overlay& other : accepted) {
        const u64 begin = std::max(first_place(overlay), first_place(other));
        const u64 end = std::min(end_place(overlay), end_place(other));
        if (begin >= end) continue;
        if (const u8* byte = first_difference(overlay, other, begin, end)) return refuse(plan, overlay, byte, other);
        if (overlay.target == other.target && overlay.offset == other.offset && overlay.bytes->size() == other.bytes->size() &&
            overlay.expected_sha256 == other.expected_sha256)
            return false; // an exact repetition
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
    AcceptedWrites memory, disc;
    check_writes(plan, memory, disc);
    std::vector<Overlay> overlays;
    for (Overlay& overlay : plan.overlays)
        if (fits_writes(plan, overlay, disc) && fits_overlays(plan, overlay, overlays)) overlays.push_back(std::move(overlay));
    plan.overlays = std::move(overlays);
}

} // namespace PSXTovelV4
