#include "guest/kernel/disc.h"

enum {
    GET_STATUS = 0x01,
    SET_LOCATION = 0x02,
    READ = 0x06,
    PAUSE = 0x09,
    INIT = 0x0A,
    SET_MODE = 0x0E,
    SEEK = 0x15,
    READ_RAW = 0x1B
};
enum { DATA_READY = 1, COMPLETE = 2, ACKNOWLEDGED = 3, DATA_END = 4, FAILED = 5 };
enum { MODE_DOUBLE_SPEED = 0x80, MODE_WHOLE_SECTOR = 0x20, MODE_SUBHEADER = 0x10 };
enum { DMA_CHANNEL = 3 };
/* The drive answers with its status within a millisecond or two, but a seek may take seconds. */
enum { STATUS_PATIENCE = 10 * MILLISECOND, PATIENCE = 4000 * MILLISECOND };

/* Event specs of class F0000003. */
enum { LAST_SECTOR = 0x10, COMMAND_DONE = 0x20, READ_DONE = 0x80 };

typedef struct Step {
    u8 command;
    u8 count;
    u8 parameters[3];
} Step;

static Step s_steps[4];
static volatile int s_step_count; /* number of steps in s_steps; 0 if the kernel isn't using the drive */
static volatile int s_step;
/* Set once the caller's data is complete or a command has failed. The drive's head may still be coming to rest then. */
static volatile int s_data_here;
static volatile int s_failed;
/* Set if the current command comes from a call that doesn't wait. */
static int s_delivers_events;
static int s_handlers_installed;
/* Set if the drive's interrupt was off before the commands, and has to be turned off again after them. */
static int s_unmasked;

static u8* s_to;
static u32 s_sectors_left, s_sector_words;
static u8* s_status_to;
static u8 s_status, s_error;

/* ---- Commands ---- */

static void send(const Step* step) {
    for (Patience patience = {STATUS_PATIENCE}; DISC_BANK & DISC_BUSY && is_patient(&patience);) {
    }
    DISC_BANK = 0;
    for (int i = 0; i < step->count; i++) DISC_REG2 = step->parameters[i];
    DISC_REG1 = step->command;
}

static int is_read(int command) { return command == READ || command == READ_RAW; }
static int answers_twice(int command) { return command == PAUSE || command == INIT || command == SEEK; }

static void end(int failed) {
    s_failed = failed;
    s_data_here = 1;
    s_step_count = 0;
    if (s_unmasked) I_MASK &= ~IRQ_DISC;
    s_unmasked = 0;
    if (!s_delivers_events) return;
    deliver_event(CLASS_DISC, failed ? (u32)SPEC_ERROR : (u32)COMMAND_DONE);
    if (!failed && s_to) deliver_event(CLASS_DISC, READ_DONE);
}

static void run_next_step(void) {
    if (++s_step < s_step_count)
        send(&s_steps[s_step]);
    else
        end(0);
}

static void take_sector(void) {
    DISC_BANK = 0;
    DISC_REG3 = 0x80; /* request the data */
    DMA_ENABLE |= 8u << DMA_CHANNEL * 4;
    DMA_ADDRESS(DMA_CHANNEL) = (u32)s_to & 0xFFFFFF;
    DMA_BLOCKS(DMA_CHANNEL) = 1 << 16 | s_sector_words;
    DMA_CONTROL(DMA_CHANNEL) = DMA_BUSY | DMA_TRIGGER;
    for (Patience patience = {STATUS_PATIENCE}; DMA_CONTROL(DMA_CHANNEL) & DMA_BUSY && is_patient(&patience);) {
    }
    DISC_BANK = 0;
    DISC_REG3 = 0;
    s_to += s_sector_words * 4;
}

