// Records stores into the guest's memory, and accesses to device registers. Only records while armed.
//
// Watching memory only slows down stores into the same blocks of 256 bytes. Such stores leave translated code, so that the
// record has all registers. Guest time isn't affected.
#pragma once

#include "common/ring.h"

#include <span>

struct TraceRange {
    u32 low, high; // physical addresses; `high` is exclusive
    bool holds(u32 address, u32 size = 1) const { return address < high && address + size > low; }
    bool operator==(const TraceRange&) const = default;
};

struct AccessRecord {
    u64 cycle;
    u32 address; // physical
    u32 old;     // value before the store; only recorded for memory
    u32 value;
    u32 pc;       // address of the instruction; for DMA, that of the latest store
    u32 function; // function that the guest was in, as in GuestPlace
    u32 frame, i_stat, i_mask, status, epc;
    u32 gpr[32];
    u8 size;
    bool by_dma, in_exception;
};
enum : u32 { ACCESS_RECORDS = 262144 };

// --- Stores into watched memory ---
enum : u32 { STORE_RANGES = 64 };
// Returns the index of the new range. Returns -1 if the list is full, if the range isn't in main RAM, or if memory is short.
int store_trace_add(u32 low, u32 high);
bool store_trace_remove(int place);
void store_trace_remove_all();
std::span<const TraceRange> store_trace_ranges();
Ring<AccessRecord>& store_trace();       // the latest stores
Ring<AccessRecord>& first_store_trace(); // the first stores, until the ring is full
// Adds ranges from a text such as 1000-2000,3000-3004, in hexadecimal. Returns false and adds nothing if the text is invalid or
// has too many ranges.
bool store_trace_add_list(const char* text);

// --- All stores to main RAM: everything runs slower ---
struct StoreRecord {
    u64 cycle;
    u32 address, value, pc, ra, frame;
    u8 size;
};
enum : u32 { STORE_RECORDS = 1 << 22 };
bool all_stores_arm(bool on);
Ring<StoreRecord>& all_stores();

// --- Device registers ---
enum : u32 { READ_RANGES = 8 };
bool register_trace_arm(); // does nothing if already armed
Ring<AccessRecord>& register_writes();
// Reads of the registers in register_read_ranges(). By default, these are the registers of the disc drive and of the interrupt
// controller.
Ring<AccessRecord>& register_reads();
int register_reads_add(u32 low, u32 high);
std::span<const TraceRange> register_read_ranges();

// --- Called by the memory module ---
void store_trace_note(u32 index, u32 size, u32 value); // call before a store changes RAM
bool store_trace_wants(u32 index, u32 size);
extern bool g_register_trace;
void register_trace_note(u32 physical, u32 size, u32 value, bool is_write); // call before a write, or after a read
