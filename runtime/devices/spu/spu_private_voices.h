// Sounds that the host adds to the game's: sample banks outside sound RAM, and 24 voices that play them.
//
// Functions that return an int return 1 on success, and 0 for invalid arguments, which change nothing.
#pragma once

#include "runtime/include/plugin_api.h"

constexpr int SPU_PRIVATE_VOICES = 24;
constexpr int SPU_SAMPLE_BANKS = 32; // bank 0 stands for sound RAM

// Copies ADPCM blocks (16 bytes each, at most 0x80000 bytes) into bank 1..31. A bank can't be changed; registering the same
// data again is fine.
int spu_register_sample_bank(int bank, const u8* data, u32 length);

// The next key-on of a game voice plays from the bank, addressed by the voice's own registers.
int spu_bind_next_voice_bank(int voice, int bank);

int spu_private_voice_play(int voice, int bank, const SpuPrivateRegs* regs, int mode);
int spu_private_voice_volume(int voice, u16 left, u16 right);
void spu_private_voice_stop(u32 mask); // the voices fade by their release rate
u32 spu_private_voice_active();        // one bit per voice
