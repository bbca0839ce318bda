#include "platform/clock.h"
#include "platform/dialogs.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/forks.h"
#include "platform/libraries.h"
#include "platform/native_stack.h"
#include "platform/process.h"
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <future>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

class Folder : public testing::Test {
protected:
    void SetUp() override {
        char name[] = "/tmp/platform_test_XXXXXX";
        path = mkdtemp(name);
    }
    void TearDown() override { fs::remove_all(path); }

    size_t entries() const { return std::distance(fs::directory_iterator(path), fs::directory_iterator()); }
    std::string text(const std::string& file) const {
        std::string content;
        EXPECT_EQ(read_text_file(file, content, 1 << 20), FileRead::ok) << file;
        return content;
    }

    fs::path path;
};

using Files = Folder;
using Dialogs = Folder;

TEST_F(Files, AreReplacedAtomically) {
    const std::string file = path / "settings.toml";
    std::string error;
    ASSERT_TRUE(write_file_atomic(file, "first", 5, &error)) << error;
    chmod(file.c_str(), 0640);
    ASSERT_TRUE(write_file_fast(file, "2nd", 3, &error)) << error;
    EXPECT_EQ(text(file), "2nd");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0640));
    ASSERT_TRUE(write_file_atomic(file, nullptr, 0));
    EXPECT_EQ(file_size(file), 0);
    EXPECT_FALSE(create_file_fast(file, "new", 3)) << "it is there";
    EXPECT_EQ(file_size(file), 0);

    fs::create_symlink("settings.toml", path / "link");
    ASSERT_TRUE(write_file_atomic(path / "link", "third", 5));
    EXPECT_TRUE(fs::is_symlink(path / "link"));
    EXPECT_EQ(text(file), "third");
    EXPECT_EQ(entries(), 2u) << "no temporary file stays";
    fs::remove(file);
    EXPECT_FALSE(write_file_atomic(path / "link", "fourth", 6)) << "what it leads to may come back";
    EXPECT_TRUE(fs::is_symlink(path / "link"));
}

TEST_F(Files, AFullDiskLeavesTheOldContent) {
    const std::string file = path / "card1.mcd";
    ASSERT_TRUE(write_file_atomic(file, "saved game", 10));

    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small = {4096, before.rlim_max};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const std::vector<u8> large(100000, 7);
    std::string error;
    const bool written = write_file_atomic(file, large.data(), large.size(), &error);
    setrlimit(RLIMIT_FSIZE, &before);

    EXPECT_FALSE(written);
    EXPECT_NE(error.find("card1.mcd"), std::string::npos) << error;
    EXPECT_EQ(text(file), "saved game");
    EXPECT_EQ(entries(), 1u);
}

TEST_F(Files, TemporaryFilesOfKilledProgramsAreRemoved) {
    const pid_t child = fork();
    if (!child) _exit(0);
    const std::string gone = path / (".psxtovel-" + std::to_string(child) + "-3.tmp"),
                      busy = path / (".psxtovel-" + std::to_string(getppid()) + "-3.tmp");
    for (const std::string& file : {gone, busy}) fclose(fopen(file.c_str(), "w"));
    waitpid(child, nullptr, 0);
    ASSERT_TRUE(write_file_fast(path / "new", "x", 1));
    EXPECT_FALSE(file_exists(gone));
    EXPECT_TRUE(file_exists(busy));
}

TEST_F(Files, OnlyRegularFilesAreWritten) {
    for (const char* target : {"/dev/null", "/nowhere/at/all", "/tmp", ""}) {
        std::string error;
        EXPECT_FALSE(write_file_atomic(target, "x", 1, &error)) << target;
        EXPECT_FALSE(error.empty());
    }
    EXPECT_TRUE(fs::is_character_file("/dev/null"));
}

TEST_F(Files, ReadingDistinguishesMissingFromUnreadable) {
    ASSERT_TRUE(write_file_atomic(path / "f", "12345", 5));
    ASSERT_EQ(mkfifo((path / "pipe").c_str(), 0600), 0);
    const struct {
        fs::path file;
        u64 limit;
        FileRead result;
    } cases[] = {
        {path / "f", 5, FileRead::ok},      {path / "f", 4, FileRead::failed},
        {path / "g", 5, FileRead::missing}, {path / "f" / "g", 5, FileRead::missing},
        {path, 1 << 20, FileRead::failed},  {path / "pipe", 5, FileRead::failed},
    };
    for (const auto& c : cases) {
        std::vector<u8> data = {1};
        std::string error;
        EXPECT_EQ(read_file(c.file, data, c.limit, &error), c.result) << c.file;
        EXPECT_EQ(data.size(), c.result == FileRead::ok ? 5u : 0u);
        EXPECT_EQ(error.empty(), c.result == FileRead::ok);
    }
    EXPECT_FALSE(file_exists(path));
}

