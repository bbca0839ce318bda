#include "launcher/consoles/binding_store.h"

#include "launcher/bindings/bindings.h"
#include "launcher/consoles/other_bindings.h"

const ConsoleBindings* console_bindings(const LauncherModel* model) {
    static constexpr const ConsoleBindings* consoles[] = {&SNES_BINDINGS,    &N64_BINDINGS,      &NES_BINDINGS,
                                                          &GENESIS_BINDINGS, &GAME_BOY_BINDINGS, &GBA_BINDINGS};
    if (model->profile->is_playstation()) return nullptr;
    const std::string id = model->profile->id;
    for (const ConsoleBindings* console : consoles)
        if (id == console->profile) return console;
    return id == "gbc" ? &GAME_BOY_BINDINGS : &GENERIC_BINDINGS;
}

bool binds_gamepads(const LauncherModel* model) {
    const ConsoleBindings* console = console_bindings(model);
    return !console || console->set_pad;
}

const ConsoleGamepads* console_gamepads(const LauncherModel* model) {
    static constexpr ConsoleGamepads psx = {launcher_binds_save_psx_gamepad, launcher_binds_rename_psx_gamepad,
                                            launcher_binds_delete_psx_gamepad},
                                     snes = {launcher_binds_save_snes_gamepad, launcher_binds_rename_snes_gamepad,
                                             launcher_binds_delete_snes_gamepad},
                                     n64 = {launcher_binds_save_n64_gamepad, launcher_binds_rename_n64_gamepad,
                                            launcher_binds_delete_n64_gamepad};
    const ConsoleBindings* console = console_bindings(model);
    return !console ? &psx : console == &SNES_BINDINGS ? &snes : console == &N64_BINDINGS ? &n64 : nullptr;
}
