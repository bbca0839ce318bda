// Tests controllers that mods provide, and how they change the player's input.
#include "runtime/devices/sio/pads.h"
#include "runtime/input/pad_resolve.h"
#include "runtime/input/players.h"
#include "runtime/mods/controllers.h"
#include "runtime/mods/mouse_look.h"

#include <gtest/gtest.h>

namespace {

PSXModControllerState s_state;
int s_calls;

int give_state(PSXModControllerState* state) {
    s_calls++;
    *state = s_state;
    return 1;
}

struct ModControllersTest : testing::Test {
    PsxNetPad pad;

    ModControllersTest() {
        set_player_device(g_players[0], "none", PLAYER_ANALOG);
        s_state = {};
        s_calls = 0;
    }
    ~ModControllersTest() override {
        mod_controllers_reset();
        for (int i = 0; i < 2; i++) look(); // after two frames without a controller, all buttons are released
    }
    bool look() {
        mod_controller_source_begin_frame();
        return pad_ext_resolve(0, false, &pad);
    }
};

TEST_F(ModControllersTest, SourcesAreReadOncePerFrameAndReleased) {
    EXPECT_FALSE(look());
    ASSERT_TRUE(psx_mod_set_controller_source(0, give_state));
    s_state.buttons = u16(~PAD_CROSS);
    s_state.lx = 3;
    EXPECT_TRUE(look());
    EXPECT_TRUE(pad_ext_resolve(0, false, &pad));
    EXPECT_EQ(s_calls, 1);
    EXPECT_EQ(pad.buttons, u16(~PAD_CROSS));
    EXPECT_EQ(pad.axis[0], 3);
    EXPECT_TRUE(sio_get_pad_connected(0));

    s_state.analog = 0; // the sticks are ignored
    EXPECT_TRUE(look());
    EXPECT_EQ(pad.type, PAD_DIGITAL);
    EXPECT_EQ(pad.axis[0], 0x80);

    s_state.struct_size = 24;
    EXPECT_TRUE(look());
    EXPECT_EQ(pad.buttons, PAD_NO_BUTTONS) << "another version's record";

    psx_mod_set_controller_source(0, nullptr);
    EXPECT_TRUE(look());
    EXPECT_EQ(pad.buttons, PAD_NO_BUTTONS);
    EXPECT_FALSE(look());
}

int turn_into_negcon(const PSXModPadFrame* in, PSXModPadOutput* out, const PSXModPadTransform*, u32) {
    out->type = PAD_NEGCON;
    out->buttons = in->buttons;
    out->lx = 255;
    out->negcon[0] = 10, out->negcon[1] = 20, out->negcon[2] = 30;
    return 1;
}

TEST_F(ModControllersTest, TransformsMayOnlyGiveTheirAllowedTypes) {
    PSXModPadTransform transform = {
        .allowed_types = 1 << PAD_NEGCON, .initial_type = PAD_ANALOG, .transform = turn_into_negcon};
    EXPECT_FALSE(psx_mod_set_pad_transform(0, &transform)) << "it may not begin as that";
    transform.initial_type = PAD_NEGCON;
    ASSERT_TRUE(psx_mod_set_pad_transform(0, &transform));
    EXPECT_EQ(mod_pad_transform_initial_type(0), u32(PAD_NEGCON));
    EXPECT_EQ(mod_pad_transform_initial_type(1), ~0u);
    psx_mod_set_controller_source(0, give_state);
    EXPECT_TRUE(look());
    const u8 twist_l_i_ii[] = {255, 30, 10, 20};
    EXPECT_EQ(pad.type, PAD_NEGCON);
    EXPECT_TRUE(std::equal(pad.axis, pad.axis + 4, twist_l_i_ii));

    transform.allowed_types = 1 << PAD_ANALOG;
    transform.initial_type = PAD_ANALOG;
    ASSERT_TRUE(psx_mod_set_pad_transform(0, &transform));
    s_state.buttons = 0;
    EXPECT_TRUE(look());
    EXPECT_EQ(pad.type, PAD_ANALOG);
    EXPECT_EQ(pad.buttons, PAD_NO_BUTTONS);
}

// --- Mouse look ---

TEST(MouseLook, KeepsFractionsAndClampsLargeMoves) {
    HlvMouseLook look;
    hlv_look_init(&look, 500, false, 2);
    EXPECT_EQ(look.sensitivity, 200);
    hlv_look_set(&look, 0, true);
    EXPECT_EQ(look.sensitivity, 1);
    hlv_look_motion(&look, 0.0005, 1);
    EXPECT_EQ(hlv_look_take_aim_x(&look), 0); // 0.512 of a step
    hlv_look_motion(&look, 0.0005, 0);
    EXPECT_EQ(hlv_look_take_yaw(&look), 1);
    EXPECT_EQ(hlv_look_take_aim_y(&look), 0) << "without free look only aiming goes up and down";

    hlv_look_set_free_look(&look, true);
    hlv_look_motion(&look, 1e9, 1);
    EXPECT_EQ(hlv_look_take_yaw(&look), 0x8000000);
    EXPECT_EQ(hlv_look_take_yaw(&look), 0);
    hlv_look_motion(&look, 0, 1);
    EXPECT_EQ(hlv_look_take_aim_y(&look), -2048) << "upside down; what was there before the direction is gone";
}

} // namespace
