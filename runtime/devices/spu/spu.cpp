// The registers of the sound chip, as the game sees them.
#include "runtime/devices/spu/spu_local.h"

#include "platform/memory.h"
#include "runtime/diagnostics/audio_trace.h"

static constexpr u32 REGISTER_BASE = 0x1F801C00;

SpuState g_spu;

void spu_init() {
    spu_free_sample_banks();
    g_spu = {};
    clear_pages(g_spu_ram);
    spu_rings_reset();
    spu_clock_reset();
    spu_event_reset();
    spu_shadow_reset();
    spu_state_replaced();
}

void spu_state_replaced() {
    spu_reverb_setup();
    spu_forecast_invalidate();
}

static u16 read_voice(int voice, u32 reg, u16 stored) {
    const SpuVoice& v = g_spu.voices[voice];
    switch (reg) {
    case VOLUME_LEFT:
    case VOLUME_RIGHT: return stored & SWEEP_MODE ? v.volume[reg].level : stored;
    case ENVELOPE: return v.level;
    default: return stored;
    }
}

static u16 read_status() {
    u16 status = spu_reg(REG_CONTROL) & 0x3F;
    if (g_spu.irq_flag) status |= 1 << 6;
    if (spu_reg(REG_CONTROL) & 1 << 5) status |= 1 << 7;
    if (g_spu.capture_position >= CAPTURE_BYTES / 2) status |= 1 << 11;
    return status;
}

u16 spu_read(u32 address) {
    spu_catch_up();
    const u32 offset = (address - REGISTER_BASE) & ~1u;
    if (offset >= REG_CURRENT_VOLUMES && offset < REG_CURRENT_VOLUMES_END) {
        const u32 index = (offset - REG_CURRENT_VOLUMES) / 2;
        return g_spu.voices[index / 2].volume[index % 2].level;
    }
    if (offset >= REG_END) return 0;
    const u16 stored = spu_reg(offset);
    if (offset < REG_MAIN_LEFT) return read_voice(offset / 16, offset / 2 % 8, stored);
    switch (offset) {
    case REG_MAIN_LEFT:
    case REG_MAIN_RIGHT: return stored & SWEEP_MODE ? g_spu.main_volume[(offset - REG_MAIN_LEFT) / 2].level : stored;
    case REG_CURRENT_MAIN_LEFT:
    case REG_CURRENT_MAIN_RIGHT: return g_spu.main_volume[(offset - REG_CURRENT_MAIN_LEFT) / 2].level;
    case REG_END_FLAGS: return g_spu.end_flags & 0xFFFF;
    case REG_END_FLAGS + 2: return g_spu.end_flags >> 16;
    case REG_STATUS: return read_status();
    default: return stored;
    }
}

u16 spu_ctrl_read() { return spu_reg(REG_CONTROL); }

static void write_voice(int voice, u32 reg, u16 value) {
    SpuVoice& v = g_spu.voices[voice];
    if (reg == VOLUME_LEFT || reg == VOLUME_RIGHT) spu_set_volume(v.volume[reg], value);
    if (reg == REPEAT) v.repeat_address = value * 8 & 0x7FFF0;
}

// Stores a write to one half of a key register. Returns the voices that the write affects, which all belong to that half.
static u32 note_keys(u32& latch, u16 value, bool high_half) {
    const int shift = high_half ? 16 : 0;
    const u32 mask = (u32{value} << shift) & 0xFFFFFF;
    latch = (latch & ~(0xFFFFu << shift)) | mask;
    return mask;
}

static void key_on(u32 mask) {
    for (int voice = 0; voice < GUEST_VOICES; ++voice) {
        if (!(mask >> voice & 1)) continue;
        spu_voice_start(voice, g_spu.voices[voice].pending_bank);
        g_spu.end_flags &= ~(1u << voice);
    }
}

static void key_off(u32 mask) {
    for (int voice = 0; voice < GUEST_VOICES; ++voice)
        if (mask >> voice & 1) spu_voice_release(voice);
}

// Ends all notes, as happens when the chip is turned off.
static void end_voices() {
    for (int voice = 0; voice < GUEST_VOICES; ++voice) {
        SpuVoice& v = g_spu.voices[voice];
        v.active = 0;
        v.level = 0;
    }
}

static void write_control(u16 value) {
    if (!(value & CONTROL_ENABLE)) end_voices();
    if (value & CONTROL_IRQ)
        spu_irq_check(g_spu.transfer_address, 2);
    else
        g_spu.irq_flag = 0;
}

void spu_write(u32 address, u16 value) {
    const u32 offset = (address - REGISTER_BASE) & ~1u;
    if (offset >= REG_END) return;
    spu_catch_up();
    audio_trace_event(AUDIO_EVENT_SPU_WRITE, static_cast<i32>(address), value);
    g_spu.regs[offset / 2] = value;
    spu_forecast_invalidate();
    if (offset < REG_MAIN_LEFT) {
        write_voice(offset / 16, offset / 2 % 8, value);
        return;
    }
    if (offset >= REG_REVERB_CONFIG) {
        spu_reverb_setup();
        return;
    }
    switch (offset) {
    case REG_MAIN_LEFT:
    case REG_MAIN_RIGHT: spu_set_volume(g_spu.main_volume[(offset - REG_MAIN_LEFT) / 2], value); break;
    case REG_KEY_ON:
    case REG_KEY_ON + 2: key_on(note_keys(g_spu.key_on, value, offset != REG_KEY_ON)); break;
    case REG_KEY_OFF:
    case REG_KEY_OFF + 2: key_off(note_keys(g_spu.key_off, value, offset != REG_KEY_OFF)); break;
    case REG_REVERB_START:
        g_spu.reverb_address = value * 8;
        spu_reverb_setup();
        break;
    case REG_IRQ_ADDRESS: spu_irq_check(g_spu.transfer_address, 2); break;
    case REG_TRANSFER_ADDRESS:
        g_spu.transfer_address = value * 8 & 0x7FFF8;
        spu_irq_check(g_spu.transfer_address, 2);
        break;
    case REG_TRANSFER_FIFO: spu_fifo_write(value); break;
    case REG_CONTROL: write_control(value); break;
    }
}
