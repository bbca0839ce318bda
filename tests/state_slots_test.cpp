// Tests the player's savestate slots: their files, and how requests to save and load are handled.
#include "tests/state_rig.h"

#include "common/png.h"
#include "runtime/netplay/netplay.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "runtime/state/slot_menu.h"
#include "textures/textures.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

class StateSlots : public testing::Test {
protected:
    TempFolder folder;
    CPUState* cpu = busy::power_on_without_card();
    StateSlots() { configure(); }
    ~StateSlots() override {
        savestate_finish();
        savestate_set_disc_scope(0);
        savestate_set_content_scope("");
        savestate_set_title_blocked(false);
    }
    void configure(const std::string& game = "") {
        savestate_configure(folder.path, memory_get_bios_checksum(), 0x80010000, "openbios", memory_get_bios_checksum(), game);
    }
    std::string name_of(int slot) { return fs::path(savestate_slot_path(slot)).filename(); }
    // Runs the guest until all requests are done.
    void play() {
        for (int i = 0; i < 1000 && savestate_pending(); i++) busy::run_to_frame(cpu, interrupts_vblank_count() + 1);
    }
};

TEST_F(StateSlots, AreNamedAfterTheirGameDiscAndMods) {
    const std::string mods(64, 'a');
    configure("ABCD-12345");
    EXPECT_EQ(savestate_slot_path(3), (folder.path / "openbios/ABCD-12345/state_80010000_slot03.pst").string());
    configure();
    EXPECT_EQ(savestate_slot_path(3), (folder.path / "openbios/state_80010000_slot03.pst").string());
    savestate_set_disc_scope(2);
    EXPECT_EQ(name_of(11), "state_80010000_disc2_slot11.pst");
    EXPECT_TRUE(savestate_set_content_scope(mods));
    EXPECT_EQ(name_of(0), "state_80010000_disc2_mods_" + mods + "_slot00.pst");
    for (int slot : {-1, 12}) EXPECT_EQ(savestate_slot_path(slot), "");
    EXPECT_FALSE(savestate_set_content_scope("../" + mods.substr(3)));
    EXPECT_EQ(savestate_slot_path(0), "");
    EXPECT_FALSE(savestate_request_save(0));
}

TEST_F(StateSlots, SaveAndLoad) {
    constexpr u32 UNUSED = 0x80180000; // memory that the guest doesn't use
    psx_write_word(UNUSED, 1);
    EXPECT_FALSE(savestate_slot_exists(4));
    ASSERT_TRUE(savestate_request_save(4));
    EXPECT_TRUE(savestate_get_status().pending);
    EXPECT_NE(savestate_status_json().find("\"wait\":\"boundary\""), std::string::npos);
    play();
    EXPECT_TRUE(savestate_slot_exists(4));
    EXPECT_TRUE(savestate_slot_compatible(4, nullptr));
    EXPECT_EQ(savestate_last_save_pc() & 3, 0u);
    const SavestateStatus saved = savestate_get_status();
    EXPECT_TRUE(saved.last_ok && !saved.pending && !saved.last_was_load);

    psx_write_word(UNUSED, 2);
    busy::run_to_frame(cpu, interrupts_vblank_count() + 5);
    ASSERT_TRUE(savestate_request_load(4));
    play();
    EXPECT_EQ(psx_read_word(UNUSED), 1u);
    EXPECT_TRUE(savestate_take_load_completed());
    EXPECT_FALSE(savestate_take_load_completed());
    EXPECT_EQ(savestate_get_status().generation, saved.generation + 1);
}

TEST_F(StateSlots, WaitUntilTheGameHasSavedOnItsCard) {
    savestate_request_save(4);
    play();
    cpu = busy::power_on();
    ASSERT_TRUE(busy::load(cpu, busy::first_state()));
    busy::run_to_frame(cpu, interrupts_vblank_count() + 10);
    savestate_request_save(5);
    savestate_request_load(4);
    busy::run_to_frame(cpu, interrupts_vblank_count() + 90);
    EXPECT_FALSE(savestate_slot_exists(5)) << "it would go on with that save whenever it is loaded";
    EXPECT_FALSE(savestate_take_load_completed()) << "half a save would be left";
    memcard_rebind_path(0, ""); // removes the card, so that no save is left to wait for
    play();
    EXPECT_TRUE(savestate_slot_exists(5));
    EXPECT_TRUE(savestate_take_load_completed());
}

