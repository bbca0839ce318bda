// Tests the program together with its launcher, as a player sees them, and packages that have a program for each region.
#include "common/text.h"
#include "tests/display_rig.h"
#include "tests/program_rig.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

struct Installed : InstalledProgram {
    explicit Installed(const char* built = "bin/psxtovel") : InstalledProgram(built) {
        describe("[video]\nrenderer = 'software'\n");
    }
    ProcessResult run(const std::vector<std::string>& arguments, const std::string& script = "") const {
        return InstalledProgram::run(arguments, {"RAZ_SCRIPT=" + script});
    }
    std::string settings() const { return read_all(folder.path / "settings.toml"); }
};

#define EXPECT_TOLD(text, part) EXPECT_NE((text).find(part), std::string::npos) << text
#define EXPECT_NOT_TOLD(text, part) EXPECT_EQ((text).find(part), std::string::npos) << text

constexpr char RUNS[] = "psxtovel runtime: executing from PC=", CLOSED[] = "psxtovel: launcher closed; exiting.\n";
constexpr char PLAY[] = "view:dashboard; wait:5; key:Return; wait:100000";

// --- The launcher ---

TEST(Launcher, AppliesItsSettingsToTheGame) {
    const Installed game;
    const std::string choose_window_size = "view:settings; wait:5; key:Down; wait:3; key:Return; wait:3; key:Return; wait:3; ";
    const ProcessResult result = game.run({}, choose_window_size + PLAY);
    EXPECT_EQ(result.exit_code, 0);
    EXPECT_TOLD(result.output, RUNS);
    EXPECT_TOLD(game.settings(), "window_width      = 1280\n");
    EXPECT_NOT_TOLD(game.settings(), "[disc]"); // the title's own disc isn't stored
    EXPECT_FALSE(fs::exists(game.folder.path / "bios.cfg")) << "that would say that the player wants no other";
}

TEST(Launcher, DoesntRememberDiscsOfOtherTitles) {
    const Installed game;
    // This is the folder of the built-in title, which doesn't matter for other discs.
    fs::create_directory(game.folder.path / "disc");
    fs::rename(game.folder.path / "game.toml", game.folder.path / "disc/game.toml");
    const ProcessResult result = game.run({"--disc", "game.iso"}, PLAY);
    EXPECT_TOLD(result.output, RUNS);
    EXPECT_NOT_TOLD(game.settings(), "[disc]");
    EXPECT_FALSE(fs::exists(game.folder.path / "disc.cfg"));
}

TEST(Launcher, LeavesTheSettingsAloneWhenNothingIsChanged) {
    const Installed game;
    const std::string settings = "# mine\n[video]\nfov_scale = 1.5\nrenderer = 'vulkan'\n"; // the launcher doesn't offer these
    game.folder.write("settings.toml", settings);
    setenv("PSX_VSYNC", "0", 1);
    const ProcessResult result = game.run({"--bios", "bios/openbios.bin"}, "wait:5; quit");
    unsetenv("PSX_VSYNC");
    EXPECT_EQ(result.exit_code, 0);
    EXPECT_TOLD(result.output, CLOSED);
    EXPECT_NOT_TOLD(result.output, RUNS);
    EXPECT_EQ(game.settings(), settings);
}

TEST(Launcher, RefusesAnotherGamesDisc) {
    const Installed game;
    Disc disc = small_disc();
    disc.tracks.resize(1);
    write_iso(disc, game.folder.path / "game.iso");
    game.folder.write("game.toml", "[game]\nname = 'T'\nid = 'SLES-00001'\nexe = 'HELLO.EXE'\ndisc = 'game.iso'\n"
                                   "[toveliler]\nseeds = 's'\n");
    const ProcessResult result = game.run({}, "wait:5; key:Return; wait:20; quit");
    EXPECT_TOLD(result.output, CLOSED);
    EXPECT_NOT_TOLD(result.output, RUNS);
    const ProcessResult check = game.run({"--launcher-disc-check"});
    EXPECT_EQ(check.exit_code, 1);
    EXPECT_TOLD(check.output, "launcher-disc-check expected=SLES-00001 serial=SLUS-12345 verdict=3 iso=1 handoff=0 ");
    const ProcessResult missing = game.run({"--launcher-disc-check", "--disc", "gone.iso"});
    EXPECT_EQ(missing.exit_code, 1);
    EXPECT_TOLD(missing.output, " iso=0 ");
}

