// Tests controllers and memory cards as the guest sees them: byte by byte, through the port's registers.
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/include/console.h"
#include "tests/sio_rig.h"
#include "tests/temp_folder.h"

#include <filesystem>
#include <gtest/gtest.h>

using namespace port;

namespace {

// Sends a packet, and expects these answers and an acknowledgment of every byte except the last.
void expect_packet(const Bytes& sent, const Bytes& answers, const char* what, u32 port = 0) {
    const Talk talk = exchange(sent, port);
    EXPECT_EQ(talk.answers, answers) << what;
    EXPECT_EQ(talk.acknowledged, answers.size() - 1) << what;
}

void plug_in(PsxPadType type) {
    power_on();
    sio_set_pad_connected(0, true);
    sio_set_pad_type(0, type, 0x11, 0x22, 0x33, 0x44);
    sio_set_pad_state_slot(0, 0xFFFF & ~PAD_SELECT & ~PAD_CROSS);
    sio_set_pad_negcon(0, 0x55, 0x66, 0x77);
}

TEST(Port, InterruptsAfterEachByteButTheLast) {
    plug_in(PAD_DIGITAL);
    psx_write_half(CTRL, SELECTED);
    for (u8 byte : {0x01, 0x42, 0x00, 0x00}) {
        i_stat = 0;
        psx_write_byte(DATA, byte);
        EXPECT_EQ(cycles_to_interrupt(5000), 1258u);
    }
    i_stat = 0;
    psx_write_byte(DATA, 0);
    EXPECT_EQ(cycles_to_interrupt(5000), 5000u);
}

TEST(Port, QueuesOneByte) {
    plug_in(PAD_DIGITAL);
    psx_write_half(CTRL, SELECTED);
    psx_write_byte(DATA, 0x01);
    psx_write_byte(DATA, 0x42);
    psx_write_byte(DATA, 0x99); // the port has no room for this byte
    psx_advance_cycles(1088);
    EXPECT_EQ(psx_read_half(STAT), 7u) << "now there is";
    psx_advance_cycles(1088);
    EXPECT_EQ(psx_read_byte(DATA), 0x41u);
    EXPECT_EQ(sio_debug_stats().writes_dropped, 1u);
    psx_advance_cycles(170);
    const u32 expected[] = {0x285, 0x285, 0x205}; // the acknowledge level is seen by two reads
    for (u32 stat : expected) EXPECT_EQ(psx_read_half(STAT), stat);
    psx_write_half(CTRL, SELECTED | ACKNOWLEDGE);
    EXPECT_EQ(psx_read_half(STAT), 5u);
}

// --- Controllers ---

TEST(Pads, ReportButtonsAndSticks) {
    const struct {
        PsxPadType type;
        Bytes answers;
    } pads[] = {
        {PAD_DIGITAL, {0xFF, 0x41, 0x5A, 0xFE, 0xBF}},
        {PAD_ANALOG, {0xFF, 0x73, 0x5A, 0xFE, 0xBF, 0x33, 0x44, 0x11, 0x22}},
        {PAD_JOGCON, {0xFF, 0xE3, 0x5A, 0xFE, 0xBF, 0x91, 0xFF, 0x02, 0x00}},
        {PAD_NEGCON, {0xFF, 0x23, 0x5A, 0xFE, 0xBF, 0x11, 0x55, 0x66, 0x77}},
    };
    for (const auto& pad : pads) {
        plug_in(pad.type);
        expect_packet({1, 0x42, 0, 0, 0, 0, 0, 0, 0}, pad.answers, "in port 1");
        EXPECT_EQ(exchange({1}, 1).acknowledged, 0u) << "port 2 is empty";
    }
}

TEST(Pads, AnswerQuestionsInConfigurationMode) {
    const struct {
        const char* what;
        Bytes sent, analog, jogcon; // `analog` and `jogcon` are the answers after FF F3 5A
    } questions[] = {
        {"status", {1, 0x45, 0, 0, 0, 0, 0, 0, 0}, {3, 2, 1, 2, 1, 0}, {1, 2, 1, 1, 1, 0}},
        {"motor 0", {1, 0x46, 0, 0, 0, 0, 0, 0, 0}, {0, 0, 1, 2, 0, 10}, {0, 0, 1, 2, 0, 10}},
        {"motor 1", {1, 0x46, 0, 1, 0, 0, 0, 0, 0}, {0, 0, 1, 1, 1, 20}, {0, 0, 1, 1, 1, 20}},
        {"both motors", {1, 0x47, 0, 0, 0, 0, 0, 0, 0}, {0, 0, 2, 0, 1, 0}, {0, 0, 2, 0, 1, 0}},
        {"mode 1", {1, 0x4C, 0, 1, 0, 0, 0, 0, 0}, {0, 0, 0, 7, 0, 0}, {0, 0, 3, 0, 0, 0}},
        {"motor map", {1, 0x4D, 0, 0, 1, 9, 9, 9, 9}, {255, 255, 255, 255, 255, 255}, {255, 255, 255, 255, 255, 255}},
        {"new motor map", {1, 0x4D, 0, 0, 1, 9, 9, 9, 9}, {0, 1, 9, 9, 9, 9}, {0, 1, 9, 9, 9, 9}},
        {"leave", {1, 0x43, 0, 0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0}},
    };
    for (PsxPadType type : {PAD_ANALOG, PAD_JOGCON}) {
        plug_in(type);
        EXPECT_EQ(exchange({1, 0x45}).answers, (Bytes{0xFF, 0xFF})) << "not before it is in that mode";
        exchange({1, 0x43, 0, 1, 0, 0, 0, 0, 0});
        for (const auto& question : questions) {
            Bytes answers = {0xFF, 0xF3, 0x5A};
            const Bytes& own = type == PAD_ANALOG ? question.analog : question.jogcon;
            answers.insert(answers.end(), own.begin(), own.end());
            expect_packet(question.sent, answers, question.what);
        }
        EXPECT_EQ(exchange({1, 0x42}).answers.back(), type == PAD_ANALOG ? 0x73 : 0xE3);
    }
}

TEST(Pads, TurnTheirMotorsAsMapped) {
    plug_in(PAD_ANALOG);
    u8 small, large;
    exchange({1, 0x42, 0, 1, 200});
    EXPECT_EQ(sio_get_pad_rumble(0, &small, &large), 0) << "no motor is mapped yet";
    exchange({1, 0x43, 0, 1, 0, 0, 0, 0, 0});
    exchange({1, 0x4D, 0, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF});
    exchange({1, 0x43, 0, 0, 0, 0, 0, 0, 0});
    exchange({1, 0x42, 0, 1, 200});
    EXPECT_EQ(sio_get_pad_rumble(0, &small, &large), 200);
    EXPECT_EQ(small, 1);
    sio_set_pad_connected(0, false);
    EXPECT_EQ(sio_get_pad_rumble(0, &small, &large), 0);
}

TEST(Pads, ChangeTheirTypeOnlyWhenTheGameLetsThem) {
    auto id = [] { return exchange({1, 0x42}).answers.back(); };
    plug_in(PAD_DIGITAL);
    exchange({1, 0x43, 0, 1, 0});
    sio_request_pad_type(0, PAD_ANALOG);
    EXPECT_EQ(id(), 0xF3) << "waits for the end of configuration";
    exchange({1, 0x44, 0, 1, 3, 0, 0, 0, 0}); // analog, and locked
    exchange({1, 0x43, 0, 0, 0, 0, 0, 0, 0});
    EXPECT_EQ(id(), 0x73);
    sio_request_pad_type(0, PAD_DIGITAL);
    EXPECT_EQ(id(), 0x73) << "locked";
    sio_request_pad_type(0, PAD_NEGCON);
    EXPECT_EQ(id(), 0x23) << "another device was plugged in";
}

// --- Cards ---

struct Cards : testing::Test {
    TempFolder temporary;
    std::string folder = temporary.path;
    std::string file = folder + "/card1.mcd";

