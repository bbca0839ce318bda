// Windows whose X server may go, mostly with the player's session. Its library would end the program in the midst of whatever it
// does, such as saving. Instead the program is asked for its end, as with any other signal, and plays on unseen until then.
#pragma once

#include "common/types.h"

struct SDL_Window;

SDL_Window* create_window(const char* title, int width, int height, u64 flags); // as SDL has them; null: failed
void hide_window(SDL_Window* window);
void destroy_window(SDL_Window* window); // without its server the program ends here
