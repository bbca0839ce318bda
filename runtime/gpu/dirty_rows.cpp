#include "runtime/gpu/dirty_rows.h"

#include "platform/environment.h"
#include "runtime/gpu/gpu.h"
#include "runtime/render/backend.h"

#include <bit>
#include <cstring>

bool g_psx_vram_dirty_tracking;

static u64 s_rows[VRAM_H / 64];
static bool s_all = true;

static void set_all(bool dirty) {
    s_all = dirty;
    std::memset(s_rows, dirty ? 0xFF : 0, sizeof s_rows);
}

void gpu_vram_dirty_set_tracking(int on) {
    gr_finish();
    g_psx_vram_dirty_tracking = on != 0;
    set_all(g_psx_vram_dirty_tracking);
}

int gpu_vram_dirty_tracking() { return g_psx_vram_dirty_tracking; }

void gpu_vram_dirty_mark_row_impl(u32 row) { s_rows[row % VRAM_H / 64] |= u64(1) << (row % 64); }

void gpu_vram_dirty_mark_rows(i32 first, i32 count) {
    if (!g_psx_vram_dirty_tracking || count <= 0) return;
    if (count >= VRAM_H) return set_all(true);
    for (i32 i = 0; i < count; i++) gpu_vram_dirty_mark_row_impl(u32(first + i));
}

void gpu_vram_dirty_mark_rect(i32, i32 y, i32 w, i32 h) {
    if (w > 0) gpu_vram_dirty_mark_rows(y, h);
}

void gpu_vram_dirty_mark_all() { gpu_vram_dirty_mark_rows(0, VRAM_H); }

void gpu_vram_dirty_clear() {
    if (g_psx_vram_dirty_tracking) set_all(false);
}

u32 gpu_vram_dirty_row_count() {
    if (!g_psx_vram_dirty_tracking || s_all) return VRAM_H;
    u32 count = 0;
    for (u64 rows : s_rows) count += u32(std::popcount(rows));
    return count;
}

int gpu_vram_dirty_any() { return gpu_vram_dirty_row_count() != 0; }

const u64* gpu_vram_dirty_mask() { return s_rows; }

int gpu_vram_dirty_verify_enabled() {
    static const int s_verify = env_on("PSX_NET_VRAM_DIRTY_VERIFY");
    return s_verify;
}
