// Tests which guest programs can be started, according to their headers.
#include "runtime/disc/exe_file.h"

#include "common/bytes.h"

#include <gtest/gtest.h>

static std::vector<u8> good_header() {
    std::vector<u8> file(EXE_HEADER_BYTES);
    memcpy(file.data(), "PS-X EXE", 8);
    const u32 fields[][2] = {{0x10, 0x80010040}, {0x14, 5},       {0x18, 0x80010000}, {0x1C, 0x1000},
                             {0x28, 0x80020000}, {0x2C, 0x20000}, {0x30, 0x801FFF00}, {0x34, 0x10}};
    for (const auto& [offset, value] : fields) store_le32(&file[offset], value);
    return file;
}

TEST(ExeHeader, SaysWhereTheProgramGoes) {
    ExeHeader header;
    ASSERT_EQ(read_exe_header(good_header(), 0x200000, header), nullptr);
    EXPECT_EQ(header.entry, 0x80010040);
    EXPECT_EQ(header.gp, 5u);
    EXPECT_EQ(header.load_address, 0x80010000);
    EXPECT_EQ(header.size, 0x1000u);
    EXPECT_EQ(header.bss_size, 0x20000u);
    EXPECT_EQ(header.stack, 0x801FFF10);
}

TEST(ExeHeader, MustFitIntoMemory) {
    constexpr u32 SMALL = 0x200000, LARGE = 0x800000;
    const struct {
        u32 offset, value, ram;
        bool fits;
    } cases[] = {
        {0x18, 0x00010000, SMALL, true},  {0x18, 0xA0010000, SMALL, true},  {0x18, 0x801FF000, SMALL, true},
        {0x18, 0x801FF004, SMALL, false}, {0x18, 0x801FF004, LARGE, true},  {0x18, 0x80010002, SMALL, false},
        {0x18, 0x1F800000, SMALL, false}, {0x18, 0xC0010000, SMALL, false}, {0x1C, 0, SMALL, false},
        {0x1C, 0xFFFFFFFF, LARGE, false}, {0x2C, 0x1E0001, SMALL, false},   {0x28, 0xBFC00000, SMALL, false},
        {0x10, 0x80010042, SMALL, false}, {0x10, 0xBFC00000, SMALL, false}, {0, 0, SMALL, false},
    };
    for (const auto& c : cases) {
        std::vector<u8> file = good_header();
        store_le32(&file[c.offset], c.value);
        ExeHeader header;
        EXPECT_EQ(!read_exe_header(file, c.ram, header), c.fits) << std::hex << c.offset << ": " << c.value;
    }
    ExeHeader header;
    EXPECT_TRUE(read_exe_header({good_header().data(), EXE_HEADER_BYTES - 1}, SMALL, header));
}
