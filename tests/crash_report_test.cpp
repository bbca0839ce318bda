// Tests the report that every run leaves about how it ended.
#include "platform/clock.h"
#include "runtime/core/traps.h"
#include "runtime/reports/crash_report.h"
#include "tests/disc_rig.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

void hang() {
    raise(SIGTERM); // asks the program to exit, but nothing checks psx_exit_requested
    for (;;) sleep_ns(1000000);
}

void interrupt_twice() {
    raise(SIGTERM);
    const bool heard = psx_exit_requested();
    raise(SIGINT);
    exit(heard && alarm(0) == 0 ? 0 : 1); // no alarm is set, so shutting down may take as long as it needs
}

// The machine was so busy that an alarm came before the program could react.
void react_late() {
    raise(SIGTERM);
    raise(SIGALRM);
    exit(psx_exit_requested() ? 0 : 1);
}

// The player has closed the window, and now the desktop ends the session.
void end_slowly() {
    psx_exit_begins();
    raise(SIGTERM);
    exit(alarm(0) == 0 ? 0 : 1);
}

void run_out_of_memory() { throw std::bad_alloc(); }
template <bool ON_MAIN_THREAD> void throw_in_vain() {
    const auto work = []() noexcept { run_out_of_memory(); };
    ON_MAIN_THREAD ? work() : std::thread(work).join();
}

__attribute__((noinline, no_sanitize("undefined", "address"))) int run_away(int depth) {
    volatile char frame[1000];
    frame[depth % 1000] = 1;
    return depth < 0 ? 0 : run_away(depth + 1) + frame[0];
}

TEST(CrashReport, SaysHowTheProgramEnded) {
    const auto exits = [](int code) { return testing::ExitedWithCode(code); };
    const auto killed = [](int signal) { return testing::KilledBySignal(signal); };
    const struct {
        void (*end)();
        std::function<bool(int)> how;
        const char *reason, *origin;
    } cases[] = {
        {[] { exit(3); }, exits(3), "\"atexit\"", "\"unknown\""},
        {[] { psx_crash_trace_set_exit_origin("menu"), exit(0); }, exits(0), "\"atexit\"", "\"menu\""},
        {[] { psx_fatal_halt("a \"bad\"\nthing"); }, exits(1), R"("a \"bad\"thing")", "\"unknown\""},
        {[] { psx_fatal_halt(nullptr); }, exits(1), "\"(fatal)\"", "\"unknown\""},
        {[] { g_psx_stop_drawing = [] { _exit(7); }, psx_fatal_halt("reported first"); }, exits(7), R"("reported first")",
         "\"unknown\""},
        {[] { abort(); }, killed(SIGABRT), "\"signal_6\"", "\"unknown\""},
        {throw_in_vain<true>, exits(1), "\"out of memory\"", "\"unknown\""},
        {throw_in_vain<false>, killed(SIGABRT), "\"out of memory\"", "\"unknown\""},
        {[] { run_away(0); }, killed(SIGSEGV), "\"seh\"", "\"unknown\""},
        {interrupt_twice, exits(0), "\"atexit\"", "\"signal_sigint\""},
        {react_late, exits(0), "\"atexit\"", "\"signal_sigterm\""},
        {end_slowly, exits(0), "\"atexit\"", "\"signal_sigterm\""},
        {hang, exits(0), "\"no reaction\"", "\"signal_sigterm\""},
    };
    for (const auto& c : cases) {
        const TempFolder folder;
        const auto end = [&] {
            std::filesystem::current_path(folder.path);
            signal(SIGINT, SIG_DFL); // programs that a shell runs in the background ignore it
            psx_crash_trace_install_handlers();
            c.end();
        };
        EXPECT_EXIT(end(), c.how, "") << c.reason;
        const std::string report = read_all(folder.path / "psx_last_run_report.json");
        for (const std::string& line : {"\"reason\": " + std::string(c.reason), "\"exit_origin\": " + std::string(c.origin)})
            EXPECT_NE(report.find("  " + line + ",\n"), std::string::npos) << line << " in " << report.substr(0, 200);
        EXPECT_TRUE(report.ends_with("}\n"));
    }
}

TEST(CrashReport, DoesntBlockOnPipes) {
    const TempFolder folder;
    const auto end = [&] {
        std::filesystem::current_path(folder.path);
        mkfifo("psx_last_run_report.json", 0600);
        mkfifo("psx_crash.txt", 0600);
        psx_crash_trace_install_handlers();
        trap_crash("a fault");
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(1), "a fault");
}

} // namespace
