#include "runtime/state/state_polls.h"

#include "runtime/core/interrupts.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/memory/memory.h"
#include "runtime/state/savestate.h"

#include <initializer_list>

void state_polls_start() {
    static bool s_started;
    if (s_started) return;
    s_started = true;
    psx_poll_add(savestate_poll);
    psx_poll_add(psx_selfcheck_poll);
    psx_poll_add(psx_rewind_poll);
}

static bool s_saves_end_first;
void state_let_saves_end(bool on) { s_saves_end_first = on; }

bool state_guest_is_saving() { return s_saves_end_first && sio_card_is_being_written(); }

bool state_has_to_wait() {
    static bool s_told;
    const bool waits = state_guest_is_saving();
    if (waits && !s_told && g_state_hooks && g_state_hooks->waits) g_state_hooks->waits();
    return s_told = waits;
}

bool state_can_resume_at(u32 pc) {
    for (u32 place : {0x80000000u, 0x80000080u, 0xBFC00180u})
        if (pc == place) return false;
    u32 word;
    return pc && psx_peek_code(pc, &word);
}
