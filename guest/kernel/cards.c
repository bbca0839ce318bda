/* Calls on memory cards that don't need the file layer: they access single sectors and the card's state. */
#include "guest/kernel/cards.h"

static int s_polls_pads;
static int s_accepts_new; /* set if the next access, and only that one, accepts a new card */

int card_init(int polls_pads) {
    s_polls_pads = polls_pads;
    return 1;
}

int card_start(void) {
    pad_polling = s_polls_pads;
    card_port_start();
    pad_serve_vblank();
    return 1;
}

int card_stop(void) {
    card_port_stop();
    return 1;
}

static void tell_sector(u32 spec, u32 port) { (void)port, deliver_event(CLASS_CARD, spec); }
static void tell_info(u32 spec, u32 port) {
    if (spec != SPEC_DONE) card_directory_forget(port);
    deliver_event(CLASS_CARD_FILE, spec);
}

static int request(int command, u32 port, u32 sector, void* buffer, int accept_new, void (*done)(u32, u32)) {
    if (sector >= CARD_SECTORS) return 0;
    CardRequest wanted = {.command = command,
                          .port = port,
                          .sector = sector,
                          .buffer = buffer,
                          .accept_new = accept_new || s_accepts_new,
                          .done = done};
    s_accepts_new = 0;
    return card_request(&wanted);
}

int card_read(u32 port, u32 sector, u8* to) { return to ? request('R', port, sector, to, 0, tell_sector) : 0; }
int card_write(u32 port, u32 sector, u8* from) { return from ? request('W', port, sector, from, 0, tell_sector) : 0; }

/* Writes to a spare sector, because any write makes the card forget that it is new. */
int card_write_test(u32 port) {
    enum { SPARE_SECTOR = 0x3F };
    static u8 s_nothing[CARD_SECTOR_BYTES];
    return request('W', port, SPARE_SECTOR, s_nothing, 1, tell_sector);
}

int card_info(u32 port) { return request('S', port, 0, 0, 0, tell_info); }
int card_info_start(u32 port) { return request('S', port, 0, 0, 0, tell_sector); }

int card_accept_new(void) { return s_accepts_new = 1; }

int card_wait(int slot) {
    int status;
    do status = card_status(slot);
    while (status == CARD_READING || status == CARD_WRITING || status == CARD_ASKING);
    return status;
}

/* These calls only deliver an event. */
void card_done(void) { deliver_event(CLASS_CARD_FILE, SPEC_DONE); }
void card_write_failed(void) { deliver_event(CLASS_CARD_FILE, SPEC_ERROR); }
void card_busy(void) { deliver_event(CLASS_CARD_FILE, SPEC_TIMEOUT); }
void card_removed(void) { deliver_event(CLASS_CARD_FILE, SPEC_NEW); }
void card_late_error(void) { deliver_event(CLASS_CARD, 0x8001); }
