/* Exchanges one 128-byte sector with a memory card, byte by byte. The card acknowledges each byte with an interrupt, whose
 * handler sends the next one. An exchange starts at a VBLANK, after the pads, and has to end before the next VBLANK. */
#include "guest/kernel/serial.h"

/* Positions in an exchange. Reading: 81 R 0 0 sector, four answers, data, checksum, end mark. Writing: 81 W 0 0
 * sector, data, checksum, two answers, end mark. */
enum { AT_FLAG = 1, AT_MARK1 = 2, AT_MARK2 = 3, AT_HIGH = 4, AT_LOW = 5 };
enum { READ_DATA = 10, READ_CHECK = READ_DATA + CARD_SECTOR_BYTES, READ_END };
enum { WRITE_DATA = 6, WRITE_CHECK = WRITE_DATA + CARD_SECTOR_BYTES, WRITE_END = WRITE_CHECK + 3 };
enum { FLAG_WRITE_FAILED = 4, FLAG_NEW = 8, END_GOOD = 'G' };

int card_started;
int card_exchanging; /* set during an exchange; every exception tests it */

static CardRequest s_requests[2];
static u8 s_slot_status[2];
static CardRequest* s_current;
static int s_position; /* position of the byte whose answer is awaited */
static u8 s_checksum;
static u8 s_next_slot;
static u8 s_last_port;

static int byte_to_send(const CardRequest* request, int position) {
    int writes = request->command == 'W';
    switch (position) {
    case 0: return 0x81 + (request->port & 3);
    case 1: return request->command;
    case AT_HIGH: return request->sector >> 8;
    case AT_LOW: return request->sector & 0xFF;
    case WRITE_CHECK: return writes ? s_checksum : 0;
    }
    if (!writes || position < WRITE_DATA || position > WRITE_CHECK) return 0;
    u8 byte = request->buffer[position - WRITE_DATA];
    s_checksum ^= byte;
    return byte;
}

static void finish(u32 spec) {
    CardRequest* request = s_current;
    serial_select(-1);
    interrupt_acknowledge(IRQ_PAD);
    I_MASK &= ~IRQ_PAD;
    card_exchanging = 0;
    s_current = 0;
    s_last_port = request->port;
    request->command = 0;
    s_slot_status[request - s_requests] = spec == SPEC_DONE ? CARD_READY : spec == SPEC_TIMEOUT ? CARD_NO_ANSWER : CARD_FAILED;
    if (request->done) request->done(spec, request->port);
}

/* Evaluates the answer to the byte at the current position. Returns the event spec if this ends the exchange, else 0. */
static u32 take_answer(CardRequest* request, int answer) {
    int position = s_position;
    if (position == AT_FLAG) {
        if (answer & FLAG_WRITE_FAILED) return SPEC_ERROR;
        if (answer & FLAG_NEW && !request->accept_new) return SPEC_NEW;
        return 0;
    }
    if (position == AT_MARK1) return answer == 0x5A ? 0 : SPEC_ERROR;
    if (position == AT_MARK2) return answer != 0x5D ? SPEC_ERROR : request->command == 'S' ? SPEC_DONE : 0;
    if (request->command == 'W') return position < WRITE_END ? 0 : answer == END_GOOD ? SPEC_DONE : SPEC_ERROR;
    if (position < READ_DATA) return 0;
    if (position < READ_CHECK) {
        request->buffer[position - READ_DATA] = answer;
        s_checksum ^= answer;
        return 0;
    }
    if (position == READ_CHECK) return answer == s_checksum ? 0 : SPEC_ERROR;
    return answer == END_GOOD ? SPEC_DONE : SPEC_ERROR;
}

/* Called when the card has acknowledged a byte. The last byte isn't acknowledged, so this waits for its answer. */
static void next_byte(void) {
    CardRequest* request = s_current;
    int last = request->command == 'W' ? WRITE_END : READ_END;
    serial_acknowledge();
    u32 ended = take_answer(request, PAD_DATA);
    if (!ended) {
        int byte = byte_to_send(request, ++s_position);
        if (s_position < last) {
            PAD_DATA = byte;
            return;
        }
        int answer = serial_exchange(byte, 0);
        ended = answer < 0 ? SPEC_ERROR : take_answer(request, answer);
    }
    finish(ended);
}

/* Called at the very start of the exception handler, because most exceptions during an exchange are the
 * card asking for the next byte. */
void card_early_interrupt(void) {
    next_byte();
    if (!(I_STAT & I_MASK)) return_from_exception();
}

/* Handles the card's interrupt in the handler chain, in case software has removed the early call. */
static int check_card(void) {
    if (card_exchanging && interrupt_pending(IRQ_PAD)) next_byte();
    return 0;
}

static void begin(CardRequest* request) {
    s_current = request;
    s_position = 0;
    s_checksum = request->sector >> 8 ^ (request->sector & 0xFF);
    serial_select(request->port >> 4);
    serial_acknowledge();
    card_exchanging = 1;
    I_MASK |= IRQ_PAD;
    PAD_DATA = byte_to_send(request, 0);
}

/* Called at every VBLANK. An exchange that is still running is ended, because the card has stopped answering. Then the next one
 * begins. The two slots take turns. */
void card_vblank(void) {
    if (s_current) finish(s_position ? SPEC_ERROR : SPEC_TIMEOUT);
    for (int i = 0; i < 2; i++) {
        CardRequest* request = &s_requests[s_next_slot];
        s_next_slot ^= 1;
        if (!request->command) continue;
        begin(request);
        return;
    }
}

int card_request(const CardRequest* wanted) {
    int slot = wanted->port >> 4 & 1;
    CardRequest* request = &s_requests[slot];
    if (!card_started || request->command) return 0;
    u32 sr = interrupts_off();
    *request = *wanted;
    s_slot_status[slot] = wanted->command == 'R' ? CARD_READING : wanted->command == 'W' ? CARD_WRITING : CARD_ASKING;
    interrupts_restore(sr);
    return 1;
}

int card_status(int slot) { return s_slot_status[slot & 1]; }
int card_last_port(void) { return s_last_port; }

static ChainElement s_element;

void card_port_start(void) {
    u32 sr = interrupts_off();
    chain_remove(CHAIN_TIMERS, &s_element);
    s_element.check = check_card;
    chain_add(CHAIN_TIMERS, &s_element);
    if (!card_started) s_slot_status[0] = s_slot_status[1] = CARD_READY;
    card_started = 1;
    interrupts_restore(sr);
}

void card_port_stop(void) {
    u32 sr = interrupts_off();
    if (s_current) finish(SPEC_ERROR);
    chain_remove(CHAIN_TIMERS, &s_element);
    card_started = 0;
    interrupts_restore(sr);
}
