// Tests the values that the launcher's pages read and change, without a window.
#include "config/remembered.h"
#include "launcher/model/input.h"
#include "launcher/model/model.h"
#include "launcher/model/settings.h"
#include "launcher/text.h"
#include "platform/files.h"
#include "tests/disc_rig.h"

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

namespace fs = std::filesystem;

namespace {

// Each test works in a folder of its own, because the launcher remembers paths in the working folder.
class Launcher : public testing::Test {
protected:
    void SetUp() override {
        fs::current_path(folder);
        info.title = "Our Game";
        info.system_name = "PlayStation";
        info.media_noun = "Disc";
        info.players = 5;
        info.disc_verify = verify_disc;
    }
    void TearDown() override { fs::current_path(before); }

    std::string file(const std::string& name, const std::string& content = "x") {
        EXPECT_TRUE(write_file_atomic(folder / name, content.data(), content.size()));
        return (folder / name).string();
    }
    LauncherModel& start(const char* disc = nullptr) {
        launcher_model_init(&model, &settings, &info, disc);
        return model;
    }
    static int verify_disc(const char* path, TovelLauncherCDiscVerify* out) {
        copy_text(out->serial, "SLZZ-09017");
        out->identified = out->fingerprint_ok = 1;
        out->verdict = strstr(path, "bad") ? DISC_VERDICT_REJECTED : DISC_VERDICT_VERIFIED;
        out->disc_number = strstr(path, "Track") ? 1 : 0;
        return 1;
    }