ProcessStart shell(const std::string& script) {
    ProcessStart start;
    start.arguments = {"sh", "-c", script};
    return start;
}

// A program gets its standard streams even if it was started without them.
TEST(Program, HasItsStandardStreams) {
    for (const int stream : {0, 1, 2}) ASSERT_NE(fcntl(stream, F_GETFD), -1) << stream;
    if (env_is_set("PLATFORM_TEST_CLOSED")) return;
    ProcessStart start = shell("exec \"$0\" --gtest_filter=Program.HasItsStandardStreams <&- >&- 2>&-");
    start.arguments.push_back(program_path());
    start.environment = {"PLATFORM_TEST_CLOSED=1"};
    EXPECT_EQ(process_run(start, 10000).exit_code, 0);
}

TEST(Program, IsLocatedByItsAppImage) {
    const std::string own = fs::read_symlink("/proc/self/exe");
    const struct {
        const char *image, *mount;
        std::string expected;
    } cases[] = {
        {nullptr, nullptr, own},
        {"/games/psxtovel.AppImage", nullptr, "/games/psxtovel.AppImage"},
        {"/games/psxtovel.AppImage", "/proc/self", own}, // the variables belong to another program, which started this one
    };
    for (const auto& c : cases) {
        c.image ? setenv("APPIMAGE", c.image, 1) : unsetenv("APPIMAGE");
        c.mount ? setenv("APPDIR", c.mount, 1) : unsetenv("APPDIR");
        EXPECT_EQ(program_path(), c.expected);
        EXPECT_EQ(program_folder(), fs::path(c.expected).parent_path());
    }
    unsetenv("APPIMAGE");
    unsetenv("APPDIR");
}

TEST(Process, ReceivesItsArgumentsFolderAndEnvironment) {
    setenv("PLATFORM_TEST_OLD", "old", 1);
    setenv("PLATFORM_TEST_KEPT", "kept", 1);
    ProcessStart start = shell("printf '%s|' \"$@\" \"$PLATFORM_TEST_OLD\" \"$PLATFORM_TEST_KEPT\" \"$PWD\"; cat; "
                               "printf error >&2; exit 3");
    start.arguments.insert(start.arguments.end(), {"sh", "two words", "$HOME; \"'", ""});
    start.environment = {"PLATFORM_TEST_OLD=new"};
    start.folder = "/usr";
    const ProcessResult result = process_run(start, 10000);
    ASSERT_TRUE(result.started) << result.error;
    EXPECT_EQ(result.output, "two words|$HOME; \"'||new|kept|/usr|error");
    EXPECT_EQ(result.exit_code, 3);
    EXPECT_FALSE(result.timed_out);
}

TEST(Process, ReportsHowItEnded) {
    EXPECT_EQ(process_run(shell("kill -TERM $$"), 10000).exit_code, 128 + SIGTERM);

    // A program may leave others running that keep the output open. We don't wait for them.
    const ProcessResult leaving = process_run(shell("sleep 1000 & echo done"), 500000);
    EXPECT_EQ(leaving.output, "done\n");
    EXPECT_EQ(leaving.exit_code, 0);

    const ProcessResult late = process_run(shell("echo started; sleep 1000; echo never"), 300);
    EXPECT_TRUE(late.timed_out);
    EXPECT_EQ(late.output, "started\n");
    EXPECT_EQ(late.exit_code, 128 + SIGKILL);

    const ProcessResult flood = process_run(shell("head -c 3000000 /dev/zero"), 10000, 1000);
    EXPECT_EQ(flood.output.size(), 1000u);
    EXPECT_EQ(flood.exit_code, 0);
}

TEST(Process, SaysWhyItCantStart) {
    ProcessStart missing, nowhere = shell("true"), nothing;
    missing.arguments = {"no-such-program"};
    nowhere.folder = "/nowhere";
    for (const ProcessStart& start : {missing, nowhere, nothing}) {
        const ProcessResult result = process_run(start, 10000);
        EXPECT_FALSE(result.started);
        EXPECT_NE(result.error.find("can't start"), std::string::npos);
    }
}

// Returns true if the process has ended, even if its new parent hasn't reaped it yet.
bool is_gone(const std::string& pid) {
    const std::string state = process_run(shell("cut -d' ' -f3 /proc/" + pid + "/stat 2>&1"), 10000).output;
    return state.size() != 2 || state[0] == 'Z' || state[0] == 'X';
}

bool goes_away(const std::string& pid) {
    for (int i = 0; i < 500; ++i) {
        if (is_gone(pid)) return true;
        sleep_ns(10000000);
    }
    return false;
}

