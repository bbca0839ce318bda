// The host's clock as the frame loop uses it.
#pragma once

#include "common/types.h"

u64 psx_host_mono_ms();
void psx_host_sleep_ms(u32 ms);
