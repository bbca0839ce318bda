// More of what plugins may do to the machine while their callbacks run: call the game's functions, and give its memory,
// sound and picture what a program on the console would. 0: refused, and nothing happened.
#pragma once

#include "common/types.h"
#include "runtime/include/cpu_state.h"

// --- Calls of guest functions: the result is v0, and every register is as before ---
// `return_address`: what the function finds in ra; nothing runs there.
u32 psx_mod_call_guest(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3);
// In no time at all for the game, unless it takes more than `budget` cycles: `aborted` is 1 then, and the game pays.
u32 psx_mod_call_guest_uncharged(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2,
                                 u32 a3, u64 budget, int* aborted);
u32 psx_mod_call_guest_uncharged_counted(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1,
                                         u32 a2, u32 a3, u64 budget, int* aborted, u64* counted);

// --- Memory ---
int psx_mod_host_write_ram(u32 address, const u8* bytes, u32 length);
// As if it came from the disc; `lba` is the sector.
int psx_mod_dma_write_ram(u32 address, const u8* bytes, u32 length, i32 lba);

// --- Sound (runtime/devices/spu/spu_private_voices.h) ---
struct SpuPrivateRegs;
int psx_mod_spu_sample_bank(int bank, const u8* data, u32 length);
int psx_mod_spu_bind_voice_bank(int voice, int bank);
int psx_mod_spu_private_voice_play(int voice, int bank, const SpuPrivateRegs* regs, int mode);
void psx_mod_spu_private_voice_stop(u32 voices);
int psx_mod_spu_private_voice_volume(int voice, u16 left, u16 right);
u32 psx_mod_spu_private_voice_active();
// From guest memory into sound memory, as a program writes it by hand. `restore`: the control register afterwards.
int psx_mod_spu_upload(u32 spu_address, u32 address, u32 length, int restore);

// --- Picture: 16-bit pixels from guest memory into video memory ---
int psx_mod_psyq_load_image(u32 x, u32 y, u32 w, u32 h, u32 address);
