// Tests how the launcher builds a program for the player's own disc. The project is small, and its generator is a fake.
#include "platform/clock.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"
#include "tests/disc_rig.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

const CodegenHostConfig CONFIG = {"Test",    "TEST_ROOT", "TEST_BUILD", "TEST_FORCE",
                                  "tool.py", "game.toml", "game.toml",  "generated/GAME_dispatch.c",
                                  "build",   "target",    "game",       "A note."};

const char GENERATOR[] = R"(import os, sys
if sys.argv[1] == "install":
    print(sys.argv[sys.argv.index("--build-dir") + 1] + "/game")
    sys.exit()
print('{"event":"phase","pct":0.5,"message":"Half way"}')
print('{"event":"error","message":"%s"}' % os.environ.get("TEST_ERROR", ""), flush=True)
open("arguments", "w").write("\n".join(sys.argv[1:] + [os.environ["PATH"]]))
sys.exit(int(os.environ.get("TEST_EXIT", "0")))
)";

struct Project {
    fs::path root = fs::absolute("codegen_test_" + std::to_string(getpid()));
    std::string told;

    Project() {
        fs::remove_all(root);
        fs::create_directories(root / "generated");
        fs::create_directories(root / "temporary");
        setenv("TMPDIR", (root / "temporary").c_str(), 1);
        write("tool.py", GENERATOR);
        write("game.toml", "[game]\ndiscs = [\"one.cue\", # the first\n  \"/two.cue\"]\n");
        write("disc's.iso", "");
        setenv("TEST_ROOT", root.c_str(), 1);
        for (const char* name : {"TEST_BUILD", "TEST_FORCE", "TEST_EXIT", "TEST_ERROR"}) unsetenv(name);
    }
    ~Project() {
        unsetenv("TMPDIR");
        fs::remove_all(root);
    }
    void write(const char* name, const std::string& text) const {
        fs::create_directories((root / name).parent_path());
        write_file_fast(root / name, text.data(), text.size());
    }
    TovelLauncherCGameInfo apply() const {
        TovelLauncherCGameInfo info = {};
        psxtovel_codegen_host_apply(&info, &CONFIG);
        return info;
    }
    // Calls one of the launcher's build steps. Returns the path of the file that it made, or the error message.
    std::string make(LauncherMakeFn what) {
        char out[512] = "", message[512] = "";
        auto tell = [](void* user, float, const char* text) { ((Project*)user)->told += std::string(text ? text : "") + "\n"; };
        const int ok = what((root / "disc's.iso").c_str(), out, sizeof out, message, sizeof message, tell, this);
        return ok ? out : message;
    }
};

TEST(CodegenHost, ComparesVersions) {
    const struct {
        const char *a, *b;
        int order;
    } cases[] = {{"v1.0.14", "1.0.14", 0}, {"1.0.9", "1.0.14", -1}, {"1.0", "1", 1},
                 {"1", "1.0", -1},         {nullptr, "", 0},        {"1.2-rc1", "1.2", 0}};
    for (const auto& c : cases) EXPECT_EQ(version_cmp(c.a, c.b), c.order) << (c.a ? c.a : "null");
}

TEST(CodegenHost, OffersTheSetupWhileSourcesAreMissing) {
    Project project;
    TovelLauncherCGameInfo info = project.apply();
    EXPECT_TRUE(info.codegen_present && info.codegen_ready && info.setup_required);
    ASSERT_EQ(info.disc_roster_count, 2);
    EXPECT_EQ(info.disc_roster[0].default_path, (project.root / "one.cue").string());
    EXPECT_STREQ(info.disc_roster[1].default_path, "/two.cue");

    project.write(GENERATE_STAMP, std::to_string(wall_clock_seconds() - 60));
    info = project.apply();
    EXPECT_NE(strstr(info.setup_action_note, "cannot find generated/GAME_dispatch.c and the BIOS"), nullptr);

    for (const char* name :
         {"generated/GAME_dispatch.c", "psxtovel/generated/OpenBIOS_full.c", "psxtovel/generated/OpenBIOS_dispatch.c"})
        project.write(name, "");
    EXPECT_FALSE(project.apply().setup_required);
    EXPECT_FALSE(fs::exists(project.root / GENERATE_STAMP));
    setenv("TEST_FORCE", "0", 1);
    EXPECT_FALSE(project.apply().setup_required);
    setenv("TEST_FORCE", "1", 1);
    EXPECT_TRUE(project.apply().setup_required);
}

