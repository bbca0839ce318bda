// Tests what the host tells the launcher and how it handles the launcher's requests, without the launcher's window.
#include "common/bytes.h"
#include "common/sha1.h"
#include "common/text.h"
#include "config/game_config.h"
#include "launcher/text.h"
#include "platform/files.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/host/program/launcher_adapter.h"
#include "runtime/host/program/launcher_settings.h"
#include "runtime/include/dispatch_tables.h"
#include "runtime/media/bios_choice.h"
#include "runtime/media/disc_choice.h"
#include "runtime/window/message_boxes.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>
#include <thread>

using PSXTovelV4::UserSettings;

namespace {

// --- Settings ---

struct Trip {
    UserSettings settings;
    TovelLauncherCSettings shown = {}, edited = {};
    GameLanguages languages = {{"en", "English"}, {"de", "Deutsch"}};

    void show() {
        shown = {};
        launcher_settings_from(settings, languages, shown);
        edited = shown;
    }
    void take_back() { launcher_settings_into(shown, edited, languages, settings); }
};

TEST(LauncherSettings, UnchangedValuesStayAsTheyWere) {
    Trip trip;
    UserSettings& s = trip.settings;
    s.vsync.value = 2;
    s.device[0].value = "auto";
    s.device[1].value = "030000005e0400008e02000010010000";
    s.deadzone[0].value = 5000;
    s.fast_forward_speed.value = 2.5;
    s.language.value = "de";
    s.internal_resolution.choose(720);
    s.memcard_card1.value = "/cards/card1.mcd";
    trip.show();
    EXPECT_EQ(trip.shown.language, 1);
    EXPECT_EQ(trip.shown.fast_forward_speed, 25);
    EXPECT_STREQ(trip.shown.guid[0], "");
    EXPECT_STREQ(trip.shown.guid[1], "030000005e0400008e02000010010000");
    copy_text(trip.edited.guid[0], "03000000de280000ff11000001000000"); // the gamepad that is connected at the moment
    trip.edited.any_pad[0] = 1;
    const UserSettings before = s;
    trip.take_back();
    EXPECT_EQ(s, before) << "nor was anything chosen";
    trip.shown.source[0] = SOURCE_KEYBOARD; // the keyboard was used until a gamepad was connected
    trip.shown.any_pad[0] = 1;
    trip.take_back();
    EXPECT_EQ(s, before);
    trip.edited.source[0] = SOURCE_KEYBOARD;
    trip.edited.any_pad[0] = 0;
    trip.take_back();
    EXPECT_EQ(s.device[0].value, "keyboard");
}

TEST(LauncherSettings, ChangesAreKept) {
    Trip trip;
    trip.settings.device[0].value = "auto";
    trip.settings.bios_path.value = "bios.bin";
    trip.settings.window_width.choose(960);
    trip.show();
    trip.edited.window_width = 0; // "Automatic"
    trip.edited.source[0] = SOURCE_NONE;
    trip.edited.source[1] = SOURCE_GAMEPAD;
    trip.edited.deadzone[1] = 100;
    trip.edited.vsync = LAUNCHER_VSYNC_ADAPTIVE;
    trip.edited.bios_path[0] = 0;
    trip.edited.memcard_enabled[1] = -1;
    copy_text(trip.edited.memcard_path[0], "/other.mcd");
    trip.take_back();
    const UserSettings& s = trip.settings;
    EXPECT_EQ(s.device[0].value, "none");
    EXPECT_EQ(s.device[1].value, "gamepad");
    EXPECT_EQ(s.deadzone[1], 32767);
    EXPECT_EQ(s.vsync, -1);
    EXPECT_TRUE(s.device[0].is_chosen && s.vsync.is_chosen && s.memcard_enable2.is_chosen);
    EXPECT_FALSE(s.bios_path.is_chosen || s.window_width.is_chosen || s.memcard_enable2 || s.renderer.is_chosen ||
                 s.volume.is_chosen);
    EXPECT_TRUE(s.memcard_card1.is_chosen);
    EXPECT_EQ(s.memcard_card1.value, "/other.mcd");
}

TEST(LauncherSettings, WindowSizesAndChordsAreMadeValid) {
    const struct { int width, scale; } windows[] = {{200, 1}, {1000, 3}, {2560, 4}};
    for (const auto& [width, scale] : windows) {
        Trip trip;
        trip.settings.window_width.value = width;
        trip.show();
        EXPECT_EQ(trip.shown.window_scale, scale) << width;
    }
    const struct {
        int code, usable;
    } chords[] = {{0, 0}, {26, 26}, {50, 1272}, {111, 111}, {500, 1272}, {1000, 1272}, {1003, 1003}, {-5, 1272}};
    for (const auto& [code, usable] : chords) {
        Trip trip;
        trip.settings.rewind_pad.value = code;
        trip.show();
        EXPECT_EQ(trip.shown.shortcut_pads[0], usable) << code;
        trip.shown.shortcut_pads[0] = -1;
        trip.edited.shortcut_pads[0] = code;
        trip.take_back();
        EXPECT_EQ(trip.settings.rewind_pad, usable) << code;
    }
}

TEST(LauncherSettings, DevicesAreReadFromTheirNames) {
    const std::pair<const char*, int> devices[] = {
        {"", SOURCE_NONE}, {" None ", SOURCE_NONE}, {"  Keyboard ", SOURCE_KEYBOARD}, {"controller", SOURCE_GAMEPAD}};
    for (const auto& [text, source] : devices) EXPECT_EQ(PSXTovelV4::launcher_source_from_device(text), source) << text;
}

// --- Questions ---

struct Adapter : testing::Test {
    TempFolder folder;
    PSXTovelV4::GameConfig title;
    Adapter() {
        g_title_name = "Our Game";
        g_launcher_adapter = {&title, "psxtovel"};
    }
    ~Adapter() { g_launcher_adapter = {}; }
    std::string path(const char* name) const { return folder.path / name; }
};

TEST_F(Adapter, ReportsWhichDiscsArePlayable) {
    Disc game = small_disc();
    game.tracks.resize(1);
    write_iso(game, path("game.iso"));
    folder.write("text.iso", "no disc at all");
    write_iso(small_disc(3 << 20), path("cut.iso"));
    std::filesystem::resize_file(path("cut.iso"), std::filesystem::file_size(path("cut.iso")) * 7 / 10);
    write_cue(game, path("silent.cue"));
    folder.write("music.bin", "");
    folder.write("silent.cue", read_all(path("silent.cue")) + "FILE music.bin BINARY\nTRACK 02 AUDIO\nINDEX 01 00:00:00\n");
    const struct {
        const char *disc, *serial;
        bool has_crc;
        int verdict;
        const char* message;
    } cases[] = {
        {"game.iso", "SLUS-12345", false, DISC_VERDICT_VERIFIED, ""},
        {"game.iso", "", false, DISC_VERDICT_VERIFIED, ""},
        {"game.iso", "SLUS-12345", true, DISC_VERDICT_WARNINGS,
         "This is Our Game, but not the expected edition. It may not work."},
        {"game.iso", "SLES-54321", false, DISC_VERDICT_REJECTED,
         "This disc belongs to another game (SLUS-12345). Our Game needs SLES-54321. To play this disc, run psxtovel --disc "
         "FILE."},
        {"cut.iso", "SLUS-12345", false, DISC_VERDICT_INCOMPLETE,
         "The disc image is incomplete: 30% of it is missing. The game will stop when it gets there. Copy the image again."},
        {"silent.cue", "SLUS-12345", false, DISC_VERDICT_INCOMPLETE,
         "The cue sheet \"silent.cue\" references files that are not next to it: \"music.bin\" (empty). CD audio tracks will "
         "not be available."},
        {"text.iso", "SLUS-12345", false, DISC_VERDICT_REJECTED, nullptr},
        {"missing.iso", "SLUS-12345", false, DISC_VERDICT_REJECTED, nullptr},
    };
    for (const auto& c : cases) {
        title.id = c.serial;
        title.has_disc_crc = c.has_crc;
        TovelLauncherCDiscVerify disc;
        ASSERT_EQ(ae_disc_verify(path(c.disc).c_str(), &disc), 1);
        EXPECT_EQ(disc.verdict, c.verdict) << c.disc << " " << c.serial;
        EXPECT_STREQ(disc.serial, disc.identified ? "SLUS-12345" : "");
        EXPECT_TRUE(c.message ? disc.message == std::string(c.message) : *disc.message != 0) << disc.message;
    }
    title.id = "";
    title.discs = {"1.iso", "2.iso"}; // the player's own files have different names
    TovelLauncherCDiscVerify disc;
    for (const std::string second : {"SLUS-12345", "SLUS-12346"}) {
        title.disc_serials = {"SLUS-12344", second};
        ASSERT_EQ(ae_disc_verify(path("game.iso").c_str(), &disc), 1);
        const bool is_second = second == "SLUS-12345";
        EXPECT_EQ(disc.verdict, is_second ? DISC_VERDICT_VERIFIED : DISC_VERDICT_REJECTED);
        EXPECT_EQ(disc.disc_number, is_second ? 2 : 0);
        EXPECT_EQ(strstr(disc.message, "Our Game needs SLUS-12344.") == nullptr, is_second) << disc.message;
    }
    EXPECT_EQ(ae_disc_verify("", &disc), 0);
}

TEST_F(Adapter, ReportsWhichDiscsArePlayableOnline) {
    Disc game = small_disc();
    game.tracks.resize(1);
    write_iso(game, path("first.iso"));
    write_iso(game, path("second.iso"));
    title.discs = {"disc/FIRST.cue", "disc/second.cue"};
    const auto verify = [&](const char* name) {
        TovelLauncherCDiscVerify disc;
        EXPECT_EQ(ae_disc_verify(path(name).c_str(), &disc), 1);
        EXPECT_EQ(disc.verdict, DISC_VERDICT_VERIFIED) << "alone it can be played";
        return disc;
    };
    EXPECT_TRUE(verify("first.iso").fingerprint_ok) << "nobody plays over the net";
    g_launcher_adapter.over_net = true;
    const TovelLauncherCDiscVerify disc = verify("first.iso");
    EXPECT_TRUE(disc.fingerprint_ok);
    EXPECT_EQ(disc.track_count, 1);
    EXPECT_EQ(strlen(disc.fingerprint), 64u);
    title.required_disc_fp = "ab";
    title.required_disc_fps = {disc.fingerprint, ""};
    EXPECT_TRUE(verify("first.iso").fingerprint_ok) << "its own goes before the title's";
    EXPECT_FALSE(verify("second.iso").fingerprint_ok);
    EXPECT_STREQ(verify("second.iso").message, "Disc TOC fingerprint does not match this build's required dump.");
}

TEST_F(Adapter, ChecksTheWholeDiscInTheBackground) {
    Disc game = small_disc();
    game.tracks.resize(1);
    write_iso(game, path("game.iso"));
    title.has_disc_crc = true; // the title's CRC belongs to another disc
    TovelLauncherCDiscVerify disc;
    ASSERT_EQ(ae_disc_recognize(path("game.iso").c_str(), &disc), 1);
    EXPECT_EQ(disc.verdict, DISC_VERDICT_VERIFIED);
    copy_text(disc.artwork, "covers");
    while (!ae_disc_examined(&disc)) std::this_thread::yield();
    EXPECT_EQ(disc.verdict, DISC_VERDICT_WARNINGS);
    EXPECT_STREQ(disc.artwork, "covers") << "the rest stays";
    EXPECT_EQ(ae_disc_examined(&disc), 0) << "it is told once";

    const std::filesystem::path remembered = program_folder() + "/disc_examined.cfg";
    EXPECT_FALSE(std::filesystem::exists(remembered)) << "what is wrong is read again";
    title.disc_crc = PSXTovelV4::identify_disc(path("game.iso"), "", 0, false, true).crc32;
    ASSERT_EQ(ae_disc_recognize(path("game.iso").c_str(), &disc), 1);
    while (!ae_disc_examined(&disc)) std::this_thread::yield();
    EXPECT_EQ(disc.verdict, DISC_VERDICT_VERIFIED);
    EXPECT_TRUE(std::filesystem::remove(remembered));

    title.has_disc_crc = false;
    Sha1 sha1;
    const std::string image = read_all(path("game.iso"));
    sha1.update(image.data(), image.size());
    const std::string right = hex_text(sha1.finish());
    for (const std::string& expected : {right, std::string(40, '0')}) {
        title.disc_sha1 = expected;
        ASSERT_EQ(ae_disc_verify(path("game.iso").c_str(), &disc), 1);
        EXPECT_EQ(disc.verdict, expected == right ? DISC_VERDICT_VERIFIED : DISC_VERDICT_WARNINGS);
    }
}

TEST_F(Adapter, ReportsWhichBiosImagesAreUsable) {
    static PsxBiosImage s_image = {};
    static PsxBiosBackend s_backend = {};
    static const PsxBiosTables s_tables = {};
    s_image.size = 524288;
    s_image.image_id = "ZEROS";
    s_backend.image = &s_image;
    s_backend.tables = &s_tables;
    const auto verify = [&](const char* name) {
        TovelLauncherCBiosVerify bios;
        EXPECT_EQ(ae_bios_verify(name ? path(name).c_str() : "", &bios), 1);
        return bios;
    };
    folder.write("zeros.bin", std::string(524288, 0));
    folder.write("long.bin", std::string(524289, 0));
    EXPECT_STREQ(verify(nullptr).message, "Using bundled OpenBIOS.");
    g_own_bios_allowed = false;
    EXPECT_FALSE(verify(nullptr).accepted);
    EXPECT_STREQ(verify(nullptr).message, "PlayStation BIOS required (SCPH1001.BIN).");
    g_own_bios_allowed = true;
    EXPECT_STREQ(verify("none.bin").message, "BIOS file not found.");
    EXPECT_STREQ(verify("long.bin").message, "BIOS must be exactly 524288 bytes (got 524289). Use SCPH1001.BIN.");
    EXPECT_FALSE(verify("zeros.bin").accepted);
    EXPECT_FALSE(verify("zeros.bin").needs_build); // the image is unknown, and a build wouldn't change that
    u32 crc = 0;
    bios_backend_for_file(path("zeros.bin"), &crc);
    s_image.crc32 = crc;
    psx_bios_register(&s_backend);
    EXPECT_TRUE(verify("zeros.bin").accepted);
    EXPECT_STREQ(verify("zeros.bin").message, "ZEROS (CRC OK, ready).");
}

TEST_F(Adapter, InspectsMemoryCards) {
    TovelLauncherCMemcard card = {};
    EXPECT_EQ(ae_memcard_inspect("", &card), 0);
    memcard_format_file(path("card.mcd").c_str());
    EXPECT_EQ(ae_memcard_inspect(path("card.mcd").c_str(), &card), 1);
    EXPECT_EQ(card.formatted, 1);
    EXPECT_EQ(card.used_blocks, 0);
}

TEST_F(Adapter, ConvertsRawDumps) {
    const Disc disc = small_disc();
    std::string dump;
    for (u32 lba = 0; lba < disc.sector_count(); lba++) {
        u8 sector[2448] = {}; // the last 96 bytes are the sector's subchannels
        disc.read(lba, sector);
        dump.append(reinterpret_cast<const char*>(sector), sizeof sector);
    }
    folder.write("my dump.bin", dump);
    folder.write("other.bin", dump.substr(1));
    folder.write("my dump.cue", "\xEF\xBB\xBF"
                                "FILE \"My Dump.BIN\" BINARY\r\n  TRACK 01 MODE2/2352\r\n    INDEX 01 00:00:00\r\n"
                                "  TRACK 02 AUDIO\r\n    INDEX 01 00:02:00\r\n");
    char out[256], small[8], message[200];
    const auto convert = [&](const char* name) {
        return ae_prepare_disc(path(name).c_str(), out, sizeof out, message, sizeof message);
    };
    for (const char* name : {"my dump.bin", "my dump.cue"}) {
        std::filesystem::remove_all("bin/disc/prepared");
        EXPECT_EQ(wanted_disc({}, path(name), nullptr).parent_path(), folder.path) << "nothing was made of it yet";
        EXPECT_EQ(convert(name), 1) << message;
        EXPECT_EQ(wanted_disc({}, path(name), nullptr), out);
        const PSXTovelV4::DiscIdentity made = PSXTovelV4::identify_disc(out);
        EXPECT_EQ(made.serial, "SLUS-12345") << out;
        EXPECT_EQ(made.track_count, 2) << name;
    }
    const std::string first = out;
    const std::filesystem::path image = std::filesystem::path(first).replace_extension(".bin");
    const std::string content = read_all(image);
    folder.write("other/my dump.bin", dump + dump.substr(0, 2448));
    EXPECT_EQ(convert("other/my dump.bin"), 1) << message;
    EXPECT_NE(out, first) << "another game's dump of the same name";
    EXPECT_TRUE(read_all(image) == content);
    EXPECT_EQ(wanted_disc({}, path("other/my dump.bin"), nullptr), out);
    folder.write("my dump.bin", dump);
    std::filesystem::last_write_time(path("my dump.bin"), std::filesystem::last_write_time(image) + std::chrono::seconds(1));
    EXPECT_NE(wanted_disc({}, path("my dump.bin"), nullptr), first) << "it may have changed";
    EXPECT_EQ(ae_prepare_disc(path("my dump.bin").c_str(), small, sizeof small, message, sizeof message), 0)
        << "cut off, the path would name another file";
    EXPECT_EQ(convert("other.bin"), 0);
    EXPECT_STREQ(message, "prepare_disc.py failed (exit 1). Check the dump is 2448 bytes/sector.");
    EXPECT_EQ(convert("none"), 0);
    EXPECT_STREQ(message, "Source dump not found.");
    std::filesystem::remove_all("bin/disc/prepared");
}

} // namespace
