// Tests the messages and the volume bar that the host draws over the picture.
#include "runtime/audio/audio.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/window/osd_draw.h"

#include <gtest/gtest.h>

namespace {

OsdImage s_text, s_bar;

std::string picture(const OsdImage& image, int x, int y, int w, int h) {
    std::string rows;
    for (int i = y; i < y + h; i++) {
        for (int j = x; j < x + w; j++) rows += image.pixels[i * image.width + j] == 0xFFFFFFFF ? '#' : '.';
        rows += '\n';
    }
    return rows;
}

TEST(OsdText, IsDrawnAtTwiceItsSize) {
    osd_draw_text("-", s_text);
    EXPECT_EQ(s_text.width, 24);
    EXPECT_EQ(s_text.height, 24);
    EXPECT_EQ(picture(s_text, 4, 9, 16, 4), "................\n"
                                            "..############..\n"
                                            "..############..\n"
                                            "................\n");
}

TEST(OsdText, HoldsThreeLinesOf64Letters) {
    const std::string long_line(70, 'x');
    struct {
        std::string text;
        int width, height;
    } const cases[] = {{"", 8, 24},
                       {"Saving\na\nb", 104, 56},
                       {"a\nb\nc\nlong line four", 24, 56},
                       {long_line, 1032, 24},
                       {long_line + "\n" + long_line + "\n" + long_line, 1032, 56}};
    for (const auto& c : cases) {
        osd_draw_text(c.text.c_str(), s_text);
        EXPECT_EQ(s_text.width, c.width) << c.text;
        EXPECT_EQ(s_text.height, c.height) << c.text;
    }
}

TEST(OsdText, ShowsAQuestionMarkForUnknownCharacters) {
    osd_draw_text("\xC3", s_text);
    const std::string odd = picture(s_text, 0, 0, 24, 24);
    osd_draw_text("?", s_text);
    EXPECT_EQ(odd, picture(s_text, 0, 0, 24, 24));
}

TEST(OsdVolume, FillsFromTheBottom) {
    const struct { int percent, rows; } cases[] = {{0, 0}, {1, 2}, {50, 116}, {100, 232}};
    for (const auto& c : cases) {
        osd_draw_volume(c.percent, s_bar);
        int rows = 0;
        for (int y = 0; y < 240; y++) rows += s_bar.pixels[y * 32 + 16] == 0xFFFFFFFF;
        EXPECT_EQ(rows, c.rows);
        EXPECT_EQ(s_bar.pixels[236 * 32 + 4], 0xFFE0E0E0);
    }
}

TEST(Osd, ShowsTheMessageInPlaceOfTheStatus) {
    OsdImage wanted;
    EXPECT_FALSE(host_osd_image(s_text, 640));
    host_osd_set_status("Game 60 FPS");
    host_osd_push("", 0);
    ASSERT_TRUE(host_osd_image(s_text, 640));
    osd_draw_text("Game 60 FPS", wanted);
    EXPECT_EQ(picture(s_text, 0, 0, s_text.width, s_text.height), picture(wanted, 0, 0, wanted.width, wanted.height));

    const u32 version = s_text.version;
    ASSERT_TRUE(host_osd_image(s_text, 640));
    EXPECT_EQ(s_text.version, version); // the same text has the same version

    host_osd_push("State saved", 60000);
    host_osd_set_diagnostics("one", "two");
    ASSERT_TRUE(host_osd_image(s_text, 640));
    osd_draw_text("State saved\none\ntwo", wanted);
    EXPECT_EQ(picture(s_text, 0, 0, s_text.width, s_text.height), picture(wanted, 0, 0, wanted.width, wanted.height));
    host_osd_push(std::string(80, 'm').c_str(), 1);
    host_osd_set_diagnostics(nullptr, nullptr);
}

TEST(Osd, BreaksLinesToFitThePicture) {
    constexpr char LONG[] = "Disc unavailable. Open game menu to choose another.";
    const struct {
        int width, height;
        const char *message, *shown;
    } cases[] = {
        {640, 480, LONG, "Disc unavailable. Open game menu to\nchoose another."},
        {1280, 960, LONG, "Disc unavailable. Open game menu to\nchoose another."},
        {854, 480, LONG, LONG},
        {640, 480, "A line of thirty-eight letters, all in", "A line of thirty-eight letters, all in"},
        {640, 480, "A line of thirty-nine letters, all them", "A line of thirty-nine letters, all\nthem"},
        {320, 240, "/home/somebody/long.png written", "/home/somebody/long.png\nwritten"},
    };
    static OsdImage s_wanted;
    for (const auto& c : cases) {
        host_osd_push(c.message, 60000);
        ASSERT_TRUE(host_osd_image(s_text, host_osd_layout(c.width, c.height).room));
        osd_draw_text(c.shown, s_wanted);
        EXPECT_EQ(picture(s_text, 0, 0, s_text.width, s_text.height), picture(s_wanted, 0, 0, s_wanted.width, s_wanted.height))
            << c.message;
    }
    host_osd_push("-", 1);
}

TEST(Osd, ShowsWarningsOneAfterTheOther) {
    const auto widths = [] { // returns the widths of all that is shown, in order
        std::vector<int> all;
        while (host_osd_image(s_text, 640))
            if (all.empty() || all.back() != s_text.width) all.push_back(s_text.width);
        return all;
    };
    constexpr int ONE = 24, TWO = 40, THREE = 56; // widths of one, two and three letters
    host_osd_set_status("");
    widths();
    for (const char* text : {"1", "22", "333", "22"}) host_osd_warn(text, 1);
    EXPECT_EQ(widths(), (std::vector{ONE, TWO, THREE}));

    for (const char* text : {"22", "333"}) host_osd_warn(text, 1);
    EXPECT_TRUE(host_osd_image(s_text, 640));
    host_osd_push("1", 60000); // shown at once, before the waiting warnings
    EXPECT_TRUE(host_osd_image(s_text, 640));
    EXPECT_EQ(s_text.width, ONE);
    host_osd_push("333", 1);
    const std::vector<int> rest = widths();
    EXPECT_EQ(std::vector(rest.end() - 2, rest.end()), (std::vector{TWO, THREE}));

    for (const char* text : {"1", "22", "333"}) host_osd_warn(text, 60000);
    EXPECT_TRUE(host_osd_image(s_text, 640));
    for (const char* text : {"1", "333"}) host_osd_retract(text); // one is shown, the other waits
    EXPECT_TRUE(host_osd_image(s_text, 640));
    EXPECT_EQ(s_text.width, TWO);
    host_osd_retract("22");
    EXPECT_FALSE(host_osd_image(s_text, 640));
    host_osd_push("1", 60000);
    host_osd_retract("1");
    EXPECT_FALSE(host_osd_image(s_text, 640));
}

TEST(Osd, RequestsAFrameToClearTheLastMessage) {
    host_osd_set_status("");
    host_osd_set_diagnostics("", "");
    while (host_osd_image(s_text, 640)) {
    } // until the message, which lasts a millisecond, is gone
    EXPECT_TRUE(host_osd_needs_present());
    host_osd_present_done();
    EXPECT_FALSE(host_osd_needs_present());
}

TEST(Osd, ShowsTheVolumeThatItChanges) {
    host_volume_set(97);
    EXPECT_EQ(host_volume_adjust(5), 100);
    EXPECT_EQ(host_volume_adjust(-5), 95);
    EXPECT_EQ(host_volume_get(), 95);
    EXPECT_TRUE(host_osd_volume_image(s_bar));
    EXPECT_TRUE(host_osd_needs_present());
    host_volume_set(100);
}

} // namespace
