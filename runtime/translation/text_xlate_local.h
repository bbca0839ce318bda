// Declarations shared by the files of this module.
#pragma once

#include "runtime/translation/text_xlate.h"

#include <bitset>
#include <span>
#include <unordered_map>
#include <vector>

// --- Texts in the game's form (shift_jis.cpp) ---
enum class Term : u8 { none, nul, ffff }; // what marks the end of a text

struct TextRecord {
    u8 bytes[512];
    u32 length;
    Term term;
    std::span<const u8> span() const { return {bytes, length}; }
};
// Reads the text at this address. Returns false if the data there doesn't look like text.
bool sj_read_record(u32 address, TextRecord& record);
// Returns true if the bytes are Japanese text rather than other data.
bool sj_capture_worthy(std::span<const u8> bytes);
bool sj_has_lines(std::span<const u8> bytes); // returns true if the text contains a line feed
bool sj_is_lead(u8 c);                        // returns true for the first byte of a full-width character
// Games store the two bytes of a letter in either order. Returns a positive number if the high byte comes first, a negative
// number if the low byte does, and 0 if that isn't clear.
int sj_byte_order(std::span<const u8> bytes);
u64 text_hash(std::span<const u8> bytes);

// The game's own codes for control characters.
enum TextCode : u16 { SJ_SPACE = 0x8140, CODE_LINE = 0xFFFE, CODE_FORM_FEED = 0xFC30, CODE_RETURN = 0xFC10 };
std::vector<u16> sj_encode(const std::string& utf8);
void sj_append(std::vector<u8>& bytes, u16 code, bool low_first);

// --- The tables (tables.cpp) ---
struct XlateEntry {
    std::string text;
    Term term;
    bool low_first;
    bool has_lines; // the original has line feeds, so the game understands them
};
struct MsgInplace {
    u32 address;
    std::vector<u8> source;
    std::string text;
    Term term;
    bool patched;
};
struct GlyphLabel {
    u32 address, width; // in bytes
    std::vector<u8> source;
    std::string text;
    bool patched;
};
struct MsgSep {
    u32 address;
};
struct VramPatch {
    int x, y, w, h;
    std::vector<u16> source, replacement;
    u64 applied;
};
struct TextTables {
    std::unordered_map<u64, XlateEntry> entries; // the key is the hash of the source
    std::bitset<256> beginnings;                 // the first bytes of all sources
    std::vector<MsgInplace> messages;
    std::vector<GlyphLabel> labels;
    std::vector<MsgSep> separators;
    std::vector<VramPatch> vram;
    int byte_order; // sum of sj_byte_order for all texts at fixed addresses
    bool has_full_width;
    int files;
    u32 checksum; // of all files and the language
    bool applies; // true if translation is on and there is something to apply
};
TextTables load_text_tables(const std::string& folder, const std::string& language);

// --- Texts with a fixed place (patches.cpp) ---
void patch_fixed_texts(TextTables& tables); // replaces the texts whose originals are in memory now
void restore_fixed_texts();                 // puts the originals back
void forget_fixed_texts();                  // called if the originals are in memory again anyway
int patch_vram(TextTables& tables, int x, int y, int w, int h);

// --- Guest memory: the low 8 MiB of any segment ---
inline bool is_text_address(u32 address) { return !(address & 0x1F800000); }
u8 text_byte(u32 address); // returns 0 for addresses outside of this range
