// Tests where the pieces of the HUD go in a wider picture. The screens are laid out like those of our title.
#include "runtime/widescreen/ui_guess.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

enum : u16 { SKY, SCENE = 3, PANEL = 9, RIMS, LETTERS };
enum : u8 { NEEDLE = 0x20, TRIANGLE = 0x24, PICTURE = 0x2E, LINE = 0x40, BOX = 0x62 };
constexpr int LEFT = -1, MIDDLE = 0, RIGHT = 1;
constexpr int STAYS = 2;     // not part of the HUD
constexpr int STRETCHED = 3; // stretched together with the panel behind it

// A drawing list. Its items are drawn in the order in which they are added.
class Screen {
public:
    Screen() { scene(); }
    Screen& scene() {
        WidescreenUiItem& item = put(SCENE, TRIANGLE, 40, 60, 100, 50, STAYS);
        item.is_slanted = item.is_projected = true;
        return *this;
    }
    Screen& box(int x, int y, int width, int height, int side) {
        put(PANEL, BOX, x, y, width, height, side);
        return *this;
    }
    Screen& picture(int x, int y, int width, int height, int side) {
        put(PANEL, PICTURE, x, y, width, height, side);
        return *this;
    }
    Screen& picture_in(u16 layer, int x, int y, int side, int width = 16, int height = 16) {
        put(layer, PICTURE, x, y, width, height, side);
        return *this;
    }
    Screen& slanted(u8 opcode, int x, int y, int width, int height, int side) {
        put(PANEL, opcode, x, y, width, height, side).is_slanted = true;
        return *this;
    }
    // Marks the latest piece as one that was also in the previous picture.
    Screen& was_there() {
        items_.back().was_kept = true;
        return *this;
    }
    // Adds a text that is centered on `middle`, with a letter every six columns.
    Screen& text(int letters, int middle, int y, int side) {
        for (const u16 layer : {RIMS, LETTERS})
            for (int i = 0; i < letters; i++) put(layer, PICTURE, middle - letters * 3 + i * 6 - 1, y - 1, 8, 12, side);
        return *this;
    }
    void expect_places() {
        const WidescreenUiScreen screen = {.width = 320, .height = 240, .front = LETTERS};
        const WidescreenUiGuess guess = ws_ui_guess(items_.data(), u32(items_.size()), screen);
        for (u32 i = 0; i < items_.size(); i++) {
            const WidescreenUiItem& item = items_[i];
            const i32 side = i < guess.count ? item.side : i < guess.count + guess.painted ? STRETCHED : STAYS;
            EXPECT_EQ(side, i32(item.packet.key)) << item.x << ", " << item.y;
        }
    }

private:
    WidescreenUiItem& put(u16 layer, u8 opcode, int x, int y, int width, int height, int side) {
        WidescreenUiItem item = {};
        item.x = x, item.y = y, item.width = width, item.height = height;
        item.rank = layer, item.opcode = opcode;
        item.is_strip = width == 320;
        item.is_large = item.is_strip || (width > 160 && height > 60);
        item.group_key = u32(y / 24) + 1;
        item.packet.key = u32(side);
        items_.push_back(item);
        return items_.back();
    }
    std::vector<WidescreenUiItem> items_;
};

TEST(Hud, TablesStayWhole) {
    Screen logbook;
    logbook.picture(20, 10, 60, 50, STAYS).box(130, 126, 180, 96, RIGHT).text(7, 220, 131, RIGHT);
    for (int y = 147; y < 210; y += 14) logbook.text(10, 172, y, RIGHT).text(1, 295, y, RIGHT);
    logbook.expect_places();

    Screen results; // a box with its title above it
    results.text(5, 92, 46, LEFT).box(10, 84, 164, 144, LEFT);
    for (int y = 94; y < 150; y += 17) results.text(10, 52, y, LEFT).text(5, 147, y, LEFT);
    results.text(24, 92, 211, LEFT).expect_places();

    Screen small; // a box with a picture on it
    small.box(90, 100, 150, 50, MIDDLE).picture(100, 104, 20, 40, MIDDLE).text(3, 220, 110, MIDDLE).expect_places();
}

