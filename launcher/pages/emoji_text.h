// Emoji in ImGui's text. Each is drawn into the font as a picture, under a character of the private use area. That character
// replaces the emoji in displayed text, but never in text that is sent.
#pragma once

#include <string>

std::string emoji_display(const std::string& text);
std::string emoji_restore(const std::string& shown);

// --- Typing emoji: only fields that restore their text show them as pictures ---
bool emoji_input(const char* id, const char* hint, char* text, size_t size,
                 int flags);                      // like ImGui::InputTextWithHint
std::string emoji_typed(const std::string& text); // returns what to pass to ImGui; "": the field inserts the text itself

// --- For the code that builds the font ---
bool emoji_letters_wanted();        // new emoji have to be added to the font
void emoji_add_letters(int pixels); // call before the font's texture is built; `pixels` is an emoji's height in it
void emoji_draw_letters();          // call afterwards: draws the emoji into the texture
