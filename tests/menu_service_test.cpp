// Tests the host's side of the in-game menu: what it reports to the menu's provider, and how it handles requests.
#include "launcher/launcher.h"
#include "runtime/host/session.h"
#include "runtime/menu/menu.h"
#include "runtime/menu/video_settings.h"
#include "runtime/render/backend.h"
#include "runtime/reports/quit.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/message_boxes.h"
#include "runtime/window/osd.h"
#include "runtime/window/window.h"
#include "tests/disc_rig.h"
#include "tests/guest_rig.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

namespace {

const PsxMenuHost* s_host;

TEST(MenuHost, AnswersTheProvidersRequests) {
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    const TempFolder folder;
    power_on();
    SessionOptions session;
    session.input.players[0].device = "keyboard";
    gr_set_backend(GR_OPENGL);
    ASSERT_TRUE(session_start(session));
    EXPECT_TRUE(g_failed_renderer == GR_OPENGL && host_osd_has_message()) << "this display has no OpenGL";
    PsxMenuProvider provider = {};
    provider.version = 1;
    provider.attach = [](void*, SDL_Window*, void*, const PsxMenuHost* host) {
        s_host = host;
        return 1;
    };
    psx_menu_set_provider(&provider);
    MenuOptions options;
    options.folder = folder.path;
    options.settings.common = options.folder + "/settings.toml";
    options.video = {0, 0, 0, 1, 1, 0, 0, 1000};
    tovel_overlay_setup(options);
    ASSERT_TRUE(s_host);

    TovelLauncherCGameInfo info;
    s_host->launcher_game_info(&info);
    EXPECT_STREQ(info.title, g_title_name);
    EXPECT_STREQ(info.system_id, "psx");
    EXPECT_EQ(info.renderer_count, 2);
    EXPECT_EQ(info.config_ini_path, options.folder + "/config.ini");

    TovelLauncherCSettings settings;
    s_host->launcher_settings_get(&settings);
    EXPECT_EQ(settings.source[0], SOURCE_KEYBOARD);
    EXPECT_EQ(settings.source[1], SOURCE_NONE);
    EXPECT_EQ(s_host->launcher_settings_apply(&settings), 0u);
    EXPECT_EQ(s_host->launcher_settings_apply(nullptr), 0u);
    settings.renderer_id = 1;
    EXPECT_EQ(s_host->launcher_settings_apply(&settings), u32(VIDEO_RESTART_RENDERER));
    host_pause_service();
    EXPECT_NE(read_all(options.settings.common).find("\"opengl\""), std::string::npos); // takes effect at the next start

    PsxHostVideoSettings video;
    bool is_fullscreen;
    SDL_SetWindowSize(g_sdl_window, 1000, 660);
    ASSERT_TRUE(video_toggle_fullscreen(&is_fullscreen) && is_fullscreen);
    host_pause_service();
    s_host->video_get(&video);
    video.fullscreen = FULLSCREEN_OFF;
    s_host->video_apply(&video);
    host_pause_service();
    ASSERT_TRUE(video_toggle_fullscreen(&is_fullscreen) && is_fullscreen);

    s_host->request_exit(MENU_EXIT_FRONT_END);
    host_pause_service();
    EXPECT_FALSE(session_quit_requested()) << "this display has no OpenGL for a launcher";
    s_host->request_exit(MENU_EXIT_QUIT);
    host_pause_service();
    EXPECT_TRUE(session_quit_requested());
    session_end();
    const std::string settings_kept = read_all(options.settings.common);
    EXPECT_NE(settings_kept.find("fullscreen        = 1\n"), std::string::npos) << "as the game was left";
    EXPECT_NE(settings_kept.find("window_width      = 880\n"), std::string::npos) << "which the picture filled, before that";
}

} // namespace
