// Tests showing the game's texts in another language, and options of the game that are kept from run to run.
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/changed_program.h"
#include "runtime/memory/text_memory.h"
#include "runtime/mods/kept_options.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/render/backend.h"
#include "runtime/state/state_file.h"
#include "runtime/translation/text_xlate.h"
#include "tests/disc_rig.h"
#include "tests/guest_rig.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

namespace {
using namespace mips;

enum : u32 { MAIN = 0x80010000, FUNCTION = 0x80011100, TEXT = 0x80020000, STACK = 0x801FFF00 };
constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }

struct TranslationTest : testing::Test {
    TempFolder folder;
    CPUState* cpu = power_on();

    TranslationTest() {
        cpu->gpr[SP] = STACK;
        place(FUNCTION, {addiu(V0, A0, 0), jr(RA), NOP}); // returns its argument
        place(MAIN, {jal(FUNCTION), NOP, jr(ZERO), NOP});
    }
    ~TranslationTest() override { text_xlate_init("/nowhere", ""); }

    void use(const std::string& rows, const char* language = "en") {
        folder.write("translations/a.toml", rows);
        text_xlate_init(folder.path, language);
    }
    static void put(u32 address, const std::string& bytes) {
        for (const char c : bytes) psx_host_write_byte(address++, u8(c));
    }
    static std::string text_at(u32 address, size_t size) {
        std::string text(size, 0);
        for (char& c : text) c = char(psx_guest_read_byte(address++));
        return text;
    }
    // Calls the guest's function with the text. Returns the address that the function finds in a0.
    u32 call_with(const std::string& text) {
        put(TEXT, text);
        cpu->gpr[A0] = TEXT;
        run_from(cpu, MAIN);
        return cpu->gpr[V0];
    }
};

const std::string HELLO("\x83\x6E\x83\x8D\x81\x5B", 6); // harō

TEST_F(TranslationTest, FunctionsGetTheTranslatedText) {
    use("[[entry]]\nsrc_hex = \"836e838d815b\"\nen = \"Hi,\\nyou\"\nde = \"Hallo\"\n"
        "[[entry]]\nsrc_hex = \"zz\"\nen = \"broken\"\n");
    const u32 nul = call_with(HELLO + std::string(2, 0));
    ASSERT_NE(nul, u32(TEXT));
    EXPECT_EQ(text_at(nul, 13), std::string("\x82\x67\x82\x89\x81\x43\x82\x99\x82\x8F\x82\x95", 13)) << "without the line end";
    EXPECT_EQ(text_at(TEXT, 6), HELLO) << "the game's own stays";

    const u32 ffff = call_with(HELLO + "\xFF\xFF");
    EXPECT_EQ(text_at(ffff, 16), "\x82\x67\x82\x89\x81\x43\xFE\xFF\x82\x99\x82\x8F\x82\x95\xFF\xFF");
    EXPECT_EQ(call_with(HELLO + "\x81\x5B" + std::string(2, 0)), u32(TEXT)) << "another text";
    use("[[entry]]\nsrc_hex = \"836e0a838d\"\nen = \"A\\nB\"\n");
    EXPECT_EQ(text_at(call_with("\x83\x6E\n\x83\x8D" + std::string(2, 0)), 5), "\x82\x60\n\x82\x61") << "like the original";
    use("[[entry]]\nsrc_hex = \"836e838d815b\"\nen = \"Hi,\\nyou\"\nde = \"Hallo\"\n");

    text_xlate_init(folder.path, "de");
    EXPECT_EQ(text_at(call_with(HELLO + std::string(2, 0)), 2), "\x82\x67"); // H
    text_xlate_init(folder.path, "jp");
    EXPECT_EQ(call_with(HELLO + std::string(2, 0)), u32(TEXT));
    EXPECT_NE(text_xlate_debug_json("stats").find("\"apply\":false,\"capture\":false,\"table_entries\":1"), std::string::npos);
}

