// Translates the game's code from the player's disc.
#include "common/json.h"
#include "common/log.h"
#include "launcher/text.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"

#include <cstdlib>

namespace fs = std::filesystem;

namespace {

enum { DISC_IS_WRONG = 3 }; // exit code of the generator if the disc is the wrong one

// The generator's latest messages, which describe the reason if it fails.
struct Notes {
    std::string last, last_error;

    void take(const std::string& text, bool is_error) {
        if (text.empty()) return;
        last = text;
        for (const char* sign : {"rror", "ailed", "FAILED", "Traceback", "atal"}) is_error |= text.find(sign) != text.npos;
        if (is_error) last_error = text;
    }
    const std::string& best() const { return last_error.empty() ? last : last_error; }
};

std::string field(const std::string& line, const char* key) {
    char value[480];
    return json_get_str(line.c_str(), key, value, sizeof value) ? value : "";
}

// Handles a line of the generator's output. Lines that aren't JSON are only meant for people. Progress looks like this:
// {"event":"phase","phase":"translate","pct":0.4,"message":"Translating the game"}
void handle_progress_line(const std::string& line, CodegenProgress progress, Notes& notes) {
    if (line.empty() || line[0] != '{') return notes.take(line, false);
    const std::string event = field(line, "event"), message = field(line, "message");
    notes.take(message, event == "error");
    const size_t number = line.find("\"pct\":");
    const float fraction = number == line.npos ? SAME_FRACTION : strtof(line.c_str() + number + 6, nullptr);
    if (event == "phase")
        progress(fraction, message.empty() ? field(line, "phase") : message);
    else if ((event == "log" || event == "error") && !message.empty())
        progress(SAME_FRACTION, message);
}

std::string describe_failure(int exit_code, const Notes& notes) {
    const std::string& note = notes.best();
    if (exit_code == DISC_IS_WRONG)
        return note.empty() ? "Disc verification failed (wrong dump)." : "Disc verification failed: " + note;
    return "psxtovel generate failed (exit " + std::to_string(exit_code) + ")" + (note.empty() ? "." : ": " + note);
}

std::string generate(const char* disc, CodegenProgress progress) {
    CodegenHost& host = g_codegen;
    std::string error;
    if (!host.is_ready) return "Local codegen tools are not available.";
    if (!has_text(disc)) return "No disc selected.";
    if (error = host_preflight_project_root(); !error.empty() || !codegen_has_tools(progress, error)) return error;
    progress(0.02f, "Starting psxtovel generate…");
    const std::string bios = host.chose_bios ? host.bios : absolutize_existing_file(codegen_remembered_bios());
    // A BIOS image that can't be found stays chosen, because its drive may be unplugged.
    const bool is_away = bios.empty() && !host.chose_bios;
    host_persist_setup(nullptr, disc, is_away ? nullptr : bios.c_str());
    log_plain_error("psxtovel-codegen: generate disc=%s bios=%s", disc, bios.empty() ? "(OpenBIOS)" : bios.c_str());

    ProcessStart start;
    start.arguments = {host.python, host.cli,       "generate", "--project-root",  host.root,
                       "--config",  host.game_toml, "--disc",   fs::absolute(disc)};
    if (!bios.empty()) start.arguments.insert(start.arguments.end(), {"--bios", bios});
    start.arguments.insert(start.arguments.end(), {"--build-dir", host.build, "--gen-marker",
                                                   fs::path(host.config->game_dispatch).filename(), "--json-progress"});
    start.folder = host.root;
    Notes notes;
    const auto take = [&](const std::string& line) { handle_progress_line(line, progress, notes); };
    if (const int exit_code = process_run_lines(start, take, notes.last_error)) return describe_failure(exit_code, notes);
    const std::string now = std::to_string(wall_clock_seconds()) + "\n";
    write_file_atomic(host.root / GENERATE_STAMP, now.data(), now.size());
    progress(1, "Generate complete");
    return "";
}

} // namespace

int host_prepare_generate(const char* disc, char* out, size_t out_size, char* message, size_t message_size,
                          LauncherProgressFn report, void* user) {
    const std::string error = generate(disc, {report, user});
    copy_text(message, message_size, error.c_str());
    if (!error.empty()) return 0;
    copy_text(out, out_size, disc);
    return 1;
}
