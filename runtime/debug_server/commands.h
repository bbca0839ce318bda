// The table of commands: a row and a function each, in families of one file. A new family is a file that ends with its
// rows, a name below, and a name in commands.cpp.
#pragma once

#include "runtime/debug_server/reply.h"
#include "runtime/debug_server/request.h"

#include <span>

struct DebugCommand {
    const char* name;
    void (*run)(const DebugRequest& request, DebugReply& reply);
};
using DebugFamily = std::span<const DebugCommand>;

extern const DebugFamily RUN_COMMANDS, MEMORY_COMMANDS, FRAME_COMMANDS, ACCESS_COMMANDS, PAD_COMMANDS,
    PICTURE_COMMANDS, WINDOW_COMMANDS;
extern const DebugFamily TIME_COMMANDS, CDROM_COMMANDS, DMA_COMMANDS, MDEC_COMMANDS, SOUND_COMMANDS,
    SIO_COMMANDS, CARD_COMMANDS, STATE_COMMANDS, CORE_COMMANDS, CALL_COMMANDS, LOADING_COMMANDS,
    MOD_COMMANDS, HOST_COMMANDS, GEOMETRY_COMMANDS, WIDESCREEN_COMMANDS;
extern const DebugFamily STORE_COMMANDS, DISPATCH_COMMANDS, KERNEL_COMMANDS, INTERRUPT_COMMANDS, INTERPRETER_COMMANDS,
    OVERLAY_COMMANDS, PROBE_COMMANDS, CAPTURE_COMMANDS, HOST_TIME_COMMANDS;
extern const DebugFamily GPU_COMMANDS, DISPLAY_COMMANDS, RENDERER_COMMANDS, RENDER_PASS_COMMANDS, VIDEO_COMMANDS;

const DebugCommand* find_debug_command(const char* name); // null: there is none
