// Tests game.toml and related files: what is read from them, and which message describes the first mistake. The messages use
// terms that authors of titles know.
#include "common/bytes.h"
#include "config/bios_profile.h"
#include "config/game_config.h"
#include "config/game_options.h"
#include "config/values.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;
using namespace PSXTovelV4;

namespace {

// BASE is a short but complete description. Text that is appended to it belongs to the table [toveliler].
const std::string GAME = "[game]\nname = 'T'\nexe = 'GAME.EXE'\nload_address = '80010000'\ntext_size = '1000'\n";
const std::string BASE = GAME + "[toveliler]\nseeds = 'seeds.txt'\n";

struct Project {
    TempFolder folder;
    Project() { folder.write(".gitignore", ""); }
    GameConfig read(const std::string& text) const { return load_game_config(folder.write("game.toml", text)); }
    // Returns the error message, with the file's path replaced by FILE.
    std::string fault(const std::string& text) const {
        try {
            read(text);
            return "";
        } catch (const std::exception& error) {
            std::string what = error.what();
            const std::string path = (folder.path / "game.toml").string();
            if (const size_t at = what.find(path); at != std::string::npos) what.replace(at, path.size(), "FILE");
            return what;
        }
    }
};

// --- How values are written ---

TEST(ConfigValues, Hexadecimal) {
    const std::pair<const char*, u32> good[] = {{"80010000", 0x80010000},  {"0x80010000", 0x80010000}, {"0X8001", 0x8001},
                                                {" 80010000", 0x80010000}, {"8001zz", 0x8001},         {"-1", 0xFFFFFFFF},
                                                {"-ffffffff", 1}};
    for (const auto& [text, value] : good) EXPECT_EQ(parse_hex(text, "a.b"), value) << text;
    for (const std::string text : {"", "zz", "x", "100000000", "-100000000", "99999999999999999999"}) try {
            parse_hex(text, "a.b");
            ADD_FAILURE() << text;
        } catch (const std::runtime_error& error) {
            EXPECT_EQ(error.what(), "config field 'a.b': expected hex string, got '" + text + "' (stoul)");
        }
}

TEST(ConfigValues, AspectRatios) {
    int w = 0, h = 0;
    for (const char* text : {"16:9", "21:9", "32:9", " +4:3"}) EXPECT_TRUE(parse_aspect_ratio(text, &w, &h));
    EXPECT_EQ(w * 10 + h, 43);
    for (const char* text : {"5:4", "33:9", "100:9", "16 :9", ":9", "16:", "16", "", "-16:-9", "16:9:1"})
        EXPECT_FALSE(parse_aspect_ratio(text, &w, &h)) << text;
}

TEST(ConfigValues, ProjectRootAndStem) {
    TempFolder top;
    top.write(".git", "");
    top.write("a/b/game.toml", "");
    EXPECT_EQ(find_project_root(top.path / "a/b/game.toml"), top.path);
    EXPECT_EQ(find_named_file(top.path / "a/b/game.toml", "game.cue"), top.path / "game.cue");
    const std::filesystem::path beside = top.write("a/b/game.cue", "");
    EXPECT_EQ(find_named_file(top.path / "a/b/game.toml", "game.cue"), beside);
    top.write("b/.git", "");
    std::filesystem::create_directory_symlink("a/b", top.path / "link");
    const std::filesystem::path through_link = top.path / "link/../b/game.toml"; // leads to a/b/game.toml, not to b/game.toml
    EXPECT_TRUE(std::filesystem::exists(find_named_file(through_link, "game.cue")));
    top.write("other/.git", "");
    EXPECT_EQ(find_project_root(top.path / "other/../a/b/game.toml"), top.path);
    top.write("1/2/3/4/5/6/7/8/game.toml", "");
    EXPECT_EQ(find_project_root(top.path / "1/2/3/4/5/6/7/8/game.toml"), top.path / "1/2/3/4/5/6/7/8");
    top.write("a/b/licenses/psxtovel-LICENSE", "");
    EXPECT_EQ(find_project_root(top.path / "a/b/game.toml"), top.path / "a/b");

    const std::pair<const char*, const char*> stems[] = {
        {"GAME.EXE", "GAME"}, {"track.Bin", "track"}, {"SLZZ_090.17", "SLZZ_090.17"}, {".bin", ""}, {"a.bin.bin", "a.bin"}};
    for (const auto& [name, stem] : stems) EXPECT_EQ(derive_out_stem(name), stem);
}

// --- A whole file ---

TEST(GameConfig, DefaultsOfAShortFile) {
    const Project project;
    const GameConfig c = project.read(BASE);
    EXPECT_EQ(c.exe_path, project.folder.path / "GAME.EXE");
    EXPECT_EQ(c.out_dir, project.folder.path / "generated");
    EXPECT_EQ(c.out_stem, "GAME");
    EXPECT_EQ(c.entry_pc, 0x80010000u);
    EXPECT_EQ(c.stack_base, 0x801FFFF0u);
    EXPECT_TRUE(c.ws_native_wide && c.ws_offer && c.strict);
    EXPECT_EQ(c.runtime.fmv_skip_no_xa_hold, 4u);
    EXPECT_EQ(c.runtime.vsync, 1);
}

TEST(GameConfig, ReadsDefaultsFromTheProgramsHeader) {
    const Project project;
    std::vector<u8> exe(0x800 + 16);
    memcpy(exe.data(), "PS-X EXE", 8);
    store_le32(&exe[0x10], 0x80012344);
    store_le32(&exe[0x18], 0x80012000);
    store_le32(&exe[0x1C], 0x1C800);
    project.folder.write("GAME.EXE", {exe.begin(), exe.end()});
    const std::string rest = "[toveliler]\nseeds = 's'\n";
    GameConfig c = project.read("[program]\nname = 'T'\nrom = 'GAME.EXE'\n" + rest);
    EXPECT_EQ(c.load_address, 0x80012000u);
    EXPECT_EQ(c.entry_pc, 0x80012344u);
    EXPECT_EQ(c.text_size, 0x1D000u);
    EXPECT_EQ(c.stack_base, 0x801FFFF0u);
    c = project.read("[game]\nname = 'T'\nexe = 'GAME.EXE'\nload_address = '80010000'\n" + rest);
    EXPECT_EQ(c.load_address, 0x80010000u);
    EXPECT_EQ(c.entry_pc, 0x80012344u);
}

TEST(GameConfig, ReadsEveryTable) {
    const Project project;
    GameConfig c = project.read(GAME + R"(
players = 2
discs = ['a.cue', '/b.cue']
disc_serials = ['SLZZ-1']
disc_crc = 'ABCD'
disc_sha1 = 'ABCD'
[netplay]
required_leadout_lba = 5
required_disc_fp = 'ABCD'
local_viewport = 'Vertical_Split'
local_viewport_renderer = 'PROJECTION'
local_viewport_width_sites = ['80012344']
[toveliler]
seeds = 'seeds.txt'
hot_funcs = ['80010000', '80010000']
load_charge_batch = true
mod_instruction_sites = ['00012340', '80012340', 'A0012340']
patch = [{id = 'p', address = '80012340', expected = '0', replacement = '1', note = 'n'}]
[data_shards]
funcs = ['80010004']
[load_accel.vsync_query]
func = '80010000'
counter_addr = '1'
gpustat_ptr_addr = '2'
timer1_ptr_addr = '3'
timer1_cache_addr = '4'
event_horizon_sites = ['80010010']
[[draw_distance.clamp]]
address = '80010000'
expected = '24820001' # addiu v0, a0, 1
reg = 4
max = -2147483648
[[mod_immediate.sites]]
address = '00012340'
expected = '24820001'
group = 63
values = [65535, -32768]
[localization]
language = 'fr'
default = 'de'
languages = [{code = '', label = 'X'}, {code = 'ja'}, {label = 'Y'}]
[runtime]
language = 'es'
debug_port = 65535
controller = 'DualShock'
disc_speed = '3x'
overlay_capture_persist_dir = 'a//b/'
overlay_region_floor = '0x80010000'
warm_cd_routes = [{arm_lba = 1, lbas = [2, 3]}]
[kadenzo_timing]
mode = 'Easy'
[timing]
guest_cycle_scale = 4
guest_cycle_scale_gate = {addr = 0x80001002, value = 1, size = 2}
[video]
offer_vulkan = true
internal_resolution = '4K'
dynamic_resolution_min = 'Display'
supersample = 1.5
bloom = 2
scanline_strength = 3
fmv_skip_end_total = -1
fov_scale = 1.5
texture_filtring = 'xbr'
texture_filtering = 'xbr'
vsync = 'adaptive'
aspect_ratio = '16:9'
[audio]
buffer_ms = 30
[controller]
default_mode = 'digital'
p2_mode = 'analog'
p1_device = ''
p2_device = 'keybord'
direct_shortcut = 'rewind'
direct_shortcut_button = 'back'
)");
    EXPECT_EQ(c.discs, (std::vector<fs::path>{project.folder.path / "a.cue", "/b.cue"}));
    EXPECT_EQ(c.disc_crc, 0xABCDu);
    EXPECT_EQ(c.disc_sha1 + c.required_disc_fp, "abcdabcd");
    EXPECT_EQ(c.local_viewport_renderer, "projection");
    EXPECT_EQ(c.load_charge_batch_funcs, c.hot_funcs);
    EXPECT_EQ(c.patches.at(0).replacement, 1u);
    EXPECT_EQ(c.event_horizon_sites.at(0), 0x80010010u);
    EXPECT_EQ(c.draw_distance_clamps.at(0).max, INT32_MIN);
    EXPECT_EQ(c.mod_immediate_sites.at(0).values, (std::vector<u16>{0xFFFF, 0x8000}));
    const RuntimeConfig& r = c.runtime;
    EXPECT_EQ(r.language, "es");
    ASSERT_EQ(r.languages.size(), 1u);
    EXPECT_EQ(r.languages[0].label, "ja");
    EXPECT_EQ(r.controller, "dualshock");
    EXPECT_EQ(r.overlay_region_floor, 0x80010000u);
    EXPECT_EQ(r.warm_cd_routes.at(0).instant_max_per_frame, 32);
    EXPECT_EQ(r.kadenzo_mode, "easy");
    EXPECT_EQ(r.guest_cycle_scale_gate.at(0).mask, 0xFFFFFFFFu);
    EXPECT_TRUE(r.offer_vulkan && c.offer_vulkan);
    EXPECT_EQ(r.internal_resolution, 2160);
    EXPECT_EQ(r.dynamic_resolution_min, IR_DISPLAY);
    EXPECT_EQ(r.supersample, 1500);
    EXPECT_EQ(r.bloom, 2.0f);
    EXPECT_EQ(r.scanline_strength, 1.0);
    EXPECT_EQ(r.fmv_skip_end_total, 0xFFFFFFFFu);
    EXPECT_EQ(r.texture_filtering, 3u);
    EXPECT_EQ(r.vsync, -1);
    EXPECT_EQ(r.aspect_ratio_w, 16);
    EXPECT_EQ(r.p1_mode * 10 + r.p2_mode, 21);
    EXPECT_FALSE(r.has_p1_device);
    for (std::string& remark : c.remarks) remark.erase(remark.rfind(" (line "));
    EXPECT_EQ(c.remarks, (std::vector<std::string>{
                             "controller.p2_device should be \"keyboard\", \"auto\", \"none\" or a gamepad's GUID",
                             "data_shards has no effect in this program",
                             "game.disc_serials should be a list with one serial for each disc",
                             "game.disc_sha1 should be 40 hexadecimal digits", "kadenzo_timing has no effect in this program",
                             "runtime.debug_port has no effect in this program",
                             "runtime.disc_speed should be \"1x\", \"2x\", \"4x\" or \"instant\"",
                             "unknown key localization.languages.label; is it misspelled?", // this language has no code
                             "unknown key video.texture_filtring; is it misspelled?",
                             "video.scanline_strength should be a number from 0 to 1"}));
}

// --- Faults ---

struct Fault {
    const char* text; // appended to BASE
    const char* message;
};

const std::string ROUTES_65 = [] {
    std::string text = "[runtime]\nwarm_cd_routes = [{arm_lba = 1, lbas = [";
    for (int i = 0; i < 65; i++) text += "1,";
    return text + "]}]\n";
}();

const Fault FAULTS[] = {
    // The file
    {"a = ", "TOML syntax error in FILE: "},
    {"[quality]", "FILE: [quality.*] graphics presets are no longer supported; delete the [quality] tables"},
    {"strict = 1", "config field 'toveliler.strict': expected true or false, got integer"},
    {"[video]\nfmv_skip_no_xa_hold = -1", "config field 'video.fmv_skip_no_xa_hold': -1 is out of range"},
    // Translation
    {"discovery = 'Reachable'", "FILE: [toveliler].discovery must be 'whole-image' or 'reachable'"},
    {"patch = [{id = '', address = 'x'}]", "config field 'toveliler.patch.address': expected hex string, got 'x' (stoul)"},
    {"patch = [{id = '', address = '0', expected = '0', replacement = '0'}]", "toveliler.patch.id must not be empty"},
    {"patch = [{id = 'a', address = '80012342', expected = '0', replacement = '0'}]",
     "FILE: toveliler patch 'a' address 0x80012342 is not instruction-aligned"},
    {"[[toveliler.patch]]\nid = 'a'\naddress = '80012340'\nexpected = '0'\nreplacement = '0'\n"
     "[[toveliler.patch]]\nid = 'b'\naddress = '12340'\nexpected = '0'\nreplacement = '0'",
     "FILE: duplicate [[toveliler.patch]] physical address 0x00012340 (KUSEG/KSEG aliases are one site)"},
    {"mod_instruction_sites = ['C0012340']", "mod instruction site must be aligned main RAM"},
    {"mod_instruction_sites = ['80800000']", "mod instruction site must be aligned main RAM"},
    // Netplay
    {"[netplay]\nlocal_viewport = 'Horizontal'", "[netplay] local_viewport must be \"vertical_split\", got 'horizontal'"},
    {"[netplay]\nlocal_viewport_aspect = '16:9'", "[netplay] local_viewport_aspect requires local_viewport"},
    {"[netplay]\nlocal_viewport_renderer = ''",
     "[netplay] local_viewport_renderer must be \"native_wide\" or \"projection\", got ''"},
    {"[netplay]\nlocal_viewport_width_sites = ['0']", "[netplay] local_viewport_width_sites requires projection renderer"},
    {"[netplay]\nlocal_viewport = 'vertical_split'\nlocal_viewport_renderer = 'projection'\n"
     "local_viewport_width_sites = ['80012344', '00012344']",
     "[netplay] duplicate local_viewport_width_sites address"},
    {"[netplay]\nlocal_viewport_state_addr = '0'",
     "[netplay] local_viewport_state_addr and local_viewport_state_values must be set together"},
    // Places in the code
    {"[load_accel.vsync_query]\nfunc = '0'", "FILE: [load_accel.vsync_query] func, counter_addr, gpustat_ptr_addr, "
                                             "timer1_ptr_addr, and timer1_cache_addr must be set together"},
    {"[quality]\n[[draw_distance.clamp]]\naddress = '2'\nexpected = '0'\nreg = 1\nmax = 1",
     "FILE: draw-distance clamp address 0x00000002 is not instruction-aligned"},
    {"[[draw_distance.clamp]]\naddress = '4'\nexpected = '0'\nreg = 0\nmax = 1",
     "FILE: draw-distance clamp at 0x00000004: reg must be 1..31"},
    {"[[draw_distance.clamp]]\naddress = '4'\nexpected = '0'\nreg = 1\nmax = 2147483648",
     "FILE: draw-distance clamp at 0x00000004: max is not a signed 32-bit value"},
    {"[[draw_distance.clamp]]\naddress = '4'\nexpected = '3C040000'\nreg = 4\nmax = 1",
     "FILE: draw-distance clamp at 0x00000004: expected 0x3C040000 must be an ALU instruction that reads reg 4"},
    {"[[mod_immediate.sites]]\naddress = '4'\nexpected = '24820001'\ngroup = 0\nvalues = [65536]",
     "FILE: mod_immediate site 0x00000004: value 65536 does not fit 16 bits"},
    {"[[mod_immediate.sites]]\naddress = '4'\nexpected = '24820001'\ngroup = -1\nvalues = [1]",
     "FILE: mod_immediate site 0x00000004: group must be 0..63"},
    {"[[mod_immediate.sites]]\naddress = '812340'\nexpected = '24820001'\ngroup = 0\nvalues = [1]",
     "FILE: mod_immediate site 0x00812340: address is not main RAM"},
    {"[[mod_immediate.sites]]\naddress = '4'\nexpected = '24820001'\ngroup = 0\nvalues = [0,1,2,3,4,5,6,7,8,9,0,1,2,3,4,5]",
     "FILE: mod_immediate site 0x00000004: at most 15 values"},
    // Widescreen
    {"[widescreen]\nsprite_tag_funcs = ['1']\nsprite_anchor_addr = '0'",
     "FILE: [widescreen] sprite_tag_funcs requires sprite_anchor_addr"},
    {"[widescreen]\nauto_ui_anchor = 'Edges'",
     "FILE: [widescreen] auto_ui_anchor must be \"edges\" or \"in_place\", got \"Edges\""},
    {"[widescreen]\ngameplay_state_addr = '1'\ngameplay_state_values = []",
     "FILE: [widescreen] gameplay_state_values must not be empty"},
    {"[widescreen]\nnw_left_hud_packet_lo = '7FFFFFFF'\nnw_left_hud_packet_hi = '80000000'",
     "FILE: [widescreen] nw_left_hud_packet range is empty or reversed"},
    {"[widescreen]\nnw_textured_edge_scale = 99", "FILE: [widescreen] nw_textured_edge_scale must be 0 or in [100, 400]"},
    {"[widescreen]\nsigned_x_bound = [{address = '0', expected = '24020000'}]",
     "FILE: [[widescreen.signed_x_bound]] ADDIU/ORI expected must have a non-zero signed screen edge"},
    {"[widescreen]\nsigned_x_bound = [{address = '80012340', expected = '3C020000'}, {address = 'A0012340', expected = "
     "'3C020000'}]",
     "FILE: duplicate [[widescreen.signed_x_bound]] address 0xA0012340"},
    {"[widescreen.bg2d]\nring_cols = 48", "widescreen.bg2d.ring_cols must be a power of two"},
    {"[widescreen.bg2d]\nring_cols = 0", "widescreen.bg2d.ring_cols must be a positive 32-bit integer"},
    {"[widescreen.cull]\nclip_edge_width = 0", "FILE: [widescreen.cull] clip_edge_width must be 1..1024"},
    {"[[widescreen.cull.masked_reject]]\naddress = '0'\nexpected = '14400000'\nreject_mask = '0'",
     "masked_reject needs aligned BNE reg,zero or BLTZ reg and nonzero reject_mask"},
    {"[[widescreen.cull.keep]]\naddress = '0'\nexpected = '28820001'\nresult = -1",
     "FILE: [[widescreen.cull.keep]] result must be 0 or 1"},
    {"[[widescreen.cull.scale]]\naddress = '0'\nexpected = '0'\noperand = 'RS'\nhalf_extent = 1",
     "FILE: [[widescreen.cull.scale]] operand must be rs or rt"},
    {"[[widescreen.cull.angle]]\naddress = '0'\nexpected = '24020400'",
     "FILE: [[widescreen.cull.angle]] expected must be ADDI/ADDIU rt,zero,imm with imm in [1, 1023]"},
    {"[widescreen.cull]\nguard_pixels = 257", "FILE: [widescreen.cull] guard_pixels must be in [0, 256]"},
    // Machine
    {"[runtime]\ndebug_port = -1", "[runtime] debug_port out of range (0..65535): -1"},
    {"[runtime]\ncontroller = 'Wheel'", "[runtime] controller must be 'digital' or 'dualshock', got 'wheel'"},
    {"[runtime]\nwarm_cd_routes = [{arm_lba = 1, lbas = [2]}]\n[runtime.warm_cd_route]\narm_lba = 1\nlbas = [2]",
     "[[runtime.warm_cd_routes]] entry 0 duplicates route arm 1 / first LBA 2"},
    {ROUTES_65.c_str(), "[[runtime.warm_cd_routes]] entry 0 lbas must contain 1..64 entries"},
    {"[runtime]\nwarm_cd_routes = [3]", "[[runtime.warm_cd_routes]] entries must be tables"},
    {"[runtime]\noverlay_capture_persist_dir = 'C:/x'", "runtime.overlay_capture_persist_dir must be project-relative"},
    {"[runtime]\noverlay_capture_persist_dir = 'a/../b'", "runtime.overlay_capture_persist_dir must stay inside the project"},
    {"[runtime]\noverlay_capture_persist_dir = \"a\\u0000\"",
     "runtime.overlay_capture_persist_dir must not contain a NUL byte"},
    {"[runtime]\noverlay_region_floor = 0xFFFF",
     "[runtime] overlay_region_floor out of range (0x10000..0x7FFFFF physical, KSEG0/KSEG1 prefix allowed): 0x0000FFFF"},
    {"[runtime]\noverlay_region_floor = -1", "[runtime] overlay_region_floor out of range (0x10000..0x7FFFFF "
                                             "physical, KSEG0/KSEG1 prefix allowed): -1"},
    {"[kadenzo_timing]\nextra_late = 61", "[kadenzo_timing] extra_late out of range (0..60): 61"},
    {"[timing]\nguest_cycle_scale = 65", "[timing] guest_cycle_scale must be 1..64"},
    {"[timing]\nguest_cycle_scale_gate = [1,2,3,4,5,6,7,8,9]", "[timing] guest_cycle_scale_gate: at most 8 predicates"},
    {"[timing]\nguest_cycle_scale_gate = {addr = 0x80001002, value = 1}",
     "[timing] guest_cycle_scale_gate: addr must be an aligned main-RAM address and size 1, 2 or 4"},
    // Picture and sound
    {"[video]\nsupersampling = 33", "[video] supersampling out of range (1..32): 33"},
    {"[video]\ninternal_resolution = '12x'", "[video] internal_resolution must be native, 720p, 1080p, "
                                             "1440p, 4k, 5k, 8k, display, auto, or a number of lines"},
    {"[video]\ninternal_resolution = 1", "[video] internal_resolution must be native, 720p, 1080p, 1440p, "
                                         "4k, 5k, 8k, display, auto, or a number of lines"},
    {"[video]\ndynamic_resolution_min = 'auto'", "[video] dynamic_resolution_min must be native, 720p, "
                                                 "1080p, 1440p, 4k, 5k, 8k, display, or a number of lines"},
    {"[video]\nmatch_display_max_lines = 239", "[video] match_display_max_lines must be 0 (no cap) or 240..8640: 239"},
    {"[video]\nbloom = -0.1", "[video] bloom out of range (0.0..2.0): -0.1"},
    {"[video]\nbloom = nan", "[video] bloom out of range (0.0..2.0): nan"},
    {"[video]\nsupersample = 4.01", "[video] supersample out of range (1.0..4.0): 4.01"},
    {"[video]\ntexture_filtering = 'Bilinear'",
     "[video] texture_filtering must be \"nearest\", \"bilinear\" or \"xbr\": Bilinear"},
    {"[video]\npgxp_seam = 'x'", "[video] pgxp_seam must be \"off\", \"fine\" or \"wide\""},
    {"[video]\nvsync = 'x'", "[video] vsync must be \"on\"|\"off\"|\"immediate\"|\"adaptive\"|\"vrr\": x"},
    {"[video]\nfmv_skip_no_xa_hold = 3", "[video] fmv_skip_no_xa_hold must be between 4 and 3600 vblanks"},
    {"[video]\nframe_interpolation_fps = 60", "[video] frame_interpolation_fps must be 0 (display) or >= 90"},
    {"[video]\naspect_ratio = '5:4'", "[video] aspect_ratio must be \"W:H\", no narrower than 4:3 and no "
                                      "wider than 32:9 (e.g. \"4:3\", \"16:9\"): 5:4"},
    {"[audio]\nbuffer_ms = 29", "[audio] buffer_ms out of range (30..500): 29"},
    {"[controller]\ndefault_mode = 'Hybrid'", "[controller] pad mode \"hybrid\" is not selectable. Hybrid is "
                                              "a game-owned mod policy, not a game.toml value. Use "
                                              "\"analog\" or \"digital\" here."},
    {"[controller]\nmultitap_port = 3", "[controller] multitap_port must be 1 or 2, got 3"},
    {"[controller]\ndirect_shortcut = 'rewind'", "[controller] direct_shortcut needs direct_shortcut_button"},
};

TEST(GameConfig, ReportsTheFirstFault) {
    const Project project;
    for (const auto& [text, message] : FAULTS) {
        const std::string fault = project.fault(BASE + text);
        EXPECT_TRUE(fault.starts_with(message) && *message) << text << "\n  says: " << fault << "\n  not:  " << message;
        const bool may_go_on = std::string(message).ends_with(": ") || fault.find("[quality.*]") != std::string::npos;
        if (!may_go_on) {
            EXPECT_EQ(fault, message);
        }
    }
}

TEST(GameConfig, NamesTheLineOfAFault) {
    const Project project;
    const auto lines_in_base = std::ranges::count(BASE, '\n');
    for (const auto& [text, message] : FAULTS) try {
            project.read(BASE + text);
        } catch (const std::exception& fault) {
            const std::string place = fault_with_line(fault).substr(strlen(fault.what()));
            const bool is_syntax_error = std::string(message).starts_with("TOML syntax error");
            EXPECT_TRUE(is_syntax_error || std::atoi(place.c_str() + strlen(" (line ")) > lines_in_base) << text << place;
        }
}

TEST(GameConfig, RequiresItsTables) {
    const Project project;
    EXPECT_EQ(project.fault("[video]"), "FILE: missing [game] (or [program]) block");
    EXPECT_EQ(project.fault("[game]"), "config field 'game.name' is missing");
    EXPECT_EQ(project.fault("[game]\nname = 'T'"), "FILE: [game] missing 'exe' or 'rom' field");
    EXPECT_EQ(project.fault("[game]\nname = 'T'\nexe = 'x'"), "FILE: missing [toveliler] block") << "the disc may be out";
    EXPECT_EQ(project.fault(GAME + "[toveliler]"), "FILE: [toveliler] missing 'seeds' field");
    try {
        load_game_config("/nowhere/game.toml");
        ADD_FAILURE();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "game config not found: /nowhere/game.toml");
    }
}

