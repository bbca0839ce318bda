#include "guest/title/light.h"

#include "guest/title/draw.h"
#include "guest/title/geometry.h"

/* Colors are stored as blue, green, red. Their address is fixed (program.ld), because mods change them. */
__attribute__((section(".lights"))) static const Light LIGHTS[] = {
    {.sky = {0x5A2A32, 0x8A3A62, 0x7A62D2, 0x6AAAF8},
     .cloud_shade = 0x6A3A82,
     .cloud_light = 0x8A92F0,
     .cloud_edge = 0xB8D8FF,
     .far_lit = 0x7A5AB0,
     .far_shade = 0x6A3C7C,
     .near_lit = 0x6A3C84,
     .near_shade = 0x56285A,
     .haze = 0x6E78D0,
     .ground = {0x5A82B0, 0x3C8C78, 0x3E6E46, 0x6A5A7C, 0x40506C, 0xA0C0E8, 0x4A50B8, 0x807880},
     .shade = 0xA87078,
     .water_near = 0x5A3048,
     .water_far = 0x7A7AD8,
     .glitter = 0x4080C0,
     .stars = 0x101010},
    {.sky = {0x2A0E08, 0x4A1E0C, 0x6E3A18, 0x8A5A2A},
     .cloud_shade = 0x3A1C0C,
     .cloud_light = 0x6A4628,
     .cloud_edge = 0x9A7A50,
     .far_lit = 0x4E3014,
     .far_shade = 0x3C220C,
     .near_lit = 0x38200A,
     .near_shade = 0x2A1606,
     .haze = 0x5A3A1C,
     .ground = {0x7C6644, 0x5C6030, 0x544A20, 0x584028, 0x4A3C30, 0xA08870, 0x643C50, 0x685444},
     .shade = 0x906048,
     .water_near = 0x3A180C,
     .water_far = 0x744C26,
     .glitter = 0x806040,
     .stars = 0x909090},
    {.sky = {0x6A3420, 0x94583A, 0xA08092, 0xA0B0F0},
     .cloud_shade = 0x80506A,
     .cloud_light = 0xA898D8,
     .cloud_edge = 0xD0D8FF,
     .far_lit = 0x98708C,
     .far_shade = 0x7C5870,
     .near_lit = 0x6C4C58,
     .near_shade = 0x543A44,
     .haze = 0xA08CA8,
     .ground = {0x8898A8, 0x58906C, 0x4C7048, 0x745C64, 0x445060, 0xB8B8C8, 0x5858A8, 0x807478},
     .shade = 0xA07868,
     .water_near = 0x583620,
     .water_far = 0xA088A0,
     .glitter = 0x606070,
     .stars = 0x202020},
    {.sky = {0xB08048, 0xD0A070, 0xC8C0D0, 0xB0D8FF},
     .cloud_shade = 0xB090A0,
     .cloud_light = 0xD8D0F0,
     .cloud_edge = 0xFFFFFF,
     .far_lit = 0xB898A0,
     .far_shade = 0xA08088,
     .near_lit = 0x907868,
     .near_shade = 0x785C50,
     .haze = 0xC8C8E8,
     .ground = {0x90B8D8, 0x58B088, 0x4C8C5C, 0x809890, 0x506880, 0xE0E8F8, 0x6070D8, 0xA8A0A0},
     .shade = 0xB08878,
     .water_near = 0x806030,
     .water_far = 0xC0B8D0,
     .glitter = 0x80A0B0,
     .stars = 0x000000},
};
enum { LIGHT_COUNT = sizeof LIGHTS / sizeof *LIGHTS };

Light g_light;
static i32 s_hour;

i32 light_hour(void) { return s_hour; }

void light_set_hour(i32 hour) {
    s_hour = hour;
    const u32* a = (const u32*)&LIGHTS[clamp(hour / HOUR, 0, LIGHT_COUNT - 1)];
    const u32* b = (const u32*)&LIGHTS[clamp(hour / HOUR + 1, 0, LIGHT_COUNT - 1)];
    u32* mixed = (u32*)&g_light;
    for (u32 i = 0; i < sizeof g_light / sizeof *mixed; i++) mixed[i] = color_between(a[i], b[i], hour % HOUR);
}

static u16 pixel(u32 color) {
    u32 value = (color >> 3 & 31) | (color >> 11 & 31) << 5 | (color >> 19 & 31) << 10;
    return value ? value : 1; /* the GPU doesn't draw pixels that are 0 */
}

/* Mixes the colors of a mountain's two sides, each from the top to the foot. */
static void mix_hills(u16* palette, u32 lit, u32 shade, int haze) {
    enum { STEPS = 7 };
    palette[0] = 0;
    palette[1] = pixel(color_between(lit, g_light.cloud_edge, 100));
    for (int i = 0; i < STEPS; i++) {
        palette[2 + i] = pixel(color_between(lit, g_light.haze, i * haze));
        palette[2 + STEPS + i] = pixel(color_between(shade, g_light.haze, i * haze));
    }
}

/* Adds two colors as lights add up. No channel exceeds 255. */
static u32 color_sum(u32 a, u32 b) {
    u32 sum = 0;
    for (int shift = 0; shift < 24; shift += 8) {
        u32 value = (a >> shift & 0xFF) + (b >> shift & 0xFF);
        sum |= (value > 255 ? 255 : value) << shift;
    }
    return sum;
}

/* In these pictures, an index stands for a place in the sky or on a mountain, not for a fixed color. This function gives each
 * index its current color; see assets/pictures.py. */
void light_draw_palettes(void) {
    enum { GRADIENT = 32, CLOUD = 33, CLOUD_SHADES = 7, CLOUD_EDGE = 40, STARS = 41, SKY_COLORS = 74 };
    u16 sky[SKY_COLORS], hills[16];
    sky[0] = sky[SKY_COLORS - 1] = 0;
    for (int i = 0; i < GRADIENT; i++) {
        int stop = i * 3 / GRADIENT, part = (i * 3 % GRADIENT) * 256 / GRADIENT;
        u32 color = color_between(g_light.sky[stop], g_light.sky[stop + 1], part);
        sky[1 + i] = pixel(color);
        sky[STARS + i] = pixel(color_sum(color, g_light.stars));
    }
    for (int i = 0; i < CLOUD_SHADES; i++)
        sky[CLOUD + i] = pixel(color_between(g_light.cloud_shade, g_light.cloud_light, i * 256 / CLOUD_SHADES));
    sky[CLOUD_EDGE] = pixel(g_light.cloud_edge);
    draw_palette(0, 240, sky, SKY_COLORS);
    mix_hills(hills, g_light.far_lit, g_light.far_shade, 36);
    draw_palette(0, 496, hills, 16);
    mix_hills(hills, g_light.near_lit, g_light.near_shade, 30);
    draw_palette(16, 496, hills, 16);
}
