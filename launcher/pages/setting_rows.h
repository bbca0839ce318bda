// Rows of the settings: a label at the left, its control at the right edge.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

#include <span>

struct SettingRow { // where a row's control goes and what it says
    LauncherModel* model;
    const LauncherTheme& theme;

    // A button that goes to the next value. It is as wide as the longest of them.
    void cycle(const char* label, void (*next)(LauncherModel*), std::string (*text)(const LauncherModel*),
               const char* help = nullptr) const;
    void toggle(const char* label, i32 value, void (*flip)(LauncherModel*), const char* help = nullptr) const;
    struct Choice {
        int value;
        std::string label;
    };
    void choose(const char* label, std::span<const Choice> choices, int value, void (*set)(LauncherModel*, int),
                const char* help = nullptr) const;
};
float settings_fit_w(const char* label, const LauncherTheme& theme, float content_width, bool with_arrow);
