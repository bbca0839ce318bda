// Tests a session without a network. Two machines take turns in this process, and each gets the other's input late. It
// continues with a guess, and reruns frames if the guess was wrong.
#include "tests/state_rig.h"

#include "runtime/frame/frame.h"
#include "runtime/frame/pause.h"
#include "runtime/host/session.h"
#include "runtime/menu/slots_input.h"
#include "runtime/mods/controllers.h"
#include "runtime/netplay/digest.h"
#include "runtime/netplay/netplay.h"
#include "runtime/netplay/session.h"
#include "runtime/reports/quit.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>
#include <map>

namespace {

constexpr u32 LAST_TICK = 40, TURN = 5, DELAY = 2;

struct Machine {
    int slot = 0;
    StateBytes state; // saved while the other machine has its turn
    u32 tick = 0, newest = 0, turn_ends = 0;
    // This machine's pads, and those received from the other one so far, by the tick in which they apply.
    std::map<u32, PsxNetPad> own, others;
    std::map<u32, PsxNetPad> used;   // the other player's pads as this machine used them, perhaps guessed
    std::map<u32, StateBytes> saved; // states at the beginning of each tick
    int went_back = 0;
    bool admitted = false;

    PsxNetPad others_pad(u32 at) const {
        const auto after = others.upper_bound(at);
        return after == others.begin() ? PsxNetPad() : std::prev(after)->second; // buttons stay as they were
    }
    void put_pads() {
        const PsxNetPad mine = own.contains(tick) ? own[tick] : PsxNetPad(), theirs = used[tick] = others_pad(tick);
        psx_pad_apply_to_sio(slot, &mine);
        psx_pad_apply_to_sio(!slot, &theirs);
    }
};
Machine s_machines[2];
Machine* s_now;

// Reads the pads, because the busy guest doesn't, and lets them change the guest's memory and sound.
void read_pads() {
    constexpr u32 SEEN = 0x80000200;
    for (int port = 0; port < 2; port++) {
        const u32 buttons = u32(sio_get_pad_buttons_slot(port));
        psx_write_word(SEEN, psx_read_word(SEEN) * 31 + buttons);
        psx_write_half(0x1F801C04 + 16 * u32(port), u16(buttons >> 3)); // a voice's pitch
    }
}

int push_buttons(PSXModControllerState* state) {
    const u32 held = s_now->slot ? s_now->tick / 3 : s_now->tick / 7;
    state->buttons = 0xFFFF & ~(held * (s_now->slot ? 0x1021 : 0x4205));
    state->analog = 0;
    return 1;
}

void poll_snap(CPUState* cpu, u32 pc) {
    Machine& m = *s_now;
    if (!std::exchange(m.admitted, false)) return;
    cpu->pc = pc;
    m.saved[m.tick] = busy::save(cpu);
    if (m.saved.size() > 3 * TURN) m.saved.erase(m.saved.begin());
    for (u32 tick = m.saved.begin()->first; tick <= m.tick; tick++) {
        if (m.used[tick].buttons == m.others_pad(tick).buttons) continue;
        m.went_back++;
        ASSERT_TRUE(busy::load(cpu, m.saved[tick]));
        m.tick = tick;
        m.put_pads();
        read_pads();
        psx_scheduler_resume_at(cpu->pc);
    }
    if (m.tick >= m.turn_ends) psx_stop_guest();
    read_pads();
}

void attach_layer() {
    g_netplay_layer = {};
    g_netplay_layer.start = [](const PsxNetplayConfig*) { return 0; };
    g_netplay_layer.is_running = [] { return 1; };
    g_netplay_layer.is_resimulating = [] { return int(s_now->tick < s_now->newest); };
    g_netplay_layer.needs_local_sample = [] { return int(s_now->tick + 1 > s_now->newest); };
    g_netplay_layer.stage_local = [](const PsxNetPad* pad) { s_now->own[s_now->tick + 1 + DELAY] = *pad; };
    g_netplay_layer.poll_admit = [] {
        s_now->newest = std::max(s_now->newest, ++s_now->tick);
        s_now->put_pads();
        return int(s_now->admitted = true);
    };
    g_netplay_layer.poll_snap = poll_snap;
}

class Session : public testing::Test {
protected:
    CPUState* cpu = busy::power_on();
    Session() {
        g_headless = true;
        attach_layer();
        psx_mod_set_controller_source(0, push_buttons);
        gpu_set_vblank_callback(sdl_vblank_present);
        const PsxNetplayConfig config;
        EXPECT_EQ(psx_netplay_start(&config), 0);
    }
    ~Session() override {
        psx_netplay_shutdown();
        gpu_set_vblank_callback(nullptr);
        psx_mod_set_controller_source(0, nullptr);
        g_netplay_layer = {};
    }

