// Helpers for tests that run the launcher with a script. Things are clicked by their text, so that no test needs positions.
#pragma once

#include "launcher/launcher.h"
#include "launcher/online/emoji.h"

#include <SDL3/SDL.h>
#include <cmath>
#include <gtest/gtest.h>
#include <imgui.h>
#include <map>
#include <regex>

namespace launcher_rig {

struct Text {
    std::string letters;
    ImVec2 from, to;
};

// Returns the texts in the last picture, starting with the lowest layer. A letter is recognized by the position of its upper
// left corner in the font's texture.
inline std::vector<Text> texts() {
    std::map<std::pair<float, float>, const ImFontGlyph*> glyphs;
    for (const ImFont* font : ImGui::GetIO().Fonts->Fonts)
        for (const ImFontGlyph& glyph : font->Glyphs)
            if (glyph.Visible) glyphs[{glyph.U0, glyph.V0}] = &glyph;

    // The largest distances between letters of the same line, word and text.
    constexpr float LINE = 0.5f, SPACE = 2, OTHER_TEXT = 7;
    std::vector<Text> texts;
    float line = -1, end = 0;
    const ImDrawData& picture = *ImGui::GetDrawData();
    for (int i = 0; i < picture.CmdListsCount; i++)
        for (const ImDrawVert& corner : picture.CmdLists[i]->VtxBuffer) {
            const auto found = glyphs.find({corner.uv.x, corner.uv.y});
            if (found == glyphs.end()) continue;
            const ImFontGlyph& glyph = *found->second;
            const float left = corner.pos.x - glyph.X0, top = corner.pos.y - glyph.Y0;
            if (std::abs(top - line) > LINE || std::abs(left - end) > OTHER_TEXT)
                texts.push_back({"", corner.pos, {}});
            else if (left > end + SPACE)
                texts.back().letters += ' ';
            line = top, end = left + glyph.AdvanceX;
            texts.back().letters += utf8_text(glyph.Codepoint);
            texts.back().to = {end, corner.pos.y + glyph.Y1 - glyph.Y0};
        }
    return texts;
}

inline void press(const std::string& wanted, float left) {
    std::string all;
    const Text* on_top = nullptr;
    const std::vector<Text> shown = texts();
    for (const Text& text : shown) {
        all += "\n  " + text.letters;
        if (text.letters == wanted) on_top = &text;
    }
    if (!on_top) {
        ADD_FAILURE() << "Nothing to press says '" << wanted << "'. The window says:" << all;
        return;
    }
    SDL_Event event = {};
    event.button.x = left ? on_top->from.x - left : (on_top->from.x + on_top->to.x) / 2;
    event.button.y = (on_top->from.y + on_top->to.y) / 2;
    event.button.button = 1;
    for (const bool down : {true, false}) {
        event.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
        event.button.down = down;
        SDL_PushEvent(&event);
    }
}

// Handles "press" and "tick" before the launcher sees them. The script sends both as typed text.
inline int take_presses() {
    constexpr std::string_view PRESS = "press ", TICK = "tick ";
    constexpr float BOX = 22; // distance from the box to its text
    std::vector<SDL_Event> others;
    for (SDL_Event event; SDL_PollEvent(&event);) {
        const std::string text = event.type == SDL_EVENT_TEXT_INPUT ? event.text.text : "";
        if (text.starts_with(PRESS))
            press(text.substr(PRESS.size()), 0);
        else if (text.starts_with(TICK))
            press(text.substr(TICK.size()), BOX);
        else
            others.push_back(event);
    }
    for (SDL_Event& event : others) SDL_PushEvent(&event);
    return 0; // the window stays open
}

} // namespace launcher_rig

// Runs the launcher in a window of 1100 by 880 pixels. The script can use the commands of RAZ_SCRIPT, "press:TEXT" to click a
// text, and "tick:TEXT" to click the box in front of a text. `path` receives the path of the chosen disc.
inline int play_launcher(std::string script, TovelLauncherCGameInfo& info, TovelLauncherCSettings& settings, const char* disc,
                         std::string* path = nullptr) {
    script = std::regex_replace(script, std::regex("(press|tick):"), "text:$1 ");
    setenv("RAZ_SCRIPT", ("size:1100x880; wait:3; " + script).c_str(), 1);
    info.has_to_close = launcher_rig::take_presses; // called before each frame
    char chosen[1024] = "";
    const int action = tovel_launcher_run_window("Launcher", &settings, &info, nullptr, disc, chosen, sizeof chosen);
    if (path) *path = chosen;
    return action;
}
