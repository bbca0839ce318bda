// Opens thousands of damaged discs, which are the same in every run. Each of them must either be rejected or be read without a
// crash. Sanitizers also find errors that a plain run wouldn't notice.
#include "runtime/disc/disc_identity.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

namespace {

struct Range {
    size_t begin, end;
};

// Changes a few bytes within the ranges, which contain the format's structure. Sometimes also cuts off the end.
std::string damage(std::string image, const std::vector<Range>& ranges, std::mt19937& random) {
    for (u32 count = 1 + random() % 4; count > 0; count--) {
        const Range range = ranges[random() % ranges.size()];
        char& byte = image[range.begin + random() % (range.end - range.begin)];
        const char values[] = {0,
                               1,
                               '\x7F',
                               '\x80',
                               '\xFF',
                               static_cast<char>(random()),
                               static_cast<char>(byte + 1),
                               static_cast<char>(byte ^ 1 << random() % 8)};
        byte = values[random() % std::size(values)];
    }
    if (random() % 16 == 0) image.resize(random() % image.size());
    return image;
}

void use_damaged(const std::string& name, const std::string& image, const std::vector<Range>& ranges, int rounds) {
    const TempFolder folder;
    std::mt19937 random(1);
    for (int i = 0; i < rounds; i++) use_disc(folder.write(name, damage(image, ranges, random)).string());
}

} // namespace

TEST(DamagedDisc, CueSheets) {
    const TempFolder folder;
    folder.write("a.bin", std::string(2352 * 40, 'x'));
    const std::string sheet =
        "FILE \"a.bin\" BINARY\r\n  TRACK 01 MODE2/2352\r\n    INDEX 01 00:00:00\r\n    POSTGAP 00:00:02\r\n"
        "  TRACK 02 AUDIO\r\n    PREGAP 00:02:00\r\n    INDEX 00 00:00:20\r\n    INDEX 01 00:00:22\r\n";
    std::mt19937 random(1);
    for (int i = 0; i < 4000; i++) use_disc(folder.write("a.cue", damage(sheet, {{0, sheet.size()}}, random)).string());
}

TEST(DamagedDisc, FileSystems) {
    const TempFolder folder;
    write_iso(small_disc(), folder.path / "a.iso");
    const std::string image = read_all(folder.path / "a.iso");
    // The damaged ranges are the used part of the volume descriptor, and the directories.
    use_damaged("b.iso", image, {{32768, 32768 + 190}, {22 * 2048, 22 * 2048 + 300}, {23 * 2048, 23 * 2048 + 200}}, 2000);
}

TEST(DamagedDisc, CompressedImages) {
    const TempFolder folder;
    for (const char* codec : {"cdzl", "cdlz", "cdfl", "cdzs", "none"}) {
        ChdOptions options{{codec}, 8};
        if (options.codecs[0] == "none") options.codecs.clear();
        write_chd(small_disc(), folder.path / "a.chd", options);
        const std::string image = read_all(folder.path / "a.chd");
        const size_t metadata_end = 124 + 3 * 110;
        use_damaged("b.chd", image, {{0, 124}, {124, metadata_end}, {image.size() - 200, image.size()}}, 300);
        use_damaged("b.chd", image, {{metadata_end, metadata_end + 3000}, {metadata_end, image.size()}}, 300);
    }
}
