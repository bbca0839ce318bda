#include "runtime/devices/spu/spu_debug.h"

#include "common/ring.h"
#include "runtime/core/events.h"
#include "runtime/devices/spu/spu_local.h"

static constexpr size_t EVENT_CAPACITY = 1 << 20;
static Ring<SpuEvent> s_events;

void spu_event_arm(bool on) {
    if (on)
        s_events.arm(EVENT_CAPACITY);
    else
        s_events.disarm();
}

void spu_event_record(SpuEventKind kind, u8 voice, u32 value) {
    if (!s_events.armed()) return;
    SpuEvent event = {};
    event.sequence = s_events.total();
    event.frame = static_cast<u32>(interrupts_vblank_count());
    event.kind = kind;
    event.voice = voice;
    event.value = value;
    if (voice < ALL_VOICES) {
        const u16* regs = spu_voice_regs(voice);
        event.pitch = regs[PITCH];
        event.adsr = regs[ADSR_LOW] | u32{regs[ADSR_HIGH]} << 16;
        event.volume_left = regs[VOLUME_LEFT];
        event.volume_right = regs[VOLUME_RIGHT];
    }
    s_events.push(event);
}

u64 spu_event_total() { return s_events.total(); }

u32 spu_event_get(SpuEvent* out, u32 count) {
    const u32 copied = static_cast<u32>(std::min<u64>(count, s_events.total() - s_events.oldest()));
    for (u32 i = 0; i < copied; ++i) out[i] = *s_events.get(s_events.total() - copied + i);
    return copied;
}

void spu_event_reset() {
    if (s_events.armed()) s_events.arm(EVENT_CAPACITY);
}

static u32 active_voices() {
    u32 mask = 0;
    for (int voice = 0; voice < GUEST_VOICES; ++voice) mask |= (g_spu.voices[voice].active & 1) << voice;
    return mask;
}

void spu_debug_info(SpuDebugInfo* out) {
    spu_catch_up();
    const SpuMixStats mixed = spu_mix_stats();
    *out = {};
    out->control = spu_reg(REG_CONTROL);
    out->active_voices = active_voices();
    out->main_left = g_spu.main_volume[0].level / 2;
    out->main_right = g_spu.main_volume[1].level / 2;
    out->cd_left = static_cast<i16>(spu_reg(REG_CD_LEFT));
    out->cd_right = static_cast<i16>(spu_reg(REG_CD_RIGHT));
    out->key_on_count = g_spu.key_on_count;
    out->rendered_frames = mixed.frames;
    out->nonzero_frames = mixed.nonzero_frames;
    out->last_peak = mixed.last_peak;
    out->peak = mixed.peak;
    out->cd_frames_waiting = g_spu_cd.ring.count;
    out->cd_pushed = g_spu_cd.pushed;
    out->cd_overflowed = g_spu_cd.ring.dropped;
    out->cd_underflowed = g_spu_cd.missed;
}

void spu_get_voice_state(int number, SpuVoiceState* out) {
    spu_catch_up();
    *out = {};
    if (number < 0 || number >= GUEST_VOICES) return;
    const SpuVoice& voice = g_spu.voices[number];
    out->active = voice.active;
    out->address = voice.address;
    std::copy_n(spu_voice_regs(number), 8, out->regs);
    out->repeat_address = voice.repeat_address;
    out->block_flags = voice.block_flags;
    out->sample_index = spu_sample_index(voice);
    out->pitch_counter = voice.position - out->sample_index * ONE_SAMPLE;
    out->envelope = voice.level;
    out->phase = voice.phase;
    out->volume_left = voice.volume[0].level;
    out->volume_right = voice.volume[1].level;
}

void spu_get_global_state(SpuGlobalState* out) {
    spu_catch_up();
    *out = {};
    out->control = spu_reg(REG_CONTROL);
    out->main_left = spu_reg(REG_MAIN_LEFT);
    out->main_right = spu_reg(REG_MAIN_RIGHT);
    out->key_on = g_spu.key_on;
    out->key_off = g_spu.key_off;
    out->pitch_modulation = spu_reg_pair(REG_PITCH_MODULATION);
    out->noise = spu_reg_pair(REG_NOISE);
    out->reverb = spu_reg_pair(REG_REVERB_VOICES);
    out->end_flags = g_spu.end_flags;
    out->active_voices = active_voices();
    out->irq_flag = g_spu.irq_flag;
    out->reverb_enabled = (out->control & CONTROL_REVERB) != 0;
    out->irq_address = spu_reg(REG_IRQ_ADDRESS) * 8;
    out->reverb_start = spu_reg(REG_REVERB_START) * 8;
    out->reverb_address = g_spu.reverb_address;
    out->capture_position = g_spu.capture_position;
    out->noise_level = g_spu.noise_level;
    for (int voice = 0; voice < GUEST_VOICES; ++voice) {
        out->sweeping_left |= u32{spu_voice_regs(voice)[VOLUME_LEFT]} >> 15 << voice;
        out->sweeping_right |= u32{spu_voice_regs(voice)[VOLUME_RIGHT]} >> 15 << voice;
    }
    out->sweeping_main = u32{out->main_left} >> 15 | u32{out->main_right} >> 15 << 1;
}
