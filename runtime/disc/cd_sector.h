// Computes the parts of a raw data sector that follow from its position and its content: sync pattern, header, checksum and
// parity.
#pragma once

#include "common/types.h"
#include "runtime/include/console.h"

extern const u8 CD_SYNC[12];

// Writes the sync pattern, the disc time in BCD, and the mode. The disc time is 150 sectors ahead of the LBA.
void cd_write_header(u8* sector, u32 lba, u8 mode);

// Returns the EDC, which is a 32-bit CRC with its own polynomial.
u32 cd_edc(const u8* data, size_t length);

// Writes the P and Q parity of a sector in mode 1 or in mode 2 form 1, to bytes 2076 to 2351. All bytes before them have to be
// in place.
void cd_write_parity(u8* sector);
