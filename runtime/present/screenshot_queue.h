// Passes a request for a screenshot to the presenter of the next picture. Any thread may call these functions.
#pragma once

#include "common/types.h"

constexpr int SHOT_PATH_BYTES = 512;

// Returns 0 if the path is empty or too long. A second request before the next picture replaces the first.
int present_shot_queue(const char* path);
u32 present_shot_seq(); // screenshots finished, including failed ones
int present_shot_ok();  // whether the last one succeeded

// --- For presenters, just before they show a picture ---
bool present_shot_wanted();                  // the next picture has to be presented, even if it looks like the last one
int present_shot_take(char* path, int size); // 1: there was a request, which the caller now has to handle
void present_shot_done(int ok);
