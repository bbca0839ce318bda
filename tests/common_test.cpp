#include "common/bytes.h"
#include "common/json.h"
#include "common/log.h"
#include "common/png.h"
#include "common/ring.h"
#include "common/text.h"
#include "common/toml_text.h"
#include <gtest/gtest.h>
#include <string>
#include <zlib.h>

namespace {

enum class Mode : u16 { off, on = 0x1234 };

struct Device {
    u8 step = 0;
    i16 level = 0;
    bool busy = false;
    Mode mode = Mode::off;
    u32 words[3] = {};
    u64 moment = 0;
};

template <typename Io, typename Dev> void fields(Io& io, Dev& device) {
    io.value(device.step);
    io.value(device.level);
    io.value(device.busy);
    io.value(device.mode);
    io.value(device.words);
    io.value(device.moment);
}

TEST(Bytes, OneFieldListCountsWritesAndReads) {
    const Device device = {7, -2, true, Mode::on, {1, 0x80000000, 3}, 0x0102030405060708};
    ByteWriter counter;
    fields(counter, device);
    ASSERT_EQ(counter.size(), 1u + 2 + 1 + 2 + 12 + 8);

    u8 buffer[26];
    ByteWriter writer(buffer, sizeof buffer);
    fields(writer, device);
    EXPECT_FALSE(writer.failed());
    EXPECT_EQ(load_le16(buffer + 1), 0xFFFE);
    EXPECT_EQ(buffer[25], 0x01); // the highest byte comes last

    Device back;
    ByteReader reader(buffer, sizeof buffer);
    fields(reader, back);
    EXPECT_TRUE(reader.finished());
    EXPECT_EQ(back.level, -2);
    EXPECT_EQ(back.mode, Mode::on);
    EXPECT_EQ(back.words[1], 0x80000000);
    EXPECT_EQ(back.moment, device.moment);
}

TEST(Bytes, AReaderNeverPassesTheEnd) {
    const u8 data[] = {1, 2, 3};
    ByteReader reader(data, 3);
    EXPECT_EQ(reader.get_u16(), 0x0201);
    EXPECT_EQ(reader.get_u32(), 0u);
    EXPECT_TRUE(reader.failed());
    EXPECT_EQ(reader.get_u8(), 0) << "a failed reader stays failed";

    ByteReader huge(data, 3);
    EXPECT_EQ(huge.take(SIZE_MAX), nullptr);
    ByteReader nothing(nullptr, 0);
    EXPECT_TRUE(nothing.finished());
}

TEST(Bytes, AWriterNeverPassesTheEnd) {
    u8 buffer[4] = {9, 9, 9, 9};
    ByteWriter writer(buffer, 3);
    writer.put_u16(0);
    writer.put_u16(0);
    writer.put_u8(0);
    EXPECT_TRUE(writer.failed());
    EXPECT_EQ(writer.size(), 2u);
    EXPECT_EQ(buffer[2], 9);
}

TEST(Bytes, BigEndian) {
    const u8 data[] = {1, 2, 3, 4, 5, 6, 7, 8};
    EXPECT_EQ(load_be16(data), 0x0102);
    EXPECT_EQ(load_be32(data), 0x01020304u);
    EXPECT_EQ(load_be64(data), 0x0102030405060708u);
}

TEST(Ring, KeepsTheLastEntriesOnceArmed) {
    static Ring<u32> ring;
    ring.push(1);
    EXPECT_EQ(ring.total(), 0u);

    ASSERT_TRUE(ring.arm(3));
    for (u32 i = 0; i < 5; ++i) ring.push(i * 10);
    EXPECT_EQ(ring.total(), 5u);
    EXPECT_EQ(ring.oldest(), 2u);
    EXPECT_EQ(ring.get(1), nullptr);
    EXPECT_EQ(*ring.get(2), 20u);
    EXPECT_EQ(*ring.get(4), 40u);
    EXPECT_EQ(ring.get(5), nullptr);

    ring.disarm();
    ring.push(99);
    EXPECT_EQ(*ring.get(4), 40u) << "what was recorded stays readable";
    ASSERT_TRUE(ring.arm(3));
    EXPECT_EQ(ring.get(0), nullptr) << "arming clears the ring";
}

TEST(Json, RequestNumbers) {
    const struct {
        const char* request;
        int number, flag;
    } cases[] = {
        {R"({"n":12})", 12, 12},
        {R"({"n" : "0x10"})", 16, 16},
        {R"({"n":-5})", -5, -5},
        {R"({"n":99999999999})", 2147483647, 2147483647},
        {R"({"n":-99999999999})", -2147483647 - 1, -2147483647 - 1},
        {R"({"n":true})", 77, 1},
        {R"({"n":false})", 77, 0},
        {R"({"n":)", 77, 77},
        {R"({"m":1})", 77, 77},
        {R"({"text":"n","n":3})", 77, 77}, // only the first "n" is checked, even though it is a value
    };
    for (const auto& c : cases) {
        EXPECT_EQ(json_get_int(c.request, "n", 77), c.number) << c.request;
        EXPECT_EQ(json_get_flag(c.request, "n", 77), c.flag) << c.request;
    }
}

TEST(Json, RequestTexts) {
    const struct {
        const char* request;
        const char* text;
    } cases[] = {
        {R"({"a":"80010000"})", "80010000"},
        {R"({"a":2147549184})", "0x80010000"},
        {R"({"a":0x12,"b":1})", "0x12"},
        {R"({"a":pause})", "pause"},
        {R"({"a":,"b":1})", ""},
        {R"({"a":"unended)", "unended"},
        {R"({"a":"\"\\\/\n\u00e9","b":1})", "\"\\/\né"},
        {R"({"a":"\ud83d\udc1f\u2026\u12"})", "🐟…\x12"},
        {R"({"a":"0123456789abcdefXYZ"})", "0123456789abcde"},
    };
    char out[16];
    for (const auto& c : cases) EXPECT_STREQ(json_get_str(c.request, "a", out, sizeof out), c.text) << c.request;
    EXPECT_EQ(json_get_str("{}", "a", out, sizeof out), nullptr);
}

