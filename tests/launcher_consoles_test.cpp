// Tests what the launcher has for other consoles: patches, saves and picture filters. Also tests the launcher's UDP ports.
#include "common/bytes.h"
#include "common/crc32.h"
#include "config/keybinds.h"
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/consoles.h"
#include "launcher/consoles/frame_filters.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/consoles/rom_patch.h"
#include "launcher/consoles/settings_file.h"
#include "launcher/model/input.h"
#include "launcher/online/udp_ports.h"
#include "launcher/shell/shell.h"
#include "launcher/text.h"
#include "platform/files.h"
#include "tests/disc_rig.h"

#include <SDL3/SDL.h>
#include <filesystem>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

std::vector<u8> bytes(std::string_view text) { return {text.begin(), text.end()}; }
using namespace std::string_view_literals;

TEST(RomPatch, AppliesIpsPatches) {
    const std::vector<u8> source = bytes("abcdef");
    const struct {
        std::string_view patch, result;
        bool applies;
    } cases[] = {
        {"PATCH\0\0\1\0\2XYEOF"sv, "aXYdef"sv, true},
        {"PATCH\0\0\4\0\0\0\3zEOF"sv, "abcdzzz"sv, true},
        {"PATCH\0\0\x8\0\1!"sv, "abcdef\0\0!"sv, true}, // a patch without an end marker
        {"IPS32\0\0\0\2\0\1-EEOF"sv, "ab-def"sv, true},
        {"PATCH\0\0\1\0\5XY"sv, ""sv, false}, // the data is incomplete
        {"PATCHEEOF"sv, ""sv, false},         // only large files have this end marker
        {"OTHER\0\0\1\0\1X"sv, ""sv, false},
        {"PATCH"sv, ""sv, false},
    };
    for (const auto& c : cases) {
        std::vector<u8> out;
        EXPECT_EQ(rom_patch_apply(source, bytes(c.patch), out), c.applies) << c.patch;
        EXPECT_EQ(out, bytes(c.result)) << c.patch;
    }
}

std::vector<u8> bps(std::string_view source, std::string_view target, std::string_view actions) {
    std::vector<u8> patch = bytes("BPS1");
    for (const size_t size : {source.size(), target.size(), size_t(0)}) patch.push_back(u8(size | 0x80));
    patch.insert(patch.end(), actions.begin(), actions.end());
    const auto add_crc = [&](const void* data, size_t size) {
        u8 crc[4];
        store_le32(crc, crc32_compute(data, size));
        patch.insert(patch.end(), crc, crc + 4);
    };
    add_crc(source.data(), source.size());
    add_crc(target.data(), target.size());
    add_crc(patch.data(), patch.size());
    return patch;
}

TEST(RomPatch, AppliesBpsPatches) {
    // The target has "ab" from the same position, "X" from the patch, "de" from the source, and "Xde" from the target itself.
    constexpr std::string_view source = "abcdef", target = "abXdeXde", actions = "\x84\x81X\x86\x86\x8B\x84";
    std::vector<u8> out, patch = bps(source, target, actions);
    EXPECT_TRUE(rom_patch_apply(bytes(source), patch, out));
    EXPECT_EQ(out, bytes(target));
    EXPECT_FALSE(rom_patch_apply(bytes("abcdeg"), patch, out)); // the source is a different file
    EXPECT_TRUE(out.empty());
    // The patch has one action too many.
    EXPECT_FALSE(rom_patch_apply(bytes(source), bps(source, target, "\x84\x81X\x86\x86\x8B\x84\x80"), out));
    for (size_t i = 0; i < patch.size(); i++) {
        std::vector<u8> damaged = patch;
        damaged[i] ^= 0x10;
        EXPECT_FALSE(bps_apply(bytes(source), damaged, out)) << i;
    }
}

class Cartridge : public testing::Test {
protected:
    void SetUp() override {
        fs::current_path(folder);
        info.system_name = "SUPER NINTENDO";
    }
    void TearDown() override { fs::current_path(before); }
    const char* file(const char* name, const std::vector<u8>& content) {
        EXPECT_TRUE(write_file_atomic(name, content.data(), content.size()));
        return name;
    }
    const TempFolder temp;
    const fs::path before = fs::current_path(), &folder = temp.path;
    TovelLauncherCGameInfo info = {};
    LauncherModel model;
};

