// Shows where guest time goes, by taking samples of the guest's position at regular intervals. Costs nothing until it is
// installed.
#pragma once

#include "common/ring.h"

struct CycleSample {
    u64 cycle;
    u32 frame;
    u32 block;  // address at which the guest continued
    u32 fn;     // function that the guest was in, as in GuestPlace
    u32 ra;     // the return address register
    u32 native; // the same as `fn` if that is translated overlay code; otherwise 0
    u32 weight; // number of sample periods that this sample stands for
    u8 phase;   // 0: translated code, 1: interpreter
    u8 flags;   // 1: inside an interrupt handler
};
enum : u32 { CYCLE_SAMPLES = 0x80000 };

// Starts taking samples. Returns the number of cycles between them, which is PSX_GCP_PERIOD, or 4,096 by default. Returns 0 if
// memory is short.
u32 guest_cycle_profile_install();
u32 guest_cycle_profile_period(); // 0 before guest_cycle_profile_install
Ring<CycleSample>& guest_cycle_profile();

// Writes the samples from first_frame to last_frame to a file, as a table. Both frames are included. Returns false if the file
// can't be written.
bool guest_cycle_profile_write_csv(const char* path, u64 first_frame, u64 last_frame, u64* count, u64* weight_sum);
