// A finer mix of the game's sound. The voices are rendered a second time in floating point, with cubic interpolation. This mix
// replaces the console's own one only while a running comparison proves that both sound the same.
#pragma once

#include "common/types.h"

void spu_shadow_set_enabled(bool on); // the player's choice; PSX_AUDIO_SHADOW overrides it
bool spu_shadow_enabled();

struct SpuShadowInfo {
    i32 enabled;
    i32 proven; // nonzero while the finer mix is heard
    u64 reverts;
    float correlation, level_ratio, gain;
    char reason[160]; // why the console's mix was last preferred; empty if it never was
};
void spu_shadow_get_info(SpuShadowInfo* out);
