// Tests that a hang is reported, but only while there is a game that can hang.
#include "platform/clock.h"
#include "runtime/reports/crash_report.h"
#include "runtime/reports/freeze_watch.h"
#include "tests/disc_rig.h"

#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

static std::string find_dump(const fs::path& folder = ".") {
    for (const fs::directory_entry& entry : fs::directory_iterator(folder))
        if (entry.path().filename().string().starts_with("psx_freeze_dump_")) return read_all(entry.path());
    return "";
}

[[noreturn]] static void start_slowly_then_hang() {
    freeze_heartbeat_start("test");
    sleep_ns(3'000'000'000);
    if (!find_dump().empty()) exit(1);
    freeze_heartbeat_set_paused(false); // from now on, missing frames count as a hang
    std::string dump;
    while (!dump.ends_with("}\n")) {
        sleep_ns(50'000'000);
        dump = find_dump();
    }
    if (dump.find("\"wedge_kind_name\":\"hard_freeze\"") == std::string::npos) exit(2);
    // The report has to name the function that hangs.
    exit(dump.find("\"symbol\":\"FreezeWatch_ASlowStart") == std::string::npos ? 3 : 0);
}

TEST(FreezeWatch, ASlowStartIsNoFreeze) {
    TempFolder folder;
    const auto run = [&] {
        fs::current_path(folder.path);
        start_slowly_then_hang();
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(FreezeWatch, ACrashWritesADump) {
    for (const int signal : {SIGSEGV, SIGABRT}) {
        const TempFolder folder;
        const auto crash = [&] {
            fs::current_path(folder.path);
            psx_crash_trace_install_handlers();
            freeze_heartbeat_start("test");
            while (!fs::exists("psx_freeze_heartbeat.json")) sleep_ns(10'000'000);
            raise(signal);
        };
        EXPECT_EXIT(crash(), testing::KilledBySignal(signal), "");
        const std::string dump = find_dump(folder.path);
        EXPECT_NE(dump.find("\"wedge_kind_name\":\"fatal\""), std::string::npos) << signal;
        EXPECT_TRUE(dump.ends_with("}\n"));
    }
}
