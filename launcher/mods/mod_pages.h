// The pages for the player's mods. One page lists features and their options, and the other the packages that contain them.
// Changes go to the host's mod runtime at once (mod_provider.h), and take effect with PLAY (pages/mod_commit.h).
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

#include <functional>
#include <string>

void draw_mods(LauncherModel* model, const LauncherTheme& theme, int width); // draws the whole view
void draw_mod_features(LauncherModel* model, const LauncherTheme& theme);
void draw_mod_packages(LauncherModel* model, const LauncherTheme& theme);
bool has_quick_mods(const LauncherModel* model);
void draw_quick_mods(LauncherModel* model); // draws the features that are marked as quick

// --- For other pages that show mods ---
// Switches a feature on or off, then asks for any files that it requires.
void change_mod_feature(LauncherModel* model, const TovelLauncherCModFeature& feature, bool enable);
void draw_mod_feature_option(LauncherModel* model, const TovelLauncherCModFeature& feature,
                             const TovelLauncherCModOption& option);
// Asks the player for a resource's file or folder, and then calls `done`, if it is set. The path is null if the player
// canceled.
void pick_mod_feature_resource(LauncherModel* model, const char* package, const char* feature,
                               const TovelLauncherCModResource& resource, std::function<void(const char* path, bool ok)> done);
