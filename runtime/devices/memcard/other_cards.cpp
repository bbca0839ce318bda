// Replaces cards after start-up, and handles the extra bytes after the cards in their files.
#include "runtime/devices/memcard/memcard_local.h"

#include <cstring>
#include <filesystem>

namespace fs = std::filesystem;

static MemcardExtensionCodec s_codec;

// Forgets what the file contained, and drops unsaved changes. The next content is compared with the card as the guest has it.
static void forget_file(Card& card) {
    card.file.content.clear();
    card.extension.clear();
    card.extension_is_too_long = card.extension_refused = card.dirty = false;
}

// --- Other cards in the slots ---

int memcard_rebind_dir(const char* folder) {
    card_make_folder(folder);
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++)
        if (g_cards[slot].present && fs::exists(fs::symlink_status(card_path(folder, slot)))) return -1;
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) {
        if (!g_cards[slot].present) continue;
        g_cards[slot].file.path = card_path(folder, slot);
        g_cards[slot].file.size = -1; // there is no file yet
        g_cards[slot].dirty = true;
        memcard_flush(slot);
    }
    return 0;
}

int memcard_rebind_path(int slot, const char* path) {
    if (slot < 0 || slot >= i32(CARD_SLOTS)) return -1;
    Card& card = g_cards[slot];
    card.file.path = path ? path : "";
    card.file.size = -1; // the file hasn't been read yet
    if (card.file.path.empty())
        card.present = card.dirty = false;
    else
        card_make_folder(fs::path(card.file.path).parent_path());
    return 0;
}

void memcard_reload_bound() {
    for (int slot = 0; slot < i32(CARD_SLOTS); slot++) {
        Card& card = g_cards[slot];
        forget_file(card);
        if (card.file.path.empty()) continue;
        card.present = card_load(slot) == FileRead::ok;
        if (!card.present) card_take_out(card);
    }
}

int memcard_export_raw(int slot, u8 out[CARD_BYTES]) {
    if (!memcard_is_present(slot)) return -1;
    memcpy(out, g_cards[slot].image, CARD_BYTES);
    return 0;
}

int memcard_import_raw(int slot, const u8 in[CARD_BYTES]) {
    if (slot < 0 || slot >= i32(CARD_SLOTS) || g_cards[slot].file.path.empty()) return -1;
    Card& card = g_cards[slot];
    forget_file(card);
    card_take(card, in);
    card_read_extension(slot);
    const auto read = [](SharedFile& file) { return read_shared_file(file, MAX_CARD_FILE_BYTES); };
    // The current file has to be known. Otherwise, replacing it would be taken for a conflict with another program.
    card_ask_drive(card, FileRead::failed, read);
    card.present = card.dirty = true;
    memcard_flush(slot);
    return card.last_flush;
}

// --- Extensions ---

void memcard_set_extension_codec(MemcardExtensionCodec codec) {
    s_codec = codec.decode && codec.encode ? codec : MemcardExtensionCodec{};
    // Cards that are already inserted were read without the codec, so their files are no longer written.
    for (Card& card : g_cards) card.extension_refused = s_codec.decode && card.present;
}
bool memcard_extension_codec_active() { return s_codec.decode; }

void card_read_extension(int slot) {
    Card& card = g_cards[slot];
    const std::vector<u8>& file = card.file.content;
    card.extension.clear();
    card.extension_refused = false;
    card.extension_is_too_long = file.size() > 2 * CARD_BYTES;
    if (file.size() > CARD_BYTES && !card.extension_is_too_long) card.extension.assign(file.begin() + CARD_BYTES, file.end());
    if (!s_codec.decode) return;
    const u8* const bytes = card.extension.empty() ? nullptr : card.extension.data();
    card.extension_refused = s_codec.decode(slot, card.image, bytes, u32(card.extension.size())) < 0;
}

bool card_make_extension(int slot) {
    Card& card = g_cards[slot];
    if (card.extension_is_too_long || card.extension_refused) return false;
    if (!s_codec.encode) return true;
    card.extension.resize(CARD_BYTES);
    const u32 length = s_codec.encode(slot, card.image, card.extension.data(), CARD_BYTES);
    card.extension.resize(length > CARD_BYTES ? 0 : length);
    return length <= CARD_BYTES;
}