// The game stores the addresses of a menu's labels when it builds the menu, and draws them later.
TEST_F(TranslationTest, TheGameCanKeepItsTexts) {
    use("[[entry]]\nsrc_hex = \"836e838d815b\"\nen = \"A\"\n"
        "[[entry]]\nsrc_hex = \"838d836e815b\"\nen = \"B\"\n");
    const std::string a("\x82\x60\0", 3), b("\x82\x61\0", 3);
    const u32 first = call_with(HELLO + std::string(2, 0));
    const u32 second = call_with("\x83\x8D\x83\x6E\x81\x5B" + std::string(2, 0));
    EXPECT_EQ(call_with(HELLO + std::string(2, 0)), first) << "no new place each time";
    psx_write_byte(first, 'x');
    EXPECT_EQ(text_at(first, 3), a);
    EXPECT_EQ(text_at(second, 3), b);

    StateBytes state;
    boot_state_save_raw(cpu, 0, 0, state);
    use("[[entry]]\nsrc_hex = \"838d836e815b\"\nen = \"Another\"\n");
    text_memory_clear();
    call_with("\x83\x8D\x83\x6E\x81\x5B" + std::string(2, 0));
    EXPECT_NE(text_at(first, 3), a);
    ASSERT_TRUE(boot_state_load_buffer(state.data(), state.size(), 0, 0, cpu));
    EXPECT_EQ(text_at(first, 3), a);
    EXPECT_EQ(text_at(second, 3), b);
    EXPECT_GT(call_with("\x83\x8D\x83\x6E\x81\x5B" + std::string(2, 0)), second) << "behind them";

    state[state.size() - (second - first) * 2 + 3] = 0xFF; // damages the first text's length
    EXPECT_FALSE(boot_state_load_buffer(state.data(), state.size(), 0, 0, cpu));
}

// The console's font has no accents.
TEST_F(TranslationTest, EuropeanLettersLoseOnlyTheirAccents) {
    use("[[entry]]\nsrc_hex = \"836e838d815b\"\nen = \"Déjà: Œuf, Straße, Łódź…\"\nde = \"Deja: OEuf, Strasse, Lodz...\"\n");
    const u32 with = call_with(HELLO + std::string(2, 0));
    text_xlate_init(folder.path, "de");
    EXPECT_EQ(call_with(HELLO + std::string(2, 0)), with);
}

TEST_F(TranslationTest, TextsWithAnAddressAreReplacedInPlace) {
    use("[[glyph_label]]\naddr = 0x80021000\nwidth = 7\nsrc_hex = \"836e838d\"\nen = \"A\"\n"
        "[[msg_sep]]\naddr = 0x80021010\n[[msg_sep]]\naddr = 0x80021012\n"
        "[[entry]]\nsrc_hex = \"6e838d835b81\"\nen = \"Long\"\nram_addr = 0x80021020\nterm = \"ffff\"\n");
    const auto wait = [&] {
        for (int i = 0; i < 512; i++) run_from(cpu, MAIN);
    };
    put(0x80021000, HELLO + "!!");
    put(0x80021010, "\x40\x81\x81\x40");
    put(0x80021020, "\x6E\x83\x8D\x83\x5B\x81!!"); // HELLO with swapped bytes
    wait();
    EXPECT_EQ(text_at(0x80021000, 8), "\x82\x60\x81\x40\x81\x40!!");
    EXPECT_EQ(text_at(0x80021010, 4), "\xFF\xFF\xFF\xFF");
    EXPECT_EQ(text_at(0x80021020, 8), "\x6B\x82\x8F\x82\x8E\x82\xFF\xFF") << "as much as fits";
    put(0x80021010, "\x40\x81");
    wait();
    EXPECT_EQ(text_at(0x80021010, 2), "\xFF\xFF") << "the scene was loaded again";
}

