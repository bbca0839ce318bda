// Tests messages for players who may only have a gamepad.
#include "runtime/window/message_screen.h"
#include "tests/display_rig.h"
#include "tests/virtual_gamepad.h"

#include <atomic>
#include <thread>

TEST(MessageScreen, IsClosedWithAGamepad) {
    const std::string text = "A folder: /" + std::string(200, 'x') + "\n\nA text.";
    EXPECT_FALSE(message_screen_show("Title", text, false)) << "without a gamepad, the desktop's message boxes are better";
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_GAMEPAD)) << SDL_GetError();
    VirtualGamepad gamepad("Player");
    const std::jthread player([&](const std::stop_token& stop) {
        for (bool down = true; !stop.stop_requested(); down = !down) {
            gamepad.press(SDL_GAMEPAD_BUTTON_SOUTH, down);
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
    });
    for (const bool on_television : {false, true}) EXPECT_TRUE(message_screen_show("Title", text, on_television));
}

TEST(MessageScreen, StaysWhileAKeyIsHeld) {
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_EVENTS)) << SDL_GetError();
    std::atomic<bool> released = false;
    const std::jthread player([&](const std::stop_token& stop) {
        SDL_Event key = {};
        key.type = SDL_EVENT_KEY_DOWN;
        for (int i = 0; !stop.stop_requested(); i++) {
            released = i > 30;
            key.key.repeat = !released;
            SDL_PushEvent(&key);
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
    });
    EXPECT_TRUE(message_screen_show("Title", "A text.", true));
    EXPECT_TRUE(released);
}

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
