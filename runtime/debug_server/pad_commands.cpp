// Debug commands that replace the player's pads: until further notice, for some frames, or by a list of steps.
// The 16 bits of `buttons` are 0 for pressed buttons: 0xFFFE is Select, 0xFFF7 is Start, and 0xBFFF is Cross.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/input/pad_resolve.h"

#include <cstdlib>
#include <cstring>
#include <span>

namespace {

enum { AUTOMATIC = -1, PORTS = 2, MOST_STEPS = 4096 };

struct PadOverride {
    int buttons = AUTOMATIC; // one bit for each button, which is 0 if the button is pressed
    int frames = 0;          // number of frames left; 0 means until further notice
    int type = AUTOMATIC;
    int connected = AUTOMATIC;
    bool has_sticks = false, has_triggers = false;
    u8 sticks[4] = {0x80, 0x80, 0x80, 0x80};
    u8 triggers[2] = {0, 0}; // left, right; only mods see how far they are pressed
};
PadOverride s_pads[PORTS];
// Replaces the player's own gamepad. s_pads[0] takes precedence over it.
PadOverride s_host_pad;
bool s_has_host_pad;
int s_held[PORTS] = {AUTOMATIC, AUTOMATIC}; // buttons that were last set here, or AUTOMATIC
// What was plugged in before an override.
struct OwnPad {
    int type = AUTOMATIC, connected = AUTOMATIC;
} s_own[PORTS];

struct Step {
    u32 frames;
    u16 buttons;
};
// A list of steps for the first port.
struct Route {
    Step steps[MOST_STEPS];
    u32 count, index, frames_left;
    u64 start_frame;
    bool active;
} s_route;

bool route_runs() { return s_route.active && interrupts_vblank_count() >= s_route.start_frame; }

void enter_step(u32 index) {
    s_route.index = index;
    s_route.active = index < s_route.count;
    s_route.frames_left = s_route.active ? s_route.steps[index].frames : 0;
}

// Returns the buttons that the port gets in the next frame, or AUTOMATIC if they aren't replaced.
int next_buttons(int port) {
    if (port == 0 && route_runs()) {
        const u16 buttons = s_route.steps[s_route.index].buttons;
        if (--s_route.frames_left == 0) enter_step(s_route.index + 1);
        return buttons;
    }
    PadOverride& pad = s_pads[port];
    const int buttons = pad.buttons;
    if (buttons >= 0 && pad.frames && --pad.frames == 0) pad.buttons = AUTOMATIC;
    return buttons < 0 && port == 0 && s_has_host_pad ? s_host_pad.buttons : buttons;
}

void set_buttons(int port, int buttons) {
    if (buttons >= 0) sio_set_pad_state_slot(port, u16(buttons));
    // If something else has changed the buttons since, they are left alone.
    else if (s_held[port] >= 0 && sio_get_pad_buttons_slot(port) == s_held[port])
        sio_set_pad_state_slot(port, PAD_NO_BUTTONS);
    s_held[port] = buttons;
}

// Applies an override, or ends it if `wanted` is negative. `own` keeps what was plugged in before, to restore it at the end.
template <typename Set> void plug_in(int wanted, int& own, int present, Set set) {
    if (wanted >= 0) {
        if (own < 0) own = present;
        set(wanted);
    } else if (own >= 0) {
        set(own);
        own = AUTOMATIC;
    }
}

} // namespace

void override_pads() {
    for (int port = 0; port < PORTS; port++) {
        const PadOverride& pad = s_pads[port];
        OwnPad& own = s_own[port];
        plug_in(pad.connected, own.connected, sio_get_pad_connected(port),
                [port](int connected) { sio_set_pad_connected(port, connected); });
        plug_in(pad.type, own.type, int(sio_get_pad_analog(port)), [port](int type) { sio_request_pad_type(port, u32(type)); });
        const PadOverride& moved = port == 0 && s_has_host_pad && !pad.has_sticks ? s_host_pad : pad;
        const u8(&at)[4] = moved.sticks;
        if (moved.has_sticks) sio_set_pad_sticks(port, at[0], at[1], at[2], at[3]);
        set_buttons(port, next_buttons(port));
    }
    const PadOverride& pulled = s_pads[0].has_triggers ? s_pads[0] : s_host_pad;
    hold_triggers(pulled.has_triggers ? pulled.triggers : nullptr);
}