// Players may change the language between saving a state and loading it.
TEST_F(TranslationTest, TextsInPlaceFollowTheLanguage) {
    const std::string rows = "[[glyph_label]]\naddr = 0x80021000\nwidth = 4\nsrc_hex = \"836e838d\"\nen = \"A\"\nde = \"B\"\n";
    const auto label = [&] {
        for (int i = 0; i < 512; i++) run_from(cpu, MAIN);
        return text_at(0x80021000, 4);
    };
    use(rows);
    put(0x80021000, HELLO);
    EXPECT_EQ(label(), "\x82\x60\x81\x40");
    StateBytes state;
    boot_state_save_raw(cpu, 0, 0, state);
    use(rows, "de");
    EXPECT_EQ(label(), "\x82\x61\x81\x40") << "tables were loaded again";
    for (const char* language : {"de", "off"}) {
        use(rows, language);
        ASSERT_TRUE(boot_state_load_buffer(state.data(), state.size(), 0, 0, cpu));
        changed_program_undo();
        text_xlate_on_savestate_loaded();
        EXPECT_EQ(text_at(0x80021000, 4), *language == 'd' ? "\x82\x61\x81\x40" : HELLO.substr(0, 4)) << "at once";
    }
}

TEST_F(TranslationTest, ModsKeepTheRecordOfTextsInPlace) {
    use("[[glyph_label]]\naddr = 0x80021000\nwidth = 6\nsrc_hex = \"836e838d815b\"\nen = \"A\"\n");
    put(0x80021000, HELLO); // while the game is being loaded
    for (int i = 0; i < 512; i++) run_from(cpu, MAIN);
    ASSERT_NE(text_at(0x80021000, 6), HELLO);

    ModsFolder installed;
    installed.add("p", manifest_head("p") + feature("f", true) + patch("f", "0x80022000", "00", "replace = \"09\""));
    ASSERT_TRUE(mod_runtime_initialize(installed.folder.path / "mods", "GAME", MAIN, {}, nullptr));
    ASSERT_TRUE(mod_runtime_commit("", nullptr, true));
    mod_runtime_activate_plugins();
    run_from(cpu, MAIN); // the game starts
    EXPECT_EQ(psx_guest_read_byte(0x80022000), 9);
    changed_program_undo();
    EXPECT_EQ(psx_guest_read_byte(0x80022000), 0);
    EXPECT_EQ(text_at(0x80021000, 6), HELLO);
    mod_runtime_initialize(installed.folder.path / "none", "", 0, {}, nullptr);
    mod_runtime_activate_plugins();
}

TEST_F(TranslationTest, LettersKeepTheOriginalsByteOrder) {
    const struct {
        std::string src_hex, original, en, translated;
    } cases[] = {{"83818382", "\x83\x81\x83\x82", "Me", "\x82\x6C\x82\x85"}, // either byte could be the first
                 {"485089f1959c", "HP\x89\xF1\x95\x9C", "Heal", "\x82\x67\x82\x85\x82\x81"},
                 {"6e838d835b81", "\x6E\x83\x8D\x83\x5B\x81", "A\\nB", "\x60\x82\xFE\xFF\x61\x82"},
                 {"836e838d815b", HELLO, "A\\nB", "\x82\x60\x82\x61\x81\x40"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.src_hex);
        use("[[entry]]\nsrc_hex = \"" + c.src_hex + "\"\nen = \"" + c.en + "\"\nram_addr = 0x80021000\n");
        put(0x80021000, c.original);
        for (int i = 0; i < 512; i++) run_from(cpu, MAIN);
        EXPECT_EQ(text_at(0x80021000, c.translated.size()), c.translated);
    }
    use("[[entry]]\nsrc_hex = \"6e838d835b81\"\nen = \"A\"\n");
    EXPECT_EQ(text_at(call_with("\x6E\x83\x8D\x83\x5B\x81" + std::string(2, 0)), 2), "\x60\x82");
    use("[[entry]]\nsrc_hex = \"4c8ca982e94d4150\"\nen = \"L: map\"\n"); // narrow letters among wide ones
    EXPECT_EQ(text_at(call_with("L\x8C\xA9\x82\xE9MAP" + std::string(2, 0)), 2), "\x82\x6B");
    const std::string narrow = "[[entry]]\nsrc_hex = \"4c656674\"\nen = \"Links\"\n";
    use(narrow);
    EXPECT_EQ(call_with("Left" + std::string(2, 0)), u32(TEXT)) << "its letters couldn't show it";
    use(narrow + "[[entry]]\nsrc_hex = \"836e838d815b\"\nen = \"\"\n");
    EXPECT_NE(call_with("Left" + std::string(2, 0)), u32(TEXT)) << "the rest isn't translated yet";
}

