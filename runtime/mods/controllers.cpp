#include "runtime/mods/controllers.h"

#include "common/log.h"
#include "config/names.h"

#include <algorithm>

static_assert(sizeof(PSXModControllerState) == 28 && sizeof(PSXModPadFrame) == 44 && sizeof(PSXModPadOutput) == 40 &&
              sizeof(PSXModPadTransform) == 24 && sizeof(PSXModControllerPolicyQuery) == 48);

static constexpr u32 PLAYERS = 2, TYPES = 4, REPORT_EVERY = 600; // REPORT_EVERY counts invalid frames

static bool are_bytes(std::initializer_list<u32> values) {
    return std::ranges::all_of(values, [](u32 value) { return value <= 0xFF; });
}

// --- Sources ---

namespace {

struct Source {
    PSXModControllerSource callback;
    bool connected;
    // True if the source is gone, but the game still sees its buttons as held.
    bool owes_release;
    bool sampled, released;
    PSXModControllerState state; // valid for this frame if `sampled` is true
    u32 bad_states;
};
Source s_sources[PLAYERS];

} // namespace

int psx_mod_set_controller_source(u32 player, PSXModControllerSource callback) {
    if (player >= PLAYERS) return 0;
    Source& source = s_sources[player];
    const bool owes_release = !callback && (source.callback || source.owes_release);
    source = {};
    source.callback = callback;
    source.connected = callback != nullptr;
    source.owes_release = owes_release;
    return 1;
}

int psx_mod_set_controller_source_connected(u32 player, u32 connected) {
    if (!mod_controller_source_present(player) || connected > 1) return 0;
    s_sources[player].connected = connected;
    return 1;
}

bool mod_controller_source_present(u32 player) { return player < PLAYERS && s_sources[player].callback; }
bool mod_controller_source_connected(u32 player) {
    return mod_controller_source_present(player) && s_sources[player].connected;
}

void mod_controller_source_begin_frame() {
    for (Source& source : s_sources) source.sampled = false;
}

static bool is_valid(const PSXModControllerState& state) {
    return state.struct_size == sizeof state && state.buttons <= 0xFFFF && state.analog <= 1 &&
           are_bytes({state.lx, state.ly, state.rx, state.ry});
}

static PSXModControllerState ask(Source& source, u32 player) {
    constexpr PSXModControllerState AT_REST;
    PSXModControllerState state;
    if (!source.callback(&state)) return AT_REST;
    if (!is_valid(state)) {
        if (source.bad_states++ % REPORT_EVERY == 0)
            log_error("mod controller source (player %u) returned an invalid state (struct_size %u, expected "
                      "%zu; buttons 0x%x lx %u ly %u rx %u ry %u analog %u); delivering neutral (%u so far)",
                      player, state.struct_size, sizeof state, state.buttons, state.lx, state.ly, state.rx, state.ry,
                      state.analog, source.bad_states);
        return AT_REST;
    }
    if (!state.analog) state.lx = state.ly = state.rx = state.ry = 0x80;
    return state;
}

bool mod_controller_source_sample(u32 player, PSXModControllerState* state, bool* released) {
    *released = false;
    if (!state || player >= PLAYERS) return false;
    Source& source = s_sources[player];
    if (!source.sampled) {
        if (!source.callback && !source.owes_release) return false;
        source.released = source.owes_release;
        source.owes_release = false;
        source.state = source.released ? PSXModControllerState() : ask(source, player);
        source.sampled = true;
    }
    *state = source.state;
    *released = source.released;
    return true;
}

// --- Transforms ---

namespace {

struct Transform {
    PSXModPadTransform mod;
    bool active, owes_release;
    u32 bad_outputs;
};
Transform s_transforms[PLAYERS];

} // namespace

static bool allows(const PSXModPadTransform& transform, u32 type) {
    return type < TYPES && transform.allowed_types >> type & 1;
}

int psx_mod_set_pad_transform(u32 player, const PSXModPadTransform* mod) {
    if (player >= PLAYERS) return 0;
    Transform& current = s_transforms[player];
    if (!mod) {
        current = {{}, false, current.active || current.owes_release, 0};
        return 1;
    }
    if (mod->struct_size != sizeof *mod || !mod->transform || mod->allowed_types >> TYPES || !allows(*mod, mod->initial_type)) {
        log_error("mod pad transform (player %u) rejected: struct_size %u (expected %zu), callback %s, "
                  "allowed_types 0x%x, initial_type %u",
                  player, mod->struct_size, sizeof *mod, mod->transform ? "set" : "NULL", mod->allowed_types,
                  mod->initial_type);
        return 0;
    }
    current = {*mod, true, false, 0};
    return 1;
}

