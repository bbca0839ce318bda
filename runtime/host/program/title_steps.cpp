// Finds and reads the title's description, game.toml, and passes it to the modules that use it.
#include "runtime/host/program/start_steps.h"

#include "common/bytes.h"
#include "common/log.h"
#include "config/host_paths.h"
#include "config/names.h"
#include "config/pad_rows.h"
#include "config/remembered.h"
#include "config/values.h"
#include "launcher/launcher.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/audio/audio.h"
#include "runtime/core/cycle_scale.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/run_loop.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/spu/spu_shadow.h"
#include "runtime/disc/exe_file.h"
#include "runtime/frame/loading.h"
#include "runtime/gte/gte.h"
#include "runtime/hooks/draw_distance.h"
#include "runtime/hooks/sites.h"
#include "runtime/hooks/vsync_query.h"
#include "runtime/host/program/regional.h"
#include "runtime/include/console.h"
#include "runtime/input/wheel_force.h"
#include "runtime/media/bios_choice.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/disc_choice.h"
#include "runtime/menu/shared_settings.h"
#include "runtime/mods/immediates.h"
#include "runtime/mods/mod_video.h"
#include "runtime/window/message_boxes.h"

#include <SDL3/SDL.h>
#include <cstdlib>
#include <map>
#include <set>

namespace fs = std::filesystem;
using PSXTovelV4::GameConfig;
using PSXTovelV4::RuntimeConfig;
using PSXTovelV4::UserSettings;

// --- Finding the title's description ---

// Returns whether the file may exist. That includes files whose drive doesn't answer: reading the file then reports that.
static bool may_be_there(const fs::path& file) { return !file.empty() && (!drive_answers(file) || file_exists(file)); }

static fs::path find_title_file(const Start& start) {
    const std::string& named = start.args.game;
    if (may_be_there(named)) return named;
    const fs::path found = resolve_existing_runtime_path(named.empty() ? "game.toml" : named.c_str(), start.argv[0]);
    if (!found.empty() || !named.empty()) return found.empty() ? fs::path(named) : found;
    if (!start.args.disc.empty()) return {}; // the descriptions that are tried below may be for other discs
    const fs::path built_for = remembered_path("game.cfg");
    if (may_be_there(built_for)) return built_for;
    if (!built_for.empty())
        launcher_warning("Game Not Found", "The game that this program was built for can't be found:\n\n" + built_for.string() +
                                               "\n\nThe built-in game will start instead.");
    const fs::path own = exe_dir_from_argv(start.argv[0]) / "disc/game.toml";
    if (file_exists(own)) return own;
    return {};
}

// --- The host's part ---

static void apply_title_pads(const RuntimeConfig& r, UserSettings& settings) {
    const int usual = r.controller == "digital" ? PLAYER_DIGITAL : PLAYER_ANALOG;
    settings.pad_mode[0].value = r.has_pad_modes ? r.p1_mode : usual;
    settings.pad_mode[1].value = r.has_pad_modes ? r.p2_mode : usual;
    if (r.has_p1_device) settings.device[0].value = r.p1_device;
    if (r.has_p2_device) settings.device[1].value = r.p2_device;
    if (r.has_deadzone) settings.deadzone[0].value = settings.deadzone[1].value = int(r.deadzone);
}

int direct_shortcut_of(const RuntimeConfig& r) {
    constexpr const char* NAMES[SHORTCUTS] = {"rewind", "save_state_menu", "fast_forward", "fast_forward_toggle"};
    for (int i = 0; i < SHORTCUTS; i++)
        if (r.direct_shortcut == NAMES[i] && direct_shortcut_chord(r)) return i;
    return -1;
}

int direct_shortcut_chord(const RuntimeConfig& r) {
    constexpr int CHORDS = 1000, BUTTONS = 26;
    const char* name = r.direct_shortcut_button.c_str();
    for (const PadRow& row : pad_rows()) // the console's names for the buttons are accepted as well
        if (r.direct_shortcut_button == row.name) name = row.source;
    const int button = SDL_GetGamepadButtonFromString(name);
    return button >= 0 && button < BUTTONS ? CHORDS + (1 << button) : 0;
}

static void apply_title_shortcut(const RuntimeConfig& r, UserSettings& settings) {
    if (r.direct_shortcut.empty()) return;
    if (const int shortcut = direct_shortcut_of(r); shortcut >= 0) {
        (settings.*SHORTCUT_SETTINGS[shortcut].pad).value = direct_shortcut_chord(r);
        return;
    }
    log_error("[controller] direct_shortcut '%s' / button '%s' not recognised; ignored", r.direct_shortcut.c_str(),
              r.direct_shortcut_button.c_str());
}

// Applies the title's defaults, which the player's settings override.
static void apply_title_settings(const GameConfig& title, UserSettings& settings) {
    const RuntimeConfig& r = title.runtime;
    each_shared_setting([&](const auto& row) {
        if (row.title) (settings.*row.setting).value = r.*row.title;
    });
    settings.fov_scale.value = psx_projection_scale_load_config(title.config_path);
    settings.aspect_ratio.value = {r.aspect_ratio_w, r.aspect_ratio_h};
    apply_title_pads(r, settings);
    apply_title_shortcut(r, settings);
    settings.memcard_dir.value = r.memcard_dir;
    settings.language.value = r.language;
}