TEST_F(Cartridge, IsComparedWithKnownOnes) {
    const TovelLauncherCKnownDump known[] = {{"Game (Europe)", nullptr, nullptr, "352441C2", "Yours is newer.", 0}};
    info.title = "Game";
    info.expected_crc32 = crc32_compute("abd", 3);
    info.expected_crc32_set = 1;
    info.known_dumps = known;
    info.known_dump_count = 1;
    const struct {
        std::string_view content;
        const char *headline, *message;
    } cases[] = {{"abd"sv, "ROM verified", ""},
                 {"abc"sv, "Wrong ROM", "This is Game (Europe). Game needs the ROM it was built from (CRC32 "},
                 {"PK\3\4...."sv, "Archive, not a ROM", "This is a ZIP archive, not a ROM."},
                 {"other"sv, "ROM not recognized", "This file matches no known dump"},
                 {""sv, "ROM unreadable", "This file is empty."}};
    launcher_model_init(&model, nullptr, &info, nullptr);
    for (const auto& c : cases) {
        launcher_model_set_rom(&model, file("game.sfc", bytes(c.content)));
        EXPECT_EQ(launcher_model_rom_headline(&model), c.headline);
        EXPECT_TRUE(model.game.message.starts_with(c.message)) << model.game.message;
    }
}

TEST_F(Cartridge, KeepsAPasswordInItsSave) {
    info.password_save_path = "game.srm";
    info.password_record_offset = 8;
    file("game.srm", bytes("progress"));
    launcher_model_init(&model, nullptr, &info, nullptr);
    EXPECT_EQ(model.password, "");
    launcher_model_password_commit(&model, "1234 5678-8765");
    for (const char* refused : {"12345678876", "1234567887659", "123456788769"})
        launcher_model_password_commit(&model, refused);
    EXPECT_EQ(model.password, "1234-5678-8765");
    std::string save;
    ASSERT_EQ(read_text_file("game.srm", save, 1 << 20), FileRead::ok);
    EXPECT_EQ(save.size(), 2048u);
    EXPECT_TRUE(save.starts_with("progress"));
}

TEST_F(Cartridge, HasAKeyForEachOfItsButtons) {
    const struct {
        const char* console;
        std::vector<std::string> keys;
    } cases[] = {
        {"GAME BOY ADVANCE", {"Up", "Down", "Left", "Right", "X", "Z", "C", "V", "Return", "Right Shift"}},
        {"NINTENDO DS", {"Up", "Down", "Left", "Right", "X", "Z", "S", "A", "C", "V", "Return", "Right Shift"}},
    };
    for (const auto& c : cases) {
        info.system_name = c.console;
        launcher_model_init(&model, nullptr, &info, nullptr);
        launcher_binds_load(&model, nullptr, nullptr);
        for (u32 row = 0; row < c.keys.size(); row++) {
            const u32 key = u32(SDL_GetScancodeFromName(c.keys[row].c_str()));
            EXPECT_EQ(model.key_labels[0][row], psx_keybinds_control_label(int(key))) << model.profile->buttons[row];
        }
    }
}

TEST_F(Cartridge, ShowsWhichGamepadsAreConnected) {
    const LauncherGamepadInfo pads[] = {{7, "Pad", "ab12", 0, 0}, {8, "Pad", "ab12", 0, 0}};
    for (const char* console : {"SUPER NINTENDO", "NINTENDO 64"}) {
        info.system_name = console;
        launcher_model_init(&model, nullptr, &info, nullptr);
        launcher_binds_load(&model, nullptr, nullptr);
        for (const int player : {0, 1})
            launcher_model_set_source(&model, player, SOURCE_GAMEPAD, int(pads[player].id), "Pad", "ab12");
        const auto sync = [&](int first, int count) {
            launcher_binds_sync_psx_pad_sources(&model, pads + first, count);
            launcher_binds_hydrate_snes_pad_names(&model, pads + first, count);
            return std::pair(model.settings.pad_id[0], model.settings.pad_id[1]);
        };
        EXPECT_EQ(sync(0, 2), std::pair(7, 8)) << console;
        EXPECT_EQ(sync(0, 0), std::pair(0, 0)) << console;
        EXPECT_EQ(sync(0, 2), std::pair(7, 8)) << console;
    }
}

