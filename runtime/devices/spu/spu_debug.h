// Copies of the sound chip's state and its latest events, for reports and debuggers. Nothing here changes the sound.
#pragma once

#include "common/types.h"

struct SpuDebugInfo {
    u16 control;
    u32 active_voices;
    i16 main_left, main_right;
    i16 cd_left, cd_right;
    u32 key_on_count;
    u64 rendered_frames, nonzero_frames;
    i32 last_peak, peak;
    u32 cd_frames_waiting;
    u64 cd_pushed, cd_overflowed, cd_underflowed;
};
void spu_debug_info(SpuDebugInfo* out);

struct SpuVoiceState {
    u32 active;
    u32 address;
    u16 regs[8];
    u32 repeat_address;
    u8 block_flags;
    u32 sample_index;
    u32 pitch_counter;
    u16 envelope;
    u8 phase;
    i16 volume_left, volume_right;
};
void spu_get_voice_state(int voice, SpuVoiceState* out); // all zeros if it isn't one of the game's voices

struct SpuGlobalState {
    u16 control;
    u16 main_left, main_right;
    u32 key_on, key_off;
    u32 pitch_modulation, noise, reverb;
    u32 end_flags;
    u32 active_voices;
    u8 irq_flag;
    u8 reverb_enabled;
    u32 irq_address, reverb_start, reverb_address, capture_position;
    u16 noise_level;
    u32 sweeping_left, sweeping_right, sweeping_main;
};
void spu_get_global_state(SpuGlobalState* out);

enum SpuEventKind : u8 { SPU_KEY_ON = 1, SPU_KEY_OFF, SPU_SAMPLE_END, SPU_SAMPLE_LOOP, SPU_INTERRUPT };

struct SpuEvent {
    u64 sequence;
    u32 frame;
    SpuEventKind kind;
    u8 voice; // 24 to 47 are private voices, 0xFF is none
    u16 pitch;
    u32 value; // an address in sound RAM
    u32 adsr;
    u16 volume_left, volume_right;
};

void spu_event_arm(bool on); // nothing is recorded until this is called
u64 spu_event_total();
u32 spu_event_get(SpuEvent* out, u32 count); // copies the newest `count` events, oldest first
void spu_event_reset();
