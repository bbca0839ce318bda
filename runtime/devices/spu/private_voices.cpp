#include "runtime/devices/spu/spu_local.h"

#include <cstdlib>

struct SampleBank {
    u8* data;
    u32 length;
};
static SampleBank s_banks[SPU_SAMPLE_BANKS];

void spu_free_sample_banks() {
    for (SampleBank& bank : s_banks) {
        free(bank.data);
        bank = {};
    }
}

const u8* spu_bank_block(u32 bank, u32 address) {
    if (bank >= SPU_SAMPLE_BANKS) return nullptr;
    const SampleBank& b = s_banks[bank];
    return b.data && address <= b.length - BLOCK_BYTES ? b.data + address : nullptr;
}

static bool is_registered(int bank) { return bank > 0 && bank < SPU_SAMPLE_BANKS && s_banks[bank].data; }

int spu_register_sample_bank(int bank, const u8* data, u32 length) {
    if (bank < 1 || bank >= SPU_SAMPLE_BANKS || !data) return 0;
    if (length == 0 || length > SPU_RAM_BYTES || length % BLOCK_BYTES != 0) return 0;
    SampleBank& b = s_banks[bank];
    if (b.data) return b.length == length && memcmp(b.data, data, length) == 0;
    u8* copy = static_cast<u8*>(malloc(length));
    if (!copy) return 0;
    memcpy(copy, data, length);
    b = {copy, length};
    return 1;
}

int spu_bind_next_voice_bank(int voice, int bank) {
    if (voice < 0 || voice >= GUEST_VOICES) return 0;
    if (bank != 0 && !is_registered(bank)) return 0;
    g_spu.voices[voice].pending_bank = static_cast<u32>(bank);
    return 1;
}

static bool is_private_voice(int voice) { return voice >= 0 && voice < SPU_PRIVATE_VOICES; }

int spu_private_voice_play(int voice, int bank, const SpuPrivateRegs* regs, int mode) {
    if (!is_private_voice(voice) || !is_registered(bank) || !regs || mode < 0 || mode > 3) return 0;
    spu_catch_up();
    g_spu.private_in_use = 1;
    static_assert(sizeof *regs == sizeof g_spu.private_regs[0]);
    memcpy(g_spu.private_regs[voice], regs, sizeof *regs);
    g_spu.private_modes[voice] = static_cast<u8>(mode);
    spu_voice_start(GUEST_VOICES + voice, static_cast<u32>(bank));
    return spu_private_voice_volume(voice, regs->volume_left, regs->volume_right);
}

int spu_private_voice_volume(int voice, u16 left, u16 right) {
    if (!is_private_voice(voice)) return 0;
    spu_catch_up();
    g_spu.private_regs[voice][VOLUME_LEFT] = left;
    g_spu.private_regs[voice][VOLUME_RIGHT] = right;
    spu_set_volume(g_spu.voices[GUEST_VOICES + voice].volume[0], left);
    spu_set_volume(g_spu.voices[GUEST_VOICES + voice].volume[1], right);
    return 1;
}

void spu_private_voice_stop(u32 mask) {
    spu_catch_up();
    for (int voice = 0; voice < SPU_PRIVATE_VOICES; ++voice)
        if (mask >> voice & 1) spu_voice_release(GUEST_VOICES + voice);
}

u32 spu_private_voice_active() {
    spu_catch_up();
    u32 mask = 0;
    for (int voice = 0; voice < SPU_PRIVATE_VOICES; ++voice) mask |= (g_spu.voices[GUEST_VOICES + voice].active & 1) << voice;
    return mask;
}
