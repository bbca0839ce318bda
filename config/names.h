// What titles and players write in their files, and the numbers that it stands for everywhere.
#pragma once

constexpr const char* RENDERER_NAMES[] = {"software", "opengl", "vulkan"};

// What a player's controller is for the game. PLAYER_BY_GAME is plain, as a console's is, until the game switches its sticks on.
enum PlayerMode { PLAYER_BY_GAME, PLAYER_ANALOG, PLAYER_DIGITAL };