    const TempFolder temp;
    const fs::path before = fs::current_path(), &folder = temp.path;
    TovelLauncherCGameInfo info = {};
    TovelLauncherCSettings settings = {};
    LauncherModel model;
};

// --- Settings ---

TEST_F(Launcher, StartsWithValuesThatTheGameOffers) {
    settings.rewind_interval = 30;
    settings.rewind_depth = 77;
    settings.fast_forward_speed = 99;
    copy_text(settings.renderer, "Gone");
    static const char* const renderers[] = {"Software", "OpenGL (Recommended)"};
    info.renderer_labels = renderers;
    info.renderer_count = 2;
    info.render_pipeline_offered = 1;
    info.renderers_with_threads = 1 << 1;
    info.fast_forward_speed = 10;
    info.fast_forward_max = 50;
    start();
    EXPECT_EQ(model.settings.rewind_interval, 15);
    EXPECT_EQ(model.settings.rewind_depth, 50);
    EXPECT_EQ(model.settings.fast_forward_speed, 50);
    EXPECT_EQ(launcher_model_renderer_label(&model), "Software");
    EXPECT_FALSE(launcher_model_render_pipeline_offered(&model));
    launcher_model_set_renderer(&model, 1);
    EXPECT_TRUE(launcher_model_render_pipeline_offered(&model));
    EXPECT_STREQ(model.profile->id, "psx");

    TovelLauncherCSettings kept = {};
    launcher_model_commit(&model, &kept);
    EXPECT_EQ(memcmp(&kept, &model.settings, sizeof kept), 0);
}

TEST_F(Launcher, OpensTheModsPageAfterAModError) {
    info.mods_error = "A mod needs a file.";
    start();
    EXPECT_EQ(model.view, VIEW_MODS);
    EXPECT_EQ(model.mods.error, info.mods_error);
}

TEST_F(Launcher, SettingsCycleAndFixInvalidValues) {
    static const char* const filters[] = {"Sharp", "Smooth"};
    static const i32 filter_values[] = {3, 7};
    info.texture_filters = {filters, filter_values, 2};
    info.vsync_offered = 1;
    start();
    const struct {
        i32 TovelLauncherCSettings::*setting;
        void (*step)(LauncherModel*);
        std::string (*label)(const LauncherModel*);
        i32 from, to;
        const char* shows;
    } cases[] = {
        {&TovelLauncherCSettings::window_scale, launcher_model_cycle_scale, launcher_model_scale_label, 6, 1, "1x"},
        {&TovelLauncherCSettings::window_scale, launcher_model_cycle_scale, launcher_model_scale_label, 0, 2, "2x"},
        {&TovelLauncherCSettings::window_width, launcher_model_cycle_window_size, launcher_model_window_size_label, 960, 1280,
         "1280 × 960"},
        {&TovelLauncherCSettings::window_width, launcher_model_cycle_window_size, launcher_model_window_size_label, 1920, 0,
         "Automatic"},
        {&TovelLauncherCSettings::interp_fps, launcher_model_cycle_interp_fps, launcher_model_interp_fps_label, 100, 90,
         "90 fps"},
        {&TovelLauncherCSettings::interp_fps, launcher_model_cycle_interp_fps, launcher_model_interp_fps_label, 240, 0,
         "Display refresh"},
        {&TovelLauncherCSettings::vsync, launcher_model_cycle_vsync, launcher_model_vsync_label, 0, LAUNCHER_VSYNC_OFF, "Off"},
        {&TovelLauncherCSettings::vsync, launcher_model_cycle_vsync, launcher_model_vsync_label, LAUNCHER_VSYNC_ADAPTIVE,
         LAUNCHER_VSYNC_ON, "On"},
        {&TovelLauncherCSettings::texture_filter, launcher_model_toggle_texture_filter, launcher_model_texture_filter_label, 0,
         7, "Smooth"},
        {&TovelLauncherCSettings::texture_filter, launcher_model_toggle_texture_filter, launcher_model_texture_filter_label, 7,
         3, "Sharp"},
        {&TovelLauncherCSettings::rewind_interval, launcher_model_cycle_rewind_interval, launcher_model_rewind_interval_label,
         30, 1, "1"},
    };
    for (const auto& c : cases) {
        model.settings.*c.setting = c.from;
        c.step(&model);
        EXPECT_EQ(model.settings.*c.setting, c.to) << c.shows;
        EXPECT_EQ(c.label(&model), c.shows);
    }
    for (const auto& [from, to] : {std::pair(47, 50), {50, 0}, {3, 5}}) {
        model.settings.deadzone[0] = from;
        launcher_model_cycle_deadzone_pct(&model);
        EXPECT_EQ(model.settings.deadzone[1], to);
    }
}

TEST_F(Launcher, ListsASettingsValuesWithoutChangingIt) {
    start();
    model.settings.audio_freq = 44100;
    std::string labels;
    launcher_model_each_cycle_label(
        &model, launcher_model_cycle_freq, launcher_model_freq_label,
        [](const char* label, int, void* user) { *static_cast<std::string*>(user) += std::string(label) + ","; }, &labels);
    EXPECT_EQ(labels, "44100 Hz,48000 Hz,32040 Hz,32000 Hz,");
    EXPECT_EQ(model.settings.audio_freq, 44100);
}

// --- Discs ---

TEST_F(Launcher, RecognizesEachDiscOfASet) {
    const std::string first = file("Our Game (Disc 1).cue"), second = file("Our Game (Disc 2).cue");
    const TovelLauncherCDiscSlot roster[] = {{1, nullptr, "discs/Our Game (Disc 1).bin"},
                                             {2, "The other one", "discs/Our Game (Disc 2).bin"},
                                             {12, nullptr, "discs/Our Game (Disc 12).bin"}};
    info.disc_roster = roster;
    info.disc_roster_count = 3;
    start(second.c_str());
    EXPECT_EQ(launcher_model_disc_selected(&model), 1);
    EXPECT_EQ(launcher_model_disc_label(&model, 1), "The other one");
    EXPECT_EQ(launcher_model_disc_label(&model, 2), "Disc 12");
    EXPECT_EQ(model.settings.disc_selected, 2);

    EXPECT_EQ(launcher_model_autofill_sibling_discs(&model), 1); // disc 12 is missing
    EXPECT_EQ(launcher_model_disc_path(&model, 0), first);
    EXPECT_FALSE(launcher_model_can_finish_setup(&model));
    const std::string last = file("Our Game (Disc 12).cue");
    EXPECT_EQ(launcher_model_autofill_sibling_discs(&model), 1);
    EXPECT_EQ(launcher_model_disc_path(&model, 2), last);
    EXPECT_TRUE(launcher_model_can_finish_setup(&model));

    launcher_model_select_disc(&model, 2);
    EXPECT_EQ(model.game.path, last);
    EXPECT_EQ(model.settings.disc_selected, 12);

    launcher_model_set_rom(&model, file("Our Game (Disc 1) (Track 2).bin").c_str());
    EXPECT_EQ(model.settings.disc_selected, 1) << "the host recognizes it";
    EXPECT_EQ(launcher_model_disc_path(&model, 2), last);

    static std::vector<std::string> s_images;
    model.info.persist_setup_discs = [](const char* const* paths, int count) { s_images.assign(paths, paths + count); };
    launcher_model_commit(&model, nullptr);
    EXPECT_EQ(s_images, (std::vector<std::string>{model.game.path, second, last}));
}

TEST_F(Launcher, PlaysOnlyAcceptedDiscsAndRemembersThem) {
    start();
    EXPECT_FALSE(launcher_model_can_launch(&model));
    EXPECT_EQ(launcher_model_rom_headline(&model), "No Disc loaded");
    launcher_model_set_rom(&model, file("bad.cue").c_str());
    EXPECT_FALSE(launcher_model_can_launch(&model));
    EXPECT_EQ(launcher_model_rom_headline(&model), "Wrong Disc");
    const std::string good = file("good.cue");
    launcher_model_set_rom(&model, good.c_str());
    EXPECT_TRUE(launcher_model_can_launch(&model));
    launcher_model_finish_setup(&model);
    EXPECT_EQ(remembered_path("disc.cfg", folder), good); // the host reads this file, and knows the disc's title
    start();
    EXPECT_EQ(model.game.path, "");
}

TEST_F(Launcher, NoticesADiscThatIsBack) {
    start((folder / "good.cue").c_str());
    EXPECT_TRUE(model.game.missing);
    const std::string disc = file("good.cue");
    launcher_model_poll_disc(&model);
    EXPECT_FALSE(model.game.missing);
    EXPECT_EQ(model.game.path, disc);
}

// --- BIOS ---

TEST_F(Launcher, AsksBeforeABiosIsBuiltIn) {
    info.bios_applies = info.codegen_present = 1;
    info.bios_verify = [](const char* path, TovelLauncherCBiosVerify* out) {
        const std::string name = path;
        out->accepted = name.empty() || name.ends_with("ready.bin");
        out->needs_build = name.ends_with("foreign.bin");
        return int(!name.ends_with("unreadable.bin"));
    };
    info.bios_prepare = [](const char*, char*, size_t, LauncherProgressFn, void*) { return 1; };
    const std::string disc = file("good.cue");
    start(disc.c_str());
    EXPECT_EQ(model.bios.message, "Using OpenBIOS.");

    const std::string ready = (folder / "ready.bin").string(), foreign = (folder / "foreign.bin").string();
    launcher_model_request_bios_path(&model, "ready.bin");
    EXPECT_EQ(model.settings.bios_path, ready);
    launcher_model_request_bios_path(&model, "unreadable.bin");
    EXPECT_EQ(model.error, "BIOS verification failed.");
    EXPECT_EQ(model.settings.bios_path, ready);

    launcher_model_request_bios_path(&model, "foreign.bin");
    EXPECT_TRUE(model.bios.change_pending);
    EXPECT_EQ(model.settings.bios_path, foreign);
    EXPECT_TRUE(launcher_model_bios_blocks_play(&model));
    EXPECT_FALSE(launcher_model_can_launch(&model));
    launcher_model_bios_confirm_cancel(&model);
    EXPECT_EQ(model.settings.bios_path, ready);
    EXPECT_TRUE(launcher_model_can_launch(&model));
}

// --- Long work ---

std::atomic<bool> g_may_finish;

int build(const char* in, char* out, size_t size, char* message, size_t message_size, LauncherProgressFn progress, void* user) {
    progress(user, 0.5f, "Half way");
    progress(user, -1, ""); // leaves the progress and the text as they are
    while (!g_may_finish) std::this_thread::yield();
    snprintf(out, size, "%s", strstr(in, "good") ? "new_program" : "");
    snprintf(message, message_size, "%s", "It can't be built.");
    return 1;
}

void wait_for_job(LauncherModel& model) {
    while (model.job.running) launcher_model_poll_prepare_disc(&model);
}

TEST_F(Launcher, BuildsInTheBackgroundAndStartsTheNewProgram) {
    info.rebuild = build;
    info.rebuild_relaunches = 1;
    start();
    launcher_model_start_rebuild(&model);
    EXPECT_EQ(model.error, "Select a ROM before rebuilding.");
    EXPECT_FALSE(model.job.running);

    g_may_finish = false;
    launcher_model_set_rom(&model, file("good.cue").c_str());
    launcher_model_start_rebuild(&model);
    while (model.job.progress < 0) launcher_model_poll_prepare_disc(&model);
    EXPECT_EQ(model.job.progress, 0.5f);
    EXPECT_EQ(model.status, "Half way");
    EXPECT_FALSE(launcher_model_can_launch(&model));
    g_may_finish = true;
    wait_for_job(model);
    EXPECT_EQ(model.status, "Build complete — restarting…");
    EXPECT_EQ(model.relaunch_path, "new_program");
    EXPECT_EQ(model.action, ACTION_RELAUNCH);

    start(file("other.cue").c_str()); // build() refuses this disc
    launcher_model_start_rebuild(&model);
    wait_for_job(model);
    EXPECT_EQ(model.error, "It can't be built.");
    EXPECT_EQ(model.action, ACTION_NONE);
}

TEST_F(Launcher, ConvertsADumpWithoutBuildingAnything) {
    // The first function writes the game's sources, and the second one builds them.
    info.prepare_disc_with_progress = info.rebuild = build;
    info.generates_before_build = 1;
    info.prepare_disc = [](const char* in, char* out, size_t size, char*, size_t) {
        return int(snprintf(out, size, "%s", strstr(in, "dump") ? "converted.cue" : "") > 0);
    };
    start(file("mine.cue").c_str());
    launcher_model_start_convert_dump(&model, "other.bin");
    wait_for_job(model);
    EXPECT_EQ(model.error, "Disc prepare failed.");
    EXPECT_EQ(model.game.name, "mine.cue") << "what was there is still better";
    launcher_model_start_convert_dump(&model, "dump.bin");
    wait_for_job(model);
    EXPECT_EQ(model.game.path, "converted.cue");
    EXPECT_EQ(model.action, ACTION_NONE);
}

TEST_F(Launcher, LooksAgainForToolsThatItCannotDownload) {
    static int s_has_tools;
    s_has_tools = 0;
    info.setup_required = info.toolchain_step = 1;
    info.toolchain_is_ready = [] { return s_has_tools; };
    info.ensure_toolchain_with_progress = [](int, const char*, char*, size_t, LauncherProgressFn, void*) { return 0; };
    start();
    EXPECT_TRUE(launcher_model_can_advance_toolchain(&model));
    launcher_model_start_ensure_toolchain(&model);
    EXPECT_FALSE(model.job.running || model.setup.media_step);
    EXPECT_NE(model.error, "");
    s_has_tools = 1; // the player has installed the tools in the meantime
    launcher_model_start_ensure_toolchain(&model);
    EXPECT_TRUE(model.setup.media_step);
    EXPECT_EQ(model.error, "");
}

// --- Players ---

TEST_F(Launcher, BindsAllButtonsInTurn) {
    start();
    model.settings.source[0] = SOURCE_KEYBOARD;
    std::vector<u32> order;
    for (launcher_model_begin_map_all(&model); model.capture.active; launcher_model_map_all_advance(&model)) {
        EXPECT_FALSE(model.capture.pad);
        order.push_back(model.capture.target);
    }
    ASSERT_EQ(order.size(), 24u);
    EXPECT_EQ(order[8], 6u); // Cross comes after the directions
    std::sort(order.begin(), order.end());
    for (u32 row = 0; row < 24; row++) EXPECT_EQ(order[row], row);
    EXPECT_EQ(launcher_model_begin_capture(&model, 24), 24u);
    EXPECT_FALSE(model.capture.any());
}

TEST_F(Launcher, BindsKeysOnConsolesWithoutLayoutsForGamepads) {
    for (const auto& [console, binds_gamepads] : {std::pair("GENESIS", true), {"NINTENDO ENTERTAINMENT SYSTEM", false}}) {
        info.system_name = console;
        start();
        launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 7, "Pad", "ab12");
        launcher_model_begin_map_all(&model);
        EXPECT_EQ(model.capture.pad, binds_gamepads) << console;
    }
}

