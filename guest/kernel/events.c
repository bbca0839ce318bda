/* Events notify programs of interrupts and of what devices have done, by a mark or a callback. */
#include "guest/kernel/kernel.h"

enum { EVENT_HANDLE = 0xF1000000 };

static Event* events_end(void) { return (Event*)((u8*)tables.events + tables.events_size); }

/* Returns the handle's event. An invalid handle, such as the -1 of a failed OpenEvent, gets a dummy that is always free. */
static Event* event_of(u32 handle) {
    static Event nobody;
    Event* event = tables.events + (handle & 0xFFFF);
    return event < events_end() ? event : &nobody;
}

void deliver_event(u32 class, u32 spec) {
    Event* end = events_end();
    for (Event* event = tables.events; event < end; event++) {
        if (event->status != EVENT_WAITING || event->class != class || event->spec != spec) continue;
        if (event->mode == EVENT_MARKS)
            event->status = EVENT_READY;
        else if (event->mode == EVENT_CALLS && event->function)
            event->function();
    }
}

void undeliver_event(u32 class, u32 spec) {
    Event* end = events_end();
    for (Event* event = tables.events; event < end; event++)
        if (event->status == EVENT_READY && event->mode == EVENT_MARKS && event->class == class && event->spec == spec)
            event->status = EVENT_WAITING;
}

int find_free_event(void) {
    Event* end = events_end();
    for (Event* event = tables.events; event < end; event++)
        if (event->status == EVENT_FREE) return event - tables.events;
    return -1;
}

int open_event(u32 class, u32 spec, u32 mode, void (*function)(void)) {
    int index = find_free_event();
    if (index < 0) return -1;
    Event* event = tables.events + index;
    event->class = class;
    event->spec = spec;
    event->mode = mode;
    event->function = function;
    event->status = EVENT_DISABLED;
    return EVENT_HANDLE | index;
}

int close_event(u32 handle) {
    event_of(handle)->status = EVENT_FREE;
    return 1;
}

int enable_event(u32 handle) {
    Event* event = event_of(handle);
    if (event->status != EVENT_FREE) event->status = EVENT_WAITING;
    return 1;
}

int disable_event(u32 handle) {
    Event* event = event_of(handle);
    if (event->status != EVENT_FREE) event->status = EVENT_DISABLED;
    return 1;
}

int test_event(u32 handle) {
    Event* event = event_of(handle);
    if (event->status != EVENT_READY) return 0;
    event->status = EVENT_WAITING;
    return 1;
}

int wait_event(u32 handle) {
    volatile Event* event = event_of(handle);
    for (;;) {
        u32 status = event->status;
        if (status == EVENT_READY) {
            event->status = EVENT_WAITING;
            return 1;
        }
        if (status != EVENT_WAITING) return 0;
    }
}

/* ---- Threads ---- */

enum { THREAD_HANDLE = 0xFF000000 };

int find_free_thread(void) {
    u32 count = tables.threads_size / sizeof(Thread);
    for (u32 i = 0; i < count; i++)
        if (tables.threads[i].status == THREAD_FREE) return i;
    return -1;
}

/* Creates a thread, but leaves SR in its block as it is: a program that wants interrupts in its
 * thread enables them there itself. */
int open_thread(u32 pc, u32 sp, u32 gp) {
    int index = find_free_thread();
    if (index < 0) return -1;
    Thread* thread = tables.threads + index;
    thread->status = THREAD_USED;
    thread->type = 0x1000;
    thread->epc = pc;
    thread->registers[28] = gp;
    thread->registers[29] = sp;
    thread->registers[30] = sp;
    return THREAD_HANDLE | index;
}

int close_thread(u32 handle) {
    u32 index = handle & 0xFFFF;
    if (index < tables.threads_size / sizeof(Thread)) tables.threads[index].status = THREAD_FREE;
    return 1;
}
