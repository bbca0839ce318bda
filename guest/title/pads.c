#include "guest/title/pads.h"

#include "guest/lib/kernel.h"
#include "guest/title/geometry.h"

enum { STATUS = 0, ID = 1, BUTTONS = 2, LEFT_STICK_X = 6, BUFFER_SIZE = 0x22 };
enum { DIGITAL = 0x41, ANALOG = 0x73 };
enum { STICK_MIDDLE = 0x80, STICK_SLACK = 20, STICK_FULL = 110 };

Pad g_pad;
static u8 s_buffers[2][BUFFER_SIZE]; /* the kernel fills them at every VBLANK */

void pads_start(void) {
    InitPAD(s_buffers[0], BUFFER_SIZE, s_buffers[1], BUFFER_SIZE);
    StartPAD();
}

static i32 stick(i32 value) {
    i32 way = value - STICK_MIDDLE, side = way < 0 ? -1 : 1;
    return side * clamp((way * side - STICK_SLACK) * ONE / (STICK_FULL - STICK_SLACK), 0, ONE);
}

void pads_look(void) {
    const volatile u8* buffer = s_buffers[0];
    u16 held = 0;
    i32 steer = 0;
    if (buffer[STATUS] == 0 && (buffer[ID] == DIGITAL || buffer[ID] == ANALOG)) {
        held = (u16) ~(buffer[BUTTONS] | buffer[BUTTONS + 1] << 8);
        if (buffer[ID] == ANALOG) steer = stick(buffer[LEFT_STICK_X]);
    }
    if (held & BUTTON_LEFT) steer = -ONE;
    if (held & BUTTON_RIGHT) steer = ONE;
    g_pad.pressed = held & ~g_pad.held;
    g_pad.idle = held || steer ? 0 : g_pad.idle + 1;
    g_pad.held = held;
    g_pad.steer = steer;
}
