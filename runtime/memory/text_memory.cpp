#include "runtime/memory/text_memory.h"

#include "common/bytes.h"
#include "runtime/memory/memory_local.h"

#include <cstring>
#include <string_view>
#include <unordered_map>

// Each text begins at a whole word, and its length is stored before it.
static constexpr u32 BASE = 0x9F100000, LENGTH = 4;
static u8 s_memory[TEXT_MEMORY_BYTES];
static u32 s_used;
static std::unordered_map<std::string_view, u32> s_places; // the keys point into s_memory

static u32 size_with(u32 length) { return (LENGTH + length + 3) & ~3u; }

static void note_text(u32 at, u32 length) {
    s_places.emplace(std::string_view(reinterpret_cast<const char*>(s_memory) + at + LENGTH, length), BASE + at + LENGTH);
}

u32 text_memory_put(std::span<const u8> text) {
    const auto known = s_places.find({reinterpret_cast<const char*>(text.data()), text.size()});
    if (known != s_places.end()) return known->second;
    if (text.size() > TEXT_MEMORY_BYTES || size_with(u32(text.size())) > TEXT_MEMORY_BYTES - s_used) return 0;
    const u32 at = s_used, length = u32(text.size());
    s_used += size_with(length);
    memset(s_memory + at, 0, s_used - at);
    store_le32(s_memory + at, length);
    memcpy(s_memory + at + LENGTH, text.data(), length);
    note_text(at, length);
    return BASE + at + LENGTH;
}

void text_memory_clear() {
    s_places.clear();
    s_used = 0;
}

const u8* text_memory_at(u32 p, u32 size) {
    const u32 offset = p - physical_address(BASE);
    return offset < s_used && size <= s_used - offset ? s_memory + offset : nullptr;
}

// --- Savestate section ---

u32 text_memory_snapshot_bytes() { return s_used; }
void text_memory_snapshot_write(u8* out) { memcpy(out, s_memory, s_used); }

bool text_memory_snapshot_validate(const u8* data, u32 size) {
    if (size > TEXT_MEMORY_BYTES || size % 4) return false;
    for (u32 at = 0; at < size; at += size_with(load_le32(data + at)))
        if (load_le32(data + at) > size - at - LENGTH) return false;
    return true;
}

void text_memory_snapshot_read(const u8* data, u32 size) {
    if (size == s_used && memcmp(s_memory, data, size) == 0) return; // usually true while rewinding
    text_memory_clear();
    memcpy(s_memory, data, size);
    s_used = size;
    for (u32 at = 0; at < size; at += size_with(load_le32(s_memory + at))) note_text(at, load_le32(s_memory + at));
}
