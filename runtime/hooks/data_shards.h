// Remembers what guest functions do: which bytes a call has read, and what it left in memory and registers. Another call that
// finds the same bytes gets the same result at once, and is charged the same cycles. This is for functions that unpack or
// convert data that a game loads again and again.
//
// A call is only remembered if it did nothing but work on memory. It must not use a device register, an interrupt or the
// geometry engine.
#pragma once

#include "common/types.h"

// Remembered calls are stored in CACHE/GAME_ID/datashards.
void ds_init(const char* cache, const char* game_id);
void ds_set_enabled(i32 on);
// Remembers the calls of this guest function from now on, while ds_set_enabled is on. Returns false if the function already has
// an override, or if there are too many.
bool ds_remember_function(u32 address);
// Called by the run loop after an escape. If a call was being recorded, it will never return.
void ds_note_thread_switch();

// Writes statistics as members of a JSON object, without its braces. Returns their length.
int ds_stats_json(char* buffer, i32 size);
