// The lobby, where players meet before a session. Without a lobby client it is empty, and all requests fail.
#pragma once

#include "platform/environment.h"
#include "runtime/netplay/for_layers/answers.h"

struct PsxLobbyJoinInfo {
    u32 valid;
    u32 unused[87];
    u32 ice_hub;
};

extern "C" {
// clang-format off

// --- The server ---
inline const char* psx_lobby_default_url() {
    const char* url = env_text("PSX_NET_LOBBY_URL");
    return *url ? url : "ws://localhost:8765";
}
NETPLAY_FAILS(psx_lobby_connect)          NETPLAY_IDLE(psx_lobby_disconnect)
NETPLAY_ZERO(psx_lobby_connected)         NETPLAY_ZERO(psx_lobby_connecting)
NETPLAY_IDLE(psx_lobby_pump)              NETPLAY_IDLE(psx_lobby_set_last_error)
NETPLAY_IDLE(psx_lobby_set_display_name)  NETPLAY_NO_TEXT(psx_lobby_display_name)
NETPLAY_NO_TEXT(psx_lobby_player_id)      NETPLAY_FAILS(psx_lobby_set_blocks)
NETPLAY_ZERO(psx_lobby_online_count)      NETPLAY_ZERO(psx_lobby_online_get)
NETPLAY_ZERO(psx_lobby_server_chat_count) NETPLAY_ZERO(psx_lobby_server_chat_get)
NETPLAY_FAILS(psx_lobby_send_server_chat)

// --- What is played ---
inline const char* psx_lobby_game_version() { return "0.1.2"; }
NETPLAY_IDLE(psx_lobby_set_game_identity)
NETPLAY_IDLE(psx_lobby_set_disc_fp)       NETPLAY_NO_TEXT(psx_lobby_disc_fp)
NETPLAY_IDLE(psx_lobby_set_bios_offer)    NETPLAY_NO_TEXT(psx_lobby_bios_offer)
NETPLAY_IDLE(psx_lobby_set_memcard_offer) NETPLAY_NO_TEXT(psx_lobby_memcard_offer)
NETPLAY_IDLE(psx_lobby_set_mod_offer)     NETPLAY_NO_TEXT(psx_lobby_mod_offer)
NETPLAY_ZERO(psx_lobby_need_mods_count)   NETPLAY_ZERO(psx_lobby_need_mods_get)
NETPLAY_FAILS(psx_lobby_mod_xfer_start)   NETPLAY_ZERO(psx_lobby_need_mods_can_transfer)
NETPLAY_IDLE(psx_lobby_mod_xfer_cancel)   NETPLAY_FAILS(psx_lobby_mod_xfer_progress)

// --- Rooms ---
NETPLAY_IDLE(psx_lobby_request_list)
NETPLAY_ZERO(psx_lobby_list_count)       NETPLAY_ZERO(psx_lobby_list_get)
NETPLAY_FAILS(psx_lobby_create)          NETPLAY_IDLE(psx_lobby_set_max_slots)
NETPLAY_FAILS(psx_lobby_join)            NETPLAY_FAILS(psx_lobby_leave)
NETPLAY_ZERO(psx_lobby_in_lobby)         NETPLAY_ZERO(psx_lobby_is_host)
NETPLAY_NO_TEXT(psx_lobby_host_player_id)
NETPLAY_ZERO(psx_lobby_member_count)     NETPLAY_ZERO(psx_lobby_member_get)
NETPLAY_ZERO(psx_lobby_member_is_host)   NETPLAY_FAILS(psx_lobby_member_latency_ms)
NETPLAY_FAILS(psx_lobby_kick)            NETPLAY_IDLE(psx_lobby_resume_waiting_room_rtt)
NETPLAY_ZERO(psx_lobby_chat_count)       NETPLAY_ZERO(psx_lobby_chat_get)
NETPLAY_FAILS(psx_lobby_send_chat)       NETPLAY_FAILS(psx_lobby_report_chat)
NETPLAY_IDLE(psx_lobby_chat_clear)

// --- Seats and spectators ---
inline int psx_lobby_seat_valid(u32 seat) { return seat < 8; }
inline int psx_lobby_spectator_slot_base() { return 64; }
NETPLAY_FAILS(psx_lobby_local_wire_slot)      NETPLAY_FAILS(psx_lobby_spectator_slot)
NETPLAY_FAILS(psx_lobby_move_member)          NETPLAY_FAILS(psx_lobby_seat_move_self)
NETPLAY_FAILS(psx_lobby_seat_swap_request)    NETPLAY_FAILS(psx_lobby_seat_swap_respond)
NETPLAY_ZERO(psx_lobby_seat_swap_incoming)    NETPLAY_ZERO(psx_lobby_seat_swap_outgoing)
NETPLAY_IDLE(psx_lobby_seat_swap_clear)       NETPLAY_ZERO(psx_lobby_local_is_spectator)
NETPLAY_IDLE(psx_lobby_set_allow_spectators)  NETPLAY_ZERO(psx_lobby_allow_spectators_pref)
NETPLAY_ZERO(psx_lobby_allow_spectators)      NETPLAY_ZERO(psx_lobby_max_spectators)
NETPLAY_ZERO(psx_lobby_spectator_count)

// --- Automatic matches ---
NETPLAY_ZERO(psx_lobby_automatch_available)      NETPLAY_FAILS(psx_lobby_automatch_request_rulesets)
NETPLAY_ZERO(psx_lobby_automatch_ruleset_count)  NETPLAY_ZERO(psx_lobby_automatch_ruleset_get)
NETPLAY_FAILS(psx_lobby_automatch_queue)         NETPLAY_FAILS(psx_lobby_automatch_cancel)
NETPLAY_ZERO(psx_lobby_automatch_state)          NETPLAY_ZERO(psx_lobby_automatch_queued_secs)
NETPLAY_ZERO(psx_lobby_automatch_pool)           NETPLAY_NO_TEXT(psx_lobby_automatch_error)
NETPLAY_ZERO(psx_lobby_automatch_found_get)      NETPLAY_ZERO(psx_lobby_automatch_room)
NETPLAY_FAILS(psx_lobby_automatch_accept)        NETPLAY_IDLE(psx_lobby_automatch_refuse_local)

// --- Connecting the players ---
NETPLAY_FAILS(psx_lobby_send_signal)         NETPLAY_ZERO(psx_lobby_poll_signal)
NETPLAY_IDLE(psx_lobby_clear_signals)        NETPLAY_IDLE(psx_lobby_set_ice_signal_accept)
NETPLAY_ZERO(psx_lobby_ice_available)        NETPLAY_ZERO(psx_lobby_host_ice_status)
NETPLAY_FAILS(psx_lobby_ice_take_hub)        NETPLAY_ZERO(psx_lobby_ice_take_guest_agent)
NETPLAY_IDLE(psx_lobby_ice_discard)          NETPLAY_IDLE(psx_lobby_ice_destroy_agent)
NETPLAY_NO_TEXT(psx_lobby_ice_launch_error)
NETPLAY_NO_TEXT(psx_lobby_turn_credentials)  NETPLAY_FAILS(psx_lobby_request_turn_credentials)
NETPLAY_IDLE(psx_lobby_set_relay_host_pref)  NETPLAY_ZERO(psx_lobby_relay_host_pref)
NETPLAY_ZERO(psx_lobby_host_relay_status)    NETPLAY_IDLE(psx_lobby_host_relay_release_port)
NETPLAY_IDLE(psx_lobby_set_relay_via_ice_pref) NETPLAY_ZERO(psx_lobby_relay_via_ice_pref)

// --- The start ---
inline const PsxLobbyJoinInfo* psx_lobby_join_info() {
    static constexpr PsxLobbyJoinInfo NONE = {};
    return &NONE;
}
NETPLAY_FAILS(psx_lobby_set_match_caps)      NETPLAY_IDLE(psx_lobby_set_local_match_caps)
NETPLAY_ZERO(psx_lobby_encode_match_caps)    NETPLAY_ZERO(psx_lobby_decode_match_caps)
NETPLAY_FAILS(psx_lobby_set_ready)           NETPLAY_FAILS(psx_lobby_ready_message)
NETPLAY_ZERO(psx_lobby_local_ready)          NETPLAY_ZERO(psx_lobby_all_ready)
NETPLAY_FAILS(psx_lobby_request_start)       NETPLAY_FAILS(psx_lobby_start_message)
NETPLAY_ZERO(psx_lobby_launch_pending)       NETPLAY_IDLE(psx_lobby_clear_launch_pending)
NETPLAY_ZERO(psx_lobby_handoff_active)

// Chooses the BIOS for a session. Without a lobby client, this is the one that comes with the program. Returns 0, or -1 if the
// BIOS's name doesn't fit into `name`.
inline int psx_lobby_settle_session_bios(char* name, size_t size, i32* crc, char* text, size_t text_size) {
    static constexpr char OWN_BIOS[] = "openbios";
    if (!name || size < sizeof OWN_BIOS) return -1;
    netplay_answer(name, size, OWN_BIOS);
    if (crc) *crc = 0;
    netplay_answer(text, text_size, "");
    return 0;
}

// --- Functions that write a text ---
inline int psx_lobby_mod_xfer_failed(char* why, size_t size) {
    netplay_answer(why, size, "");
    return 0;
}
// Reads the text of a key in a record. Without a lobby client, the text is always empty.
inline int psx_lobby_json_str(const char*, const char*, char* value, size_t size) {
    netplay_answer(value, size, "");
    return 0;
}
// The first argument is a record. Always fails, because there is no lobby client.
inline int psx_lobby_replay_room(const char*, char* error, size_t size) {
    netplay_answer(error, size, "this build has no lobby client");
    return -1;
}
inline int psx_lobby_ingest_record(const char* record, char* error, size_t size) {
    return psx_lobby_replay_room(record, error, size);
}
}
