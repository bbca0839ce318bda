// Digests by which the machines of a session check that they are still in the same state, and if not, find what differs.
#pragma once

#include "runtime/include/cpu_state.h"

#include <vector>

struct NetplayDigestPart {
    const char* section; // of the state
    u32 part;            // number within the section: the serial port's and the sound chip's sections have several parts
    u32 crc;
};
// Call both only where a state may be saved. The program counter isn't included.
std::vector<NetplayDigestPart> netplay_digest_parts(const CPUState* cpu);
u32 netplay_digest(const CPUState* cpu);
