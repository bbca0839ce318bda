// Installs a pack of build tools, which the player has as a ZIP file, for all games on this machine.
#include "launcher/text.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"

#include <stdexcept>

namespace fs = std::filesystem;

static void need(bool holds, const std::string& message) {
    if (!holds) throw std::runtime_error(message);
}

static fs::path extract(const fs::path& zip, const fs::path& staging) {
    need(file_exists(zip), "Toolchain zip not found: " + zip.string());
    fs::remove_all(staging);
    fs::create_directories(staging);
    ProcessStart start;
    start.arguments = {"unzip", "-q", "-o", fs::absolute(zip), "-d", staging};
    const ProcessResult result = process_run(start, -1);
    need(result.started && result.exit_code == 0,
         "Failed to extract toolchain zip (unzip exit " + std::to_string(result.exit_code) + ").");
    const fs::path pack = find_toolchain_pack(staging);
    need(!pack.empty(), "Toolchain zip missing bin/cmake.");
    return pack;
}

// Returns the name for the pack's folder, made from the pack's version.
static std::string folder_name(const fs::path& pack) {
    std::string name = read_pack_version(pack);
    for (char& c : name)
        if (!isalnum((u8)c) && c != '-' && c != '.' && c != '_') c = '_';
    return name.empty() || name == "latest" || name[0] == '.' ? "offline" : name;
}

// Returns the folder for packs. Prefers one whose name shows that it is ours.
static fs::path preferred_base() {
    const std::vector<fs::path> bases = collect_toolchain_cache_bases();
    need(!bases.empty(), "Cannot resolve shared toolchain directory.");
    for (const fs::path& base : bases)
        if (base.string().find("vantorr") != std::string::npos) return base;
    return bases[0];
}

static void point_latest_to(const fs::path& installed, const fs::path& latest) {
    if (fs::is_symlink(latest) || is_our_pack(latest)) fs::remove_all(latest);
    if (!fs::exists(latest)) fs::create_directory_symlink(installed, latest);
}

static void remove_others(const fs::path& base, const fs::path& installed) {
    std::vector<fs::path> older;
    for (const fs::directory_entry& entry : fs::directory_iterator(base))
        if (entry.path() != installed && !entry.is_symlink() && is_our_pack(entry.path())) older.push_back(entry.path());
    for (const fs::path& pack : older) fs::remove_all(pack);
}

static void install(const fs::path& zip, CodegenProgress progress) {
    const fs::path base = preferred_base(), staging = base / ".staging-host";
    progress(0.45f, "Extracting portable cmake/clang…");
    const fs::path pack = extract(zip, staging);
    // The new pack has to work before it replaces anything.
    need(toolchain_bin_is_healthy(pack / "bin"), "Extracted toolchain but it cannot build a program here.");
    progress(0.7f, "Installing into shared toolchain cache…");
    if (!is_our_pack(pack)) need(write_file_fast(pack / PACK_MARK, "{}\n", 3), "Cannot write into " + pack.string());
    const fs::path installed = place_for_pack(base, folder_name(pack));
    fs::remove_all(installed);
    fs::rename(pack, installed);
    fs::remove_all(staging);
    point_latest_to(installed, base / "latest");
    progress(0.85f, "Activating toolchain…");
    write_project_toolchain_stamp(installed / "bin");
    progress(0.92f, "Removing older toolchain installs…");
    remove_others(base, installed);
}

// Never downloads build tools, because nothing could verify them.
int host_ensure_toolchain_with_progress(int, const char* zip, char* message, size_t message_size, LauncherProgressFn report,
                                        void* user) {
    const CodegenProgress progress = {report, user};
    auto fail = [&](const std::string& why) {
        copy_text(message, message_size, why.c_str());
        return 0;
    };
    if (g_codegen.root.empty()) return fail("Project root is not available.");
    try {
        if (zip && *zip) {
            install(zip, progress);
        } else {
            progress(0.02f, "Checking for an existing portable toolchain…");
        }
    } catch (const std::exception& error) {
        return fail(error.what());
    }
    if (host_toolchain_is_ready()) return 1;
    return fail("No working build tools found. Install cmake and a C++ compiler with the system's packages, pick a "
                "cmake-clang-v1 zip, or set VANTORR_TOOLCHAIN_DIR.");
}

bool codegen_has_tools(CodegenProgress progress, std::string& error) {
    char message[256] = "";
    if (!host_ensure_toolchain_with_progress(0, nullptr, message, sizeof message, progress.report, progress.user)) {
        error = message;
        return false;
    }
    if (find_python()) return true;
    error = "No usable Python. Install python3 with the system's packages, or set VANTORR_PYTHON.";
    return false;
}
