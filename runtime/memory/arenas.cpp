// Guest memory that mods allocate. It is at addresses where the console has no memory. There are two arenas, and
// DMA can reach one of them.
#include "runtime/memory/arenas.h"
#include "runtime/memory/memory_local.h"

#include <bitset>
#include <cstdlib>
#include <cstring>

u64 g_render_pass_mod_pages;

namespace {

struct Arena {
    u8* bytes;
    u32 limit;
    u32 guest_base;
    u32 used; // the guest only sees the bytes below this
};

enum : u32 { MOD_LIMIT = 0x100000, GPU_DMA_LIMIT = 0x800000 };
u8 mod_memory[MOD_LIMIT];
u8 mod_gpu_dma_memory[GPU_DMA_LIMIT];
Arena s_mod = {mod_memory, MOD_LIMIT, 0x9F000000, 0};
Arena s_gpu_dma = {mod_gpu_dma_memory, GPU_DMA_LIMIT, 0x80800000, 0};

u32 allocate(Arena& arena, u32 size, u32 align) {
    if (align == 0) align = 1;
    if (size == 0 || align > 4096 || (align & (align - 1))) return 0;
    u32 offset = (arena.used + align - 1) & ~(align - 1);
    if (offset > arena.limit || size > arena.limit - offset) return 0;
    memset(arena.bytes + offset, 0, size);
    arena.used = offset + size;
    return arena.guest_base + offset;
}

u8* find(Arena& arena, u32 p, u32 size) {
    u32 offset = p - physical_address(arena.guest_base);
    return offset < arena.used && size <= arena.used - offset ? arena.bytes + offset : nullptr;
}

// --- Pages as they were before a render pass ---

constexpr u32 PAGE = 4096, PAGES = (MOD_LIMIT + GPU_DMA_LIMIT) / PAGE;

struct KeptPage {
    u8* at;
    u32 number;
    u8 bytes[PAGE];
};
KeptPage* s_kept;
u32 s_kept_count, s_kept_space;
std::bitset<PAGES> s_is_kept;

bool keep_page(Arena& arena, u32 page) {
    const u32 number = page + (&arena == &s_mod ? 0 : MOD_LIMIT / PAGE);
    if (s_is_kept[number]) return true;
    if (s_kept_count == s_kept_space) {
        const u32 space = s_kept_space ? 2 * s_kept_space : 64;
        void* grown = realloc(s_kept, space * sizeof *s_kept);
        if (!grown) return false;
        s_kept = (KeptPage*)grown;
        s_kept_space = space;
    }
    KeptPage& kept = s_kept[s_kept_count++];
    kept.at = arena.bytes + page * PAGE;
    kept.number = number;
    memcpy(kept.bytes, kept.at, PAGE);
    s_is_kept[number] = true;
    g_render_pass_mod_pages++;
    return true;
}

bool keep_range(Arena& arena, u32 offset, u32 size) {
    for (u32 page = offset / PAGE; size && page <= (offset + size - 1) / PAGE; page++)
        if (!keep_page(arena, page)) return false;
    return true;
}

struct SnapshotHeader {
    u32 version;
    u32 gpu_dma_limit;
    u32 mod_used;
    u32 gpu_dma_used;
};

SnapshotHeader current_header() { return {1, GPU_DMA_LIMIT, s_mod.used, s_gpu_dma.used}; }

} // namespace

u32 psx_mod_memory_alloc(u32 size, u32 align) { return allocate(s_mod, size, align); }
u32 psx_mod_gpu_dma_memory_alloc(u32 size, u32 align) { return allocate(s_gpu_dma, size, align); }

u8* mod_arena_at(u32 p, u32 size) { return find(s_mod, p, size); }
u8* gpu_dma_arena_at(u32 p, u32 size) { return find(s_gpu_dma, p, size); }

int psx_mod_gpu_dma_memory_contains(u32 address, u32 size) {
    return size > 0 && find(s_gpu_dma, physical_address(address), size) != nullptr;
}

u32 psx_gpu_packet_key(u32 address) {
    u32 p = address & 0x1FFFFFFC;
    return psx_mod_gpu_dma_memory_contains(p, 4) ? p : address & g_psx_ram_mask & 0x7FFFFF;
}

u32 psx_mod_gpu_dma_resolve_address(u32 address) { return psx_gpu_packet_key(address & 0xFFFFFC); }

u32 psx_mod_memory_snapshot_bytes() {
    u32 used = s_mod.used + s_gpu_dma.used;
    return used ? sizeof(SnapshotHeader) + used : 0;
}

u32 psx_mod_memory_layout_cookie() {
    if (!psx_mod_memory_snapshot_bytes()) return 0;
    return s_gpu_dma.used ^ (s_mod.used * 16777619u) ^ 0x4D4F4402;
}

void psx_mod_memory_snapshot_write(u8* out) {
    if (!psx_mod_memory_snapshot_bytes()) return;
    SnapshotHeader header = current_header();
    memcpy(out, &header, sizeof header);
    memcpy(out + sizeof header, s_mod.bytes, s_mod.used);
    memcpy(out + sizeof header + s_mod.used, s_gpu_dma.bytes, s_gpu_dma.used);
}

bool psx_mod_memory_snapshot_validate(const u8* data, u32 size) {
    SnapshotHeader header = current_header();
    return size >= sizeof header && size == psx_mod_memory_snapshot_bytes() && memcmp(data, &header, sizeof header) == 0;
}

bool psx_mod_memory_snapshot_read(const u8* data, u32 size) {
    if (!psx_mod_memory_snapshot_validate(data, size)) return false;
    if (g_memory_guard && !(keep_range(s_mod, 0, s_mod.used) && keep_range(s_gpu_dma, 0, s_gpu_dma.used))) return false;
    data += sizeof(SnapshotHeader);
    memcpy(s_mod.bytes, data, s_mod.used);
    memcpy(s_gpu_dma.bytes, data + s_mod.used, s_gpu_dma.used);
    return true;
}

bool render_pass_mod_arenas_journal(u32 physical, u32 size) {
    for (Arena* arena : {&s_mod, &s_gpu_dma})
        if (const u8* at = find(*arena, physical, size)) return keep_range(*arena, u32(at - arena->bytes), size);
    return false;
}

void render_pass_mod_arenas_rollback() {
    for (; s_kept_count; s_kept_count--) {
        const KeptPage& kept = s_kept[s_kept_count - 1];
        memcpy(kept.at, kept.bytes, PAGE);
        s_is_kept[kept.number] = false;
    }
}