TEST(Json, EscapesAreNeverCutInHalf) {
    char out[12];
    json_escape_string(out, sizeof out, "a\"b\\\n\n\xC3");
    EXPECT_STREQ(out, "a\\\"b\\\\");
    json_escape_string(out, sizeof out, "\n\xC3\xA4");
    EXPECT_STREQ(out, "\\u000A\xC3\xA4");
    json_escape_string(out, sizeof out, nullptr);
    EXPECT_STREQ(out, "");
}

TEST(Json, TextLeavesOutWhatDoesntFit) {
    char buffer[32];
    JsonText json(buffer, sizeof buffer);
    json.format("{\"n\":%d,", 5);
    json.string("say \"hi\"");
    const u8 bytes[] = {0x0A, 0xFF};
    json.raw(",");
    json.hex(bytes, 2);
    EXPECT_STREQ(json.text(), R"({"n":5,"say \"hi\"","0aff")");
    EXPECT_FALSE(json.truncated());

    const size_t before = json.length();
    json.format("%s", "far too long a text");
    json.string("far too long a text");
    json.hex(buffer, sizeof buffer);
    EXPECT_EQ(json.length(), before);
    EXPECT_EQ(strlen(buffer), before);
    EXPECT_TRUE(json.truncated());
    json.raw("}"); // a shorter text that still fits is added
    EXPECT_EQ(buffer[before], '}');
}

struct Picture {
    u32 width = 0, height = 0;
    u8 color_type = 0;
    std::vector<u8> stream, raw;
    std::string chunks;
};

Picture decode(const std::vector<u8>& file) {
    Picture picture;
    ByteReader reader(file.data(), file.size());
    EXPECT_EQ(load_be64(reader.take(8)), 0x89504E470D0A1A0Au);
    while (reader.remaining() > 0) {
        const u32 length = load_be32(reader.take(4));
        const u8* chunk = reader.take(4 + size_t{length});
        if (!chunk) break;
        EXPECT_EQ(load_be32(reader.take(4)), crc32(0, chunk, 4 + length));
        const std::string type(reinterpret_cast<const char*>(chunk), 4);
        const u8* data = chunk + 4;
        picture.chunks += type + " ";
        if (type == "IHDR") {
            picture.width = load_be32(data);
            picture.height = load_be32(data + 4);
            EXPECT_EQ(data[8], 8);
            picture.color_type = data[9];
        }
        if (type == "IDAT") picture.stream.assign(data, data + length);
    }
    EXPECT_TRUE(reader.finished());
    const u32 channels = picture.color_type == 6 ? 4 : 3;
    uLongf size = (picture.width * channels + 1) * picture.height;
    picture.raw.resize(size);
    EXPECT_EQ(uncompress(picture.raw.data(), &size, picture.stream.data(), picture.stream.size()), Z_OK);
    EXPECT_EQ(size, picture.raw.size());
    return picture;
}

TEST(Png, DecodesToTheSamePixels) {
    for (u32 channels : {3, 4}) {
        for (PngData data : {PngData::stored, PngData::compressed}) {
            std::vector<u8> pixels(200 * 150 * channels);
            for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<u8>(i * i >> 8);
            const Picture picture = decode(png_encode(200, 150, channels, pixels.data(), data));
            EXPECT_EQ(picture.chunks, "IHDR IDAT IEND ");
            EXPECT_EQ(picture.width, 200u);
            EXPECT_EQ(picture.height, 150u);
            EXPECT_EQ(picture.color_type, channels == 4 ? 6 : 2);
            const size_t row = 200 * channels;
            for (u32 y = 0; y < 150; ++y) {
                ASSERT_EQ(picture.raw[y * (row + 1)], 0);
                ASSERT_EQ(memcmp(&picture.raw[y * (row + 1) + 1], &pixels[y * row], row), 0) << "row " << y;
            }
        }
    }
}

