// Tests each setting in settings.toml by itself: it is read back from the file and from the launcher, and it reaches the game.
#include "common/toml_text.h"
#include "config/setting_forms.h"
#include "runtime/audio/audio.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/gte/gte.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/host/program/launcher_settings.h"
#include "runtime/host/program/start_steps.h"
#include "runtime/include/bios_backend.h"
#include "runtime/input/wheel_force.h"
#include "runtime/menu/game_menu.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/mods/mod_video.h"
#include "runtime/translation/text_xlate.h"
#include "runtime/window/picture.h"
#include "tests/temp_folder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <set>

using PSXTovelV4::AspectRatio;
using PSXTovelV4::Setting;
using PSXTovelV4::UserSettings;
using Names = std::set<std::string>;

namespace {

// Finds the setting with this number among all that settings.toml can contain. If `changes` is set, also changes its value.
class Row {
public:
    std::string name, value; // `name` is empty if there is no setting with this number
    Row(size_t number, UserSettings& settings, bool changes) : left_(number), changes_(changes) {
        PSXTovelV4::settings_file::every_setting(*this, settings);
    }

    template <typename T> using Form = PSXTovelV4::settings_file::Form<T>;
    void table(const char* table) { table_ = table; }
    template <typename T> void old_row(const std::string&, const Setting<T>&, const Form<T>&) {}
    template <typename T> void row(const std::string& text, Setting<T>& setting, const Form<T>& form) {
        if (left_-- != 0) return;
        name = table_ + "." + text.substr(0, text.find(' '));
        if (changes_) setting.is_chosen = change(setting.value, form);
        value = setting.is_chosen ? form.write(setting) : "";
    }

private:
    // Changes the setting to the first other value that the file can hold.
    template <typename T> static bool change(T& setting, const Form<T>& form) {
        const T before = setting;
        for (const T& other : others_than(before)) {
            const toml::value written = parse_toml("a = " + form.write(other), "");
            if (form.read(written.at("a"), setting) && setting == other && setting != before) return true;
        }
        return false;
    }
    static std::vector<bool> others_than(bool value) { return {!value}; }
    static std::vector<u8> others_than(u8) { return {0, 1}; }
    static std::vector<int> others_than(int) { return {0, 2, 720}; }
    static std::vector<double> others_than(double) { return {2}; }
    static std::vector<std::string> others_than(const std::string&) { return {"de", "easy"}; }
    static std::vector<AspectRatio> others_than(AspectRatio) { return {{16, 9}}; }
    static std::vector<std::filesystem::path> others_than(const std::filesystem::path&) { return {"/mine"}; }

    size_t left_;
    bool changes_;
    std::string table_;
};

// Changes one setting at a time, and checks that the change comes through. For the settings in `lost`, checks that it doesn't.
template <typename Test> void try_rows(const Names& lost, Test comes_through) {
    for (size_t number = 0;; number++) {
        UserSettings settings;
        const Row row(number, settings, true);
        if (row.name.empty()) return;
        EXPECT_NE(row.value, "") << row.name << " can't be changed";
        const auto is_there = [&](UserSettings& other) { return Row(number, other, false).value == row.value; };
        EXPECT_NE(comes_through(settings, is_there), lost.contains(row.name)) << row.name;
    }
}

// Returns the screen column of a point 100 units to the right.
u32 screen_column() {
    CPUState cpu{};
    gte_write_ctrl(&cpu, 5, 100);
    gte_write_ctrl(&cpu, 7, 200);
    gte_write_ctrl(&cpu, 26, 200);
    game_start_restore(true);
    refresh_widescreen_projection();
    psx_hle_gte_execute(&cpu, 0x0180001);
    return gte_read_data(&cpu, 14);
}

// Makes the program use the test's folder as its own.
struct PlayerSettings : testing::Test {
    TempFolder folder;
    std::string file = folder.path / "settings.toml";
    PSXTovelV4::GameConfig title;

    PlayerSettings() {
        setenv("APPIMAGE", (folder.path / "psxtovel").c_str(), 1);
        setenv("SDL_VIDEODRIVER", "dummy", 1); // makes the result independent of the graphics card
        title.config_path = folder.write("game.toml", "");
        title.players = 2;
        title.discs = {"/discs/one.iso", "/discs/two.iso"};
        title.runtime.languages = {{"en", "English"}, {"de", "Deutsch"}};
    }
    ~PlayerSettings() { unsetenv("APPIMAGE"); }

