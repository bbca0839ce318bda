#include "runtime/host/start_args.h"

#include "common/log.h"
#include "config/names.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/disc/cue_sheet.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

const char START_HELP[] = R"(psxtovel [options]: plays the built-in game, or another disc
  --disc IMAGE        play this disc: .cue, .chd, .iso or .bin. IMAGE alone works, too
  --game FILE         play the game that this file describes: docs/config_schema.md
  --memcard-dir DIR   keep memory cards and save states in this folder (absolute path); default: beside the program
  --bios FILE         use this BIOS image instead of the built-in one
  --renderer NAME     software, opengl or vulkan
  --launcher          open the launcher first, whatever the settings say; --no-launcher goes straight to the game
  --game-mode         fill the screen; --no-game-mode never does
  --window-title TEXT
  --headless          run at full speed without picture and sound; --hidden-window only hides the window
For more settings, see the environment variables in docs/environment.md
)";

namespace {

enum Value { NONE, TEXT, PATH };

struct Option {
    const char* name;
    Value value;
    void (*apply)(StartArgs& a, const char* t);
};

int renderer_code(const char* name, int otherwise) {
    for (int code = 0; code < int(std::size(RENDERER_NAMES)); code++)
        if (strcmp(name, RENDERER_NAMES[code]) == 0) return code;
    log_warn("--renderer must be software, opengl or vulkan, not %s", name);
    return otherwise;
}

void choose_bios(StartArgs& a, const char* path) {
    a.bios = path;
    a.bios_chosen = true;
}

void copy_address(char (&to)[64], const char* text) { snprintf(to, sizeof to, "%s", text); }

// clang-format off
const Option OPTIONS[] = {
    {"--help", NONE, [](StartArgs& a, const char*) { a.help = true; }},
    {"--bios", PATH, choose_bios},
    {"--game", PATH, [](StartArgs& a, const char* t) { a.game = t; }},
    {"--disc", PATH, [](StartArgs& a, const char* t) { a.disc = t; }},
    {"--debug-port", TEXT, [](StartArgs& a, const char* t) { a.debug_port = atoi(t); }},
    {"--memcard-dir", PATH, [](StartArgs& a, const char* t) { a.memcard_dir = t; }},
    {"--renderer", TEXT, [](StartArgs& a, const char* t) { a.renderer = renderer_code(t, a.renderer); }},
    {"--window-title", TEXT, [](StartArgs& a, const char* t) { a.window_title = t; }},
    {"--netplay-query", TEXT, [](StartArgs& a, const char*) { a.force_launcher = true; }},
    {"--launcher-disc-check", NONE, [](StartArgs& a, const char*) { a.launcher_disc_check = true; }},
    {"--launcher", NONE, [](StartArgs& a, const char*) { a.force_launcher = true; }},
    {"--no-launcher", NONE, [](StartArgs& a, const char*) { a.no_launcher = true; }},
    {"--game-mode", NONE, [](StartArgs& a, const char*) { a.game_mode = 1; }},
    {"--no-game-mode", NONE, [](StartArgs& a, const char*) { a.game_mode = 0; }},
    {"--headless-opengl", NONE, [](StartArgs& a, const char*) { a.headless = a.headless_opengl = a.no_launcher = true; }},
    {"--headless", NONE, [](StartArgs& a, const char*) { a.headless = a.no_launcher = true; }},
    {"--hidden-window", NONE, [](StartArgs& a, const char*) { a.hidden_window = a.no_launcher = true; }},
    {"--netplay", NONE, [](StartArgs& a, const char*) { a.netplay.enabled = true; }},
    {"--net-slot", TEXT, [](StartArgs& a, const char* t) { a.netplay.slot = atoi(t); }},
    {"--net-input-player", TEXT, [](StartArgs& a, const char* t) { a.netplay.input_player = atoi(t); }},
    {"--net-bind", TEXT, [](StartArgs& a, const char* t) { copy_address(a.netplay.bind, t); }},
    {"--net-peer", TEXT, [](StartArgs& a, const char* t) { copy_address(a.netplay.peer, t); }},
    {"--net-delay", TEXT, [](StartArgs& a, const char* t) { a.netplay.delay = atoi(t); }},
    {"--net-session-id", TEXT, [](StartArgs& a, const char* t) { a.netplay.session_id = u32(strtoul(t, nullptr, 10)); }},
};
// clang-format on

const Option* find_option(const char* name, bool has_next) {
    for (const Option& option : OPTIONS)
        if (strcmp(option.name, name) == 0 && (has_next || option.value == NONE)) return &option;
    return nullptr;
}

bool names_something(const std::string& path) {
    std::error_code error;
    return std::filesystem::exists(path, error) && !error;
}

// Returns whether the argument names a disc image. A file that doesn't exist also counts, if its name ends like that of a disc
// image.
bool is_disc(const char* file) {
    constexpr i64 BIOS_BYTES = 512 << 10; // size of every BIOS image
    for (const char* ending : {".cue", ".chd", ".iso"})
        if (PSXTovelV4::path_has_extension_ci(file, ending)) return true;
    // Folders count as well, because the check of the disc reports them.
    return names_something(file) && file_size(file) != BIOS_BYTES;
}

void take_positional(StartArgs& args, const char* text) {
    if (args.disc.empty() && is_disc(text))
        args.disc = text;
    else if (args.bios_chosen)
        log_error("ignoring unexpected positional argument after BIOS selection: %s", text);
    else
        choose_bios(args, text);
}

} // namespace

std::string take_path(int argc, const char* const* argv, int& at) {
    std::string joined = argv[at], chosen = joined;
    int last = at;
    for (int i = at + 1; i < argc && strncmp(argv[i], "--", 2) != 0; i++) {
        joined += std::string(" ") + argv[i];
        if (!names_something(joined)) continue;
        chosen = joined;
        last = i;
    }
    at = last;
    return chosen;
}

StartArgs read_start_args(int argc, const char* const* argv) {
    StartArgs args;
    psx_netplay_apply_env(&args.netplay);
    for (int i = 1; i < argc; i++) {
        const Option* option = find_option(argv[i], i + 1 < argc);
        if (!option) {
            if (argv[i][0] != '-')
                take_positional(args, argv[i]);
            else if (strncmp(argv[i], "--regional-", 11) != 0) // another step handles these options
                log_warn("unknown option, or missing value: %s (see --help)", argv[i]);
            continue;
        }
        std::string text;
        if (option->value == TEXT) text = argv[++i];
        if (option->value == PATH) text = take_path(argc, argv, ++i);
        option->apply(args, text.c_str());
        // Any --net- option implies --netplay.
        if (strncmp(option->name, "--net-", 6) == 0) args.netplay.enabled = true;
    }
    if (env_on("PSX_HEADLESS")) args.headless = args.no_launcher = true;
    if (env_on("PSX_HIDDEN_WINDOW")) args.hidden_window = true; // the launcher is still shown
    return args;
}
