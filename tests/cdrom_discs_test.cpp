// Tests changing discs: what the guest sees while the lid is open, and after it was closed.
#include "runtime/state/savestate.h"
#include "tests/cdrom_rig.h"

#include <gtest/gtest.h>

using namespace drive;

namespace {

constexpr u64 LID_CYCLES = 2 * CYCLES_PER_SECOND;

struct CdromDiscs : testing::Test {
    TempFolder folder;
    const std::string first = folder.path / "first.cue", second = folder.path / "second.iso",
                      missing = folder.path / "missing.iso";

    CdromDiscs() {
        write_cue(small_disc(), first);
        const std::string settings = "BOOT = cdrom:\\SLES_123.45;1\r\n";
        std::vector<std::string> warnings;
        FileSystem files("SECOND", {memory_file("SYSTEM.CNF", {settings.begin(), settings.end()})}, warnings);
        write_iso({{{false, 0, files.sector_count()}}, [&](u32 lba, u8* sector) { files.read(lba, sector); }}, second);
        power_on(first);
        const char* const paths[] = {first.c_str(), nullptr, second.c_str(), missing.c_str()};
        cdrom_disc_roster_set(paths, 4, 1);
    }
    static Bytes status() { return ask(GET_STATUS); }
};

TEST_F(CdromDiscs, WithoutAUsablePathAreSkipped) {
    EXPECT_EQ(cdrom_disc_roster_count(), 3);
    EXPECT_EQ(cdrom_disc_selected(), 1);
    EXPECT_EQ(cdrom_disc_roster_path(2), second);
    EXPECT_EQ(cdrom_disc_roster_path(0), nullptr);
    EXPECT_EQ(cdrom_disc_roster_path(4), nullptr);
    const std::string long_path(1024, 'x');
    const char* const paths[] = {long_path.c_str(), first.c_str(), second.c_str()};
    cdrom_disc_roster_set(paths, 3, 3);
    EXPECT_EQ(cdrom_disc_selected(), 2); // still the second disc
    cdrom_disc_roster_set(paths, 3, 1);
    EXPECT_EQ(cdrom_disc_selected(), 0);
    cdrom_disc_roster_set(nullptr, 3, 1);
    EXPECT_EQ(cdrom_disc_roster_count(), 0);
}

TEST_F(CdromDiscs, AreChangedWhileTheLidIsOpen) {
    EXPECT_FALSE(cdrom_disc_select(0));
    EXPECT_FALSE(cdrom_disc_select(4));
    EXPECT_TRUE(cdrom_has_disc()); // there are no such discs, so the lid stays closed
    ask(SET_MODE, {DOUBLE_SPEED});
    ask(READ);
    savestate_configure(folder.path / "savestates", 1, 1, "kernel", 0, "GAME");
    const std::string state_of_first = savestate_slot_path(0);
    ASSERT_TRUE(cdrom_disc_select(2));
    EXPECT_EQ(cdrom_disc_selected(), 2);
    EXPECT_NE(savestate_slot_path(0), state_of_first);
    EXPECT_FALSE(cdrom_has_disc());
    EXPECT_EQ(listen(), (Said{FAILED, {0x11, 0x08}, 5000}));
    EXPECT_EQ(status(), Bytes{0x11});
    EXPECT_EQ(ask(READ), Bytes{0x11});
    EXPECT_EQ(wait(cdrom_has_disc), LID_CYCLES - 3 * 5000); // the three answers above took 5000 cycles each
    EXPECT_EQ(flag(), NOTHING);                             // the read has ended
    EXPECT_EQ(status(), Bytes{0x12});                       // the open lid is reported once more, in case the guest missed it
    EXPECT_EQ(status(), Bytes{0x02});
    ask(GET_ID);
    EXPECT_EQ(listen().answer, (Bytes{0x02, 0, 0x20, 0, 'S', 'C', 'E', 'E'}));
    EXPECT_EQ(ask(GET_LAST_TRACK), (Bytes{0x02, 1, 1}));
}

TEST_F(CdromDiscs, ChangesAreReportedOnceTheGuestAcknowledges) {
    send(GET_STATUS);
    debug_force_cd_reinsert();
    EXPECT_EQ(listen(), (Said{ACKNOWLEDGED, {0x02}, 5000}));
    EXPECT_EQ(listen(), (Said{FAILED, {0x11, 0x08}, 5000}));
    // The drive still works if the guest acknowledges only after the lid was closed again.
    send(GET_STATUS);
    debug_force_cd_reinsert();
    psx_advance_cycles(u32(LID_CYCLES));
    acknowledge();
    EXPECT_EQ(listen(), (Said{FAILED, {0x11, 0x08}, 5000}));
    EXPECT_EQ(status(), Bytes{0x12});
    EXPECT_EQ(status(), Bytes{0x02});
}

TEST_F(CdromDiscs, ThatCannotBeOpenedLeaveTheOldOneIn) {
    EXPECT_FALSE(cdrom_disc_select(3));
    EXPECT_EQ(cdrom_disc_selected(), 1);
    EXPECT_EQ(status(), Bytes{0x02}) << "nobody has opened the lid";
}

TEST_F(CdromDiscs, AnEmptyDriveReportsAnOpenLid) {
    cdrom_init("");
    debug_force_cd_reinsert();
    listen();
    psx_advance_cycles(u32(LID_CYCLES));
    EXPECT_FALSE(cdrom_has_disc());
    for (int i = 0; i < 3; i++) EXPECT_EQ(status(), Bytes{0x10});
    send(READ);
    EXPECT_EQ(flag(), FAILED);
    acknowledge();
    ASSERT_TRUE(cdrom_disc_select(1)); // back to the first disc
}

} // namespace
