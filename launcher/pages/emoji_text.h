// Emoji in ImGui's texts: each becomes a picture among the font's letters, under a letter of the private range that stands
// for it in what is shown, and never in what is sent.
#pragma once

#include <string>

std::string emoji_display(const std::string& text);
std::string emoji_restore(const std::string& shown);

// --- Typing them: only a field that restores its text takes emoji as pictures ---
bool emoji_input(const char* id, const char* hint, char* text, size_t size,
                 int flags);                      // ImGui::InputTextWithHint
std::string emoji_typed(const std::string& text); // what ImGui is to be given of it; the field gets the rest itself

// --- For whoever makes the font's letters ---
bool emoji_letters_wanted();        // new ones wait for a place in the font
void emoji_add_letters(int pixels); // before the font's picture is made; their height in it
void emoji_draw_letters();          // into that picture
