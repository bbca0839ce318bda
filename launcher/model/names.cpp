#include "launcher/model/model_local.h"

template <size_t N> static const char* name_at(const char* const (&names)[N], u32 index) {
    return index < N ? names[index] : "?";
}

const char* launcher_button_name(u32 index) {
    static constexpr const char* names[] = {"Up", "Down", "Left", "Right", "A", "B", "X", "Y", "L", "R", "Start", "Select"};
    return name_at(names, index);
}

const char* launcher_hotkey_name(u32 index) {
    static constexpr const char* names[LAUNCHER_HOTKEYS] = {"Fullscreen",
                                                            "Reset",
                                                            "Pause",
                                                            "Pause (dimmed)",
                                                            "Fast-forward",
                                                            "Window bigger",
                                                            "Window smaller",
                                                            "Volume up",
                                                            "Volume down",
                                                            "FPS readout",
                                                            "Toggle renderer",
                                                            "Solar level up",
                                                            "Solar level down",
                                                            "Resume live solar",
                                                            "Rewind",
                                                            "Save states menu",
                                                            "Game menu",
                                                            "Fast-forward toggle"};
    return name_at(names, index);
}

const char* launcher_view_name(u32 index) {
    static constexpr const char* names[] = {"Dashboard", "Settings",     "Controller", "Netplay",
                                            "Mods",      "Assist Tools", "Credits",    "Lobby"};
    return name_at(names, index);
}

const char* launcher_model_relay_error_text(const char* id, bool no_connection) {
    static constexpr struct {
        const char *id, *text;
    } errors[] = {
        {"ice_not_connected",
         "Couldn't start: not every player has a connection to the host yet. Wait for each seat to show connected, remove "
         "anyone stuck, and press Play again. Spectators can't join a match carried by the host."},
        {"host_relay_unproven", "Couldn't start through the host: a guest hasn't proven it can reach you. Wait for every seat "
                                "to show connected, then press Play again."},
        {"host_relay_spectators", "A match carried by the host can't include spectators. Remove them and press Play again."},
    };
    if (!has_text(id)) return nullptr;
    for (const auto& error : errors)
        if (!strcmp(error.id, id)) return error.text;
    if (strcmp(id, "relay_unavailable")) return nullptr;
    return no_connection ? "Couldn't start through the host. A guest has no connection to you yet. Wait for each seat "
                           "to show connected and remove any spectators."
                         : "Couldn't start through the host. A guest can't reach your port, or no public endpoint was "
                           "found. Check port forwarding/UPnP and remove any spectators.";
}

// --- Mods ---

bool launcher_mod_feature_concealed(const TovelLauncherCModProvider* provider, const TovelLauncherCModFeature* feature) {
    return provider && feature && feature->hidden && provider->hide_hidden_features;
}

bool launcher_mod_feature_listed(const TovelLauncherCModProvider* provider, const TovelLauncherCModFeature* feature) {
    if (!provider || !feature) return false;
    return !feature->hidden || (!provider->hide_hidden_features && feature->enabled);
}

static bool offers_features(const TovelLauncherCModProvider* provider) {
    return provider && provider->feature_count && provider->feature_get;
}

bool launcher_mod_package_listed(const TovelLauncherCModProvider* provider, const char* package_id) {
    if (!offers_features(provider) || !provider->hide_hidden_features) return true;
    bool has_features = false;
    const int count = provider->feature_count(provider->user_data);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (!provider->feature_get(provider->user_data, i, &feature)) continue;
        if (strcmp(feature.package_id, text_or(package_id, ""))) continue;
        if (!feature.hidden) return true;
        has_features = true;
    }
    return !has_features;
}

bool launcher_mod_feature_works(const TovelLauncherCModProvider* provider, const char* feature_id) {
    const int count = offers_features(provider) ? provider->feature_count(provider->user_data) : 0;
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (provider->feature_get(provider->user_data, i, &feature) && !strcmp(feature.id, feature_id) &&
            !feature.has_diagnostic)
            return true;
    }
    return false;
}

int launcher_mod_listed_feature_count(const TovelLauncherCModProvider* provider) {
    if (!offers_features(provider)) return 0;
    int listed = 0;
    const int count = provider->feature_count(provider->user_data);
    for (int i = 0; i < count; i++) {
        TovelLauncherCModFeature feature = {};
        if (provider->feature_get(provider->user_data, i, &feature)) listed += launcher_mod_feature_listed(provider, &feature);
    }
    return listed;
}