// --- Faces and cones: one valid table each, broken in one place ---

struct Change {
    const char *from, *to, *message;
};

void expect_faults(const std::string& good, std::initializer_list<Change> changes) {
    const Project project;
    ASSERT_EQ(project.fault(BASE + good), "");
    for (const Change& change : changes) {
        std::string text = good;
        text.replace(text.find(change.from), strlen(change.from), change.to);
        EXPECT_EQ(project.fault(BASE + text), change.message) << change.to;
    }
}

TEST(GameConfig, ChecksTheSxyTable) {
    expect_faults(
        R"([[widescreen.cull.sxy]]
kind = 'tri'
vertex_regs = [4, 5, 6]
fold_addresses = ['80010000', '80010004', '80010010']
fold_expected = ['00871024', '00451024', '00C21024'] # and v0, a0, a3; and v0, v0, a1; and v0, a2, v0
consumer_address = '80010018'
consumer_expected = '14400000' # bne v0, zero
)",
        {{"'tri'", "'Tri'", "FILE: [[widescreen.cull.sxy]] kind must be \"tri\" or \"quad\""},
         {"'tri'", "'quad'",
          "FILE: [[widescreen.cull.sxy]] quad needs exactly 4 vertex_regs, fold_addresses and fold_expected"},
         {"[4, 5", "[4, 4", "FILE: [[widescreen.cull.sxy]] vertex_regs must be distinct"},
         {"[4", "[32", "FILE: [[widescreen.cull.sxy]] vertex_regs: 32 is not a GPR 1..31"},
         {"80010004", "A0010004",
          "FILE: [[widescreen.cull.sxy]] 0xA0010004 must be word-aligned and in the segment of the first AND"},
         {"80010004", "8000FFFC", "FILE: [[widescreen.cull.sxy]] 0x8000FFFC must follow 0x80010000"},
         {"80010010", "80010040", "FILE: [[widescreen.cull.sxy]] 0x80010018 must follow 0x80010040"},
         {"80010018", "80010024",
          "FILE: [[widescreen.cull.sxy]] consumer_address must be within 4 instructions of the last AND"},
         {"00871024", "00821024",
          "FILE: [[widescreen.cull.sxy]] first AND 0x00821024 must combine vertex register 4 with a separate mask register"},
         {"14400000", "14410000",
          "FILE: [[widescreen.cull.sxy]] consumer_expected 0x14410000 must be beq/bne of the fold register 2 against $zero"}});
}

