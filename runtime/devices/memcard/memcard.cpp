#include "runtime/devices/memcard/memcard.h"

#include "common/bytes.h"
#include "common/crc32.h"
#include "common/log.h"
#include "platform/files.h"
#include "platform/shared_files.h"
#include "runtime/devices/memcard/memcard_local.h"

#include <bitset>
#include <cstring>
#include <filesystem>

namespace fs = std::filesystem;

enum : i32 { NO_FRAME = -1, SEVERAL_FRAMES = -2 };

struct Card {
    // In the file the two follow each other; here too, so that they are written in one piece.
    u8 image[CARD_BYTES];
    u8 extension[CARD_BYTES];
    u32 extension_length;
    bool extension_unreadable, extension_refused; // the file is left alone
    bool present, dirty;
    i32 changed_frame = NO_FRAME;  // the one that makes it dirty, or one of the above
    u8 replaced[CARD_FRAME_BYTES]; // what the file still has there
    i32 last_flush;
    FileStamp file;                 // as it was when we last read or wrote it
    std::bitset<CARD_FRAMES> known; // to the guest, which has read or written them
    bool exchanged;                 // one of these is another now, and the guest hasn't heard of it
    u64 name;                       // of the content; 0: not yet found out
};
static Card s_cards[CARD_SLOTS];
static std::string s_paths[CARD_SLOTS];
static MemcardExtensionCodec s_codec;
static u32 s_frames_written;

static bool is_slot(int slot) { return slot >= 0 && slot < i32(CARD_SLOTS); }
static bool has_card(int slot) { return is_slot(slot) && s_cards[slot].present; }

static void set_clean(Card& card) {
    card.dirty = false;
    card.changed_frame = NO_FRAME;
}
static void set_dirty(Card& card, i32 frame = SEVERAL_FRAMES) {
    card.changed_frame = card.dirty && card.changed_frame != frame ? i32(SEVERAL_FRAMES) : frame;
    card.dirty = true;
    card.name = 0;
}

// --- Reading and making files ---------------------------------------------------------------------------------------

static void decode_extension(int slot) {
    Card& card = s_cards[slot];
    if (!s_codec.decode) return;
    const u8* bytes = card.extension_length ? card.extension : nullptr;
    card.extension_refused = s_codec.decode(slot, card.image, bytes, card.extension_length) < 0;
}

static void forget_extension(Card& card) {
    card.extension_length = 0;
    card.extension_unreadable = card.extension_refused = false;
}

// Other programs put a header of their own before the card. Taken for a card it would look unformatted, and the game
// would offer to format it.
static bool begins_with_a_header(const std::vector<u8>& file) {
    const u8* card = file.data() + file.size() - CARD_BYTES;
    return card != file.data() && !memcmp(card, "MC", 2) && memcmp(file.data(), "MC", 2) != 0;
}

// Frames that the guest doesn't know may change beside it, and one that it has just written stays: so two games can save at
// the same time.
static void put_in(Card& card, const u8 content[CARD_BYTES]) {
    card.name = 0;
    for (u32 frame = 0, at = 0; frame < CARD_FRAMES; frame++, at += CARD_FRAME_BYTES) {
        const bool is_written = i32(frame) == card.changed_frame;
        const u8* before = is_written ? card.replaced : card.image + at;
        card.exchanged |= card.known[frame] && memcmp(before, content + at, CARD_FRAME_BYTES) != 0;
        if (!is_written) memcpy(card.image + at, content + at, CARD_FRAME_BYTES);
    }
    if (!card.exchanged) return;
    memcpy(card.image, content, CARD_BYTES);
    set_clean(card);
}

