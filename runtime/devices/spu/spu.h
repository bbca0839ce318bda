// The sound chip: 24 ADPCM voices, reverb and CD audio. They are mixed to 44,100 stereo frames per second of guest time. Frames
// consist of two 16-bit samples, left first.
//
// The chip has no deadline of its own. Before anything can observe the chip, the frames that are due by then are mixed. So a
// register write takes effect at its exact sample.
#pragma once

#include "runtime/include/console.h"

constexpr u32 SPU_CYCLES_PER_FRAME = CYCLES_PER_SECOND / SOUND_RATE;
constexpr u32 SPU_RAM_BYTES = 0x80000;

void spu_init(); // sets the power-on state, and frees the sample banks

// Registers 0x1F801C00 to 0x1F801E5F, with 16 bits each.
u16 spu_read(u32 address);
void spu_write(u32 address, u16 value);
u16 spu_ctrl_read(); // returns the control register without mixing first

// Transfer one word at a time on DMA channel 4.
void spu_dma_write(u32 word);
u32 spu_dma_read();

// Mixes every whole frame that is due up to the current guest cycle.
void spu_catch_up();

// Returns the earliest guest cycle at which the chip may raise its interrupt by itself, or ~0 if it can't. Call spu_catch_up at
// that cycle, because a guest that waits for the interrupt doesn't access the chip.
u64 spu_next_irq_cycle();

// --- Guest time: that cycle as a device event, while the guest has the interrupt enabled ---
void psx_spu_sample_event_service(u32 cycles);
u32 psx_spu_sample_event_cycles_to_next(); // ~0 if disabled
u32 psx_spu_sample_event_cycles_to_irq(u32 mask);

// The mixed sound, which the host has to fetch. If the buffer is full, the oldest frames are dropped.
int spu_output_available();
int spu_output_pop(i16* frames, int max); // copies the oldest frames, and returns their number
int spu_output_drop(int count);           // returns the number of frames that are left
void spu_output_flush();
u64 spu_output_overflow_drops();

// --- Savestates. A section that is refused changes nothing. ---
u32 spu_snapshot_bytes();
void spu_snapshot_write(u8* out);
bool spu_snapshot_validate(const u8* data, u32 size);
bool spu_snapshot_read(const u8* data, u32 size);
// The section for CD audio that hasn't been mixed yet.
u32 spu_cd_snapshot_bytes();
void spu_cd_snapshot_write(u8* out);
bool spu_cd_snapshot_validate(const u8* data, u32 size);
bool spu_cd_snapshot_read(const u8* data, u32 size);

// Adds CD audio from the drive. Its rate must be 44,100 Hz, and the drive's own volume must already be applied.
void spu_cd_audio_push(const i16* frames, int count);
void spu_cd_audio_reset();

// Host hooks; null removes them. The overlay may change each mixed block. The gate is called once per catch-up: while it
// returns nonzero, the sound is mixed, but not passed to the host.
void spu_set_pcm_overlay(void (*overlay)(i16* frames, int count));
void spu_set_output_gate(int (*gate)());

// Returns the whole sound RAM, for savestates and debuggers. Call this again before each write.
u8* spu_get_ram_ptr();
u32 spu_get_ram_bytes();
u32 spu_ram_peek(u32 offset, void* out, u32 length); // returns the number of bytes copied; stops at the end of sound RAM
