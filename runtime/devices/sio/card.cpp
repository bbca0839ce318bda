// The memory cards' side of an exchange. Frames of 128 bytes are read or written one at a time, and their bytes are checked by
// xor. When the end mark reports success, the frame has been written to the card's file.
#include "common/crc32.h"
#include "runtime/core/cycles.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/sio_local.h"
#include "runtime/diagnostics/card_diagnostics.h"
#include "runtime/include/console.h"

#include <algorithm>
#include <cstring>

enum : u8 { READ = 'R', WRITE = 'W', INFO = 'S' };
enum : u8 { END_GOOD = 'G', END_BAD = 'N', END_NO_FRAME = 0xFF };
enum : u8 { MARK_5A = 0x5A, MARK_5C = 0x5C, MARK_5D = 0x5D };

void card_deselect() {
    SioCardExchange& card = g_sio.card;
    if (g_sio.device == DEVICE_CARD) g_sio.card_flags[card.slot] = card.flag;
    card = {};
}

int sio_card_protocol_active() { return g_sio.card.step != CARD_IDLE; }

SioAnswer card_start(int slot) {
    g_sio.device = DEVICE_CARD;
    g_sio.card = {};
    g_sio.card.slot = slot;
    g_sio.card.flag = g_sio.card_flags[slot];
    return mc_process_byte(0x81);
}

// --- Another card ---

// Remembers the checksum of a frame that the guest has written. Frames of the directory are left out, because other games write
// to it, too. If the guest marks a block as free there, the block's frames are forgotten.
static void note_written(std::map<u32, u32>& written, u32 frame, const u8 data[CARD_FRAME_BYTES]) {
    constexpr u32 BLOCK = 64;
    constexpr u8 FREE = 0xA0;
    if (frame >= BLOCK)
        written[frame] = crc32_compute(data, CARD_FRAME_BYTES);
    else if ((data[0] & 0xF0) == FREE)
        written.erase(written.lower_bound(frame * BLOCK), written.lower_bound((frame + 1) * BLOCK));
}

static bool has_what_was_written(int slot) {
    return std::ranges::all_of(g_sio.latest_save[slot], [slot](const auto& frame) {
        u8 now[CARD_FRAME_BYTES];
        memcard_debug_read_buffer(slot, frame.first * CARD_FRAME_BYTES, sizeof now, now);
        return crc32_compute(now, sizeof now) == frame.second;
    });
}

// Returns whether the card has been exchanged.
//
// A flag tells the guest about this, but when the guest sees the flag, it has already decided what to send next. In the middle
// of a save, it may continue as if nothing had happened, and the new card would only get the rest of the save. So the slot
// stays empty for a while, as when a player swaps cards by hand, and the save fails.
static bool check_exchanged(SioCardExchange& card) {
    if (!memcard_check_exchanged(card.slot, card.command == WRITE)) return false;
    if (g_sio.card_writes.is_open() && !has_what_was_written(card.slot)) g_sio.card_exchanged_at[card.slot] = psx_cycle_count;
    g_sio.latest_save[card.slot].clear();
    g_sio.card_flags[card.slot] = card.flag = CARD_IS_NEW;
    return card.exchanged = true;
}

static bool is_slot_empty(int slot) {
    const u64 since = g_sio.card_exchanged_at[slot];
    return !memcard_is_present(slot) || (since && psx_cycle_count - since < u64(CYCLES_PER_SECOND));
}

// --- Frames ---

static u8 frame_checksum(const SioCardExchange& card) {
    u8 sum = card.sector_high ^ card.sector_low;
    for (u8 byte : card.data) sum ^= byte;
    return sum;
}

static void read_frame(SioCardExchange& card) {
    g_sio.card_reads.extend();
    if (memcard_read_sector(card.slot, card.sector(), card.data) != 0) memset(card.data, 0xFF, sizeof card.data);
    card.checksum = frame_checksum(card);
}

static void note_writing() {
    if (!g_sio.card_writes.is_open())
        for (auto& save : g_sio.latest_save) save.clear();
    g_sio.card_writes.extend();
    g_sio.card_writes_at_once.extend();
}

