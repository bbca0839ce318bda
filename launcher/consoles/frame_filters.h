// Two filters for finished frames of 32-bit pixels with alpha in the highest byte. Rows are `stride` bytes apart. They return 1
// if the frame was changed; the first frame of a size is left as it is, and returns 0.
#pragma once

#include "common/types.h"

// Averages each frame with the previous one, as old screens did.
struct tovel_frame_blend;
tovel_frame_blend* tovel_frame_blend_create();
void tovel_frame_blend_destroy(tovel_frame_blend* blend);
void tovel_frame_blend_reset(tovel_frame_blend* blend);
int tovel_frame_blend_apply(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride);
// The same, but keeps the older frame, so that the next one is averaged with it, too.
int tovel_frame_blend_apply_holding(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride);

// Softens flashes: limits how much the whole picture's color may change from one frame to the next.
struct tovel_flash_guard;
struct tovel_flash_guard_stats {
    u64 frames_seen, frames_limited;
    u32 flips; // from brighter to darker or back
    u32 largest_change;
    u32 holding; // 1 while all changes are softened, for a while after a flip
    u32 reserved;
};
tovel_flash_guard* tovel_flash_guard_create();
void tovel_flash_guard_destroy(tovel_flash_guard* guard);
void tovel_flash_guard_set_limit(tovel_flash_guard* guard, int limit); // 0 to 255; 0: off; default 12
int tovel_flash_guard_get_limit(const tovel_flash_guard* guard);
void tovel_flash_guard_reset(tovel_flash_guard* guard);
int tovel_flash_guard_apply(tovel_flash_guard* guard, u32* pixels, int width, int height, int stride);
void tovel_flash_guard_get_stats(const tovel_flash_guard* guard, tovel_flash_guard_stats* out);
