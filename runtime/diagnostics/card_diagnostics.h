// Records where a guest puts the data that it reads from a memory card: the first frames that were read, and the stores of
// their bytes. Only records while armed.
#pragma once

#include "common/ring.h"

extern bool g_card_diagnostics;
void card_diagnostics_arm(); // does nothing if already armed

// --- Frames that were read ---
struct CardReadRecord {
    u64 seq, cycle;
    u32 function, store_pc; // the guest's current function, and its latest store instruction
    u16 sector;
    u8 slot, command, checksum, data_index;
    u32 destination; // address to which the frame's first byte was stored; 0 if that wasn't seen
    u8 data[16];
};
enum : u32 { CARD_READ_RECORDS = 32 }; // only the first frames after a reset are kept
void card_read_summary_record(u8 slot, u8 command, u16 sector, u8 checksum, u8 data_index, const u8* data);
int card_read_summary_get(const CardReadRecord** records);
void card_read_summary_reset();

// --- Stores of their bytes ---
struct CardStoreRecord {
    u64 seq, cycle;
    u32 address, store_pc, function, value;
    u16 data_index;
    u8 step, slot, width;
};
enum : u32 { CARD_STORE_RECORDS = 4096 };
// Call this when the guest has read a byte from the port. If the guest then stores an equal byte, the address of that store
// counts as the destination.
void card_data_writes_arm(u8 byte, u8 step, u16 data_index, u8 slot);
int card_data_writes_check(u32 address, u32 value, u32 width);
Ring<CardStoreRecord>& card_data_writes();
void card_data_writes_reset();
