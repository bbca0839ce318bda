#pragma once

struct SDL_Window;

float desktop_scale(SDL_Window* window); // returns 1 if the desktop doesn't ask for a scale
