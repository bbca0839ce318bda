// The controllers' side of an exchange. A packet consists of the byte 01, a command, and parameters. Each byte of the answer is
// sent while the guest's next byte is received. In configuration mode, a pad also answers questions about itself.
#include "runtime/devices/sio/sio_local.h"

#include <algorithm>
#include <cstring>

enum PacketStep : i32 { PACKET_IDLE, PACKET_ADDRESSED, PACKET_ANSWERING };
enum PadCommand : u8 {
    CMD_READ = 0x42,
    CMD_CONFIG = 0x43,
    CMD_SET_MODE = 0x44,
    CMD_STATUS = 0x45,
    CMD_MOTOR_INFO = 0x46,
    CMD_47 = 0x47,
    CMD_MODE_INFO = 0x4C,
    CMD_MOTOR_MAP = 0x4D,
    CMD_4F = 0x4F
};
constexpr u8 ID_NEGCON = 0x23, ID_CONFIG = 0xF3, HEADER = 0x5A;
constexpr u8 NO_MOTOR = 0xFF;

static bool s_legacy_config;

void sio_set_legacy_cfg(bool on) {
    s_legacy_config = on;
    for (SioPadPort& pad : g_sio.pads) pad.in_config = false;
}

// --- Pad types ---

void pad_commit_type(SioPadPort& pad, u8 type) {
    if (type != pad.type) {
        pad.jogcon_steering = 0;
        pad.jogcon_command = pad.jogcon_strength = 0;
        if (type == PAD_NEGCON || pad.type == PAD_NEGCON) { // the new pad is a different device, so no settings are kept
            pad.in_config = pad.mode_locked = false;
            memset(pad.motor_map, NO_MOTOR, sizeof pad.motor_map);
            pad.small_motor = pad.large_motor = 0;
        }
    }
    if (type == PAD_ANALOG || type == PAD_JOGCON) pad.analog_type = type;
    pad.type = type;
}

static void apply_type_request(SioPadPort& pad) {
    if (pad.type_request < 0 || pad.in_config) return;
    const bool other_device = pad.type_request == PAD_NEGCON || pad.type == PAD_NEGCON;
    if (pad.mode_locked && !other_device) return;
    pad_commit_type(pad, u8(pad.type_request));
    pad.type_request = -1;
}

// --- Answers ---

void pad_end_packet() { g_sio.packet = {}; }

static SioAnswer refuse(u8 answer = 0xFF) {
    pad_end_packet();
    return {answer, false};
}

// Prepares the response to a command and returns its first byte. The others follow with the guest's next bytes.
static SioAnswer respond(u8 id, const u8* data, u8 data_length) {
    SioPadPacket& packet = g_sio.packet;
    packet.step = PACKET_ANSWERING;
    packet.response[0] = id;
    packet.response[1] = HEADER;
    memcpy(packet.response + 2, data, data_length);
    packet.index = 1;
    packet.length = u8(2 + data_length);
    return {id, true};
}

static u8 pad_id(const SioPadPort& pad) {
    static const u8 ids[] = {0x41, 0x73, 0xE3, ID_NEGCON};
    return pad.in_config && pad.type != PAD_NEGCON ? ID_CONFIG : ids[pad.type];
}

// Writes the wheel's position, which way it was turned since the last read, and what its motor does.
static void put_jogcon(SioPadPort& pad, u8* data) {
    const i8 steering = i8(pad.sticks[0] - 0x80);
    const u8 direction = steering > pad.jogcon_steering ? 1 : steering < pad.jogcon_steering ? 2 : 0;
    data[0] = u8(steering);
    data[1] = u8(steering >> 8);
    data[2] = u8(pad.jogcon_command << 4 | direction);
    data[3] = 0;
    pad.jogcon_steering = steering;
}

static SioAnswer respond_with_state(SioPadPort& pad) {
    u8 data[6] = {u8(pad.buttons), u8(pad.buttons >> 8)};
    if (pad.type == PAD_DIGITAL && !pad.in_config) return respond(pad_id(pad), data, 2);
    const u8* stick = pad.sticks;
    if (pad.type == PAD_JOGCON)
        put_jogcon(pad, data + 2);
    else if (pad.type == PAD_NEGCON)
        data[2] = stick[0], data[3] = pad.negcon[0], data[4] = pad.negcon[1], data[5] = pad.negcon[2];
    else
        data[2] = stick[2], data[3] = stick[3], data[4] = stick[0], data[5] = stick[1];
    return respond(pad_id(pad), data, 6);
}

// An answer of a pad about itself. Bytes that depend on the pad or on the index in the question are filled in later.
struct ConfigAnswer {
    u8 command;
    bool legacy; // answered even outside configuration mode after sio_set_legacy_cfg(true)
    u8 data[6], jogcon[6];
};
static const ConfigAnswer CONFIG_ANSWERS[] = {
    {CMD_SET_MODE, false, {}, {}},
    {CMD_STATUS, true, {3, 2, 0, 2, 1, 0}, {1, 2, 1, 1, 1, 0}}, // kind of pad, number of modes, current mode, number of motors
    {CMD_MOTOR_INFO, true, {0, 0, 1, 2, 0, 0x0A}, {}},
    {CMD_47, true, {0, 0, 2, 0, 1, 0}, {0, 0, 2, 0, 1, 0}},
    {CMD_MODE_INFO, true, {0, 0, 0, 4, 0, 0}, {}},
    {CMD_MOTOR_MAP, true, {}, {}},
    {CMD_4F, false, {}, {}},
};