TEST_F(StateSlots, CanBeSavedAfterTheirFolderWasDeleted) {
    fs::remove_all(folder.path / "openbios");
    savestate_request_save(4);
    play();
    EXPECT_TRUE(savestate_slot_exists(4));
}

TEST_F(StateSlots, ArentSavedInPlaceOfARemovedFolder) {
    const fs::path stick = folder.path / "stick";
    fs::create_directory(stick);
    savestate_configure(stick / "savestates", memory_get_bios_checksum(), 0x80010000, "openbios", 0);
    fs::rename(stick, folder.path / "elsewhere");
    savestate_request_save(4);
    play();
    EXPECT_TRUE(savestate_take_save_failed());
    EXPECT_FALSE(savestate_write_slot(4, "state", 5));
    EXPECT_FALSE(fs::exists(stick));
}

TEST_F(StateSlots, AreHandledByTheSessionLayerInNetplay) {
    static int s_is_host, s_saves, s_loads;
    g_netplay_layer.is_host = [] { return s_is_host; };
    g_netplay_layer.request_save = [] { return ++s_saves; };
    g_netplay_layer.request_load = [] { return ++s_loads; };
    g_netplay_active = 1;
    EXPECT_FALSE(savestate_request_save(1));
    EXPECT_EQ(s_saves, 0) << "only the host may";
    s_is_host = 1;
    EXPECT_TRUE(savestate_request_save(1) && savestate_request_load(1));
    EXPECT_EQ(s_saves + s_loads, 2);
    EXPECT_FALSE(savestate_pending());

    constexpr u32 UNUSED = 0x80180000; // memory that the guest doesn't use
    s_is_host = 0;
    psx_write_word(UNUSED, 1);
    EXPECT_TRUE(savestate_request_save_protocol(1));
    play();
    std::vector<u8> state;
    ASSERT_TRUE(savestate_read_slot(1, state));
    u32 bios, entry;
    savestate_get_integrity(&bios, &entry);
    EXPECT_TRUE(boot_state_check_buffer(state.data(), state.size(), bios, entry, nullptr));
    fs::remove(savestate_slot_path(1));
    psx_write_word(UNUSED, 2);
    EXPECT_TRUE(savestate_request_load_blob_protocol(state.data(), state.size()));
    play();
    EXPECT_EQ(psx_read_word(UNUSED), 1u);
    EXPECT_EQ(savestate_get_status().last_slot, -1) << "it isn't in any of this player's slots";
    EXPECT_TRUE(savestate_write_slot(2, state.data(), state.size()));
    psx_write_word(UNUSED, 2);
    EXPECT_TRUE(savestate_request_load_protocol(2));
    play();
    EXPECT_EQ(psx_read_word(UNUSED), 1u);
    EXPECT_EQ(s_saves + s_loads, 2);
    g_netplay_active = 0;
    g_netplay_layer = {};
}

TEST_F(StateSlots, RememberWhereTexturesAreInVram) {
    const std::vector<u8> pixels(4 * 4 * 4, 200);
    fs::create_directory(folder.path / "pack");
    ASSERT_TRUE(png_write((folder.path / "pack/0123ABCD-index.png").c_str(), 4, 4, 4, pixels.data()));
    std::string error, uploads, after;
    ASSERT_TRUE(gpu_hd_textures_configure(folder.path / "pack", true, false, &error)) << error;
    gpu_hd_textures_track_upload(960, 480, 16, 32);
    ASSERT_EQ(gpu_hd_textures_debug_uploads_at(960, 480, &uploads), 1);
    savestate_request_save(2);
    play();
    const fs::path kept = fs::path(savestate_slot_path(2)).replace_extension("hdres");
    EXPECT_TRUE(fs::exists(kept));

    gpu_hd_textures_invalidate(960, 480, 16, 32);
    savestate_request_load(2);
    play();
    gpu_hd_textures_debug_uploads_at(960, 480, &after);
    EXPECT_EQ(after, uploads);
    gpu_hd_textures_shutdown();
    savestate_request_save(2);
    play();
    EXPECT_FALSE(fs::exists(kept));
}