TEST(Process, EverythingItStartedEndsWithIt) {
    char text[32] = {};
    {
        Process process;
        ASSERT_TRUE(process.start(shell("sleep 1000 & echo $!; wait")));
        ASSERT_GT(process.read(text, sizeof text - 1), 0);
        EXPECT_FALSE(process.wait(0));
    }
    EXPECT_TRUE(goes_away(std::to_string(atoi(text))));
}

TEST(Process, EndsWithItsParent) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t middle = fork();
    if (middle == 0) {
        Process process;
        char text[32];
        const bool ready = process.start(shell("echo $$; exec sleep 1000"));
        const int count = ready ? process.read(text, sizeof text) : 0;
        _exit(write(ends[1], text, count) == count ? 0 : 1); // skips the destructor, which would end the process
    }
    int status = -1;
    waitpid(middle, &status, 0);
    char text[32] = {};
    ASSERT_GT(read(ends[0], text, sizeof text - 1), 0);
    close(ends[0]);
    close(ends[1]);
    EXPECT_TRUE(goes_away(std::to_string(atoi(text))));
}

TEST(TiedForks, EndWithTheirParentAndOnSignals) {
    signal(SIGTERM, [](int) {});
    int ends[2], status = 0;
    ASSERT_EQ(pipe(ends), 0);
    const auto read_id = [&] {
        pid_t id = 0;
        EXPECT_EQ(read(ends[0], &id, sizeof id), ssize_t(sizeof id));
        return id;
    };
    const auto fork_box = [&] { // the child reports its process id, then waits
        const TiedForks tied;
        if (fork()) return;
        const pid_t id = getpid();
        if (write(ends[1], &id, sizeof id) != sizeof id) _exit(1);
        for (;;) pause();
    };
    fork_box();
    const pid_t signaled = read_id();
    kill(signaled, SIGTERM);
    waitpid(signaled, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));

    const pid_t middle = fork();
    if (middle == 0) {
        fork_box();
        pause();
    }
    const pid_t orphan = read_id();
    kill(middle, SIGKILL);
    waitpid(middle, nullptr, 0);
    EXPECT_TRUE(goes_away(std::to_string(orphan)));
    signal(SIGTERM, SIG_DFL);
    close(ends[0]);
    close(ends[1]);
}

TEST(Clock, FormatsDates) {
    const struct {
        i64 seconds;
        const char* stamp;
    } cases[] = {
        {0, "1970-01-01T00:00:00Z"},         {951782400, "2000-02-29T00:00:00Z"},  {951868799, "2000-02-29T23:59:59Z"},
        {951868800, "2000-03-01T00:00:00Z"}, {1735689599, "2024-12-31T23:59:59Z"}, {4107542400, "2100-03-01T00:00:00Z"},
        {-5, "1970-01-01T00:00:00Z"},        {INT64_MAX, "9999-12-31T23:59:59Z"},
    };
    for (const auto& c : cases) {
        char stamp[24];
        utc_stamp(c.seconds, stamp);
        EXPECT_STREQ(stamp, c.stamp);
    }
}

TEST(Clock, WaitsPreciselyWithLittleCpuTime) {
    constexpr u64 WAIT = 5000000;
    const clock_t worked = clock();
    for (int i = 0; i < 10; i++) {
        const u64 moment = monotonic_ns() + WAIT;
        wait_until_ns(moment);
        EXPECT_GE(monotonic_ns(), moment);
    }
    EXPECT_LT(u64(clock() - worked) * 1000, 10 * WAIT / 2); // clock() counts microseconds
    wait_until_ns(0);
}

TEST(Drives, MayAnswerLater) {
    std::promise<void> wakes_up;
    std::atomic<bool> has_answered = false;
    const auto read = [&, sleeps = wakes_up.get_future().share()] {
        sleeps.wait();
        has_answered = true;
    };
    drives_must_answer();
    DriveQuestion question;
    EXPECT_FALSE(question.ask(read));
    EXPECT_TRUE(question.is_open());
    wakes_up.set_value();
    while (!question.wait()) {
    }
    EXPECT_TRUE(has_answered);
    EXPECT_FALSE(question.is_open());
}

// A file may depend on a drive that doesn't answer, for example if it is a cue sheet for tracks on that drive. The wait for the
// drive ends, and other files in the folder of the sheet aren't affected.
TEST(Drives, SilentOnesAffectOnlyTheirFiles) {
    std::promise<void> wakes_up;
    drives_must_answer();
    EXPECT_FALSE(run_on_drive("/a.cue", [sleeps = wakes_up.get_future().share()] { sleeps.wait(); }));
    EXPECT_FALSE(drive_answers("/a.cue"));
    EXPECT_TRUE(drive_answers("/b.cue"));
    wakes_up.set_value();
    drives_may_sleep(true);
    EXPECT_TRUE(drive_answers("/a.cue"));
    drives_may_sleep(false);
}

