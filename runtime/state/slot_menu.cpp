#include "runtime/state/slot_menu.h"

#include "common/overlay_picture.h"
#include "config/host_keymap.h"
#include "runtime/state/savestate.h"

#include <cstdio>
#include <ctime>
#include <utility>

static struct {
    bool open, changed, no_title;
    int chosen, width = 640;
    OverlayPicture picture;
} s_menu;

static void draw_slot(OverlayPicture& picture, int slot, int x, int y) {
    constexpr int WIDTH = StateThumbnail::WIDTH, HEIGHT = StateThumbnail::HEIGHT, FRAME = 3;
    constexpr u32 EMPTY = 0xFF303030, WHITE = 0xFFFFFFFF, GRAY = 0xFFA0A0A0, CHOSEN = 0xFFFFC040, FAULT = 0xFFFF8060;
    if (slot == s_menu.chosen) draw::box(picture, x - FRAME, y - FRAME, WIDTH + 2 * FRAME, HEIGHT + 2 * FRAME, CHOSEN);
    static StateThumbnail s_thumbnail;
    const bool used = savestate_slot_exists(slot);
    if (used && savestate_read_thumb(slot, s_thumbnail))
        draw::image(picture, x, y, s_thumbnail.pixels, WIDTH, HEIGHT);
    else
        draw::box(picture, x, y, WIDTH, HEIGHT, EMPTY);

    char label[32];
    snprintf(label, sizeof label, "%d", slot + 1);
    draw::text(picture, x, y + HEIGHT + 6, 2, WHITE, label);
    const time_t saved = time_t(savestate_slot_mtime(slot));
    tm when;
    if (used && localtime_r(&saved, &when))
        strftime(label, sizeof label, "%d %b %H:%M", &when);
    else
        snprintf(label, sizeof label, savestates_can_be_read() ? "EMPTY" : "NO RESPONSE");
    draw::text(picture, x + 36, y + HEIGHT + 6, 1, GRAY, label);
    const SlotFault* fault = used ? savestate_slot_fault(slot) : nullptr;
    const std::string note = fault ? fault->mark : used ? "" : savestate_slot_elsewhere(slot);
    draw::text(picture, x + 36, y + HEIGHT + 16, 1, fault ? FAULT : GRAY, note);
}

static void draw_menu(OverlayPicture& picture) {
    constexpr int HEIGHT = 480, TOP = 40, COLUMN = 151, ROW = 126;
    constexpr int SLOTS_WIDTH = (SLOT_COLUMNS - 1) * COLUMN + StateThumbnail::WIDTH;
    constexpr u32 BACKGROUND = 0xD0101010, WHITE = 0xFFFFFFFF, GRAY = 0xFFA0A0A0;
    draw::clear(picture, s_menu.width, HEIGHT, BACKGROUND);
    const int left = (s_menu.width - SLOTS_WIDTH) / 2;
    const int disc = savestate_disc_scope();
    const std::string title = disc ? "SAVE STATES, DISC " + std::to_string(disc) : "SAVE STATES";
    if (!s_menu.no_title) draw::text_centered(picture, 14, 2, WHITE, title);
    for (int slot = 0; slot < STATE_SLOTS; slot++)
        draw_slot(picture, slot, left + slot % SLOT_COLUMNS * COLUMN, TOP + slot / SLOT_COLUMNS * ROW);
    draw::text_centered(picture, HEIGHT - 60, 2, GRAY, "ENTER / CROSS: LOAD");
    draw::text_centered(picture, HEIGHT - 41, 2, GRAY, "SHIFT + ENTER / SQUARE: SAVE");
    draw::text_centered(picture, HEIGHT - 22, 2, GRAY, host_keymap_close_hint(HOST_SAVE_STATE_MENU));
}

void psx_savestate_menu_set_state(bool open, int slot) {
    s_menu.open = open;
    s_menu.chosen = slot;
    s_menu.changed = true;
}
void psx_savestate_menu_note_slots_changed() { s_menu.changed = true; }
void psx_savestate_menu_show_title(bool on) { s_menu.changed |= std::exchange(s_menu.no_title, !on) == on; }

bool psx_savestate_menu_needs_present() { return s_menu.open; }
void psx_savestate_menu_set_width(int width) { s_menu.changed |= std::exchange(s_menu.width, width) != width; }

bool psx_savestate_menu_overlay_image(const u32** pixels, int* width, int* height) {
    if (s_menu.open && s_menu.changed) {
        draw_menu(s_menu.picture);
        s_menu.changed = !savestates_can_be_read();
    }
    *pixels = s_menu.open ? s_menu.picture.pixels.data() : nullptr;
    *width = s_menu.open ? s_menu.picture.width : 0;
    *height = s_menu.open ? s_menu.picture.height : 0;
    return s_menu.open;
}
