// Tests the CD-ROM drive's commands: their answers, their timing, and the interrupts that announce the answers.
#include "tests/cdrom_rig.h"

#include <gtest/gtest.h>

using namespace drive;

namespace {

struct SmallDisc : testing::Test {
    TempFolder folder;
    const Disc disc = small_disc();
    const std::string image = folder.path / "disc.cue";
    SmallDisc() { write_cue(disc, image); }

    Bytes start_of(int track) const {
        u32 lba = 0;
        for (int i = 0; i < track - 1; i++) lba += disc.tracks[i].count;
        const Bytes time = disc_time(lba + (track <= 3 ? disc.tracks[track - 1].pregap : 0));
        return {0x02, time[0], time[1]};
    }
};
using CdromCommands = SmallDisc;
using CdromInterrupts = SmallDisc;

struct Exchange {
    u8 command;
    Bytes parameters;
    int kind;
    Bytes answer;
    Said second = {}; // empty if there is no second answer
};

void expect_exchanges(const std::string& image, const std::vector<Exchange>& exchanges) {
    for (const Exchange& e : exchanges) {
        power_on(image);
        send(e.command, e.parameters);
        SCOPED_TRACE(testing::Message() << std::hex << "command " << int(e.command));
        EXPECT_EQ(listen(), (Said{e.kind, e.answer, 5000}));
        if (e.second.kind) {
            EXPECT_EQ(listen(), e.second);
        }
        const bool goes_on = e.kind == ACKNOWLEDGED && (e.command == PLAY || e.command == READ);
        EXPECT_EQ(cdrom_cycles_to_irq(~0u) != ~0u, goes_on);
    }
}

TEST_F(CdromCommands, AreAnswered) {
    expect_exchanges(image, {
                                {GET_STATUS, {}, ACKNOWLEDGED, {0x02}},
                                {SET_LOCATION, {0x00, 0x02, 0x74}, ACKNOWLEDGED, {0x02}},
                                {SET_LOCATION, {0x00, 0x02}, ACKNOWLEDGED, {0x02}},
                                {SET_LOCATION, {0x00, 0x60, 0x00}, FAILED, {0x03, 0x10}},
                                {SET_LOCATION, {0x00, 0x02, 0x75}, FAILED, {0x03, 0x10}},
                                {SET_LOCATION, {0x0A, 0x02, 0x00}, FAILED, {0x03, 0x10}},
                                {PLAY, {0x02}, ACKNOWLEDGED, {0x82}},
                                {PLAY, {0x01}, FAILED, {0x03, 0x10}}, // track 1 holds data
                                {PLAY, {0x04}, FAILED, {0x03, 0x10}},
                                {READ, {}, ACKNOWLEDGED, {0x22}},
                                {MOTOR_ON, {}, FAILED, {0x03, 0x20}},
                                {STOP, {}, ACKNOWLEDGED, {0x02}, {COMPLETE, {0x00}, 30000}},
                                {PAUSE, {}, ACKNOWLEDGED, {0x02}, {COMPLETE, {0x02}, 5000}},
                                {RESET, {}, ACKNOWLEDGED, {0x02}, {COMPLETE, {0x02}, 131072}},
                                {GET_PARAMETERS, {}, ACKNOWLEDGED, {0x02, 0, 0, 0, 0}},
                                {GET_DATA_LOCATION, {}, ACKNOWLEDGED, {0, 0, 0, 2, 0, 0, 0, 0}},
                                {GET_TRACK_LOCATION, {}, ACKNOWLEDGED, {1, 1, 0, 0, 0, 0, 0, 0}},
                                {GET_LAST_TRACK, {}, ACKNOWLEDGED, {0x02, 0x01, 0x03}},
                                {GET_TRACK_START, {0x01}, ACKNOWLEDGED, {0x02, 0x00, 0x02}},
                                {GET_TRACK_START, {0x03}, ACKNOWLEDGED, start_of(3)},
                                {GET_TRACK_START, {0xAA}, ACKNOWLEDGED, start_of(4)},
                                {GET_TRACK_START, {}, ACKNOWLEDGED, start_of(4)},
                                {GET_TRACK_START, {0x04}, FAILED, {0x03, 0x10}},
                                {SEEK, {}, ACKNOWLEDGED, {0x42}, {COMPLETE, {0x02}, 5000}},
                                {TEST, {0x20}, ACKNOWLEDGED, {0x94, 0x09, 0x19, 0xC0}},
                                {TEST, {0x04}, ACKNOWLEDGED, {0x02}},
                                {GET_ID, {}, ACKNOWLEDGED, {0x02}, {COMPLETE, {0x02, 0, 0x20, 0, 'S', 'C', 'E', 'A'}, 33868}},
                                {READ_CONTENTS, {}, ACKNOWLEDGED, {0x02}, {COMPLETE, {0x02}, 30000000}},
                                {0x00, {}, FAILED, {0x03}},
                                {0x1F, {}, FAILED, {0x03}},
                                {0xFF, {}, FAILED, {0x03}},
                            });
}

TEST_F(CdromCommands, StartTheMotorAgainAfterAStop) {
    for (const auto& [command, status] : {std::pair{MOTOR_ON, 0x00}, {READ, 0x22}, {SEEK, 0x42}, {PLAY, 0x82}}) {
        power_on(image);
        ask(STOP);
        listen();
        EXPECT_EQ(ask(GET_STATUS), Bytes{0x00});
        EXPECT_EQ(ask(command), Bytes{u8(status)});
        listen();
        EXPECT_EQ(ask(GET_STATUS)[0] & 0x02, 0x02) << std::hex << command;
    }
}

// Any command cancels a seek. If the status still reported the seek, a guest that waits for its end would wait forever.
TEST_F(CdromCommands, CancelASeek) {
    for (const auto& [command, status] : {std::pair{GET_STATUS, 0x02}, {PAUSE, 0x02}, {READ, 0x22}}) {
        power_on(image);
        ask(SET_LOCATION, {1, 2, 0});
        ask(SEEK);
        EXPECT_EQ(ask(command), Bytes{u8(status)}) << std::hex << command;
    }
}

TEST_F(CdromCommands, SwitchTheMotorEvenIfTheGuestOnlyAsksForTheStatus) {
    power_on(image);
    ask(STOP);
    EXPECT_EQ(ask(GET_STATUS), Bytes{0x00});
    ask(MOTOR_ON);
    EXPECT_EQ(ask(GET_STATUS), Bytes{0x02});
}

TEST_F(CdromCommands, FailWithoutADisc) {
    expect_exchanges("", {
                             {GET_STATUS, {}, ACKNOWLEDGED, {0x10}},
                             {SET_LOCATION, {0, 2, 0}, ACKNOWLEDGED, {0x10}},
                             {PLAY, {0x02}, FAILED, {0x11}},
                             {READ, {}, FAILED, {0x11}},
                             {SEEK, {}, FAILED, {0x15}},
                             {RESET, {}, ACKNOWLEDGED, {0x10}, {COMPLETE, {0x10}, 131072}},
                             {GET_LAST_TRACK, {}, ACKNOWLEDGED, {0x10, 0x01, 0x01}},
                             {GET_TRACK_START, {0x01}, FAILED, {0x11, 0x80}},
                             {GET_ID, {}, ACKNOWLEDGED, {0x10}, {FAILED, {0x18, 0x80}, 33868}},
                         });
}

TEST_F(CdromCommands, TakeLongerForDistantSectors) {
    // A short seek is over before the guest has acknowledged the command.
    struct Seek {
        u8 command;
        Bytes from, to;
        u8 mode;
        u64 cycles;
    };
    for (const Seek& seek : {Seek{SEEK, {0, 2, 0}, {0, 2, 0x16}, 0, 5000}, Seek{SEEK, {0, 2, 0}, {0, 2, 0x17}, 0, 1806336}}) {
        power_on(image);
        ask(SET_LOCATION, seek.from);
        ask(SET_LOCATION, seek.to);
        ask(seek.command);
        EXPECT_EQ(listen().cycles, seek.cycles);
        EXPECT_EQ(ask(GET_TRACK_LOCATION), (Bytes{1, 1, 0, 0, seek.to[2], 0, 2, seek.to[2]}));
    }
    // How long a pause takes depends on where the read stops: here at LBA 4500, past the end of the disc.
    for (u8 mode : {0x80, 0x00}) {
        power_on(image);
        ask(SET_MODE, {mode});
        ask(SET_LOCATION, {1, 2, 0});
        ask(READ);
        ask(PAUSE);
        EXPECT_EQ(listen().cycles, mode ? 1167180u : 2334360u);
    }
}

TEST_F(CdromInterrupts, ReachTheGuestLaterThanTheAnswer) {
    power_on(image);
    send(GET_STATUS);
    EXPECT_EQ(flag(), ACKNOWLEDGED);
    EXPECT_EQ(answer(), Bytes{0x02});
    psx_advance_cycles(4999);
    EXPECT_FALSE(line());
    // A guest that polls may acknowledge before the interrupt is raised. In that case, there is no interrupt.
    acknowledge();
    psx_advance_cycles(100000);
    EXPECT_FALSE(line());

    set(1, 2, 0); // no interrupts enabled
    send(GET_STATUS);
    psx_advance_cycles(100000);
    EXPECT_FALSE(line());
    set(1, 2, 0x1F);
    psx_advance_cycles(1);
    EXPECT_TRUE(line());
    // An interrupt that isn't acknowledged is raised only once, and doesn't stall the machine.
    i_stat = 0;
    psx_advance_cycles(100000);
    EXPECT_FALSE(line());
    EXPECT_EQ(cdrom_cycles_to_irq(~0u), ~0u);
}

TEST_F(CdromInterrupts, HoldBackTheNextCommand) {
    enum { BUSY = 0x80, PARAMETERS_EMPTY = 0x08 };
    power_on(image);
    send(GET_STATUS);
    send(SET_FILTER, {5, 6});
    EXPECT_EQ(get(0) & (BUSY | PARAMETERS_EMPTY), BUSY | PARAMETERS_EMPTY);
    set(0, 2, 9); // a parameter for the command after SET_FILTER
    set(1, 3, 0x40);
    EXPECT_EQ(get(0) & (BUSY | PARAMETERS_EMPTY),
              BUSY | PARAMETERS_EMPTY); // 0x40 clears only the parameters
    acknowledge();
    EXPECT_EQ(get(0) & BUSY, 0);
    EXPECT_EQ(listen().kind, ACKNOWLEDGED);
    EXPECT_EQ(ask(GET_PARAMETERS), (Bytes{0x02, 0, 0, 5, 6}));
}

TEST_F(CdromInterrupts, OfASecondAnswerAreCanceledByTheNextCommand) {
    power_on(image);
    ask(RESET);
    ask(GET_STATUS);
    psx_advance_cycles(200000);
    EXPECT_EQ(flag(), NOTHING);
    // If a command's second answer is already due, it comes before the answer to the next command.
    send(RESET);
    psx_advance_cycles(200000);
    send(GET_STATUS);
    acknowledge();
    EXPECT_EQ(flag(), COMPLETE);
    acknowledge();
    EXPECT_EQ(flag(), ACKNOWLEDGED);
}

TEST_F(CdromInterrupts, ParametersBeyondSixteenAreLost) {
    power_on(image);
    for (int i = 0; i < 15; i++) set(0, 2, u8(i));
    EXPECT_EQ(get(0) & 0x18, 0x10);
    for (int i = 15; i < 40; i++) set(0, 2, u8(i));
    EXPECT_EQ(get(0) & 0x18, 0x00);
    EXPECT_EQ(ask(SET_FILTER), Bytes{0x02});
    EXPECT_EQ(ask(GET_PARAMETERS), (Bytes{0x02, 0, 0, 0, 1}));
}

} // namespace
