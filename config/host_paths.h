// Finds the program's files. They are next to its executable, unless a path says otherwise.
#pragma once

#include <filesystem>
#include <system_error>

namespace PSXTovelV4 {
bool host_path_is_absolute(const std::filesystem::path& p);
std::filesystem::path host_absolute(const std::filesystem::path& p, std::error_code& error);
// Returns `p` as an absolute path. A relative path starts at `base`.
std::filesystem::path host_resolve(const std::filesystem::path& base, const std::filesystem::path& p);
// If the absolute path `p` is inside the folder, returns it relative to the folder, so that both can move
// together. Other paths stay as they are.
std::filesystem::path relative_to_folder(const std::filesystem::path& p, const std::filesystem::path& folder);
} // namespace PSXTovelV4

// --- The executable's folder ---

// Returns the executable's folder. The result is never empty.
std::filesystem::path exe_dir_from_argv(const char* argv0);
// Returns `p` as an absolute path. A relative path starts at the executable's folder, and an empty path stays empty.
std::filesystem::path anchor_on_exe_dir(const char* argv0, const std::filesystem::path& p);
// Returns the path of a file in the executable's folder, or an empty path if the file doesn't exist. The folders above aren't
// searched, because their files may belong to other programs.
std::filesystem::path resolve_existing_runtime_path(const char* name, const char* argv0);

// --- BIOS images ---
// Returns `p` if that file exists. Otherwise, looks for an image of the same model ("1001" in scph-1001.bin) next to it, and in
// a folder "bios" there. Returns `p` if there is none.
std::filesystem::path resolve_bios_rom(const std::filesystem::path& p);
