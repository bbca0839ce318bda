// Sets up the program as a process: its environment, its log, its reports and its command line.
#include "runtime/host/program/start_steps.h"

#include "common/file_hash.h"
#include "common/log.h"
#include "common/sha256.h"
#include "common/text.h"
#include "config/host_paths.h"
#include "launcher/launcher.h"
#include "platform/build_id.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/debug_server/debug_server.h"
#include "runtime/host/game_mode.h"
#include "runtime/host/program/regional.h"
#include "runtime/reports/crash_report.h"
#include "runtime/reports/freeze_watch.h"
#include "runtime/window/message_boxes.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <langinfo.h>
#include <locale.h>
#include <sstream>
#include <unistd.h>
#include <variables.h>

// Logs a code that identifies this build, in reports and between players. It comes from the build id if there is one, because
// hashing the whole program would take a sixth of the start-up time.
static void log_identity() {
    static char s_build[64];
    u8 digest[32] = {};
    if (const std::span<const u8> id = program_build_id(); !id.empty())
        psx_sha256_compute(id.data(), id.size(), digest);
    else
        psx_sha256_file(program_path(), digest);
    const std::string identity = hex_text(digest);
    snprintf(s_build, sizeof s_build, "%.12s (" __DATE__ " " __TIME__ ")", identity.c_str());
    g_psx_build = s_build;
    log_error("execution=%s identity=%s", "ENHANCED", identity.c_str());
}

// Reads variables that are set for every run, one NAME=value per line. The process's own environment takes precedence.
int read_environment_file(Start&) {
    constexpr u64 LONGEST = 1 << 16;
    std::string text;
    if (read_text_file(program_folder() + "/.psxtovel.env", text, LONGEST) != FileRead::ok) return GO_ON;
    std::istringstream lines(text);
    int number = 1;
    for (std::string line; std::getline(lines, line); number++) {
        line = trimmed(line);
        if (line.empty() || line[0] == '#') continue;
        const size_t sign = line.find('=');
        const std::string name = trimmed(line.substr(0, sign));
        if (sign == line.npos || name.find_first_of(" \t") != name.npos)
            log_warn(".psxtovel.env: line %d should be NAME=value", number);
        else
            setenv(name.c_str(), trimmed(line.substr(sign + 1)).c_str(), 0);
    }
    return GO_ON;
}

// Makes sure that the locale uses UTF-8. The desktop's file dialogs are separate programs, which reject text with characters
// that their locale lacks.
int ensure_utf8_locale(Start&) {
    const locale_t own = newlocale(LC_CTYPE_MASK, "", nullptr); // null if this locale isn't installed
    const bool knows_all = own && strcmp(nl_langinfo_l(CODESET, own), "UTF-8") == 0;
    if (own) freelocale(own);
    if (!knows_all) setenv("LC_ALL", "C.UTF-8", 1);
    return GO_ON;
}

int begin_log(Start&) {
    // Lets the game go on when nobody reads its log anymore.
    signal(SIGPIPE, SIG_IGN);
    constexpr size_t LINE = 512;
    setvbuf(stdout, nullptr, _IOLBF, LINE);
    setvbuf(stderr, nullptr, _IOLBF, LINE);
    log_error("main() entered");
    log_identity();
    launcher_boot_timing_mark("host:main_enter");
    return GO_ON;
}

int warn_of_unknown_variables(Start&) {
    for (char** variable = environ; *variable; variable++) {
        const std::string name(*variable, strcspn(*variable, "="));
        const bool is_for_us = name.starts_with("PSX_") || name.starts_with("PSXTOVEL_");
        if (is_for_us && !strstr(KNOWN_VARIABLES, (';' + name + ';').c_str()))
            log_warn("unknown variable %s; is it misspelled?", name.c_str());
    }
    return GO_ON;
}

int watch_for_freezes(Start&) {
    g_freeze_dump_rings = debug_server_dump_rings;
    freeze_heartbeat_start("psx-runtime");
    return GO_ON;
}

int report_crashes(Start&) {
    psx_crash_trace_install_handlers();
    launcher_boot_timing_mark("host:crash_handlers");
    return GO_ON;
}

int read_arguments(Start& start) {
    start.args = read_start_args(start.argc, start.argv);
    if (start.args.help) {
        fputs(START_HELP, stdout);
        return EXIT_SUCCESS;
    }
    const bool is_unattended = start.args.headless || start.args.hidden_window;
    host_messages_set_unattended(is_unattended);
    const GameModeInputs mode = game_mode_inputs(start.args.game_mode);
    host_messages_set_on_television(psx_game_mode_detect(&mode, nullptr) != 0);
    if (!is_unattended) drives_must_answer();
    if (start.args.disc.empty()) start.args.disc = PSXTovelV4::regional::selected_disc();
    return GO_ON;
}
