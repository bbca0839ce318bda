// Decodes guest addresses: finds the memory or the device behind an address, and reads or writes it.
#include "runtime/memory/memory_local.h"

#include "common/bytes.h"
#include "platform/memory.h"
#include "runtime/core/icache.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/changed_program.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/compat_guards.h"
#include "runtime/memory/text_memory.h"
#include "runtime/precision/precision.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

alignas(4096) u8 ram[RAM_BYTES_MAX];
u8 g_psx_scratchpad[SCRATCHPAD_BYTES];
u8 bios_rom[BIOS_ROM_BYTES];

u8* g_psx_ram = ram;
u32 g_psx_ram_mask = 0x1FFFFF;
u32 g_psx_ram_size = 0x200000;
u32 g_psx_slow_access;
u8 g_psx_block_watch[WATCH_BLOCKS];
u32 g_debug_last_store_pc;
int g_host_store_depth, g_dma_exec_depth;
int (*g_psx_store_callback)(u32 address, u32 value, u32 size);
const MemoryGuard* g_memory_guard;

u64 g_kseg2_ignored_reads, g_kseg2_ignored_writes;
u64 g_guest_store_count;
u8* g_guest_changed_word;

static const u32* s_status_register;
static u32 s_bios_checksum;
static int s_want_8mb;

enum : u32 { CACHE_CONTROL = 0xFFFE0130, KSEG2 = 0xC0000000 };

// --- Start-up ---

static void read_bios(const char* path) {
    FILE* file = fopen(path, "rb");
    if (!file) {
        fprintf(stderr, "FATAL: cannot open BIOS file: %s\n", path);
        exit(1);
    }
    size_t got = fread(bios_rom, 1, BIOS_ROM_BYTES, file);
    fclose(file);
    if (got < BIOS_ROM_BYTES) {
        fprintf(stderr, "FATAL: BIOS file %s is %zu bytes (expected %d)\n", path, got, BIOS_ROM_BYTES);
        exit(1);
    }
    s_bios_checksum = 0;
    for (u32 i = 0; i < BIOS_ROM_BYTES; i += 4) s_bios_checksum += load_le32(bios_rom + i);
}

void memory_init(const char* bios_path) {
    psx_ram_apply_size_request();
    clear_pages(ram);
    memset(g_psx_scratchpad, 0, sizeof g_psx_scratchpad);
    text_memory_clear();
    changed_program_forget();
    g_memory_control = {};
    dirty_ram_reset_for_boot();
    psx_kernel_bless_reset_for_boot();
    read_bios(bios_path);
}

void memory_set_sr_ptr(const u32* status_register) { s_status_register = status_register; }
u32 memory_get_sr() { return s_status_register ? *s_status_register : 0; }
u32 memory_get_bios_checksum() { return s_bios_checksum; }

int psx_mod_set_main_ram_8mb(int on) {
    s_want_8mb = on != 0;
    return 1;
}
void psx_ram_reset_size_request() { s_want_8mb = 0; }
void psx_ram_apply_size_request() {
    const u32 before = g_psx_ram_size;
    g_psx_ram_size = s_want_8mb ? 0x800000 : 0x200000;
    g_psx_ram_mask = g_psx_ram_size - 1;
    if (g_psx_ram_size > before) memset(ram + before, 0, g_psx_ram_size - before); // an earlier machine may have written there
}
int psx_ram_8mb_active() { return g_psx_ram_size > 0x200000; }
u32 memory_get_ram_bytes() { return g_psx_ram_size; }

u8* memory_get_ram_ptr() { return ram; }
u8* memory_get_scratchpad_ptr() { return g_psx_scratchpad; }
const u8* memory_get_bios_ptr() { return bios_rom; }
void memory_clear_low_boot_scratch() { memset(ram, 0, 16); }

// --- Reads ---

template <typename T> static T load(const u8* from) {
    T value;
    memcpy(&value, from, sizeof value);
    return value;
}

