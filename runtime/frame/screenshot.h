// Screenshots: asked for by path on any thread, taken with the next picture that is shown.
#pragma once

#include "common/types.h"

struct SDL_Renderer;

// 0: there is no window or no such path. A second request before the next picture replaces the first.
int present_shot_request(const char* path);
u32 present_shot_seq(); // screenshots finished, well or not
int present_shot_ok();  // how the last one went

// --- For presenters, just before they show a picture ---
int present_shot_take(char* path, int size); // 1: there is a request, which is now theirs
void present_shot_done(int ok);
void software_present_capture(SDL_Renderer* renderer);
