#include "runtime/state/state_polls.h"

#include "runtime/core/interrupts.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/memory/memory.h"
#include "runtime/state/savestate.h"
#include "runtime/state/self_check.h"

#include <initializer_list>

void state_polls_start() {
    static bool s_started;
    if (s_started) return;
    s_started = true;
    psx_poll_add(savestate_poll);
    psx_poll_add(psx_selfcheck_poll);
    psx_poll_add(psx_rewind_poll);
}

bool state_has_to_wait(bool is_requested) {
    static bool s_told;
    const bool waits = sio_guest_is_saving() || psx_selfcheck_resim_active();
    if (!is_requested) return waits;
    if (waits != s_told && g_state_hooks && g_state_hooks->waits) g_state_hooks->waits(waits);
    return s_told = waits;
}

bool state_can_resume_at(u32 pc) {
    for (u32 place : {0x80000000u, 0x80000080u, 0xBFC00180u})
        if (pc == place) return false;
    u32 word;
    return pc && psx_peek_code(pc, &word);
}