TEST(Png, StoredBlocksEndWhereTheDataDoes) {
    const struct {
        u32 width, height;
        size_t raw_bytes, blocks;
    } cases[] = {{1, 1, 4, 1}, {1456, 15, 65535, 1}, {1, 16384, 65536, 2}};
    for (const auto& c : cases) {
        const std::vector<u8> pixels(c.width * c.height * 3, 0x55);
        const Picture picture = decode(png_encode(c.width, c.height, 3, pixels.data()));
        EXPECT_EQ(picture.raw.size(), c.raw_bytes);
        EXPECT_EQ(picture.stream.size(), 2 + c.blocks * 5 + c.raw_bytes + 4);
        EXPECT_EQ(picture.stream[2], c.blocks == 1) << "the first block is marked as the last one";
    }
}

TEST(Png, RefusesWhatItCantWrite) {
    const u8 pixel[4] = {};
    EXPECT_TRUE(png_encode(0, 1, 3, pixel).empty());
    EXPECT_TRUE(png_encode(1, 1, 2, pixel).empty());
    EXPECT_TRUE(png_encode(0xFFFFFFFF, 0xFFFFFFFF, 4, pixel).empty());
    EXPECT_TRUE(png_encode(1 << 16, 1 << 16, 3, pixel).empty());
    EXPECT_FALSE(png_write("/nowhere/picture.png", 1, 1, 3, pixel));
}

TEST(Log, PrintsPrefixedLinesInOrder) {
    testing::internal::CaptureStdout();
    printf("before, ");
    log_info("%d discs", 2);
    log_plain_info("psxtovel runtime: ready");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "before, psxtovel: 2 discs\npsxtovel runtime: ready\n");

    testing::internal::CaptureStderr();
    log_error("%s", std::string(20000, 'x').c_str());
    const std::string line = testing::internal::GetCapturedStderr();
    EXPECT_GT(line.size(), 8000u);
    EXPECT_EQ(line.back(), '\n') << "a line that is too long is cut, but stays a line";
}

TEST(Text, ChangesAsciiLettersOnly) {
    EXPECT_EQ(lowered("\u00c9T\u00c9 @[Z"), "\u00c9t\u00c9 @[z");
    EXPECT_EQ(uppered("\u00e9t\u00e9 `{z"), "\u00e9T\u00e9 `{Z");
    EXPECT_TRUE(same_in_any_case("Game.CUE", "gAME.cue"));
    EXPECT_FALSE(same_in_any_case("game", "game.cue"));
    EXPECT_FALSE(same_in_any_case("[", "{"));
    EXPECT_EQ(trimmed(" \t\u00a0a b\r\n"), "\u00a0a b");
    EXPECT_EQ(trimmed(" \t"), "");
}

TEST(Text, ConvertsNamesFromOtherSystemsToUtf8) {
    EXPECT_EQ(as_utf8("caf\xE9 — \xFF\xC3"), "café — ÿÃ");
    EXPECT_EQ(as_utf8("🐟 \xF0\x9F"), "🐟 ð\xC2\x9F"); // the last character is incomplete
}

TEST(Text, IsReadableInAscii) { EXPECT_EQ(as_ascii("Pokémon — Æsir… 魚🐟 caf\xE9"), "Pokemon - AEsir... ?? cafe"); }

TEST(Toml, KeepsTheLineNumbersAfterALongList) {
    std::string addresses;
    for (int i = 0; i < 200; i++) addresses += "'80012340', ";
    EXPECT_EQ(line_of(parse_toml("a = [" + addresses + "]\nb = 1", "x").at("b")), 2u);
}

TEST(Toml, RefusesInputThatWouldCrashTheParser) {
    EXPECT_EQ(parse_toml("a.b = ['\u00e9', {c = 1.5}]", "x").at("a").at("b").size(), 2u);
    EXPECT_TRUE(parse_toml("# a\1b\n# c\n[d]", "x").contains("d"));
    std::string dots = "a";
    for (int i = 0; i < 100000; i++) dots += ".a";
    const std::string cases[] = {
        "a = 'caf\xE9'",      "'\xF3\x80' = 1",         "a = '\xC0\xAF'",
        "a = '\xED\xA0\x80'", "a = '\xF4\x90\x80\x80'", "a = " + std::string(100000, '['),
        dots + " = 1",
    };
    for (const std::string& text : cases) EXPECT_THROW(parse_toml(text, "x"), std::runtime_error) << text.substr(0, 20);
}

} // namespace