/* Handles one answer of the drive, if there is one. Interrupts must be off. */
static void serve(void) {
    DISC_BANK = 1;
    int kind = DISC_REG3 & 7;
    if (!kind) return;
    int command = s_steps[s_step].command;
    int wanted = kind == DATA_READY && is_read(command) && s_sectors_left;
    u8 answer[2] = {0, 0};
    for (int i = 0; DISC_BANK & DISC_ANSWER_READY && i < 16; i++) {
        u8 byte = DISC_REG1;
        if (i < 2) answer[i] = byte;
    }
    s_status = answer[0];
    if (wanted) take_sector();
    DISC_BANK = 1;
    DISC_REG3 = 0x1F;
    interrupt_acknowledge(IRQ_DISC);

    if (kind == FAILED) {
        s_error = answer[1];
        end(1);
    } else if (kind == ACKNOWLEDGED) {
        if (s_status_to) *s_status_to = s_status;
        if (is_read(command)) return;
        if (!answers_twice(command))
            run_next_step();
        else if (s_step + 1 == s_step_count && command == PAUSE)
            s_data_here = 1;
    } else if (kind == COMPLETE) {
        if (answers_twice(command)) run_next_step();
    } else if (wanted && --s_sectors_left == 0) {
        if (s_delivers_events) deliver_event(CLASS_DISC, LAST_SECTOR);
        run_next_step();
    }
}

/* Discards what the drive reported on its own, such as an open lid, so that it isn't taken for an answer to the next
 * command. */
static void forget_what_waits(void) {
    enum { MOST = 4 }; /* number of attempts, because several answers may be queued */
    DISC_BANK = 1;
    for (int i = 0; DISC_REG3 & 7 && i < MOST; i++) DISC_REG3 = 0x1F;
    interrupt_acknowledge(IRQ_DISC);
}

static void begin(const Step* steps, int count, int delivers_events) {
    u32 sr = interrupts_off();
    forget_what_waits();
    copy_bytes(s_steps, steps, count * sizeof *steps);
    s_step = 0;
    s_failed = 0;
    s_data_here = 0;
    s_delivers_events = delivers_events;
    s_step_count = count;
    if (s_handlers_installed && !(I_MASK & IRQ_DISC)) {
        I_MASK |= IRQ_DISC;
        s_unmasked = 1;
    }
    send(&s_steps[0]);
    interrupts_restore(sr);
}

/* Waits until the flag is set (`value` 1) or clear (`value` 0). Returns 0 after a timeout. Polls the drive if interrupts are
 * off, or if the kernel's handlers aren't installed. */
static int wait_for(volatile int* flag, int value, int ticks) {
    enum { INTERRUPTS_ON = 0x401 };
    for (Patience patience = {ticks}; is_patient(&patience);) {
        if (!!*flag == value) return 1;
        u32 sr;
        __asm__ volatile("mfc0 %0, $12\n\tnop" : "=r"(sr));
        if (s_handlers_installed && (sr & INTERRUPTS_ON) == INTERRUPTS_ON) continue;
        interrupts_off();
        serve();
        interrupts_restore(sr);
    }
    s_delivers_events = 0;
    end(1);
    return 0;
}

void disc_settle(void) { wait_for(&s_step_count, 0, PATIENCE); }

static int run(const Step* steps, int count, int patience) {
    begin(steps, count, 0);
    return wait_for(&s_data_here, 1, patience) && !s_failed;
}

/* Returns whether the drive can take a new command: it is idle, or only its head is still coming to rest. */
static int is_free(void) { return !s_step_count || s_data_here; }

static u8 to_bcd(u32 value) { return value / 10 << 4 | value % 10; }

static Step locate(u32 sector) {
    sector += 150;
    return (Step){SET_LOCATION, 3, {to_bcd(sector / 75 / 60), to_bcd(sector / 75 % 60), to_bcd(sector % 75)}};
}

int disc_read(u32 sector, u32 count, void* to) {
    if (!count) return 1;
    Step steps[4] = {locate(sector), {SET_MODE, 1, {MODE_DOUBLE_SPEED}}, {READ}, {PAUSE}};
    s_to = to;
    s_sectors_left = count;
    s_sector_words = DISC_SECTOR / 4;
    s_status_to = 0;
    return run(steps, 4, PATIENCE);
}

