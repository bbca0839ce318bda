// Tests the in-game menu without a window: moving through its pages, changing values, and its requests to the host.
#include "config/user_settings.h"
#include "launcher/runtime_ui.h"
#include "launcher/theme.h"
#include "runtime/frame/pause.h"
#include "runtime/menu/disc_menu.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/menu/menu.h"
#include "runtime/state/savestate.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/window.h"
#include "tests/cdrom_rig.h"
#include "tests/disc_rig.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <map>

namespace {

// A menu that keeps its values in a map.
struct Menu {
    std::vector<TovelRuntimeUiItem> items;
    std::map<std::string, i32> values;
    std::vector<std::string> actions, disabled;
    std::vector<int> openings;
    int changes = 0;
    TovelRuntimeUi* ui = nullptr;

    void add(const char* id, const char* section, u32 kind = UI_TOGGLE, i32 min = 0, i32 max = 1, i32 step = 1) {
        items.push_back({id, section, id, nullptr, kind, min, max, step, nullptr, 0, nullptr});
        values[id] = min;
    }
    template <typename Desc> void describe(Desc& desc) {
        desc.user = this;
        desc.profile = "psx";
        desc.get = [](void* user, const TovelRuntimeUiItem* item, i32* value) {
            *value = static_cast<Menu*>(user)->values[item->id];
            return 1;
        };
        desc.set = [](void* user, const TovelRuntimeUiItem* item, i32 value) {
            static_cast<Menu*>(user)->values[item->id] = value;
            return 1;
        };
        desc.action = [](void* user, const TovelRuntimeUiItem* item) {
            static_cast<Menu*>(user)->actions.push_back(item->id);
            return 1;
        };
        desc.enabled = [](void* user, const TovelRuntimeUiItem* item) {
            const auto& disabled = static_cast<Menu*>(user)->disabled;
            return int(std::find(disabled.begin(), disabled.end(), item->id) == disabled.end());
        };
        desc.changed = [](void* user) { static_cast<Menu*>(user)->changes++; };
        desc.visibility = [](void* user, int open) { static_cast<Menu*>(user)->openings.push_back(open); };
    }
    void create(u8 nav_flags = 0) {
        TovelRuntimeUiDesc desc = {};
        describe(desc);
        desc.items = items.data();
        desc.item_count = items.size();
        desc.nav_flags = nav_flags;
        ui = tovel_runtime_ui_create(&desc);
    }
    ~Menu() { tovel_runtime_ui_destroy(ui); }

