// The command line. Options that the program has as well go into Start, as its own steps would set them.
#include "runtime/host/messages.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/widescreen.h"
#include "tools/run_exe/run_exe.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static const char HELP[] = R"(run_exe PROGRAM [options]
  PROGRAM           a PS-X EXE; may be left out with --disc and --load
  --disc IMAGE      put this disc into the drive, and boot from it when there is no PROGRAM
  --seconds N       end after N seconds of guest time, with exit code 124
  --bios FILE       another BIOS image than our own
  --pad SCRIPT      press buttons of the first pad: "60: start; 70:; 200: cross + up", or a file with such lines.
                    Each names a frame since power-on, and what is held from there on
  --card1 FILE      memory cards; made, formatted, when they don't exist
  --card2 FILE
  --save FILE       write the machine's state when the program has ended or its --seconds are over
  --load FILE       start from such a state. A PROGRAM only tells then which translated code belongs to it
  --interpret       run no translated code, but for that of --overlays
  --overlays FOLDER translate what the program loads while it runs, and keep it there as libraries. The guest waits
                    meanwhile, so that it finds them at the same time in each run. The same with the image of --bios
  --mods FOLDER     with the mods of such a folder as psxtovel has beside it, "mods", chosen as in the launcher
  --window          show and play it, at the console's speed
  --opengl SCALE    draw with the OpenGL renderer at that scale; needs a display
  --vulkan SCALE    the same with Vulkan, in a window
  --precise         vertices where the program's sums put them, and textures in perspective. --report says how often
  --wide MODE       as a picture of 16:9, whose 3D is squeezed for it ("ratio") or has more columns ("native")
  --debug-port N    let tools/debug_client.py look into the guest and steer it; 0 is port 4370. Every user of this machine
                    may connect, and write files with your rights
  --vram FILE.png   write the whole video memory at the end, as large as it is drawn
  --wav FILE.wav    record the sound
  --self-check      run every frame twice, and end with exit code 1 if any came out different
  --lockstep        check translated code against the interpreter all along, and end with exit code 1 if it went wrong
  --report          end with the cycle count and a digest of the machine
A program that crashes leaves psx_last_run_report.json and psx_crash.txt in the working folder, and exit code 1. With
--debug-port it can then still be looked into, until the client says "quit".
)";

Options g_options;

void refuse(const char* what, const char* detail) {
    fprintf(stderr, "run_exe: %s%s%s\n", what, detail ? ": " : "", detail ? detail : "");
    exit(EXIT_BAD_INPUT);
}

static double read_seconds(const char* text) {
    const double seconds = atof(text);
    if (!(seconds > 0)) refuse("not a number of seconds", text);
    return seconds;
}

static int read_port(const char* text) {
    char* end;
    const long port = strtol(text, &end, 10);
    if (*end || port < 0 || port > 0xFFFF) refuse("not a port", text);
    return int(port);
}

static int read_width(const char* text) {
    const int wide = !strcmp(text, "ratio") ? WS_RATIO : !strcmp(text, "native") ? WS_NATIVE_WIDE : WS_OFF;
    if (wide == WS_OFF) refuse("not a way to be wide", text);
    return wide;
}

static void draw_with(int renderer, const char* scale, Start& start) {
    g_options.renderer = renderer;
    if (atoi(scale) < 1) refuse("not a scale", scale);
    start.title.runtime.supersampling = u32(atoi(scale));
}

struct Option {
    const char* name;
    bool has_value;
    void (*take)(const char* value, Start& start);
};
static constexpr Option OPTIONS[] = {
    {"--help", false, [](const char*, Start& start) { start.args.help = true; }},
    {"--disc", true, [](const char* value, Start& start) { start.args.disc = value; }},
    {"--seconds", true, [](const char* value, Start&) { g_options.seconds = read_seconds(value); }},
    {"--bios", true, [](const char* value, Start& start) { start.bios = value; }},
    {"--pad", true, [](const char* value, Start&) { g_options.pad = value; }},
    {"--card1", true,
     [](const char* value, Start& start) {
         start.settings.memcard_card1.value = value;
         start.settings.memcard_enable1.value = true;
     }},
    {"--card2", true,
     [](const char* value, Start& start) {
         start.settings.memcard_card2.value = value;
         start.settings.memcard_enable2.value = true;
     }},
    {"--save", true, [](const char* value, Start&) { g_options.save = value; }},
    {"--load", true, [](const char* value, Start&) { g_options.load = value; }},
    {"--interpret", false, [](const char*, Start& start) { start.code = nullptr; }},
    {"--overlays", true, [](const char* value, Start&) { g_options.overlays = value; }},
    {"--mods", true, [](const char* value, Start& start) { start.mods = std::filesystem::absolute(value); }},
    {"--window", false, [](const char*, Start& start) { start.args.headless = false; }},
    {"--opengl", true,
     [](const char* value, Start& start) {
         draw_with(GR_OPENGL, value, start);
         start.args.headless_opengl = true;
     }},
    {"--vulkan", true,
     [](const char* value, Start& start) {
         draw_with(GR_VULKAN, value, start);
         start.args.headless = false;
     }},
    {"--precise", false,
     [](const char*, Start& start) {
         start.title.runtime.geometry_correction = start.title.runtime.perspective_texturing = true;
     }},
    {"--wide", true, [](const char* value, Start&) { g_options.wide = read_width(value); }},
    {"--debug-port", true, [](const char* value, Start&) { g_options.debug_port = read_port(value); }},
    {"--vram", true, [](const char* value, Start&) { g_options.vram = value; }},
    {"--wav", true, [](const char* value, Start&) { g_options.wav = value; }},
    {"--self-check", false, [](const char*, Start&) { g_options.self_check = true; }},
    {"--lockstep", false, [](const char*, Start&) { g_options.lockstep = true; }},
    {"--report", false, [](const char*, Start&) { g_options.report = true; }},
};

static void take_argument(int& at, Start& start) {
    const char* argument = start.argv[at];
    const auto option = std::ranges::find(OPTIONS, std::string_view(argument), &Option::name);
    if (option != std::end(OPTIONS)) {
        if (option->has_value && at + 1 >= start.argc) refuse("value missing for", argument);
        return option->take(option->has_value ? start.argv[++at] : nullptr, start);
    }
    if (argument[0] == '-') refuse("unknown option", argument);
    if (g_options.program) refuse("more than one program", argument);
    g_options.program = argument;
}

int read_options(Start& start) {
    host_messages_unattended(true);
    start.args.headless = start.args.no_launcher = true;
    start.bios = OWN_BIOS;
    start.mods.clear(); // those beside the program are a player's
    start.settings.memcard_enable1.value = start.settings.memcard_enable2.value = false;
    for (int at = 1; at < start.argc && !start.args.help; at++) take_argument(at, start);
    if (start.args.help) {
        fputs(HELP, stdout);
        return EXIT_SUCCESS;
    }
    if (!g_options.program && start.args.disc.empty() && !g_options.load)
        refuse("neither program nor disc given; see --help", nullptr);
    if (g_options.program) start.args.window_title = g_options.program;
    return GO_ON;
}
