// The keys and buttons of the other consoles' launchers. Each console keeps them in a file of its own, and has one row of
// functions here, which launcher/bindings/bindings.h calls.
#pragma once

#include "launcher/model/model.h"

struct ConsoleBindings { // players and rows from 0; the functions for pads may be null
    const char* profile; // null: for consoles without a row of their own
    const char* default_file;
    void (*load)(const std::string& path);
    u32 (*key)(int player, u32 row, u32 slot); // scancode; 0: none
    void (*set_key)(int player, u32 row, u32 slot, u32 key);
    std::string (*pad_label)(const LauncherModel* model, int player, u32 row);
    void (*set_pad)(LauncherModel* model, int player, u32 row, int kind, int index,
                    int sign); // PadBindingKind
    void (*reset_keys)(int player);
    void (*reset_pad)(LauncherModel* model, int player);
};
extern const ConsoleBindings SNES_BINDINGS, N64_BINDINGS, NES_BINDINGS, GENESIS_BINDINGS, GAME_BOY_BINDINGS, GENERIC_BINDINGS;

const ConsoleBindings* console_bindings(const LauncherModel* model); // null for the PlayStation