    bool press(u32 command, bool repeat = false) { return tovel_runtime_ui_handle_input(ui, command, true, repeat); }
    void press_all(std::initializer_list<u32> commands) {
        for (const u32 command : commands) press(command);
    }
    // Returns the texts of all rows. The selected row begins with "> ".
    std::vector<std::string> rows() const {
        std::vector<std::string> texts;
        TovelRuntimeUiRow row;
        for (u64 i = 0; tovel_runtime_ui_view_row(ui, i, &row); i++)
            texts.push_back((i == tovel_runtime_ui_view_selected_row(ui) ? "> " : "") + row.label +
                            (row.value.empty() ? "" : "=" + row.value));
        return texts;
    }
};
using Rows = std::vector<std::string>;

TEST(MenuModel, DerivesSectionsAndFoldersFromPaths) {
    Menu menu;
    for (const char* path :
         {"Display", "Display/Advanced", "Display/Advanced/More", "Display/Advanced", "/Bad", "Bad/", "Bad//Path", "Displayx"})
        menu.add("item", path);
    menu.add("plain", nullptr);
    menu.create();
    EXPECT_EQ(menu.ui->sections, (Rows{"Display", "Displayx", "Settings"}));
    menu.press_all({UI_MENU, UI_ACCEPT});
    EXPECT_EQ(menu.rows(), (Rows{"> item=Off", "Advanced"}));
    menu.press_all({UI_DOWN, UI_ACCEPT});
    EXPECT_EQ(menu.rows(), (Rows{"> item=Off", "More", "item=Off"}));
    EXPECT_EQ(tovel_runtime_ui_page_title(menu.ui), "Display > Advanced");
    menu.press(UI_BACK);
    EXPECT_EQ(menu.rows(), (Rows{"item=Off", "> Advanced"})); // the selection is back on the row that opened the page
    menu.press(UI_BACK);
    EXPECT_EQ(menu.rows(), (Rows{"> Display", "Displayx", "Settings"}));
    menu.press(UI_BACK);
    EXPECT_EQ(menu.openings, (std::vector<int>{1, 0}));
}

TEST(MenuModel, TakesOnlyTheOpeningKeyWhileClosed) {
    Menu menu;
    menu.add("item", "Display");
    menu.create();
    for (const u32 command : {UI_BACK, UI_UP, UI_ACCEPT}) EXPECT_FALSE(menu.press(command));
    EXPECT_FALSE(menu.press(UI_MENU, true));
    EXPECT_TRUE(menu.press(UI_MENU));
    EXPECT_TRUE(menu.press(99)); // an open menu consumes every command
    EXPECT_EQ(tovel_runtime_ui_create(nullptr), nullptr);
    EXPECT_FALSE(tovel_runtime_ui_item_enabled(nullptr, menu.items.data()));
    EXPECT_EQ(tovel_runtime_ui_value_text(nullptr, menu.items.data()), "?");
}

TEST(MenuModel, ChangesValuesStepByStep) {
    static const char* const labels[] = {"A", "B", "C"};
    static const i32 odd_values[] = {5, 1, 9};
    const struct {
        TovelRuntimeUiItem item;
        i32 value;
        u32 command;
        bool repeat;
        i32 expected;
        const char* text;
    } cases[] = {
        {{"", "", "", "", UI_TOGGLE, 0, 1, 1, nullptr, 0, nullptr}, 0, UI_LEFT, false, 1, "On"},
        {{"", "", "", "", UI_TOGGLE, 0, 1, 1, nullptr, 0, nullptr}, 1, UI_RIGHT, true, 1, "On"},
        {{"", "", "", "", UI_RANGE, 0, 100, 0, nullptr, 0, nullptr}, 7, UI_RIGHT, true, 8, "8"},
        {{"", "", "", "", UI_RANGE, 0, 100, 30, nullptr, 0, nullptr}, 90, UI_RIGHT, false, 100, "100"},
        {{"", "", "", "", UI_RANGE, 0, 100, 30, nullptr, 0, nullptr}, 10, UI_LEFT, false, 0, "0"},
        {{"", "", "", "", UI_CHOICE, 4, 6, 1, labels, 3, nullptr}, 6, UI_RIGHT, false, 4, "A"},
        {{"", "", "", "", UI_CHOICE, 4, 6, 1, labels, 3, nullptr}, 4, UI_LEFT, true, 6, "C"},
        {{"", "", "", "", UI_CHOICE, 4, 6, 1, nullptr, 0, nullptr}, 6, UI_RIGHT, false, 4, "4"},
        {{"", "", "", "", UI_CHOICE, 0, 9, 1, labels, 3, odd_values}, 1, UI_ACCEPT, false, 9, "C"},
        {{"", "", "", "", UI_CHOICE, 0, 9, 1, labels, 3, odd_values}, 5, UI_LEFT, false, 9, "C"},
    };
    for (const auto& c : cases) {
        Menu menu;
        menu.items.push_back(c.item);
        menu.values[""] = c.value;
        menu.create();
        menu.press_all({UI_MENU, UI_ACCEPT});
        menu.press(c.command, c.repeat);
        const int number = int(&c - cases);
        EXPECT_EQ(menu.values[""], c.expected) << number;
        EXPECT_EQ(menu.changes, c.value != c.expected) << number;
        EXPECT_EQ(menu.ui->status, c.value != c.expected ? "Saved" : "") << number;
        EXPECT_EQ(tovel_runtime_ui_value_text(menu.ui, &c.item), c.text) << number;
    }
    const TovelRuntimeUiItem choice = {"", "", "", "", UI_CHOICE, 4, 6, 1, labels, 3, nullptr};
    Menu menu;
    menu.add("", "");
    menu.create();
    menu.values[""] = 3;
    EXPECT_EQ(tovel_runtime_ui_value_text(menu.ui, &choice), "?");
}

TEST(MenuModel, SkipsDisabledRows) {
    Menu menu;
    for (const char* id : {"a", "b", "c", "d"}) menu.add(id, "Display");
    menu.disabled = {"a", "c"};
    menu.create(UI_NAV_SKIP_DISABLED);
    menu.press_all({UI_MENU, UI_ACCEPT});
    EXPECT_EQ(menu.ui->row, 1u);
    menu.press(UI_DOWN);
    EXPECT_EQ(menu.ui->row, 3u);
    menu.press(UI_DOWN);
    EXPECT_EQ(menu.ui->row, 1u);
    menu.disabled = {"a", "b", "c", "d"};
    menu.press_all({UI_DOWN, UI_RIGHT});
    EXPECT_EQ(menu.ui->row, 1u);
    EXPECT_EQ(menu.changes, 0);
}

TEST(MenuPages, AskBeforeTheyCloseTheGame) {
    Menu menu;
    TovelRuntimeUiStandardDesc desc = {};
    menu.describe(desc);
    desc.pages = UI_PAGE_LAUNCHER | UI_PAGE_QUIT;
    menu.ui = tovel_runtime_ui_create_standard(&desc);
    menu.press_all({UI_MENU, UI_ACCEPT, UI_ACCEPT});
    EXPECT_EQ(menu.ui->status, "Press again for the launcher");
    menu.press_all({UI_DOWN, UI_ACCEPT}); // another action needs its own confirmation
    EXPECT_EQ(menu.ui->status, "Press again to quit");
    EXPECT_TRUE(menu.actions.empty());
    menu.press(UI_ACCEPT);
    EXPECT_EQ(menu.actions, (Rows{"system.quit"}));

    menu.press(UI_ACCEPT);
    std::vector<u32> pixels(320 * 240);
    for (int frame = 0; frame < 180; frame++) tovel_runtime_ui_render_argb8888(menu.ui, pixels.data(), 320, 240, 320 * 4);
    menu.press(UI_ACCEPT); // too late to confirm the action
    EXPECT_EQ(menu.actions.size(), 1u);
}

TEST(MenuPages, ForgetTheirQuestionWhenTheMenuCloses) {
    Menu menu;
    TovelRuntimeUiStandardDesc desc = {};
    menu.describe(desc);
    desc.action = [](void* user, const TovelRuntimeUiItem*) {
        tovel_runtime_ui_close(static_cast<Menu*>(user)->ui);
        return 0;
    };
    desc.pages = UI_PAGE_RESUME | UI_PAGE_QUIT;
    menu.ui = tovel_runtime_ui_create_standard(&desc);
    menu.press_all({UI_MENU, UI_ACCEPT, UI_DOWN, UI_ACCEPT});
    EXPECT_EQ(menu.ui->status, "Press again to quit");
    menu.press_all({UI_UP, UI_ACCEPT}); // choosing another row cancels the question
    EXPECT_EQ(menu.ui->status, "");
}

TEST(MenuPages, ContainTheRequestedItems) {
    Menu menu;
    TovelRuntimeUiStandardDesc desc = {};
    menu.describe(desc);
    EXPECT_EQ(tovel_runtime_ui_create_standard(&desc), nullptr);
    desc.pages = UI_PAGE_VIEW_MODE | UI_PAGE_WINDOW_SCALE | UI_PAGE_BACKDROP | u64(1) << 60;
    desc.view_modes = UI_VIEW_ADAPTIVE;
    const TovelRuntimeUiItem extra = {"mine", "Mine", "Mine", nullptr, UI_ACTION, 0, 0, 0, nullptr, 0, nullptr};
    desc.extra_items = &extra;
    desc.extra_count = 1;
    menu.ui = tovel_runtime_ui_create_standard(&desc);
    EXPECT_EQ(menu.ui->sections, (Rows{"Display", "Mine"}));
    menu.values["display.window_scale"] = 8;
    menu.press_all({UI_MENU, UI_ACCEPT, UI_RIGHT, UI_DOWN, UI_RIGHT});
    EXPECT_EQ(menu.rows(), (Rows{"Window scale=8", "> View mode=Adaptive", "Game dimming=0", "Menu opacity=0"}));
    EXPECT_EQ(menu.values["display.view_mode"], 2);
}

// --- The software drawer ---

TEST(MenuPicture, FitsItsFrame) {
    Menu menu;
    for (int i = 0; i < 30; i++) menu.add("item", "Display");
    menu.create();
    menu.press_all({UI_MENU, UI_ACCEPT});
    for (int i = 0; i < 20; i++) menu.press(UI_DOWN);
    const struct {
        int width, height, panel_x, panel_width, unit;
    } sizes[] = {{320, 240, 38, 244, 1}, {640, 447, 198, 244, 1}, {640, 480, 76, 488, 2}, {200, 100, 6, 188, 1}};
    for (const auto& size : sizes) {
        constexpr u32 BEYOND = 0x12345678, ACCENT = 0xFF2D7CFF, BAR = 0xFF202C45;
        std::vector<u32> pixels(size_t(size.width + 8) * size.height, BEYOND);
        tovel_runtime_ui_render_argb8888(menu.ui, pixels.data(), size.width, size.height, (size.width + 8) * 4);
        const auto at = [&](int x, int y) { return pixels[size_t(y) * (size.width + 8) + x]; };
        EXPECT_EQ(at(size.width, size.height - 1), BEYOND);
        const int middle = size.height / 2;
        EXPECT_NE(at(size.panel_x - 1, middle), ACCENT);
        EXPECT_EQ(at(size.panel_x, middle), ACCENT) << size.width;
        EXPECT_EQ(at(size.panel_x + size.panel_width - 1, middle), ACCENT);
        EXPECT_NE(at(size.panel_x + size.panel_width, middle), ACCENT);
        // The selected row is the last visible one, or one before it.
        const int e = size.unit, shown = std::max(1, (size.height - 34 * e - 38 * e) / (15 * e));
        const int row_y = 38 * e + std::min(shown - 1, 20) * 15 * e;
        if (size.height >= 240) {
            EXPECT_EQ(at(size.panel_x + 5 * e, row_y), BAR) << size.width;
        }
    }
    u32 untouched = 7;
    tovel_runtime_ui_render_argb8888(menu.ui, &untouched, 1, 1, 3);
    EXPECT_EQ(untouched, 7u);
}

TEST(Theme, IsRecognizedByItsFirstLetters) {
    const struct {
        const char *name, *like;
    } cases[] = {{"PSX", "ps"}, {"PC", nullptr}, {"GBx", "gb"}, {"G", ""}, {"n6", "?"}, {"nes2", "NES"}};
    for (const auto& c : cases) {
        const LauncherTheme theme = launcher_theme_by_name(c.name), like = launcher_theme_by_name(c.like);
        EXPECT_EQ(memcmp(&theme, &like, sizeof theme), 0) << c.name;
    }
    EXPECT_NE(launcher_theme_by_name("gba").panel.r, launcher_theme_by_name("gbc").panel.r);
}

// --- Host ---

TEST(MenuHost, KnowsWhichSettingsNeedARestart) {
    const PsxHostVideoSettings running = {0, 0, 1, 1080, 5, 0, 0, 1000};
    const struct {
        PsxHostVideoSettings wanted;
        u32 live, restart, restart_without_rescaling;
    } cases[] = {
        {running, 0, 0, 0},
        {{1, 1, 1, 1080, 5, 0, 0, 1000}, 0x41, 0, 0},
        {{0, 0, 1, 1080, 5, 0, 0, 2000}, 0x80, 0, 2},
        {{0, 0, 1, 720, 5, 0, 0, 1000}, 0x80, 0, 2},
        {{0, 0, 0, 1080, 4, 1, 0, 1000}, 0, 7, 7},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(psx_host_video_live_changes(&running, &c.wanted), c.live);
        EXPECT_EQ(psx_host_video_restart_bits_backend(&running, &c.wanted, true), c.restart);
        EXPECT_EQ(psx_host_video_restart_bits_backend(&running, &c.wanted, false), c.restart_without_rescaling);
    }
    EXPECT_EQ(psx_host_video_live_changes(nullptr, &running), 0u);
}

TEST(MenuHost, KeepsTheReasonsForAPause) {
    psx_host_pause_pop();
    EXPECT_EQ(psx_host_pause_reason(), nullptr);
    for (int i = 0; i < 8; i++) EXPECT_TRUE(psx_host_pause_push(i ? "menu" : nullptr));
    EXPECT_FALSE(psx_host_pause_push("ninth"));
    EXPECT_STREQ(psx_host_pause_reason(), "menu");
    for (int i = 0; i < 7; i++) psx_host_pause_pop();
    EXPECT_STREQ(psx_host_pause_reason(), "host");
    psx_host_pause_set_refuse_probe([](const char* reason) { return !strcmp(reason, "menu"); });
    EXPECT_FALSE(psx_host_pause_push("menu"));
    EXPECT_EQ(psx_host_pause_depth(), 1);
    psx_host_pause_set_refuse_probe(nullptr);
    psx_host_pause_pop();
}

// The desktop may report a movement when the window changes.
TEST(MenuHost, APauseHidesThePointerInFullscreen) {
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_VIDEO)) << SDL_GetError();
    g_window_fullscreen.mode = FULLSCREEN_DESKTOP;
    SDL_ShowCursor();
    psx_host_pause_push("test");
    g_host_pause_round = psx_host_pause_pop;
    host_pause_loops();
    EXPECT_FALSE(SDL_CursorVisible());
    g_host_pause_round = nullptr;
    g_window_fullscreen.mode = FULLSCREEN_OFF;
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

