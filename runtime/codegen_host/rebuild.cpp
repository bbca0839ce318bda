// Rebuilds the program after it has ended: a script replaces it, and starts the new one in the old one's folder.
#include "common/log.h"
#include "launcher/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"

#include <cstdlib>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr char SCRIPT_NAME[] = "tovel_deferred_rebuild.sh";

constexpr char BUILD[] = R"(
give_up() {
    for line; do echo "$line"; done
    [ -t 0 ] && { echo "Press Enter to close this."; read -r _; }
    exit 1
}
cd "$ROOT" || exit 1
echo "Ensuring toolchain..."
"$PYTHON" "$CLI" ensure-toolchain --project-root "$ROOT" || give_up "Toolchain missing. Install cmake and a C++ compiler, or set" \
    "VANTORR_TOOLCHAIN_DIR."
)";

constexpr char START[] = R"( || give_up "Build failed. Fix the errors above, then rebuild manually."
[ -f "$GEN_MARKER" ] || [ -f "$BUILD_DIR/generated/${GEN_MARKER##*/}" ] ||
    give_up "Build finished but the generated game code is missing:" "$GEN_MARKER" \
    "Launching now would reopen setup in a loop. Please report" "this to the port maintainer."
[ -x "$EXE" ] || give_up "Build finished but the game executable is missing:" "$EXE"
EXE=$("$PYTHON" "$CLI" install --project-root "$ROOT" --build-dir "$BUILD_DIR" --target "$TARGET" --old-program "$OLD_PROGRAM") ||
    give_up "The new program can't be installed. The old one hasn't been changed."
echo "Starting $DISPLAY_NAME..."
exec "$EXE" --launcher
)";

// Returns a shell command that sets a variable. The value is quoted so that nothing in it can end the quotation.
std::string set_variable(const char* name, const std::string& value) {
    std::string line = std::string(name) + "='";
    for (const char c : value) line += c == '\'' ? "'\\''" : std::string(1, c);
    return line + "'\n";
}

std::string script(bool pgo, const char* disc) {
    const CodegenHost& host = g_codegen;
    std::string text = "#!/bin/sh\n# Written by the game's setup: rebuilds the program and starts it.\n";
    text += set_variable("PYTHON", host.python) + set_variable("CLI", host.cli) + set_variable("ROOT", host.root);
    text += set_variable("CONFIG", host.game_toml) + set_variable("BUILD_DIR", host.build);
    text += set_variable("TARGET", host.config->cmake_target) + set_variable("EXE", host.executable);
    text += set_variable("OLD_PROGRAM", program_folder());
    // The script sets these variables again, because terminals may not pass them on.
    text += "export " + set_variable(host.config->project_root_env, host.root);
    text += "export " + set_variable("PATH", env_text("PATH")); // includes the build tools
    text += set_variable("DISPLAY_NAME", host.config->display_name);
    text += set_variable("GEN_MARKER", host.root / host.config->game_dispatch);
    if (pgo) text += set_variable("DISC", fs::absolute(disc));
    text += BUILD;
    text += pgo ? "echo \"PGO optimize (instrument + train + rebuild)...\"\n" : "echo \"Building...\"\n";
    text += "\"$PYTHON\" \"$CLI\" rebuild --project-root \"$ROOT\" --config \"$CONFIG\" "
            "--build-dir \"$BUILD_DIR\" --target \"$TARGET\" ";
    text += pgo ? "--disc \"$DISC\" --force-pgo" : "--no-pgo";
    return text + START;
}

std::string schedule(bool pgo, const char* disc, std::string& path, CodegenProgress progress) {
    CodegenHost& host = g_codegen;
    std::string error;
    if (!host.is_ready || host.build.empty()) return "CMake build environment is not available.";
    if (pgo && psxtovel_codegen_host_sources_missing(host.config))
        return "Generated game C is missing — finish Generate & rebuild in the setup wizard first.";
    if (pgo && (!has_text(disc) || !file_exists(disc))) return "Select a playable disc image before optimizing FMV.";
    if (!codegen_has_tools(progress, error)) return error;
    progress(0.4f, pgo ? "Scheduling PGO optimize after exit…" : "Scheduling rebuild after exit…");
    std::error_code failed;
    fs::create_directories(host.build, failed);
    path = host.build / SCRIPT_NAME;
    const std::string text = script(pgo, disc);
    if (!write_file_atomic(path, text.data(), text.size(), &error)) return "Failed to write rebuild helper: " + error;
    progress(1, pgo ? "Exiting to run PGO train + rebuild…" : "Exiting to rebuild…");
    return "";
}

int finish(const std::string& error, const std::string& path, char* out, size_t out_size, char* message, size_t message_size) {
    copy_text(out, out_size, path.c_str());
    copy_text(message, message_size, error.c_str());
    return error.empty();
}

// Returns the command that runs the script or the program at `path`. A program started from a desktop has nowhere to show the
// build's output, so it opens a terminal.
std::vector<std::string> command_for(const std::string& path) {
    if (fs::path(path).filename() != SCRIPT_NAME) return {path, "--launcher"};
    const bool is_seen = isatty(STDOUT_FILENO) || find_program("x-terminal-emulator").empty();
    if (is_seen) return {"/bin/sh", path};
    return {"x-terminal-emulator", "-e", "/bin/sh", path};
}

} // namespace

int host_rebuild_game(const char* disc, char* out, size_t out_size, char* message, size_t message_size,
                      LauncherProgressFn report, void* user) {
    std::string path;
    const std::string error = schedule(false, disc, path, {report, user});
    return finish(error, path, out, out_size, message, message_size);
}

int host_pgo_optimize(const char* disc, char* out, size_t out_size, char* message, size_t message_size,
                      LauncherProgressFn report, void* user) {
    std::string path;
    const std::string error = schedule(true, disc, path, {report, user});
    return finish(error, path, out, out_size, message, message_size);
}

void psxtovel_codegen_host_relaunch_or_exit(const char* disc) {
    char path[1100];
    if (!tovel_launcher_relaunch_exe(path, sizeof path)) {
        log_plain_error("psxtovel-codegen: relaunch requested but no path");
        exit(EXIT_FAILURE);
    }
    if (has_text(disc)) codegen_remember("disc.cfg", {disc});
    if (g_codegen.chose_bios) codegen_remember_bios();
    log_plain_error("psxtovel-codegen: starting %s", path);
    const std::string error = process_become(command_for(path), g_codegen.root);
    log_plain_error("psxtovel-codegen: can't start it: %s", error.c_str());
    exit(EXIT_FAILURE);
}
