#include "runtime/devices/memcard/memcard.h"

#include "common/bytes.h"
#include "common/crc32.h"
#include "common/log.h"
#include "platform/clock.h"
#include "runtime/devices/memcard/memcard_local.h"

#include <algorithm>
#include <cstring>
#include <sys/stat.h>

Card g_cards[CARD_SLOTS];

static bool is_slot(int slot) { return slot >= 0 && slot < i32(CARD_SLOTS); }
static bool has_card(int slot) { return is_slot(slot) && g_cards[slot].present; }

// --- The drive ---

void (*g_memcard_wait_for_drive)();
static const Card* s_awaited;

const char* memcard_awaited_file() { return s_awaited && s_awaited->question.is_open() ? s_awaited->file.path.c_str() : ""; }

bool card_run_on_drive(Card& card, std::function<void(SharedFile& file)> work) {
    if (card.question.is_open()) return false; // an earlier request was given up, and hasn't ended yet
    const auto file = std::make_shared<SharedFile>(std::move(card.file));
    card.file = {};
    card.file.path = file->path;
    if (!card.question.ask([file, work] { work(*file); }) && g_memcard_wait_for_drive) {
        s_awaited = &card;
        g_memcard_wait_for_drive();
        s_awaited = nullptr;
    }
    if (!card.question.is_open()) {
        card.file = std::move(*file);
        return true;
    }
    card_take_out(card);
    card.last_flush = CARD_FLUSH_FAILED;
    return false;
}

// --- Drives that are away for a moment ---

// Returns whether the guest waits while the drive reports errors, as it does while the drive doesn't answer. A network share
// may drop out, or a drive may be unplugged, in the middle of a save. If the last write failed, this one fails at once.
static bool is_waited_for(const Card& card) {
    return g_memcard_wait_for_drive && card.present && card.last_flush == CARD_FLUSH_OK;
}

// Returns true if the drive isn't at fault, so that waiting for it wouldn't help.
static bool is_not_a_card_file(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0 && (!S_ISREG(info.st_mode) || info.st_size > MAX_CARD_FILE_BYTES);
}

// If the drive may still come back, sleeps for a moment and returns true, so that the caller tries again. `since` has to be 0
// at first, and then holds the time of the first call.
//
// The limit is a time and not a number of attempts, because some drives take long to report each error.
static bool wait_before_retry(const SharedFile& file, u64* since) {
    constexpr u64 A_TENTH_NS = 100'000'000, LONGEST_NS = 15'000'000'000;
    std::error_code unknown;
    const bool is_full = std::filesystem::space(file.path, unknown).available < CARD_BYTES;
    if (is_full || file.was_held || is_not_a_card_file(file.path) || card_is_protected(file.path)) return false;
    const u64 now = monotonic_ns();
    if (!*since) *since = now;
    if (now - *since >= LONGEST_NS) return false;
    sleep_ns(A_TENTH_NS);
    return true;
}

// --- Reading and making files ---

// Merges what another program has written to the card's file. The guest's own latest writes stay, so two games can save at the
// same time. If a frame has changed that the guest has read or written, the whole file is taken, and the card counts as
// exchanged.
void card_take(Card& card, const u8 content[CARD_BYTES]) {
    const std::vector<u8>& file = card.file.content;
    const u8* const before = card.present && file.size() >= CARD_BYTES ? file.data() : card.image;
    for (u32 frame = 0, at = 0; frame < CARD_FRAMES; frame++, at += CARD_FRAME_BYTES) {
        if (!memcmp(before + at, content + at, CARD_FRAME_BYTES)) continue;
        // This is the guest's own write: a drive may store a frame, and still report an error or be unplugged afterwards.
        if (!memcmp(card.image + at, content + at, CARD_FRAME_BYTES)) continue;
        card.guest_knows.is_outdated |= card.guest_knows.frames[frame];
        memcpy(card.image + at, content + at, CARD_FRAME_BYTES);
    }
    if (card.guest_knows.is_outdated) memcpy(card.image, content, CARD_BYTES);
    card.guest_knows.name = 0;
    card.dirty = memcmp(card.image, content, CARD_BYTES) != 0;
}

FileRead card_load(int slot) {
    struct Found {
        SharedFile file;
        FileRead result = FileRead::failed;
        std::string error;
    };
    Card& card = g_cards[slot];
    const auto read = [is_patient = is_waited_for(card)](const SharedFile& known) {
        u64 since = 0;
        Found found;
        found.file.path = known.path;
        do found.result = read_shared_file(found.file, MAX_CARD_FILE_BYTES, &found.error);
        while (found.result == FileRead::failed && is_patient && wait_before_retry(found.file, &since));
        return found;
    };
    Found found = card_ask_drive(card, Found(), read);
    const auto& [file, result, error] = found;
    if (result == FileRead::missing) return result;
    const bool answers = !file.path.empty();
    card.problem = !answers ? CARD_DRIVE_IS_SILENT : result == FileRead::ok ? card_problem(file.content) : CARD_UNREADABLE;
    if (!card.problem) card_take(card, file.content.data());
    if (answers) card.file = std::move(found.file);
    if (!card.problem) {
        card_read_extension(slot);
        return result;
    }
    log_warn("memory card %d not inserted: %s", slot + 1,
             error.empty() ? (card.file.path + ": " + card.problem).c_str() : error.c_str());
    return FileRead::failed;
}

