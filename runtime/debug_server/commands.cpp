#include "runtime/debug_server/commands.h"

#include <cstring>

static const DebugFamily* const s_families[] = {
    &RUN_COMMANDS,  &MEMORY_COMMANDS, &FRAME_COMMANDS, &ACCESS_COMMANDS, &PAD_COMMANDS,   &PICTURE_COMMANDS,
    &TIME_COMMANDS, &CDROM_COMMANDS,  &DMA_COMMANDS,   &MDEC_COMMANDS,   &SOUND_COMMANDS, &SIO_COMMANDS,
    &CARD_COMMANDS, &STATE_COMMANDS,  &CORE_COMMANDS,  &CALL_COMMANDS,   &WINDOW_COMMANDS,
    &LOADING_COMMANDS, &MOD_COMMANDS, &HOST_COMMANDS, &GEOMETRY_COMMANDS, &WIDESCREEN_COMMANDS,
    &STORE_COMMANDS, &DISPATCH_COMMANDS, &KERNEL_COMMANDS, &INTERRUPT_COMMANDS, &INTERPRETER_COMMANDS, &OVERLAY_COMMANDS,
    &PROBE_COMMANDS, &CAPTURE_COMMANDS, &HOST_TIME_COMMANDS,
    &GPU_COMMANDS, &DISPLAY_COMMANDS, &RENDERER_COMMANDS, &RENDER_PASS_COMMANDS, &VIDEO_COMMANDS};

const DebugCommand* find_debug_command(const char* name) {
    for (const DebugFamily* family : s_families)
        for (const DebugCommand& command : *family)
            if (strcmp(command.name, name) == 0) return &command;
    return nullptr;
}
