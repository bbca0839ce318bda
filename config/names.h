// Names in configuration files, and the numbers that they stand for.
#pragma once

constexpr const char* RENDERER_NAMES[] = {"software", "opengl", "vulkan"};

// How the game sees a player's controller. With PLAYER_BY_GAME, the controller starts without sticks, like the console's
// own, until the game turns them on.
enum PlayerMode { PLAYER_BY_GAME, PLAYER_ANALOG, PLAYER_DIGITAL };

// The program's own shortcuts on gamepads.
enum HotkeyShortcut {
    SHORTCUT_REWIND,
    SHORTCUT_SAVE_STATE_MENU,
    SHORTCUT_FAST_FORWARD, // while held
    SHORTCUT_FAST_FORWARD_TOGGLE,
    SHORTCUTS
};
