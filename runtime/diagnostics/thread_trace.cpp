#include "runtime/diagnostics/thread_trace.h"

#include "common/log.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/memory/memory.h"

#include <algorithm>

bool g_thread_events_wanted;

namespace {

Ring<ThreadEvent> s_events;
Ring<ParityEvent> s_parity;
ParityChoice s_choice;
bool s_frozen;

u32 peek(u32 address) {
    u32 word = 0;
    psx_peek_word(address & ~3u, &word);
    return word;
}

void update_wanted() {
    const bool parity = s_parity.armed() && !s_frozen;
    g_thread_events_wanted = s_events.armed() || parity;
    fntrace_watch_dispatches(parity);
}

} // namespace

u32 thread_trace_current() {
    enum : u32 { PROCESS_BLOCK = 0x108 };
    const u32 process = peek(PROCESS_BLOCK);
    return process ? peek(process) : 0;
}

const char* thread_event_name(u32 kind) {
    switch (kind) {
    case THREAD_DISPATCH: return "dispatch";
    case THREAD_SAVE: return "save";
    case THREAD_RESTORE: return "restore";
    case THREAD_SAME: return "same";
    case THREAD_TRIGGER: return "trigger";
    case THREAD_SWITCH: return "switch_to";
    case THREAD_IN_HANDLER: return "inexc_switch_escape";
    default: return "unknown";
    }
}

void thread_trace_arm() {
    if (!s_events.armed()) s_events.arm(THREAD_EVENTS);
    update_wanted();
}
Ring<ThreadEvent>& thread_trace() { return s_events; }

static void push_event(const CPUState* cpu, u32 kind, u32 target, u32 pc) {
    enum : u32 { SAVED_REGISTERS = 8, SAVED_PC = 0x88, SAVED_STATUS = 0x94 }; // offsets in a thread's control block
    const auto saved = [=](u32 at) { return target ? peek(target + at) : 0; };
    const u32 *r = cpu->gpr, current = thread_trace_current();
    ThreadEvent e = {};
    e.cycle = psx_cycle_count;
    e.kind = kind;
    e.current = current;
    e.target = target;
    e.pc = pc;
    e.ra = r[31], e.sp = r[29];
    e.a0 = r[4], e.a1 = r[5], e.a2 = r[6], e.a3 = r[7];
    e.s0 = r[16], e.s1 = r[17], e.s2 = r[18], e.s3 = r[19];
    e.current_state = current ? peek(current) : 0;
    e.target_state = saved(0);
    e.saved_pc = saved(SAVED_PC);
    e.saved_status = saved(SAVED_STATUS);
    e.saved_sp = saved(SAVED_REGISTERS + 4 * 29);
    e.saved_ra = saved(SAVED_REGISTERS + 4 * 31);
    for (u32 i = 0; i < 4; i++) {
        e.saved_a[i] = saved(SAVED_REGISTERS + 4 * (4 + i));
        e.saved_s[i] = saved(SAVED_REGISTERS + 4 * (16 + i));
    }
    e.status = cpu->cop0[COP0_SR], e.epc = cpu->cop0[COP0_EPC];
    e.i_stat = i_stat, e.i_mask = i_mask;
    e.function = g_guest_place.function, e.store_pc = g_debug_last_store_pc;
    e.frame = u32(interrupts_vblank_count());
    e.in_exception = psx_get_in_exception() != 0;
    s_events.push(e);
}

void thread_trace_push(const CPUState* cpu, u32 kind, u32 target, u32 pc) {
    if (s_events.armed()) push_event(cpu, kind, target, pc);
    parity_trace_note(cpu, kind, pc);
}

// --- Parity ---

static void watch_chosen_words() {
    for (const u32 word : s_choice.words)
        if (word) store_trace_add(word, word + 4);
}

void parity_trace_choose(const ParityChoice& choice) {
    s_choice = choice;
    if (s_parity.armed()) watch_chosen_words();
}
const ParityChoice& parity_trace_choice() { return s_choice; }
bool parity_trace_is_armed() { return s_parity.armed(); }
bool parity_trace_is_frozen() { return s_frozen; }
Ring<ParityEvent>& parity_trace() { return s_parity; }

void parity_trace_reset() {
    if (s_parity.capacity()) s_parity.arm(PARITY_EVENTS);
    s_frozen = false;
    update_wanted();
}

bool parity_trace_arm(bool on) {
    if (on && !s_parity.armed()) {
        watch_chosen_words();
        s_parity.arm(PARITY_EVENTS);
    }
    if (!on) s_parity.disarm();
    update_wanted();
    return on == s_parity.armed();
}

void parity_trace_note(const CPUState* cpu, u32 kind, u32 pc) {
    enum : u32 { SAVED_PC = 0x88 }; // offset in a thread's control block
    const u32 thread = thread_trace_current();
    if (!s_parity.armed() || s_frozen || (s_choice.thread && thread != s_choice.thread)) return;
    ParityEvent event = {
        psx_cycle_count, u32(interrupts_vblank_count()), kind, thread, pc, cpu->gpr[31], cpu->gpr[29], 0, 0, {}};
    if (s_choice.thread) event.saved_pc = peek(s_choice.thread + SAVED_PC), event.state = peek(s_choice.thread);
    std::transform(s_choice.words, s_choice.words + PARITY_WORDS, event.values, [](u32 word) { return word ? peek(word) : 0; });
    s_frozen = s_choice.trigger && pc == s_choice.trigger;
    if (s_frozen) event.kind = THREAD_TRIGGER;
    s_parity.push(event);
    if (s_frozen) update_wanted();
}

void parity_trace_init() {
    const bool parity = env_on("PSX_PARITY_TRACE");
    if (parity) {
        ParityChoice choice = {env_address("PSX_PARITY_TCB", 0xA000E35C),
                               env_address("PSX_PARITY_TRIGGER", 0x800CD3F8),
                               {0x801FEB78, 0x8006D9AC, 0x800CD3F8, 0x800CD3FC, 0x800CD404, 0x800200F4}};
        if (std::vector<u32> words = env_addresses("PSX_PARITY_WATCH"); !words.empty()) {
            words.resize(PARITY_WORDS);
            std::ranges::copy(words, choice.words);
        }
        parity_trace_choose(choice);
        parity_trace_arm(true);
        log_warn("parity trace ARMED tcb=0x%08X trigger=0x%08X (%d watch)", choice.thread, choice.trigger,
                 int(std::count_if(choice.words, choice.words + PARITY_WORDS, [](u32 word) { return word != 0; })));
    }
    if (!parity && !env_on("PSX_DEVTRACE")) return;
    event_ring_arm(DEVICE_TRACE_RECORDS);
    log_warn("device-event trace ARMED");
}
