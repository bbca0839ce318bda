/* The part of plugin_api.h that keeps files of the disc in the host's memory, so that a plugin can serve the game's reads without
 * the drive. Valid C.
 *
 * A resident pack contains the files as mods have changed them, and data that the plugin derives from them. A pack is built once
 * for each plan of mods, and cached in a folder (PSX_RESIDENT_CACHE) for later runs. */
#ifndef RUNTIME_PLUGIN_RESIDENT_H
#define RUNTIME_PLUGIN_RESIDENT_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- What goes into a pack --- */
typedef struct PSXResidentPack PSXResidentPack;
typedef struct PSXResidentSink PSXResidentSink;
typedef struct PSXResidentFile {
    const char* path; /* on the disc */
    u32 is_stock;     /* 1 if mods must not have changed the file */
} PSXResidentFile;
/* Members that aren't mentioned as required may be 0. */
typedef struct PSXResidentSpec {
    u32 struct_size; /* required: sizeof(PSXResidentSpec) */
    /* 0 or 1. The plugin decides what this and `option` mean. Different values need different packs. */
    u32 kind;
    const char* title; /* required: name of the pack, for reports */
    /* Required: name of the derived data's format. If it changes, packs are built again. */
    const char* format;
    const PSXResidentFile* files; /* required */
    u32 file_count;               /* required */
    u32 option;
    /* Derives data from the files with psx_resident_emit. Returns 0 on failure. */
    int (*derive)(PSXResidentSink* sink, void* user);
    void* user;
    u64 largest; /* size limit in bytes; 0 for 1 GiB */
    u32 keep;    /* number of packs to keep in the player's folder; 0 for 3 */
    u32 reserved;
} PSXResidentSpec;

/* Loads a pack from the cache, or builds it. Returns null on failure; the debug command resident_status says why. */
PSXResidentPack* psx_resident_prepare(const PSXResidentSpec* spec);
void psx_resident_release(PSXResidentPack* pack); /* does nothing for null */
/* These functions may only be called while `derive` runs. The first one returns the pack with the files. The second one adds a
 * piece of derived data, with two numbers and a key that identify it. */
const PSXResidentPack* psx_resident_source(const PSXResidentSink* sink);
int psx_resident_emit(PSXResidentSink* sink, const u8* bytes, u32 size, u32 first, u32 second, const u8 key[16]);

/* --- What is in a pack; 0 or null for what isn't there, and for a null pack. Files are in the order of PSXResidentSpec --- */
u32 psx_resident_file_count(const PSXResidentPack* pack);
/* Returns the file's bytes. `rounded` receives the size rounded up to whole sectors. Both sizes may be null. */
const u8* psx_resident_file(const PSXResidentPack* pack, u32 file, u32* size, u32* rounded);
u32 psx_resident_file_lba(const PSXResidentPack* pack, u32 file);
u32 psx_resident_file_stock(const PSXResidentPack* pack, u32 file);
u32 psx_resident_modified_files(const PSXResidentPack* pack); /* number of files that differ from the original disc */
/* Returns a pointer to the data from a sector on. Returns null unless a single file contains all `bytes` bytes. */
const u8* psx_resident_find_lba(const PSXResidentPack* pack, u32 sector, u32 bytes, u32* file);
u32 psx_resident_derived_count(const PSXResidentPack* pack);
const u8* psx_resident_derived(const PSXResidentPack* pack, u32 index, u32* first, u32* second, u8 key[16], u32* size);
/* Returns whether guest memory holds this part of a file. */
int psx_resident_guest_ranges_match(const PSXResidentPack* pack, u32 file, u32 offset, u32 address, u32 size);

/* Notes one of the game's reads for the debug command resident_events, and whether the plugin served it. Returns `served`. */
u32 psx_resident_record(const char* operation, int file, u32 sector, u32 bytes, u32 served);

#ifdef __cplusplus
}
#endif

#endif
