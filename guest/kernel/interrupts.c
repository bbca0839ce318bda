/* Runs the handler chains, and defines the kernel's own elements for system calls, timers and the rest.
 *
 * Every element reads the interrupt registers again, because an earlier one may have handled the interrupt. */
#include "guest/kernel/kernel.h"

enum { EXCEPTION_INTERRUPT = 0, EXCEPTION_SYSCALL = 8, UNRESOLVED_EXCEPTION = 0x40 };

extern u8 exception_stack_top[];
JumpBuffer* exit_buffer;
static JumpBuffer s_default_exit;
/* Set if the kernel acknowledges the interrupt after its event: timers 0 to 2, then VBLANK. */
static u32 s_clear_on_timer[4];
static u32 s_clear_on_default; /* has a bit for each interrupt that check_rest acknowledges */

void run_chains(void) {
    for (u32 i = 0; i < 4; i++) {
        ChainElement* next;
        for (ChainElement* element = tables.chains[i].first; element; element = next) {
            next = element->next; /* an element may remove itself */
            if (!element->check) continue;
            int found = element->check();
            if (found && element->act) element->act(found);
        }
    }
    leave_exception();
}

JumpBuffer* reset_exit(void) {
    s_default_exit.pc = (u32)return_from_exception;
    s_default_exit.sp = (u32)exception_stack_top;
    exit_buffer = &s_default_exit;
    return exit_buffer;
}

void hook_exit(JumpBuffer* buffer) { exit_buffer = buffer; }

int chain_add(int chain, ChainElement* element) {
    ChainHead* head = &tables.chains[chain & 3];
    element->next = head->first;
    head->first = element;
    return 0;
}

ChainElement* chain_remove(int chain, ChainElement* element) {
    for (ChainElement** link = &tables.chains[chain & 3].first; *link; link = &(*link)->next) {
        if (*link != element) continue;
        *link = element->next;
        return element;
    }
    return 0;
}

/* ---- System calls and other exceptions ---- */

static int check_syscall(void) {
    Thread* thread = tables.process->thread;
    u32 kind = thread->cause >> 2 & 31;
    if (kind == EXCEPTION_INTERRUPT) return 0;
    if (kind != EXCEPTION_SYSCALL) {
        deliver_event(CLASS_EXCEPTION, SPEC_HANDLER);
        ((void (*)(void))table_a[UNRESOLVED_EXCEPTION])(); /* programs put their own handler there */
        return_from_exception();                           /* the handler may have changed where the program continues */
    }

    enum { MAY_INTERRUPT = 0x404 }; /* the bits of SR that enable interrupts, as the exception has shifted them */
    thread->epc += 4;
    switch (thread->registers[4]) {
    case 0: break;
    case 1:
        thread->registers[2] = (thread->sr & MAY_INTERRUPT) == MAY_INTERRUPT;
        thread->sr &= ~MAY_INTERRUPT;
        break;
    case 2: thread->sr |= MAY_INTERRUPT; break;
    case 3:
        thread->registers[2] = 1;
        tables.process->thread = (Thread*)thread->registers[5];
        break;
    default: deliver_event(CLASS_EXCEPTION, 0x4000);
    }
    return_from_exception();
}

/* ---- Timers and VBLANK ---- */

static void acknowledge_and_leave(u32 timer) {
    if (!s_clear_on_timer[timer]) return;
    interrupt_acknowledge(timer == 3 ? (u32)IRQ_VBLANK : (u32)IRQ_TIMER0 << timer);
    return_from_exception();
}

static int check_timer(u32 timer) {
    if (!interrupt_pending(timer == 3 ? (u32)IRQ_VBLANK : (u32)IRQ_TIMER0 << timer)) return 0;
    deliver_event(CLASS_TIMER + timer, SPEC_INTERRUPTED);
    return 1;
}

static int check_timer0(void) { return check_timer(0); }
static int check_timer1(void) { return check_timer(1); }
static int check_timer2(void) { return check_timer(2); }
static int check_vblank(void) { return check_timer(3); }
static void act_timer0(int found) { (void)found, acknowledge_and_leave(0); }
static void act_timer1(int found) { (void)found, acknowledge_and_leave(1); }
static void act_timer2(int found) { (void)found, acknowledge_and_leave(2); }
static void act_vblank(int found) { (void)found, acknowledge_and_leave(3); }

int clear_on_timer(int timer, int flag) {
    u32 old = s_clear_on_timer[timer & 3];
    s_clear_on_timer[timer & 3] = flag;
    return old;
}

/* ---- The remaining interrupts and exceptions ---- */

static int check_rest(void) {
    /* Event class for each interrupt bit; timers 1 and 2 share one. */
    static const u8 classes[11] = {1, 2, 3, 4, 5, 6, 6, 8, 0xB, 9, 0xA};
    u32 pending = I_STAT & I_MASK;
    for (u32 irq = 0; irq < 11; irq++) {
        if (!(pending >> irq & 1)) continue;
        deliver_event(0xF0000000 + classes[irq], SPEC_HANDLER);
        if (s_clear_on_default >> irq & 1) interrupt_acknowledge(1u << irq);
    }
    return 0;
}

int clear_on_default(int irq, int flag) {
    u32 bit = 1u << (irq & 31);
    int old = (s_clear_on_default & bit) != 0;
    s_clear_on_default = flag ? s_clear_on_default | bit : s_clear_on_default & ~bit;
    return old;
}

/* ---- Installing ---- */

int install_timer_handlers(int chain) {
    static ChainElement elements[4];
    static int (*const checks[4])(void) = {check_timer0, check_timer1, check_timer2, check_vblank};
    static void (*const acts[4])(int) = {act_timer0, act_timer1, act_timer2, act_vblank};
    for (u32 i = 0; i < 4; i++) { /* each one is added at the front, so VBLANK comes first */
        s_clear_on_timer[i] = 1;
        elements[i].check = checks[i];
        elements[i].act = acts[i];
        chain_add(chain, &elements[i]);
    }
    return 0;
}

int install_syscall_handler(int chain) {
    static ChainElement element;
    element.check = check_syscall;
    element.act = 0;
    return chain_add(chain, &element);
}

int install_default_handler(int chain) {
    static ChainElement element;
    s_clear_on_default = 0;
    element.check = check_rest;
    element.act = 0;
    return chain_add(chain, &element);
}
