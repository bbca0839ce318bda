// Memory cards as files. Each of the two slots holds a card's whole content in memory, and writes it to the file frame by
// frame. If a file exists but can't be read, the slot stays empty and the file untouched. If another program has changed the
// file, it is never overwritten: its content becomes the card.
#pragma once

#include "common/types.h"

enum : u32 { CARD_SLOTS = 2, CARD_FRAMES = 1024, CARD_FRAME_BYTES = 128, CARD_BYTES = 131072 };
enum : u32 { MAX_CARD_FILE_BYTES = 64 << 20 }; // larger files aren't cards
enum : i32 { CARD_FLUSH_OK = 0, CARD_FLUSH_FAILED = -1, CARD_FLUSH_REFUSED = -2, CARD_FLUSH_EXCHANGED = -3 };

// --- Start-up and end ---
struct MemcardChoice {
    const char* path; // null or "": card1.mcd or card2.mcd in the folder
    bool enabled;
};
// Creates and formats cards that don't exist yet. Both arguments may be null; without choices, both slots are enabled.
void memcard_init_slots(const char* folder, const MemcardChoice choices[CARD_SLOTS]);
const char* memcard_problem(int slot); // why a chosen card couldn't be inserted; null: no problem
void memcard_flush_all();

// --- For the port. Results are 0, or -1 for a slot without a card or a frame that no card has ---
bool memcard_is_present(int slot);
int memcard_read_sector(int slot, u32 frame, u8 out[CARD_FRAME_BYTES]);
int memcard_write_sector(int slot, u32 frame, const u8 in[CARD_FRAME_BYTES]); // in memory only
// Writes changes to the file. Unlike memcard_flush_all, this doesn't wait for the disk.
void memcard_flush(int slot);
i32 memcard_last_flush_result(int slot);

// --- A card on a drive that doesn't answer ---
// Called by any of these functions after a second without an answer: holds the guest until the drive answers or the player
// gives up. If the player gives up, the card counts as removed, and the save has failed. If this is null, that happens at once.
extern void (*g_memcard_wait_for_drive)();
const char* memcard_awaited_file(); // during that wait; "" otherwise

// --- Exchanged cards ---
// Games remember what is on a card, and write accordingly. So the guest has to be told when the card in the slot is no longer
// the one that it knows: another file was bound, the file was written by a second program or the other slot, or a savestate
// restored a guest from before the card's latest saves.
// Returns whether that has happened since the last call. Checks the file, too; for a guest that doesn't write, a check from a
// moment ago still counts.
bool memcard_check_exchanged(int slot, bool writes = true);
// A savestate's section: which cards its guest knows.
u32 memcard_snapshot_bytes();
void memcard_snapshot_write(u8* out);
bool memcard_snapshot_validate(const u8* data, u32 size);
void memcard_snapshot_read(const u8* data, u32 size);
void memcard_snapshot_missing(); // for states without that section: their guest knows neither card

// --- Other cards in the slots ---
int memcard_rebind_dir(const char* folder); // moves the cards to the folder; -1 if one of the files exists there already
int memcard_rebind_path(int slot, const char* path); // "": none
void memcard_reload_bound();                         // reads the cards again, after their paths or files have changed
int memcard_export_raw(int slot, u8 out[CARD_BYTES]);
int memcard_import_raw(int slot, const u8 in[CARD_BYTES]); // replaces the card, and writes its file at once

// --- Extra bytes after the card in its file, which a mod may keep there ---
// Set both functions or neither. If decode returns a negative value, or encode more than CARD_BYTES, the card can still be
// used, but its file is no longer written.
struct MemcardExtensionCodec {
    int (*decode)(int slot, const u8* card, const u8* bytes, u32 length); // null when there are none
    u32 (*encode)(int slot, const u8* card, u8* out, u32 capacity);
};
void memcard_set_extension_codec(MemcardExtensionCodec codec);
bool memcard_extension_codec_active();

// --- Files, independent of the slots. On any thread ---
void memcard_format(u8 out[CARD_BYTES]);
int memcard_format_file(const char* path); // replaces what was there

struct MemcardSummary {
    i32 exists, valid;
    i32 used_blocks, total_blocks;
    u8 block_used[15];
    i64 modified; // seconds since 1970
    i64 file_size;
    const char* problem; // why nothing can be saved there; null: saving works, even if the file has yet to be created
};
int memcard_summary_path(const char* path, MemcardSummary* out);

// --- For debuggers ---
int memcard_debug_info(int slot, const char** path, u8 first_bytes[2], int* present, int* dirty);
int memcard_debug_read_buffer(int slot, u32 offset, u32 length, u8* out); // returns the bytes copied
