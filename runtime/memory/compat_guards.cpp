#include "runtime/memory/compat_guards.h"

#include "common/bytes.h"
#include "platform/environment.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/game_start.h"
#include "runtime/core/traps.h"
#include "runtime/include/bios_backend.h"
#include "runtime/memory/memory_local.h"

#include <algorithm>
#include <iterator>

namespace {

enum : u32 {
    KERNEL_BYTES = 0x10000,
    SCPH1001_CRC = 0x37157331,
    // Offsets between the RAM and ROM addresses of SCPH1001's kernel and shell.
    KERNEL_TO_ROM = 0xFB00,
    SHELL_FROM_ROM = 0x18000,
    SCPH1001_LOW_VECTOR_STORE = 0xF00,
    SCPH1001_CARD_EVENT_STORE = 0x1CE4,
    SHELL_GPU_STORE = 0x80050B1C,
};

// Instructions in SCPH1001's shell that store through a null pointer.
const u32 SHELL_NULL_STORES[] = {0x80056EB4, 0x800585E4, 0x80058788, 0x80059C50};

bool same_word_in_rom(u32 ram_index, u32 rom_offset) {
    return psx_bios_image.crc32 == SCPH1001_CRC && load_le32(ram + ram_index) == load_le32(bios_rom + rom_offset);
}

bool is_in_shell(u32 pc) {
    const u32 code = pc & 0x1FFFFF;
    return same_word_in_rom(code, code - SHELL_FROM_ROM);
}

bool null_store(u32 pc) { return std::ranges::find(SHELL_NULL_STORES, pc) != std::end(SHELL_NULL_STORES) && is_in_shell(pc); }

bool protects_card_events() {
    static const bool enabled = env_is_1("PSX_ORLEN_CARD_EVCB_PROTECT");
    return enabled;
}

// Returns whether the store would change a card event from "delivered" back to "waiting", although software may still
// be looking for that event.
bool resets_delivered_card_event(u32 index, u32 value) {
    if (!protects_card_events() || value != 0x2000 || index < 4) return false;
    if (g_debug_last_store_pc != SCPH1001_CARD_EVENT_STORE) return false;
    if (!same_word_in_rom(SCPH1001_CARD_EVENT_STORE, SCPH1001_CARD_EVENT_STORE + KERNEL_TO_ROM)) return false;
    u32 spec = load_le32(ram + index + 4);
    return load_le32(ram + index) == 0x4000 && load_le32(ram + index - 4) == 0xF0000011 &&
           load_le32(ram + index + 8) == 0x2000 &&
           (spec == 0x4 || spec == 0x100 || spec == 0x200 || spec == 0x2000 || spec == 0x8000);
}

} // namespace

void compat_guards_watch(bool on) {
    u32 end = 1 << WATCH_SHIFT;
    if (protects_card_events()) end = KERNEL_BYTES; // card events can be anywhere in the kernel's memory
    for (u32 block = 0; block < end >> WATCH_SHIFT; block++) {
        u8& watch = g_psx_block_watch[block];
        watch = u8(on ? watch | WATCH_GUARDED : watch & ~WATCH_GUARDED);
    }
}

bool compat_guard_drops_store(u32 index, u32 value) {
    if (!game_has_started()) return false;
    u32 pc = g_debug_last_store_pc;
    if (index <= 0xF && pc == SCPH1001_LOW_VECTOR_STORE && same_word_in_rom(pc, pc + KERNEL_TO_ROM)) return true;
    if (index == 0 && null_store(pc)) return true;
    return resets_delivered_card_event(index, value);
}

u32 compat_shell_word_source() {
    enum : u32 { A0 = 4 }; // register that points to the next word
    if (g_debug_last_store_pc != SHELL_GPU_STORE || !debug_cpu_ptr || !is_in_shell(SHELL_GPU_STORE)) return 0;
    return psx_gpu_packet_key(debug_cpu_ptr->gpr[A0] - 4);
}
