// Files of the disc as mods change it, and what a plugin makes of them, kept in the host's memory so that the plugin can
// serve the game's reads without the drive. Such a pack is built once for each plan of mods and found again in a folder of
// the player's (PSX_RESIDENT_CACHE) on later runs.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// --- What goes into a pack ---
struct PSXResidentSink;
struct PSXResidentFile {
    const char* path; // on the disc
    u32 is_stock;     // 1: nobody may have changed it
};
struct PSXResidentSpec {
    u32 struct_size = sizeof(PSXResidentSpec);
    u32 kind = 0;       // 0 or 1, and an option: the plugin's own; packs with other values are others
    const char* title;  // of what it is, for reports
    const char* format; // of what is derived: a new one makes new packs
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
    std::vector<File> files; // as they were listed
    std::vector<Derived> derived;
    std::vector<Blob> blobs;
    std::vector<u32> by_sector; // files
    u32 modified = 0;           // files that aren't the stock disc's
};

// Null when it can't be done: the status says why. The caller's to delete.
PSXResidentPack* psx_resident_prepare(const PSXResidentSpec* spec);
// For `derive`, while it runs: the files so far, and one thing more with what the plugin will know it by.
const PSXResidentPack* psx_resident_source(const PSXResidentSink* sink);
int psx_resident_emit(PSXResidentSink* sink, const u8* bytes, u32 size, u32 first, u32 second, const u8 key[16]);

// --- What is in a pack; 0 or null for what isn't there, and for a null pack ---
u32 psx_resident_file_count(const PSXResidentPack* pack);
const u8* psx_resident_file(const PSXResidentPack* pack, u32 file, u32* size, u32* rounded);
u32 psx_resident_file_lba(const PSXResidentPack* pack, u32 file);
u32 psx_resident_file_stock(const PSXResidentPack* pack, u32 file);
u32 psx_resident_modified_files(const PSXResidentPack* pack);
// So many bytes from a sector on, if one file has them.
const u8* psx_resident_find_lba(const PSXResidentPack* pack, u32 sector, u32 bytes, u32* file);
u32 psx_resident_derived_count(const PSXResidentPack* pack);
const u8* psx_resident_derived(const PSXResidentPack* pack, u32 index, u32* first, u32* second, u8 key[16], u32* size);
// Whether a part of a file lies in guest memory.
int psx_resident_guest_ranges_match(const PSXResidentPack* pack, u32 file, u32 offset, u32 address, u32 size);

// --- Reports: a plugin notes each read of the game, and whether it served it ---
u32 psx_resident_record(const char* operation, int file, u32 sector, u32 bytes, u32 served); // returns `served`
std::string psx_resident_status_json();
std::string psx_resident_events_json(int first_frame, int last_frame, int most); // last_frame below 0: no end