void read_initial_pad() {
    const char* text = env_text("PSX_DEBUG_INITIAL_PAD_TYPE");
    if (!*text) return;
    char* end;
    const long type = strtol(text, &end, 0);
    if (*end || type < PAD_DIGITAL || type > PAD_JOGCON)
        return log_warn("invalid PSX_DEBUG_INITIAL_PAD_TYPE='%s' (expected 0, 1, or 2)", text);
    s_pads[0].buttons = PAD_NO_BUTTONS;
    s_pads[0].type = int(type);
    s_pads[0].has_sticks = true;
    log_warn("debug cold-boot pad type=%ld", type);
}

// --- Pressing ---

static const char *const STICKS[] = {"lx", "ly", "rx", "ry"}, *const TRIGGERS[] = {"lt", "rt"};

// Reads everything but the buttons. Returns null, or what is wrong with the request.
static const char* read_pad(const DebugRequest& request, PadOverride& pad) {
    pad.connected = request.number("connected", AUTOMATIC);
    pad.type = request.number("pad_type", AUTOMATIC);
    if (pad.connected < AUTOMATIC || pad.connected > 1) return "connected must be -1 (automatic), 0, or 1";
    if (pad.type < AUTOMATIC || pad.type > PAD_JOGCON) return "pad_type must be -1 (automatic), 0, 1, or 2";
    for (int i = 0; i < 4; i++) {
        const int position = request.number(STICKS[i], -1);
        if (position < 0) continue;
        pad.sticks[i] = u8(std::min(position, 255));
        pad.has_sticks = true;
    }
    for (int i = 0; i < 2; i++) {
        const int pressed = request.number(TRIGGERS[i], -1);
        if (pressed < 0) continue;
        pad.triggers[i] = u8(std::min(pressed, 255));
        pad.has_triggers = true;
    }
    return nullptr;
}

static void hold(const DebugRequest& request, DebugReply& reply, bool has_buttons, u32 buttons, int frames) {
    PadOverride pad;
    if (const char* error = read_pad(request, pad)) return reply.fail(error);
    if (!has_buttons) return reply.fail("missing buttons");
    pad.buttons = u16(buttons);
    pad.frames = frames;
    s_pads[request.number("port", 1) == 2] = pad;
}

static void press(const DebugRequest& request, DebugReply& reply) {
    const int buttons = request.number("buttons", -1);
    hold(request, reply, buttons >= 0, u32(buttons), request.number("frames", 2, 0, 1 << 30));
}

static void hold_host_pad(const DebugRequest& request, DebugReply& reply) {
    enum : u8 { HALF_WAY = 128 };
    PadOverride pad;
    if (const char* error = read_pad(request, pad)) return reply.fail(error);
    u32 buttons = PAD_NO_BUTTONS;
    request.word("buttons", &buttons);
    pad.buttons = u16(buttons);
    if (pad.triggers[0] >= HALF_WAY) pad.buttons &= ~PAD_L2;
    if (pad.triggers[1] >= HALF_WAY) pad.buttons &= ~PAD_R2;
    pad.has_sticks = pad.has_triggers = true;
    s_host_pad = pad;
    s_has_host_pad = true;
}

static void set_input(const DebugRequest& request, DebugReply& reply) {
    char layer[16];
    if (request.text("layer", layer, sizeof layer) && !strcmp(layer, "host")) return hold_host_pad(request, reply);
    u32 buttons = 0;
    const bool has_buttons = request.word("buttons", &buttons);
    hold(request, reply, has_buttons, buttons, 0);
}

static void release(int port) {
    if (s_pads[port].has_sticks) sio_set_pad_sticks(port, 0x80, 0x80, 0x80, 0x80);
    s_pads[port] = {};
}
static void release_host_pad() {
    if (s_has_host_pad) sio_set_pad_sticks(0, 0x80, 0x80, 0x80, 0x80);
    s_has_host_pad = false;
    s_host_pad = {};
}