static FileRead load(int slot) {
    Card& card = s_cards[slot];
    forget_extension(card);
    card.file = file_stamp(s_paths[slot]); // before reading: what is written meanwhile will show
    std::vector<u8> file;
    std::string error;
    const FileRead result = read_file(s_paths[slot], file, CARD_FILE_BYTES_MOST, &error);
    if (result == FileRead::missing) return result;
    if (result == FileRead::failed || file.size() < CARD_BYTES) {
        log_warn("memory card %d stays out: %s", slot + 1,
                 error.empty() ? (s_paths[slot] + " is too short for a card").c_str() : error.c_str());
        return FileRead::failed;
    }
    if (begins_with_a_header(file)) {
        log_warn("memory card %d stays out: %s has another program's header before the card", slot + 1, s_paths[slot].c_str());
        return FileRead::failed;
    }
    put_in(card, file.data());
    const size_t extra = file.size() - CARD_BYTES;
    card.extension_unreadable = extra > CARD_BYTES;
    if (!card.extension_unreadable && extra) {
        memcpy(card.extension, file.data() + CARD_BYTES, extra);
        card.extension_length = u32(extra);
    }
    decode_extension(slot);
    return FileRead::ok;
}

static bool make_card(int slot) {
    Card& card = s_cards[slot];
    std::string error;
    memcard_format(card.image);
    if (!create_file_atomic(s_paths[slot], card.image, CARD_BYTES, &error)) {
        if (load(slot) == FileRead::ok) return true; // another program was faster
        log_warn("memory card %d stays out: %s", slot + 1, error.c_str());
        return false;
    }
    card.file = file_stamp(s_paths[slot]);
    decode_extension(slot);
    return true;
}

static std::string card_file(const std::string& folder, int slot) {
    return folder + "/card" + std::to_string(slot + 1) + ".mcd";
}

static void make_folder(const fs::path& folder) {
    std::error_code ignored; // the cards in it will say what is wrong
    if (!folder.empty()) fs::create_directories(folder, ignored);
}

void memcard_init_slots(const char* folder, const MemcardChoice choices[CARD_SLOTS]) {
    const std::string in = folder ? folder : "";
    make_folder(in);
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) {
        Card& card = s_cards[slot];
        card = {};
        const char* chosen = choices ? choices[slot].path : nullptr;
        s_paths[slot] = chosen && *chosen ? chosen : in.empty() ? "" : card_file(in, slot);
        if (s_paths[slot].empty() || (choices && !choices[slot].enabled)) {
            s_paths[slot].clear();
            continue;
        }
        const FileRead result = load(slot);
        card.present = result == FileRead::ok || (result == FileRead::missing && make_card(slot));
    }
}

// --- Exchanged cards ------------------------------------------------------------------------------------------------

static void read_again(int slot) {
    Card& card = s_cards[slot];
    card.present = load(slot) == FileRead::ok;
    if (card.present) return;
    card.exchanged = true; // it is out now
    set_clean(card);
}

// Whether somebody else wrote the card's file, or put another in its place. Then that is the card, as it is now. One that is
// gone is written again with the next frame.
static bool was_changed_by_others(int slot) {
    if (!is_slot(slot) || s_paths[slot].empty()) return false;
    const FileStamp now = file_stamp(s_paths[slot]);
    if (now.size < 0 || now == s_cards[slot].file) return false;
    read_again(slot);
    if (s_cards[slot].exchanged) log_warn("memory card %d was changed by another program: %s", slot + 1, s_paths[slot].c_str());
    return s_cards[slot].exchanged;
}

bool memcard_take_exchanged(int slot) {
    was_changed_by_others(slot);
    if (!is_slot(slot) || !s_cards[slot].exchanged) return false;
    s_cards[slot].exchanged = false;
    s_cards[slot].known.reset();
    return true;
}

// Names the card that the guest knows: none, one by its content, or 0, which is no card's name.
static u64 known_card(Card& card) {
    constexpr u64 NONE = 1, CONTENT = u64{1} << 32;
    if (card.exchanged) return 0;
    if (!card.present) return NONE;
    if (!card.name) card.name = CONTENT | crc32_compute(card.image, CARD_BYTES);
    return card.name;
}

