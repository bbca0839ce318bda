// Two filters for finished frames of 32-bit pixels, the highest byte of which is alpha. Rows lie `stride` bytes apart. The
// first frame of a size passes as it is, and 0 is returned; 1: the frame was changed.
#pragma once

#include "common/types.h"

// Each frame is averaged with the one before, as old screens did.
struct tovel_frame_blend;
tovel_frame_blend* tovel_frame_blend_create();
void tovel_frame_blend_destroy(tovel_frame_blend* blend);
void tovel_frame_blend_reset(tovel_frame_blend* blend);
int tovel_frame_blend_apply(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride);
// The same, but the next frame is averaged with that older one again.
int tovel_frame_blend_apply_holding(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride);

// Flashes are softened: the whole picture's colour changes by no more than the limit from one frame to the next.
struct tovel_flash_guard;
struct tovel_flash_guard_stats {
    u64 frames_seen, frames_limited;
    u32 flips; // from brighter to darker or back
    u32 largest_change;
    u32 holding; // after a flip, every flash is softened for a while
    u32 reserved;
};
tovel_flash_guard* tovel_flash_guard_create();
void tovel_flash_guard_destroy(tovel_flash_guard* guard);
void tovel_flash_guard_set_limit(tovel_flash_guard* guard, int limit); // 0 to 255; 0: off; 12 unless set
int tovel_flash_guard_get_limit(const tovel_flash_guard* guard);
void tovel_flash_guard_reset(tovel_flash_guard* guard);
int tovel_flash_guard_apply(tovel_flash_guard* guard, u32* pixels, int width, int height, int stride);
void tovel_flash_guard_get_stats(const tovel_flash_guard* guard, tovel_flash_guard_stats* out);
