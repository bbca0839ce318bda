#include "launcher/consoles/binding_store.h"

#include "launcher/text.h"

const ConsoleBindings* console_bindings(const LauncherModel* model) {
    static constexpr const ConsoleBindings* consoles[] = {&SNES_BINDINGS, &N64_BINDINGS, &NES_BINDINGS, &GENESIS_BINDINGS,
                                                          &GAME_BOY_BINDINGS};
    const std::string id = model->profile->id;
    if (id == "psx") return nullptr;
    for (const ConsoleBindings* console : consoles)
        if (id == console->profile) return console;
    return id == "gbc" ? &GAME_BOY_BINDINGS : &GENERIC_BINDINGS;
}
