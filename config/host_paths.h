// Where the program keeps and finds files: beside its executable, unless a path says otherwise.
#pragma once

#include <filesystem>
#include <system_error>

namespace PSXTovelV4 {
bool host_path_is_absolute(const std::filesystem::path& p);
std::filesystem::path host_absolute(const std::filesystem::path& p, std::error_code& error);
// Returns `p` as an absolute path; a relative one starts at `base`.
std::filesystem::path host_resolve(const std::filesystem::path& base, const std::filesystem::path& p);
// Makes an absolute path inside the folder relative to it, so that both can move together. Other paths stay as they are.
std::filesystem::path relative_to_folder(const std::filesystem::path& p, const std::filesystem::path& folder);
} // namespace PSXTovelV4

// --- The executable's folder ---
std::filesystem::path exe_dir_from_argv(const char* argv0); // never empty
// Makes `p` absolute, starting at the executable's folder. Empty stays empty.
std::filesystem::path anchor_on_exe_dir(const char* argv0, const std::filesystem::path& p);
// Finds a file in the executable's folder; empty: there is none. The folders above aren't searched, because their files may
// belong to other programs.
std::filesystem::path resolve_existing_runtime_path(const char* name, const char* argv0);

// --- BIOS images ---
// Returns `p` if that file exists; else an image of the same model ("1001" in scph-1001.bin) next to it, or in a folder "bios"
// there; else `p` all the same.
std::filesystem::path resolve_bios_rom(const std::filesystem::path& p);