TEST_F(TranslationTest, PicturesOfTextAreReplacedOnUpload) {
    use("[[vram_patch]]\nx = 10\ny = 20\nw = 2\nh = 1\nsrc_hex = \"11112222\"\nen_hex = \"33334444\"\n"
        "[[vram_patch]]\nx = 10\ny = 20\nw = 2\nh = 1\nsrc_hex = \"11112222\"\nen_hex = \"3333\"\n");
    const auto upload = [](u32 x, u32 pixels) {
        for (const u32 word : {0xA0000000, x | 20u << 16, 2u | 1u << 16, pixels}) gpu_write_gp0(word);
    };
    upload(10, 0x22221111);
    EXPECT_EQ(gpu_vram_peek(11, 20), 0x4444);
    upload(10, 0x22221112);
    EXPECT_EQ(gpu_vram_peek(10, 20), 0x1112);
}

TEST_F(TranslationTest, SearchingTakesNoGuestTime) {
    const auto time_of_a_run = [&] {
        const u64 start = psx_cycle_count;
        run_from(cpu, MAIN);
        return psx_cycle_count - start;
    };
    time_of_a_run(); // fills the instruction cache
    const u64 usual = time_of_a_run();
    use("[[msg_sep]]\naddr = 0x80021010\n");
    EXPECT_EQ(time_of_a_run(), usual);
}

// --- Options ---

TEST_F(TranslationTest, OptionsAreRestoredWhenTheGameFirstStoresThem) {
    const std::string file = folder.write("game.options", "# mine\nformat_version=1\nmusic=0x7\nsound=200\nother=1\n");
    PSXTovelV4::GameOption music = {"music", TEXT, 1, FUNCTION + 4, true, 0, 9}, sound = music;
    sound.name = "sound", sound.addr = TEXT + 2, sound.size = 2, sound.init_store_pc = 0, sound.max = 100;
    game_options_configure(file, {music, sound});
    game_start_restore(true);
    game_options_save_now();
    EXPECT_NE(read_all(file).find("\nmusic=7\nsound=0\n"), std::string::npos) << "not lost before the game looks at it";

    place(FUNCTION, {jr(RA), imm_op(43, A0, T0, 0)}); // sw t0, 0(a0): changes both options at once, in a delay slot
    cpu->gpr[A0] = TEXT;
    cpu->gpr[T0] = 0x00050001;
    run_from(cpu, MAIN);
    EXPECT_EQ(text_at(TEXT, 4), std::string("\7\0\5\0", 4));
    put(TEXT, "\3");
    game_options_save_now();
    EXPECT_NE(read_all(file).find("\nmusic=3\n"), std::string::npos);

    folder.write("game.options", "format_version=2\nmusic=5\n");
    game_options_configure(file, {music});
    EXPECT_EQ(psx_game_option_store(TEXT, 1), 1u);
    game_options_save_now();
    EXPECT_NE(read_all(file).find("version=2"), std::string::npos) << "a newer program's";

    folder.write("game.options", "music=5\n" + std::string(1 << 17, '#'));
    game_options_configure(file, {music});
    game_options_save_now();
    EXPECT_TRUE(read_all(file).starts_with("music=5\n")) << "couldn't be read";
    game_start_restore(false);
}

} // namespace
