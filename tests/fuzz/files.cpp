// Fuzz targets for files that players bring or edit, and for programs that the translator reads.
#include "common/png.h"
#include "common/texture_images.h"
#include "config/bios_profile.h"
#include "config/game_config.h"
#include "config/game_options.h"
#include "config/keybinds.h"
#include "config/pad_file.h"
#include "config/user_settings.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/gte/gte.h"
#include "runtime/input/gamepad_map.h"
#include "tests/disc_rig.h"
#include "tests/fuzz/fuzz.h"
#include "translator/tables.h"

#include <stb/stb_image_write.h>
#include <webp/encode.h>

static const TempFolder& folder() {
    static const TempFolder folder;
    return folder;
}

// --- Memory cards: the first byte chooses the file's length ---

static std::vector<std::string> card_seeds() {
    std::string card(CARD_BYTES, 0);
    memcard_format(reinterpret_cast<u8*>(card.data()));
    return {"\1" + card.substr(0, 64 * CARD_FRAME_BYTES), "\2" + card.substr(0, 300), "\3" + card.substr(0, 300)};
}

static void take_card(std::span<const u8> input) {
    if (input.empty()) return;
    std::string file = as_string(input.subspan(1));
    const size_t lengths[] = {file.size(), CARD_BYTES, CARD_BYTES + file.size(), 2 * CARD_BYTES + 1};
    file.resize(lengths[input[0] % 4]);
    const std::string path = folder().write("card.mcd", file).string();
    MemcardSummary summary;
    memcard_summary_path(path.c_str(), &summary);
    const MemcardChoice cards[CARD_SLOTS] = {{path.c_str(), true}, {nullptr, false}};
    memcard_init_slots(nullptr, cards);
    u8 frame[CARD_FRAME_BYTES];
    memcard_read_sector(0, CARD_FRAMES - 1, frame);
    memcard_reload_bound();
    if (read_all(path) != file) abort(); // nothing may be written to the card
}

// --- Settings ---

static std::vector<std::string> settings_seeds() {
    psx_keybinds_init(folder().path.string());
    return {first_input_ini() + "[mapping.0300ab]\ncross = b, leftx+, dpad_up\n", read_all(folder().path / "keybinds.ini"),
            "[video]\nfov_scale = 1.5\n"};
}

static void take_settings(std::span<const u8> input) {
    const std::string text = as_string(input);
    read_gamepad_maps(text);
    const std::string guid = "0300ab";
    PadFile pads = read_pad_file(pad_rows(), text);
    set_pad_sources(pads, guid, 4, "b, x");
    if (pads.find(guid)->sources[4] != "b, x") abort();
    forget_pad(pads, guid);
    if (pads.find(guid)) abort();
    folder().write("keybinds.ini", text);
    psx_keybinds_init(folder().path.string());
    psx_projection_scale_load_config(folder().write("game.toml", text));
}

// --- Configuration: each reader may refuse, and what the writers make of it can be read again ---

static std::vector<std::string> config_seeds() {
    const std::string game = "[game]\nname = 'T'\nexe = 'x'\nload_address = '80010000'\ntext_size = '1000'\n"
                             "[toveliler]\nseeds = 's'\n";
    return {game + "[widescreen.cull]\nbias_sites = ['1']\n[controller]\ndefault_mode = 'digital'\n",
            game + "[timing]\nguest_cycle_scale_gate = {addr = 0x80001002, value = 1, size = 2}\n"
                   "[runtime]\nwarm_cd_routes = [{arm_lba = 1, lbas = [2, 3]}]\n",
            game + "[[mod_immediate.sites]]\naddress = '4'\nexpected = '24820001'\ngroup = 0\nvalues = [1]\n",
            "[video]\nrenderer = 'vulkan'\nfov_scale = 1.5\n[bios]\npath = 'a/b.bin'\n"
            "[controller]\np1_device = 'x'\ndeadzone = 5\n",
            "[[option]]\nname = 'x'\naddr = '800F0000'\nsize = 1\nmax = 3\n"};
}

template <typename Read> static void try_to(Read read) {
    try {
        read();
    } catch (const std::exception&) {
    }
}

static void take_config(std::span<const u8> input) {
    using namespace PSXTovelV4;
    const std::filesystem::path file = folder().write("config.toml", as_string(input));
    try_to([&] { overlay_codegen_config_hash(load_game_config(file)); });
    try_to([&] { load_bios_config(file); });
    try_to([&] { load_game_options(file); });
    UserSettings settings = load_user_settings(file);
    if (settings.syntax_error) return;
    const std::filesystem::path saved = folder().path / "saved.toml";
    if (!save_user_settings(saved, settings) || load_user_settings(saved).syntax_error) abort();
    if (upsert_game_toml_controller_bool(file, "multitap_analog", false) && load_user_settings(file).multitap_analog) abort();
}

// --- Programs: a PS-X EXE, or addresses in one ---

static std::vector<std::string> program_seeds() {
    return {read_all("guest/test_hello.exe"), read_all("guest/test_threads.exe"), "80010000\n80010040 # a function\n"};
}

static void take_program(std::span<const u8> input) {
    const std::string path = folder().write("program.exe", as_string(input)).string();
    Image image;
    std::string error;
    if (read_program(path, image, error)) {
        write_sources(image, discover(image), {"program", 3});
        return;
    }
    static const std::string code = folder().write("code.bin", std::string(4096, 0)).string();
    if (!read_overlay(code, 0x80010000, image, error)) abort();
    read_seeds(path, image, error);
}

// --- Pictures ---

static std::vector<std::string> picture_seeds() {
    constexpr int SIDE = 20;
    std::vector<u8> pixels(SIDE * SIDE * 4);
    for (size_t i = 0; i < pixels.size(); i++) pixels[i] = u8(i * i);
    const std::vector<u8> png = png_encode(SIDE, SIDE, 4, pixels.data());
    std::string jpeg;
    const auto add = [](void* to, void* data, int size) { static_cast<std::string*>(to)->append((char*)data, size_t(size)); };
    stbi_write_jpg_to_func(add, &jpeg, SIDE, SIDE, 4, pixels.data(), 90);
    u8* webp[2];
    const size_t sizes[] = {WebPEncodeRGBA(pixels.data(), SIDE, SIDE, SIDE * 4, 80, &webp[0]),
                            WebPEncodeLosslessRGBA(pixels.data(), SIDE, SIDE, SIDE * 4, &webp[1])};
    std::vector<std::string> seeds = {{png.begin(), png.end()}, jpeg};
    for (int i = 0; i < 2; i++) {
        seeds.push_back(as_string({webp[i], sizes[i]}));
        WebPFree(webp[i]);
    }
    return seeds;
}

static void take_picture(std::span<const u8> input) {
    constexpr u64 BUDGET = 4 << 20;
    TextureImage size, image;
    const bool known = texture_image_probe(input.data(), input.size(), BUDGET, &size, nullptr);
    if (!texture_image_decode(input.data(), input.size(), BUDGET, &image, nullptr)) return;
    if (!known || image.pixels.size() != size_t(size.width) * size.height * 4) abort();
}

static const FuzzTarget s_targets[] = {{"picture", picture_seeds, take_picture},
                                       {"card", card_seeds, take_card},
                                       {"settings", settings_seeds, take_settings},
                                       {"config", config_seeds, take_config},
                                       {"program", program_seeds, take_program}};
const FuzzTargets FILE_TARGETS = s_targets;
