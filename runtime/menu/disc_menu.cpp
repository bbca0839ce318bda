#include "runtime/menu/disc_menu.h"

#include "launcher/runtime_ui.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/menu/game_menu.h"
#include "runtime/netplay/netplay.h"
#include "runtime/state/rewind.h"
#include "runtime/state/slot_menu.h"
#include "runtime/window/menu_host.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

static TovelRuntimeUi* s_ui; // null if the title doesn't have several discs
static int s_disc;
static bool s_fallback_enabled = true;
static char s_mounted[64];

static TovelRuntimeUiItem s_items[] = {
    {"media.disc", "Disc", "Selected disc", "Choose a disc, then select Insert disc and resume.", UI_CHOICE, 1, 1, 1, nullptr,
     0, nullptr},
    {"media.insert", "Disc", "Insert disc and resume", "Change the disc while keeping your game running.", UI_ACTION, 0, 0, 0,
     nullptr, 0, nullptr},
    {"system.resume", "Game", "Resume", "Return to your game without changing discs.", UI_ACTION, 0, 0, 0, nullptr, 0, nullptr},
};

static int get_value(void*, const TovelRuntimeUiItem*, i32* value) {
    *value = s_disc;
    return 1;
}
static int set_value(void*, const TovelRuntimeUiItem*, i32 value) {
    if (!psx_runtime_menu_select_disc(value)) return 0;
    tovel_runtime_ui_set_status(s_ui, disc_choice_note(value == psx_disc_tray_mounted_disc()));
    return 1;
}
static int is_enabled(void*, const TovelRuntimeUiItem* item) {
    return strncmp(item->id, "media.", 6) != 0 || (psx_disc_tray_disc_count() && !psx_netplay_active());
}
static int run_action(void*, const TovelRuntimeUiItem* item) {
    if (!strcmp(item->id, "media.insert")) return psx_runtime_menu_insert();
    psx_runtime_menu_close();
    return 0;
}

void psx_runtime_menu_init() {
    tovel_runtime_ui_destroy(s_ui);
    s_ui = nullptr;
    s_disc = 0;
    s_fallback_enabled = true;
    if (!psx_disc_tray_disc_count()) return;
    s_items[0].max = psx_disc_tray_disc_count();
    TovelRuntimeUiDesc desc = {};
    desc.title = "Game menu";
    desc.subtitle = s_mounted;
    desc.items = s_items;
    desc.item_count = std::size(s_items);
    desc.get = get_value;
    desc.set = set_value;
    desc.action = run_action;
    desc.enabled = is_enabled;
    desc.profile = "psx";
    desc.accept_hint = "Enter / Cross";
    desc.back_hint = "Esc / Circle";
    s_ui = tovel_runtime_ui_create(&desc);
}

bool psx_runtime_menu_open() {
    if (!s_ui || !s_fallback_enabled || psx_netplay_active()) return false;
    const int mounted = psx_disc_tray_mounted_disc();
    s_disc = disc_to_offer(mounted, psx_disc_tray_disc_count());
    if (mounted)
        snprintf(s_mounted, sizeof s_mounted, "Mounted: Disc %d", mounted);
    else
        snprintf(s_mounted, sizeof s_mounted, "No disc inserted");
    tovel_runtime_ui_open(s_ui);
    tovel_runtime_ui_set_status(s_ui, "");
    return true;
}

void psx_runtime_menu_close() { tovel_runtime_ui_close(s_ui); }
bool psx_runtime_menu_is_open() { return tovel_runtime_ui_is_open(s_ui); }
int psx_runtime_menu_selected_disc() { return s_disc; }
void psx_runtime_menu_input(u32 command, bool repeat) { tovel_runtime_ui_handle_input(s_ui, command, true, repeat); }

void psx_runtime_menu_set_fallback_enabled(bool on) {
    s_fallback_enabled = on;
    if (!on) psx_runtime_menu_close();
}

bool psx_runtime_menu_select_disc(int disc) {
    if (!psx_runtime_menu_is_open() || disc < 1 || disc > psx_disc_tray_disc_count() || psx_netplay_active()) return false;
    s_disc = disc;
    return true;
}

int disc_to_offer(int mounted, int count) { return mounted < count ? mounted + 1 : 1; }
const char* disc_choice_note(bool is_mounted) { return is_mounted ? "This disc is in the drive" : "Not inserted yet"; }

bool psx_runtime_menu_insert() {
    if (!psx_runtime_menu_is_open()) return false;
    const int result = psx_disc_tray_cycle(s_disc, DISC_TRAY_MENU);
    if (result == DISC_TRAY_OK) {
        psx_runtime_menu_close();
        return true;
    }
    if (!psx_disc_tray_mounted_disc()) snprintf(s_mounted, sizeof s_mounted, "No disc inserted");
    tovel_runtime_ui_set_status(s_ui, result == DISC_TRAY_OPEN_FAILED ? "Could not open that disc. Check its files."
                                                                      : "Disc changes are unavailable in this game mode.");
    return false;
}

static int s_width = 640; // width of the picture, which has the window's shape

bool psx_runtime_menu_overlay_image(const u32** pixels, int* width, int* height) {
    constexpr int HEIGHT = 480;
    constexpr u32 BACKGROUND = 0xFF10151C;
    static std::vector<u32> s_image;
    const bool open = tovel_runtime_ui_is_open(s_ui);
    if (open) {
        s_image.assign(size_t(s_width) * HEIGHT, BACKGROUND);
        tovel_runtime_ui_render_argb8888(s_ui, s_image.data(), s_width, HEIGHT, s_width * 4);
    }
    *pixels = open ? s_image.data() : nullptr;
    *width = open ? s_width : 0;
    *height = open ? HEIGHT : 0;
    return open;
}

bool psx_host_menu_overlay_image(const u32** pixels, int* width, int* height) {
    return psx_runtime_menu_overlay_image(pixels, width, height) || psx_savestate_menu_overlay_image(pixels, width, height);
}

OverlayImages psx_host_overlay_images(int window_w, int window_h, bool with_game_menu) {
    constexpr int HEIGHT = 480, NARROWEST = 640, WIDEST = 1920; // sizes of the pictures
    const int width = std::clamp(HEIGHT * window_w / std::max(window_h, 1), NARROWEST, WIDEST);
    s_width = width;
    psx_rewind_set_width(width);
    psx_savestate_menu_set_width(width);
    OverlayImages images = {};
    psx_rewind_overlay_image(&images.rewind.pixels, &images.rewind.w, &images.rewind.h);
    OverlayImages::Image& menu = images.menu;
    if (!with_game_menu || !tovel_ui_psx_menu_image(window_w, window_h, &menu.pixels, &menu.w, &menu.h))
        psx_host_menu_overlay_image(&images.menu.pixels, &images.menu.w, &images.menu.h);
    images.slide = psx_rewind_slide();
    return images;
}
