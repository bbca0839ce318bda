#include "common/texture_images.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/files.h"
#include "platform/process.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fmt/core.h>

namespace fs = std::filesystem;

std::string asset(const char* name) {
    std::string path = text_or(name, "");
    std::replace(path.begin(), path.end(), '\\', '/');
    const bool has_drive = path.size() > 2 && isalpha((unsigned char)path[0]) && path[1] == ':' && path[2] == '/';
    return path.starts_with('/') || has_drive ? path : program_folder() + "/" + path;
}

// --- Covers ---

int launcher_artwork::rank(const std::string& path) {
    const std::string name = lowered(fs::path(path).filename().string());
    int rank = 0;
    for (const char* word : {"front", "back", "disc"}) {
        if (name.find(word) != std::string::npos) return rank;
        rank++;
    }
    return rank;
}

static bool is_folder_name(const std::string& id) {
    const auto allowed = [](unsigned char c) { return isalnum(c) || strchr("-._", c); };
    return !id.empty() && id.size() <= 64 && id[0] != '.' && std::all_of(id.begin(), id.end(), allowed);
}

std::vector<std::string> launcher_artwork::scan(const std::string& root, const std::string& id) {
    constexpr uintmax_t LARGEST = 32 << 20;
    std::vector<std::string> paths;
    std::error_code error;
    if (!is_folder_name(id)) return paths;
    for (const fs::directory_entry& entry : fs::directory_iterator(fs::path(root) / id, error)) {
        const bool is_picture = texture_image_extension(entry.path()) || lowered(entry.path().extension().string()) == ".tga";
        if (is_picture && !entry.is_symlink(error) && entry.is_regular_file(error) && entry.file_size(error) <= LARGEST)
            paths.push_back(entry.path().string());
    }
    const auto order = [](const std::string& path) {
        return std::pair(rank(path), lowered(fs::path(path).filename().string()));
    };
    std::sort(paths.begin(), paths.end(), [&](const auto& a, const auto& b) { return order(a) < order(b); });
    return paths;
}

// --- Folders as URLs ---

std::string launcher_directory_path_url(const std::string& path) {
    std::string url = path.starts_with('/') ? "file://" : "file:///";
    for (const char c : path) {
        const bool plain = isalnum((unsigned char)c) || (c && strchr("-._~/", c));
        url += plain ? std::string(1, c) : fmt::format("%{:02X}", (unsigned char)c);
    }
    return url;
}

bool launcher_directory_url(const char* folder, std::string& url, std::string& error) {
    std::error_code status;
    if (!has_text(folder)) {
        error = "No folder selected.";
        return false;
    }
    if (!fs::is_directory(folder, status)) {
        error = "The selected folder does not exist.";
        return false;
    }
    url = launcher_directory_path_url(fs::absolute(folder, status).string());
    return true;
}

std::string launcher_open_directory(const char* folder) {
    std::string url, error;
    if (find_program("xdg-open").empty())
        error = "xdg-open not found. Install the package xdg-utils.";
    else if (launcher_directory_url(folder, url, error) && !SDL_OpenURL(url.c_str()))
        error = text_or(SDL_GetError(), "The system folder opener failed.");
    return error.empty() ? "" : "Could not open folder: " + error;
}
