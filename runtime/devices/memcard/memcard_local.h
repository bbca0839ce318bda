// What the files of this folder share.
#pragma once

#include "platform/drives.h"
#include "platform/shared_files.h"
#include "runtime/devices/memcard/memcard.h"

#include <bitset>
#include <filesystem>

struct Card {
    u8 image[CARD_BYTES]; // as the guest has it
    bool present, dirty;  // `dirty`: the file has yet to get it
    const char* problem;  // why it stays out
    i32 last_flush;

    SharedFile file;                               // the card and what lies behind it, as last seen
    DriveQuestion question;                        // open: the file's drive hasn't answered yet
    u64 looked_ms;                                 // the host's time when the file was last looked at
    std::vector<u8> extension;                     // the latter, as it will be written
    bool extension_is_too_long, extension_refused; // the file is left alone

    struct {
        std::bitset<CARD_FRAMES> frames; // that it has read or written
        bool is_wrong;                   // one of these is another now, and it hasn't heard of it
        u64 name;                        // of the whole content; 0: not yet found out
    } guest_knows;
};
extern Card g_cards[CARD_SLOTS];

// --- Files ---
inline constexpr char CARD_UNREADABLE[] = "Can't be read";
std::string card_path(const std::string& folder, int slot);
void card_make_folder(const std::filesystem::path& folder);
const char* card_problem(const std::vector<u8>& file);     // why it is no card; null: it is one
const char* missing_card_problem(const std::string& path); // why it can't be made, as far as one sees; null: it can

// --- The drive, which may take long to answer, or never do ---
// `work` on the card's file, while the guest waits. False: the player has closed the program meanwhile, and the card is out.
// `work` may go on all the same, so what else it touches must be its own.
bool card_drive_lets_finish(Card& card, std::function<void(SharedFile& file)> work);
template <class Found, class Work> Found card_ask_drive(Card& card, Found without_answer, Work work) {
    const auto found = std::make_shared<Found>();
    const bool answers = card_drive_lets_finish(card, [=](SharedFile& file) { *found = work(file); });
    return answers ? std::move(*found) : without_answer;
}
inline constexpr char CARD_DRIVE_IS_SILENT[] = "Its drive doesn't answer";

// --- Content ---
FileRead card_load(int slot);                             // says why it failed; a card that is missing is left as it was
void card_take(Card& card, const u8 content[CARD_BYTES]); // what somebody else has written is the card now
void card_take_out(Card& card);

// --- Extensions ---
void card_read_extension(int slot); // from behind the card in its file
bool card_make_extension(int slot); // false: it can't be written

// --- The disk ---
// Written cards lie in the system's memory at first: a crash of ours takes nothing away, a power cut does. They are brought to
// the disk on a thread of their own, since that may take long.
void card_settle_soon(const std::string& path); // once no card was written for half a second
void card_settle_now();                         // returns when it is done