TEST(CodegenHost, RunsTheGenerator) {
    Project project;
    const TovelLauncherCGameInfo info = project.apply();
    project.write("bios.cfg", "/away/bios.bin\n");
    EXPECT_EQ(project.make(info.prepare_disc_with_progress), project.root / "disc's.iso");
    EXPECT_NE(project.told.find("\nHalf way\n"), std::string::npos) << project.told;
    EXPECT_NE(read_all(project.root / "arguments").find("\n--gen-marker\nGAME_dispatch.c\n"), std::string::npos);
    EXPECT_EQ(read_all(project.root / "disc.cfg"), "disc's.iso\n");
    EXPECT_EQ(read_all(project.root / "bios.cfg"), "/away/bios.bin\n");

    setenv("TEST_ERROR", R"(this is \"another\" game)", 1);
    setenv("TEST_EXIT", "3", 1);
    EXPECT_EQ(project.make(info.prepare_disc_with_progress), "Disc verification failed: this is \"another\" game");
    setenv("TEST_EXIT", "9", 1);
    EXPECT_EQ(project.make(info.prepare_disc_with_progress), "psxtovel generate failed (exit 9): this is \"another\" game");
    setenv("TMPDIR", project.root.parent_path().c_str(), 1);
    EXPECT_EQ(project.make(info.prepare_disc_with_progress).find("This game is running from a temporary folder"), 0u);
}

// The fake generator records its arguments, and the fake game prints its own. Special characters must arrive unchanged.
TEST(CodegenHost, BuildScriptAcceptsSpecialCharactersInPaths) {
    Project project;
    setenv("TEST_BUILD", (project.root / "it's $(touch owned) \"%").c_str(), 1);
    const TovelLauncherCGameInfo info = project.apply();
    const std::string script = project.make(info.rebuild);
    ASSERT_TRUE(file_exists(script)) << script;
    project.write("generated/GAME_dispatch.c", "");
    const fs::path game = fs::path(script).parent_path() / "game";
    const std::string starts = "#!/bin/sh\necho started \"$1\"\n";
    write_file_fast(game, starts.data(), starts.size());
    fs::permissions(game, fs::perms::owner_all);
    ProcessStart start;
    start.arguments = {"/bin/sh", script};
    const ProcessResult result = process_run(start, 60000);
    EXPECT_EQ(result.exit_code, 0);
    EXPECT_NE(result.output.find("\nstarted --launcher\n"), std::string::npos) << result.output;
    EXPECT_NE(read_all(project.root / "arguments").find("\n" + fs::path(script).parent_path().string() + "\n"),
              std::string::npos);
    EXPECT_FALSE(fs::exists(project.root / "owned"));

    setenv("TEST_EXIT", "1", 1);
    EXPECT_EQ(process_run(start, 60000).exit_code, 1);
}

// Runs the real install command for a project whose program is only a text file.
struct Builds {
    Project project;
    fs::path home = project.root / "home/psxtovel";

    Builds() {
        setenv("XDG_DATA_HOME", (project.root / "home").c_str(), 1);
        project.write("build/bin/card1.mcd", "first card");
        project.write("build/bin/card2.mcd", "second card");
        project.write("home/psxtovel/card2.mcd", "a newer one");
        project.write("elsewhere/slot0.pst", "a state");
        fs::create_directory_symlink(project.root / "elsewhere", project.root / "build/bin/savestates");
        project.write("CMakeLists.txt", "cmake_minimum_required(VERSION 3.25)\nproject(game LANGUAGES NONE)\n"
                                        "install(PROGRAMS ${CMAKE_BINARY_DIR}/bin/psxtovel DESTINATION .)\n");
        for (const char* source : {"tool.py", "CMakeLists.txt"})
            fs::last_write_time(project.root / source, fs::file_time_type::clock::now() - std::chrono::hours(3));
        build("build", "the built-in game", 2);
        build("build-release", "the player's", 1);
    }
    ~Builds() { unsetenv("XDG_DATA_HOME"); }