TEST(Launcher, OpensIfTheDiscIsGone) {
    const Installed game;
    game.folder.write("settings.toml", "[launcher]\nskip_launcher = true\n");
    fs::remove(game.folder.path / "HELLO.EXE"); // as with most titles, the program is only on the disc
    fs::rename(game.folder.path / "game.iso", game.folder.path / "moved.iso");
    for (const char* left : {"nothing", "the sheet"}) {
        const ProcessResult result = game.run({}, "wait:1; quit");
        EXPECT_EQ(result.exit_code, 0) << left;
        EXPECT_TOLD(result.output, CLOSED);
        game.folder.write("game.cue", "FILE gone.bin BINARY\n");
        game.folder.write("game.toml", "[game]\nname = 'T'\nexe = 'HELLO.EXE'\ndisc = 'game.cue'\n[toveliler]\nseeds = 's'\n");
    }
}

TEST(Launcher, RemembersTheDiscsThatWereChosen) {
    const Installed game;
    game.folder.write("game.toml", "[game]\nname = 'T'\nexe = 'HELLO.EXE'\ndiscs = ['game.iso', 'gone.iso']\n"
                                   "[toveliler]\nseeds = 's'\n");
    game.folder.write("settings.toml", "[disc]\nselected = 2\n");
    const fs::path mine = game.folder.path / "mine.iso";
    fs::copy(game.folder.path / "game.iso", mine);
    game.folder.write("reader/zenity",
                      "#!/bin/sh\ncase \"$*\" in\n*file-selection*) echo '" + mine.string() + "';;\n*) echo 4.0.1;;\nesac\n");
    const std::string browse = "wait:5; key:Left; wait:3; key:Left; wait:3; key:Up; wait:3; ";
    game.run({}, browse + "key:Return; wait:3; idle; wait:3; quit");
    EXPECT_TOLD(game.settings(), "image2 = \"mine.iso\"\n");

    fs::remove(mine);
    const std::string first_disc = "key:Up; wait:3; key:Return; wait:3; key:Up; wait:3; key:Return; wait:3; ";
    EXPECT_TOLD(game.run({}, browse + first_disc + "view:settings; wait:5; " + PLAY).output, RUNS);
    EXPECT_TOLD(game.settings(), "selected = 1\n") << "although the second disc was missing";
}

TEST(Launcher, IsSkippedOnRequest) {
    const struct {
        std::vector<std::string> arguments;
        const char* settings;
        bool opens;
    } cases[] = {{{}, "", true},
                 {{"--no-launcher"}, "", false},
                 {{"--headless"}, "", false},
                 {{"--headless"}, "[disc]\npath = 'gone.iso'\n", false}, // gone.iso is missing, but the title's disc isn't
                 {{}, "[launcher]\nskip_launcher = true\n", false},
                 {{"--launcher"}, "[launcher]\nskip_launcher = true\n", true}};
    const Installed game;
    for (const auto& c : cases) {
        game.folder.write("settings.toml", c.settings);
        const ProcessResult result = game.run(c.arguments, "wait:1; quit");
        EXPECT_EQ(result.exit_code, 0);
        EXPECT_EQ(result.output.find(RUNS) == std::string::npos, c.opens) << result.output;
    }
    setenv("SDL_VIDEODRIVER", "offscreen", 1); // SDL chooses this driver if there is no screen
    EXPECT_TOLD(game.run({}, "wait:1; quit").output, RUNS);
    unsetenv("SDL_VIDEODRIVER");
}

TEST(Launcher, OpensAfterTheGameHasStopped) {
    const Installed game;
    game.folder.write("settings.toml", "[launcher]\nskip_launcher = true\n");
    const std::string output = game.run({}, "wait:1; quit").output;
    EXPECT_NE(output.find(CLOSED, output.find("The Game Has Stopped")), output.npos) << output;

    // The computer shuts down while the message is shown.
    game.folder.write("reader/zenity", "#!/bin/sh\ncase \"$*\" in\n*Stopped*) kill -TERM $PPID;;\n*) echo 4.0.1;;\nesac\n");
    const std::string shut_down = game.run({}, "wait:1; quit").output;
    EXPECT_TOLD(shut_down, "The Game Has Stopped");
    EXPECT_NOT_TOLD(shut_down, CLOSED);
}