u32 memcard_snapshot_bytes() { return CARD_SLOTS * sizeof(u64); }
void memcard_snapshot_write(u8* out) {
    for (Card& card : s_cards) store_le64(out, known_card(card)), out += sizeof(u64);
}
bool memcard_snapshot_validate(const u8*, u32 size) { return size == memcard_snapshot_bytes(); }
void memcard_snapshot_read(const u8* data, u32) {
    for (Card& card : s_cards) {
        card.exchanged = false;
        card.exchanged = load_le64(data) != known_card(card);
        card.known.set(); // nobody remembers which
        data += sizeof(u64);
    }
}
void memcard_snapshot_missing() {
    for (Card& card : s_cards) card.exchanged = true;
}

// --- Frames -------------------------------------------------------------------------------------------------------

bool memcard_is_present(int slot) { return has_card(slot); }

int memcard_read_sector(int slot, u32 frame, u8 out[CARD_FRAME_BYTES]) {
    if (!has_card(slot) || frame >= CARD_FRAMES) return -1;
    memcpy(out, s_cards[slot].image + frame * CARD_FRAME_BYTES, CARD_FRAME_BYTES);
    s_cards[slot].known.set(frame);
    return 0;
}

int memcard_write_sector(int slot, u32 frame, const u8 in[CARD_FRAME_BYTES]) {
    if (!has_card(slot) || frame >= CARD_FRAMES) return -1;
    s_frames_written++;
    u8* const old = s_cards[slot].image + frame * CARD_FRAME_BYTES;
    s_cards[slot].known.set(frame);
    if (!memcmp(old, in, CARD_FRAME_BYTES) && file_exists(s_paths[slot])) return 0;
    if (!s_cards[slot].dirty) memcpy(s_cards[slot].replaced, old, CARD_FRAME_BYTES);
    memcpy(old, in, CARD_FRAME_BYTES);
    set_dirty(s_cards[slot], i32(frame));
    return 0;
}

u32 memcard_frames_written() { return s_frames_written; }

// --- Writing back ---------------------------------------------------------------------------------------------------

// Most writes are of one frame, which is changed where it lies in the file: quick, and the other frames can't suffer.
static bool write_frame(int slot) {
    Card& card = s_cards[slot];
    if (card.changed_frame < 0 || s_codec.encode) return false;
    const u32 at = u32(card.changed_frame) * CARD_FRAME_BYTES;
    return patch_file(s_paths[slot], at, card.image + at, CARD_FRAME_BYTES, card.file);
}

static i32 write_whole(int slot, std::string* error) {
    Card& card = s_cards[slot];
    std::vector<u8> file(card.image, card.image + CARD_BYTES + card.extension_length);
    if (s_codec.encode) {
        file.resize(2 * CARD_BYTES);
        const u32 length = s_codec.encode(slot, card.image, file.data() + CARD_BYTES, CARD_BYTES);
        if (length > CARD_BYTES) {
            *error = "its extension can't be written";
            return CARD_FLUSH_REFUSED;
        }
        file.resize(CARD_BYTES + length);
    }
    // Until it is on the disk, a power cut could leave an empty file, without the older saves.
    if (!write_file_atomic(s_paths[slot], file.data(), file.size(), error)) return CARD_FLUSH_FAILED;
    card.file = file_stamp(s_paths[slot]);
    card.extension_length = u32(file.size()) - CARD_BYTES;
    memcpy(card.extension, file.data() + CARD_BYTES, card.extension_length);
    return CARD_FLUSH_OK;
}

static i32 write_back(int slot, std::string* error) {
    Card& card = s_cards[slot];
    if (card.extension_unreadable || card.extension_refused) {
        *error = "what lies behind the card in its file isn't understood";
        return CARD_FLUSH_REFUSED;
    }
    while (!write_frame(slot)) {
        const FileStamp known = card.file;
        if (was_changed_by_others(slot)) {
            *error = "it is another one now";
            return CARD_FLUSH_EXCHANGED;
        }
        if (card.file == known) return write_whole(slot, error);
    }
    return CARD_FLUSH_OK;
}