    // Runs the start-up steps with these settings. Returns a description of everything that the game gets from them.
    std::string start_with(const UserSettings& settings) const {
        EXPECT_TRUE(save_user_settings(file, settings));
        wheel_force_configure({});
        char program[] = "psxtovel", *arguments[] = {program, nullptr};
        Start start;
        start.argv = arguments;
        start.title = title;
        const auto run = [&](std::initializer_list<StartStep> steps) {
            for (const StartStep step : steps) EXPECT_EQ(step(start), GO_ON);
        };
        run({read_player_settings, choose_state_folder, apply_choices, translate_texts});
        const std::string bios = start.args.bios;
        start.bios = "guest/openbios.bin";
        run({choose_renderer, power_on, apply_title, plug_in_pads_and_cards, choose_resolution});
        psx_bios_image.deliver_event_ret = 4; // our own BIOS has no such address
        run({plan_bios_calls});

        std::string met = fmt::format("{} {} {} {} {}", bios, start.choices.disc.string(), start.state_folder.string(),
                                      psx_bios_hle_backend_name(), psx_bios_hle_boot_skip_enabled());
        const SessionOptions& session = start.choices.session;
        const PsxHostVideoSettings& video = start.choices.video;
        input_start(session.input);
        met += fmt::format(" {} {} {}", session.window.width, session.fullscreen, g_low_latency_input);
        met += fmt::format(" {} {} {} {} {} {} {}", video.renderer, video.resolution, video.render_thread, video.present_thread,
                           video.frame_generation, g_video_vsync, screen_column());
        for (const int i : {0, 1}) {
            const InputPlayer& player = session.input.players[i];
            met += fmt::format(" {} {} {}", player.device, player.mode, player.deadzone);
            met += fmt::format(" {} {}", card_file(start, i).string(), memcard_is_present(i));
        }
        for (const int pad : g_hotkey_pads) met += fmt::format(" {}", pad);
        met += fmt::format(" {} {}", g_fast_forward_preference, g_fast_forward_toggle_mode);
        met += fmt::format(" {} {}", host_volume_get(), g_pause_in_menu.load());
        met += fmt::format(" {} {} {}", sio_get_multitap_analog(), g_jogcon_ffb, text_xlate_debug_json("stats"));
        return met;
    }
};

// Settings that only rhythm games and titles for more than two players have.
const Names OF_OTHER_TITLES = {"controller.p3_device", "controller.p3_mode",         "controller.p3_deadzone",
                               "controller.p4_device", "controller.p4_mode",         "controller.p4_deadzone",
                               "controller.p5_device", "controller.p5_mode",         "controller.p5_deadzone",
                               "kadenzo_timing.mode",  "kadenzo_timing.extra_early", "kadenzo_timing.extra_late"};

Names with_other_titles(Names names) {
    names.insert(OF_OTHER_TITLES.begin(), OF_OTHER_TITLES.end());
    // The images of a title's discs only count if they exist, which games_test.cpp tries.
    for (int i = 1; i <= PSXTovelV4::SETTINGS_DISCS; i++) names.insert("disc.image" + std::to_string(i));
    return names;
}

TEST_F(PlayerSettings, ReachTheGame) {
    const std::string usual = start_with({});
    const Names launchers = {"launcher.skip_launcher", "netplay.player_name", "netplay.lobby_url", "controller.multitap"};
    Names lost = with_other_titles(launchers);
    lost.insert({"video.auto_skip_fmv", "video.frame_interpolation", "video.frame_interpolation_fps", "video.aspect_ratio",
                 "video.adaptive_view"}); // mods decide about these settings
    try_rows(lost, [&](const UserSettings& settings, auto) { return start_with(settings) != usual; });
}

TEST_F(PlayerSettings, KeepTheWindowModeAcrossARestart) {
    const std::string usual = start_with({});
    setenv("PSX_FULLSCREEN", "1", 1);
    EXPECT_NE(start_with({}), usual);
    EXPECT_EQ(start_with({}), usual) << "only once";
}

TEST_F(PlayerSettings, IncludeTheLanguageThatTheLauncherShows) {
    title.runtime.languages = {{"de", "Deutsch"}, {"fr", "Français"}};
    EXPECT_NE(start_with({}).find(R"("lang":"de")"), std::string::npos) << start_with({});
}

TEST_F(PlayerSettings, DontSupersampleOnLargeDisplays) {
    Start start;
    start.title.runtime.supersample = 2000;
    start.title.runtime.supersample_disable_at_lines = 480; // the display of SDL's dummy driver has more lines
    start.settings.internal_resolution.value = 720;
    EXPECT_EQ(choose_resolution(start), GO_ON);
    EXPECT_EQ(start.choices.video.supersample, 1000);
}

TEST_F(PlayerSettings, AreReadBackFromTheFile) {
    const auto comes_back = [&](const UserSettings& settings, auto is_there) {
        EXPECT_TRUE(save_user_settings(file, settings));
        UserSettings loaded = PSXTovelV4::load_user_settings(file);
        return is_there(loaded);
    };
    try_rows({}, comes_back);
}

TEST_F(PlayerSettings, AreReadBackFromTheLauncher) {
    const GameLanguages& languages = title.runtime.languages;
    TovelLauncherCSettings shown = {};
    launcher_settings_from({}, languages, shown);
    const auto comes_back = [&](const UserSettings& settings, auto is_there) {
        TovelLauncherCSettings edited = {};
        launcher_settings_from(settings, languages, edited);
        UserSettings taken;
        launcher_settings_into(shown, edited, languages, taken);
        return is_there(taken);
    };
    const Names not_shown = {"video.fov_scale",
                             "video.auto_skip_fmv",
                             "video.fast_boot",
                             "video.bios_hle",
                             "video.low_latency_input",
                             "launcher.pause_in_menu",
                             "video.frame_interpolation",
                             "video.frame_interpolation_fps",
                             "video.internal_resolution",
                             "video.aspect_ratio",
                             "video.adaptive_view",
                             "netplay.lobby_url",
                             "disc.path",
                             "memcard.dir",
                             "controller.jogcon_force_feedback",
                             "controller.deadzone"};
    try_rows(with_other_titles(not_shown), comes_back);
}

} // namespace
