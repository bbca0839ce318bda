// Tests guest code that decides what is off the screen, while the picture is wider than the console's.
#include "runtime/core/cycles.h"
#include "runtime/gpu/gpu.h"
#include "runtime/hooks/sites.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/columns.h"
#include "runtime/widescreen/cull.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/views.h"
#include "runtime/widescreen/widescreen.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

namespace {
using namespace mips;

enum : u32 { CODE = 0x80010000, CALLER = 0x80011000 };
constexpr u32 slti(u32 rt, u32 rs, u32 value) { return 10u << 26 | rs << 21 | rt << 16 | value; }
constexpr u32 bltz(u32 rs, u32 words) { return 1u << 26 | rs << 21 | words; }

// Sets v0 to 1 if a0 is on the screen. Also checks a height, as such code usually does.
const u32 PROGRAM[] = {
    bltz(A0, 4),        // 0
    addiu(V0, ZERO, 0), // 1: in the delay slot
    slti(V0, A0, 320),  // 2
    slti(T0, A1, 240),  // 3
    NOP,
    jr(RA),
    NOP,
};

struct CullSites : testing::Test {
    CPUState* cpu = power_on();

    CullSites() {
        gpu_ws_set_full_2d(1);
        gpu_write_gp1(0x08000001); // 320 pixels, so 53 more on each side
        for (u32 n = 0; n < std::size(PROGRAM); n++) psx_host_write_word(CODE + 4 * n, PROGRAM[n]);
        place(CALLER, {3u << 26 | (CODE >> 2 & 0x3FFFFFF), NOP, jr(ZERO), NOP});
        sees(0); // fills the instruction cache
    }
    ~CullSites() override {
        gpu_ws_set_auto_hooks(0, 0);
        gpu_ws_set_explicit_cull_sites(nullptr, 0, nullptr, 0, nullptr, 0);
        gpu_ws_set_branch_cull_sites(nullptr, 0, nullptr, 0, nullptr, 0);
        gpu_ws_configure(4, 3, 0, 0, WS_OFF);
        ws_find_culls();
    }
    u64 cycles = 0;
    bool sees(i32 x) {
        cpu->gpr[A0] = u32(x);
        const u64 began = psx_cycle_count;
        run_from(cpu, CALLER);
        cycles = psx_cycle_count - began;
        return cpu->gpr[V0];
    }
};

TEST_F(CullSites, SeeFartherOnlyOnAWiderScreen) {
    const u32 right = CODE + 8, left = CODE;
    gpu_ws_set_explicit_cull_sites(nullptr, 0, &right, 1, nullptr, 0);
    gpu_ws_set_branch_cull_sites(&left, 1, nullptr, 0, nullptr, 0);
    EXPECT_FALSE(g_sites_armed);
    EXPECT_FALSE(sees(320));
    EXPECT_FALSE(sees(-1));
    const u64 usual = cycles;
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    EXPECT_TRUE(sees(372));
    EXPECT_FALSE(sees(373));
    EXPECT_TRUE(sees(-53));
    EXPECT_FALSE(sees(-54));
    EXPECT_EQ(cycles, usual);
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
    EXPECT_FALSE(g_sites_armed);
    EXPECT_FALSE(sees(320));
}

TEST_F(CullSites, AreFoundAutomatically) {
    const u32 height = 240;
    gpu_ws_set_cull_imms(nullptr, 0, &height, 1);
    gpu_ws_set_auto_hooks(1, 0);
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    EXPECT_FALSE(sees(330));
    for (int frame = 0; frame < 16; frame++) ws_find_culls();
    EXPECT_TRUE(sees(330));
    psx_host_write_word(CODE + 8, addiu(V0, ZERO, 0)); // another overlay replaces the code
    ws_find_culls();
    EXPECT_FALSE(g_sites_armed);
}

TEST_F(CullSites, SpriteFunctionsMarkTheHud) {
    enum : u32 { ANCHOR = 0x80012000, NODE = 0x80013000, SPRITE_16 = 0x78FFFFFF };
    const u32 function = CODE;
    gpu_ws_set_sprite_functions(&function, 1);
    gpu_ws_configure(16, 9, ANCHOR, 0, WS_RATIO);
    gpu_write_gp0(0xE4000000 | 239 << 10 | 319);
    const auto is_squeezed = [] {
        gpu_set_gp0_source(NODE + 4);
        gpu_write_gp0(SPRITE_16);
        gpu_write_gp0(40);
        return gr_vram_read(30, 0) != 0; // the sprite moves from x = 40 toward the anchor at 0
    };
    EXPECT_FALSE(is_squeezed());
    sees(NODE);
    EXPECT_TRUE(is_squeezed());
    gpu_ws_set_sprite_functions(nullptr, 0);
}

TEST_F(CullSites, BackgroundsGetMoreColumnsWithinTheGamesOwnLimits) {
    constexpr u32 andi = 12u << 26, FIRST = CODE, CAP = CODE + 4;
    place(CODE, {andi | A0 << 21 | V0 << 16 | 31, slti(V1, A1, 100), jr(RA), NOP});
    Bg2dSites sites = {};
    sites.startcol = FIRST;
    sites.cap = CAP;
    gpu_ws_bg2d_set_sites(sites);
    Bg2dLayout ring;
    ring.ring_cols = 32;
    ring.layer_count = 0; // the test fills no columns
    ring.packet_cap = 200;
    gpu_ws_bg2d_configure(ring);
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    const auto has_room = [&](u32 packets) {
        cpu->gpr[A1] = packets;
        sees(2 * 32 + 1);
        return cpu->gpr[V1] != 0;
    };
    EXPECT_TRUE(has_room(199));
    EXPECT_FALSE(has_room(200));
    EXPECT_EQ(cpu->gpr[V0], 29u) << "4 columns before column 1";
    gpu_ws_set_full_2d(0); // a 4:3 scene
    EXPECT_TRUE(has_room(99));
    EXPECT_FALSE(has_room(100));
    EXPECT_EQ(cpu->gpr[V0], 1u);
    gpu_ws_bg2d_set_sites({});
    gpu_ws_bg2d_configure({});
}

// In a match, each player sees only their own half. The players' machines must still store the same positions.
TEST_F(CullSites, BackdropsFillBothPlayersHalves) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_write_gp1(0x03000000); // the display is on
    for (const int slot : {0, 1}) {
        gpu_ws_set_netplay_local_viewport(1, slot);
        for (const u32 left : {0u, 160u}) {
            gpu_write_gp0(0xE3000000 | left);
            gpu_write_gp0(0xE4000000 | 239 << 10 | (left + 159));
        }
        ws_vblank();
        for (const u32 offset : {160, 0}) { // positions begin at the half's own edge, or at that of the whole screen
            gpu_write_gp0(0xE5000000 | offset);
            EXPECT_EQ(psx_ws_backdrop_x(0), -133) << slot;
            EXPECT_EQ(psx_ws_backdrop_x(160), 293) << slot;
        }
    }
    gpu_ws_set_netplay_local_viewport(0, 0);
}

} // namespace
