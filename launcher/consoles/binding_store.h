// The keys and buttons of the other consoles' launchers. Most consoles keep them in files of their own, and have a table of
// functions for them. The functions in launcher/bindings/bindings.h use these tables.
#pragma once

#include "launcher/model/model.h"

// Reads and changes the bindings of one console. Players and rows count from 0. The functions for pads may be null.
struct ConsoleBindings {
    const char* profile; // ID of the console's profile; null in the table for consoles without their own
    const char* default_file;
    void (*load)(const std::string& path);
    u32 (*key)(int player, u32 row, u32 slot); // returns a scancode, or 0 for none
    void (*set_key)(int player, u32 row, u32 slot, u32 key);
    std::string (*pad_label)(const LauncherModel* model, int player, u32 row);
    // `kind` is a PadBindingKind.
    void (*set_pad)(LauncherModel* model, int player, u32 row, int kind, int index, int sign);
    void (*reset_keys)(int player);
    void (*reset_pad)(LauncherModel* model, int player);
};
extern const ConsoleBindings SNES_BINDINGS, N64_BINDINGS, NES_BINDINGS, GENESIS_BINDINGS, GAME_BOY_BINDINGS, GBA_BINDINGS,
    GENERIC_BINDINGS;

const ConsoleBindings* console_bindings(const LauncherModel* model); // returns null for the PlayStation
// Returns whether the console's launcher binds the buttons of gamepads. If it doesn't, it only shows the players' keys.
bool binds_gamepads(const LauncherModel* model);