static SioAnswer respond_about_itself(const SioPadPort& pad, u8 command) {
    for (const ConfigAnswer& answer : CONFIG_ANSWERS) {
        if (answer.command != command || (s_legacy_config && !answer.legacy)) continue;
        u8 data[6];
        const bool jogcon = pad.type == PAD_JOGCON && !s_legacy_config;
        memcpy(data, jogcon ? answer.jogcon : answer.data, sizeof data);
        if (command == CMD_STATUS && !jogcon) data[2] = pad.type != PAD_DIGITAL;
        if (command == CMD_MOTOR_MAP && !s_legacy_config) memcpy(data, pad.motor_map, sizeof data);
        return respond(ID_CONFIG, data, sizeof data);
    }
    return refuse();
}

static SioAnswer answer_command(SioPadPort& pad, u8 command) {
    static const u8 nothing[6] = {};
    if (!pad.connected) return refuse();
    g_sio.packet.command = command;
    if (command == CMD_READ) return respond_with_state(pad);
    if (pad.type == PAD_NEGCON) return refuse(ID_NEGCON);
    if (!pad.config_capable) return refuse(pad.type == PAD_DIGITAL ? pad_id(pad) : 0xFF);
    if (command == CMD_CONFIG) {
        if (s_legacy_config) return respond(ID_CONFIG, nothing, sizeof nothing);
        return pad.in_config ? respond(ID_CONFIG, nothing, sizeof nothing) : respond_with_state(pad);
    }
    return pad.in_config || s_legacy_config ? respond_about_itself(pad, command) : refuse();
}

// --- Parameters ---

static void drive_motor(SioPadPort& pad, u8 motor, u8 value) {
    if (motor == 1) pad.large_motor = value;
    if (motor != 0) return;
    if (pad.type == PAD_JOGCON)
        pad.jogcon_command = value >> 4, pad.jogcon_strength = value & 15;
    else
        pad.small_motor = value;
}

static void set_mode(SioPadPort& pad, u8 index, u8 value) {
    if (index == 2) {
        pad_commit_type(pad, value == 1 ? pad.analog_type : u8(PAD_DIGITAL));
        pad.type_request = -1;
    } else if (index == 3 && (value == 2 || value == 3)) {
        pad.mode_locked = value == 3;
    }
}

// Fills in answers about a single motor or mode, whose index the guest has sent.
static void answer_about(const SioPadPort& pad, u8 command, u8 index) {
    static const u8 motors[2][4] = {{1, 2, 0, 0x0A}, {1, 1, 1, 0x14}};
    u8* response = g_sio.packet.response;
    if (command == CMD_MOTOR_INFO && index < 2) memcpy(response + 4, motors[index], 4);
    if (command == CMD_47 && index != 0) memset(response + 4, 0, 4);
    if (command != CMD_MODE_INFO || index > 1) return;
    if (pad.type != PAD_JOGCON || index == 0)
        response[5] = index ? 7 : 4; // as in the pad's identification
    else
        response[4] = 3;
}

// Handles the guest's byte that is received while response byte `index` is sent.
static void take_parameter(SioPadPort& pad, u8 index, u8 value) {
    const u8 command = g_sio.packet.command;
    if (index < 2) return;
    switch (command) {
    case CMD_READ:
        if (pad.type != PAD_NEGCON) drive_motor(pad, pad.motor_map[index - 2], value);
        break;
    case CMD_MOTOR_MAP: pad.motor_map[index - 2] = value; break;
    case CMD_CONFIG:
        if (index == 2 && !s_legacy_config) pad.in_config = value == 1;
        break;
    case CMD_SET_MODE: set_mode(pad, index, value); break;
    }
    if (index == 2) answer_about(pad, command, value);
}

// --- The exchange ---

static SioAnswer address_pad(u8 byte) {
    for (SioPadPort& pad : g_sio.pads) apply_type_request(pad);
    if (byte != 0x01 || !g_sio.pads[g_sio.selected_slot].connected) return {0xFF, false};
    g_sio.packet.port = g_sio.selected_slot;
    g_sio.packet.step = PACKET_ADDRESSED;
    return {0xFF, true};
}

SioAnswer pad_process_byte(u8 byte) {
    SioPadPacket& packet = g_sio.packet;
    if (packet.step == PACKET_IDLE) return address_pad(byte);
    SioPadPort& pad = g_sio.pads[packet.port];
    if (packet.step == PACKET_ADDRESSED) return answer_command(pad, byte);
    take_parameter(pad, packet.index, byte);
    const u8 answer = packet.response[packet.index++];
    if (packet.index < packet.length) return {answer, true};
    return refuse(answer); // the last byte is never acknowledged
}