std::string card_path(const std::string& folder, int slot) { return folder + "/card" + std::to_string(slot + 1) + ".mcd"; }

void card_make_folder(const std::filesystem::path& folder) {
    if (folder.empty()) return;
    run_on_drive(folder, [folder] {
        std::error_code ignored; // if this fails, the cards in the folder report the reason
        std::filesystem::create_directories(folder, ignored);
    });
}

static bool make_card(int slot) {
    Card& card = g_cards[slot];
    const auto make = [](const SharedFile& file) {
        std::vector<u8> content(CARD_BYTES);
        memcard_format(content.data());
        std::string error;
        // This fails if another program has just created the file.
        create_file_atomic(file.path, content.data(), content.size(), &error);
        return error;
    };
    const std::string error = card_ask_drive(card, std::string(), make);
    const FileRead result = card_load(slot);
    if (result != FileRead::missing) return result == FileRead::ok;
    card.problem = missing_card_problem(card.file.path);
    if (!card.problem) card.problem = "Can't be created";
    log_warn("memory card %d not inserted: %s", slot + 1, error.c_str());
    return false;
}

void memcard_init_slots(const char* folder, const MemcardChoice choices[CARD_SLOTS]) {
    const std::string in = folder ? folder : "";
    card_make_folder(in);
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) {
        Card& card = g_cards[slot];
        card = {};
        if (choices && !choices[slot].enabled) continue;
        const char* chosen = choices ? choices[slot].path : nullptr;
        card.file.path = chosen && *chosen ? chosen : in.empty() ? "" : card_path(in, slot);
        if (card.file.path.empty()) continue;
        const FileRead result = card_load(slot);
        card.present = result == FileRead::ok || (result == FileRead::missing && make_card(slot));
        const auto is_protected = [](const SharedFile& file) { return card_is_protected(file.path); };
        if (card.present && card_ask_drive(card, false, is_protected)) card.problem = CARD_PROTECTED;
    }
}

const char* memcard_problem(int slot) { return is_slot(slot) ? g_cards[slot].problem : nullptr; }

// --- Exchanged cards ---

void card_take_out(Card& card) {
    card.present = card.dirty = false;
    card.guest_knows.is_outdated = true;
}

// Reads the card's file again. Call this when another program has written or replaced the file, whose content then becomes the
// card. If the file is gone, it is written again with the next frame.
static void load_again(int slot) {
    Card& card = g_cards[slot];
    const FileRead result = card_load(slot);
    if (result == FileRead::failed) card_take_out(card);
    if (result != FileRead::ok) return;
    card.present = true;
    if (card.guest_knows.is_outdated)
        log_warn("memory card %d was changed by another program: %s", slot + 1, card.file.path.c_str());
}

// Returns whether to check the card's file now. Some games access their cards in every frame. If each check needs a thread,
// there are at most ten checks per second.
static bool is_time_to_look(Card& card) {
    constexpr u64 STILL_TRUE_MS = 100;
    const u64 now = psx_host_mono_ms();
    if (!drives_are_waited_for() && now - card.looked_ms < STILL_TRUE_MS) return false;
    card.looked_ms = now;
    return true;
}

bool memcard_check_exchanged(int slot, bool writes) {
    if (!is_slot(slot)) return false;
    Card& card = g_cards[slot];
    const bool looks = !card.file.path.empty() && (writes || is_time_to_look(card));
    if (looks && card_ask_drive(card, false, is_shared_file_changed)) load_again(slot);
    if (!card.guest_knows.is_outdated) return false;
    card.guest_knows.is_outdated = false;
    card.guest_knows.frames.reset();
    return true;
}

// Identifies the card that the guest knows: NONE, a checksum of its content, or 0, which matches no card.
static u64 known_card(Card& card) {
    constexpr u64 NONE = 1, CONTENT = u64{1} << 32;
    if (card.guest_knows.is_outdated) return 0;
    if (!card.present) return NONE;
    u64& name = card.guest_knows.name;
    if (!name) name = CONTENT | crc32_compute(card.image, CARD_BYTES);
    return name;
}

