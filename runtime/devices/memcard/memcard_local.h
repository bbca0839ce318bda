// The state of the two memory cards, and the functions that the files of this folder share.
#pragma once

#include "platform/drives.h"
#include "platform/shared_files.h"
#include "runtime/devices/memcard/memcard.h"

#include <bitset>
#include <filesystem>

struct Card {
    u8 image[CARD_BYTES]; // as the guest sees it
    bool present, dirty;  // `dirty`: changes haven't been written to the file yet
    const char* problem;  // why the card wasn't inserted, or can't be saved
    i32 last_flush;

    SharedFile file;                               // the card and the extension after it, as last seen
    DriveQuestion question;                        // open while the file's drive hasn't answered yet
    u64 looked_ms;                                 // host time at which the file was last checked
    std::vector<u8> extension;                     // the extension, as it will be written
    bool extension_is_too_long, extension_refused; // if either is set, the file is no longer written

    struct {
        std::bitset<CARD_FRAMES> frames; // frames that the guest has read or written
        bool is_outdated;                // set if one of these frames has changed, and the guest hasn't been told
        u64 name;                        // identifies the whole content; 0 if not computed yet
    } guest_knows;
};
extern Card g_cards[CARD_SLOTS];

// --- Files ---
inline constexpr char CARD_UNREADABLE[] = "Can't be read", CARD_PROTECTED[] = "File is read-only";
std::string card_path(const std::string& folder, int slot);
void card_make_folder(const std::filesystem::path& folder);
bool card_is_protected(const std::string& path);           // whether the player may not write to the file
const char* card_problem(const std::vector<u8>& file);     // why the file isn't a card; null if it is one
const char* missing_card_problem(const std::string& path); // why the card can't be created; null if no reason was found

// --- The drive, which may answer late or never ---
// Runs `work` on the card's file while the guest waits. Returns false if the wait was given up. The card has then been taken
// out, and `work` may still be running. So `work` must own everything else that it uses.
bool card_run_on_drive(Card& card, std::function<void(SharedFile& file)> work);
template <class Found, class Work> Found card_ask_drive(Card& card, Found without_answer, Work work) {
    const auto found = std::make_shared<Found>();
    const bool answers = card_run_on_drive(card, [=](SharedFile& file) { *found = work(file); });
    return answers ? std::move(*found) : without_answer;
}
inline constexpr char CARD_DRIVE_IS_SILENT[] = "Drive not responding";

// --- Content ---
// Reads the card's file, and logs the reason if that fails. If the file is missing, the card stays as it was.
FileRead card_load(int slot);
void card_take(Card& card, const u8 content[CARD_BYTES]); // takes over what another program has written
void card_take_out(Card& card);

// --- Extensions ---
void card_read_extension(int slot); // reads the extension from the bytes after the card in its file
bool card_make_extension(int slot); // returns false if the extension can't be written

// --- The disk ---
// Written cards are in the system's cache at first, where they survive a crash of ours, but not a power failure. They are
// flushed to the disk on a separate thread, because that may take long.
void card_settle_soon(const std::string& path); // flushes the file after half a second without further writes
void card_settle_now();                         // flushes all files now, and waits for that, but only for a few seconds