    void SetUp() override {
        power_on();
        const MemcardChoice only_first[] = {{nullptr, true}, {nullptr, false}};
        memcard_init_slots(folder.c_str(), only_first);
    }
};

TEST_F(Cards, ReturnFramesWithTheirChecksum) {
    const Bytes header = long_bytes(140, {0xFF, 8, 0x5A, 0x5D, 0, 0, 0x5C, 0x5D, 0, 0, 'M', 'C'}, 0, {0x0E, 0, 'G'});
    expect_packet(read_command(0), header, "the header");

    const Bytes no_frame = exchange(read_command(1024)).answers;
    EXPECT_EQ((Bytes{no_frame.begin() + 8, no_frame.begin() + 12}), (Bytes{4, 0, 0xFF, 0xFF}));
    EXPECT_EQ((Bytes{no_frame.end() - 2, no_frame.end()}), (Bytes{4, 0xFF}));

    expect_packet({0x81, 'S', 0, 0, 0, 0, 0, 0}, {0xFF, 0x08, 0x5A, 0x5D, 4, 0, 0, 0x80}, "about itself");
    EXPECT_EQ(exchange({0x81}, 1).acknowledged, 0u) << "no card in slot 2";
    EXPECT_EQ(exchange({0x81, 'X'}).acknowledged, 1u) << "no such command";
}

TEST_F(Cards, WriteFramesToTheirFile) {
    auto byte_in_file = [&](u32 frame) {
        std::vector<u8> content(CARD_BYTES);
        FILE* opened = fopen(file.c_str(), "rb");
        EXPECT_EQ(fread(content.data(), 1, content.size(), opened), content.size());
        fclose(opened);
        return content[frame * 128 + 127];
    };
    EXPECT_EQ(exchange(write_command(500, 0x42, 1)).answers.back(), 'N') << "wrong checksum";
    EXPECT_EQ(byte_in_file(500), 0xFF);
    EXPECT_EQ(exchange(write_command(1024, 0x42)).answers.back(), 0xFF) << "no such frame";

    expect_packet(write_command(500, 0x42), long_bytes(138, {0xFF, 0, 0x5A, 0x5D, 0, 1, 0xF4}, 0, {0x5C, 0x5D, 'G'}),
                  "frame 500");
    EXPECT_EQ(byte_in_file(500), 0x42);

    std::filesystem::rename(folder, folder + "_away");
    EXPECT_EQ(exchange(write_command(500, 0x43)).answers.back(), 'N') << "the file is gone";
    std::filesystem::rename(folder + "_away", folder);
    memcard_flush_all();
    EXPECT_EQ(byte_in_file(500), 0x42) << "what the game takes for unsaved came later";
}

TEST_F(Cards, AreExchangedWithADelayWhileTheGuestSaves) {
    exchange(write_command(500, 0x42));
    memcard_format_file(file.c_str());
    EXPECT_EQ(exchange({0x81}).acknowledged, 0u) << "else the new card would get the rest of the save";
    psx_advance_cycles(CYCLES_PER_SECOND);
    expect_packet({0x81, 'S', 0, 0, 0, 0, 0, 0}, {0xFF, 0x08, 0x5A, 0x5D, 4, 0, 0, 0x80}, "a new card");
}

TEST_F(Cards, ShowWhetherTheGuestIsSaving) {
    const auto save = [](int frames, u32 pause) {
        for (int i = 0; i < frames; i++) {
            psx_advance_cycles(pause);
            exchange(write_command(500, u8(i)));
        }
    };
    constexpr u32 SECOND = CYCLES_PER_SECOND, AT_ONCE = SECOND / 60;
    save(1, 0);
    psx_advance_cycles(2 * SECOND);
    EXPECT_TRUE(sio_guest_is_saving()) << "it may load something between two blocks";
    psx_advance_cycles(2 * SECOND);
    EXPECT_FALSE(sio_guest_is_saving());

    save(60, SECOND);
    save(3, AT_ONCE);
    EXPECT_TRUE(sio_guest_is_saving()) << "in the midst of one of many saves";
    psx_advance_cycles(SECOND / 10);
    EXPECT_FALSE(sio_guest_is_saving()) << "between two of them";
    save(60 * 60, AT_ONCE);
    EXPECT_FALSE(sio_guest_is_saving()) << "it never ends";
}

TEST_F(Cards, StartOverAfterBeingDeselected) {
    Bytes half = read_command(0);
    half.resize(50);
    EXPECT_EQ(exchange(half).acknowledged, 50u);
    EXPECT_FALSE(sio_card_protocol_active());
    EXPECT_EQ(exchange(read_command(0)).answers.back(), 'G');
}

TEST_F(Cards, CanBeTraced) {
    ASSERT_TRUE(sio_debug_arm(true));
    exchange(read_command(3));
    const CardTransaction* record = sio_debug_rings().transactions.get(0);
    ASSERT_TRUE(record);
    EXPECT_EQ(record->end, CARD_END_COMPLETE);
    EXPECT_EQ(record->bytes, 140);
    EXPECT_EQ(record->sector, 3);
    EXPECT_EQ(record->acknowledges, 139);
    EXPECT_EQ(sio_debug_rings().bytes.total(), 140u);
    EXPECT_EQ(sio_debug_rings().irqs.total(), 139u);

    psx_write_half(CTRL, SELECTED);
    psx_write_byte(DATA, 0x81);
    psx_advance_cycles(2000);
    psx_write_half(CTRL, SELECTED | SECOND_PORT);
    record = sio_debug_rings().transactions.get(1);
    ASSERT_TRUE(record);
    EXPECT_EQ(record->end, CARD_END_OTHER_PORT);
    sio_debug_arm(false);
}

} // namespace
