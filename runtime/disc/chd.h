// Reads compressed disc images (CHD) with five functions. If the build option LIBCHDR is on, that library provides them.
// Otherwise, this module's own reader does. It supports version 5 with all its CD codecs, but no parent images.
#pragma once

#if defined(PSX_HAVE_LIBCHDR)

#include <libchdr/chd.h>

#else

#include "common/types.h"

constexpr u32 CDROM_TRACK_METADATA_TAG = 0x43485452;  // "CHTR"
constexpr u32 CDROM_TRACK_METADATA2_TAG = 0x43485432; // "CHT2"
constexpr int CHD_OPEN_READ = 1;

enum chd_error {
    CHDERR_NONE,
    CHDERR_FILE_NOT_FOUND,
    CHDERR_INVALID_FILE,
    CHDERR_INVALID_PARAMETER,
    CHDERR_UNSUPPORTED_VERSION, // version 3 or 4 of the format
    CHDERR_UNSUPPORTED_FORMAT,  // never returned by this reader
    CHDERR_REQUIRES_PARENT,
    CHDERR_INVALID_DATA,
    CHDERR_METADATA_NOT_FOUND,
    CHDERR_HUNK_OUT_OF_RANGE,
    CHDERR_READ_ERROR,
    CHDERR_DECOMPRESSION_ERROR,
};

struct chd_header {
    u32 version;
    u32 hunkbytes;
    u32 totalhunks;
    u64 logicalbytes;
};

struct chd_file;

// Opens an image. Checks everything in the file that later calls rely on.
chd_error chd_open(const char* path, int mode, chd_file* parent, chd_file** chd);
const chd_header* chd_get_header(chd_file* chd);
// Finds the `index`th entry with this tag, and copies at most `capacity` bytes of it. The last three arguments may be null.
chd_error chd_get_metadata(chd_file* chd, u32 tag, u32 index, void* output, u32 capacity, u32* length, u32* found_tag,
                           u8* flags);
// Unpacks one hunk, which has `hunkbytes` bytes.
chd_error chd_read(chd_file* chd, u32 hunk, void* buffer);
void chd_close(chd_file* chd);

#endif
