// A resident pack keeps files of the disc in the host's memory, so that a plugin can serve the game's reads without the drive.
// The pack contains the files as mods have changed them, and data that the plugin derives from them. A pack is built once for
// each plan of mods, and cached in a folder (PSX_RESIDENT_CACHE) for later runs.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// --- What goes into a pack ---
struct PSXResidentSink;
struct PSXResidentFile {
    const char* path; // on the disc
    u32 is_stock;     // 1 if mods must not have changed the file
};
struct PSXResidentSpec {
    u32 struct_size = sizeof(PSXResidentSpec);
    // 0 or 1. The plugin decides what this and `option` mean. Different values need different packs.
    u32 kind = 0;
    const char* title; // name of the pack, for reports
    // Name of the derived data's format. If it changes, packs are built again.
    const char* format;
    const PSXResidentFile* files;
    u32 file_count;
    u32 option = 0;
    // Derives data from the files with psx_resident_emit. Returns 0 on failure. May be null.
    int (*derive)(PSXResidentSink* sink, void* user) = nullptr;
    void* user = nullptr;
    u64 largest = 0; // size limit in bytes; 0 for 1 GiB
    u32 keep = 0;    // number of packs to keep in the player's folder; 0 for 3
    u32 reserved = 0;
};

struct PSXResidentPack {
    struct File {
        u32 sector, size, rounded; // `rounded`: the size rounded up to whole sectors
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
    std::vector<u32> by_sector; // indexes of `files`, sorted by sector
    u32 modified = 0;           // number of files that differ from the original disc
};

// Loads a pack from the cache, or builds it. Returns null on failure; the status says why. The caller has to delete the pack.
PSXResidentPack* psx_resident_prepare(const PSXResidentSpec* spec);
// These functions may only be called while `derive` runs. The first one returns the pack with the files. The second one adds a
// piece of derived data, with two numbers and a key that identify it.
const PSXResidentPack* psx_resident_source(const PSXResidentSink* sink);
int psx_resident_emit(PSXResidentSink* sink, const u8* bytes, u32 size, u32 first, u32 second, const u8 key[16]);

// --- What is in a pack; 0 or null for what isn't there, and for a null pack ---
u32 psx_resident_file_count(const PSXResidentPack* pack);
const u8* psx_resident_file(const PSXResidentPack* pack, u32 file, u32* size, u32* rounded);
u32 psx_resident_file_lba(const PSXResidentPack* pack, u32 file);
u32 psx_resident_file_stock(const PSXResidentPack* pack, u32 file);
u32 psx_resident_modified_files(const PSXResidentPack* pack);
// Returns a pointer to the data from a sector on. Returns null unless a single file contains all `bytes` bytes.
const u8* psx_resident_find_lba(const PSXResidentPack* pack, u32 sector, u32 bytes, u32* file);
u32 psx_resident_derived_count(const PSXResidentPack* pack);
const u8* psx_resident_derived(const PSXResidentPack* pack, u32 index, u32* first, u32* second, u8 key[16], u32* size);
// Returns whether guest memory holds this part of a file.
int psx_resident_guest_ranges_match(const PSXResidentPack* pack, u32 file, u32 offset, u32 address, u32 size);

// --- Reports: a plugin notes each read of the game, and whether it served it ---
u32 psx_resident_record(const char* operation, int file, u32 sector, u32 bytes, u32 served); // returns `served`
std::string psx_resident_status_json();
std::string psx_resident_events_json(int first_frame, int last_frame, int most); // no upper limit if last_frame is negative
