// Guest functions whose work is remembered: which bytes a call read, and what it left in memory and
// registers. Another call that finds the same bytes gets the same result at once, and is charged the same
// cycles. For functions that unpack or convert data that a game loads again and again.
//
// A call is only remembered when it did nothing but work on memory: no device register, no interrupt, no
// geometry engine.
#pragma once

#include "common/types.h"

void ds_init(const char* cache, const char* game_id); // stores what is remembered in CACHE/GAME_ID/datashards
void ds_set_enabled(i32 on);
// From now on, calls of this guest function are remembered while ds_set_enabled is on. False if the function already has an
// override, or there are too many.
bool ds_remember_function(u32 address);
// Called by the run loop after an escape: a call that was being recorded never returned.
void ds_note_thread_switch();

int ds_stats_json(char* buffer, i32 size); // members without braces; returns the length
