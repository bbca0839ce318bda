// Replaces text at fixed addresses whenever the game, or a loaded state, has put the expected original there.
#include "runtime/memory/changed_program.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/render/backend.h"
#include "runtime/translation/text_xlate_local.h"

#include <map>

// --- Memory ---

static bool holds(u32 address, std::span<const u8> expected) {
    if (!is_text_address(address) || !is_text_address(address + u32(expected.size()) - 1)) return false;
    for (size_t i = 0; i < expected.size(); i++)
        if (text_byte(address + u32(i)) != expected[i]) return false;
    return true;
}

// Writes a text to memory. Code next to the text isn't marked as changed.
static void write(u32 address, const std::vector<u8>& bytes) {
    for (size_t i = 0; i < bytes.size(); i++)
        if (is_text_address(address + u32(i))) psx_host_write_byte(address + u32(i), bytes[i]);
    dirty_ram_text_bless(physical_address(address), bytes.data(), u32(bytes.size()));
}

namespace {
struct Change {
    std::vector<u8> own, translated;
};
std::map<u32, Change> s_changes; // by address
} // namespace

static void put(u32 address, const std::vector<u8>& bytes) {
    Change change = {{}, bytes};
    for (size_t i = 0; i < bytes.size(); i++) change.own.push_back(text_byte(address + u32(i)));
    write(address, bytes);
    // The game may load the same text again and again.
    if (!changed_program_has(address, change.own, bytes)) changed_program_note(address, change.own, bytes);
    s_changes[address] = std::move(change);
}

void restore_fixed_texts() {
    for (const auto& [address, change] : s_changes)
        if (holds(address, change.translated)) write(address, change.own);
    s_changes.clear();
}

void forget_fixed_texts() { s_changes.clear(); }

// The byte order of a single text may be unclear. In that case, the order of all texts together decides.
static bool is_low_first(std::span<const u8> source, const TextTables& tables) {
    const int order = sj_byte_order(source);
    return (order ? order : tables.byte_order) < 0;
}

static void patch_message(MsgInplace& message, const TextTables& tables) {
    if (!holds(message.address, message.source)) return;
    message.patched = true;
    const size_t room = message.source.size();
    const bool low_first = is_low_first(message.source, tables);
    std::vector<u8> bytes;
    // In other messages, the game would show the code for a new line as a character.
    const bool has_codes = low_first || message.term == Term::ffff, has_lines = sj_has_lines(message.source);
    for (const u16 code : sj_encode(message.text)) {
        if (code != CODE_LINE || has_codes) {
            if (bytes.size() + 2 <= room) sj_append(bytes, code, low_first);
        } else if (has_lines && bytes.size() < room) {
            bytes.push_back('\n');
        }
    }
    if (bytes.empty()) return;
    while (message.term != Term::none && bytes.size() + 2 <= room) sj_append(bytes, SJ_SPACE, low_first);
    if (message.term == Term::ffff) sj_append(bytes, 0xFFFF, low_first);
    if (message.term == Term::nul) bytes.push_back(0);
    put(message.address, bytes);
}

static void patch_label(GlyphLabel& label, const TextTables& tables) {
    if (!is_text_address(label.address + label.width - 1) || !holds(label.address, label.source)) return;
    label.patched = true;
    const bool low_first = is_low_first(label.source, tables);
    std::vector<u8> bytes;
    for (const u16 code : sj_encode(label.text))
        if (bytes.size() + 2 <= label.width) sj_append(bytes, code >= CODE_RETURN ? u16(SJ_SPACE) : code, low_first);
    while (bytes.size() + 2 <= label.width) sj_append(bytes, SJ_SPACE, low_first);
    if (bytes.size() < label.source.size()) bytes.push_back(' '); // otherwise half of an old letter would remain
    put(label.address, bytes);
}

static void patch_separator(const MsgSep& separator) {
    constexpr u8 LOW_FIRST[] = {0x40, 0x81}, HIGH_FIRST[] = {0x81, 0x40};
    if (holds(separator.address, LOW_FIRST) || holds(separator.address, HIGH_FIRST)) put(separator.address, {0xFF, 0xFF});
}

void patch_fixed_texts(TextTables& tables) {
    for (GlyphLabel& label : tables.labels) patch_label(label, tables);
    for (MsgInplace& message : tables.messages) patch_message(message, tables);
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