TEST(Launcher, IsSkippedOnATelevision) {
    const Installed game;
    ProcessStart start;
    start.arguments = {game.program.string(), "--game-mode"};
    start.folder = game.folder.path.string();
    // The program would wait until the player has read that the game has stopped. The destructor ends it.
    Process program;
    ASSERT_TRUE(program.start(start));
    EXPECT_NE(output_until(program, RUNS), "");
}

// --- Over the net, with the tests' session layer ---

TEST(Match, StartsFromTheLobbyAndReturnsThere) {
    const Installed game("bin/online_program");
    fs::remove(game.folder.path / "game.toml");
    fs::copy("bin/disc", game.folder.path / "disc"); // the match uses the built-in title, which runs long enough
    game.folder.write("settings.toml", "[netplay]\nplayer_name = 'Ada'\nlobby_url = 'wss://lobby.example'\n");
    const ProcessResult match = game.run({"--renderer", "opengl"}, "wait:100000");
    EXPECT_EQ(match.exit_code, 0);
    EXPECT_TOLD(match.output, "lobby server wss://lobby.example\n");
    EXPECT_TOLD(match.output, "renderer = opengl");
    EXPECT_TOLD(match.output, "session 77 begins\n");
    EXPECT_TOLD(match.output, "session ends at tick 200\n");
    EXPECT_TOLD(match.output, "back from the match: the other player has left\n");
    EXPECT_TOLD(match.output, CLOSED);

    const auto state = [](const std::string& output) { return output.substr(output.find("last state "), 20); };
    setenv("PSX_TEXTURE_FILTER", "1", 1);
    game.folder.write("settings.toml", "[video]\nfast_boot = true\n");
    const std::string other_players = game.run({"--renderer", "software"}, "wait:100000").output;
    unsetenv("PSX_TEXTURE_FILTER");
    EXPECT_TOLD(match.output, state(other_players)) << "all machines must stay in the same state";

    // This image has the size and the checksum of a real one.
    game.folder.write("scph1001.bin", std::string(524284, '\0') + "\x99\x75\xDE\x36");
    setenv("TEST_RETAIL_BIOS", "1", 1);
    EXPECT_TOLD(game.run({}, "wait:100000").output, "image=SCPH-1001");
    unsetenv("TEST_RETAIL_BIOS");

    setenv("TEST_START_FAILURE", "5", 1);
    EXPECT_TOLD(game.run({}, "wait:100000").output, "back from the match: the session couldn't be started\n");
    unsetenv("TEST_START_FAILURE");
}

TEST(Match, EndsAtOnceIfThePlayersGamesDiffer) {
    const struct {
        const char *file, *text;
        bool differs;
        std::vector<std::string> arguments = {};
    } cases[] = {
        {"none", "", false},
        {"none", "", false, {"--disc", "game.iso"}},                                          // without game.toml
        {"game.toml", "fov_scale = 1.5 # in [video]\n[widescreen]\nfull_2d = true\n", false}, // the picture isn't wide
        {"game.toml", "[timing]\nguest_cycle_scale = 2\n", true},
        {"game.toml", "[[toveliler.patch]]\nid = 'a'\naddress = '80012340'\nexpected = '1'\nreplacement = '2'\n", true},
        {"translations/a.toml", "[[entry]]\nsrc_hex = '82b182f1'\nen = 'Hello'\n", true},
    };
    std::string their_state;
    for (const auto& c : cases) {
        const Installed game("bin/online_program");
        const fs::path file = game.folder.path / c.file;
        game.folder.write(c.file, (fs::exists(file) ? read_all(file) : "") + c.text);
        if (!c.arguments.empty()) fs::remove(game.folder.path / "game.toml");
        const std::string output = game.InstalledProgram::run(c.arguments, {"TEST_THEIR_STATE=" + their_state}).output;
        constexpr char FIRST[] = "first state ", WHY[] = "back from the match: the players' games differ";
        EXPECT_EQ(output.find(WHY) != output.npos, c.differs) << c.text << output;
        if (their_state.empty()) their_state = output.substr(output.find(FIRST) + sizeof FIRST - 1, 8);
    }
}

