// The table of debug commands. Each command has a function and a row in the file of its family. To add a family, write a file
// that ends with the rows of its commands, and add its name to DEBUG_FAMILIES.
#pragma once

#include "runtime/debug_server/reply.h"
#include "runtime/debug_server/request.h"

#include <span>

struct DebugCommand {
    const char* name;
    void (*run)(const DebugRequest& request, DebugReply& reply);
};
using DebugFamily = std::span<const DebugCommand>;

// clang-format off
#define DEBUG_FAMILIES(FAMILY) \
    FAMILY(ABSENT) FAMILY(ACCESS) FAMILY(CALL) FAMILY(CAPTURE) FAMILY(CARD) FAMILY(CDROM) FAMILY(DISPATCH) \
    FAMILY(DISPLAY) FAMILY(DMA) FAMILY(EVENT) FAMILY(FRAME) FAMILY(GEOMETRY) FAMILY(GPU) FAMILY(HEADSET) \
    FAMILY(HOOK) FAMILY(HOST) FAMILY(HOST_TIME) FAMILY(INSTRUCTION) FAMILY(INTERPRETER) FAMILY(INTERRUPT) \
    FAMILY(KERNEL) FAMILY(LOADING) FAMILY(MDEC) FAMILY(MEMORY) FAMILY(MOD) FAMILY(OVERLAY) FAMILY(PAD) \
    FAMILY(PICTURE) FAMILY(PROBE) FAMILY(PROFILE) FAMILY(RENDERER) FAMILY(RENDER_PASS) FAMILY(RUN) FAMILY(SIO) \
    FAMILY(SOUND) FAMILY(STATE) FAMILY(STORE) FAMILY(THREAD) FAMILY(TIME) FAMILY(VIDEO) FAMILY(WIDESCREEN) \
    FAMILY(WINDOW)
// clang-format on

#define DECLARE_FAMILY(name) extern const DebugFamily name##_COMMANDS;
DEBUG_FAMILIES(DECLARE_FAMILY)
#undef DECLARE_FAMILY

const DebugCommand* find_debug_command(const char* name); // returns null if there is no such command