u32 memcard_snapshot_bytes() { return CARD_SLOTS * sizeof(u64); }
void memcard_snapshot_write(u8* out) {
    for (Card& card : g_cards) store_le64(out, known_card(card)), out += sizeof(u64);
}
bool memcard_snapshot_validate(const u8*, u32 size) { return size == memcard_snapshot_bytes(); }
void memcard_snapshot_read(const u8* data, u32) {
    for (Card& card : g_cards) {
        card.guest_knows.is_outdated = false;
        card.guest_knows.is_outdated = load_le64(data) != known_card(card);
        card.guest_knows.frames.set(); // the state doesn't say which frames the guest knows
        data += sizeof(u64);
    }
}
void memcard_snapshot_missing() {
    for (Card& card : g_cards) card.guest_knows.is_outdated = true;
}

// --- Frames ---

bool memcard_is_present(int slot) { return has_card(slot); }

int memcard_read_sector(int slot, u32 frame, u8 out[CARD_FRAME_BYTES]) {
    if (!has_card(slot) || frame >= CARD_FRAMES) return -1;
    memcpy(out, g_cards[slot].image + frame * CARD_FRAME_BYTES, CARD_FRAME_BYTES);
    g_cards[slot].guest_knows.frames.set(frame);
    return 0;
}

int memcard_write_sector(int slot, u32 frame, const u8 in[CARD_FRAME_BYTES]) {
    if (!has_card(slot) || frame >= CARD_FRAMES) return -1;
    Card& card = g_cards[slot];
    u8* const old = card.image + frame * CARD_FRAME_BYTES;
    card.guest_knows.frames.set(frame);
    const auto is_there = [](const SharedFile& file) { return file_exists(file.path); };
    if (!memcmp(old, in, CARD_FRAME_BYTES) && card_ask_drive(card, false, is_there)) return 0;
    memcpy(old, in, CARD_FRAME_BYTES);
    card.guest_knows.name = 0;
    card.dirty = true;
    return 0;
}

// --- Writing back ---

struct Written {
    SharedWrite result = SharedWrite::failed;
    std::string error = CARD_DRIVE_IS_SILENT;
};

static i32 write_back(int slot, std::string* error) {
    constexpr int MOST_TRIES = 16;
    Card& card = g_cards[slot];
    for (int tries = 0; tries < MOST_TRIES; tries++) {
        if (!card_make_extension(slot)) {
            *error = "the file has unknown data after the card's";
            return CARD_FLUSH_REFUSED;
        }
        const auto content = std::make_shared<std::vector<u8>>(CARD_BYTES + card.extension.size());
        std::ranges::copy(card.extension, std::copy_n(card.image, CARD_BYTES, content->begin()));
        const auto write = [content, is_patient = is_waited_for(card)](SharedFile& file) {
            u64 since = 0;
            Written written;
            do written.result = write_shared_file(file, *content, &written.error);
            while (written.result == SharedWrite::failed && is_patient && wait_before_retry(file, &since));
            return written;
        };
        const auto [result, failure] = card_ask_drive(card, Written(), write);
        *error = failure;
        if (result != SharedWrite::changed) return result == SharedWrite::ok ? CARD_FLUSH_OK : CARD_FLUSH_FAILED;
        load_again(slot);
        if (card.guest_knows.is_outdated) {
            *error = "the file has been replaced with another card";
            return CARD_FLUSH_EXCHANGED;
        }
    }
    *error = "other programs keep changing it";
    return CARD_FLUSH_FAILED;
}

void memcard_flush(int slot) {
    if (!is_slot(slot) || !g_cards[slot].present) return;
    Card& card = g_cards[slot];
    std::string error;
    const i32 result = card.dirty ? write_back(slot, &error) : i32(CARD_FLUSH_OK);
    if (result == CARD_FLUSH_OK) {
        if (card.dirty) card_settle_soon(card.file.path);
        card.dirty = false;
    } else if (result != card.last_flush) { // logged once, because games try again and again
        log_warn("memory card %d can't be saved: %s", slot + 1, error.c_str());
    }
    card.last_flush = result;
}

void memcard_flush_all() {
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) memcard_flush(slot);
    card_settle_now();
}

i32 memcard_last_flush_result(int slot) { return is_slot(slot) ? g_cards[slot].last_flush : -1; }

// --- For debuggers ---

int memcard_debug_info(int slot, const char** path, u8 first_bytes[2], int* present, int* dirty) {
    if (!is_slot(slot)) return -1;
    const Card& card = g_cards[slot];
    *path = card.file.path.c_str();
    memcpy(first_bytes, card.image, 2);
    *present = card.present;
    *dirty = card.dirty;
    return 0;
}

int memcard_debug_read_buffer(int slot, u32 offset, u32 length, u8* out) {
    if (!is_slot(slot) || offset >= CARD_BYTES) return 0;
    if (length > CARD_BYTES - offset) length = CARD_BYTES - offset;
    memcpy(out, g_cards[slot].image + offset, length);
    return int(length);
}
