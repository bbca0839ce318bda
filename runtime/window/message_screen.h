// Shows a message on a television. The message boxes of the desktop would be too small, and need a keyboard or a mouse.
#pragma once

#include <string>

// Fills the screen with the message until the player presses any button or key. Call only on the main thread. Returns false if
// the message couldn't be shown.
bool message_screen_show(const std::string& title, const std::string& text);
