// What the files of this folder share.
#pragma once

#include "platform/drives.h"
#include "platform/shared_files.h"
#include "runtime/devices/memcard/memcard.h"

#include <bitset>
#include <filesystem>

struct Card {
    u8 image[CARD_BYTES]; // as the guest sees it
    bool present, dirty;  // `dirty`: not written to the file yet
    const char* problem;  // why it isn't inserted
    i32 last_flush;

    SharedFile file;                               // the card and the extension after it, as last seen
    DriveQuestion question;                        // open: the file's drive hasn't answered yet
    u64 looked_ms;                                 // the host's time when the file was last looked at
    std::vector<u8> extension;                     // the extension, as it will be written
    bool extension_is_too_long, extension_refused; // either: the file is no longer written

    struct {
        std::bitset<CARD_FRAMES> frames; // that the guest has read or written
        bool is_outdated;                // one of these frames has changed, and the guest hasn't been told
        u64 name;                        // identifies the whole content; 0: not computed yet
    } guest_knows;
};
extern Card g_cards[CARD_SLOTS];

// --- Files ---
inline constexpr char CARD_UNREADABLE[] = "Can't be read";
std::string card_path(const std::string& folder, int slot);
void card_make_folder(const std::filesystem::path& folder);
const char* card_problem(const std::vector<u8>& file);     // why it isn't a card; null: it is one
const char* missing_card_problem(const std::string& path); // why it can't be created; null: no reason found

// --- The drive, which may answer late or never ---
// Runs `work` on the card's file while the guest waits. False: the wait was given up, and the card has been taken out. `work`
// may still be running then, so it must own everything else that it uses.
bool card_run_on_drive(Card& card, std::function<void(SharedFile& file)> work);
template <class Found, class Work> Found card_ask_drive(Card& card, Found without_answer, Work work) {
    const auto found = std::make_shared<Found>();
    const bool answers = card_run_on_drive(card, [=](SharedFile& file) { *found = work(file); });
    return answers ? std::move(*found) : without_answer;
}
inline constexpr char CARD_DRIVE_IS_SILENT[] = "Drive not responding";

// --- Content ---
FileRead card_load(int slot);                             // logs why it failed; a missing file leaves the card as it was
void card_take(Card& card, const u8 content[CARD_BYTES]); // takes over what another program has written
void card_take_out(Card& card);

// --- Extensions ---
void card_read_extension(int slot); // from the bytes after the card in its file
bool card_make_extension(int slot); // false: it can't be written

// --- The disk ---
// Written cards are in the system's cache at first, where they survive a crash of ours, but not a power failure. They are
// flushed to the disk on a separate thread, because that may take long.
void card_settle_soon(const std::string& path); // after half a second without further writes
void card_settle_now();                         // returns when it is done
