#include "runtime/mods/texture_banks.h"

#include "runtime/include/console.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/mod_video.h"
#include "runtime/render/features.h"

#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>

// --- Banks ---

namespace {

struct Bank {
    u16* pixels; // null if the bank isn't defined
    u32 width, height;
};
enum : u32 { BANKS = 65536, MOST_BYTES = 256 << 20 };
Bank s_banks[BANKS];
u32 s_bank_bytes;
void (*s_resolver)(u32 bank);
bool s_resolving, s_batching;

} // namespace

int psx_mod_texture_banks_supported() { return gr_features().textures && gr_features().textures->banks_supported(); }

int psx_mod_define_texture_bank(u32 id, u32 width, u32 height, const u16* pixels) {
    Bank& bank = s_banks[id % BANKS];
    if (id % BANKS == 0 || !pixels || width < 1 || width > 1024 || height < 1 || height > 512) return 0;
    const u32 bytes = width * height * u32(sizeof *pixels);
    if (bank.pixels) return width == bank.width && height == bank.height && !memcmp(pixels, bank.pixels, bytes);
    if (bytes > MOST_BYTES - s_bank_bytes) return 0;
    bank.pixels = static_cast<u16*>(malloc(bytes));
    if (!bank.pixels) return 0;
    memcpy(bank.pixels, pixels, bytes);
    bank.width = width;
    bank.height = height;
    s_bank_bytes += bytes;
    return 1;
}

void psx_mod_set_texture_bank_resolver(void (*resolver)(u32 bank)) { s_resolver = resolver; }
void psx_mod_set_texture_bank_batching(int on) { s_batching = on != 0; }

void mod_texture_banks_reset() {
    s_resolver = nullptr;
    s_batching = false;
}

const u16* mod_texture_bank_pixels(u32 id, int* width, int* height) {
    if (id % BANKS == 0 || !width || !height) return nullptr;
    const Bank& bank = s_banks[id % BANKS];
    if (!bank.pixels && s_resolver && !s_resolving) {
        s_resolving = true;
        s_resolver(id % BANKS);
        s_resolving = false;
    }
    *width = int(bank.width);
    *height = int(bank.height);
    return bank.pixels;
}

bool mod_texture_bank_batchable(u32 bank, int mask_check, u32 blend) {
    return s_batching && bank && !mask_check && (blend == 0 || blend == 1 || blend == 3);
}

// --- Triangles that use banks ---

namespace {

struct Arena {
    u32 start, size; // `start` is a physical address
};
Arena s_arenas[16];
u32 s_arena_count;

enum : u32 { PACKET_BYTES = 36, PRECISION_BYTES = 40, PRECISION_TAG = 0x48545031 };

// Returns whether the `bytes` bytes at `address` are all in the same arena.
bool is_in_arena(u32 address, u32 bytes) {
    for (u32 i = 0; i < s_arena_count; i++) {
        const u32 offset = physical_address(address) - s_arenas[i].start;
        if (offset < s_arenas[i].size && bytes <= s_arenas[i].size - offset) return true;
    }
    return false;
}

} // namespace

bool g_mod_texture_packets;

u32 psx_mod_alloc_texture_packet_memory(u32 size, u32 alignment) {
    if (s_arena_count == std::size(s_arenas) || size < PACKET_BYTES + 4) return 0;
    const u32 address = psx_mod_alloc_gpu_dma_memory(size, alignment);
    if (!address) return 0;
    s_arenas[s_arena_count++] = {physical_address(address), size};
    g_mod_texture_packets = g_mods_want_opengl = true;
    return address;
}

u32 mod_texture_packet_bank(u32 address, const u32* packet) {
    constexpr u32 SHADED_TEXTURED_TRIANGLE = 0x34 >> 2;
    if (packet[0] >> 26 != SHADED_TEXTURED_TRIANGLE || !is_in_arena(address, PACKET_BYTES)) return 0;
    return packet[6] >> 24 << 8 | packet[3] >> 24;
}

bool mod_texture_packet_precision(u32 address, float weights[3], float corners[6]) {
    if (!is_in_arena(address, PACKET_BYTES + PRECISION_BYTES)) return false;
    u32 at = address + PACKET_BYTES;
    if (psx_mod_read_word(at) != PRECISION_TAG) return false;
    const auto next = [&] { return std::bit_cast<float>(psx_mod_read_word(at += 4)); };
    for (int i = 0; i < 3; i++)
        if (weights[i] = next(); !(weights[i] > 0 && weights[i] <= 1)) return false;
    for (int i = 0; i < 6; i++)
        if (corners[i] = next(); !(std::fabs(corners[i]) <= 2048)) return false;
    return true;
}