TEST(MenuHost, ADrawCallbackMayRemoveItself) {
    static int s_drawn;
    psx_host_overlay_set_draw_cb(
        [](int, int, void*) {
            s_drawn++;
            psx_host_overlay_set_draw_cb(nullptr, nullptr);
        },
        nullptr);
    psx_host_overlay_draw(0, 480);
    EXPECT_TRUE(psx_host_overlay_has_draw());
    psx_host_overlay_draw(640, 480);
    psx_host_overlay_draw(640, 480);
    EXPECT_EQ(s_drawn, 1);
}

TEST(DiscTray, SaysWhyADiscCantBeChanged) {
    const PsxDiscTrayLogEntry* log;
    const u64 before = psx_disc_tray_log(&log);
    EXPECT_EQ(psx_disc_tray_cycle(2, DISC_TRAY_MENU), DISC_TRAY_NO_ROSTER);
    EXPECT_EQ(psx_disc_tray_cycle(0, DISC_TRAY_HOTKEY), DISC_TRAY_OK);
    EXPECT_EQ(psx_disc_tray_auto_poll(2, true), DISC_TRAY_NO_ROSTER);
    EXPECT_EQ(psx_disc_tray_auto_poll(2, true), DISC_TRAY_NOT_TRIED);
    EXPECT_EQ(psx_disc_tray_auto_poll(3, false), DISC_TRAY_NOT_TRIED);
    EXPECT_EQ(psx_disc_tray_auto_poll(2, true), DISC_TRAY_NO_ROSTER);
    EXPECT_EQ(psx_disc_tray_log(nullptr), before + 4);
    EXPECT_EQ(log[before % DISC_TRAY_LOG_ENTRIES].requested, 2);
    EXPECT_STREQ(psx_disc_tray_origin_name(log[(before + 1) % DISC_TRAY_LOG_ENTRIES].origin), "hotkey_reinsert");
    EXPECT_STREQ(psx_disc_tray_result_name(9), "unknown");
}

