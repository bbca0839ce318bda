// Screenshots: requested by path on any thread, and taken of the next picture that is shown.
#pragma once

#include "runtime/present/screenshot_queue.h"

struct SDL_Renderer;

int present_shot_request(const char* path); // 0: there is no window or no such path
void software_present_capture(SDL_Renderer* renderer);