    void build(const std::string& folder, const std::string& program, int hours_ago) const {
        const std::string file = folder + "/bin/psxtovel";
        project.write(file.c_str(), program);
        project.write((folder + "/CMakeCache.txt").c_str(),
                      "CMAKE_CACHEFILE_DIR:INTERNAL=" + (project.root / folder).string() + "\nCMAKE_CXX_COMPILER:STRING=c++\n");
        project.write((folder + "/cmake_install.cmake").c_str(),
                      "file(INSTALL DESTINATION ${CMAKE_INSTALL_PREFIX} TYPE PROGRAM FILES "
                      "${CMAKE_CURRENT_LIST_DIR}/bin/psxtovel)\n");
        fs::last_write_time(project.root / file, fs::file_time_type::clock::now() - std::chrono::hours(hours_ago));
    }
    // Installs the program. Returns its path, or "" on failure.
    fs::path install(const fs::path& asking) const {
        ProcessStart start;
        start.arguments = {"python3", PSXTOVEL_CLI, "install", "--project-root", project.root, "--old-program", asking};
        start.errors = ProcessOutput::inherited;
        const ProcessResult result = process_run(start, 60000);
        return result.exit_code ? "" : result.output.substr(0, result.output.find('\n'));
    }
};

TEST(NewProgram, ReplacesTheOldOneAndKeepsThePlayersFiles) {
    const Builds builds;
    const fs::path program = builds.home / "psxtovel";
    // The files of the build itself stay where they are.
    EXPECT_EQ(builds.install(builds.project.root / "build/bin"), program);
    EXPECT_EQ(read_all(program), "the player's");
    EXPECT_EQ(read_all(builds.home / "card1.mcd"), "first card");
    EXPECT_EQ(read_all(builds.home / "card2.mcd"), "a newer one");
    EXPECT_EQ(read_all(builds.home / "savestates/slot0.pst"), "a state");
    EXPECT_EQ(read_all(builds.project.root / "build/bin/psxtovel"), "the built-in game");

    builds.project.write("home/psxtovel/card1.mcd", "played on");
    builds.project.write("runtime/main.cpp", "changed");
    builds.build("build", "the built-in game, updated", 0);
    builds.project.write("build-release/bin/game.cfg", "/mine/game.toml\n");
    EXPECT_EQ(builds.install(builds.home), program);
    EXPECT_EQ(read_all(program), "the built-in game, updated");
    EXPECT_FALSE(fs::exists(builds.home / "game.cfg"));
    EXPECT_EQ(read_all(builds.home / "card1.mcd"), "played on");

    builds.build("build-release", "for a disc of the player's own", 0);
    builds.build("build", "the same update, built later", 0);
    EXPECT_EQ(builds.install(builds.home), program);
    EXPECT_EQ(read_all(builds.home / "game.cfg"), "/mine/game.toml\n");

    builds.project.write("home/psxtovel/.newkilled/psxtovel", "half of it");
    builds.project.write("build-release/cmake_install.cmake", "message(FATAL_ERROR \"the disk is full\")\n");
    EXPECT_EQ(builds.install(builds.home), "");
    EXPECT_EQ(read_all(program), "for a disc of the player's own");
    const auto files = fs::directory_iterator(builds.home);
    EXPECT_EQ(std::distance(begin(files), end(files)), 5);

    // A build folder still works after the whole project has been moved.
    builds.project.write("build-release/CMakeCache.txt", "CMAKE_CACHEFILE_DIR:INTERNAL=/elsewhere/build-release\n");
    builds.project.write("home/psxtovel/mods/bundled/old/1.0.0/manifest.toml", "of an earlier program");
    builds.project.write("home/psxtovel/mods/installed/mine/1.0.0/manifest.toml", "the player's");
    EXPECT_EQ(builds.install(builds.home), program);
    EXPECT_FALSE(fs::exists(builds.home / "mods/bundled/old"));
    EXPECT_TRUE(fs::exists(builds.home / "mods/installed/mine/1.0.0/manifest.toml"));

    // If one of the files can't be installed, the old program stays, together with its game.cfg.
    builds.project.write("runtime/main.cpp", "changed again");
    builds.build("build", "the built-in game once more", 0);
    builds.project.write("build/cmake_install.cmake",
                         read_all(builds.project.root / "build/cmake_install.cmake") +
                             "file(INSTALL DESTINATION ${CMAKE_INSTALL_PREFIX}/notes TYPE FILE FILES "
                             "${CMAKE_CURRENT_LIST_DIR}/CMakeCache.txt)\n");
    builds.project.write("home/psxtovel/notes", "the player's");
    EXPECT_EQ(builds.install(builds.home), "");
    EXPECT_EQ(read_all(program), "for a disc of the player's own");
    EXPECT_EQ(read_all(builds.home / "game.cfg"), "/mine/game.toml\n");
}

