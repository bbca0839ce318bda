// By this machines find out whether they still are the same, and if not, where they parted.
#pragma once

#include "runtime/include/cpu_state.h"

#include <vector>

struct NetplayDigestPart {
    const char* section; // of the state
    u32 part;            // of the section: the serial port's and the sound chip's come in several
    u32 crc;
};
// Call both where a state may be saved. The address at which the processor goes on doesn't count.
std::vector<NetplayDigestPart> netplay_digest_parts(const CPUState* cpu);
u32 netplay_digest(const CPUState* cpu);
