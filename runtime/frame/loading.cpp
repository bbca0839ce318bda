#include "runtime/frame/loading.h"

#include "common/log.h"
#include "platform/clock.h"
#include "runtime/audio/audio.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/memory.h"
#include "runtime/netplay/netplay.h"
#include "runtime/state/self_check.h"

#include <algorithm>

bool g_turbo_loads_enabled;
int g_turbo_load_wall_multiplier;
int g_turbo_load_release_frames = 6;
u64 g_turbo_loads_frames;

bool g_auto_skip_fmv;
u32 g_fmv_skip_total_table, g_fmv_skip_movie_id;
u16 g_fmv_skip_end_total = 3;
bool g_fmv_skip_no_xa;
int g_fmv_skip_no_xa_hold = 4;
std::string g_fmv_config;

void movies_configure(const MovieRules& rules) {
    g_fmv_skip_total_table = rules.total_table;
    g_fmv_skip_movie_id = rules.movie_id;
    g_fmv_skip_end_total = rules.end_total;
    g_fmv_skip_no_xa = rules.no_xa;
    g_fmv_skip_no_xa_hold = rules.no_xa_hold;
    g_fmv_config = rules.config;
}

// --- Loads ---

Ring<LoadTransitionRecord> g_load_transitions;
// Number of frames that the current load has lasted, and number of frames for which hurrying continues after it.
static int s_load_run, s_release_run;

bool load_transitions_arm(bool on) {
    if (on) return g_load_transitions.arm(512);
    g_load_transitions.disarm();
    return true;
}

static void note_transition(const LoadTransitionRecord& now) {
    static bool s_read, s_load, s_hurried;
    if (now.read == s_read && now.load == s_load && now.hurried == s_hurried) return;
    s_read = now.read;
    s_load = now.load;
    s_hurried = now.hurried;
    g_load_transitions.push(now);
}

// Returns whether to hurry this frame. Short reads aren't hurried.
static bool hurries(bool loads) {
    constexpr int SHORT_LOAD = 3, LONGEST = 0xFFFF;
    if (!g_turbo_loads_enabled || psx_netplay_active()) {
        s_load_run = s_release_run = 0;
        return false;
    }
    if (!loads) {
        s_load_run = 0;
        return s_release_run > 0 && s_release_run--;
    }
    s_load_run = std::min(s_load_run + 1, LONGEST);
    if (s_load_run <= SHORT_LOAD && s_release_run == 0) return false;
    s_release_run = g_turbo_load_release_frames;
    return true;
}

bool load_is_hurried() {
    const bool loads = game_has_started() && (cdrom_load_in_progress() || cdrom_savestate_cd_wait_active());
    const bool hurried = hurries(loads) || psx_bios_hle_boot_turbo_active();
    note_transition(
        {u32(interrupts_vblank_count()), u32(psx_host_mono_ms()), u16(s_load_run), cdrom_data_read_active(), loads, hurried});
    g_turbo_loads_frames += hurried;
    return hurried;
}

int psx_mod_set_load_acceleration(u32 multiplier, u32 release_frames) {
    if (multiplier > 1024 || release_frames > 60) {
        log_error("mod rejected load acceleration (multiplier %u, release frames %u)", multiplier, release_frames);
        return 0;
    }
    g_turbo_loads_enabled = true;
    g_turbo_load_wall_multiplier = int(multiplier);
    g_turbo_load_release_frames = int(release_frames);
    if (multiplier > 1) g_turbo_audio_sink_enabled = true;
    if (multiplier)
        log_info("mod selected %ux load acceleration (%u release frames)", multiplier, release_frames);
    else
        log_info("mod selected uncapped load acceleration (%u release frames)", release_frames);
    return 1;
}

// --- Movies ---

static u32 s_decode_count;
// Number of frames for which the movie still counts as playing if no other picture is decoded.
static int s_movie_frames;

static bool movie_plays() {
    constexpr int BETWEEN_PICTURES = 4;
    const bool decoded = mdec_get_decode_count() != s_decode_count, sounds = cdrom_xa_stream_active();
    const bool is_movie = sounds || g_fmv_skip_no_xa;
    s_decode_count = mdec_get_decode_count();
    if (decoded && is_movie)
        s_movie_frames = sounds ? BETWEEN_PICTURES : g_fmv_skip_no_xa_hold;
    else if (s_movie_frames > 0)
        s_movie_frames--;
    return is_movie && s_movie_frames > 0;
}

// Makes the guest believe that the movie has reached its last frame, or that the player has pressed START.
static void end_movie() {
    if (g_fmv_skip_total_table)
        psx_host_write_half(g_fmv_skip_total_table + 2 * psx_guest_read_byte(g_fmv_skip_movie_id), g_fmv_skip_end_total);
    else
        sio_set_pad_state_slot(0, u16(~PAD_START));
}

bool movie_is_skipped() {
    if (!g_auto_skip_fmv || psx_selfcheck_enabled() || psx_netplay_active() || !movie_plays()) return false;
    end_movie();
    return true;
}

int psx_mod_set_auto_skip_fmv(u32 on) {
    if (on > 1) {
        log_error("mod rejected invalid auto-skip-FMV value %u", on);
        return 0;
    }
    g_auto_skip_fmv = on != 0;
    log_info("mod %s automatic FMV skipping", on ? "enabled" : "disabled");
    return 1;
}

void loading_reset() {
    s_decode_count = mdec_get_decode_count();
    s_movie_frames = 0;
}
