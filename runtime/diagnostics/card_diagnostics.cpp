#include "runtime/diagnostics/card_diagnostics.h"

#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/memory/memory.h"

#include <cstring>
#include <utility>

bool g_card_diagnostics;

static CardReadRecord s_reads[CARD_READ_RECORDS];
static u32 s_read_count;
static u64 s_reads_total;
// Address to which the guest stores the frame that it is reading. 0 until the guest has stored the first byte.
static u32 s_destination;

static Ring<CardStoreRecord> s_stores;
static CardStoreRecord s_wanted;

void card_diagnostics_arm() {
    if (g_card_diagnostics) return;
    g_card_diagnostics = true;
    card_read_summary_reset();
    card_data_writes_reset();
}

// --- Frames that were read ---

void card_read_summary_record(u8 slot, u8 command, u16 sector, u8 checksum, u8 data_index, const u8* data) {
    if (!g_card_diagnostics) return;
    const u32 destination = std::exchange(s_destination, 0);
    u64 seq = s_reads_total++;
    if (s_read_count == CARD_READ_RECORDS) return; // only the first reads are kept
    CardReadRecord& record = s_reads[s_read_count++];
    record = {seq,
              psx_cycle_count,
              g_guest_place.function,
              g_debug_last_store_pc,
              sector,
              slot,
              command,
              checksum,
              data_index,
              destination,
              {}};
    memcpy(record.data, data, sizeof record.data);
}

int card_read_summary_get(const CardReadRecord** records) {
    *records = s_reads;
    return (int)s_read_count;
}
void card_read_summary_reset() {
    s_read_count = 0;
    s_reads_total = 0;
    s_destination = 0;
}

// --- Stores of their bytes ---

static void wait_for_store(bool on) {
    g_psx_store_callback = on ? card_data_writes_check : nullptr;
    g_psx_slow_access = on ? g_psx_slow_access | SLOW_STORE_CALLBACK : g_psx_slow_access & ~SLOW_STORE_CALLBACK;
}

void card_data_writes_arm(u8 byte, u8 step, u16 data_index, u8 slot) {
    if (!g_card_diagnostics) return;
    s_wanted = {};
    s_wanted.value = byte;
    s_wanted.step = step;
    s_wanted.data_index = data_index;
    s_wanted.slot = slot;
    wait_for_store(true);
}

int card_data_writes_check(u32 address, u32 value, u32 width) {
    if ((value & 0xFF) != s_wanted.value || (address & NOT_MAIN_RAM)) return 0;
    CardStoreRecord record = s_wanted;
    record.seq = s_stores.total();
    record.cycle = psx_cycle_count;
    record.address = address;
    record.store_pc = g_debug_last_store_pc;
    record.function = g_guest_place.function;
    record.value = value;
    record.width = (u8)width;
    s_stores.push(record);
    if (record.data_index == 1) s_destination = address;
    wait_for_store(false);
    return 1;
}

Ring<CardStoreRecord>& card_data_writes() { return s_stores; }
void card_data_writes_reset() {
    s_stores.arm(CARD_STORE_RECORDS);
    wait_for_store(false);
}
