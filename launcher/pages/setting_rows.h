// Draws the rows of the settings, with a label on the left and its control at the right edge. Rows for independent settings
// change them directly. The other rows take functions of their own.
#pragma once

#include "launcher/model/choices.h"
#include "launcher/theme.h"

#include <functional>
#include <span>

struct SettingRow {
    LauncherModel* model;
    const LauncherTheme& theme;
    const char* mark = nullptr; // warning that is shown after the row's button

    void toggle(const char* label, i32 TovelLauncherCSettings::*setting, const char* help = nullptr) const;
    void toggle(const char* label, i32 value, const std::function<void(LauncherModel*)>& flip,
                const char* help = nullptr) const;

    // Draws a button that goes to the next value. It is wide enough for the longest value.
    void cycle(const char* label, const ChoiceSetting& setting, const char* help = nullptr) const;
    void cycle(const char* label, void (*next)(LauncherModel*), std::string (*text)(const LauncherModel*),
               const char* help = nullptr) const;

    // Draws a drop-down list.
    void choose(const char* label, const ChoiceSetting& setting, const char* help = nullptr) const;
    struct Choice {
        int value;
        std::string label;
    };
    void choose(const char* label, std::span<const Choice> choices, int value,
                const std::function<void(LauncherModel*, int)>& set, const char* help = nullptr) const;

    static std::vector<Choice> choices_of(const LauncherModel* model, const ChoiceSetting& setting);

private:
    // Draws a row with a button. Returns whether the button was pressed.
    bool button(const char* label, float widest, const std::string& text, const char* help) const;
};
float settings_fit_w(const char* label, const LauncherTheme& theme, float content_width, bool with_arrow);