TEST(GameConfig, ChecksTheAspectConeTable) {
    expect_faults(
        R"([widescreen.cull.aspect_cone]
forward_addr = '80010000'
object_type_offset = 4
forward_offsets = [4, 0, 2]
queue_count_addrs = ['10', '12', '14']
queue_capacities = [10, 11, 12]
queue_type_masks = ['1', '2', '4']
queue_reserve = 9
sites = [{address = '80010000', expected = '28820200'}] # slti v0, a0, 512
)",
        {{"[4, 0, 2]", "[0, 2, 2]",
          "FILE: [widescreen.cull.aspect_cone] forward_offsets must be a permutation of [0, 2, 4] for X, Z, Y (Y is world "
          "vertical)"},
         {"[10, 11", "[10, 11, 1", "FILE: [widescreen.cull.aspect_cone] queue_capacities must contain exactly three values"},
         {"[10", "[-1", "FILE: [widescreen.cull.aspect_cone] queue_capacities values must be non-negative"},
         {"= 9", "= 10", "FILE: [widescreen.cull.aspect_cone] queue_reserve must be smaller than every queue capacity"},
         {"'4']", "'6']", "FILE: [widescreen.cull.aspect_cone] queue_type_masks must not overlap"},
         {"28820200", "0085102A",
          "FILE: [[widescreen.cull.aspect_cone.sites]] cosine_threshold must be in [1, 1023] (and is required for SLT)"},
         {"[{address = '80010000', expected = '28820200'}]", "[]",
          "FILE: [widescreen.cull.aspect_cone] requires at least one [[...sites]] entry"}});
}

