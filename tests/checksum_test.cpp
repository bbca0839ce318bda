#include "common/crc32.h"
#include "common/text.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>
#include <zlib.h>

static std::string sha256(const std::string& text, size_t piece) {
    PsxSha256Ctx ctx;
    psx_sha256_init(&ctx);
    for (size_t at = 0; at < text.size(); at += piece)
        psx_sha256_update(&ctx, text.data() + at, std::min(piece, text.size() - at));
    u8 digest[32];
    psx_sha256_final(&ctx, digest);
    return hex_text(digest);
}

TEST(Checksum, CrcMatchesZlibHoweverTheDataIsSplit) {
    std::vector<u8> data(700);
    for (size_t i = 0; i < data.size(); i++) data[i] = static_cast<u8>(i * i >> 3);
    EXPECT_EQ(crc32_compute("123456789", 9), 0xCBF43926u);
    EXPECT_EQ(crc32_compute(nullptr, 0), 0u);
    EXPECT_EQ(crc32_update(5, nullptr, 0), 5u);
    for (u32 size = 0; size < data.size(); size += 13) {
        for (u32 cut = 0; cut <= size; cut += 7) {
            const u32 first = crc32_update(0xFFFFFFFF, data.data(), cut);
            ASSERT_EQ(~crc32_update(first, data.data() + cut, size - cut), crc32(0, data.data(), size))
                << size << " bytes, cut at " << cut;
        }
    }
}

TEST(Checksum, Sha256IsCorrectHoweverTheDataIsSplit) {
    const struct {
        size_t length; // length of the text, which repeats the letter a
        const char* digest;
    } cases[] = {
        {0, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
        {55, "9f4390f8d30c2dd92ec9f095b65e2b9ae9b0a925a5258e241c9f1e910f734318"},
        {56, "b35439a4ac6f0948b6d6f9e3c6af0f5f590ce20f1bde7090ef7970686ec6738a"},
        {63, "7d3e74a05d7db15bce4ad9ec0658ea98e3f06eeecf16b4c6fff2da457ddc2f34"},
        {64, "ffe054fe7ae0cb6dc65c3af9b61d5209f439851db43d0ba5997337df154668eb"},
        {1000000, "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
    };
    for (const auto& c : cases)
        for (const size_t piece : {size_t(1), size_t(63), size_t(100), size_t(1000000)})
            EXPECT_EQ(sha256(std::string(c.length, 'a'), piece), c.digest) << c.length << " in pieces of " << piece;
}
