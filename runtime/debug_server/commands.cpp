#include "runtime/debug_server/commands.h"

#include <cstring>

const DebugCommand* find_debug_command(const char* name) {
#define ADDRESS(family) &family##_COMMANDS,
    static const DebugFamily* const FAMILIES[] = {DEBUG_FAMILIES(ADDRESS)};
#undef ADDRESS
    for (const DebugFamily* family : FAMILIES)
        for (const DebugCommand& command : *family)
            if (strcmp(command.name, name) == 0) return &command;
    return nullptr;
}
