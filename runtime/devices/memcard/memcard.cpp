#include "runtime/devices/memcard/memcard.h"

#include "common/log.h"
#include "platform/files.h"

#include <cstring>
#include <filesystem>

namespace fs = std::filesystem;

struct Card {
    // In the file the two follow each other; here too, so that they are written in one piece.
    u8 image[CARD_BYTES];
    u8 extension[CARD_BYTES];
    u32 extension_length;
    bool extension_unreadable, extension_refused; // the file is left alone
    bool present, dirty;
    i32 last_flush;
};
static Card s_cards[CARD_SLOTS];
static std::string s_paths[CARD_SLOTS];
static MemcardExtensionCodec s_codec;

static bool is_slot(int slot) { return slot >= 0 && slot < i32(CARD_SLOTS); }
static bool has_card(int slot) { return is_slot(slot) && s_cards[slot].present; }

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

static FileRead load(int slot) {
    Card& card = s_cards[slot];
    forget_extension(card);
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
        log_warn("memory card %d stays out: %s has another program's header before the card", slot + 1,
                 s_paths[slot].c_str());
        return FileRead::failed;
    }
    memcpy(card.image, file.data(), CARD_BYTES);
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
        log_warn("memory card %d stays out: %s", slot + 1, error.c_str());
        return false;
    }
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
        memset(&card, 0, sizeof card);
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

// --- Frames -------------------------------------------------------------------------------------------------------

bool memcard_is_present(int slot) { return has_card(slot); }

int memcard_read_sector(int slot, u32 frame, u8 out[CARD_FRAME_BYTES]) {
    if (!has_card(slot) || frame >= CARD_FRAMES) return -1;
    memcpy(out, s_cards[slot].image + frame * CARD_FRAME_BYTES, CARD_FRAME_BYTES);
    return 0;
}

int memcard_write_sector(int slot, u32 frame, const u8 in[CARD_FRAME_BYTES]) {
    if (!has_card(slot) || frame >= CARD_FRAMES) return -1;
    memcpy(s_cards[slot].image + frame * CARD_FRAME_BYTES, in, CARD_FRAME_BYTES);
    s_cards[slot].dirty = true;
    return 0;
}

// --- Writing back ---------------------------------------------------------------------------------------------------

static i32 write_back(int slot, std::string* error) {
    Card& card = s_cards[slot];
    if (card.extension_unreadable || card.extension_refused) {
        *error = "what lies behind the card in its file isn't understood";
        return CARD_FLUSH_REFUSED;
    }
    if (!s_codec.encode)
        return write_file_atomic(s_paths[slot], card.image, CARD_BYTES + card.extension_length, error)
                   ? CARD_FLUSH_OK
                   : CARD_FLUSH_FAILED;

    std::vector<u8> file(2 * CARD_BYTES);
    memcpy(file.data(), card.image, CARD_BYTES);
    const u32 length = s_codec.encode(slot, card.image, file.data() + CARD_BYTES, CARD_BYTES);
    if (length > CARD_BYTES) {
        *error = "its extension can't be written";
        return CARD_FLUSH_REFUSED;
    }
    if (!write_file_atomic(s_paths[slot], file.data(), CARD_BYTES + length, error)) return CARD_FLUSH_FAILED;
    memcpy(card.extension, file.data() + CARD_BYTES, length);
    card.extension_length = length;
    return CARD_FLUSH_OK;
}

void memcard_flush(int slot) {
    if (!is_slot(slot) || !s_cards[slot].dirty || s_paths[slot].empty()) return;
    Card& card = s_cards[slot];
    std::string error;
    const i32 result = write_back(slot, &error);
    if (result == CARD_FLUSH_OK)
        card.dirty = false;
    else if (result != card.last_flush) // a game tries again and again
        log_warn("memory card %d can't be saved: %s", slot + 1, error.c_str());
    card.last_flush = result;
}

void memcard_flush_all() {
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) memcard_flush(slot);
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
        s_cards[slot].dirty = true;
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
        if (s_paths[slot].empty()) continue;
        s_cards[slot].present = load(slot) == FileRead::ok;
        s_cards[slot].dirty = false;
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
    memcpy(card.image, in, CARD_BYTES);
    forget_extension(card);
    decode_extension(slot);
    card.present = card.dirty = true;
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
