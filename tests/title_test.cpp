// Tests the built-in title as a player starts it. The kernel boots its disc, the film begins, and START leads to the title
// screen and on to the river.
#include "runtime/diagnostics/guest_tty.h"
#include "runtime/render/backend.h"
#include "tests/program_rig.h"
#include "tests/state_rig.h"
#include "tools/make_disc/pack_folder.h"
#include "tools/make_disc/wav.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

namespace {

std::string play(const std::string& image, const char* pad, const char* seconds, std::vector<std::string> more = {}) {
    enum { RUN_TIMEOUT_MS = 600000 };
    ProcessStart start;
    start.arguments = {"bin/run_exe", "--disc", image, "--pad", pad, "--seconds", seconds, "--report"};
    start.arguments.insert(start.arguments.end(), more.begin(), more.end());
    start.errors = ProcessOutput::inherited;
    return process_run(start, RUN_TIMEOUT_MS).output;
}

TEST(Title, RunsTheSameFromEveryKindOfImage) {
    TempFolder out;
    const std::string iso = out.path / "title.iso", chd = out.path / "title.chd";
    std::vector<std::string> warnings;
    const Disc disc = pack_folder("title/disc", warnings);
    write_iso(disc, iso);
    write_chd(disc, chd);
    const std::string first = play("title/title.cue", SAIL, "9");
    EXPECT_NE(first.find("\nriver\ncycles="), std::string::npos) << first; // the output ends with a digest of the machine
    EXPECT_EQ(play("title/title.cue", SAIL, "9"), first);
    EXPECT_EQ(play(iso, SAIL, "9"), first);
    EXPECT_EQ(play(chd, SAIL, "9"), first);
}

double loudness(const std::vector<i16>& samples, size_t count) {
    double power = 0;
    for (size_t i = samples.size() - count; i < samples.size(); i++) power += double(samples[i]) * samples[i];
    return std::sqrt(power / double(count));
}

TEST(Title, DemoHasNoLatePicturesAndAllInstruments) {
    TempFolder out;
    const std::string wav = out.path / "title.wav";
    const std::string shown = play("title/title.cue", "0:", "70", {"--wav", wav});
    EXPECT_NE(shown.find("film\nfilm: 196 pictures\ntitle\n0 late pictures\ndemo\n"), std::string::npos) << shown;
    // The demo makes no mistakes, so all voices sing, with a loudness of about 3900. A few voices alone would only reach 1900.
    constexpr size_t TEN_SECONDS = 10 * 44100 * 2;
    const std::vector<i16> sound = read_wav(wav).samples;
    ASSERT_GT(sound.size(), TEN_SECONDS);
    EXPECT_GT(loudness(sound, TEN_SECONDS), 2800);
}

// Vertices reach the GPU through guest code that copies them to the scratchpad and into drawing lists.
TEST(Title, RiverIsDrawnPrecisely) {
    const std::string shown = play("title/title.cue", SAIL, "20", {"--precise"});
    double precise = 0, in_part = 0, in_perspective = 0;
    const size_t report = shown.find("precise: ");
    ASSERT_NE(report, std::string::npos) << shown;
    sscanf(shown.c_str() + report, "precise: %lf%% of %*u triangles, %lf%% in part; %lf%%", &precise, &in_part,
           &in_perspective);
    EXPECT_GT(precise, 95);
    EXPECT_GT(in_perspective, 90);
    EXPECT_EQ(play("title/title.cue", SAIL, "20", {"--precise", "--interpret"}), shown);
}

TEST(Title, IsDeterministicInWidescreen) {
    for (const char* mode : {"ratio", "native"}) {
        const std::string shown = play("title/title.cue", SAIL, "9", {"--wide", mode, "--self-check"});
        EXPECT_NE(shown.find(", 0 different"), std::string::npos) << mode << '\n' << shown;
    }
}

// The logbook as it is stored on a card, in the fifth frame of the first file.
struct Logbook {
    enum { PLACE = 0x2000 + 4 * 128 };
    u32 sign, sum, score;
    u16 notes, lamps, longest, voyages;

