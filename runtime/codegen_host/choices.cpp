// What the player chose in the setup, for the generator and for the program that it makes.
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"

#include <set>

namespace fs = std::filesystem;

static std::set<fs::path> folders() {
    std::error_code error;
    std::set<fs::path> all = {fs::current_path(error)};
    if (!g_codegen.root.empty()) all.insert(g_codegen.root);
    if (!g_codegen.executable.empty()) all.insert(g_codegen.executable.parent_path());
    return all;
}

void codegen_write_choice(const char* name, const std::string& text) {
    std::error_code error;
    for (const fs::path& folder : folders())
        if (text.empty()) fs::remove(folder / name, error);
        else if (fs::is_directory(folder, error)) write_file_atomic(folder / name, (text + "\n").data(), text.size() + 1);
}

std::string codegen_read_choice(const char* name) {
    std::string text;
    for (const fs::path& folder : folders())
        if (read_text_file(folder / name, text, 1 << 16) == FileRead::ok) {
            text.resize(std::min(text.find('\n'), text.size()));
            text.resize(text.find_last_not_of(" \t\r") + 1);
            if (!text.empty()) return text;
        }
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
        codegen_write_choice("bios.cfg", g_codegen.bios);
    }
    if (disc && *disc) codegen_write_choice("disc.cfg", disc);
}

void host_persist_setup_discs(const char* const* discs, int count) {
    std::string lines;
    g_codegen.discs.clear();
    for (int i = 0; i < count && i < LAUNCHER_DISCS; i++) {
        const std::string disc = discs[i] ? discs[i] : "";
        lines += (i ? "\n" : "") + disc;
        if (!disc.empty()) g_codegen.discs.push_back(disc);
    }
    if (!g_codegen.discs.empty()) codegen_write_choice("disc.cfg", lines);
}
