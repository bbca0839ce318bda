#include "config/remembered.h"

#include "config/host_paths.h"

#include <algorithm>

namespace fs = std::filesystem;

constexpr u64 LONGEST = 1 << 16;

fs::path remembered_path(const fs::path& name, const fs::path& folder) {
    std::string line;
    if (read_text_file(folder / name, line, LONGEST) != FileRead::ok) return {};
    line.resize(std::min(line.size(), line.find('\n')));
    line.resize(line.find_last_not_of('\r') + 1);
    return line.empty() ? fs::path() : PSXTovelV4::host_resolve(folder, line);
}

void remember_paths(const fs::path& name, const std::vector<fs::path>& paths, const fs::path& folder) {
    const fs::path file = folder / name;
    std::error_code ignored;
    if (paths.empty()) {
        fs::remove(file, ignored);
        return;
    }
    std::string lines, before;
    // Paths inside the folder are stored relative to it, so that both can move together.
    for (const fs::path& path : paths) {
        const fs::path full = path.empty() ? path : PSXTovelV4::host_absolute(path, ignored);
        lines += PSXTovelV4::relative_to_folder(full, folder).generic_string() + "\n";
    }
    if (read_text_file(file, before, LONGEST) == FileRead::ok && before == lines) return;
    fs::create_directories(file.parent_path(), ignored); // the first game with settings of its own needs a new folder
    write_file_atomic(file, lines.data(), lines.size());
}

std::vector<fs::path> setup_folders(const fs::path& built_program) {
    std::error_code error;
    std::vector<fs::path> folders;
    for (const fs::path& folder : {fs::current_path(error), fs::path(program_folder()), built_program.parent_path()}) {
        const auto is_same = [&](const fs::path& known) { return fs::equivalent(folder, known, error); };
        if (!folder.empty() && std::ranges::none_of(folders, is_same)) folders.push_back(folder);
    }
    return folders;
}
