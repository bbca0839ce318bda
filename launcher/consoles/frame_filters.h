// Two filters for finished frames.
//
// Frames have 32-bit pixels with alpha in the highest byte, and rows that are `stride` bytes apart. The filters return 1 if
// they changed the frame. They leave the first frame unchanged, also after a reset or a change of size, and return 0 for it.
#pragma once

#include "common/types.h"

// Averages each frame with the previous one, as old screens did.
struct tovel_frame_blend;
tovel_frame_blend* tovel_frame_blend_create();
void tovel_frame_blend_destroy(tovel_frame_blend* blend);
void tovel_frame_blend_reset(tovel_frame_blend* blend);
int tovel_frame_blend_apply(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride);
// Like tovel_frame_blend_apply, but keeps the older frame, so that the next frame is averaged with that one, too.
int tovel_frame_blend_apply_holding(tovel_frame_blend* blend, u32* pixels, int width, int height, int stride);

// Softens flashes: limits how much the whole picture's color may change from one frame to the next.
struct tovel_flash_guard;
struct tovel_flash_guard_stats {
    u64 frames_seen, frames_limited;
    u32 flips; // number of changes from brighter to darker or back
    u32 largest_change;
    u32 holding; // 1 while all flashes are softened, for a while after a flip
    u32 reserved;
};
tovel_flash_guard* tovel_flash_guard_create();
void tovel_flash_guard_destroy(tovel_flash_guard* guard);
// Sets the limit, from 0 to 255. The default is 12, and 0 turns the filter off.
void tovel_flash_guard_set_limit(tovel_flash_guard* guard, int limit);
int tovel_flash_guard_get_limit(const tovel_flash_guard* guard);
void tovel_flash_guard_reset(tovel_flash_guard* guard);
int tovel_flash_guard_apply(tovel_flash_guard* guard, u32* pixels, int width, int height, int stride);
void tovel_flash_guard_get_stats(const tovel_flash_guard* guard, tovel_flash_guard_stats* out);
