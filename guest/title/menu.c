#include "guest/title/menu.h"

#include "guest/title/draw.h"
#include "guest/title/pads.h"
#include "guest/title/sound.h"
#include "guest/title/text.h"
#include "pictures.h"

int menu_steer(int chosen, int count) {
    if (!(g_pad.pressed & (BUTTON_UP | BUTTON_DOWN))) return chosen;
    chosen = (chosen + (g_pad.pressed & BUTTON_UP ? count - 1 : 1)) % count;
    sound_play(SOUND_HARP, 67 + chosen * 4, 60, PAN_MIDDLE, ITSELF);
    return chosen;
}

void menu_draw(const char* const* choices, int count, int chosen, int middle, int top, u32 ticks) {
    const Picture* flame = &g_pictures[PICTURE_EMBER_0 + (ticks / 6 & 3)];
    for (int i = 0; i < count; i++) {
        int y = top + i * 15, half = text_width(choices[i], SMALL) / 2 + 14;
        /* The menu is drawn from left to right, because a wide picture keeps consecutive packets together. */
        if (i == chosen) draw_stretched(LAYER_TEXT, flame, middle - half - 5, y - 4, 10, 14, PLAIN, BLEND_HALF);
        text_draw_centered(choices[i], middle, y, SMALL, i == chosen ? 0xA0F0FF : 0x686068);
        if (i == chosen) draw_stretched(LAYER_TEXT, flame, middle + half - 5, y - 4, 10, 14, PLAIN, BLEND_HALF);
    }
}