TEST_F(StateSlots, ThatAreDamagedDontStopTheGame) {
    const u64 before = psx_cycle_count;
    ASSERT_TRUE(savestate_request_load(1)); // this slot is empty
    play();
    EXPECT_TRUE(savestate_take_load_failed());
    std::string reason;
    EXPECT_FALSE(savestate_slot_compatible(1, &reason));
    EXPECT_EQ(reason, "missing");

    StateBytes larger = busy::save(cpu); // the state of a machine with 8 MiB
    store_le32(&larger[32], load_le32(&larger[32]) ^ 0x384D4252);
    write_file_atomic(savestate_slot_path(1), larger.data(), larger.size());
    EXPECT_FALSE(savestate_request_load(1));

    StateBytes elsewhere = busy::save(cpu);
    // An exception vector, and addresses without code.
    for (const u32 pc : {0x80000080u, 0x90000000u, 0x1F801000u, 0x80010002u}) {
        store_le32(&elsewhere[36 + 16 + 128], pc);
        write_file_atomic(savestate_slot_path(1), elsewhere.data(), elsewhere.size());
        ASSERT_TRUE(savestate_request_load(1));
        play();
        EXPECT_TRUE(savestate_take_load_failed()) << pc;
    }
    EXPECT_GT(psx_cycle_count, before);
}

TEST_F(StateSlots, SayWhyAStateCantBeLoaded) {
    static std::string s_said;
    static constexpr auto SAY = [](bool, int, const char* message) { s_said = message ? message : ""; };
    static const StateHooks HOOKS = {SAY, SAY, [] {}, [] {}};
    g_state_hooks = &HOOKS;
    fs::create_directory(savestate_slot_path(2));
    EXPECT_TRUE(savestate_request_load(2));
    play();
    EXPECT_EQ(s_said, "not a regular file") << "what can't be read may be whole";
    fs::remove(savestate_slot_path(2));

    savestate_set_program(0x1234);
    savestate_set_disc_scope(1);
    savestate_request_save(1);
    play();
    EXPECT_EQ(savestate_slot_fault(1), nullptr);

    savestate_set_program(0x5678); // the game was rebuilt by its author
    ASSERT_NE(savestate_slot_fault(1), nullptr);
    EXPECT_FALSE(savestate_request_load(1));
    EXPECT_NE(s_said.find("another version of this game"), s_said.npos) << s_said;
    EXPECT_TRUE(savestate_request_load(1)) << "who insists may try";
    play();

    constexpr size_t LAYOUT_AT = 32;
    std::string saved = read_all(savestate_slot_path(1));
    saved[LAYOUT_AT]++; // as if a mod had allocated memory
    write_file_atomic(savestate_slot_path(4), saved.data(), saved.size());
    EXPECT_FALSE(savestate_request_load(4));
    EXPECT_NE(s_said.find("other mods"), s_said.npos) << s_said;

    savestate_configure(folder.path, 1, 0x80010000, "openbios", 1); // our BIOS was rebuilt, too
    EXPECT_FALSE(savestate_request_load(1));
    EXPECT_FALSE(savestate_request_load(1));
    EXPECT_NE(s_said.find("another BIOS"), s_said.npos) << s_said;

    savestate_set_disc_scope(2);
    EXPECT_EQ(savestate_slot_elsewhere(1), "ON DISC 1");
    savestate_set_disc_scope(0); // a state from before the title's second disc was described
    write_file_atomic(savestate_slot_path(3), "state", 5);
    savestate_set_disc_scope(1);
    EXPECT_EQ(savestate_slot_elsewhere(3), "DISC UNKNOWN");
    savestate_set_content_scope(std::string(64, 'a'));
    EXPECT_EQ(savestate_slot_elsewhere(1), "OTHER MODS");
    EXPECT_EQ(savestate_slot_elsewhere(2), "");
    savestate_set_program(0);
    g_state_hooks = nullptr;
}