TEST(DiscTray, RemembersTheInsertedDisc) {
    const TempFolder folder;
    const std::string first = folder.path / "first.cue", second = folder.path / "second.cue";
    write_cue(small_disc(), first);
    write_cue(small_disc(), second);
    drive::power_on(first);
    const char* const paths[] = {first.c_str(), second.c_str()};
    cdrom_disc_roster_set(paths, 2, 1);
    MenuOptions options;
    options.folder = folder.path;
    options.settings.common = folder.path / "settings.toml";
    tovel_overlay_setup(options);
    EXPECT_EQ(psx_disc_tray_cycle(1, DISC_TRAY_MENU), DISC_TRAY_OK);
    EXPECT_FALSE(std::filesystem::exists(options.settings.common)) << "it was in already";
    savestate_configure(folder.path, 1, 0x80010000, "", 1);
    EXPECT_TRUE(savestate_request_save(0));
    EXPECT_EQ(psx_disc_tray_cycle(2, DISC_TRAY_MENU), DISC_TRAY_OK);
    EXPECT_TRUE(savestate_take_save_failed() && !savestate_pending()) << "slot 0 of the second disc must stay as it is";
    const PSXTovelV4::UserSettings settings = PSXTovelV4::load_user_settings(options.settings.common);
    EXPECT_EQ(settings.disc_selected, 2);
    EXPECT_EQ(settings.disc_path.value, "second.cue"); // the path is relative, because the disc is beside the settings
    std::filesystem::remove(first);
    std::filesystem::remove(folder.path / "first.bin");
    EXPECT_EQ(psx_disc_tray_cycle(1, DISC_TRAY_MENU), DISC_TRAY_OPEN_FAILED);
    EXPECT_EQ(psx_disc_tray_mounted_disc(), 2) << "it comes back";

    ASSERT_TRUE(psx_runtime_menu_open());
    const OverlayImages::Image menu = psx_host_overlay_images(1920, 1080, false).menu;
    EXPECT_NEAR(menu.w * 1080, menu.h * 1920, 1080) << "in the window's shape";
    psx_runtime_menu_close();
    cdrom_disc_roster_set(nullptr, 0, 0);
}

} // namespace
