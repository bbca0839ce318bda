// Texts that have a fixed place: changed whenever the game, or a loaded state, has put there what the tables expect.
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/render/backend.h"
#include "runtime/translation/text_xlate_local.h"

// --- Memory ---

static bool holds(u32 address, std::span<const u8> expected) {
    if (!is_text_address(address) || !is_text_address(address + u32(expected.size()) - 1)) return false;
    for (size_t i = 0; i < expected.size(); i++)
        if (text_byte(address + u32(i)) != expected[i]) return false;
    return true;
}

// Text beside code isn't code that changed.
static void put(u32 address, const std::vector<u8>& bytes) {
    for (size_t i = 0; i < bytes.size(); i++)
        if (is_text_address(address + u32(i))) psx_host_write_byte(address + u32(i), bytes[i]);
    dirty_ram_text_bless(physical_address(address), bytes.data(), u32(bytes.size()));
}

// Games keep the two bytes of a letter either way round, and the original tells which.
static bool is_high_first(std::span<const u8> source) {
    int more = 0;
    for (size_t i = 0; i + 1 < source.size(); i += 2) more += sj_is_lead(source[i]) - sj_is_lead(source[i + 1]);
    return more > 0 || (!more && source.size() > 1 && source[0] < source[1]);
}

static void append(std::vector<u8>& bytes, u16 code, bool high_first) {
    const bool swaps = high_first && code < CODE_RETURN;
    bytes.push_back(u8(swaps ? code >> 8 : code));
    bytes.push_back(u8(swaps ? code : code >> 8));
}

static void patch_message(MsgInplace& message) {
    if (!holds(message.address, message.source)) return;
    message.patched = true;
    const size_t room = message.source.size();
    const bool high_first = is_high_first(message.source);
    std::vector<u8> bytes;
    for (const u16 code : sj_encode(message.text))
        if (bytes.size() + 2 <= room) append(bytes, code, high_first);
    if (bytes.empty()) return;
    while (message.term != Term::none && bytes.size() + 2 <= room) append(bytes, SJ_SPACE, high_first);
    if (message.term == Term::ffff) append(bytes, 0xFFFF, false);
    if (message.term == Term::nul) bytes.push_back(0);
    put(message.address, bytes);
}

static void patch_label(GlyphLabel& label) {
    if (!is_text_address(label.address + label.width - 1) || !holds(label.address, label.source)) return;
    label.patched = true;
    const bool high_first = is_high_first(label.source);
    std::vector<u8> bytes;
    for (const u16 code : sj_encode(label.text))
        if (bytes.size() + 2 <= label.width) append(bytes, code >= CODE_RETURN ? u16(SJ_SPACE) : code, high_first);
    while (bytes.size() + 2 <= label.width) append(bytes, SJ_SPACE, high_first);
    put(label.address, bytes);
}

static void patch_separator(const MsgSep& separator) {
    constexpr u8 WIDE_SPACE[] = {0x40, 0x81};
    if (holds(separator.address, WIDE_SPACE)) put(separator.address, {0xFF, 0xFF});
}

void patch_fixed_texts(TextTables& tables) {
    for (GlyphLabel& label : tables.labels) patch_label(label);
    for (MsgInplace& message : tables.messages) patch_message(message);
    for (const MsgSep& separator : tables.separators) patch_separator(separator);
}

// --- Video memory ---

static bool shows_source(const VramPatch& patch) {
    const u16* expected = patch.source.data();
    for (int y = patch.y; y < patch.y + patch.h; y++)
        for (int x = patch.x; x < patch.x + patch.w; x++)
            if (gr_vram_read(x, y) != *expected++) return false;
    return true;
}

int patch_vram(TextTables& tables, int x, int y, int w, int h) {
    int applied = 0;
    for (VramPatch& patch : tables.vram) {
        const bool is_inside = patch.x >= x && patch.y >= y && patch.x + patch.w <= x + w && patch.y + patch.h <= y + h;
        if (!is_inside || !shows_source(patch)) continue;
        gr_vram_transfer_in(patch.x, patch.y, patch.w, patch.h, patch.replacement.data());
        patch.applied++;
        applied++;
    }
    return applied;
}
