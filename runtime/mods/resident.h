// Files of the disc as mods change it, and data that a plugin derives from them, kept in the host's memory so that the plugin
// can serve the game's reads without the drive. Such a pack is built once for each plan of mods, and cached in a folder
// (PSX_RESIDENT_CACHE) for later runs.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// --- What goes into a pack ---
struct PSXResidentSink;
struct PSXResidentFile {
    const char* path; // on the disc
    u32 is_stock;     // 1: it has to be unchanged
};
struct PSXResidentSpec {
    u32 struct_size = sizeof(PSXResidentSpec);
    u32 kind = 0;       // 0 or 1; this and `option` are the plugin's own, and other values need another pack
    const char* title;  // of the pack, for reports
    const char* format; // of the derived data: a new one needs new packs
    const PSXResidentFile* files;
    u32 file_count;
    u32 option = 0;
    int (*derive)(PSXResidentSink* sink, void* user) = nullptr; // calls psx_resident_emit; 0: it failed
    void* user = nullptr;
    u64 largest = 0; // bytes; 0: 1 GiB
    u32 keep = 0;    // packs in the player's folder; 0: 3
    u32 reserved = 0;
};

struct PSXResidentPack {
    struct File {
        u32 sector, size, rounded; // to whole sectors
        u32 is_stock, blob;
    };
    struct Derived {
        u32 first, second;
        u8 key[16];
        u32 blob;
    };
    struct Blob {
        u64 offset;
        u32 size;
        u8 sha256[32];
    };
    std::vector<u8> payload;
    std::vector<File> files; // in the order of PSXResidentSpec::files
    std::vector<Derived> derived;
    std::vector<Blob> blobs;
    std::vector<u32> by_sector; // indexes of `files`
    u32 modified = 0;           // files that aren't the stock disc's
};

// Null on failure: the status says why. The caller has to delete the pack.
PSXResidentPack* psx_resident_prepare(const PSXResidentSpec* spec);
// For `derive` while it runs. The first returns the files; the second adds a piece of derived data, with the numbers and the
// key that will identify it.
const PSXResidentPack* psx_resident_source(const PSXResidentSink* sink);
int psx_resident_emit(PSXResidentSink* sink, const u8* bytes, u32 size, u32 first, u32 second, const u8 key[16]);

// --- What is in a pack; 0 or null for what isn't there, and for a null pack ---
u32 psx_resident_file_count(const PSXResidentPack* pack);
const u8* psx_resident_file(const PSXResidentPack* pack, u32 file, u32* size, u32* rounded);
u32 psx_resident_file_lba(const PSXResidentPack* pack, u32 file);
u32 psx_resident_file_stock(const PSXResidentPack* pack, u32 file);
u32 psx_resident_modified_files(const PSXResidentPack* pack);
// Returns `bytes` bytes from a sector on, if one file has them all.
const u8* psx_resident_find_lba(const PSXResidentPack* pack, u32 sector, u32 bytes, u32* file);
u32 psx_resident_derived_count(const PSXResidentPack* pack);
const u8* psx_resident_derived(const PSXResidentPack* pack, u32 index, u32* first, u32* second, u8 key[16], u32* size);
// Whether guest memory holds that part of a file.
int psx_resident_guest_ranges_match(const PSXResidentPack* pack, u32 file, u32 offset, u32 address, u32 size);

// --- Reports: a plugin notes each read of the game, and whether it served it ---
u32 psx_resident_record(const char* operation, int file, u32 sector, u32 bytes, u32 served); // returns `served`
std::string psx_resident_status_json();
std::string psx_resident_events_json(int first_frame, int last_frame, int most); // last_frame below 0: no end