TEST_F(Launcher, HasTwoPlayersWithoutAMultitap) {
    settings.multitap = 1;
    start();
    EXPECT_EQ(launcher_model_visible_player_count(&model), 5);
    launcher_model_open_config(&model, 3);
    launcher_model_toggle_multitap(&model);
    EXPECT_EQ(launcher_model_visible_player_count(&model), 2);
    EXPECT_EQ(model.config_player, 1);
}

TEST_F(Launcher, KeyboardsSupportBothKindsOfPad) {
    info.pad_modes_offered = 1;
    start();
    launcher_model_set_source(&model, 0, SOURCE_KEYBOARD, 0, nullptr, nullptr);
    for (const int type : {2, 1}) {
        launcher_model_set_pad_mode(&model, 0, type);
        EXPECT_EQ(model.settings.pad_type[0], type);
    }
}

TEST_F(Launcher, KeepsACardWhenANewOneCannotBeWritten) {
    start();
    launcher_model_new_memcard(&model, 0, (folder / "new.mcd").c_str());
    EXPECT_EQ(file_size(folder / "new.mcd"), 131072);
    launcher_model_new_memcard(&model, 0, (folder / "nowhere/new.mcd").c_str());
    launcher_model_set_memcard_path(&model, 0, (folder / std::string(600, 'x')).c_str()); // too long to be stored
    EXPECT_EQ(model.cards[0].error.substr(0, 22), "That path is too long:");
    EXPECT_EQ(model.settings.memcard_path[0], (folder / "new.mcd").string());
}

TEST_F(Launcher, PutsNoCardIntoBothSlots) {
    start();
    const std::string card = folder / "a.mcd", link = folder / "link.mcd";
    launcher_model_new_memcard(&model, 0, card.c_str());
    std::ofstream(card, std::ios::in | std::ios::out) << "saves";
    std::filesystem::create_symlink(card, link);
    launcher_model_set_memcard_path(&model, 1, link.c_str());
    EXPECT_EQ(model.cards[1].error, "That memory card is already in slot 1.");
    launcher_model_new_memcard(&model, 1, card.c_str());
    EXPECT_EQ(model.cards[1].error, "That memory card is already in slot 1.");
    EXPECT_NE(model.settings.memcard_path[1], link);
    EXPECT_NE(model.settings.memcard_path[1], card);
    char start[6] = "";
    std::ifstream(card).read(start, 5);
    EXPECT_STREQ(start, "saves") << "nor is it made empty";
    launcher_model_set_memcard_path(&model, 1, (folder / "b.mcd").c_str());
    EXPECT_EQ(model.cards[1].error, "");
}

} // namespace
