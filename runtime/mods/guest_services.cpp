// Services for plugins that act on the machine: calling guest functions, and filling main memory, sound
// memory and video memory.
#include "runtime/core/cycle_windows.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/devices/spu/spu_private_voices.h"
#include "runtime/gpu/gpu.h"
#include "runtime/include/bios_backend.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <cstring>

using PSXTovelV4::changes_guest, PSXTovelV4::plugin_is_read_only;

static bool is_in_ram(u32 address, u64 length) {
    const u32 physical = physical_address(address);
    return address <= 0xBFFFFFFF && physical < g_psx_ram_size && length <= g_psx_ram_size - physical;
}

// --- Calls ---

enum : u32 { V0 = 2, A0 = 4, RA = 31 };

static u32 call(CPUState* cpu, u32 function, u32 return_address, const u32 (&arguments)[4]) {
    u32 registers[32];
    std::copy_n(cpu->gpr, 32, registers);
    const u32 pc = cpu->pc, hi = cpu->hi, lo = cpu->lo;
    std::copy_n(arguments, 4, cpu->gpr + A0);
    cpu->gpr[RA] = return_address;
    psx_snapshot_host_call_begin();
    psx_dispatch_call(cpu, function, return_address);
    psx_snapshot_host_call_end();
    const u32 result = cpu->gpr[V0];
    std::copy_n(registers, 32, cpu->gpr);
    cpu->pc = pc;
    cpu->hi = hi;
    cpu->lo = lo;
    return result;
}

u32 psx_mod_call_guest(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3) {
    return changes_guest([&] { return cpu ? call(cpu, function, return_address, {a0, a1, a2, a3}) : 0; });
}

u32 psx_mod_call_guest_uncharged_counted(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3,
                                         u64 budget, int* aborted, u64* counted) {
    if (aborted) *aborted = 0;
    if (counted) *counted = 0;
    if (!cpu || plugin_is_read_only()) return 0;
    const CPUState before = *cpu; // to restore the latencies
    PsxCycleWindowSave window;
    const bool opened = psx_cycle_uncharged_begin(&window, budget);
    const u32 result = call(cpu, function, return_address, {a0, a1, a2, a3});
    if (!opened) return result; // another window was open already
    if (counted) *counted = psx_cycle_uncharged_counted();
    if (!psx_cycle_uncharged_end(&window)) {
        if (aborted) *aborted = 1;
        return result;
    }
    cpu->muldiv_ready_cycle = before.muldiv_ready_cycle;
    cpu->gte_ready_cycle = before.gte_ready_cycle;
    std::ranges::copy(before.load_ready, cpu->load_ready);
    cpu->load_cur = before.load_cur;
    cpu->load_last = before.load_last;
    cpu->load_pending = before.load_pending;
    cpu->load_latency = before.load_latency;
    return result;
}

u32 psx_mod_call_guest_uncharged(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3, u64 budget,
                                 int* aborted) {
    return psx_mod_call_guest_uncharged_counted(cpu, function, return_address, a0, a1, a2, a3, budget, aborted, nullptr);
}

// --- Memory ---

int psx_mod_host_write_ram(u32 address, const u8* bytes, u32 length) {
    if ((length && !bytes) || !is_in_ram(address, length) || plugin_is_read_only()) return 0;
    psx_host_write_block(address, bytes, length);
    return 1;
}

int psx_mod_dma_write_ram(u32 address, const u8* bytes, u32 length, i32 lba) {
    return changes_guest([&] { return dma_host_cdrom_write(address, bytes, length, lba); });
}

// --- Sound ---

int psx_mod_spu_sample_bank(int bank, const u8* data, u32 length) {
    return changes_guest([&] { return spu_register_sample_bank(bank, data, length); });
}
int psx_mod_spu_bind_voice_bank(int voice, int bank) {
    return changes_guest([&] { return spu_bind_next_voice_bank(voice, bank); });
}
int psx_mod_spu_private_voice_play(int voice, int bank, const SpuPrivateRegs* regs, int mode) {
    return changes_guest([&] { return spu_private_voice_play(voice, bank, regs, mode); });
}
void psx_mod_spu_private_voice_stop(u32 voices) {
    changes_guest([&] { spu_private_voice_stop(voices); });
}
int psx_mod_spu_private_voice_volume(int voice, u16 left, u16 right) {
    return changes_guest([&] { return spu_private_voice_volume(voice, left, right); });
}
u32 psx_mod_spu_private_voice_active() { return spu_private_voice_active(); }

int psx_mod_spu_upload(u32 spu_address, u32 address, u32 length, int restore) {
    enum : u32 { TRANSFER_ADDRESS = 0x1F801DA6, CONTROL = 0x1F801DAA, UNIT = 8 };
    enum : u16 { TRANSFER_MODE = 3 << 4, DMA_TO_SPU = 2 << 4 };
    if (spu_address % UNIT || spu_address >= SPU_RAM_BYTES || length > SPU_RAM_BYTES || (address | length) % 4 ||
        !is_in_ram(address, length) || plugin_is_read_only())
        return 0;
    spu_write(TRANSFER_ADDRESS, u16(spu_address / UNIT));
    const u16 control = spu_ctrl_read();
    spu_write(CONTROL, u16((control & ~TRANSFER_MODE) | DMA_TO_SPU));
    for (u32 at = 0; at < length; at += 4) spu_dma_write(psx_mod_read_word(address + at));
    if (restore) spu_write(CONTROL, control);
    return 1;
}

// --- Picture ---

int psx_mod_psyq_load_image(u32 x, u32 y, u32 w, u32 h, u32 address) {
    enum : u32 { NO_DMA = 0x04000000, DMA_TO_GP0 = 0x04000002, FLUSH = 0x01000000, UPLOAD = 0xA0000000 };
    // Number of words up to which the game's library sends a picture without DMA.
    constexpr u32 BY_HAND = 15;
    const u32 words = (w * h + 1) / 2;
    if (w < 1 || w > VRAM_W || h < 1 || h > VRAM_H || x >= VRAM_W || y >= VRAM_H || address % 4 ||
        !is_in_ram(address, u64(words) * 4) || plugin_is_read_only())
        return 0;
    gpu_write_gp1(NO_DMA);
    for (const u32 word : {u32(FLUSH), u32(UPLOAD), x | y << 16, w | h << 16}) gpu_write_gp0(word);
    for (u32 i = 0; i < words; i++) {
        gpu_set_gp0_source(address + 4 * i);
        gpu_write_gp0(psx_mod_read_word(address + 4 * i));
    }
    gpu_set_gp0_source(~0u);
    if (words > BY_HAND) gpu_write_gp1(DMA_TO_GP0);
    return 1;
}
