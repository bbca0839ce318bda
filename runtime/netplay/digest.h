// Checksums of the machine's state. The machines of a session compare them to check that they are still in the same state, and
// to find out what differs if they aren't.
#pragma once

#include "runtime/include/cpu_state.h"

#include <vector>

struct NetplayDigestPart {
    const char* section; // name of the state's section
    // Number of the part within its section. Only the sections of the serial port and the sound chip have several parts.
    u32 part;
    u32 crc;
};
// Checksum of what changes the game without being in the machine's state: its program, game.toml and translations. The digests
// contain it, so that a session notices such differences at its start.
inline u32 g_netplay_game_checksum;

// Return the checksums of all parts, or a single one of the whole state. The program counter is left out. Call these functions
// only where a state may be saved.
std::vector<NetplayDigestPart> netplay_digest_parts(const CPUState* cpu);
u32 netplay_digest(const CPUState* cpu);
