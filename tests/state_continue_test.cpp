// Tests that a state contains the whole machine. No matter when it was taken, the guest continues as if nothing had happened.
#include "tests/program_rig.h"
#include "tests/state_rig.h"

#include "platform/process.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/state/sections.h"

#include <gtest/gtest.h>

namespace {

// Returns the checksums of all sections by name, so that a difference shows where it is.
std::map<std::string, u32> sections_of(const StateBytes& state) {
    std::map<std::string, u32> sums;
    ByteReader in(state.data(), state.size());
    in.take(36);
    while (in.remaining()) {
        const u32 tag = in.get_u32();
        in.get_u32();
        const size_t size = in.get_u64();
        const u8* data = in.take(size);
        for (const StateSection& section : state_sections())
            if (section.tag == tag) sums[section.name] = crc32_compute(data, size);
    }
    return sums;
}

std::vector<i16> s_sound;
void listen(i16* frames, int count) { s_sound.insert(s_sound.end(), frames, frames + 2 * count); }

// --- In one process, at any time within a frame ---

std::vector<StateBytes> s_states, s_cards;
std::vector<size_t> s_sound_before;
int s_polls;
void take_states(CPUState* cpu, u32 pc) {
    constexpr int EVERY = 60013;
    if (s_polls < 0) return;
    psx_poll_soon(); // polls at every block end, so that states are taken anywhere within a frame
    if (++s_polls % EVERY) return;
    CPUState now = *cpu;
    now.pc = pc;
    s_states.push_back(busy::save(&now));
    memcard_export_raw(0, s_cards.emplace_back(CARD_BYTES).data());
    s_sound_before.push_back(s_sound.size());
}

TEST(State, ContinuesFromWhereverItWasTaken) {
    constexpr int FRAMES = 45;
    psx_poll_add(take_states);
    spu_set_pcm_overlay(listen);
    CPUState* cpu = busy::power_on();
    ASSERT_TRUE(busy::load(cpu, busy::first_state()));
    const u64 end = interrupts_vblank_count() + FRAMES;
    busy::run_to_frame(cpu, end);
    s_polls = -1;
    const std::map<std::string, u32> expected = sections_of(busy::save(cpu));
    const std::vector<i16> sound = s_sound;
    ASSERT_GT(s_states.size(), 15u);

    int in_card_exchange = 0;
    for (size_t i = 0; i < s_states.size(); i++) {
        cpu = busy::power_on();
        memcard_import_raw(0, s_cards[i].data()); // the guest would notice another card
        s_sound.clear();
        ASSERT_TRUE(busy::load(cpu, s_states[i]));
        in_card_exchange += sio_card_protocol_active();
        busy::run_to_frame(cpu, end);
        EXPECT_EQ(sections_of(busy::save(cpu)), expected) << "state " << i;
        EXPECT_EQ(s_sound, std::vector<i16>(sound.begin() + i64(s_sound_before[i]), sound.end())) << "state " << i;
    }
    EXPECT_GT(in_card_exchange, 0);
}

// --- In another process ---

struct GuestRun {
    std::string report; // the cycle counter and a digest of the machine
    std::string sound;
};

// Runs the same guest as above, with a new card or with the one that the previous run left.
GuestRun run(const TempFolder& folder, std::vector<std::string> arguments) {
    const std::string wav = folder.path / "sound.wav", card = folder.path / "card.mcd";
    arguments.insert(arguments.begin(), "bin/run_exe");
    arguments.insert(arguments.end(), {"--disc", "guest/test_disc.iso", "--card1", card, "--wav", wav, "--report"});
    ProcessStart start;
    start.arguments = arguments;
    start.errors = ProcessOutput::inherited;
    GuestRun result = {process_run(start, 600000).output, {}};
    std::string error;
    EXPECT_EQ(read_text_file(wav, result.sound, 1 << 24, &error), FileRead::ok) << error;
    result.sound.erase(0, 44); // the header
    return result;
}

TEST(State, ContinuesInAnotherProcess) {
    const char program[] = "guest/test_busy.exe";
    const TempFolder whole, parts;
    const std::string state = parts.path / "state.pst";
    const GuestRun expected = run(whole, {program, "--seconds", "1.5"});
    const GuestRun first = run(parts, {program, "--seconds", "0.5", "--save", state});
    const StateBytes card = busy::read(parts.path / "card.mcd");
    const std::vector<std::vector<std::string>> ways = {{}, {program}, {"--interpret"}};
    for (std::vector<std::string> way : ways) {
        write_file_atomic(parts.path / "card.mcd", card.data(), card.size());
        way.insert(way.end(), {"--load", state, "--seconds", "1"});
        const GuestRun second = run(parts, way);
        EXPECT_EQ(second.report, expected.report);
        EXPECT_TRUE(first.sound + second.sound == expected.sound);
    }
}

// Starts psxtovel itself, which finds the title beside it.
TEST(State, ContinuesFromASlotAtStart) {
    const TempFolder folder;
    const std::string slot = folder.path / "savestates/openbios/state_80010000_slot03.pst";
    std::filesystem::create_directories(std::filesystem::path(slot).parent_path());
    ProcessStart start;
    start.arguments = {"bin/run_exe", "--disc", "title/title.cue", "--seconds", "5", "--save", slot};
    process_run(start, 600000);

    start.arguments = {"bin/psxtovel", "--headless", "--memcard-dir", folder.path};
    start.environment = {"PSX_LOAD_SLOT=3"};
    Process program;
    ASSERT_TRUE(program.start(start));
    EXPECT_NE(output_until(program, "savestate: LOADED slot 3"), "");
    program.kill();
}

} // namespace
