// The settings that a title proposes, and that the player changes in settings.toml, in the launcher and in the game's menu
// alike. Whoever carries them from one of these records to another goes through the list.
#pragma once

#include "config/runtime_config.h"
#include "config/user_settings.h"
#include "launcher/launcher.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/menu_host.h"

template <typename Title, typename T> struct SharedSetting {
    Title PSXTovelV4::RuntimeConfig::*title;
    PSXTovelV4::Setting<T> PSXTovelV4::UserSettings::*setting;
    i32 TovelLauncherCSettings::*launcher;
    i32 PsxHostVideoSettings::*menu;
};

template <typename Visit> void each_shared_setting(Visit visit) {
    using Title = PSXTovelV4::RuntimeConfig;
    using Player = PSXTovelV4::UserSettings;
    using Launcher = TovelLauncherCSettings;
    using Menu = PsxHostVideoSettings;
    visit(SharedSetting<u32, int>{&Title::renderer, &Player::renderer, &Launcher::renderer_id, &Menu::renderer});
    visit(SharedSetting<bool, bool>{&Title::render_thread, &Player::render_thread, &Launcher::render_thread,
                                    &Menu::render_thread});
    visit(SharedSetting<bool, bool>{&Title::present_thread, &Player::present_thread, &Launcher::present_thread,
                                    &Menu::present_thread});
    visit(SharedSetting<bool, bool>{&Title::frame_generation, &Player::frame_generation, &Launcher::smooth_motion,
                                    &Menu::frame_generation});
}

// Shortcuts on gamepads, by their numbers.
struct ShortcutSetting {
    HotkeyShortcut number;
    PSXTovelV4::Setting<int> PSXTovelV4::UserSettings::*pad;
};
inline constexpr ShortcutSetting SHORTCUT_SETTINGS[SHORTCUTS] = {
    {SHORTCUT_REWIND, &PSXTovelV4::UserSettings::rewind_pad},
    {SHORTCUT_SAVE_STATE_MENU, &PSXTovelV4::UserSettings::save_state_menu_pad},
    {SHORTCUT_FAST_FORWARD, &PSXTovelV4::UserSettings::fast_forward_pad},
    {SHORTCUT_FAST_FORWARD_TOGGLE, &PSXTovelV4::UserSettings::fast_forward_toggle_pad},
};
