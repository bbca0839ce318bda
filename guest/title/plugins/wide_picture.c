/* The river fills a wide screen: the game's description (game.toml) says how. */
#include "guest/title/light.h"
#include "runtime/include/plugin_api.h"

#include <stdio.h>

static void ask_for_shape(void) {
    char shape[16];
    unsigned num, den;
    psx_mod_current_option_value("shape", shape, sizeof shape);
    if (sscanf(shape, "%u:%u", &num, &den) == 2)
        psx_mod_set_fixed_display_aspect(num, den);
    else
        psx_mod_set_adaptive_display_aspect(0, 0); /* the window's */
}

/* Hills and clouds may be wider than they were made, but not the sun. */
static void keep_lights_round(void) {
    for (u32 i = 0; i < SKY_LIGHT_PACKETS; i++) psx_mod_tag_world_primitive(psx_mod_read_word(SKY_LIGHTS + i * 4), 1);
}

PSX_PLUGIN(wide_picture) {
    psx_mod_register_activation_plugin("ember-eddy.wide-picture", ask_for_shape);
    psx_mod_register_vblank_plugin("ember-eddy.wide-picture", keep_lights_round);
}
