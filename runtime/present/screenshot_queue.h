// A screenshot that was asked for, on its way to whoever shows the next picture. On any thread.
#pragma once

#include "common/types.h"

constexpr int SHOT_PATH_BYTES = 512;

int present_shot_queue(const char* path); // 0: no such path. A second one before the next picture replaces the first.
u32 present_shot_seq();                   // screenshots finished, well or not
int present_shot_ok();                    // how the last one went

// --- For presenters, just before they show a picture ---
bool present_shot_wanted();                  // somebody waits for pictures, even if they look as the last one
int present_shot_take(char* path, int size); // 1: there is a request, which is now theirs
void present_shot_done(int ok);
