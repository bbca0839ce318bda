#include "config/host_paths.h"

#include "common/text.h"
#include "platform/files.h"

namespace fs = std::filesystem;

namespace PSXTovelV4 {

bool host_path_is_absolute(const fs::path& p) { return p.is_absolute(); }

fs::path host_absolute(const fs::path& p, std::error_code& error) {
    error.clear();
    return host_path_is_absolute(p) ? p : fs::absolute(p, error);
}

fs::path host_resolve(const fs::path& base, const fs::path& p) {
    const fs::path joined = host_path_is_absolute(p) ? p : base / p;
    return host_path_is_absolute(joined) ? joined : fs::absolute(joined);
}

fs::path relative_to_folder(const fs::path& p, const fs::path& folder) {
    if (folder.empty() || !host_path_is_absolute(p)) return p;
    std::error_code error;
    const fs::path inner = fs::weakly_canonical(p, error);
    if (error) return p;
    const fs::path outer = fs::weakly_canonical(folder, error);
    if (error) return p;
    const fs::path relative = inner.lexically_relative(outer);
    return relative.empty() || *relative.begin() == ".." ? p : relative;
}

} // namespace PSXTovelV4

using namespace PSXTovelV4;

static bool is_there(const fs::path& p) {
    std::error_code ignored;
    return fs::exists(p, ignored);
}

// --- The executable's folder ---

fs::path exe_dir_from_argv(const char* argv0) {
    const std::string program = program_path();
    fs::path folder = fs::path(program).parent_path();
    std::error_code error; // ignored: on an error, the path is empty
    if (folder.empty() && argv0 && *argv0) folder = host_absolute(argv0, error).parent_path();
    return folder.empty() ? fs::path(".") : folder;
}

fs::path anchor_on_exe_dir(const char* argv0, const fs::path& p) {
    return p.empty() ? p : host_resolve(exe_dir_from_argv(argv0), p);
}

fs::path resolve_existing_runtime_path(const char* name, const char* argv0) {
    const fs::path p = anchor_on_exe_dir(argv0, name ? name : "");
    return is_there(p) ? p : fs::path();
}

// --- BIOS images ---

// Returns the console's model from a file name, such as "1001" from scph-1001.bin.
static std::string bios_model_token(const fs::path& p) {
    const std::string stem = p.stem().string();
    return uppered(stem.substr(stem.rfind('-') + 1));
}

static fs::path find_model(const fs::path& folder, const std::string& model) {
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        const std::string extension = lowered(entry->path().extension().string());
        std::error_code unreadable;
        if ((extension == ".bin" || extension == ".rom") && bios_model_token(entry->path()) == model &&
            entry->is_regular_file(unreadable))
            return entry->path();
    }
    return {};
}

fs::path resolve_bios_rom(const fs::path& p) {
    std::error_code error;
    const std::string model = bios_model_token(p);
    if (model.empty() || (is_there(p) && !fs::is_directory(p, error))) return p;
    const fs::path folder = p.has_parent_path() ? p.parent_path() : ".";
    for (const fs::path& place : {folder, folder / "bios"})
        if (const fs::path found = find_model(place, model); !found.empty()) return found;
    return p;
}
