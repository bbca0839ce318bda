#include "guest/lib/kernel.h"
#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/light.h"
#include "guest/title/menu.h"
#include "guest/title/music.h"
#include "guest/title/overlay.h"
#include "guest/title/pads.h"
#include "guest/title/river/river.h"
#include "guest/title/sound.h"
#include "guest/title/sparks.h"
#include "guest/title/text.h"
#include "guest/title/valley.h"
#include "pictures.h"
#include "stages.h"

/* Distance per frame. An eighth note takes 16 frames in the gentle current, and about 12 in the swift one. */
enum { GENTLE = 32, SWIFT = 42 };
enum { BEHIND_BOAT = 1450, ABOVE_WATER = 640, PITCH = 78 };
enum { TOP_STEER = 36, GRAVITY = 2, HOP = 31, BANK = 170 };
enum { DEMO_FRAMES = 44 * 60, RIVER_END = (DAWN_END + 12) * ROW };

Sailor g_sailor;
static i32 s_camera_x, s_camera_y;

/* ---- Rings on the water ---- */

enum { RIPPLES = 8, RIPPLE_LIFE = 60, RIPPLE_EVERY = 22 };
static struct Ripple {
    i32 x, z;
    i32 age, size;
} s_ripples[RIPPLES];
static u32 s_ripple;

static void leave_ripple(i32 size) {
    s_ripples[s_ripple++ % RIPPLES] = (struct Ripple){g_sailor.boat.x, g_sailor.boat.z, 1, size};
}

static void draw_ripples(int steps) {
    for (struct Ripple* ripple = s_ripples; ripple < s_ripples + RIPPLES; ripple++) {
        if (!ripple->age) continue;
        ripple->age += steps;
        if (ripple->age > RIPPLE_LIFE) ripple->age = 0;
        if (!ripple->age) continue;
        u32 color = color_scale(g_light.water_far, (RIPPLE_LIFE - ripple->age) * 3);
        flat_draw(PICTURE_RING, ripple->x, course_level(ripple->z), ripple->z, 240 + ripple->age * ripple->size, 0, color);
    }
}

/* ---- What happens to the sailor ---- */

void sailor_knock(void) {
    Sailor* sailor = &g_sailor;
    if (sailor->hurt) return;
    sailor->hurt = HURT_TIME;
    sailor->twirl = HURT_TIME / 2;
    sailor->joy = 0;
    sailor->flames--;
    sound_play(SOUND_KNOCK, 0, LOUD, PAN_MIDDLE, ITSELF);
    sound_play(SOUND_SPLASH, 2, 90, PAN_MIDDLE, ITSELF);
    sound_play(SOUND_HISS, -3, 60, PAN_MIDDLE, ITSELF);
    sparks_throw(14, sailor->boat.x, sailor->boat.y - 60, sailor->boat.z, 22, 0xC0A080);
    leave_ripple(18);
}

void sailor_cheer(void) { g_sailor.joy = 70; }

void sailor_kindle(void) {
    if (g_sailor.flames >= FLAMES) return;
    g_sailor.flames++;
    sound_play(SOUND_WHOOSH, 5, 90, PAN_MIDDLE, ITSELF);
}

static void land(void) {
    Sailor* sailor = &g_sailor;
    if (sailor->vy > 12) {
        sound_play(SOUND_SPLASH, 7, 30 + sailor->vy, PAN_MIDDLE, ITSELF);
        sparks_throw(8, sailor->boat.x, sailor->boat.y, sailor->boat.z, 16, 0xC0A080);
        leave_ripple(14);
    }
    sailor->vy = 0;
    sailor->afloat = 1;
}

static void place_boat(void) {
    Boat* boat = &g_sailor.boat;
    boat->z = START_Z + g_sailor.way;
    boat->x = course_middle(boat->z) + g_sailor.x;
    boat->y = g_sailor.y;
}

