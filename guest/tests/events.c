/* Tests events in both modes, delivered by hand and from the VBLANK interrupt. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

enum { OWN = 0xF3000001 };
static volatile int s_calls;
static void count_call(void) { s_calls++; }

static void check_marks(void) {
    int event = OpenEvent(OWN, 4, EVENT_MARKS, 0);
    DeliverEvent(OWN, 4);
    printf("disabled: %d %d\n", TestEvent(event), WaitEvent(event));
    EnableEvent(event);
    printf("waiting: %d\n", TestEvent(event));
    DeliverEvent(OWN, 8);
    printf("other spec: %d\n", TestEvent(event));
    DeliverEvent(OWN, 4);
    printf("delivered: %d then %d\n", TestEvent(event), TestEvent(event));
    DeliverEvent(OWN, 4);
    printf("waited for: %d then %d\n", WaitEvent(event), TestEvent(event));
    DeliverEvent(OWN, 4);
    UnDeliverEvent(OWN, 4);
    printf("taken back: %d\n", TestEvent(event));
    DisableEvent(event);
    DeliverEvent(OWN, 4);
    printf("disabled again: %d\n", TestEvent(event));
    CloseEvent(event);
}

static void check_calls(void) {
    int event = OpenEvent(OWN, 1, EVENT_CALLS, count_call);
    DeliverEvent(OWN, 1);
    EnableEvent(event);
    DeliverEvent(OWN, 1);
    DeliverEvent(OWN, 1);
    printf("called: %d, marked: %d\n", s_calls, TestEvent(event));
    CloseEvent(event);
}

static void check_count(void) {
    int events[40], opened = 0;
    while (opened < 40 && (events[opened] = OpenEvent(OWN, 2, EVENT_MARKS, 0)) != -1) opened++;
    printf("room for %d\n", opened);
    while (opened) CloseEvent(events[--opened]);
}

static void check_vblank(void) {
    s_calls = 0;
    int called = OpenEvent(CLASS_VBLANK, 2, EVENT_CALLS, count_call);
    int marked = OpenEvent(CLASS_VBLANK, 2, EVENT_MARKS, 0);
    EnableEvent(called);
    EnableEvent(marked);
    enable_timer_irq(3);
    for (int i = 0; i < 5; i++) WaitEvent(marked);
    disable_timer_irq(3);
    printf("frames: %d\n", s_calls);
    CloseEvent(called);
    CloseEvent(marked);
}

int main(void) {
    check_marks();
    check_calls();
    check_count();
    check_vblank();
    return 0;
}
