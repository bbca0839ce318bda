// Tests how sectors get from the disc to the guest: when they arrive, what they contain, and what happens if the guest is slow.
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "tests/cdrom_rig.h"

#include <gtest/gtest.h>

using namespace drive;

namespace {

constexpr u32 DATA_LBA = 100;

struct CdromReading : testing::Test {
    TempFolder folder;
    const Bytes content = noise(20 * 2048, 3);
    std::string image = folder.path / "disc.cue";

    CdromReading() { write_cue(data_disc(), image); }

    Disc data_disc() const {
        DiscFile file = memory_file("NOISE.BIN", content);
        file.sector = DATA_LBA;
        std::vector<std::string> warnings;
        const auto data = std::make_shared<FileSystem>("DISC", std::vector<DiscFile>{file}, warnings);
        return {{{false, 0, data->sector_count()}}, [data](u32 lba, u8* sector) { data->read(lba, sector); }};
    }
    Bytes sector(u32 index) const { return {content.begin() + index * 2048, content.begin() + (index + 1) * 2048}; }
    // Starts to read at `lba`. Afterwards, the commands are acknowledged and the first sector is pending.
    void start(u8 mode, u32 lba = DATA_LBA) {
        ask(SET_MODE, {mode});
        ask(SET_LOCATION, disc_time(lba));
        send(READ);
        acknowledge();
    }
};

TEST_F(CdromReading, TakesAsLongAsTheSpeedSays) {
    struct Pace {
        const char* name;
        u8 mode;
        int divisor, rate;
        u64 first, next;
    };
    const Pace paces[] = {
        {"double speed", DOUBLE_SPEED, 1, 32, 451584, 225792},
        {"single speed", 0, 1, 32, 903168, 451584},
        {"twice as fast", DOUBLE_SPEED, 2, 32, 225792, 112896},
        {"at once, 32 a frame", DOUBLE_SPEED, 0, 32, 17640, 17640},
        {"at once, no limit", 0, 0, 9999, 500, 500},
        {"a movie at once", DOUBLE_SPEED | SOUND, 0, 32, 451584, 225792},
    };
    for (const Pace& pace : paces) {
        SCOPED_TRACE(pace.name);
        power_on(image);
        cdrom_set_game_speed(pace.divisor);
        cdrom_set_instant_rate(pace.rate);
        cdrom_notify_game_started();
        start(pace.mode);
        EXPECT_EQ(wait_for(DATA_READY), pace.first);
        for (int i = 0; i < 3; i++) {
            acknowledge();
            EXPECT_EQ(wait_for(DATA_READY), pace.next);
        }
        EXPECT_EQ(wait(line), 5000u);
    }
}

TEST_F(CdromReading, ReturnsTheDiscsData) {
    const std::string cooked = folder.path / "disc.iso", packed = folder.path / "disc.chd";
    write_iso(data_disc(), cooked);
    write_chd(data_disc(), packed);
    for (const std::string& path : {image, cooked, packed}) {
        SCOPED_TRACE(path);
        power_on(path);
        start(DOUBLE_SPEED);
        for (u32 i = 0; i < 20; i++) {
            EXPECT_EQ(listen().answer, Bytes{0x22});
            EXPECT_EQ(take_sector(), sector(i)) << i;
        }
        EXPECT_EQ(cdrom_get_delivered_lba(), i32(DATA_LBA) + 19);

        start(DOUBLE_SPEED | WHOLE_SECTOR);
        listen();
        const bool raw = path != cooked;
        const Bytes whole = take_sector(raw ? 2340 : 2060);
        EXPECT_EQ(Bytes(whole.begin(), whole.begin() + 4), (Bytes{0x00, 0x03, 0x25, 0x02}));
        EXPECT_EQ(Bytes(whole.begin() + 12, whole.begin() + 2060), sector(0));
        EXPECT_EQ(ask(GET_DATA_LOCATION), (Bytes{0x00, 0x03, 0x25, 0x02, 0, 0, u8(raw ? 0x08 : 0), 0}));
    }
    power_on(image);
    start(DOUBLE_SPEED, 400000); // past the end of the disc
    listen();
    EXPECT_EQ(take_sector(), Bytes(2048));
}

TEST_F(CdromReading, ContinuesUntilANewLocationOrAPause) {
    power_on(image);
    start(DOUBLE_SPEED);
    wait_for(DATA_READY);
    acknowledge();
    send(READ); // a second READ changes nothing
    acknowledge();
    EXPECT_EQ(wait_for(DATA_READY), 225792u);
    EXPECT_EQ(take_sector(), sector(1));
    acknowledge();
    start(DOUBLE_SPEED, DATA_LBA + 7);
    EXPECT_EQ(wait_for(DATA_READY), 451584u);
    EXPECT_EQ(take_sector(), sector(7));
    acknowledge();
    send(PAUSE);
    acknowledge();
    EXPECT_EQ(listen().kind, COMPLETE);
    psx_advance_cycles(10000000);
    EXPECT_EQ(flag(), NOTHING);
}

TEST_F(CdromReading, ReportsTheLatestSectorToASlowGuest) {
    power_on(image);
    start(DOUBLE_SPEED);
    wait_for(DATA_READY);
    psx_advance_cycles(3 * 225792 + 1000);
    EXPECT_EQ(take_sector(), sector(0)); // the sector that the interrupt announced
    acknowledge();
    EXPECT_EQ(wait_for(DATA_READY), 500u);
    EXPECT_EQ(take_sector(), sector(3));
    EXPECT_EQ(cdrom_debug_snapshot().int1_lost, 2u);

    // If the drive is faster than the console's, a slow guest still gets the console's time for a sector.
    power_on(image);
    cdrom_set_speed(0);
    start(DOUBLE_SPEED);
    wait_for(DATA_READY);
    psx_advance_cycles(225792 + 17639);
    EXPECT_EQ(cdrom_get_delivered_lba(), i32(DATA_LBA));
    psx_advance_cycles(1);
    EXPECT_EQ(cdrom_get_delivered_lba(), i32(DATA_LBA) + 1);
}

TEST_F(CdromReading, GivesDataOnlyWhenAsked) {
    enum { HAS_DATA = 0x40 };
    power_on(image);
    start(DOUBLE_SPEED);
    wait_for(DATA_READY);
    EXPECT_EQ(get(0) & HAS_DATA, 0);
    EXPECT_EQ(get(2), 0);
    set(0, 3, 0x80);
    EXPECT_EQ(get(0) & HAS_DATA, HAS_DATA);
    for (int i = 0; i < 2048; i++) ASSERT_EQ(get(2), content[i]) << i;
    EXPECT_EQ(get(0) & HAS_DATA, 0);
    EXPECT_EQ(get(2), 0);
    // The request bit is still set, so the next sector is ready at once. Clearing the bit and setting it again works, too.
    acknowledge();
    wait_for(DATA_READY);
    EXPECT_EQ(get(0) & HAS_DATA, HAS_DATA);
    set(0, 3, 0);
    EXPECT_EQ(get(0) & HAS_DATA, 0);
    EXPECT_EQ(take_sector(), sector(1));
}

TEST_F(CdromReading, FillsATransferThatIsLongerThanASector) {
    power_on(image);
    start(DOUBLE_SPEED);
    wait_for(DATA_READY);
    Bytes three = take_sector(3 * 2048); // without an acknowledgment, no interrupt is raised in between
    EXPECT_TRUE(std::equal(three.begin(), three.end(), content.begin()));
    acknowledge();
    EXPECT_EQ(wait_for(DATA_READY), 225792u - 511);
}

TEST_F(CdromReading, EndsATransferThatIsSlightlyLongerThanASector) {
    power_on(image);
    start(DOUBLE_SPEED);
    for (u32 i = 0; i < 3; i++) {
        wait_for(DATA_READY);
        Bytes taken = take_sector(2340);
        taken.resize(2048);
        EXPECT_EQ(taken, sector(i)) << i;
        acknowledge();
    }
}

std::filesystem::path s_lost, s_safe; // the image file that lose() removed, and the copy that it made

void lose(const std::filesystem::path& file, const std::filesystem::path& to) {
    s_lost = file;
    s_safe = to;
    std::filesystem::copy_file(file, to);
    std::filesystem::resize_file(file, 0); // so that open handles read nothing more
    std::filesystem::remove(file);
}

bool bring_back() {
    EXPECT_EQ(cdrom_missing_file(), s_lost.string());
    std::filesystem::rename(s_safe, s_lost);
    cdrom_look_for_file();
    return true;
}

TEST_F(CdromReading, ContinuesOnceAMissingImageIsBack) {
    const std::string cooked = folder.path / "disc.iso", packed = folder.path / "disc.chd";
    write_iso(data_disc(), cooked);
    write_chd(data_disc(), packed, {{"cdzl"}, 4});
    for (const std::string& path : {image, cooked, packed}) {
        SCOPED_TRACE(path);
        const std::string file = path == image ? folder.path / "disc.bin" : std::filesystem::path(path);
        u64 cycles[2];
        for (const bool is_lost : {false, true}) {
            power_on(path);
            start(DOUBLE_SPEED);
            listen();
            g_cdrom_wait_for_file = bring_back;
            if (is_lost) lose(file, folder.path / "safe");
            for (u32 i = 1; i < 8; i++) {
                listen();
                EXPECT_EQ(take_sector(), sector(i)) << i;
            }
            cycles[is_lost] = psx_cycle_count;
        }
        EXPECT_EQ(cycles[0], cycles[1]) << "the guest hasn't noticed anything";
        EXPECT_FALSE(cdrom_found_damage());
    }

    lose(packed, folder.path / "safe");
    g_cdrom_wait_for_file = nullptr; // the drive doesn't wait until the file is back
    Said said;
    do said = listen();
    while (said.kind == DATA_READY); // skips sectors that were unpacked before the file was lost
    EXPECT_EQ(said.kind, FAILED);
    EXPECT_EQ(said.answer, (Bytes{0x07, 0x04}));
}

TEST_F(CdromReading, FailsWhereTheImageWasCutOff) {
    constexpr u32 LEFT = 3;
    std::filesystem::resize_file(folder.path / "disc.bin", (DATA_LBA + LEFT) * 2352);
    power_on(image);
    start(DOUBLE_SPEED);
    for (u32 i = 0; i + 1 < LEFT; i++) listen();
    wait_for(DATA_READY);
    psx_advance_cycles(2 * 225792);
    EXPECT_EQ(flag(), DATA_READY) << "it is heard first";
    EXPECT_EQ(take_sector(), sector(LEFT - 1));
    acknowledge();
    EXPECT_LE(wait_for(FAILED), 225792u);
    EXPECT_TRUE(cdrom_found_damage());
}

TEST_F(CdromReading, ReadsWarmRoutesFaster) {
    power_on(image);
    const i32 lbas[] = {60, 70};
    cdrom_register_warm_route(50, lbas, 2, 64);
    cdrom_register_warm_route(-1, lbas, 2, 1); // the route is invalid, so it is ignored
    const auto first_sector = [&](u32 lba) {
        start(DOUBLE_SPEED, lba);
        const u64 cycles = wait_for(DATA_READY);
        acknowledge();
        return cycles;
    };
    EXPECT_EQ(first_sector(60), 451584u); // the route begins at 50, so this sector isn't on it yet
    EXPECT_EQ(first_sector(50), 451584u);
    EXPECT_EQ(first_sector(60), 8820u);
    EXPECT_EQ(first_sector(70), 8820u);
    wait_for(DATA_READY);
    psx_advance_cycles(3000000); // on a route, the drive waits for the guest, however long that takes
    EXPECT_EQ(cdrom_get_delivered_lba(), 71);
    acknowledge();
    EXPECT_EQ(first_sector(80), 451584u);
    char text[512];
    ASSERT_LT(cdrom_warm_route_stats_json(text, sizeof text), int(sizeof text));
    EXPECT_NE(strstr(text, "\"routes\":1,\"active_route\":-1,\"arm_lba\":50"), nullptr) << text;
    EXPECT_NE(strstr(text, "\"matches\":1,\"mismatches\":1,\"sectors\":3"), nullptr) << text;
}

TEST_F(CdromReading, IsFasterRightAfterAStateIsLoaded) {
    power_on(image);
    ask(SET_LOCATION, {0x20, 0, 0});
    send(SEEK);
    acknowledge();
    cdrom_accelerate_after_savestate();
    EXPECT_TRUE(cdrom_savestate_cd_wait_active());
    EXPECT_EQ(wait_for(COMPLETE), 4096u);
    acknowledge();
    start(0);
    cdrom_savestate_boost_vblank();
    EXPECT_EQ(wait_for(DATA_READY), 4096u);
    for (int i = 1; i < 180; i++) cdrom_savestate_boost_vblank();
    EXPECT_FALSE(cdrom_savestate_cd_wait_active());
}

TEST_F(CdromReading, IsRecordedForDebugging) {
    power_on(image);
    EXPECT_FALSE(cdrom_load_in_progress());
    start(DOUBLE_SPEED);
    listen();
    EXPECT_EQ(cdrom_debug_rings().timing.total(), 0u);
    EXPECT_EQ(cdrom_debug_rings().trace.total(), 0u);
    ASSERT_TRUE(cdrom_debug_arm(true));
    listen();
    listen();
    const CdTimingRecord* record = cdrom_debug_rings().timing.get(1);
    ASSERT_TRUE(record);
    EXPECT_EQ(record->lba, i32(DATA_LBA) + 2);
    EXPECT_EQ(record->read, record->due);
    EXPECT_EQ(record->raised, record->read + 5000);
    char text[2048];
    ASSERT_LT(cdrom_timing_stats_json(text, sizeof text), int(sizeof text));
    EXPECT_NE(strstr(text, "\"records\":2,\"dropped\":0,\"data_sectors\":2,\"schedule_exact\":2"), nullptr) << text;
    const u64 traced = cdrom_debug_rings().trace.total();
    EXPECT_GT(traced, 10u);
    for (int i = 0; i < 100; i++) flag();
    EXPECT_LE(cdrom_debug_rings().trace.total(), traced + 2) << "polling hides what came before";
    cdrom_debug_arm(false);

    CdReadBurst burst;
    ask(PAUSE);
    listen();
    ASSERT_EQ(cdrom_get_bursts(&burst, 1), 1);
    EXPECT_EQ(burst.sectors, 3u);
    EXPECT_TRUE(cdrom_load_in_progress());
    psx_advance_cycles(32 * 564480);
    EXPECT_FALSE(cdrom_load_in_progress());
}

} // namespace
