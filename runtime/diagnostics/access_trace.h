// Stores into the guest's memory, and accesses to device registers. Recorded while armed.
//
// Watching memory only slows down stores into the same blocks of 256 bytes: those leave translated code, so that the record has
// all registers. Guest time isn't affected.
#pragma once

#include "common/ring.h"

#include <span>

struct TraceRange {
    u32 low, high; // physical; `high` is exclusive
    bool holds(u32 address, u32 size = 1) const { return address < high && address + size > low; }
    bool operator==(const TraceRange&) const = default;
};

struct AccessRecord {
    u64 cycle;
    u32 address; // physical
    u32 old;     // previous value, of memory only
    u32 value;
    u32 store_pc; // of the guest's latest store that went through the bus: this one, unless it is a read
    u32 function; // that the guest was in, as in GuestPlace
    u32 frame, i_stat, i_mask, status, epc;
    u32 gpr[32];
    u8 size;
    bool by_dma, in_exception;
};
enum : u32 { ACCESS_RECORDS = 262144 };

// --- Stores into watched memory ---
enum : u32 { STORE_RANGES = 64 };
int store_trace_add(u32 low, u32 high); // returns its index; -1: the list is full, or it isn't main RAM
bool store_trace_remove(int place);
void store_trace_remove_all();
std::span<const TraceRange> store_trace_ranges();
Ring<AccessRecord>& store_trace();       // the latest ones
Ring<AccessRecord>& first_store_trace(); // the first ones, until it is full
// Adds ranges given as LOW-HIGH,... in hexadecimal. False: invalid, or too many; nothing is added then.
bool store_trace_add_list(const char* text);

// --- All stores to main RAM: everything runs slower ---
struct StoreRecord {
    u64 cycle;
    u32 address, value, store_pc, frame;
    u8 size;
};
enum : u32 { STORE_RECORDS = 1 << 22 };
bool all_stores_arm(bool on);
Ring<StoreRecord>& all_stores();

// --- Device registers ---
enum : u32 { READ_RANGES = 8 };
bool register_trace_arm(); // does nothing if already armed
Ring<AccessRecord>& register_writes();
// Reads in the ranges below; by default the disc drive's and the interrupt controller's registers.
Ring<AccessRecord>& register_reads();
int register_reads_add(u32 low, u32 high);
std::span<const TraceRange> register_read_ranges();

// --- Called by the memory module ---
void store_trace_note(u32 index, u32 size, u32 value); // into RAM, before the bytes change
bool store_trace_wants(u32 index, u32 size);
extern bool g_register_trace;
void register_trace_note(u32 physical, u32 size, u32 value, bool is_write); // before a write, after a read