static u8 write_frame(SioCardExchange& card, u8 checksum) {
    if (card.sector() >= CARD_FRAMES) return END_NO_FRAME;
    // Games write to this frame to see whether the card is still the same. Some of them do this all the time.
    constexpr u32 TESTED = 63;
    if (card.sector() != TESTED) note_writing();
    if (checksum != frame_checksum(card) || check_exchanged(card) || card.exchanged) return END_BAD;
    u8 before[CARD_FRAME_BYTES];
    if (memcard_read_sector(card.slot, card.sector(), before) != 0) return END_BAD;
    memcard_write_sector(card.slot, card.sector(), card.data);
    memcard_flush(card.slot);
    const i32 result = memcard_last_flush_result(card.slot);
    if (result == CARD_FLUSH_OK) {
        note_written(g_sio.latest_save[card.slot], card.sector(), card.data);
        return END_GOOD;
    }
    // The game gives up the save after this error, so the frame gets its old content back. If this single frame were written to
    // the file later, it would corrupt the save that is still on the card.
    if (result != CARD_FLUSH_EXCHANGED) memcard_write_sector(card.slot, card.sector(), before);
    return END_BAD;
}

// --- Steps ---

static SioAnswer go_to(CardStep step, u8 answer) {
    g_sio.card.step = step;
    return {answer, true};
}
static SioAnswer next_step(u8 answer) { return go_to(CardStep(g_sio.card.step + 1), answer); }
static SioAnswer end(u8 answer) {
    g_sio.card.step = CARD_IDLE;
    return {answer, false};
}

static SioAnswer probe(SioCardExchange& card) {
    g_sio_stats.card_probes++;
    check_exchanged(card);
    if (is_slot_empty(card.slot)) return end(0xFF);
    g_sio_stats.card_answers++;
    return next_step(0xFF);
}

static SioAnswer take_command(SioCardExchange& card, u8 command) {
    card.command = command;
    g_sio_stats.card_commands++;
    g_sio_stats.card_reads += command == READ;
    g_sio_stats.card_writes += command == WRITE;
    return command == READ || command == WRITE || command == INFO ? next_step(card.flag) : end(0xFF);
}

static SioAnswer take_sector(SioCardExchange& card, u8 low) {
    card.sector_low = low;
    card.data_index = 0;
    if (card.command == WRITE) return go_to(CARD_WRITE_FIRST, card.sector_high);
    read_frame(card);
    return go_to(CARD_READ_MARK1, 0);
}

static SioAnswer give_data(SioCardExchange& card) {
    const u8 byte = card.data[card.data_index++];
    return card.data_index < i32(CARD_FRAME_BYTES) ? SioAnswer{byte, true} : next_step(byte);
}

static SioAnswer end_read(SioCardExchange& card) {
    g_sio_stats.card_reads_done++;
    card_read_summary_record(u8(card.slot), card.command, u16(card.sector()), card.checksum, u8(card.data_index), card.data);
    if (check_exchanged(card)) return end(END_BAD);
    const bool was_read = card.sector() < CARD_FRAMES && memcard_is_present(card.slot);
    return end(was_read ? END_GOOD : END_NO_FRAME);
}

static SioAnswer take_data(SioCardExchange& card, u8 byte) {
    card.data[card.data_index++] = byte;
    return card.data_index < i32(CARD_FRAME_BYTES) ? SioAnswer{0, true} : next_step(0);
}

SioAnswer mc_process_byte(u8 byte) {
    SioCardExchange& card = g_sio.card;
    switch (card.step) {
    case CARD_IDLE: return probe(card);
    case CARD_COMMAND: return take_command(card, byte);
    case CARD_MARK1: return next_step(MARK_5A);
    case CARD_MARK2: return card.command == INFO ? go_to(CARD_INFO1, MARK_5D) : next_step(MARK_5D);
    case CARD_SECTOR_HIGH: card.sector_high = byte; return next_step(0);
    case CARD_SECTOR_LOW: return take_sector(card, byte);

    case CARD_READ_MARK1: return next_step(MARK_5C);
    case CARD_READ_MARK2: return next_step(MARK_5D);
    case CARD_READ_HIGH: return next_step(card.sector_high);
    case CARD_READ_LOW: return next_step(card.sector_low);
    case CARD_READ_DATA: return give_data(card);
    case CARD_READ_CHECKSUM: return next_step(card.checksum);
    case CARD_READ_END: return end_read(card);

    case CARD_WRITE_FIRST: take_data(card, byte); return next_step(card.sector_low);
    case CARD_WRITE_DATA: return take_data(card, byte);
    case CARD_WRITE_CHECKSUM: card.checksum = write_frame(card, byte); return next_step(0);
    case CARD_WRITE_MARK1: return next_step(MARK_5C);
    case CARD_WRITE_MARK2: return next_step(MARK_5D);
    case CARD_WRITE_END: card.flag = card.exchanged ? u8(CARD_IS_NEW) : 0; return end(card.checksum);

    case CARD_INFO1: return next_step(0x04);
    case CARD_INFO2: return next_step(0x00);
    case CARD_INFO3: return next_step(0x00);
    case CARD_INFO_END: return end(0x80);
    }
    return end(0xFF);
}