    u32 digest_of(const Machine& m) {
        EXPECT_TRUE(busy::load(cpu, m.saved.at(LAST_TICK)));
        return netplay_digest(cpu);
    }
    void take_turn(Machine& m) {
        s_now = &m;
        ASSERT_TRUE(busy::load(cpu, m.state));
        m.others = s_machines[!m.slot].own; // what the other has sent so far
        m.turn_ends = std::min(m.tick + TURN, LAST_TICK);
        if (m.tick) {
            m.put_pads();
            read_pads();
        }
        psx_scheduler_resume_at(cpu->pc);
        psx_scheduler_run(cpu);
        m.state = busy::save(cpu);
    }
};

TEST_F(Session, BothMachinesEndInTheSameState) {
    s_machines[1].slot = 1;
    for (Machine& m : s_machines) m.state = busy::first_state();
    while (s_machines[1].tick < LAST_TICK)
        for (Machine& m : s_machines) take_turn(m);
    const u32 guessed = digest_of(s_machines[0]);
    take_turn(s_machines[0]); // with what the other sent last
    EXPECT_GT(s_machines[0].went_back, 1);
    EXPECT_NE(digest_of(s_machines[0]), guessed);
    EXPECT_EQ(digest_of(s_machines[0]), digest_of(s_machines[1]));
}

// Whether a picture is shown wide depends on the previous ones. A machine that runs frames again must come to the same result.
TEST_F(Session, RepeatedFramesKeepTheirShape) {
    gpu_ws_configure(16, 9, 0, 0, WS_RATIO);
    gpu_ws_set_gte_game_mode(1);
    psx_ws_note_gte_project(3);
    g_frame_count += 40;
    const StateBytes state = busy::save(cpu);
    std::string seen[2];
    for (std::string& run : seen) {
        for (int frame = 0; frame < 10; frame++, g_frame_count++) run += gpu_ws_present_native_43() ? '4' : 'w';
        ASSERT_TRUE(busy::load(cpu, state));
    }
    EXPECT_EQ(seen[0], "wwwwww4444");
    EXPECT_EQ(seen[1], seen[0]);
    gpu_ws_set_gte_game_mode(0);
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
}

// While another player's input is missing, the window shows the last picture and still reacts to keys.
TEST(SessionInAWindow, CanBeLeftWhileItWaits) {
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    CPUState* cpu = busy::power_on();
    ASSERT_TRUE(busy::load(cpu, busy::first_state()));
    ASSERT_TRUE(session_start(SessionOptions()));
    static int s_ended, s_opened;
    psx_host_set_input_sink([](const void*, void*) { return ++s_opened; }, nullptr);
    g_netplay_layer.start = [](const PsxNetplayConfig*) { return 0; };
    g_netplay_layer.shutdown = [] { s_ended++; };
    g_netplay_layer.is_host = [] { return 1; };
    g_netplay_layer.poll_admit = [] {
        SDL_Event escape = {};
        escape.type = SDL_EVENT_KEY_DOWN;
        escape.key.key = SDLK_ESCAPE;
        SDL_PushEvent(&escape);
        return 0;
    };
    PsxNetplayConfig config;
    config.via_lobby = 1;
    ASSERT_EQ(psx_netplay_start(&config), 0);
    slots_open(0, false);
    EXPECT_TRUE(host_pause_loops());
    EXPECT_TRUE(slots_are_open()) << "the game goes on meanwhile";
    psx_scheduler_resume_at(cpu->pc);
    psx_scheduler_run(cpu);
    EXPECT_GT(s_opened, 0) << "at first Escape is the menu's";
    EXPECT_FALSE(slots_are_open()) << "an open menu gets it first";
    EXPECT_EQ(s_ended, 1);
    EXPECT_FALSE(psx_netplay_active());
    EXPECT_EQ(session_next(), AFTER_SESSION_LAUNCHER);
    session_end();
    psx_host_set_input_sink(nullptr, nullptr);
    g_netplay_layer = {};
}

} // namespace
