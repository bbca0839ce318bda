#pragma once

struct SDL_Window;

float desktop_scale(SDL_Window* window); // 1 by default
