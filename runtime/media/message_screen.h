// A message for a television. The desktop's message boxes are too small for it, and need a keyboard or a mouse.
#pragma once

#include <string>

// Fills the screen until the player presses any button or key. Main thread only. False: it couldn't be shown.
bool message_screen_show(const std::string& title, const std::string& text);
