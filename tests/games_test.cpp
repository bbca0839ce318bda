// Tests that one program can play many games, and that the files and settings of one game never affect another.
#include "common/text.h"
#include "config/names.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/host/program/start_steps.h"
#include "runtime/media/disc_choice.h"
#include "runtime/window/message_boxes.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

// Makes the program use the test's folder as its own.
struct Games : testing::Test {
    TempFolder folder;

    Games() {
        setenv("APPIMAGE", (folder.path / "psxtovel").c_str(), 1);
        host_messages_set_unattended(true);
    }
    ~Games() { unsetenv("APPIMAGE"); }

    // Writes GAME/disc.iso, which boots `program`. The programs of different games differ, even if they share a name.
    fs::path add_disc(const std::string& game, const std::string& program, const char* image = "disc.iso") const {
        std::string bytes = read_all("guest/test_hello.exe");
        bytes.replace(bytes.size() - game.size(), game.size(), game);
        const std::string boot = "BOOT = cdrom:\\" + program + ";1\r\n";
        std::vector<DiscFile> files;
        files.push_back(memory_file("SYSTEM.CNF", {boot.begin(), boot.end()}));
        files.push_back(memory_file(program, {bytes.begin(), bytes.end()}));
        std::vector<std::string> warnings;
        const auto data = std::make_shared<FileSystem>("GAME", std::move(files), warnings);
        Disc disc;
        disc.tracks = {{false, 0, data->sector_count()}};
        disc.read = [data](u32 sector, u8* out) { data->read(sector, out); };
        fs::create_directories(folder.path / game);
        write_iso(disc, folder.path / game / image);
        return folder.path / game / image;
    }
    // Writes GAME/game.toml. `rest` is appended to the table [game], and may add other tables.
    std::string describe(const std::string& game, const std::string& program, const std::string& rest = "") const {
        const std::string text =
            "[toveliler]\nseeds = 's'\n[game]\nname = 'My Game'\ndisc = 'disc.iso'\nexe = '" + program + "'\n";
        return folder.write(game + "/game.toml", text + rest);
    }
    static Start start(const std::string& description, const fs::path& disc = {}) {
        static char program[] = "psxtovel", *arguments[] = {program, nullptr};
        Start start;
        start.argv = arguments;
        start.args.game = description;
        start.args.disc = disc;
        EXPECT_EQ(read_title(start), GO_ON);
        EXPECT_EQ(read_player_settings(start), GO_ON);
        return start;
    }
    static std::string name(const Start& start) { return start.owner.name; }
};

TEST_F(Games, AreIdentifiedByTheirIdOrDisc) {
    const fs::path alpha = add_disc("alpha", "SLUS_111.11"), bravo = add_disc("bravo", "MAIN.EXE"),
                   delta = add_disc("delta", "MAIN.EXE");
    EXPECT_EQ(name(start("", alpha)), "SLUS-11111");
    EXPECT_EQ(name(start(describe("alpha", "SLUS_111.11", "id = 'slus-11111'\n"))), "SLUS-11111");
    EXPECT_EQ(name(start(describe("bravo", "MAIN.EXE", "id = '../mine'\n"))), "_._MINE") << "of the player's own choice";
    for (const std::string id : {"..", ".", "mine/"}) {
        const fs::path safe = name(start(describe("bravo", "MAIN.EXE", "id = '" + id + "'\n")));
        EXPECT_EQ(("games" / safe).lexically_normal().parent_path(), "games") << id;
    }
    EXPECT_EQ(name(start(folder.path / "bravo/game.toml", alpha)), "SLUS-11111") << "another game's disc";

    const std::string digest = name(start(describe("bravo", "MAIN.EXE")));
    EXPECT_EQ(digest.size(), 16u);
    EXPECT_EQ(name(start("", bravo)), digest);
    EXPECT_NE(name(start(describe("delta", "MAIN.EXE"))), digest);
    fs::remove(bravo);
    fs::remove(delta);
    EXPECT_NE(name(start(folder.path / "bravo/game.toml")), name(start(folder.path / "delta/game.toml")))
        << "both are called My Game";
    EXPECT_TRUE(start(describe("disc", "MAIN.EXE")).owner.is_bundled);
}

TEST_F(Games, HaveTheirOwnSettings) {
    add_disc("alpha", "SLUS_111.11");
    const std::string alpha = describe("alpha", "SLUS_111.11", "[controller]\np1_mode = 'analog'\n");
    const fs::path golf = add_disc("golf", "MAIN.EXE");
    EXPECT_EQ(start("", golf).settings.pad_mode[0], PLAYER_BY_GAME) << "plain until the game switches it";

    const auto choose = [](PSXTovelV4::UserSettings& settings) {
        settings.pad_mode[0].choose(PLAYER_DIGITAL);
        settings.memcard_card1.choose("golf.mcd");
        settings.volume.choose(40);
    };
    EXPECT_EQ(change_user_settings(settings_files(start("", golf)), choose), "");
    const Start another = start(alpha), again = start("", golf);
    EXPECT_EQ(another.settings.pad_mode[0], PLAYER_ANALOG);
    EXPECT_EQ(another.settings.memcard_card1.value, "");
    EXPECT_EQ(another.settings.volume, 40) << "this is for all";
    EXPECT_EQ(again.settings.pad_mode[0], PLAYER_DIGITAL);
    EXPECT_EQ(again.settings.memcard_card1.value, folder.path / "golf.mcd");
    Start elsewhere = start(alpha);
    elsewhere.args.memcard_dir = "cards";
    take_game_settings(elsewhere, golf);
    EXPECT_EQ(elsewhere.settings.memcard_card1.value, "") << "the command line's folder has its own";
}

