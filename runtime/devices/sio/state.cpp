// The serial port's section of a savestate: registers, the exchange in progress, and what the game told the controllers.
// Buttons and sticks aren't part of it, because the host sets them again every frame.
#include "common/bytes.h"
#include "runtime/devices/sio/sio_local.h"

#include <cstring>
#include <initializer_list>

namespace {

// Sizes of the section. Three older layouts are shorter.
enum : u32 { WITHOUT_MOTORS = 541, WITHOUT_JOGCON = 557, WITHOUT_LOCKS = 561, WHOLE = 565 };

// Some booleans are stored in four bytes, and type requests in two.
void word(ByteWriter& out, bool flag) { out.put_u32(flag); }
void word(ByteReader& in, bool& flag) { flag = in.get_u32() != 0; }
void request(ByteWriter& out, i8 type) { out.value(i16(type)); }
void request(ByteReader& in, i8& type) { type = i8(in.get_u16()); }

template <typename Io, typename Pads, typename Field> void for_pads(Io& io, Pads& pads, Field field) {
    for (auto& pad : pads) io.value(pad.*field);
}

template <typename Io, typename State> void transfer_registers(Io& io, State& s) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(s.sent, s.received, s.stat, s.mode, s.ctrl, s.baud);
    for_pads(io, s.pads, &SioPadPort::type);
}

void connected_field(ByteWriter& out, const SioPadPort (&pads)[2]) {
    out.put_u8(u8(pads[0].connected | pads[1].connected << 1));
}
void connected_field(ByteReader& in, SioPadPort (&pads)[2]) {
    const u8 bits = in.get_u8();
    pads[0].connected = bits & 1;
    pads[1].connected = bits & 2;
}

template <typename Io, typename State> void pad_fields(Io& io, State& s) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    connected_field(io, s.pads);
    each(s.packet.step, s.selected_slot, s.packet.response, s.packet.length, s.packet.index, s.packet.command);
    for_pads(io, s.pads, &SioPadPort::in_config);
    for (auto& pad : s.pads) request(io, pad.type_request);
}

template <typename Io, typename Card> void card_fields(Io& io, Card& card) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    u16 sector = u16(card.sector()); // the format has this number twice: whole, and as two bytes
    each(card.command, sector, card.sector_high, card.sector_low, card.data, card.data_index, card.checksum, card.flag);
}

// Besides the exchange in progress, the format contains an exchange for each slot. Between exchanges, a card only remembers its
// flag.
template <typename Io, typename State> void all_card_fields(Io& io, State& s) {
    io.value(s.card.step);
    io.value(s.card.slot);
    card_fields(io, s.card);
    for (auto& flag : s.card_flags) {
        SioCardExchange at_rest = {};
        at_rest.flag = flag;
        io.value(at_rest.step);
        card_fields(io, at_rest);
        if constexpr (std::is_same_v<Io, ByteReader>) flag = at_rest.flag;
    }
    io.value(s.device);
}

template <typename Io, typename State> void transfer_fields(Io& io, State& s) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    auto& t = s.transfer;
    bool timed = true;
    word(io, timed);
    word(io, t.shifting);
    each(t.shift_byte, t.shift_cycles);
    word(io, t.buffered);
    each(t.buffer);
    word(io, t.shift_irq);
    word(io, t.buffer_irq);
    word(io, t.ack_pending);
    each(t.ack_cycles);
    word(io, t.ack_irq);
    each(s.bus_owner, s.bus_bytes);
    word(io, s.access_countdown_active);
    each(s.access_countdown, s.ack_visible_reads);
    auto& note = s.ack_note;
    each(note.source, note.slot, note.delay, note.card_step, s.byte_sequence);
}

template <typename Io, typename State> void fields(Io& io, State& s, u32 size) {
    transfer_registers(io, s);
    pad_fields(io, s);
    all_card_fields(io, s);
    transfer_fields(io, s);
    if (size < WITHOUT_JOGCON) return;
    for_pads(io, s.pads, &SioPadPort::motor_map);
    for_pads(io, s.pads, &SioPadPort::small_motor);
    for_pads(io, s.pads, &SioPadPort::large_motor);
    if (size < WITHOUT_LOCKS) return;
    for_pads(io, s.pads, &SioPadPort::jogcon_steering);
    for_pads(io, s.pads, &SioPadPort::jogcon_command);
    if (size < WHOLE) return;
    for_pads(io, s.pads, &SioPadPort::mode_locked);
    for_pads(io, s.pads, &SioPadPort::analog_type);
}

