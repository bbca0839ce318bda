// Sounds that the host adds to the game's. Their samples are in banks outside sound RAM, and 24 additional voices play them.
//
// Functions that return an int return 1 on success. They return 0 if an argument is invalid, and change nothing then.
#pragma once

#include "runtime/include/plugin_api.h"

constexpr int SPU_PRIVATE_VOICES = 24;
constexpr int SPU_SAMPLE_BANKS = 32; // bank 0 stands for sound RAM

// Copies ADPCM blocks into a bank from 1 to 31. Each block has 16 bytes, and a bank has at most 0x80000 bytes. A bank can't be
// changed, but registering the same data again succeeds.
int spu_register_sample_bank(int bank, const u8* data, u32 length);

// Makes the next key-on of a game voice play from the bank. The voice's own registers contain the address in the bank.
int spu_bind_next_voice_bank(int voice, int bank);

int spu_private_voice_play(int voice, int bank, const SpuPrivateRegs* regs, int mode);
int spu_private_voice_volume(int voice, u16 left, u16 right);
void spu_private_voice_stop(u32 mask); // the voices fade by their release rate
u32 spu_private_voice_active();        // one bit per voice
