#include "runtime/netplay/netplay.h"

#include "common/log.h"
#include "platform/environment.h"
#include "runtime/include/plugin_api.h"

#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static_assert(sizeof(PsxNetplayConfig) == 312 && offsetof(PsxNetplayConfig, slots) == 60 &&
              offsetof(PsxNetplayConfig, plan_fingerprint) == 112 && offsetof(PsxNetplayConfig, session_id) == 180 &&
              offsetof(PsxNetplayConfig, peer) == 248);

void psx_netplay_config_defaults(PsxNetplayConfig* config) {
    if (config) *config = {};
}

// --- The environment ---

static void read_number(const char* name, i32& value) { value = env_number(name, value); }

static void read_address(const char* name, char (&value)[64]) {
    if (const char* text = env_text(name); *text) snprintf(value, sizeof value, "%s", text);
}

struct Choice {
    const char* text;
    i32 value;
};
template <size_t N> static void read_choice(const char* name, i32& value, const Choice (&choices)[N]) {
    const char* text = env_text(name);
    for (const Choice& choice : choices)
        if (strcmp(text, choice.text) == 0) value = choice.value;
}

void psx_netplay_apply_env(PsxNetplayConfig* config) {
    if (!config) return;
    config->enabled |= env_on("PSX_NETPLAY");
    read_number("PSX_NET_SLOT", config->slot);
    read_number("PSX_NET_SLOTS", config->slots);
    read_number("PSX_NET_INPUT_PLAYER", config->input_player);
    read_number("PSX_NET_DELAY", config->delay);
    read_number("PSX_NET_PREDICTION", config->prediction);
    if (const char* text = env_text("PSX_NET_SESSION_ID"); *text) config->session_id = u32(strtoul(text, nullptr, 10));
    read_address("PSX_NET_BIND", config->bind);
    read_address("PSX_NET_PEER", config->peer);
    read_choice("PSX_NET_TRANSPORT", config->transport,
                {{"ice", NETPLAY_ICE}, {"ICE", NETPLAY_ICE}, {"lan", NETPLAY_LAN}, {"LAN", NETPLAY_LAN}});
    config->force_turn |= env_on("PSX_NET_FORCE_TURN");
    read_choice(
        "PSX_NET_MODE", config->mode,
        {{"rollback", NETPLAY_ROLLBACK}, {"rb", NETPLAY_ROLLBACK}, {"delay", NETPLAY_DELAY}, {"delay-sync", NETPLAY_DELAY}});
    if (!psx_mod_netplay_rollback_supported()) config->mode = NETPLAY_DELAY;
    config->guest_memcard = env_on("PSX_NET_GUEST_MEMCARD", config->guest_memcard);
    config->host_spectates = env_on("PSX_NET_HOST_SPECTATES", config->host_spectates);
}

// --- Starting ---

const char* netplay_start_failure(int code, const PsxNetplayConfig& config) {
    const char* reason = code < 0 ? "this build doesn't support online play" : "the session couldn't be started";
    log_error("netplay start failed (%d) — %s (slot=%d bind=%s peer=%s)", code, reason, config.slot, config.bind, config.peer);
    return reason;
}

// --- Pads ---

void psx_netplay_normalize_pad(PsxNetPad* pad) {
    if (!pad) return;
    constexpr int DEAD_ZONE = 23;
    pad->valid = 1;
    if (pad->type > PAD_NEGCON) pad->type = PAD_DIGITAL;
    // Only the first axis of a NeGcon is a stick. The others are analog buttons.
    const int sticks = pad->type == PAD_NEGCON ? 1 : 4;
    for (int i = 0; i < sticks; i++)
        if (pad->type == PAD_DIGITAL || abs(pad->axis[i] - 0x80) <= DEAD_ZONE) pad->axis[i] = 0x80;
}

void psx_netplay_release_pads() { sio_netplay_canonicalize_session_pads(); }
