// Settings that exist in several places with the same values: the player's settings, the launcher, the in-game menu, the
// title's defaults, and the running game. Code that copies settings from one place to another iterates over this list.
#pragma once

#include "config/runtime_config.h"
#include "config/user_settings.h"
#include "launcher/launcher.h"
#include "runtime/audio/audio.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/menu/game_menu.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/window/menu_host.h"

// Where a setting is stored. A member is null if the setting doesn't exist in that place.
template <typename T, typename Proposed = T> struct SharedSetting {
    PSXTovelV4::Setting<T> PSXTovelV4::UserSettings::*setting;
    i32 TovelLauncherCSettings::*launcher = nullptr;
    // Applies the setting once the launcher has closed. If null, the setting is read from Start::settings.
    void (*apply)(T) = nullptr;
    Proposed PSXTovelV4::RuntimeConfig::*title = nullptr;
    i32 PsxHostVideoSettings::*menu = nullptr;
};

template <typename Visit> void each_shared_setting(Visit visit) {
    using Player = PSXTovelV4::UserSettings;
    using Launcher = TovelLauncherCSettings;
    using Title = PSXTovelV4::RuntimeConfig;
    using Menu = PsxHostVideoSettings;
    using Switch = SharedSetting<bool>;
    using Number = SharedSetting<int>;
    visit(SharedSetting<int, u32>{&Player::renderer, &Launcher::renderer_id, nullptr, &Title::renderer, &Menu::renderer});
    visit(Switch{&Player::render_thread, &Launcher::render_thread, nullptr, &Title::render_thread, &Menu::render_thread});
    visit(Switch{&Player::present_thread, &Launcher::present_thread, nullptr, &Title::present_thread, &Menu::present_thread});
    visit(Switch{&Player::frame_generation, &Launcher::smooth_motion, nullptr, &Title::frame_generation,
                 &Menu::frame_generation});
    visit(Number{&Player::fullscreen, &Launcher::fullscreen});
    visit(Number{.setting = &Player::internal_resolution, .title = &Title::internal_resolution});
    visit(Number{.setting = &Player::vsync, .title = &Title::vsync});
    visit(Switch{.setting = &Player::fast_boot, .title = &Title::fast_boot});
    visit(Switch{.setting = &Player::bios_hle, .title = &Title::bios_hle});
    visit(Switch{.setting = &Player::auto_skip_fmv, .title = &Title::auto_skip_fmv});
    visit(Switch{.setting = &Player::frame_interpolation, .title = &Title::frame_interpolation});
    visit(Number{.setting = &Player::frame_interpolation_fps, .title = &Title::frame_interpolation_fps});
    visit(Number{&Player::volume, &Launcher::volume, host_volume_set});
    visit(Switch{&Player::skip_launcher, &Launcher::skip_launcher});
    visit(Switch{.setting = &Player::pause_in_menu, .apply = [](bool pauses) { g_pause_in_menu = pauses; }});
    visit(SharedSetting<u8>{&Player::fast_forward_mode, &Launcher::fast_forward_mode});
    visit(Number{&Player::disc_selected, &Launcher::disc_selected});
    visit(Switch{&Player::multitap, &Launcher::multitap});
    visit(Switch{&Player::multitap_analog, &Launcher::multitap_analog, sio_set_multitap_analog, &Title::multitap_analog});
    visit(Switch{.setting = &Player::low_latency_input, .title = &Title::low_latency_input});
}

// The gamepad shortcuts, and where the player's choice for each is stored.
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
