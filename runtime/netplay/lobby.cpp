#include "runtime/netplay/lobby.h"

#include "platform/environment.h"

const char* psx_lobby_default_url() {
    const char* url = env_text("PSX_NET_LOBBY_URL");
    return *url ? url : "ws://localhost:8765";
}

const PsxLobbyMatchCaps* psx_lobby_match_caps() {
    static const PsxLobbyMatchCaps s_none = {};
    return g_netplay_layer.match_caps ? g_netplay_layer.match_caps : &s_none;
}

const PsxLobbyJoinInfo* psx_lobby_join_info() {
    static const PsxLobbyJoinInfo s_none = {};
    return &s_none;
}

int psx_lobby_settle_session_bios(char* name, size_t size, i32* crc, char* text, size_t text_size) {
    static constexpr char OWN_BIOS[] = "openbios";
    if (!name || size < sizeof OWN_BIOS) return -1;
    netplay_answer(name, size, OWN_BIOS);
    if (crc) *crc = 0;
    netplay_answer(text, text_size, "");
    return 0;
}

static int refuse(char* error, size_t size) {
    netplay_answer(error, size, "this build has no lobby client");
    return -1;
}
int psx_lobby_replay_room(const char*, char* error, size_t size) { return refuse(error, size); }
int psx_lobby_ingest_record(const char*, char* error, size_t size) { return refuse(error, size); }