static void apply_to_host(const GameConfig& title, Choices& choices) {
    const RuntimeConfig& r = title.runtime;
    g_title_name = title.name.c_str();
    choices.window_title = r.has_window_title ? r.window_title : title.name;
    wheel_force_configure({r.experimental_jogcon_force_feedback, r.experimental_jogcon_force_feedback_invert});
    if (r.experimental_jogcon_force_feedback)
        log_info("EXPERIMENTAL JogCon force feedback on by the title's default (wheels only; the player setting overrides)");
    sio_set_legacy_cfg(r.legacy_pad_config);
    g_turbo_audio_sink_enabled = r.turbo_audio_sink;
    spu_shadow_set_enabled(r.spu_hq);
    if (r.spu_hq) log_info("SPU float-shadow enabled (verified-enhancement)");
    if (!title.discs.empty()) choices.disc = title.discs[0];
    g_own_bios_allowed = r.openbios;
    psx_hle_scheduler_set_default(r.hle_scheduler);
}

int read_title(Start& start) {
    for (const int i : {0, 1}) { // defaults for a game without a description
        const InputPlayer& usual = start.choices.session.input.players[i];
        start.settings.device[i].value = usual.device;
        start.settings.pad_mode[i].value = usual.mode;
    }
    const fs::path of_region = PSXTovelV4::regional::title_file();
    if (start.args.game.empty() && !of_region.empty()) {
        if (!file_exists(of_region)) {
            log_plain_error("Missing regional backend game.toml");
            return EXIT_FAILURE;
        }
        start.args.game = of_region;
    }
    drives_may_sleep(true);
    const fs::path file = find_title_file(start);
    if (file.empty()) return GO_ON;
    try {
        if (!drive_answers(file)) throw std::runtime_error("The drive isn't responding.");
        start.title = PSXTovelV4::load_game_config(file);
    } catch (const std::exception& error) {
        const std::string fault = PSXTovelV4::fault_with_line(error);
        log_error("failed to load --game %s: %s", file.c_str(), fault.c_str());
        launcher_warning("Game Description", file.string() + " can't be used:\n\n" + fault);
        return EXIT_FAILURE;
    }
    for (const std::string& remark : start.title.remarks) log_warn("%s: %s", file.c_str(), remark.c_str());
    apply_title_settings(start.title, start.settings);
    apply_to_host(start.title, start.choices);
    log_info("loaded game config %s (%s, %s)", start.title.config_path.c_str(), start.title.name.c_str(),
             start.title.id.c_str());
    launcher_boot_timing_mark("host:game_config_done");
    return GO_ON;
}

// --- The machine's part, once it has power and a disc ---

// Tells the drive about all discs of a title that has several, if the mounted disc is one of them.
static void apply_roster(const GameConfig& title, const fs::path& mounted, int number) {
    const int index = roster_index_for_disc(title, mounted, number);
    if (title.discs.size() < 2 || index < 0) return;
    const std::vector<fs::path> paths = find_discs_of_title(title.discs, mounted, index);
    std::vector<const char*> names;
    for (const fs::path& path : paths) names.push_back(path.c_str());
    cdrom_disc_roster_set(names.data(), int(names.size()), index + 1);
}

static void apply_disc_speed(const RuntimeConfig& r) {
    for (const RuntimeConfig::WarmCdRoute& route : r.warm_cd_routes) {
        cdrom_register_warm_route(route.arm_lba, route.lbas.data(), u32(route.lbas.size()), route.instant_max_per_frame);
        log_info("warm CD route armed at LBA %d (%zu entries, %d sectors/frame)", route.arm_lba, route.lbas.size(),
                 route.instant_max_per_frame);
    }
    cdrom_set_game_speed(r.disc_speed);
    if (r.has_instant_max_per_frame) cdrom_set_instant_rate(int(r.instant_max_per_frame));
    if (r.disc_speed != 1)
        log_info("disc speed divisor=%d (applied post-BIOS, instant budget %d/frame)", r.disc_speed, cdrom_get_instant_rate());
}

static void apply_time(const RuntimeConfig& r) {
    if (!*env_text("PSX_GUEST_CYCLE_SCALE")) psx_guest_cycle_scale_set(r.guest_cycle_scale);
    psx_guest_cycle_scale_set_gated(r.guest_cycle_scale_gated);
    psx_guest_cycle_scale_ram_gate_clear();
    for (const PSXTovelV4::GuestCycleScaleGate& gate : r.guest_cycle_scale_gate)
        psx_guest_cycle_scale_ram_gate_add(gate.addr, gate.size, gate.mask, gate.value);
    if (r.idle_skip && !*env_text("PSX_IDLE_SKIP")) psx_idle_skip_enable(1);
    const char* words = env_text("PSX_IDLE_SKIP_EXT");
    if (*words ? *words == '1' : r.idle_skip_store_counters)
        psx_idle_skip_set_store_counter_sites(r.idle_skip_store_counter_sites.data(),
                                              u32(r.idle_skip_store_counter_sites.size()));
}

