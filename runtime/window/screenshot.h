// Screenshots. They are requested on any thread, and show the next picture that appears in the window.
#pragma once

#include "runtime/present/screenshot_queue.h"

struct SDL_Renderer;

int present_shot_request(const char* path); // returns 0 if there is no window or the path is invalid
void software_present_capture(SDL_Renderer* renderer);