// A cache folder that also has files of the player's own. Only our packs may be deleted.
struct ToolsCache {
    Project project;
    fs::path folder = project.root / "vantorr";
    const std::vector<std::string> own = {"cmake-3.25/bin/cmake", "work/mycmake/bin/cmake", "work/thesis.txt", "1.0.21/notes",
                                          "latest/letter"};

    ToolsCache() {
        project.apply();
        setenv("VANTORR_TOOLCHAIN_CACHE", folder.c_str(), 1);
        for (const std::string& file : own) project.write(("vantorr/" + file).c_str(), "mine");
    }
    ~ToolsCache() { unsetenv("VANTORR_TOOLCHAIN_CACHE"); }

    void add_pack(const std::string& name, const char* version, const char* program) const {
        for (const char* tool : {"cmake", "c++"}) {
            const std::string file = name + "/bin/" + tool;
            project.write(file.c_str(), program);
            fs::permissions(project.root / file, fs::perms::owner_all);
        }
        project.write((name + "/vantorr-toolchain.json").c_str(), "{\"version\": \"" + std::string(version) + "\"}");
    }
    void expect_own() const {
        for (const std::string& file : own) EXPECT_TRUE(fs::exists(folder / file)) << file;
    }
};

TEST(BuildTools, AreSetAsideIfTheyDontWork) {
    const ToolsCache cache;
    cache.add_pack("vantorr/1.0.20", "1.0.20", "#!/bin/sh\nexit 1\n");
    EXPECT_TRUE(host_toolchain_is_ready()); // the system's tools are used instead
    EXPECT_NE(host_toolchain_repair_note(), nullptr);
    EXPECT_TRUE(fs::exists(cache.folder / "1.0.20.broken"));
    cache.expect_own();
}

// Some terminals start programs with a different environment.
TEST(BuildTools, AreUsedInEveryTerminal) {
    ToolsCache cache;
    cache.add_pack("vantorr/1.0.20", "1.0.20", "#!/bin/sh\nexit 0\n");
    ProcessStart start;
    start.arguments = {"/bin/sh", cache.project.make(host_rebuild_game)};
    start.environment = {"PATH=/usr/bin:/bin"};
    process_run(start, 60000);
    EXPECT_NE(read_all(cache.project.root / "arguments").find(cache.folder / "1.0.20/bin:"), std::string::npos);
}

TEST(BuildTools, ReplaceOnlyOlderPacks) {
    const ToolsCache cache;
    const char* works = "#!/bin/sh\nexit 0\n";
    cache.add_pack("vantorr/1.0.20", "1.0.20", works);
    cache.add_pack("pack", "1.0.21", works);
    ProcessStart zip;
    zip.arguments = {"python3", "-m", "zipfile", "-c", "pack.zip", "pack"};
    zip.folder = cache.project.root;
    ASSERT_EQ(process_run(zip, 60000).exit_code, 0);
    char message[256] = "";
    EXPECT_EQ(host_ensure_toolchain_with_progress(0, (cache.project.root / "pack.zip").c_str(), message, sizeof message,
                                                  nullptr, nullptr),
              1)
        << message;
    EXPECT_EQ(g_codegen.toolchain, cache.folder / "1.0.21-2/bin"); // the player already has a folder named 1.0.21
    EXPECT_FALSE(fs::exists(cache.folder / "1.0.20"));
    cache.expect_own();
}

} // namespace