static void apply_region_floor(const RuntimeConfig& r) {
    psx_set_overlay_region_floor(env_address("PSX_OVERLAY_REGION_FLOOR", r.overlay_region_floor));
}

static void apply_movies(const GameConfig& title) {
    const RuntimeConfig& r = title.runtime;
    movies_configure({r.fmv_skip_total_table, r.fmv_skip_movie_id, u16(r.fmv_skip_end_total), r.fmv_skip_no_xa,
                      int(r.fmv_skip_no_xa_hold), title.config_path.string()});
}

static void apply_code_sites(const GameConfig& title) {
    psx_vsync_query_hle_configure({title.vsync_query_func, title.vsync_query_counter_addr, title.vsync_query_gpustat_ptr_addr,
                                   title.vsync_query_timer1_ptr_addr, title.vsync_query_timer1_cache_addr});
    bool fits = true;
    for (const u32 site : title.event_horizon_sites) fits &= psx_vsync_query_hle_add_event_horizon_site(site);
    for (const u32 site : title.event_horizon_extra_sites) fits &= psx_vsync_query_hle_add_extra_event_horizon_site(site);
    psx_vsync_query_hle_set_horizon_any(title.event_horizon_any);
    if (!fits) log_error("game.toml lists too many places in the code; some are ignored");
}

static void replace_instruction(CPUState*, SiteStep& step, void* user) {
    const auto& patch = *static_cast<const PSXTovelV4::TovelilerPatch*>(user);
    if (step.instruction == patch.expected) step.instruction = patch.replacement;
}

static void apply_patches(const GameConfig& title) {
    static std::vector<PSXTovelV4::TovelilerPatch> s_patches;
    s_patches = title.patches;
    for (PSXTovelV4::TovelilerPatch& patch : s_patches) site_add(patch.address, replace_instruction, &patch);
}

// Tells the title's author if the game's program has other instructions than game.toml expects, because nothing happens there.
// A place may have one row for each edition of the game.
static void check_instructions(const GameConfig& title) {
    std::map<u32, std::set<u32>> expected; // instructions by address
    const auto expect = [&](u32 address, u32 word) { expected[physical_address(address)].insert(word); };
    const auto expect_rows = [&](const auto&... lists) {
        const auto expect_list = [&](const auto& rows) {
            for (const auto& row : rows) expect(row.address, row.expected);
        };
        (expect_list(lists), ...);
    };
    expect_rows(title.patches, title.draw_distance_clamps, title.mod_immediate_sites, title.ws_signed_x_bound,
                title.ws_cull_masked_reject, title.ws_cull_packed_x, title.ws_cull_keep, title.ws_cull_scale,
                title.ws_cull_angle, title.ws_cull_aspect_cone_sites);
    for (const PSXTovelV4::WidescreenSxyCullSite& face : title.ws_cull_sxy) {
        for (size_t i = 0; i < face.fold_addresses.size(); i++) expect(face.fold_addresses[i], face.fold_expected[i]);
        expect(face.consumer_address, face.consumer_expected);
    }
    if (expected.empty()) return;

    const std::vector<u8> program = read_boot_program(boot_program());
    const u32 start = physical_address(boot_program().load_address);
    for (const auto& [address, words] : expected) {
        const u64 at = u64(address - start) + EXE_HEADER_BYTES;
        if (address < start || at + 4 > program.size()) continue; // loaded later
        const u32 found = load_le32(&program[at]);
        if (!words.contains(found))
            log_warn("game.toml expects %08X at 0x%08X, but the game's program has %08X", *words.begin(), address | 0x80000000,
                     found);
    }
}

int list_code_for_mods(Start& start) {
    const GameConfig& title = title_for(start.title, start.disc);
    psx_mod_immediate_set_sites(title.mod_immediate_sites.data(), int(title.mod_immediate_sites.size()));
    std::vector<DrawDistanceSite> clamps;
    for (const PSXTovelV4::DrawDistanceClamp& clamp : title.draw_distance_clamps)
        clamps.push_back({clamp.address, clamp.expected, clamp.reg, clamp.max});
    psx_draw_distance_set_clamp_sites(clamps.data(), i32(clamps.size()));
    return GO_ON;
}

int apply_title(Start& start) {
    projection_set_fov_scale(start.settings.fov_scale);
    const GameConfig& title = title_for(start.title, start.disc);
    apply_region_floor(title.runtime);
    if (title.config_path.empty()) return GO_ON;
    apply_roster(title, start.disc, start.settings.disc_selected);
    apply_disc_speed(title.runtime);
    apply_time(title.runtime);
    apply_movies(title);
    apply_code_sites(title);
    apply_patches(title);
    check_instructions(title);
    return GO_ON;
}
