// Who changed the guest's memory, and what it says to its devices. Recorded while armed.
//
// Watched memory costs only the stores into the blocks (256 bytes) that it lies in: those leave translated code, so that the
// record has all registers. Time passes for the guest as without.
#pragma once

#include "common/ring.h"

#include <span>

struct TraceRange {
    u32 low, high; // physical; the second is the first address behind it
    bool holds(u32 address, u32 size = 1) const { return address < high && address + size > low; }
    bool operator==(const TraceRange&) const = default;
};

struct AccessRecord {
    u64 cycle;
    u32 address; // physical
    u32 old;     // of memory: what stood there
    u32 value;
    u32 store_pc; // of the guest's latest store that took the bus: this one, unless it is a read
    u32 function; // translated BIOS function entered last
    u32 frame, i_stat, i_mask, status, epc;
    u32 gpr[32];
    u8 size;
    bool by_dma, in_exception;
};
enum : u32 { ACCESS_RECORDS = 262144 };

// --- Stores into watched memory ---
enum : u32 { STORE_RANGES = 64 };
int store_trace_add(u32 low, u32 high); // its place in the list; -1 when that is full, or not for main RAM
bool store_trace_remove(int place);
void store_trace_remove_all();
std::span<const TraceRange> store_trace_ranges();
Ring<AccessRecord>& store_trace();       // the latest ones
Ring<AccessRecord>& first_store_trace(); // the first ones, until it is full
// LOW-HIGH,... in hexadecimal. False when that can't be read, or is too much; nothing is added then.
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
bool register_trace_arm(); // does nothing while it is armed
Ring<AccessRecord>& register_writes();
// Of those in the ranges: at first the disc drive's and the interrupt controller's.
Ring<AccessRecord>& register_reads();
int register_reads_add(u32 low, u32 high);
std::span<const TraceRange> register_read_ranges();

// --- For memory ---
void store_trace_note(u32 index, u32 size, u32 value); // into RAM, before the bytes change
bool store_trace_wants(u32 index, u32 size);
extern bool g_register_trace;
void register_trace_note(u32 physical, u32 size, u32 value, bool is_write); // before a write, after a read
