// Reads the command line. Most options that the program also has are stored in Start, as the program's own steps would do.
#include "runtime/render/backend.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/message_boxes.h"
#include "tools/run_exe/run_exe.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static const char HELP[] = R"(run_exe PROGRAM [options]
  PROGRAM           a PS-X EXE; optional with --disc or --load
  --disc IMAGE      insert this disc, and boot from it if there is no PROGRAM
  --seconds N       stop after N seconds of guest time, with exit code 124
  --bios FILE       use this BIOS image instead of the built-in one
  --pad SCRIPT      press buttons on the first pad: "60: start; 70:; 200: cross + up", or a file with such lines.
                    Each entry has a frame since power-on and the buttons that are held from then on
  --card1 FILE      memory cards; created and formatted if they don't exist
  --card2 FILE
  --save FILE       save the machine's state when the program has ended or its --seconds are over
  --load FILE       start from such a state. PROGRAM then only selects the translated code that belongs to it
  --interpret       run no translated code, except that of --overlays
  --overlays FOLDER translate code that the program loads while it runs, and keep the libraries in FOLDER. The guest
                    waits for them, so that every run is the same. Also translates the image of --bios
  --mods FOLDER     run with the mods enabled in FOLDER, which is laid out like the "mods" folder beside psxtovel
  --window          open a window, play the sound, and run at the console's speed
  --opengl SCALE    draw with OpenGL at that scale; needs a display
  --vulkan SCALE    draw with Vulkan at that scale, in a window
  --precise         draw with precise vertices and perspective-correct textures. --report adds statistics
  --wide MODE       draw in 16:9: "ratio" squeezes the 3D scene to fit, "native" adds columns to the picture
  --debug-port N    let tools/debug_client.py inspect and control the guest; 0 is port 4370. Every user of this machine
                    can connect, and write files with your permissions
  --vram FILE.png   write the whole video memory at the end, at the scale it is drawn at
  --wav FILE.wav    record the sound
  --self-check      run every frame twice, and end with exit code 1 if any of them differs
  --lockstep        check translated code against the interpreter, and end with exit code 1 if they disagree
  --report          print the cycle count and a digest of the machine at the end
If a program crashes, psx_last_run_report.json and psx_crash.txt are written to the working folder, and the exit code is 1.
With --debug-port, the guest can still be inspected until the client sends "quit".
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
    if (wide == WS_OFF) refuse("--wide must be ratio or native", text);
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
        if (option->has_value && at + 1 >= start.argc) refuse("missing value", argument);
        return option->take(option->has_value ? start.argv[++at] : nullptr, start);
    }
    if (argument[0] == '-') refuse("unknown option", argument);
    if (g_options.program) refuse("more than one program", argument);
    g_options.program = argument;
}

int read_options(Start& start) {
    host_messages_set_unattended(true);
    start.args.headless = start.args.no_launcher = true;
    start.bios = OWN_BIOS;
    start.mods.clear(); // the mods beside the program belong to a player
    start.settings.memcard_enable1.value = start.settings.memcard_enable2.value = false;
    for (int at = 1; at < start.argc && !start.args.help; at++) take_argument(at, start);
    if (start.args.help) {
        fputs(HELP, stdout);
        return EXIT_SUCCESS;
    }
    if (!g_options.program && start.args.disc.empty() && !g_options.load)
        refuse("no program or disc given; see --help", nullptr);
    if (g_options.program) start.args.window_title = g_options.program;
    return GO_ON;
}
