// Tells the launcher what it can offer, and runs the self-check that prints what was found.
#include "common/json.h"
#include "common/log.h"
#include "common/toml_text.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace fs = std::filesystem;

// --- Whether there is anything to build from ---

// Returns whether a source has been generated: in the project's folder, in the player's build, or in ./play's build.
static bool has_source(const fs::path& in_project) {
    const fs::path built = "generated" / in_project.filename();
    return file_exists(g_codegen.root / in_project) || file_exists(g_codegen.build / built) ||
           file_exists(g_codegen.root / "build" / built);
}

bool codegen_game_is_missing() { return !has_source(g_codegen.config->game_dispatch); }
bool bios_backends_missing() {
    return !has_source("psxtovel/generated/OpenBIOS_full.c") || !has_source("psxtovel/generated/OpenBIOS_dispatch.c");
}

int psxtovel_codegen_host_sources_missing(const CodegenHostConfig* config) {
    if (!config || g_codegen.root.empty()) return 0;
    return codegen_game_is_missing() || bios_backends_missing();
}

// Returns a warning if the generator has run recently and its sources are still missing, because running it again won't help.
// Otherwise returns "".
static std::string host_loop_breaker_note() {
    enum { RECENT_SECONDS = 6 * 60 * 60 };
    std::string stamp;
    if (read_text_file(g_codegen.root / GENERATE_STAMP, stamp, 100) != FileRead::ok) return "";
    const long long then = atoll(stamp.c_str()), now = (long long)wall_clock_seconds();
    const bool no_game = codegen_game_is_missing(), no_bios = bios_backends_missing();
    if (then <= 0 || then > now || now - then > RECENT_SECONDS || (!no_game && !no_bios)) return "";
    std::string found;
    std::error_code error;
    for (const fs::directory_entry& file : fs::directory_iterator(g_codegen.root / "generated", error)) {
        const std::string name = file.path().filename();
        if (name.find("_dispatch.c") != name.npos) found += (found.empty() ? "" : ", ") + name;
    }
    std::string note = "A Generate completed here recently, yet the launcher still cannot find ";
    if (no_game) note += g_codegen.config->game_dispatch;
    if (no_game && no_bios) note += " and ";
    if (no_bios) note += "the BIOS backends under psxtovel/generated/";
    note += ". generated/ contains: " + (found.empty() ? "no *_dispatch.c at all" : found) +
            ". Running Generate again will very likely loop — please report this to the port maintainer.";
    log_plain_error("psxtovel-codegen: %s", note.c_str());
    return note;
}

// --- The launcher ---

static bool begin(const CodegenHostConfig* config) {
    g_codegen = {};
    g_codegen.config = config;
    return discover_project_root() && resolve_build_paths();
}

static void offer_rebuild(TovelLauncherCGameInfo& info) {
    info.setup_action_label = "Generate & rebuild…";
    info.setup_action_note = g_codegen.config->desc_helper_rebuild;
    info.generates_before_build = info.rebuild_relaunches = 1;
    info.rebuild = host_rebuild_game;
    info.rebuild_status = "Scheduling rebuild…";
    info.rebuild_done = "Exiting for the rebuild — a terminal will finish the build…";
    info.pgo_optimize = host_pgo_optimize;
    info.pgo_status = "Scheduling FMV PGO optimize…";
    info.pgo_done = "Exiting for PGO train + rebuild…";
    info.toolchain_step = 1;
    info.toolchain_is_ready = host_toolchain_is_ready;
    info.ensure_toolchain_with_progress = host_ensure_toolchain_with_progress;
    info.toolchain_repair_note = host_toolchain_repair_note;
}

static void offer_generate(TovelLauncherCGameInfo& info) {
    CodegenHost& host = g_codegen;
    host.is_ready = true;
    activate_toolchain();
    find_python();
    load_game_toml_disc_roster();
    info.persist_setup = host_persist_setup;
    if (!host.roster.empty()) {
        info.disc_roster = host.roster.data();
        info.disc_roster_count = (i32)host.roster.size();
        info.persist_setup_discs = host_persist_setup_discs;
    }
    info.codegen_ready = 1;
    info.prepare_disc_with_progress = host_prepare_generate;
    info.prepare_done = "Sources ready — building…";
    info.prepare_status = "Generating BIOS + game sources…";
    offer_rebuild(info);
}

void psxtovel_codegen_host_apply(TovelLauncherCGameInfo* info, const CodegenHostConfig* config) {
    static std::string s_note; // static, because the launcher keeps a pointer to the text
    if (!config || !config->cmake_target || !config->exe_basename) return;
    const bool is_forced = env_on(config->force_setup_env);
    info->codegen_present = 1;
    if (is_forced) info->setup_required = 1;
    if (!begin(config)) return;
    CodegenHost& host = g_codegen;
    resolve_cli_path(host.root, host.cli);
    host.game_toml = host.root / config->config_relpath;
    if (!file_exists(host.game_toml)) return;
    offer_generate(*info);
    std::error_code error;
    if (!psxtovel_codegen_host_sources_missing(config)) {
        if (!is_forced) fs::remove(host.root / GENERATE_STAMP, error);
        return;
    }
    info->setup_required = 1;
    s_note = is_forced ? "" : host_loop_breaker_note();
    if (!s_note.empty()) info->setup_action_note = s_note.c_str();
}

// --- The self-check ---

static bool overlay_cache_is_configured() {
    std::string text;
    if (read_text_file(g_codegen.root / g_codegen.config->config_relpath, text, 1 << 20) != FileRead::ok) return false;
    try {
        return toml::find<bool>(parse_toml(text, g_codegen.config->config_relpath), "runtime", "overlay_cache");
    } catch (const std::exception&) {
        return false; // the key is missing, or the file is invalid, which start-up reports
    }
}

void psxtovel_codegen_host_forward_if_built(const CodegenHostConfig* config, int argc, char** argv) {
    bool is_asked = false;
    for (int i = 1; i < argc; i++) is_asked |= !strcmp(argv[i], "--setup-selfcheck");
    if (!is_asked) return;
    if (!config || !config->cmake_target || !config->exe_basename || !begin(config)) {
        puts(g_codegen.config ? "{\"error\": \"project root not found\"}" : "{\"error\": \"no codegen host config linked\"}");
        exit(EXIT_FAILURE);
    }
    const bool is_missing = psxtovel_codegen_host_sources_missing(config), has_tools = host_toolchain_is_ready();
    const char* note = host_toolchain_repair_note();
    auto flag = [](bool on) { return on ? "true" : "false"; };
    printf("{\n  \"display_name\": %s,\n  \"project_root\": %s,\n", json_string(config->display_name).c_str(),
           json_string(g_codegen.root).c_str());
    puts("  \"expected_bios_stem\": \"SCPH1001\",\n  \"expected_bios_id\": \"SCPH-1001\",\n"
         "  \"expected_bios_crc32\": \"0x37157331\","); // for players who use their own BIOS
    printf("  \"game_dispatch\": %s,\n  \"game_dispatch_present\": %s,\n", json_string(config->game_dispatch).c_str(),
           flag(!codegen_game_is_missing()));
    printf("  \"bios_backends_present\": %s,\n  \"sources_missing\": %s,\n", flag(!bios_backends_missing()), flag(is_missing));
    printf("  \"overlay_cache_configured\": %s,\n", flag(overlay_cache_is_configured()));
    printf("  \"toolchain_ready\": %s,\n  \"toolchain_note\": %s\n}\n", flag(has_tools), json_string(note ? note : "").c_str());
    exit(is_missing ? 2 : 0);
}
