// What hangs is told, but only while there is a game to hang.
#include "platform/clock.h"
#include "runtime/diagnostics/freeze_watch.h"
#include "tests/disc_rig.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

static std::string find_dump() {
    for (const fs::directory_entry& entry : fs::directory_iterator("."))
        if (entry.path().filename().string().starts_with("psx_freeze_dump_")) return read_all(entry.path());
    return "";
}

[[noreturn]] static void start_slowly_then_hang() {
    freeze_heartbeat_start("test");
    sleep_ns(3'000'000'000);
    if (!find_dump().empty()) exit(1);
    freeze_heartbeat_set_paused(false); // no frame comes now either
    std::string dump;
    while (!dump.ends_with("}\n")) {
        sleep_ns(50'000'000);
        dump = find_dump();
    }
    exit(dump.find("\"wedge_kind_name\":\"hard_freeze\"") == std::string::npos ? 2 : 0);
}

TEST(FreezeWatch, ASlowStartIsNoFreeze) {
    TempFolder folder;
    const auto run = [&] {
        fs::current_path(folder.path);
        start_slowly_then_hang();
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