static void clear_input(const DebugRequest& request, DebugReply&) {
    const int port = request.number("port", 0);
    if (port == 0 || port == 2) release(1);
    if (port == 2) return;
    release(0);
    release_host_pad();
    s_route.active = false;
}

static void add_numbers(DebugReply& reply, const char* key, std::span<const u8> values) {
    reply.array(key);
    for (const u8 value : values) reply.number(nullptr, value);
    reply.close();
}

static void tell_pads(const DebugRequest&, DebugReply& reply) {
    static const char* const names[PORTS] = {"slot0", "slot1"};
    reply.hex("pad", u32(sio_get_pad_buttons_slot(0)), 4);
    for (int port = 0; port < PORTS; port++) {
        u8 sticks[4], negcon[3];
        sio_get_pad_sticks(port, sticks);
        sio_get_pad_negcon(port, negcon);
        const u32 type = sio_get_pad_analog(port);
        reply.object(names[port]).hex("buttons", u32(sio_get_pad_buttons_slot(port)), 4);
        reply.flag("connected", sio_get_pad_connected(port)).flag("analog", type != PAD_DIGITAL);
        reply.number("type", type);
        add_numbers(reply, "sticks", sticks);
        add_numbers(reply, "negcon", negcon);
        reply.flag("mode_locked", sio_get_pad_mode_locked(port)).close();
    }
    reply.number("override", s_pads[0].buttons).number("override_frames", s_pads[0].frames);
    reply.number("override_pad_type", s_pads[0].type);
    reply.number("override_p2", s_pads[1].buttons).number("override_p2_frames", s_pads[1].frames);
    add_numbers(reply, "override_axes", s_pads[0].sticks);
    reply.flag("override_axes_valid", s_pads[0].has_sticks).flag("host_layer", s_has_host_pad);
    reply.hex("host_buttons", u32(s_has_host_pad ? s_host_pad.buttons : int(PAD_NO_BUTTONS)), 4);
    add_numbers(reply, "host_axes", s_host_pad.sticks);
    reply.number("host_lt", s_host_pad.triggers[0]).number("host_rt", s_host_pad.triggers[1]);
}

// --- Steps ---

static void append_step(const DebugRequest& request, DebugReply& reply) {
    const int frames = request.number("frames", 0), buttons = request.number("buttons", -1);
    if (s_route.active) return reply.fail("input route is active");
    if (frames <= 0) return reply.fail("frames must be positive");
    if (buttons < 0 || buttons > 0xFFFF) return reply.fail("buttons must be a 16-bit pad word");
    if (s_route.count == MOST_STEPS) return reply.fail("input route is full");
    s_route.steps[s_route.count++] = {u32(frames), u16(buttons)};
    reply.number("steps", s_route.count);
}

static void start_route(const DebugRequest& request, DebugReply& reply) {
    if (!s_route.count) return reply.fail("input route is empty");
    const u64 wanted = u64(request.number("at_frame", 0, 0, 0x7FFFFFFF));
    release(0);
    s_route.start_frame = std::max(wanted, interrupts_vblank_count());
    enter_step(0);
    reply.number("steps", s_route.count).number("start_frame", i64(s_route.start_frame));
}

static void stop_route(const DebugRequest&, DebugReply&) {
    s_route.active = false;
    s_route.frames_left = 0;
}

static void clear_route(const DebugRequest&, DebugReply&) {
    s_route.active = false;
    s_route.count = s_route.index = s_route.frames_left = 0;
}

static void tell_route(const DebugRequest&, DebugReply& reply) {
    reply.flag("active", s_route.active).number("steps", s_route.count).number("index", s_route.index);
    reply.number("remaining", s_route.frames_left);
}

static const DebugCommand s_commands[] = {
    {"press", press},
    {"set_input", set_input},
    {"clear_input", clear_input},
    {"pad_status", tell_pads},
    {"input_route_append", append_step},
    {"input_route_start", start_route},
    {"input_route_stop", stop_route},
    {"input_route_clear", clear_route},
    {"input_route_status", tell_route},
};
const DebugFamily PAD_COMMANDS = s_commands;