    explicit Logbook(const StateBytes& card) { memcpy(this, &card.at(PLACE), sizeof *this); }
    void write(StateBytes& card) {
        sum = sign;
        for (const u8* at = (const u8*)&score; at < (const u8*)(this + 1); at++) sum = sum * 31 + *at;
        memcpy(&card.at(PLACE), this, sizeof *this);
    }
};

// The game that ends may not know the card's records, for example after loading a state or exchanging the card.
TEST(Title, KeepsTheRecordsOfAnotherCard) {
    const TempFolder folder;
    const std::string state = folder.path / "state.pst", path = folder.path / "card.mcd";
    play("title/title.cue", SAIL, "62", {"--card1", path, "--save", state}); // nobody steers, so the last flame soon goes out
    const auto lose = [&] {
        const std::string shown = play("title/title.cue", "0:", "13", {"--card1", path, "--load", state});
        EXPECT_NE(shown.find("adrift"), std::string::npos) << shown;
        return busy::read(path);
    };
    StateBytes card = lose();
    Logbook logbook(card);
    const u16 notes = logbook.notes;
    EXPECT_GT(logbook.score, 0u);
    EXPECT_GT(notes, 0);
    logbook.score = 90000;
    logbook.notes = 1;
    logbook.voyages = 7;
    logbook.write(card);
    write_file_atomic(path, card.data(), card.size());
    logbook = Logbook(lose());
    EXPECT_EQ(logbook.score, 90000u);
    EXPECT_EQ(logbook.notes, notes);
    EXPECT_EQ(logbook.voyages, 7);
}

std::string console_text() {
    char text[256] = "";
    psx_guest_tty_snapshot((u8*)text, sizeof text - 1, nullptr);
    return text;
}

TEST(Title, WritesTheLogbookToANewlyInsertedCard) {
    const TempFolder folder;
    const std::string state = folder.path / "state.pst", first = folder.path / "first.mcd";
    play("title/title.cue", SAIL, "62", {"--save", state});
    const auto insert = [](const std::string& card) {
        const MemcardChoice cards[CARD_SLOTS] = {{card.c_str(), true}, {nullptr, false}};
        memcard_init_slots(nullptr, cards);
    };
    CPUState* cpu = machine_init("guest/openbios.bin", nullptr);
    cdrom_init("title/title.cue");
    insert(first);
    ASSERT_TRUE(busy::load(cpu, busy::read(state)));
    const auto run = [cpu](int frames) { busy::run_to_frame(cpu, interrupts_vblank_count() + u64(frames)); };
    const auto has_logbook = [](const std::string& card) {
        enum { SIGN = 0x59444445 };
        memcard_flush_all();
        return Logbook(busy::read(card)).sign == SIGN;
    };
    while (!console_text().ends_with("adrift\n")) run(1);
    for (int frame = 0; frame < 100 && !has_logbook(first); frame++) {
        const StateBytes now = busy::save(cpu);
        const std::string card = folder.path / (std::to_string(frame) + ".mcd");
        insert(card);
        ASSERT_TRUE(busy::load(cpu, now));
        run(100);
        EXPECT_TRUE(has_logbook(card)) << frame;
        insert(first);
        ASSERT_TRUE(busy::load(cpu, now));
        run(1);
    }
}

// Runs the game until frame `end`. The disc is taken out and put back at the frames in `taken_out`.
std::string console_text_of(const std::string& image, std::vector<u64> taken_out, u64 end) {
    CPUState* cpu = machine_init("guest/openbios.bin", nullptr);
    cdrom_init(image.c_str());
    for (const u64 frame : taken_out) {
        busy::run_to_frame(cpu, frame);
        debug_force_cd_reinsert();
    }
    busy::run_to_frame(cpu, end);
    return console_text();
}

TEST(Title, WaitsForADiscThatIsRemoved) {
    for (const u64 frame : {20, 40, 55}) // while the kernel loads the program, or the program loads its files
        EXPECT_EQ(console_text_of("title/title.cue", {frame}, frame + 300), "film\n") << frame;
    // The film reports the missing disc after a while, and still plays in full.
    EXPECT_EQ(console_text_of("title/title.cue", {100, 400, 500}, 1500),
              "film\ncannot read INTRO.STR\nfilm: 196 pictures\ntitle\n");
}

TEST(Title, ReportsProblemsWithItsFirstFile) {
    enum { ROOM = 0xC0000, LETTERS_TOP = 112, LETTERS_BOTTOM = 126 };
    const TempFolder folder;
    const std::string files = folder.path / "files", image = folder.path / "disc.cue";
    std::filesystem::create_directory(files);
    std::filesystem::copy("title/disc/SLZZ_090.17", files);
    std::ofstream(files + "/disc.layout") << "boot SLZZ_090.17\n";
    int ink_before = 0;
    for (const char* text : {"cannot read PICTURES.BIN\n", "cannot read PICTURES.BIN: too large\n"}) {
        std::vector<std::string> warnings;
        write_cue(pack_folder(files, warnings), image);
        EXPECT_EQ(console_text_of(image, {}, 200), text);
        int ink = 0;
        for (int y = LETTERS_TOP; y < LETTERS_BOTTOM; y++)
            for (int x = 0; x < 320; x++) ink += gr_vram_read(x, y) != 0;
        EXPECT_GT(ink, ink_before + 300) << text;
        ink_before = ink;
        const std::vector<u8> pictures(ROOM + 1);
        write_file_atomic(files + "/PICTURES.BIN", pictures.data(), pictures.size());
    }
}

} // namespace
