// Tests both kinds of texture packs: which pictures belong to the textures that the game has uploaded, and which textures are
// dumped for artists.
#include "textures/textures.h"

#include "common/png.h"
#include "tests/temp_folder.h"
#include "textures/session.h"

#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <future>
#include <gtest/gtest.h>
#include <thread>

namespace fs = std::filesystem;

namespace {

struct Packs : testing::Test {
    const TempFolder own;
    const fs::path& folder = own.path;
    std::vector<u16> vram = std::vector<u16>(VRAM_PIXELS);
    std::string error;

    void SetUp() override {
        for (u32 i = 0; i < vram.size(); i++) vram[i] = u16(i * 40503 >> 4 | 1);
    }

    void write_picture(const fs::path& path, u32 w, u32 h) {
        fs::create_directories(path.parent_path());
        const std::vector<u8> pixels(size_t(w) * h * 4, 200);
        ASSERT_TRUE(png_write(path.c_str(), w, h, 4, pixels.data()));
    }
    std::vector<u16> words(const VramRect& a) {
        std::vector<u16> out;
        for (int y = a.y0; y <= a.y1; y++)
            for (int x = a.x0; x <= a.x1; x++) out.push_back(vram[y * VRAM_W + x]);
        return out;
    }
    // Returns a draw that shows all 64 x 32 texels of the upload at 640, 0, with 16 colors.
    HdTextureDrawQuery draw() { return {640, 0, 0, 0, 63, 0, 31, 0, 480, vram.data()}; }
    static SharedImage wait_for(ImageCache& images, u64 key, const std::string& path) {
        for (int i = 0; i < 500 && images.request(key, path) == 0; i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return images.acquire(key);
    }
};
const VramRect UPLOAD = vram_rect(640, 0, 16, 32);

TEST_F(Packs, HashNamedPicturesFollowTheirUpload) {
    const std::vector<u16> pixels = words(UPLOAD);
    const u32 hash = hd_texture_crc32_words_le(pixels.data(), pixels.size());
    write_picture(folder / fmt::format("{:08X}-index.png", hash), 128, 64);
    const auto pack = HdTexturePack::open(folder.string(), &error);
    ASSERT_TRUE(pack) << error;
    HdTexturePack::Match m;
    EXPECT_EQ(pack->match(draw(), &m), HdTexturePack::NO_MATCH);
    pack->track_upload(640, 0, 16, 32, pixels.data());
    ASSERT_EQ(pack->match(draw(), &m), HdTexturePack::MATCHED);
    const SharedImage image = wait_for(pack->images, m.key, m.entry->path);
    ASSERT_TRUE(image);
    EXPECT_EQ(image->width, 128u);

    const std::vector<u8> state = pack->save_tracking();
    pack->invalidate(644, 4, 2, 2); // invalidates the middle of the texture
    EXPECT_EQ(pack->match(draw(), &m), HdTexturePack::NO_MATCH);
    HdTextureDrawQuery below = draw();
    below.v_min = 8;
    ASSERT_EQ(pack->match(below, &m), HdTexturePack::MATCHED);
    EXPECT_EQ(m.src_y, 8u);
    EXPECT_TRUE(pack->load_tracking(state.data(), state.size()));
    EXPECT_EQ(pack->match(draw(), &m), HdTexturePack::MATCHED);
    for (size_t cut : {size_t(0), size_t(23), state.size() - 1}) EXPECT_FALSE(pack->load_tracking(state.data(), cut));
    const std::vector<u8> pieces = pack->save_tracking();
    pack->invalidate(644, 4, 2, 2);
    std::vector<u8> overlapping = pack->save_tracking();
    constexpr size_t SECOND_PIECE = 24 + 20 + 12;
    std::copy_n(&overlapping[SECOND_PIECE - 12], 12, &overlapping[SECOND_PIECE]);
    EXPECT_FALSE(pack->load_tracking(overlapping.data(), overlapping.size()));
    EXPECT_TRUE(pack->load_tracking(pieces.data(), pieces.size()));
    pack->track_upload(1020, 508, 16, 8, pixels.data()); // wraps around both edges of VRAM
    std::string json;
    EXPECT_EQ(pack->debug_uploads_at(3, 2, &json), 1);
    EXPECT_NE(json.find("\"rect\":[0,0,12,4],\"src\":[4,4]"), std::string::npos) << json;
}

// A loaded state replaces all of VRAM at once, and the game won't upload textures again that it has already uploaded.
TEST_F(Packs, PicturesSurviveALoadedState) {
    const std::vector<u16> pixels = words(UPLOAD);
    DuckTextureKey key = {.source_width = 16, .source_height = 32, .width = 64, .height = 32, .palette_max = 15};
    key.source_hash = duck_texture_hash_words_le(pixels.data(), pixels.size());
    key.palette_hash = duck_texture_hash_words_le(&vram[480 * VRAM_W], 16);
    write_picture(folder / "keyed/replacements" / (duck_texture_stem(key) + ".png"), 128, 64);
    write_picture(folder / fmt::format("hashed/{:08X}-index.png", hd_texture_crc32_words_le(pixels.data(), pixels.size())), 128,
                  64);
    // Returns true if the renderer gets a picture for the draw. If `in_time` is set, keeps asking for a while, because the
    // picture may be found or decoded later.
    const auto is_shown = [](bool in_time) {
        const u8 texels[4] = {0, 0, 63, 31};
        GpuHdTextureImage image;
        for (int i = 0; i < (in_time ? 3000 : 1); i++) {
            if (TEXTURE_SOURCE.match(10, 0, 480, texels, 0, false, &image) && TEXTURE_SOURCE.pixels(&image)) return true;
            if (in_time) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    };
    for (const char* kind : {"keyed", "hashed"}) {
        ASSERT_TRUE(gpu_hd_textures_configure((folder / kind).string(), true, false, &error)) << error;
        gpu_hd_textures_set_vram(vram.data());
        EXPECT_FALSE(is_shown(false)) << kind;
        gpu_hd_textures_track_upload(640, 0, 16, 32);
        EXPECT_TRUE(is_shown(true)) << kind;
        gpu_hd_textures_track_upload(0, 0, VRAM_W, VRAM_H);
        EXPECT_TRUE(is_shown(false)) << kind;
        vram[640]++; // the next state has another texture there
        gpu_hd_textures_track_upload(0, 0, VRAM_W, VRAM_H);
        EXPECT_FALSE(is_shown(false)) << kind;
        vram[640]--;
        gpu_hd_textures_shutdown();
    }

    // After a restart, the pack doesn't know where the texture is.
    ASSERT_TRUE(gpu_hd_textures_configure((folder / "keyed").string(), true, false, &error)) << error;
    gpu_hd_textures_set_vram(vram.data());
    gpu_hd_textures_track_upload(0, 0, VRAM_W, VRAM_H);
    EXPECT_TRUE(is_shown(true));
    gpu_hd_textures_set_vram(nullptr);
    gpu_hd_textures_shutdown();
}

// A letter, for example, may exist alone and on a sign. The search finds narrow textures first.
TEST_F(Packs, ALargeTextureIsFoundAroundASmallOne) {
    for (const VramRect& area : {UPLOAD, vram_rect(640, 8, 8, 16)}) {
        DuckTextureKey key = {.source_hash = duck_texture_hash_rect(vram.data(), area), .palette_max = 15};
        key.palette_hash = duck_texture_hash_words_le(&vram[480 * VRAM_W], 16);
        key.source_width = u16(area.width()), key.source_height = key.height = u16(area.height());
        key.width = u16(area.width() * 4);
        write_picture(folder / "replacements" / (duck_texture_stem(key) + ".png"), 64, 64);
    }
    const auto pack = DuckTexturePack::open(folder.string(), &error);
    ASSERT_TRUE(pack) << error;
    pack->restage(vram.data(), ALL_VRAM);
    std::vector<DuckTexturePack::Part> parts;
    const auto is_large = [&] {
        return pack->match_parts(draw(), false, &parts) == DuckTexturePack::MATCHED && parts[0].w == 64;
    };
    for (int i = 0; i < 3000 && !is_large(); i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(is_large());
}

// Dumping continues once whatever prevented it is out of the way.
TEST_F(Packs, DumpsRecoverFromAFailure) {
    ASSERT_TRUE(gpu_hd_textures_configure(folder.string(), false, true, &error)) << error;
    EXPECT_TRUE(fs::is_directory(folder / "replacements")) << "where artists copy the dumps to";
    gpu_hd_textures_set_vram(vram.data());
    gpu_hd_textures_track_upload(640, 0, 16, 32);
    const auto dump = [] {
        const int texels[4] = {0, 0, 63, 31};
        gpu_hd_textures_observe_draw(10, 0, 480, texels, 0, false);
        gpu_hd_textures_set_dump_enabled(false); // writes what is waiting
    };
    GpuHdTextureDiag diag;
    fs::remove(folder / "dumps");
    std::ofstream(folder / "dumps") << "in the way of the folder";
    dump();
    gpu_hd_textures_get_diag(&diag);
    EXPECT_EQ(diag.diagnostic.find("cannot create texture dump directory"), 0u) << diag.diagnostic;
    fs::remove(folder / "dumps");
    EXPECT_TRUE(gpu_hd_textures_reload(&error)) << error;
    gpu_hd_textures_set_dump_enabled(true);
    gpu_hd_textures_track_upload(640, 0, 16, 32);
    dump();
    gpu_hd_textures_get_diag(&diag);
    EXPECT_EQ(diag.diagnostic, "");
    EXPECT_FALSE(fs::is_empty(folder / "dumps"));
    gpu_hd_textures_set_vram(nullptr);
    gpu_hd_textures_shutdown();
}

TEST_F(Packs, NamesSayWhatIsReplaced) {
    const char* const good[] = {"texupload-P4-0123456789ABCDEF-FEDCBA9876543210-16x64-0-0-64x64-P0-15",
                                "texpage-STC16-0123456789ABCDEF-256x256-0-0-32x32"};
    for (const char* name : good) {
        const auto key = duck_texture_parse_name(std::string(name) + ".PNG");
        ASSERT_TRUE(key) << name;
        EXPECT_EQ(duck_texture_stem(*key), name);
    }
    for (const char* name : {"texupload-P4-0123456789ABCDEF-FEDCBA9876543210-16x64-0-0-64x64-P0-16", // 16 colors
                             "texupload-P4-123456789ABCDEF-FEDCBA9876543210-16x64-0-0-64x64-P0-15",
                             "texpage-C16-0123456789ABCDEF-256x255-0-0-32x32", "texpage-ST-0123456789ABCDEF-256x256-0-0-32x32",
                             "vram-write-0123456789ABCDEF", "../texpage-C16-0123456789ABCDEF-256x256-0-0-32x32"})
        EXPECT_FALSE(duck_texture_parse_name(name)) << name;
    EXPECT_FALSE(duck_texture_parse_name(std::string(good[0]) + ".tga"));
}

TEST_F(Packs, DumpedTexturesCanBeReplaced) {
    std::ofstream(folder / "config.yaml")
        << "DumpTextureWidthThreshold: 1 # all\nReducePaletteRange: perhaps\nNoSuchOption: 1\n";
    {
        const auto pack = DuckTexturePack::open(folder.string(), &error);
        ASSERT_TRUE(pack) << error;
        EXPECT_EQ(pack->notes(),
                  "invalid config.yaml boolean: ReducePaletteRange; unsupported config.yaml option: NoSuchOption");
        ASSERT_TRUE(pack->track_upload(640, 0, 16, 32, vram.data()));
        EXPECT_TRUE(pack->dump_draw(draw(), false));
        EXPECT_FALSE(pack->dump_draw(draw(), false));
        pack->flush_dumps();
        EXPECT_EQ(pack->take_dump_error(), "");
    }
    std::vector<fs::path> dumps;
    for (const auto& entry : fs::directory_iterator(folder / "dumps")) dumps.push_back(entry.path());
    ASSERT_EQ(dumps.size(), 1u);
    write_picture(folder / "replacements" / "menu" / dumps[0].filename(), 256, 128);

    const auto again = DuckTexturePack::open(folder.string(), &error);
    ASSERT_TRUE(again) << error;
    ASSERT_EQ(again->entries().size(), 1u);
    std::vector<DuckTexturePack::Part> parts;
    EXPECT_EQ(again->match_parts(draw(), false, &parts), DuckTexturePack::NO_MATCH);
    ASSERT_TRUE(again->track_upload(640, 0, 16, 32, vram.data()));
    ASSERT_EQ(again->match_parts(draw(), false, &parts), DuckTexturePack::MATCHED);
    EXPECT_TRUE(parts[0].x == 0 && parts[0].y == 0 && parts[0].w == 64 && parts[0].h == 32);
    EXPECT_TRUE(wait_for(again->images, parts[0].entry, parts[0].from->path));
    vram[480 * VRAM_W + 3] ^= 1; // the texture gets another palette
    again->invalidate(3, 480, 1, 1);
    EXPECT_EQ(again->match_parts(draw(), false, &parts), DuckTexturePack::NO_MATCH);
    again->invalidate(640, 0, 1, 1);
    vram[480 * VRAM_W + 3] ^= 1;
    EXPECT_EQ(again->match_parts(draw(), false, &parts), DuckTexturePack::NO_MATCH);

    std::string root, message;
    EXPECT_FALSE(gpu_hd_textures_validate_install(folder.string(), "SLZZ-090.17", &root, &message));
    std::ofstream(folder / "texture-pack.toml") << "game_ids = [\"slzz_09017\"]\n";
    fs::remove(folder / "config.yaml");
    EXPECT_TRUE(gpu_hd_textures_validate_install(folder.string(), "SLZZ-090.17", &root, &message)) << message;
    EXPECT_EQ(root, folder.string());
    std::ofstream(folder / "replacements" / "texpage-C16-0123456789ABCDEF-256x256-0-0-32x32.png") << "no picture";
    EXPECT_FALSE(gpu_hd_textures_validate_install(folder.string(), "SLZZ-090.17", &root, &message));
    EXPECT_EQ(message.find("Not installed - Invalid image"), 0u) << message;
}

// Many games keep textures in the last columns of VRAM, where texture pages with more than 16 colors have no room.
TEST_F(Packs, TexturesAreFoundInPagesThatExtendBeyondVram) {
    std::ofstream(folder / "config.yaml") << "DumpC16Textures: true\nDumpTexturePages: true\n";
    for (const u8 mode : {1, 2}) {
        HdTextureDrawQuery last_page = {960, 0, mode, 0, 31, 0, 31, 0, 480, vram.data()};
        for (const bool painted : {false, true}) {
            const auto pack = DuckTexturePack::open(folder.string(), &error);
            ASSERT_TRUE(pack && pack->track_upload(960, 0, 32, 32, vram.data())) << error;
            std::vector<DuckTexturePack::Part> parts;
            EXPECT_EQ(pack->match_parts(last_page, false, &parts),
                      painted ? DuckTexturePack::MATCHED : DuckTexturePack::NO_MATCH);
            if (painted) continue;
            EXPECT_TRUE(pack->dump_draw(last_page, false)) << int(mode);
            pack->flush_dumps();
            fs::rename(folder / "dumps", folder / "replacements");
        }
        fs::remove_all(folder / "replacements");
    }
}

// If these pictures weren't reported, their artist wouldn't know why they aren't shown.
TEST_F(Packs, MisnamedPicturesAreReported) {
    const std::string stem = "texpage-C16-0123456789ABCDEF-256x256-0-0-32x32";
    const std::string names[] = {stem + ".png", "Copy of " + stem + ".png", "0123ABCD-index.png", "menu/lake.png"};
    for (const std::string& name : names) write_picture(folder / "replacements" / name, 32, 32);
    std::ofstream(folder / "replacements/notes.txt") << "for painters";
    std::ofstream(folder / "config.yaml") << "Aliases:\n  texpage-C16-0000000000000001-256x256-0-0-32x32: ./menu/lake.png\n";
    const auto pack = DuckTexturePack::open(folder.string(), &error);
    ASSERT_TRUE(pack) << error;
    EXPECT_EQ(pack->notes(), "invalid or unsupported replacement filename: Copy of " + stem + ".png");
    EXPECT_EQ(pack->entries().size(), 2u);
}

// If a texture scrolls, it takes several draws until all of it has been shown.
TEST_F(Packs, TexturesAreDumpedOnceTheyAreComplete) {
    const DuckTextureOptions options;
    std::string written;
    UploadTracker tracker(options, [&](const UploadTracker::Source&, const UploadTracker::PaletteRecord& record) {
        written += fmt::format("{}{} ", record.region.height(), record.outgrown ? " at last" : "");
    });
    tracker.add_upload(640, 0, 16, 32, vram.data());
    for (int rows : {8, 16, 16, 16, 24, 32})
        tracker.each_upload(UPLOAD, [&](UploadTracker::Source& source, const UploadTracker::Piece&) {
            tracker.record(source, vram_rect(640, 0, 16, rows), draw(), false);
            tracker.write_due();
        });
    EXPECT_EQ(written, "16 ");
    tracker.reset();
    EXPECT_EQ(written, "16 32 at last ");
}

TEST_F(Packs, IdenticalFilesAreOnePicture) {
    for (const char* kind : {"keyed/replacements", "hashed"}) fs::create_directories(folder / kind);
    for (int i = 0; i < 3; i++) // files of the same size that differ only in their first byte
        for (const char* name : {"keyed/replacements/texupload-P4-0123456789ABCDEF-{:016X}-16x64-0-0-64x64-P0-15.png",
                                 "hashed/01234567-{:08X}.png"})
            std::ofstream(folder / fmt::format(fmt::runtime(name), i)) << "ABA"[i] << std::string(10000, ' ');
    const auto keyed = DuckTexturePack::open((folder / "keyed").string(), &error);
    const auto hashed = HdTexturePack::open((folder / "hashed").string(), &error);
    ASSERT_TRUE(keyed && hashed) << error;
    EXPECT_EQ(keyed->entries().size(), 3u);
    EXPECT_EQ(hashed->replacements(), 3u);
    const auto check = [](ImageCache& images, const std::vector<ImageCache::Picture>& pictures) {
        std::promise<int> found;
        images.preload(pictures, 1 << 20, 2, [&](const TexturePreloadStats& stats) { found.set_value(stats.candidates); });
        EXPECT_EQ(found.get_future().get(), 2);
        for (size_t i : {0, 1, 2}) EXPECT_EQ(images.picture_of(pictures.at(i).key), pictures[i == 2 ? 0 : i].key);
    };
    check(keyed->images, keyed->pictures());
    check(hashed->images, hashed->pictures());
}

// For a part of a palette, most existing packs use the hash of that many colors from the palette's start.
TEST_F(Packs, RecoloredTexturesAreDistinguished) {
    u16* const palette = &vram[480 * VRAM_W];
    for (int y = 0; y < UPLOAD.height(); y++) std::fill_n(&vram[y * VRAM_W + UPLOAD.x0], UPLOAD.width(), 0x5432);
    const auto count = [&] { return std::distance(fs::directory_iterator(folder / "dumps"), fs::directory_iterator()); };
    DuckTextureKey old = {
        .source_width = 16, .source_height = 32, .width = 64, .height = 32, .palette_min = 2, .palette_max = 5};
    old.source_hash = duck_texture_hash_rect(vram.data(), UPLOAD);
    old.palette_hash = duck_texture_hash_words_le(palette, 4);
    {
        const auto pack = DuckTexturePack::open(folder.string(), &error);
        ASSERT_TRUE(pack && pack->track_upload(640, 0, 16, 32, vram.data())) << error;
        pack->dump_draw(draw(), false);
        pack->flush_dumps();
        EXPECT_EQ(count(), 1);
        write_picture(folder / "replacements" / fs::directory_iterator(folder / "dumps")->path().filename(), 64, 32);
        palette[5] ^= 1;
        ASSERT_TRUE(pack->track_upload(640, 0, 16, 32, vram.data()));
        pack->dump_draw(draw(), false);
        pack->flush_dumps();
        EXPECT_EQ(count(), 2);
    }
    write_picture(folder / "replacements" / (duck_texture_stem(old) + ".png"), 64, 32);
    const auto pack = DuckTexturePack::open(folder.string(), &error);
    ASSERT_TRUE(pack && pack->track_upload(640, 0, 16, 32, vram.data())) << error;
    std::vector<DuckTexturePack::Part> parts;
    ASSERT_EQ(pack->match_parts(draw(), false, &parts), DuckTexturePack::MATCHED);
    EXPECT_EQ(parts[0].from->key.palette_hash, old.palette_hash) << "color 5 isn't among the first four";
    palette[5] ^= 1, palette[0] ^= 1; // color 0 isn't used
    ASSERT_EQ(pack->match_parts(draw(), false, &parts), DuckTexturePack::MATCHED);
    EXPECT_NE(parts[0].from->key.palette_hash, old.palette_hash);
    palette[0] ^= 1;
    ASSERT_EQ(pack->match_parts(draw(), false, &parts), DuckTexturePack::MATCHED);
    ASSERT_EQ(parts.size(), 1u);
    EXPECT_NE(parts[0].from->key.palette_hash, old.palette_hash) << "both fit; the colors in use say more";
}

// Players unpack a pack as it is, and may choose any folder around it.
TEST_F(Packs, AreFoundBelowTheChosenFolder) {
    const std::string picture = "texpage-C16-0123456789ABCDEF-256x256-0-0-32x32.png";
    fs::create_directories(folder / "replacements"); // an empty folder from an earlier try
    for (const char* place : {"Pack/SLZZ-09017/replacements", "Pack/SLZZ-09017", "replacements/menu", "."}) {
        write_picture(folder / place / picture, 32, 32);
        const std::string found = gpu_hd_textures_find_pack(folder.string(), "SLZZ-09017");
        const auto pack = DuckTexturePack::open(found, &error);
        ASSERT_TRUE(pack) << error;
        EXPECT_EQ(pack->entries().size(), 1u) << place;
        fs::remove(folder / place / picture);
    }
    write_picture(folder / "replacements/0123ABCD-index.png", 32, 32);
    EXPECT_TRUE(HdTexturePack::open(gpu_hd_textures_find_pack(folder.string(), "SLZZ-09017"), &error)) << error;
    fs::remove_all(folder / "replacements");
    for (const char* game : {"SLZZ-09017", "SLUS-12345"}) write_picture(folder / game / "replacements" / picture, 32, 32);
    EXPECT_EQ(gpu_hd_textures_find_pack(folder.string(), "SLUS-12345"), (folder / "SLUS-12345").string());
    EXPECT_EQ(gpu_hd_textures_find_pack(folder.string(), "SLES-1"), folder.string()) << "any of them would be a guess";
}

// Decoding thousands of pictures takes too long to wait for, so problems are reported once they are found.
TEST_F(Packs, LargePacksAreCheckedInTheBackground) {
    const fs::path root = folder / "SLZZ-09017", replacements = root / "replacements";
    constexpr u32 SIDE = 1536;
    std::vector<u8> noise(SIDE * SIDE * 4);
    u32 seed = 1;
    for (u8& byte : noise) byte = u8((seed = seed * 1664525 + 1013904223) >> 24);
    const fs::path large = replacements / "texpage-C16-0123456789ABCDEF-256x256-0-0-256x256.png";
    fs::create_directories(replacements);
    ASSERT_TRUE(png_write(large.c_str(), SIDE, SIDE, 4, noise.data()));
    std::string found, message;
    const auto fits = [&] { return gpu_hd_textures_validate_install(folder.string(), "SLZZ-09017", &found, &message); };
    const auto wait = [] {
        for (int i = 0; i < 6000 && gpu_hd_textures_is_validating(); i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    EXPECT_TRUE(fits()) << message;
    EXPECT_EQ(found, root.string());
    EXPECT_EQ(message.find("Installed - 1 images, still being checked"), 0u) << message;
    wait();
    EXPECT_TRUE(fits());
    EXPECT_EQ(message.find("Installed - 1 validated images"), 0u) << message;
    fs::resize_file(large, fs::file_size(large) - 100000); // the rest of a download is missing
    EXPECT_TRUE(fits()) << message;
    wait();
    EXPECT_FALSE(fits());
    EXPECT_EQ(message.find("Not installed - Invalid image"), 0u) << message;
}

TEST_F(Packs, ImagesAreCheckedBeforeTheyAreDecoded) {
    TextureImage image;
    const auto wrong = [&](const std::string& bytes, u64 budget = TEXTURE_BYTES_MAX) {
        const bool good = texture_image_decode(reinterpret_cast<const u8*>(bytes.data()), bytes.size(), budget, &image, &error);
        return good ? "" : error;
    };
    const std::vector<u8> pixels(16 * 16 * 4), png = png_encode(16, 16, 4, pixels.data());
    const std::string whole(png.begin(), png.end());
    EXPECT_EQ(wrong(""), "texture image is empty");
    EXPECT_EQ(wrong(whole.substr(0, 7)), "texture image must be PNG, JPEG, or WebP");
    EXPECT_EQ(wrong(whole.substr(0, 12)), "malformed PNG texture image header");
    EXPECT_EQ(wrong(whole.substr(0, 60)), "malformed PNG/JPEG texture image payload");
    EXPECT_EQ(wrong("P6 4000 4000 65535 \n123456"), "texture image must be PNG, JPEG, or WebP") << "what nobody needs";
    const std::string codes = std::string(13, 0) + "\xBE\xFF\xFF" + std::string(700, 'A'); // more codes than there can be
    const auto part = [](char mark, const std::string& data) {
        return std::string{'\xFF', mark, char((data.size() + 2) >> 8), char(data.size() + 2)} + data;
    };
    const std::string frame("\x08\0\x40\0\x40\1\1\x11\0", 9), scan("\1\1\0\0\x3F\0", 6);
    EXPECT_EQ(wrong("\xFF\xD8" + part('\xDB', '\0' + std::string(64, 1)) + part('\xC0', frame) + part('\xC4', '\0' + codes) +
                    part('\xC4', '\x10' + codes) + part('\xDA', scan) + std::string(2000, 'x')),
              "malformed JPEG texture image header");
    EXPECT_EQ(wrong(whole, 1023), "texture image exceeds decoded RGBA budget (maximum 64 MiB)");
    EXPECT_EQ(wrong(whole, 1024), "");
}

} // namespace
