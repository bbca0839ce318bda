// Finds the project that this program was built from.
#include "common/toml_text.h"
#include "config/host_paths.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"

namespace fs = std::filesystem;

CodegenHost g_codegen;

bool resolve_cli_path(const fs::path& folder, fs::path& cli) {
    for (const char* place : {g_codegen.config->cli_relpath, "psxtovel/psxtovel_cli.py"})
        if (file_exists(cli = folder / place)) return true;
    return false;
}

static bool looks_like_project_root(const fs::path& folder) {
    fs::path cli;
    return file_exists(folder / g_codegen.config->project_marker) && resolve_cli_path(folder, cli);
}

// Finds the project's folder. It is the one that ./play passes, or else the program's own. For a version installed in
// releases/VERSION, it is src/current beside releases. No other folder is searched, because the project's script is executed.
bool discover_project_root() {
    const fs::path own = program_folder(), releases = own.parent_path();
    const fs::path installed = releases.filename() == "releases" ? releases.parent_path() / "src/current" : fs::path();
    for (const fs::path& place : {fs::path(env_text(g_codegen.config->project_root_env)), own, installed}) {
        g_codegen.root = place;
        if (!place.empty() && looks_like_project_root(place)) return true;
    }
    g_codegen.root.clear();
    return false;
}

std::string host_preflight_project_root() {
    std::error_code error;
    const fs::path temporary = fs::temp_directory_path(error);
    const std::string root = g_codegen.root;
    if (!error && PSXTovelV4::relative_to_folder(g_codegen.root, temporary) != g_codegen.root)
        return "This game is running from a temporary folder (" + root +
               "), usually because the downloaded ZIP was opened without extracting it. Extract the whole ZIP to a normal "
               "folder, then run the game from there.";
    const std::string probe = g_codegen.root / ".psxtovel_write_probe";
    if (!write_file_fast(probe, "", 0))
        return "The install folder is not writable: " + root +
               ". Move the game folder somewhere writable (e.g. your user folder) or fix its permissions, then retry.";
    fs::remove(probe, error);
    return "";
}

// Sets the paths of the player's build. It has a folder of its own, not the one in which the project is developed, because the
// player's program is built from other sources.
bool resolve_build_paths() {
    CodegenHost& host = g_codegen;
    host.build = env_text(host.config->build_dir_env);
    if (host.build.empty()) host.build = host.root / host.config->build_dir_name;
    host.executable = host.build / host.config->exe_basename;
    return !host.root.empty();
}

void load_game_toml_disc_roster() {
    CodegenHost& host = g_codegen;
    host.roster_paths.clear();
    host.roster.clear();
    std::string text;
    if (read_text_file(host.game_toml, text, 1 << 20) != FileRead::ok) return;
    try {
        const toml::value document = parse_toml(text, host.game_toml);
        for (const toml::value& disc : toml::find<std::vector<toml::value>>(document, "game", "discs"))
            if (disc.is_string() && host.roster_paths.size() < LAUNCHER_DISCS)
                host.roster_paths.push_back(host.root / toml::get<std::string>(disc));
    } catch (const std::exception&) {
        host.roster_paths.clear(); // the game has a single disc, or start-up reports the file's errors
    }
    if (host.roster_paths.size() < 2) return;
    for (const std::string& path : host.roster_paths)
        host.roster.push_back({(i32)host.roster.size() + 1, nullptr, path.c_str()});
}
