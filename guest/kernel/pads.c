/* Reads the pads at every VBLANK into the buffers that programs provide. */
#include "guest/kernel/serial.h"

/* Timeouts, in iterations of a loop that takes about ten cycles. A byte always arrives, and the number of iterations until then
 * shows how fast this processor is. A faster one needs more iterations to wait long enough for the acknowledge. */
enum { WAIT_BYTE = 64 * 400, WAIT_ACKNOWLEDGE = 150 };

void serial_select(int port) {
    if (port < 0) {
        PAD_CONTROL = 0;
        return;
    }
    PAD_MODE = 0x0D; /* 8 bits, no parity */
    PAD_BAUD = 0x88; /* 250 kHz */
    PAD_CONTROL = PAD_SELECT | (port ? PAD_SECOND_PORT : 0);
    PAD_CONTROL = PAD_SELECT | PAD_SEND_ON | PAD_IRQ_ON_ACK | (port ? PAD_SECOND_PORT : 0);
    /* Discards unread bytes, which remain after an access to a missing card. */
    while (PAD_STATUS & PAD_STATUS_RECEIVED) (void)PAD_DATA;
}

void serial_acknowledge(void) {
    interrupt_acknowledge(IRQ_PAD);
    PAD_CONTROL |= PAD_ACKNOWLEDGE;
}

/* Returns the number of iterations, which is more than `most` after a timeout. */
static int wait_for(int bit, int most) {
    int turns = 1;
    while (!(PAD_STATUS & bit) && turns <= most) turns++;
    return turns;
}

int serial_exchange(int byte, int more) {
    PAD_DATA = byte;
    int turns = wait_for(PAD_STATUS_RECEIVED, WAIT_BYTE);
    if (turns > WAIT_BYTE) return -1;
    int answer = PAD_DATA;
    if (!more) return answer;
    int most = turns + turns / 2;
    if (most < WAIT_ACKNOWLEDGE) most = WAIT_ACKNOWLEDGE;
    if (wait_for(PAD_STATUS_IRQ, most) > most) return -1;
    serial_acknowledge();
    return answer;
}

/* ---- Polling ---- */

typedef struct PadPort {
    u8* buffer; /* status, ID, then the data as received */
    const u8* output;
    u32 output_size;
} PadPort;

enum { BUFFER_SIZE = 0x22, NO_PAD = 0xFF };

int pad_clears_vblank;
int pad_polling;
static PadPort s_ports[2];
static u8 s_hidden[2][BUFFER_SIZE];
static u32* s_direct_word; /* receives the buttons at every VBLANK; set by PAD_init */

static int poll_pad(PadPort* port, int number) {
    u8* buffer = port->buffer;
    serial_select(number);
    if (serial_exchange(0x01, 1) < 0) return 0;
    int id = serial_exchange(0x42, 1);
    if (id < 0 || serial_exchange(0x00, 1) != 0x5A) return 0;
    u32 size = (id & 15 ? id & 15 : 16) * 2;
    for (u32 i = 0; i < size; i++) {
        int answer = serial_exchange(i < port->output_size ? port->output[i] : 0, i + 1 < size);
        if (answer < 0) return 0;
        buffer[2 + i] = answer;
    }
    buffer[1] = id;
    return 1;
}

static void poll_pads(void) {
    for (int i = 0; i < 2; i++) {
        if (!s_ports[i].buffer) continue;
        s_ports[i].buffer[0] = poll_pad(&s_ports[i], i) ? 0 : NO_PAD;
        serial_select(-1);
    }
}

static u32 pad_word(const u8* buffer) {
    enum { DIGITAL = 0x41, TWIST = 0x23 };
    if (!buffer || buffer[0] || (buffer[1] != DIGITAL && buffer[1] != TWIST)) return 0xFFFF;
    return buffer[2] << 8 | buffer[3];
}

u32 pad_read_direct(void) { return pad_word(s_ports[0].buffer) | pad_word(s_ports[1].buffer) << 16; }

static int check_vblank(void) {
    if (!interrupt_pending(IRQ_VBLANK)) return 0;
    if (pad_polling) poll_pads();
    if (s_direct_word) *s_direct_word = pad_read_direct();
    if (card_started) card_vblank();
    pad_acknowledge_vblank();
    return 0;
}

/* ---- Calls ---- */

static ChainElement s_element;

void pad_set_output(const u8* first, u32 first_size, const u8* second, u32 second_size) {
    s_ports[0].output = first, s_ports[0].output_size = first ? first_size : 0;
    s_ports[1].output = second, s_ports[1].output_size = second ? second_size : 0;
}

int pad_init(u8* first, u32 first_size, u8* second, u32 second_size) {
    s_ports[0].buffer = fill_bytes(first, 0, first_size < BUFFER_SIZE ? first_size : BUFFER_SIZE);
    s_ports[1].buffer = fill_bytes(second, 0, second_size < BUFFER_SIZE ? second_size : BUFFER_SIZE);
    s_direct_word = 0;
    pad_set_output(0, 0, 0, 0);
    return 1;
}

/* Installs the VBLANK handler that serves pads and cards, whichever of them is on. */
void pad_serve_vblank(void) {
    u32 sr = interrupts_off();
    chain_remove(CHAIN_PADS, &s_element);
    s_element.check = check_vblank;
    chain_add(CHAIN_PADS, &s_element);
    pad_clears_vblank = 1;
    clear_on_timer(3, 0); /* keeps the timer handler from acknowledging VBLANK before this one */
    interrupt_acknowledge(IRQ_VBLANK);
    I_MASK |= IRQ_VBLANK;
    interrupts_restore(sr);
}

int pad_start(void) {
    pad_polling = 1;
    pad_serve_vblank();
    return 1;
}

int pad_stop(void) {
    u32 sr = interrupts_off();
    pad_polling = 0;
    card_port_stop();
    chain_remove(CHAIN_PADS, &s_element);
    clear_on_timer(3, 1);
    interrupts_restore(sr);
    return 1;
}

int pad_init_direct(u32 type, u32* word) {
    if (type != 0x20000000 && type != 0x20000001) return 0;
    pad_init(s_hidden[0], BUFFER_SIZE, s_hidden[1], BUFFER_SIZE);
    s_direct_word = word;
    if (word) *word = 0xFFFFFFFF;
    pad_start();
    return 2;
}