TEST(Libraries, GiveTheirSymbols) {
    static LoadedModule modules[200];
    const int count = loaded_modules(modules, 200);
    const LoadedModule* library = module_of(reinterpret_cast<u64>(&getenv), modules, count);
    ASSERT_NE(library, nullptr);
    std::string error;
    void* opened = library_open(library->path, &error);
    ASSERT_NE(opened, nullptr) << error;
    EXPECT_EQ(library_symbol(opened, "getenv"), reinterpret_cast<void*>(&getenv));
    EXPECT_EQ(library_symbol(opened, "no_such_name"), nullptr);
    library_close(opened);

    EXPECT_EQ(library_open("missing.so", &error), nullptr);
    EXPECT_NE(error.find("missing.so"), std::string::npos);
}

TEST(Environment, AnEmptyVariableCountsAsNotSet) {
    const char* const name = "PSX_TEST_VARIABLE";
    const struct {
        const char* text; // null if the variable isn't set
        bool is_on, is_on_usually, is_1;
        int number;  // the default is 7, and the limits are 2 and 9
        double real; // the default is 0.5
    } cases[] = {{nullptr, false, true, false, 7, 0.5},
                 {"", false, true, false, 7, 0.5},
                 {"0", false, false, false, 2, 0},
                 {"1", true, true, true, 2, 1},
                 {"yes", true, true, false, 2, 0},
                 {"8.5", true, true, false, 8, 8.5},
                 {"99999999999999999999", true, true, false, 9, 1e20}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text ? c.text : "not set");
        c.text ? setenv(name, c.text, 1) : unsetenv(name);
        EXPECT_STREQ(env_text(name), c.text ? c.text : "");
        EXPECT_EQ(env_on(name), c.is_on);
        EXPECT_EQ(env_on(name, true), c.is_on_usually);
        EXPECT_EQ(env_is_1(name), c.is_1);
        EXPECT_EQ(env_number(name, 7, 2, 9), c.number);
        EXPECT_EQ(env_real(name, 0.5), c.real);
        EXPECT_EQ(env_is_set(name), c.text != nullptr);
    }
    setenv(name, "80011474, 0xA0000000-ff;main 1234567890\t0", 1);
    EXPECT_EQ(env_addresses(name), (std::vector<u32>{0x80011474, 0xA0000000, 0xFF, 0})) << "what isn't an address is left out";
    unsetenv(name);
}

TEST_F(Dialogs, UseTheDesktopsProgram) {
    const std::string script = "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"$0.asked\"\ncase \"$*\" in *Cancel*) exit 1;; "
                               "*Broken*) exit 255;; esac\necho '/discs/a b.cue'\n";
    const std::string old_path = env_text("PATH");
    const auto install = [&](const char* name) {
        ASSERT_TRUE(write_file_atomic(path / name, script.data(), script.size()));
        chmod((path / name).c_str(), 0755);
    };
    setenv("PATH", path.c_str(), 1);
    setenv("DISPLAY", ":0", 1);
    const auto end_of = [](const char* title) {
        FileDialog dialog;
        dialog.open(FileChoice::open_folder, title);
        return dialog.state(-1);
    };
    EXPECT_EQ(end_of("There is no program"), DialogState::failed);

    const std::vector<FileFilter> filters = {{"Disc images", {"*.cue", "*.chd"}}};
    install("kdialog");
    EXPECT_EQ(dialog_choose(FileChoice::open_file, "Select disc", filters, "/discs"), "/discs/a b.cue");
    EXPECT_EQ(text(path / "kdialog.asked"), "--title\nSelect disc\n--getopenfilename\n/discs\nDisc images "
                                            "(*.[cC][uU][eE] *.[cC][hH][dD])\n");
    install("zenity");
    EXPECT_EQ(dialog_choose(FileChoice::open_file, "Select \"disc\"", filters, path), "/discs/a b.cue");
    EXPECT_EQ(text(path / "zenity.asked"), "--file-selection\n--title=Select \"disc\"\n--filename=" + path.string() +
                                               "/\n--file-filter=Disc images | *.[cC][uU][eE] *.[cC][hH][dD]\n");
    EXPECT_EQ(end_of("Cancel"), DialogState::canceled);
    EXPECT_EQ(end_of("Broken"), DialogState::failed);
    setenv("PATH", old_path.c_str(), 1);
    unsetenv("DISPLAY");
}

} // namespace