// --- The checksum that all players of a match need to share ---

TEST(RulesChecksum, DependsOnlyOnWhatChangesTheGame) {
    const Project project;
    const auto checksum = [&](const std::string& text) { return project.read(BASE + text).rules_checksum; };
    for (const char* own : {"", "[netplay]\nrequired_tracks = 2\nrequired_disc_fp = 'a'\n", "[video]\nfov_scale = 2\n"})
        EXPECT_EQ(checksum(own), 0u) << own;
    const std::string half = "[netplay]\nlocal_viewport = 'vertical_split'\n", route = "arm_lba = 1\nlbas = [2]\n";
    for (const std::string& shared : {half, half + "local_viewport_aspect = '21:9'\n", "[runtime.warm_cd_route]\n" + route})
        EXPECT_NE(checksum(shared), 0u) << shared;
    EXPECT_EQ(checksum(half + "require_cue = true\n"), checksum(half));
    const GameConfig wide = project.read(BASE + "[widescreen]\nfull_2d = true\n");
    EXPECT_TRUE(wide.widescreen_checksum && !wide.rules_checksum); // it only counts if the picture is wide
}

// --- The hash under which translated code is cached ---

TEST(CodegenHash, DependsOnlyOnWhatChangesTheCode) {
    const Project project;
    const auto hash = [&](const std::string& text) { return overlay_codegen_config_hash(project.read(BASE + text)); };
    const u32 plain = hash("");
    EXPECT_EQ(plain, hash("[video]\nbloom = 1"));
    EXPECT_EQ(hash("[widescreen.cull]\nbias_sites = ['1', '2', '1']"), hash("[widescreen.cull]\nbias_sites = ['2', '1']"));
    EXPECT_NE(plain, hash("[widescreen.cull]\nbgez_sites = ['1']"));
    const std::string patch = "patch = [{id = 'a', address = '80012340', expected = '1', replacement = '2'}]";
    const std::string moved = "patch = [{id = 'b', address = 'A0012340', expected = '1', replacement = '2', note = 'n'}]";
    EXPECT_EQ(hash(patch), hash(moved));
    EXPECT_NE(hash(patch), plain);
    EXPECT_NE(hash("load_charge_batch_funcs = ['1']"), hash("load_charge_batch_funcs = ['1', '1']"));
    const std::string edges = "[widescreen.cull]\nclip_edge_x_load_sites = ['1']\nscreen_w_imms = []\n";
    EXPECT_EQ(hash(edges), hash(edges + "clip_edge_width = 320"));
}