TEST_F(Cartridge, RemembersWhatAimsItsLightGun) {
    TovelLauncherCSettings settings = {};
    info.light_gun_offered = info.light_gun_in_settings = 1;
    for (const bool mouse : {false, true}) {
        launcher_model_init(&model, &settings, &info, nullptr);
        launcher_model_toggle_zapper_mouse(&model);
        EXPECT_EQ(model.zapper_mouse, mouse);
        settings = model.settings;
    }
    const TovelLauncherCSettings defaults = {};
    info.defaults = &defaults;
    launcher_model_init(&model, &settings, &info, nullptr);
    launcher_model_toggle_zapper_mouse(&model);
    launcher_model_restore_defaults(&model);
    EXPECT_TRUE(model.zapper_mouse);
}

TEST_F(Cartridge, WritesOnlySettingsThatChanged) {
    const std::string text = "[Graphics]\nWindowScale = 3 # mine\nFullscreen = 9\n[Sound]\nVolume = 40\n";
    file("config.ini", bytes(text));
    TovelLauncherCSettings settings = {};
    launcher_settings_load(&settings, &info);
    EXPECT_EQ(settings.window_scale, 3);
    EXPECT_EQ(settings.fullscreen, 0); // the file's 9 isn't a valid value
    const TovelLauncherCSettings before = settings;
    settings.volume = 55;
    settings.source[0] = SOURCE_GAMEPAD;
    launcher_settings_save(&settings, &before, &info);
    std::string written;
    ASSERT_EQ(read_text_file("config.ini", written, 1 << 20), FileRead::ok);
    EXPECT_EQ(written, "[Graphics]\nWindowScale = 3 # mine\nFullscreen = 9\n[Sound]\nVolume = 55\n\n[Controller]\n"
                       "SourceP1 = 2\n\n[GamepadMap]\nEnableGamepad1 = true\n");
}

TEST(FrameFilters, BlendFramesAndSoftenFlashes) {
    constexpr int SIDE = 8, STRIDE = SIDE * 4;
    std::vector<u32> frame(SIDE * SIDE);
    const auto show = [&](auto* filter, auto apply, u32 pixel) {
        std::fill(frame.begin(), frame.end(), pixel);
        return apply(filter, frame.data(), SIDE, SIDE, STRIDE);
    };
    tovel_frame_blend* blend = tovel_frame_blend_create();
    EXPECT_EQ(show(blend, tovel_frame_blend_apply, 0xFF204060), 0);
    EXPECT_EQ(show(blend, tovel_frame_blend_apply, 0xFF406080), 1);
    EXPECT_EQ(frame[9], 0xFF305070);
    EXPECT_EQ(show(blend, tovel_frame_blend_apply_holding, 0xFF000000), 1);
    EXPECT_EQ(frame[9], 0xFF203040u);
    tovel_frame_blend_destroy(blend);

    tovel_flash_guard* guard = tovel_flash_guard_create();
    EXPECT_EQ(show(guard, tovel_flash_guard_apply, 0xFF000000), 0);
    EXPECT_EQ(show(guard, tovel_flash_guard_apply, 0xFFFFFFFF), 1);
    EXPECT_LE(frame[0] & 255, 12u);
    for (int i = 0; i < 10; i++) show(guard, tovel_flash_guard_apply, i % 2 ? 0xFFFFFFFF : 0xFF000000);
    EXPECT_LE(frame[0] & 255, 40u); // still dimmed, because the picture keeps flashing
    tovel_flash_guard_stats stats;
    tovel_flash_guard_get_stats(guard, &stats);
    EXPECT_EQ(stats.frames_seen, 12u);
    EXPECT_TRUE(stats.holding);
    tovel_flash_guard_destroy(guard);
}

TEST(UdpPorts, AreReadAndChanged) {
    for (const auto& [endpoint, port] : {std::pair("host:7781", 7781), {"host:0", 7777}, {"host:", 7777}, {"host", 7777}})
        EXPECT_EQ(launcher_endpoint_port(endpoint), port);
    char text[32] = ":5000";
    EXPECT_EQ(launcher_endpoint_set_port(text, sizeof text, 7780), 0);
    EXPECT_STREQ(text, "0.0.0.0:7780");
    EXPECT_EQ(launcher_endpoint_set_port(text, 12, 7780), -1);
    EXPECT_EQ(launcher_udp_prepare_guest_bind(text, sizeof text), 0);
    EXPECT_TRUE(launcher_udp_port_available(launcher_endpoint_port(text)));
    EXPECT_FALSE(launcher_udp_port_available(0));
}

} // namespace
