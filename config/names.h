// What titles and players write in their files, and the numbers that it stands for everywhere.
#pragma once

constexpr const char* RENDERER_NAMES[] = {"software", "opengl", "vulkan"};

enum PlayerMode { PLAYER_ANALOG = 1, PLAYER_DIGITAL = 2 }; // what a player's controller is for the game