TEST_F(StateSlots, OfTheFirstDiscAreFoundWithAndWithoutTheOthers) {
    savestate_set_program(0x1234);
    savestate_request_save(1);
    play();
    const i64 yesterday = savestate_slot_mtime(1) - 24 * 60 * 60;
    fs::last_write_time(savestate_slot_path(1), fs::last_write_time(savestate_slot_path(1)) - std::chrono::hours(24));
    savestate_set_disc_scope(2);
    configure();
    EXPECT_FALSE(savestate_slot_exists(1));
    savestate_set_disc_scope(1);
    EXPECT_EQ(savestate_slot_mtime(1), yesterday);
    static StateThumbnail picture;
    EXPECT_TRUE(savestate_read_thumb(1, picture));

    savestate_request_save(2);
    play();
    savestate_set_disc_scope(0);
    configure();
    EXPECT_TRUE(savestate_slot_exists(1));
    EXPECT_TRUE(savestate_slot_exists(2));

    savestate_request_save(3);
    play();
    savestate_set_program(0x5678); // slot 3 then belongs to another disc, which was played alone
    savestate_set_disc_scope(1);
    configure();
    EXPECT_FALSE(savestate_slot_exists(3));
    savestate_set_program(0);
}

TEST_F(StateSlots, HandleSavesBeforeLoads) {
    ASSERT_TRUE(savestate_request_save(2));
    ASSERT_TRUE(savestate_request_save(3));
    ASSERT_TRUE(savestate_request_load(3));
    play();
    EXPECT_TRUE(savestate_slot_exists(2));
    EXPECT_TRUE(savestate_take_load_completed());
}

TEST_F(StateSlots, CanBeDisabledByTheTitle) {
    ASSERT_TRUE(savestate_request_save(5));
    savestate_set_title_blocked(true);
    play();
    EXPECT_FALSE(savestate_slot_exists(5));
    EXPECT_FALSE(savestate_request_load(5));
}

TEST_F(StateSlots, HaveThumbnails) {
    gpu_write_gp1(0x03000000);                                                               // display on
    gpu_write_gp1(0x05000000);                                                               // shows VRAM's corner
    for (u32 x = 0; x < 1024 * 240; x++) gpu_get_vram()[x] = x % 1024 < 160 ? 0x1F : 0x7C00; // half red, half blue
    ASSERT_TRUE(savestate_request_save(7));
    static StateThumbnail now, read;
    savestate_capture_thumb(now);
    EXPECT_FALSE(savestate_read_thumb(7, read));
    busy::run_to_frame(cpu, interrupts_vblank_count() + 1);
    savestate_finish();
    ASSERT_TRUE(savestate_read_thumb(7, read));
    EXPECT_EQ(read.pixels[95 * 128 + 0], 0xFFF80000);
    EXPECT_EQ(read.pixels[95 * 128 + 127], 0xFF0000F8);
    EXPECT_EQ(read.pixels[95 * 128 + 127], now.pixels[95 * 128 + 127]);

    const u32* pixels;
    int width, height;
    EXPECT_FALSE(psx_savestate_menu_overlay_image(&pixels, &width, &height));
    psx_savestate_menu_set_state(true, 7);
    ASSERT_TRUE(psx_savestate_menu_overlay_image(&pixels, &width, &height));
    EXPECT_EQ(std::count(pixels, pixels + width * height, 0xFF0000F8u),
              std::count(read.pixels, std::end(read.pixels), 0xFF0000F8u));
    psx_savestate_menu_set_state(false, 7);
}

TEST_F(StateSlots, MigrateOldStates) {
    fs::remove(folder.path / ".pst_bios_isolated");
    const StateBytes ours = busy::save(cpu);
    StateBytes others = ours;
    store_le32(&others[8], 0x1234);
    const auto put = [&](const char* name, const StateBytes& state) {
        write_file_atomic(folder.path / name, state.data(), 1000);
    };
    put("state_80010000_slot01.pst", ours);
    put("state_80010000_slot02.pst", others);
    put("state_80010000_disc1_slot03.pst", ours); // stays, because its name has the newer form
    put("notes.pst", ours);
    configure();
    EXPECT_TRUE(savestate_slot_exists(1));
    EXPECT_FALSE(savestate_slot_exists(2));
    EXPECT_TRUE(fs::exists(folder.path / "scph1001/state_80010000_slot02.pst"));
    EXPECT_TRUE(fs::exists(folder.path / "state_80010000_disc1_slot03.pst"));
    EXPECT_TRUE(fs::exists(folder.path / "notes.pst"));
    put("state_80010000_slot04.pst", ours); // states are moved only once
    configure();
    EXPECT_FALSE(savestate_slot_exists(4));
}

} // namespace
