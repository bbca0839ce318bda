// Saves what the player chose in the setup, for later builds and for the program that is built.
#include "config/remembered.h"
#include "launcher/text.h"
#include "runtime/codegen_host/codegen_local.h"

namespace fs = std::filesystem;

// Returns the folders for saved choices, in the order in which they are searched. The project's folder comes first.
static std::vector<fs::path> folders() {
    std::vector<fs::path> all = setup_folders(g_codegen.executable);
    if (!g_codegen.root.empty()) all.insert(all.begin(), g_codegen.root);
    return all;
}

void codegen_remember(const char* name, const std::vector<fs::path>& paths) {
    for (const fs::path& folder : folders()) remember_paths(name, paths, folder);
}

void codegen_remember_bios() {
    codegen_remember("bios.cfg", g_codegen.bios.empty() ? std::vector<fs::path>() : std::vector<fs::path>{g_codegen.bios});
}

std::string codegen_remembered_bios() {
    for (const fs::path& folder : folders())
        if (const fs::path bios = remembered_path("bios.cfg", folder); !bios.empty()) return bios;
    return "";
}

std::string absolutize_existing_file(const std::string& path) {
    if (path.empty()) return "";
    std::error_code error;
    for (const fs::path& place : {fs::absolute(path, error), g_codegen.root / path, g_codegen.executable.parent_path() / path})
        if (file_exists(place)) return place;
    return "";
}

void host_persist_setup(void*, const char* disc, const char* bios) {
    if (bios) {
        g_codegen.chose_bios = true;
        g_codegen.bios = absolutize_existing_file(bios);
        codegen_remember_bios();
    }
    if (disc && *disc) codegen_remember("disc.cfg", {disc});
}

void host_persist_setup_discs(const char* const* discs, int count) {
    g_codegen.discs.clear();
    for (int i = 0; i < count && i < LAUNCHER_DISCS; i++)
        if (has_text(discs[i])) g_codegen.discs.push_back(discs[i]);
    if (!g_codegen.discs.empty()) codegen_remember("disc.cfg", {g_codegen.discs.begin(), g_codegen.discs.end()});
}