template <typename T> static u32 read_guest(u32 address) {
    if (address >= KSEG2) {
        if (address == CACHE_CONTROL) return (T)g_memory_control.cache;
        g_kseg2_ignored_reads++;
        return 0;
    }
    if (!(address & NOT_MAIN_RAM)) return load<T>(ram + (address & g_psx_ram_mask));
    u32 p = physical_address(address);
    if (p < 0x1000000) {
        const u8* at = gpu_dma_arena_at(p, sizeof(T));
        return at ? load<T>(at) : 0;
    }
    if (p < 0x1F000000) return 0;
    if (p < 0x1F800000) {
        const u8* at = mod_arena_at(p, sizeof(T));
        if (!at) at = text_memory_at(p, sizeof(T));
        return at ? load<T>(at) : (T)~0u;
    }
    if (p < 0x1F800000 + SCRATCHPAD_BYTES) return load<T>(g_psx_scratchpad + (p & (SCRATCHPAD_BYTES - sizeof(T))));
    if (p >= 0x1F801000 && p < 0x1F804000) {
        const bool allowed = !g_memory_guard || g_memory_guard->may_read(p, sizeof(T));
        return allowed ? io_read(p, sizeof(T)) : 0;
    }
    if (p >= 0x1FC00000 && p < 0x1FC80000) return load<T>(bios_rom + (p & (BIOS_ROM_BYTES - sizeof(T))));
    return 0;
}

u32 psx_read_word(u32 address) { return read_guest<u32>(address); }
u32 psx_read_half(u32 address) { return read_guest<u16>(address); }
u32 psx_read_byte(u32 address) { return read_guest<u8>(address); }
u32 psx_guest_read_word(u32 address) { return read_guest<u32>(address); }
u32 psx_guest_read_half(u32 address) { return read_guest<u16>(address); }
u32 psx_guest_read_byte(u32 address) { return read_guest<u8>(address); }

int psx_peek_word(u32 address, u32* out) {
    u32 p = physical_address(address);
    if ((address & 3) || address >= KSEG2) return 0;
    if (!(address & NOT_MAIN_RAM)) {
        *out = load<u32>(ram + (p & g_psx_ram_mask));
    } else if (p >= 0x1F800000 && p < 0x1F800000 + SCRATCHPAD_BYTES) {
        *out = load<u32>(g_psx_scratchpad + (p & 0x3FF));
    } else if (p >= 0x1FC00000 && p < 0x1FC80000) {
        *out = load<u32>(bios_rom + (p & 0x7FFFF));
    } else {
        return 0;
    }
    return 1;
}

static bool is_scratchpad(u32 p) { return p >= 0x1F800000 && p < 0x1F800000 + SCRATCHPAD_BYTES; }

int psx_peek_code(u32 address, u32* out) { return !is_scratchpad(physical_address(address)) && psx_peek_word(address, out); }

int memory_read_quietly(u32 address, u32 size, u32* value) {
    u32 p = physical_address(address);
    if (address >= KSEG2 || (address & (size - 1))) return 0;
    if (p >= 0x1F801000 && p < 0x1F804000) return !g_memory_guard && io_read_quietly(p, size, value);
    if (!is_scratchpad(p) && (p < 0x1FC00000 || p >= 0x1FC80000)) return 0;
    *value = 0;
    memcpy(value, is_scratchpad(p) ? g_psx_scratchpad + (p & 0x3FF) : bios_rom + (p & 0x7FFFF), size);
    return 1;
}

int memory_write_quietly(u32 address, u32 size, u32 value) {
    if (address >= KSEG2 || (address & (size - 1)) || !is_scratchpad(physical_address(address))) return 0;
    memcpy(g_psx_scratchpad + (address & 0x3FF), &value, size);
    return 1;
}

// --- Writes ---