TEST(Hud, OtherPiecesGoToTheEdges) {
    Screen().text(5, 29, 20, LEFT).text(20, 160, 222, MIDDLE).text(2, 300, 20, RIGHT).expect_places();
}

// Gauges are drawn behind their frames, so their length doesn't matter.
TEST(Hud, GaugesFillTheirFrames) {
    Screen panel;
    for (int x : {16, 172}) panel.box(x + 2, 212, 128, 10, MIDDLE).picture_in(LETTERS, x, 210, MIDDLE, 132, 14);
    panel.expect_places();
}

// Pieces on a strip move to the edges together, no matter which layers they are in.
TEST(Hud, PiecesOnAStripGoToTheEdges) {
    Screen()
        .box(0, 190, 320, 50, STAYS)
        .picture(8, 198, 32, 32, LEFT)
        .box(52, 200, 60, 4, LEFT)
        .text(4, 60, 220, LEFT)
        .picture(260, 194, 52, 42, RIGHT)
        .expect_places();
}

// The HUD stays while the game is paused, for example, or shows a message.
TEST(Hud, StaysWhereItWasBehindAMenu) {
    Screen()
        .picture_in(PANEL, 8, 8, LEFT)
        .was_there()
        .picture_in(PANEL, 60, 60, STAYS)
        .text(5, 160, 110, MIDDLE)
        .slanted(LINE, 10, 190, 40, 20, LEFT) // a map, whose dots move on
        .was_there()
        .slanted(LINE, 10, 210, 40, 20, LEFT)
        .was_there()
        .box(20, 205, 3, 3, LEFT)
        .expect_places();
}

// The word before a number may be in a layer of its own.
TEST(Hud, LinesOfTextStayWhole) {
    Screen screen;
    for (int x = 10; x < 50; x += 8) screen.picture_in(PANEL, x, 220, LEFT, 8, 8);
    screen.picture_in(LETTERS, 60, 220, LEFT, 8, 8).expect_places();
}

TEST(Hud, DialsKeepTheirNeedles) {
    Screen()
        .slanted(LINE, 270, 190, 20, 20, RIGHT)
        .slanted(LINE, 290, 190, 20, 20, RIGHT)
        .slanted(LINE, 270, 210, 20, 20, RIGHT)
        .slanted(LINE, 290, 210, 20, 20, RIGHT)
        .slanted(NEEDLE, 285, 195, 5, 15, RIGHT)
        .slanted(LINE, 200, 100, 4, 12, STAYS) // rain
        .text(2, 290, 212, RIGHT)
        .expect_places();
}

// The panel is a picture in which the places for the pieces are painted, so all of it is stretched together.
TEST(Hud, PaintedPanelKeepsItsPieces) {
    Screen()
        .picture(0, 190, 256, 50, STRETCHED)
        .picture(256, 190, 64, 50, STRETCHED)
        .box(52, 200, 60, 4, STRETCHED)
        .text(4, 290, 220, STRETCHED)
        .text(4, 290, 20, RIGHT)
        .expect_places();
}

// A wall in the scene may also be upright and have a single color.
TEST(Hud, PanelsMustBeInFrontOfTheScene) {
    Screen().box(10, 10, 200, 200, STAYS).scene().text(5, 29, 20, LEFT).expect_places();
}

TEST(Hud, TilesBehindTheSceneDontMove) {
    Screen screen;
    for (int y = 0; y < 64; y += 16) screen.picture_in(SKY, 0, y, STAYS).picture_in(SKY, 16, y, STAYS);
    screen.picture_in(LETTERS, 10, 20, LEFT).expect_places();
}

} // namespace
