// The parts of a raw data sector that follow from its place and content: sync, header, checksum, parity.
#pragma once

#include "common/types.h"
#include "runtime/include/console.h"

extern const u8 CD_SYNC[12];

// Sync, disc time (150 sectors ahead of the LBA, in BCD) and mode.
void cd_write_header(u8* sector, u32 lba, u8 mode);

// The EDC, a 32-bit CRC with its own polynomial.
u32 cd_edc(const u8* data, size_t length);

// The P and Q parity of mode 1 and mode 2 form 1, bytes 2076 to 2351. Everything before has to be in place.
void cd_write_parity(u8* sector);
