// Where guest time goes: samples of the guest's place at a fixed period. Costs nothing until it is installed.
#pragma once

#include "common/ring.h"

struct CycleSample {
    u64 cycle;
    u32 frame;
    u32 block;  // where the guest continued
    u32 fn;     // the function, as the dispatcher knows it
    u32 ra;     // return register
    u32 native; // `fn` again if that is translated overlay code; else 0
    u32 weight; // sample periods that it stands for
    u8 phase;   // 0 translated code, 1 interpreter
    u8 flags;   // 1 inside an interrupt's handler
};
enum : u32 { CYCLE_SAMPLES = 0x80000 };

// Returns the period: PSX_GCP_PERIOD, by default 4,096 cycles.
u32 guest_cycle_profile_install();
u32 guest_cycle_profile_period(); // 0 until then
Ring<CycleSample>& guest_cycle_profile();

// Writes the samples of these frames, first and last included, as a table. False: the file can't be written.
bool guest_cycle_profile_write_csv(const char* path, u64 first_frame, u64 last_frame, u64* count, u64* weight_sum);
