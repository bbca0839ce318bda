#include "launcher/model/profiles.h"

#include "launcher/text.h"

#include <initializer_list>

namespace {

template <size_t N> constexpr u32 count_of(const char* const (&)[N]) { return N; }

// --- Buttons ---
constexpr const char* PSX_BUTTONS[] = {
    "Up",         "Down",         "Left",         "Right",
    "Triangle",   "Circle",       "Cross",        "Square",
    "L1",         "L2",           "R1",           "R2",
    "L3",         "R3",           "Start",        "Select",
    "L-Stick Up", "L-Stick Down", "L-Stick Left", "L-Stick Right",
    "R-Stick Up", "R-Stick Down", "R-Stick Left", "R-Stick Right",
};
constexpr u8 PSX_BIND_ORDER[] = {0, 1, 2, 3, 16, 17, 18, 19, 6, 5, 7, 4, 20, 21, 22, 23, 8, 9, 10, 11, 14, 15, 12, 13};
static_assert(sizeof PSX_BIND_ORDER == count_of(PSX_BUTTONS));

constexpr const char* SNES_BUTTONS[] = {"Up", "Down", "Left", "Right", "A", "B", "X", "Y", "L", "R", "Start", "Select"};
constexpr const char* N64_BUTTONS[] = {"A",          "B",           "Z",        "Start",      "D-Pad Up",   "D-Pad Down",
                                       "D-Pad Left", "D-Pad Right", "L",        "R",          "C Up",       "C Down",
                                       "C Left",     "C Right",     "Stick Up", "Stick Down", "Stick Left", "Stick Right"};
constexpr const char* NES_BUTTONS[] = {"Up", "Down", "Left", "Right", "A", "B", "Start", "Select"};
constexpr const char* GENESIS_BUTTONS[] = {"Up", "Down", "Left", "Right", "A", "B", "C", "Start", "X", "Y", "Z", "Mode"};
constexpr const char* GBA_BUTTONS[] = {"Up", "Down", "Left", "Right", "A", "B", "L", "R", "Start", "Select"};

// --- Panels ---
constexpr const char* DASHBOARD[] = {"game", "controller", "save", nullptr};
constexpr const char* DASHBOARD_PAKS[] = {"game", "controller", "tpak", "save", nullptr};
constexpr const char* DASHBOARD_IDENTITY[] = {"game", "controller", "identity", "save", nullptr};
constexpr const char* SETTINGS[] = {"video", "audio", "input", "system", "hotkeys", nullptr};
constexpr const char* SETTINGS_SOLAR[] = {"video", "audio", "input", "system", "solar", "hotkeys", nullptr};
constexpr const char* CONTROLLER[] = {"controller_config", nullptr};

// --- Files ---
constexpr const char* PSX_FILES[] = {"*.cue", "*.chd", "*.bin", "*.img", "*.iso", "*.car"};
constexpr const char* SNES_FILES[] = {"*.sfc", "*.smc"};
constexpr const char* N64_FILES[] = {"*.z64", "*.n64", "*.v64"};
constexpr const char* NES_FILES[] = {"*.nes"};
constexpr const char* GENESIS_FILES[] = {"*.md", "*.gen", "*.bin"};
constexpr const char* GBA_FILES[] = {"*.gba"};
constexpr const char* GB_FILES[] = {"*.gb", "*.gbc"};
constexpr const char* NDS_FILES[] = {"*.nds"};
template <size_t N> constexpr TovelLauncherCPatterns files(const char* const (&patterns)[N], const char* label) {
    return {patterns, N, label};
}

constexpr u32 hotkeys(std::initializer_list<int> shown) {
    u32 mask = 0;
    for (const int bit : shown) mask |= 1u << bit;
    return mask;
}
constexpr u32 USUAL_HOTKEYS = 0x7FF;

// --- Consoles ---
constexpr LauncherProfile cartridge(const char* id, const char* name, int players, const char* const* buttons, u32 button_count,
                                    TovelLauncherCPatterns patterns) {
    LauncherProfile p = {};
    p.id = id;
    p.system_name = name;
    p.players = players;
    p.buttons = buttons;
    p.button_count = button_count;
    p.key_slots = 1;
    p.dashboard_panels = DASHBOARD;
    p.settings_panels = SETTINGS;
    p.controller_panels = CONTROLLER;
    p.rom_patterns = patterns;
    p.save_kind = SaveKind::battery;
    p.hotkeys = USUAL_HOTKEYS;
    return p;
}

constexpr LauncherProfile playstation() {
    LauncherProfile p = cartridge("psx", "PLAYSTATION", 8, PSX_BUTTONS, count_of(PSX_BUTTONS),
                                  files(PSX_FILES, "Disc image (.cue .chd .bin .img .iso .car)"));
    p.bind_order = PSX_BIND_ORDER;
    p.key_slots = 2;
    p.pad_image = "pad.tga";
    p.pad_analog_image = "pad_analog.tga";
    p.pad_digital_image = "pad_digital.tga";
    p.brand_image = "brand_psx.tga";
    p.disc_media = p.gallery = true;
    p.save_kind = SaveKind::memory_cards;
    p.card_slots = 2;
    p.hotkeys = hotkeys({0, 4, 7, 8, 9, 14, 15, 17});
    return p;
}

constexpr LauncherProfile nintendo_64() {
    LauncherProfile p = cartridge("n64", "NINTENDO 64", 4, N64_BUTTONS, count_of(N64_BUTTONS),
                                  files(N64_FILES, "Nintendo 64 ROM (.z64 .n64 .v64)"));
    p.key_slots = 2;
    p.dashboard_panels = DASHBOARD_PAKS;
    p.pak_per_player = true;
    return p;
}

constexpr LauncherProfile game_boy_advance() {
    LauncherProfile p = cartridge("gba", "GAME BOY ADVANCE", 1, GBA_BUTTONS, count_of(GBA_BUTTONS),
                                  files(GBA_FILES, "Game Boy Advance ROM (.gba)"));
    p.settings_panels = SETTINGS_SOLAR;
    return p;
}

constexpr LauncherProfile nintendo_ds() {
    LauncherProfile p =
        cartridge("nds", "NINTENDO DS", 1, SNES_BUTTONS, count_of(SNES_BUTTONS), files(NDS_FILES, "Nintendo DS ROM (.nds)"));
    p.dashboard_panels = DASHBOARD_IDENTITY;
    return p;
}

constexpr LauncherProfile PROFILES[] = {
    playstation(),
    cartridge("snes", "SUPER NINTENDO", 2, SNES_BUTTONS, count_of(SNES_BUTTONS),
              files(SNES_FILES, "Super Nintendo ROM (.sfc .smc)")),
    nintendo_64(),
    cartridge("nes", "NINTENDO ENTERTAINMENT SYSTEM", 4, NES_BUTTONS, count_of(NES_BUTTONS),
              files(NES_FILES, "NES ROM (.nes)")),
    cartridge("genesis", "GENESIS", 4, GENESIS_BUTTONS, count_of(GENESIS_BUTTONS),
              files(GENESIS_FILES, "Genesis ROM (.md .gen .bin)")),
    cartridge("gb", "GAME BOY", 1, NES_BUTTONS, count_of(NES_BUTTONS), files(GB_FILES, "Game Boy ROM (.gb .gbc)")),
    cartridge("gbc", "GAME BOY COLOR", 1, NES_BUTTONS, count_of(NES_BUTTONS), files(GB_FILES, "Game Boy Color ROM (.gb .gbc)")),
    game_boy_advance(),
    nintendo_ds(),
};
constexpr LauncherProfile DEFAULT_PROFILE = cartridge("", "", 2, SNES_BUTTONS, count_of(SNES_BUTTONS), {});

} // namespace

const LauncherProfile* launcher_profile_by_name(const char* system_name) {
    if (!has_text(system_name)) return nullptr;
    for (const LauncherProfile& profile : PROFILES)
        if (same_text_any_case(profile.system_name, system_name)) return &profile;
    return nullptr;
}

const LauncherProfile& launcher_default_profile() { return DEFAULT_PROFILE; }
