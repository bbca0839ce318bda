// Shows a message that a gamepad can close. The message boxes of the desktop need a keyboard or a mouse, and would be too small
// on a television.
#pragma once

#include <string>

// Shows the message until the player presses any button or key. It fills the screen if `on_television` is set. Call only on the
// main thread. Returns false if the message couldn't be shown, or if the desktop's message boxes will do, because there is no
// gamepad.
bool message_screen_show(const std::string& title, const std::string& text, bool on_television);