static void move(Helm helm) {
    Sailor* sailor = &g_sailor;
    sailor->vx += (helm.steer * TOP_STEER / ONE * 16 - sailor->vx) / 10;
    sailor->x += sailor->vx / 16;
    i32 z = START_Z + sailor->way, shore = course_width(z) - BANK;
    if (sailor->x > shore || sailor->x < -shore) {
        sailor->x = clamp(sailor->x, -shore, shore);
        sailor->vx = -sailor->vx / 2;
    }
    i32 level = course_level(z);
    if (sailor->afloat && helm.hop) {
        sailor->vy = -HOP;
        sailor->afloat = 0;
        sound_play(SOUND_PLOP, 0, 90, PAN_MIDDLE, ITSELF);
        leave_ripple(10);
    }
    if (sailor->afloat && level - sailor->y > 30) sailor->afloat = 0; /* the boat went over the edge of a fall */
    if (sailor->afloat) {
        sailor->y = level;
    } else {
        sailor->vy += GRAVITY;
        sailor->y += sailor->vy;
        if (sailor->y >= level) {
            sailor->y = level;
            land();
        }
    }
    place_boat();
    if (sailor->hurt) sailor->hurt--;
    if (sailor->twirl) sailor->twirl--;
    if (sailor->joy) sailor->joy--;
}

static const i16 s_flame_sizes[FLAMES + 1] = {0, 2000, 2750, 3500};

/* Sets how the boat lies in the water, and how Ember feels about it. */
static void pose(u32 ticks) {
    Sailor* sailor = &g_sailor;
    Boat* boat = &sailor->boat;
    i32 bend = (course_middle(boat->z + ROW) - course_middle(boat->z)) * 650 / ROW;
    boat->yaw = bend + sailor->vx * 5 / 16 + sailor->twirl * TURN * 2 / HURT_TIME;
    boat->roll = sailor->vx * 5 / 16 + (sine((i32)ticks * 29) * 50 >> 12);
    boat->pitch = (sailor->afloat ? sine((i32)ticks * 37) * 40 >> 12 : sailor->vy * 9);
    if (sailor->afloat) boat->y += -14 + (sine((i32)ticks * 41) * 10 >> 12);
    boat->flame += (s_flame_sizes[clamp(sailor->flames, 0, FLAMES)] - boat->flame) / 8;
    boat->mood = sailor->hurt ? SCARED : sailor->joy || !sailor->afloat ? HAPPY : AWAKE;
}

/* ---- The picture ---- */

static i32 hour_at(i32 way) {
    static const struct {
        i16 row, hour;
    } times[] = {
        {0, EVENING}, {EVENING_START + 50, EVENING}, {NIGHT_START, NIGHT}, {NIGHT_END - 50, NIGHT}, {DAWN_START + 30, DAWN},
        {9999, DAWN}};
    int i = 0;
    while (way / ROW >= times[i + 1].row) i++;
    i32 from = times[i].row * ROW, to = times[i + 1].row * ROW;
    return times[i].hour + (times[i + 1].hour - times[i].hour) * ((way - from) / 64) / ((to - from) / 64);
}

static void draw_world(u32 ticks, int steps) {
    const Boat* boat = &g_sailor.boat;
    i32 z = boat->z - BEHIND_BOAT;
    i32 aim = (course_middle(boat->z + 400) + boat->x * 2) / 3;
    s_camera_x += (aim - s_camera_x) * steps / 14;
    s_camera_y += (course_level(boat->z - 300) - s_camera_y) * steps / 12;
    i32 ahead = course_middle(boat->z + 4000) - s_camera_x;
    Camera camera = {.x = s_camera_x, .y = s_camera_y - ABOVE_WATER, .z = z, .pitch = PITCH, .yaw = ahead / 24};
    light_set_hour(hour_at(g_sailor.way));
    valley_draw(&camera, ticks);
    banks_draw(ticks);
    tune_draw(ticks);
    draw_ripples(steps);
    if (!(g_sailor.hurt & 4)) boat_draw(boat, ticks);
    sparks_draw(steps);
}

/* ---- The way ---- */

