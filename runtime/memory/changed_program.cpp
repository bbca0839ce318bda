#include "runtime/memory/changed_program.h"

#include "common/bytes.h"
#include "runtime/memory/memory_local.h"

#include <cstring>
#include <set>
#include <utility>
#include <vector>

namespace {

// What mods have changed at one place. s_changes holds these records one after the other, in the savestate's format.
struct Change {
    u32 offset, size; // position in RAM and number of bytes
    const u8 *own, *changed;
};
std::vector<u8> s_changes;

bool next(ByteReader& in, Change& change) {
    change.offset = in.get_u32();
    change.size = in.get_u32();
    change.own = in.take(change.size);
    change.changed = in.take(change.size);
    return !in.failed();
}

bool is_in_ram(u32 offset, u32 size) { return offset < g_psx_ram_size && size <= g_psx_ram_size - offset; }

} // namespace

void changed_program_note(u32 address, std::span<const u8> own, std::span<const u8> changed) {
    const u32 offset = address & g_psx_ram_mask, size = u32(own.size());
    const size_t before = s_changes.size(), after = before + 8 + 2 * own.size();
    if ((address & NOT_MAIN_RAM) || !is_in_ram(offset, size) || after > CHANGED_PROGRAM_BYTES) return;
    s_changes.resize(after);
    ByteWriter out(s_changes.data() + before, after - before);
    out.put_u32(offset);
    out.put_u32(size);
    out.bytes(own.data(), size);
    out.bytes(changed.data(), size);
}

bool changed_program_has(u32 address, std::span<const u8> own, std::span<const u8> changed) {
    ByteReader in(s_changes.data(), s_changes.size());
    for (Change c; next(in, c);)
        if (c.offset == (address & g_psx_ram_mask) && c.size == own.size() && !memcmp(c.own, own.data(), c.size) &&
            !memcmp(c.changed, changed.data(), c.size))
            return true;
    return false;
}

void changed_program_forget() { s_changes.clear(); }

void changed_program_forget_at(std::span<const u32> addresses) {
    std::set<u32> offsets;
    for (const u32 address : addresses) offsets.insert(address & g_psx_ram_mask);
    const std::vector<u8> before = std::exchange(s_changes, {});
    ByteReader in(before.data(), before.size());
    for (Change c; next(in, c);)
        if (!offsets.contains(c.offset)) changed_program_note(c.offset, {c.own, c.size}, {c.changed, c.size});
}

void changed_program_undo() {
    // All changes that are still in place. They are collected before any of them is undone, because some may overlap.
    std::vector<Change> standing;
    ByteReader in(s_changes.data(), s_changes.size());
    for (Change change; next(in, change);)
        if (memcmp(ram + change.offset, change.changed, change.size) == 0) standing.push_back(change);
    for (const Change& change : standing) psx_host_write_block(0x80000000 | change.offset, change.own, change.size);
    s_changes.clear();
}

// --- Savestate section ---

u32 changed_program_snapshot_bytes() { return u32(s_changes.size()); }
void changed_program_snapshot_write(u8* out) { memcpy(out, s_changes.data(), s_changes.size()); }

bool changed_program_snapshot_validate(const u8* data, u32 size) {
    ByteReader in(data, size);
    Change change;
    while (in.remaining())
        if (!next(in, change) || !is_in_ram(change.offset, change.size)) return false;
    return true;
}

void changed_program_snapshot_read(const u8* data, u32 size) { s_changes.assign(data, data + size); }