void memcard_flush(int slot) {
    if (!is_slot(slot) || s_paths[slot].empty()) return;
    Card& card = s_cards[slot];
    std::string error;
    const i32 result = card.dirty ? write_back(slot, &error) : i32(CARD_FLUSH_OK);
    if (result == CARD_FLUSH_OK) {
        if (card.dirty) card_settle_soon(s_paths[slot]);
        set_clean(card);
    } else if (result != card.last_flush) { // a game tries again and again
        log_warn("memory card %d can't be saved: %s", slot + 1, error.c_str());
    }
    card.last_flush = result;
}

void memcard_flush_all() {
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) memcard_flush(slot);
    card_settle_now();
}

i32 memcard_last_flush_result(int slot) { return is_slot(slot) ? s_cards[slot].last_flush : -1; }

// --- Other cards in the slots ---------------------------------------------------------------------------------------

int memcard_rebind_dir(const char* folder) {
    make_folder(folder);
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++)
        if (s_cards[slot].present && fs::exists(fs::symlink_status(card_file(folder, slot)))) return -1;
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) {
        if (!s_cards[slot].present) continue;
        s_paths[slot] = card_file(folder, slot);
        set_dirty(s_cards[slot]);
        memcard_flush(slot);
    }
    return 0;
}

int memcard_rebind_path(int slot, const char* path) {
    if (!is_slot(slot)) return -1;
    s_paths[slot] = path ? path : "";
    if (s_paths[slot].empty())
        s_cards[slot].present = s_cards[slot].dirty = false;
    else
        make_folder(fs::path(s_paths[slot]).parent_path());
    return 0;
}

void memcard_reload_bound() {
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) {
        forget_extension(s_cards[slot]);
        set_clean(s_cards[slot]);
        if (!s_paths[slot].empty()) read_again(slot);
    }
}

int memcard_export_raw(int slot, u8 out[CARD_BYTES]) {
    if (!has_card(slot)) return -1;
    memcpy(out, s_cards[slot].image, CARD_BYTES);
    return 0;
}

int memcard_import_raw(int slot, const u8 in[CARD_BYTES]) {
    if (!is_slot(slot) || s_paths[slot].empty()) return -1;
    Card& card = s_cards[slot];
    set_clean(card);
    put_in(card, in);
    forget_extension(card);
    decode_extension(slot);
    card.file = file_stamp(s_paths[slot]); // whatever is there is replaced
    card.present = true;
    set_dirty(card);
    memcard_flush(slot);
    return card.last_flush;
}

// --- Extensions -----------------------------------------------------------------------------------------------------

void memcard_set_extension_codec(MemcardExtensionCodec codec) {
    s_codec = codec.decode && codec.encode ? codec : MemcardExtensionCodec{};
    // Cards that are in already were read without it.
    for (Card& card : s_cards) card.extension_refused = s_codec.decode && card.present;
}
bool memcard_extension_codec_active() { return s_codec.decode; }

// --- For debuggers --------------------------------------------------------------------------------------------------

int memcard_debug_info(int slot, const char** path, u8 first_bytes[2], int* present, int* dirty) {
    if (!is_slot(slot)) return -1;
    *path = s_paths[slot].c_str();
    memcpy(first_bytes, s_cards[slot].image, 2);
    *present = s_cards[slot].present;
    *dirty = s_cards[slot].dirty;
    return 0;
}

int memcard_debug_read_buffer(int slot, u32 offset, u32 length, u8* out) {
    if (!is_slot(slot) || offset >= CARD_BYTES) return 0;
    if (length > CARD_BYTES - offset) length = CARD_BYTES - offset;
    memcpy(out, s_cards[slot].image + offset, length);
    return int(length);
}