// Returns whether a store goes to the processor's cache instead of memory. This is the case while the guest has its cache
// isolated. If the scratchpad is mapped over the cache, the store also reaches the scratchpad. DMA and the host don't write
// through the processor's cache.
static bool store_goes_to_cache() { return (memory_get_sr() & SR_ISOLATE_CACHE) && !g_dma_exec_depth && !g_host_store_depth; }

template <typename T> static void store_into_cache(u32 address, T value) {
    g_guest_store_count++;
    psx_icache_isc_store(g_memory_control.cache, address, value);
    if ((g_memory_control.cache & 0x81) != 0x80) return;
    for (u32 i = 0; i < sizeof(T); i++) g_psx_scratchpad[(address + i) & 0x3FF] = (u8)(value >> (8 * i));
}

template <typename T> static void store(u8* to, T value) {
    if (load<T>(to) != value) {
        g_guest_store_count++;
        g_guest_changed_word = sizeof(T) == 4 ? to : nullptr;
    }
    memcpy(to, &value, sizeof value);
}

template <typename T> static void store_ram(u32 index, T value) {
    if (sizeof(T) == 4 && index < 0x10000 && compat_guard_drops_store(index, value)) return;
    if (g_psx_block_watch[index >> WATCH_SHIFT]) code_tracking_note_store(index, sizeof(T), value);
    store(ram + index, value);
}

template <typename T> static void write_guest(u32 address, T value) {
    if ((g_psx_slow_access & SLOW_STORE_CALLBACK) && !g_host_store_depth) g_psx_store_callback(address, value, sizeof value);
    if (g_pgxp_active && (g_host_store_depth || g_dma_exec_depth)) pgxp_invalidate_word(address);
    if (store_goes_to_cache()) return store_into_cache(address, value);
    if (g_memory_guard && (address >= KSEG2 || (address & NOT_MAIN_RAM)) &&
        !g_memory_guard->may_store(address, value, sizeof value))
        return;
    if (address >= KSEG2) {
        if (address == CACHE_CONTROL) {
            if (sizeof(T) == 4) g_memory_control.cache = value;
            g_guest_store_count++;
        } else {
            g_kseg2_ignored_writes++;
        }
        return;
    }
    if (!(address & NOT_MAIN_RAM)) return store_ram<T>(address & g_psx_ram_mask, value);
    u32 p = physical_address(address);
    if (p < 0x1000000) {
        if (u8* at = gpu_dma_arena_at(p, sizeof(T))) store(at, value);
    } else if (p >= 0x1F000000 && p < 0x1F800000) {
        if (u8* at = mod_arena_at(p, sizeof(T))) store(at, value);
    } else if (p >= 0x1F800000 && p < 0x1F800000 + SCRATCHPAD_BYTES) {
        store(g_psx_scratchpad + (p & (SCRATCHPAD_BYTES - sizeof(T))), value);
    } else if (p >= 0x1F801000 && p < 0x1F804000) {
        io_write(p, sizeof(T), value);
    }
}

void psx_write_word(u32 address, u32 value) { write_guest<u32>(address, value); }
void psx_write_half(u32 address, u32 value) { write_guest<u16>(address, (u16)value); }
void psx_write_byte(u32 address, u32 value) { write_guest<u8>(address, (u8)value); }

void psx_host_write_word(u32 address, u32 value) {
    g_host_store_depth++;
    psx_write_word(address, value);
    g_host_store_depth--;
}
void psx_host_write_half(u32 address, u32 value) {
    g_host_store_depth++;
    psx_write_half(address, value);
    g_host_store_depth--;
}
void psx_host_write_byte(u32 address, u32 value) {
    g_host_store_depth++;
    psx_write_byte(address, value);
    g_host_store_depth--;
}

void psx_host_write_block(u32 address, const void* data, u32 size) {
    const u8* bytes = (const u8*)data;
    while (size && (address & 3)) psx_host_write_byte(address++, *bytes++), size--;
    for (; size >= 4; size -= 4, address += 4, bytes += 4) psx_host_write_word(address, load_le32(bytes));
    while (size--) psx_host_write_byte(address++, *bytes++);
}