u32 mod_pad_transform_initial_type(u32 player) {
    return player < PLAYERS && s_transforms[player].active ? s_transforms[player].mod.initial_type : ~0u;
}

static bool is_valid(const PSXModPadOutput& out, const PSXModPadTransform& transform) {
    return out.struct_size == sizeof out && out.buttons <= 0xFFFF && allows(transform, out.type) &&
           are_bytes({out.lx, out.ly, out.rx, out.ry, out.negcon[0], out.negcon[1], out.negcon[2]});
}

static PSXModPadOutput at_rest(u32 type) {
    PSXModPadOutput out;
    out.type = type;
    return out;
}

bool mod_pad_transform_run(u32 player, const PSXModPadFrame* frame, const PSXModPadOutput* previous, PSXModPadOutput* out) {
    if (player >= PLAYERS || !frame || !out) return false;
    Transform& current = s_transforms[player];
    if (!current.active) {
        const bool releases = current.owes_release;
        current.owes_release = false;
        if (releases) *out = at_rest(frame->type);
        return releases;
    }
    PSXModPadOutput usual = at_rest(frame->type);
    usual.buttons = frame->buttons;
    usual.lx = frame->lx, usual.ly = frame->ly, usual.rx = frame->rx, usual.ry = frame->ry;
    if (previous) usual = *previous;
    PSXModPadOutput changed = usual;
    if (!current.mod.transform(frame, &changed, &current.mod, player)) {
        *out = usual;
    } else if (is_valid(changed, current.mod)) {
        *out = changed;
    } else {
        if (current.bad_outputs++ % REPORT_EVERY == 0)
            log_error("mod pad transform (player %u) returned an invalid frame (struct_size %u, type %u, "
                      "buttons 0x%x); delivering neutral (%u so far)",
                      player, changed.struct_size, changed.type, changed.buttons, current.bad_outputs);
        *out = at_rest(frame->type);
    }
    return true;
}

// --- Digital or analog ---

int g_mod_controller_mode_override[PLAYERS] = {-1, -1};
u32 g_mod_direct_shortcuts;

static bool is_mode(u32 mode) { return mode == 1 || mode == 2; }

int psx_mod_set_controller_mode_override(u32 player, u32 mode) {
    if (player >= PLAYERS || !is_mode(mode)) {
        log_error("mod rejected controller-mode override (player %u, mode %u)", player, mode);
        return 0;
    }
    g_mod_controller_mode_override[player] = int(mode);
    return 1;
}

static ModControllerPolicy s_policies[PLAYERS];

int psx_mod_set_controller_presentation_policy(u32 player, PSXModControllerPolicy policy, u32 initial_mode,
                                               int config_capable) {
    if (player >= PLAYERS || !policy || !is_mode(initial_mode)) {
        log_error("mod rejected controller-presentation policy (player %u, initial mode %u)", player, initial_mode);
        return 0;
    }
    s_policies[player] = {policy, initial_mode, config_capable != 0};
    return 1;
}

const ModControllerPolicy& mod_controller_policy(u32 player) { return s_policies[player]; }

u32 mod_controller_choose_mode(const PSXModControllerPolicyQuery& query) {
    const PSXModControllerPolicy choose = s_policies[query.port].choose;
    const u32 mode = choose ? choose(&query) : query.current_mode;
    if (is_mode(mode)) return mode;
    log_error("mod controller policy returned invalid mode %u (player %u)", mode, query.player);
    return query.current_mode;
}

// --- The player's gamepad ---

namespace {

struct Rumble {
    bool small;
    u8 large;
    int frames; // number of frames left
};
Rumble s_rumble[PLAYERS];

} // namespace

int psx_mod_set_host_rumble(u32 player, int on, u32 level) {
    constexpr int LASTS = 8;
    if (player >= PLAYERS) return 0;
    s_rumble[player] = {on != 0, u8(std::min(level, 255u)), LASTS};
    return 1;
}

void mod_add_rumble(u32 player, u8* small, u8* large) {
    Rumble& rumble = s_rumble[player];
    if (!rumble.frames) return;
    rumble.frames--;
    if (rumble.small) *small = 0xFF;
    *large = std::max(*large, rumble.large);
}

int psx_mod_allow_direct_shortcut(u32 shortcut) {
    if (shortcut >= SHORTCUTS) return 0;
    g_mod_direct_shortcuts |= 1u << shortcut;
    return 1;
}

// --- A new start ---

void mod_controllers_reset() {
    for (u32 player = 0; player < PLAYERS; player++) {
        psx_mod_set_controller_source(player, nullptr);
        psx_mod_set_pad_transform(player, nullptr);
        g_mod_controller_mode_override[player] = -1;
        s_policies[player] = {};
        s_rumble[player] = {};
    }
    g_mod_direct_shortcuts = 0;
}