static void begin(int demo) {
    g_voyage = (Voyage){.demo = (u8)demo};
    g_sailor = (Sailor){.flames = FLAMES, .afloat = 1, .boat.flame = s_flame_sizes[FLAMES]};
    for (int i = 0; i < RIPPLES; i++) s_ripples[i].age = 0;
    s_ripple = 0;
    sparks_clear();
    tune_begin();
    banks_begin();
    panel_begin();
    hints_begin();
    g_sailor.y = course_level(START_Z);
    place_boat();
    s_camera_x = course_middle(START_Z);
    s_camera_y = g_sailor.y;
}

static void announce(i32 before, i32 now) {
    static const struct {
        u16 row;
        const char* text;
    } signs[] = {
        {4, "Evening"},
        {NIGHT_START - 10, "Night"},
        {DAWN_START - 10, "First light"},
        {DAWN_END + 2, "The sea!"},
    };
    for (u32 i = 0; i < sizeof signs / sizeof *signs; i++)
        if (before / ROW < signs[i].row && now / ROW >= signs[i].row) panel_say(signs[i].text);
}

/* Runs one step of the game for each frame that has passed. The music determines how far the river has carried the boat. */
static u32 sail(u32 ticks, int steps) {
    i32 from = g_sailor.way, to = music_way();
    for (int step = 1; step <= steps; step++) {
        i32 before = g_sailor.way;
        g_sailor.way = from + (to - from) * step / steps;
        int hop = step == 1 && g_pad.pressed & (BUTTON_UP | BUTTONS_RIGHT_HAND);
        move(g_voyage.demo ? helm_by_itself() : (Helm){g_pad.steer, hop});
        banks_pass(START_Z + before, START_Z + g_sailor.way);
        tune_pass();
        announce(before, g_sailor.way);
        if (!g_voyage.demo) hints_step();
        ticks++;
        if (ticks % RIPPLE_EVERY == 0 && g_sailor.afloat) leave_ripple(6);
    }
    return ticks;
}

enum { SAIL_ON, TO_SHORE, PAUSE_CHOICES };
static void draw_pause(int choice, u32 ticks) {
    static const char* const choices[PAUSE_CHOICES] = {"Sail on", "Back to the shore"};
    text_draw_centered("Paused", SCREEN_WIDTH / 2, 76, LARGE, PLAIN); /* below the panel's messages */
    menu_draw(choices, PAUSE_CHOICES, choice, SCREEN_WIDTH / 2, 104, ticks);
}

static Scene play(Scene scene) {
    int demo = scene == SCENE_DEMO;
    Scene next = demo ? SCENE_TITLE : SCENE_HARBOUR;
    i32 speed = g_swift_current && !demo ? SWIFT : GENTLE;
    begin(demo);
    int water = sound_play(SOUND_RIVER, 0, 26, PAN_MIDDLE, HELD);
    music_set_layers(0);
    music_play(SONG_RIVER, speed);
    curtain_open();
    printf(demo ? "demo\n" : "river\n");
    u32 ticks = 0;
    int steps = 1, pause = 0, choice = SAIL_ON, over = 0;
    pads_look(); /* ignores buttons that were pressed while the river was loaded */
    while (!over || !curtain_closed()) {
        pads_look();
        if (!pause) {
            ticks = sail(ticks, steps);
            pose(ticks);
        } else if (!over) {
            choice = menu_steer(choice, PAUSE_CHOICES);
        }
        if (!over && g_pad.pressed & (demo || pause ? BUTTONS_YES : BUTTON_START)) {
            if (demo || choice == TO_SHORE) {
                next = demo ? SCENE_RIVER : SCENE_TITLE;
                over = 1;
            } else {
                pause = !pause;
                music_set_speed(pause ? 0 : speed);
            }
        }
        draw_world(ticks, steps);
        panel_draw(steps);
        hints_draw();
        if (pause) draw_pause(choice, ticks);
        if (!over && g_sailor.way >= RIVER_END) g_voyage.arrived = 1;
        over |= g_sailor.flames <= 0 || g_sailor.way >= RIVER_END || (demo && ticks > DEMO_FRAMES);
        if (over) curtain_close();
        steps = draw_frame();
    }
    sound_stop(water);
    g_voyage.way = g_sailor.way;
    return next;
}

OVERLAY(play);
