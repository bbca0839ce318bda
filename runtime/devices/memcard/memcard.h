// Memory cards, which are stored as files. Each of the two slots holds a card's whole content in memory, and writes the content
// to the file frame by frame.
//
// If a file exists but can't be read, the slot stays empty, and the file isn't touched. If another program has changed the
// file, the file is never overwritten. Its content becomes the card instead.
#pragma once

#include "common/types.h"

enum : u32 { CARD_SLOTS = 2, CARD_FRAMES = 1024, CARD_FRAME_BYTES = 128, CARD_BYTES = 131072 };
enum : u32 { MAX_CARD_FILE_BYTES = 64 << 20 }; // larger files aren't cards
enum : i32 { CARD_FLUSH_OK = 0, CARD_FLUSH_FAILED = -1, CARD_FLUSH_REFUSED = -2, CARD_FLUSH_EXCHANGED = -3 };

// --- Start-up and end ---
struct MemcardChoice {
    const char* path; // null or "" means card1.mcd or card2.mcd in the folder
    bool enabled;
};
// Inserts the cards. Creates and formats cards that don't exist yet. Both arguments may be null. Without choices, both slots
// are enabled.
void memcard_init_slots(const char* folder, const MemcardChoice choices[CARD_SLOTS]);
const char* memcard_problem(int slot); // why a chosen card couldn't be inserted, or can't be saved; null if it can
void memcard_flush_all();

// --- For the port. Results are 0, or -1 for a slot without a card or a frame that no card has ---
bool memcard_is_present(int slot);
int memcard_read_sector(int slot, u32 frame, u8 out[CARD_FRAME_BYTES]);
int memcard_write_sector(int slot, u32 frame, const u8 in[CARD_FRAME_BYTES]); // only changes the card in memory
// Writes changes to the file. Unlike memcard_flush_all, this doesn't wait for the disk.
void memcard_flush(int slot);
i32 memcard_last_flush_result(int slot);

// --- A card on a drive that doesn't answer ---
// Called when a function accesses a card's file, and the drive hasn't answered for a second. Holds the guest until the drive
// answers or the player gives up. If the player gives up, the card counts as removed, and the save has failed. If this pointer
// is null, that happens at once.
extern void (*g_memcard_wait_for_drive)();
const char* memcard_awaited_file(); // path of the card during that wait; otherwise ""

// --- Exchanged cards ---
// Games remember what is on a card, and write accordingly. So the guest has to be told when the slot no longer contains the
// card that it knows. This happens when another file was bound, when a second program or the other slot has written to the
// file, or when a savestate has restored a guest from before the card's latest saves.
//
// Returns whether that has happened since the last call. Also checks the card's file. If the guest isn't writing, a check from
// a moment ago is recent enough.
bool memcard_check_exchanged(int slot, bool writes = true);
// A section of savestates that contains which cards the guest knows.
u32 memcard_snapshot_bytes();
void memcard_snapshot_write(u8* out);
bool memcard_snapshot_validate(const u8* data, u32 size);
void memcard_snapshot_read(const u8* data, u32 size);
// Call this for savestates without that section. Their guest knows neither card.
void memcard_snapshot_missing();

// --- Other cards in the slots ---
// Writes the cards to new files in the folder, and uses those from then on. The old files stay. Returns -1 if one of the new
// files already exists.
int memcard_rebind_dir(const char* folder);
int memcard_rebind_path(int slot, const char* path); // an empty path means no card
void memcard_reload_bound();                         // reads the cards again, after their paths or files have changed
int memcard_export_raw(int slot, u8 out[CARD_BYTES]);
int memcard_import_raw(int slot, const u8 in[CARD_BYTES]); // replaces the card, and writes its file at once

// --- Extra bytes after the card in its file, which a mod may keep there ---
// Set both functions or neither. If decode returns a negative value, or if encode returns more than CARD_BYTES, the card can
// still be used, but its file is no longer written.
struct MemcardExtensionCodec {
    int (*decode)(int slot, const u8* card, const u8* bytes, u32 length); // `bytes` is null if there are none
    u32 (*encode)(int slot, const u8* card, u8* out, u32 capacity);
};
void memcard_set_extension_codec(MemcardExtensionCodec codec);
bool memcard_extension_codec_active();

// --- Files, independent of the slots. On any thread ---
void memcard_format(u8 out[CARD_BYTES]);
int memcard_format_file(const char* path); // replaces an existing file

struct MemcardSummary {
    i32 exists, valid;
    i32 used_blocks, total_blocks;
    u8 block_used[15];
    i64 modified; // seconds since 1970
    i64 file_size;
    // Why nothing can be saved to the file. Null if saving works, even if the file has yet to be created.
    const char* problem;
};
int memcard_summary_path(const char* path, MemcardSummary* out);

// --- For debuggers ---
int memcard_debug_info(int slot, const char** path, u8 first_bytes[2], int* present, int* dirty);
int memcard_debug_read_buffer(int slot, u32 offset, u32 length, u8* out); // returns the number of bytes copied
