#include "runtime/netplay/netplay.h"

#include <cstdio>
#include <cstdlib>

// The variable's text; null when it is empty, too.
static const char* text_of(const char* name) {
    const char* text = getenv(name);
    return text && *text ? text : nullptr;
}

static void read_number(const char* name, i32& value) {
    if (const char* text = text_of(name)) value = atoi(text);
}

static void read_address(const char* name, char (&value)[64]) {
    if (const char* text = text_of(name)) snprintf(value, sizeof value, "%s", text);
}

void psx_netplay_apply_env(PsxNetplayConfig* config) {
    const char* on = text_of("PSX_NETPLAY");
    if (on && *on != '0') config->enabled = true;
    read_number("PSX_NET_SLOT", config->slot);
    read_number("PSX_NET_INPUT_PLAYER", config->input_player);
    read_number("PSX_NET_DELAY", config->delay);
    if (const char* text = text_of("PSX_NET_SESSION_ID"))
        config->session_id = u32(strtoul(text, nullptr, 10));
    read_address("PSX_NET_BIND", config->bind);
    read_address("PSX_NET_PEER", config->peer);
}

int psx_netplay_start(const PsxNetplayConfig&) { return -1; }