TEST_F(Games, StartWithTheirOwnDiscOrNone) {
    const fs::path bravo = add_disc("bravo", "MAIN.EXE"), alpha = add_disc("alpha", "SLUS_111.11");
    const std::string of_alpha = describe("alpha", "SLUS_111.11", "id = 'SLUS-11111'\n"),
                      of_bravo = describe("bravo", "MAIN.EXE");
    const std::string line = bravo.string() + "\n";
    folder.write("disc.cfg", line); // belongs to the built-in title, as does settings.toml
    folder.write("settings.toml", "[disc]\npath = '" + bravo.string() + "'\nselected = 2\n");
    EXPECT_EQ(chosen_disc(start(of_alpha)), alpha);
    const fs::path elsewhere = folder.path / "elsewhere.iso";
    for (const std::string& description : {of_bravo, of_alpha}) {
        const fs::path own = fs::path(description).replace_filename("disc.iso");
        fs::rename(own, elsewhere);
        Start lost = start(description);
        EXPECT_EQ(chosen_disc(lost), "");
        EXPECT_EQ(lost.choices.disc, own) << "to say that it isn't there";
        take_game_settings(lost, elsewhere);
        EXPECT_EQ(keep_disc_choice(lost, elsewhere), "");
        EXPECT_EQ(chosen_disc(start(description)), elsewhere);
        fs::rename(elsewhere, own);
    }
}

// Players share descriptions, but have their own names for their disc images.
TEST_F(Games, RecognizeTheirDiscsUnderAnyName) {
    const fs::path two = add_disc("bravo", "SLUS_222.22", "mine.iso"), another = add_disc("alpha", "SLUS_111.11");
    const std::string discs = "discs = ['1.iso', '2.iso']\n";
    for (const std::string serials : {"id = 'SLUS-22221'\ndisc_serials = ['SLUS-22221', 'SLUS-22222']\n", ""}) {
        const std::string description = describe("bravo", "SLUS_222.21", discs + serials);
        EXPECT_EQ(name(start(description, two)), serials.empty() ? "SLUS-22222" : "SLUS-22221");
        EXPECT_EQ(name(start(description, another)), "SLUS-11111");
        const Start chosen = start(description, two);
        EXPECT_EQ(keep_disc_choice(chosen, two), "");
        const auto choose = [](PSXTovelV4::UserSettings& settings) { settings.disc_selected.choose(2); };
        EXPECT_EQ(change_user_settings(settings_files(chosen), choose), "");
        const Start again = start(description);
        EXPECT_EQ(chosen_disc(again), two);
        EXPECT_EQ(roster_index_for_disc(again.title, two, again.settings.disc_selected), 1);
        EXPECT_EQ(roster_index_for_disc(again.title, another), -1);
    }
}

TEST_F(Games, FindTheirOtherDiscsNextToTheChosenOne) {
    const fs::path one = add_disc("golf", "SLUS_333.31", "Golf (Disc 1).iso"),
                   two = add_disc("golf", "SLUS_333.32", "Golf (Disc 2).iso");
    const std::string description = describe("golf", "SLUS_333.31", "discs = ['1.iso', '2.iso']\n");
    for (const fs::path& chosen : {one, two}) {
        const Start begun = start(description, chosen);
        EXPECT_EQ(name(begun), "SLUS-33331");
        const int index = roster_index_for_disc(begun.title, chosen, 1);
        EXPECT_EQ(find_discs_of_title(begun.title.discs, chosen, index), (std::vector{one, two})) << chosen;
        EXPECT_EQ(identify_for_title(begun.title, chosen, false, true).crc_computed, chosen == one)
            << "the title's checksum is that of its first disc";
    }
}

TEST_F(Games, UseTheImagesThatWereChosenForTheirDiscs) {
    const fs::path one = add_disc("golf", "SLUS_333.31", "1.iso"), two = add_disc("golf", "SLUS_333.32", "finale.iso");
    const std::string description = describe("golf", "SLUS_333.31", "id = 'SLUS-33331'\ndiscs = ['1.iso', '2.iso']\n");
    const auto choose = [&](PSXTovelV4::UserSettings& settings) { settings.disc_images[1].choose(two); };
    EXPECT_EQ(change_user_settings(settings_files(start(description)), choose), "");
    const Start begun = start(description);
    EXPECT_EQ(begun.title.discs, (std::vector{one, two}));
    EXPECT_EQ(roster_index_for_disc(begun.title, two), 1);
    EXPECT_TRUE(is_disc_of_title(begun.title, two)) << "the id is the first disc's serial";
}

TEST_F(Games, KeepSettingsFromBeforeTheyHadAGameToml) {
    const fs::path golf = add_disc("golf", "MAIN.EXE");
    const auto choose = [](PSXTovelV4::UserSettings& settings) { settings.pad_mode[0].choose(PLAYER_DIGITAL); };
    EXPECT_EQ(change_user_settings(settings_files(start("", golf)), choose), "");
    const Start described = start(describe("golf", "MAIN.EXE", "id = 'golf'\n"));
    EXPECT_EQ(name(described), "GOLF");
    EXPECT_EQ(described.settings.pad_mode[0], PLAYER_DIGITAL);
}

TEST_F(Games, KeepTheInsertedDiscAfterARestart) {
    const fs::path alpha = add_disc("alpha", "SLUS_111.11"), golf = add_disc("golf", "MAIN.EXE");
    setenv("PSX_DISC", golf.c_str(), 1);
    EXPECT_EQ(chosen_disc(start("", alpha)), golf);
    EXPECT_EQ(chosen_disc(start("", alpha)), alpha) << "told once";
}

} // namespace