// Cached code can only be shared if the values are the same everywhere, so they are fixed here.
TEST(CodegenHash, IsTheSameEverywhere) {
    const Project project;
    EXPECT_EQ(overlay_codegen_config_hash(project.read(BASE)), 0x4032A041u);
    EXPECT_EQ(overlay_codegen_config_hash(project.read(BASE + R"(load_charge_batch=true
hot_funcs=['3','3']
patch=[{id='a',address='A0012340',expected='1',replacement='2'}]
[widescreen]
sprite_tag_funcs=['80010000']
sprite_anchor_addr='1'
[widescreen.cull]
bgez_sites=['5']
clip_edge_x_load_sites=['7','7']
auto_screen_x=true
scale=[{address='80010000',expected='0085102A',operand='rt',half_extent=9}]
keep=[{address='4',expected='28820200',result=1}]
sxy=[{kind='tri',vertex_regs=[4,5,6],fold_addresses=['80010000','80010004','80010010'],fold_expected=['00871024','00451024','00C21024'],consumer_address='80010018',consumer_expected='14400000'}]
[widescreen.cull.aspect_cone]
forward_addr='80010000'
object_type_offset=4
object_reg=1
x_reg=2
z_reg=3
y_reg=4
hysteresis_pixels=5
queue_reserve=9
forward_offsets=[4,0,2]
queue_count_addrs=['10','12','14']
queue_capacities=[10,11,12]
queue_type_masks=['1','2','4']
sites=[{address='80010000',expected='28820200'}]
[[mod_immediate.sites]]
address='12340'
expected='24820001'
group=63
values=[-1,-32768]
)")),
              0xDFBB027Du);
}

// --- One line changed ---

TEST(ControllerEdit, LeavesTheRestAlone) {
    const std::string head = "[controller]\n", live = "multitap_analog = true\n";
    const std::pair<std::string, std::string> cases[] = {
        {"", "\n" + head + live},
        {"a = 1", "a = 1\n\n" + head + live},
        {head + "# notes\nmultitap_analog = false\nlock_mode = true\n", head + "# notes\n" + live + "lock_mode = true\n"},
        {head + "  multitap_analog=false  # old\n", head + live},
        {head + "\"multitap_analog\"   = false\n", head + live},
        {"[ controller ]\nlock_mode = true\n\n\n[audio]\n", "[ controller ]\nlock_mode = true\n" + live + "\n\n[audio]\n"},
        {head + "[audio]\n", head + live + "[audio]\n"},
        {head + "# multitap_analog = true", head + "# multitap_analog = true\nmultitap_analog = true"},
        {"[controller]\r\nlock_mode = true\r\n", head + "lock_mode = true\n" + live},
    };
    const TempFolder folder;
    for (const auto& [before, after] : cases) {
        const fs::path file = folder.write("game.toml", before);
        EXPECT_TRUE(upsert_game_toml_controller_bool(file, "multitap_analog", true)) << before;
        EXPECT_EQ(read_all(file), after);
    }
    // If a line only looks like a table's header, nothing is written.
    const std::string tricky = "[controller]\na = [\n[1],\n]\n";
    const fs::path file = folder.write("game.toml", tricky);
    EXPECT_FALSE(upsert_game_toml_controller_bool(file, "multitap_analog", true));
    EXPECT_FALSE(upsert_game_toml_controller_bool(file, "", true));
    EXPECT_EQ(read_all(file), tricky);
}

// --- game_options.toml and BIOS profiles ---

TEST(GameOptions, AreReadAndChecked) {
    const TempFolder folder;
    EXPECT_TRUE(load_game_options("").empty());
    EXPECT_TRUE(load_game_options(folder.path / "none.toml").empty());
    const std::string row = "[[option]]\nname = 'x'\naddr = '800F0000'\n";
    const auto options =
        load_game_options(folder.write("a.toml", row + "size = 2\nmin = 5\n" + row + "size = 1\nmax = 3\nmin = 3"));
    ASSERT_EQ(options.size(), 2u);
    EXPECT_TRUE(!options[0].has_range && options[0].min == 0);
    EXPECT_TRUE(options[1].has_range && options[1].min == 3);
    const std::pair<std::string, const char*> faults[] = {
        {"size = 4", "game_options [[option]] 'x' size must be 1 or 2: 4"},
        {"", "config field 'option.size' is missing"},
        {"size = 1\nmax = 2\nmin = 3", "game_options 'x' max (2) < min (3)"},
        {"size = 1\nmax = -1", "game_options 'x' max (-1) < min (0)"},
        {"size = 1\ninit_store_pc = 'x'",
         "config field 'game_options 'x' init_store_pc': expected hex string, got 'x' (stoul)"}};
    for (const auto& [rest, message] : faults) try {
            load_game_options(folder.write("a.toml", row + rest));
            ADD_FAILURE() << rest;
        } catch (const std::exception& error) {
            EXPECT_STREQ(error.what(), message);
        }
}

TEST(BiosProfile, IsReadAndChecked) {
    const Project project;
    const std::string text = R"([program]
name = 'B'
rom = 'scph1001.bin'
load_address = 'BFC00000'
text_size = '80000'
[toveliler]
seeds = 's'
address_model = {normalize_mask = '0x1FFFFFFF', copy = [{name = 'k', rom_lo = '1', rom_hi = '2', ram_lo = '3', runtime_base = '4', dispatch_key = 'ram'}]}
install_slots = [{ram_addr = '80000080'}]
)";
    const BiosProfile profile = load_bios_config(project.folder.write("bios.toml", text));
    EXPECT_EQ(profile.entry_pc, 0xBFC00000u);
    EXPECT_EQ(profile.out_stem, "scph1001");
    EXPECT_TRUE(profile.copy_regions.at(0).dispatch_ram);
    EXPECT_EQ(profile.install_slots.at(0).len, 16u);
    const std::string file = (project.folder.path / "bios.toml").string();
    const Change changes[] = {
        {"0x1FFFFFFF", "0x1FFFFFFE", ": address_model.normalize_mask must be 0x1FFFFFFF"},
        {"'ram'", "'RAM'", ": address_model.copy 'k': dispatch_key must be \"ram\" or \"rom\", got 'RAM'"},
        {"'80000080'", "'80', resume = 'x'",
         ": install_slots 0x00000080: resume must be \"jalr\", \"fallthrough\" or \"none\", got 'x'"},
        {"[program]", "[runtime]\n[program]", ": a BIOS profile has no [runtime] block"}};
    for (const Change& change : changes) try {
            std::string broken = text;
            broken.replace(broken.find(change.from), strlen(change.from), change.to);
            load_bios_config(project.folder.write("bios.toml", broken));
            ADD_FAILURE() << change.to;
        } catch (const std::exception& error) {
            EXPECT_TRUE(std::string(error.what()).starts_with(file + change.message)) << error.what();
        }
}

} // namespace
