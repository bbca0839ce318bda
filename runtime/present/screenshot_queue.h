// Passes a request for a screenshot to the presenter of the next picture. Any thread may call these functions.
#pragma once

#include "common/types.h"

constexpr int SHOT_PATH_BYTES = 512;

// Requests a screenshot. Returns 0 if the path is empty or too long. A second request before the next picture replaces the
// first.
int present_shot_queue(const char* path);
// Returns the number of screenshots that are finished, including failed ones.
u32 present_shot_seq();
int present_shot_ok(); // returns whether the last screenshot succeeded

// --- For presenters, just before they show a picture ---
// Returns whether the next picture has to be presented, even if it looks like the last one.
bool present_shot_wanted();
// Takes the request. Returns 1 if there was one, which the caller now has to handle.
int present_shot_take(char* path, int size);
void present_shot_done(int ok);