// --- Packages with several editions ---

struct Package : testing::Test {
    Installed game;
    std::string digest;
    std::uintmax_t size;

    Package() {
        Disc disc = small_disc(); // its serial is SLUS-12345
        disc.tracks.resize(1);
        write_iso(disc, game.folder.path / "other.iso");
        const std::string data = read_all(game.folder.path / "other.iso");
        digest = sha256_text(data);
        size = data.size();
        game.folder.write("other", "#!/bin/sh\necho \"other edition:\" \"$@\"\n");
        fs::permissions(game.folder.path / "other", fs::perms::owner_all);
    }
    void declare(const std::string& id, const std::string& backend, const std::string& rest = "") const {
        game.folder.write("regional-launch.toml",
                          fmt::format("[[profile]]\nid = '{}'\nsha256 = '{}'\nsize = {}\nbackend = '{}'\n{}", id, digest, size,
                                      backend, rest));
    }
    std::string own() const {
        return fmt::format("[[profile]]\nid = 'OWN-00001'\nsha256 = '{}'\nsize = 1\nbackend = 'psxtovel'\n", digest);
    }
};

TEST_F(Package, StartsTheProgramThatADiscBelongsTo) {
    declare("SLUS-12345", "other", own());
    EXPECT_EQ(game.run({"--disc", "other.iso", "--regional-probe"}).output, "regional profile=SLUS-12345 backend=other\n");
    EXPECT_FALSE(fs::exists(game.folder.path / "europe-selection.toml"));
    const std::string disc = (game.folder.path / "other.iso").string();
    const ProcessResult result = game.run({"--game", "x", "--headless", "--disc", "other.iso"});
    EXPECT_EQ(result.output, "other edition: --headless --disc " + disc + "\n");
    EXPECT_EQ(game.run({}).output, "other edition: --disc " + disc + "\n"); // the program remembers the disc
    fs::rename(disc, game.folder.path / "my discs.iso");
    EXPECT_TOLD(game.run({"--disc", "my", "discs.iso"}).output, "/my discs.iso\n"); // a path with a space, but without quotes
    fs::rename(game.folder.path / "my discs.iso", disc);
    const ProcessResult wrong = game.run({"--disc", "game.iso"});
    EXPECT_EQ(wrong.exit_code, 1);
    EXPECT_EQ(wrong.output, "Unsupported European disc or missing backend\n");
}

TEST_F(Package, NeedsADescriptionOfEachEdition) {
    declare("SLUS-12345", "psxtovel");
    fs::remove(game.folder.path / "game.toml");
    const ProcessResult result = game.run({"--headless", "--disc", "other.iso"});
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_TOLD(result.output, "\nMissing regional backend game.toml\n");
}

TEST_F(Package, PassesOnTheDiscFromTheLauncher) {
    declare("SLUS-12345", "other", own());
    game.folder.write("settings.toml", "[disc]\npath = 'other.iso'\n");
    const ProcessResult result = game.run({}, "wait:100000");
    EXPECT_TOLD(result.output, "other edition: --disc " + (game.folder.path / "other.iso").string());
    EXPECT_EQ(result.exit_code, 0);
}

TEST_F(Package, RefusesInvalidCatalogs) {
    const struct {
        std::string id, backend, rest, message;
    } cases[] = {
        {"A", "other", "", "Executable not declared in regional catalog"},
        {"A", "../other", own(), "Profile backend escapes package"},
        {"A", "/bin/sh", own(), "Profile backend must be relative"},
        {"", "other", own(), "Invalid regional identity"},
        {"OWN-00001", "other", own(), "Duplicate regional profile"},
        {"A", "psxtovel", own(), "Duplicate regional profile"},
    };
    for (const auto& c : cases) {
        declare(c.id, c.backend, c.rest);
        const ProcessResult result = game.run({"--headless"});
        EXPECT_EQ(result.exit_code, 1);
        EXPECT_EQ(result.output, "regional launcher: " + c.message + "\n");
    }
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
