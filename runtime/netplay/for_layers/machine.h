// The functions of other modules that a session layer needs. Their headers describe them.
#pragma once

// To go back in time, a layer keeps states in memory: boot_state_save_raw, boot_state_load_buffer, and psx_scheduler_resume_at,
// which continues from a loaded state. savestate_get_integrity returns two of the arguments. To save only the rows of video
// memory that have changed, use gpu_vram_dirty_set_tracking and the functions after it.
#include "runtime/core/run_loop.h"
#include "runtime/gpu/dirty_rows.h"
#include "runtime/state/state_file.h"

// When a player saves or loads, all machines do it at the same frame: savestate_request_save_protocol and the functions after
// it. savestate_take_load_completed and the two functions after it tell how a request has ended.
#include "runtime/state/savestate.h"

// All machines need the same memory cards: memcard_export_raw copies a card of the host. On the other machines,
// memcard_rebind_path and memcard_reload_bound insert it, without changing the player's own card.
#include "runtime/devices/memcard/memcard.h"

// For the mods that the lobby's host offers (PsxLobbyMatchCaps): mod_runtime_plan_fingerprint_portable, or
// mod_runtime_netplay_settings_fingerprint if the title has a netplay profile.
#include "runtime/mods/netplay_plan.h"
#include "runtime/mods/netplay_profile.h"

// To find out whether the machines are still in the same state, and where they differ: netplay_digest, netplay_digest_parts.
#include "runtime/netplay/digest.h"
// To follow the Start button: psx_start_bisect_log, psx_start_bisect_no_replay_produce.
#include "runtime/netplay/start_trace.h"

// To replace the player's controls during a session: psx_keybinds_set_session_player.
#include "config/keybinds.h"
