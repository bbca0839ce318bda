// Shows emoji in ImGui's text. Each emoji is drawn into the font as a picture, under a character of the private use area. That
// character replaces the emoji in displayed text, but never in text that is sent.
#pragma once

#include <string>

std::string emoji_display(const std::string& text);
std::string emoji_restore(const std::string& shown);
bool emoji_has_picture(const std::string& sequence); // if false, emoji_display shows a box instead

// --- Typing emoji: only fields that restore their text show them as pictures ---
// Draws a text field, like ImGui::InputTextWithHint.
bool emoji_input(const char* id, const char* hint, char* text, size_t size, int flags);
// Returns the typed text for the caller to pass to ImGui, or "" if the field inserts the text itself.
std::string emoji_typed(const std::string& text);

// --- For the code that builds the font ---
bool emoji_letters_wanted(); // returns whether new emoji have to be added to the font
// Adds the emoji to the font. Call it before the font's texture is built. `pixels` is the height of an emoji in the texture.
void emoji_add_letters(int pixels);
// Draws the emoji into the font's texture. Call it after the texture was built.
void emoji_draw_letters();