int disc_status_wait(void) {
    Step step = {GET_STATUS};
    s_to = 0;
    s_status_to = 0;
    return run(&step, 1, STATUS_PATIENCE) ? s_status : -1;
}

int disc_reset(void) {
    enum { NO_DRIVE_MASK = DISC_PARAMETERS_EMPTY | DISC_PARAMETERS_FREE };
    Step init = {INIT};
    DISC_BANK = 1;
    DISC_REG3 = 0x5F; /* acknowledge everything, empty the parameters */
    DISC_REG2 = 0x1F; /* all interrupts */
    DISC_BANK = 0;
    DISC_REG3 = 0;
    s_step_count = 0;
    if ((DISC_BANK & NO_DRIVE_MASK) != NO_DRIVE_MASK) return 0;
    /* The first status after a lid was closed still shows it open. */
    int status = disc_status_wait();
    if (status >= 0 && status & DISC_STATUS_LID_OPEN) status = disc_status_wait();
    if (status < 0 || status & DISC_STATUS_LID_OPEN) return 0;
    return run(&init, 1, PATIENCE);
}

/* ---- Calls that don't wait ---- */

int disc_seek_start(const u8* location) {
    Step steps[2] = {{SET_LOCATION, 3, {location[0], location[1], location[2]}}, {SEEK}};
    if (!is_free()) return 0;
    s_to = 0;
    s_status_to = 0;
    begin(steps, 2, 1);
    return 1;
}

int disc_status_start(u8* status) {
    Step step = {GET_STATUS};
    if (!is_free()) return 0;
    s_to = 0;
    s_status_to = status;
    begin(&step, 1, 1);
    return 1;
}

int disc_mode_start(int mode) {
    Step step = {SET_MODE, 1, {mode}};
    if (!is_free()) return 0;
    s_to = 0;
    s_status_to = 0;
    begin(&step, 1, 1);
    return 1;
}

int disc_read_start(u32 count, u8* to, u32 mode) {
    Step steps[3] = {{SET_MODE, 1, {mode}}, {mode & 0x100 ? READ_RAW : READ}, {PAUSE}};
    if (!is_free() || !count) return 0;
    s_to = to;
    s_sectors_left = count;
    s_sector_words = (mode & MODE_SUBHEADER ? 0x918 : mode & MODE_WHOLE_SECTOR ? 0x924 : DISC_SECTOR) / 4;
    s_status_to = 0;
    begin(steps, 3, 1);
    return 1;
}

void disc_last_error(u32* status, u32* code) {
    if (status) *status = s_status;
    if (code) *code = s_error;
}

/* ---- Interrupts ---- */

/* Handles the drive's interrupt if it belongs to one of the kernel's own commands. All others are left to the program. */
int disc_check_interrupt(void) {
    if (s_step_count && interrupt_pending(IRQ_DISC)) serve();
    return 0;
}

/* The kernel waits for each transfer, so a DMA interrupt never belongs to it. */
int disc_check_dma(void) { return 0; }
void disc_act_interrupt(int found) { (void)found; }
void disc_act_dma(int found) { (void)found; }

static ChainElement s_dma_element, s_drive_element;

void disc_remove_handlers(void) {
    u32 sr = interrupts_off();
    chain_remove(CHAIN_DISC, &s_drive_element);
    chain_remove(CHAIN_DISC, &s_dma_element);
    s_handlers_installed = 0;
    interrupts_restore(sr);
}

void disc_install_handlers(void) {
    static const u16 specs[5] = {LAST_SECTOR, COMMAND_DONE, 0x40, READ_DONE, SPEC_ERROR};
    u32 sr = interrupts_off();
    disc_remove_handlers();
    s_drive_element.check = disc_check_interrupt;
    s_dma_element.check = disc_check_dma;
    chain_add(CHAIN_DISC, &s_drive_element);
    chain_add(CHAIN_DISC, &s_dma_element);
    s_handlers_installed = 1;
    interrupts_restore(sr);
    for (int i = 0; i < 5; i++) enable_event(open_event(CLASS_DISC, specs[i], EVENT_MARKS, 0));
}