// Fills in the fields that a shorter section lacks.
void assume_missing_fields(SioPadPort& pad, u32 size) {
    if (size < WITHOUT_JOGCON) {
        const u8 standard[6] = {0, 1, 0xFF, 0xFF, 0xFF, 0xFF};
        memcpy(pad.motor_map, standard, sizeof standard);
    }
    if (size < WHOLE) pad.analog_type = pad.type;
    if (pad.analog_type != PAD_JOGCON) pad.analog_type = PAD_ANALOG;
}

// --- Validation ---

bool is_port(i32 slot) { return slot == 0 || slot == 1; }

bool card_is_valid(const SioCardExchange& card) {
    const bool data_moves = card.step == CARD_READ_DATA || card.step == CARD_WRITE_FIRST || card.step == CARD_WRITE_DATA;
    return is_port(card.slot) && card.step >= CARD_IDLE && card.step <= CARD_INFO_END && card.data_index >= 0 &&
           card.data_index <= i32(sizeof card.data) - data_moves;
}

bool is_valid(const SioState& s) {
    constexpr i32 LONGEST = 1 << 20; // far longer than any byte takes
    for (i32 cycles : {s.transfer.shift_cycles, s.transfer.ack_cycles})
        if (cycles < -LONGEST || cycles > LONGEST) return false;
    for (const SioPadPort& pad : s.pads)
        if (pad.type > PAD_NEGCON || pad.type_request > PAD_NEGCON || pad.type_request < -1) return false;
    return is_port(s.selected_slot) && card_is_valid(s.card) && s.device >= DEVICE_NONE && s.device <= DEVICE_CARD;
}

// Checks the numbers that index the packet's response.
bool packet_is_valid(const SioPadPacket& packet) {
    const bool answering = packet.step == 2;
    return packet.step >= 0 && packet.step <= 2 && packet.length <= sizeof packet.response &&
           (!answering || packet.index < packet.length);
}

bool parse(const u8* data, u32 size, SioState& s) {
    if (size != WITHOUT_MOTORS && size != WITHOUT_JOGCON && size != WITHOUT_LOCKS && size != WHOLE) return false;
    ByteReader in(data, size);
    s = SioState();
    fields(in, s, size);
    s.packet.port = s.selected_slot;
    if (!packet_is_valid(s.packet)) s.packet = {};
    for (SioPadPort& pad : s.pads) assume_missing_fields(pad, size);
    return in.finished() && is_valid(s);
}

u32 write_fields(u8* out, u32 capacity) {
    ByteWriter writer(out, capacity);
    fields(writer, g_sio, WHOLE);
    return u32(writer.size());
}

} // namespace

u32 sio_snapshot_bytes() { return write_fields(nullptr, 0); }
void sio_snapshot_write(u8* out) { write_fields(out, ~0u); }

bool sio_snapshot_validate(const u8* data, u32 size) {
    SioState scratch;
    return parse(data, size, scratch);
}

bool sio_snapshot_read(const u8* data, u32 size) {
    SioState loaded;
    if (!parse(data, size, loaded)) return false;
    for (u32 port = 0; port < 2; port++) { // buttons, sticks and the kind of pad stay as they are now
        SioPadPort& pad = loaded.pads[port];
        const SioPadPort& now = g_sio.pads[port];
        pad.buttons = now.buttons;
        memcpy(pad.sticks, now.sticks, sizeof pad.sticks);
        memcpy(pad.negcon, now.negcon, sizeof pad.negcon);
        pad.connected = now.connected;
        pad.config_capable = now.config_capable;
        pad.jogcon_strength = now.jogcon_strength;
        if (pad.type == pad.analog_type) pad.type = now.analog_type; // the game had switched the pad to analog
        pad.analog_type = now.analog_type;
    }
    g_sio = loaded;
    return true;
}
