// Declarations shared by the code generation host's files. Only one operation runs at a time.
#pragma once

#include "platform/process.h"
#include "runtime/codegen_host/codegen_host.h"

#include <filesystem>
#include <string>
#include <vector>

struct CodegenHost {
    const CodegenHostConfig* config = nullptr;
    std::filesystem::path root, cli, game_toml; // all empty if the project's folder wasn't found
    std::filesystem::path build, executable;
    std::filesystem::path toolchain; // the folder with cmake and a compiler
    std::string python;
    bool is_ready = false;
    std::string repair_note;

    // The player's choices in the setup.
    std::string bios;
    bool chose_bios = false; // set once the player has chosen, even if the choice was to use no image
    std::vector<std::string> discs;

    std::vector<std::string> roster_paths; // the discs of a game that has several
    std::vector<TovelLauncherCDiscSlot> roster;
};
extern CodegenHost g_codegen;

struct CodegenProgress {
    LauncherProgressFn report;
    void* user;
    void operator()(float fraction, const std::string& text) const {
        if (report) report(user, fraction, text.empty() ? nullptr : text.c_str());
    }
};
constexpr float SAME_FRACTION = -1;

// --- The project (project.cpp) ---
bool discover_project_root();
bool resolve_cli_path(const std::filesystem::path& folder, std::filesystem::path& cli);
// Returns the reason if the project's folder is a temporary one or isn't writable, or "" if it can be used.
std::string host_preflight_project_root();
bool resolve_build_paths();
void load_game_toml_disc_roster();

// --- Saved choices: disc.cfg and bios.cfg (choices.cpp) ---
// Saves the paths in the file `name`, both in the project's folder and in setup_folders() (config/remembered.h). Without paths,
// deletes the file.
void codegen_remember(const char* name, const std::vector<std::filesystem::path>& paths);
void codegen_remember_bios();
std::string codegen_remembered_bios();
void host_persist_setup(void*, const char* disc, const char* bios);
void host_persist_setup_discs(const char* const* discs, int count);
std::string absolutize_existing_file(const std::string& path); // returns "" if there is no such file

// --- Build tools (toolchain.cpp, toolchain_install.cpp) ---
int version_cmp(const char* a, const char* b); // compares versions such as "v1.0.14"; returns -1, 0 or 1
// Finds build tools, and adds their folder to PATH if it is missing there. Returns false if there are none.
bool activate_toolchain();
bool toolchain_bin_is_healthy(const std::filesystem::path& bin);
bool find_python();
std::vector<std::filesystem::path> collect_toolchain_cache_bases();
std::filesystem::path find_toolchain_pack(const std::filesystem::path& folder); // looks in `folder`, and one level below
constexpr char PACK_MARK[] = "vantorr-toolchain.json"; // file in every pack that was installed for all games
// Returns whether the folder is such a pack. Nothing else in the cache folders may be moved, replaced or removed.
bool is_our_pack(const std::filesystem::path& folder);
// Returns BASE/NAME+ENDING if that path is free or has one of our packs. Otherwise adds a number to the name.
std::filesystem::path place_for_pack(const std::filesystem::path& base, const std::string& name, const char* ending = "");
std::string read_pack_version(const std::filesystem::path& pack);
void write_project_toolchain_stamp(const std::filesystem::path& bin);

int host_toolchain_is_ready();
const char* host_toolchain_repair_note();
int host_ensure_toolchain_with_progress(int mode, const char* zip, char* message, size_t message_size,
                                        LauncherProgressFn report, void* user);
// Returns whether there are build tools and Python. If not, `error` gets the reason.
bool codegen_has_tools(CodegenProgress progress, std::string& error);

// --- Making the program (generate.cpp, rebuild.cpp) ---
int host_prepare_generate(const char* disc, char* out, size_t out_size, char* message, size_t message_size,
                          LauncherProgressFn report, void* user);
int host_rebuild_game(const char* disc, char* out, size_t out_size, char* message, size_t message_size,
                      LauncherProgressFn report, void* user);
int host_pgo_optimize(const char* disc, char* out, size_t out_size, char* message, size_t message_size,
                      LauncherProgressFn report, void* user);
bool codegen_game_is_missing();
bool bios_backends_missing();

// File with the time at which the generator last succeeded, in seconds since 1970.
constexpr char GENERATE_STAMP[] = ".psxtovel_last_generate";
