#pragma once

struct SDL_Window;

// When the X server goes, mostly with the player's session, its library would end the program in the midst of whatever it does.
// Now the program is asked for its end, as with any other signal.
void outlive_display(SDL_Window* window);
bool display_is_lost(); // nothing that waits for its answers may be called any more
