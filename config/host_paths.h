// Where the program keeps and finds files: beside its executable, unless a path says otherwise.
#pragma once

#include <filesystem>
#include <system_error>

namespace PSXTovelV4 {
bool host_path_is_absolute(const std::filesystem::path& p);
std::filesystem::path host_absolute(const std::filesystem::path& p, std::error_code& error);
// `p` seen from `base`, absolute.
std::filesystem::path host_resolve(const std::filesystem::path& base, const std::filesystem::path& p);
// An absolute path inside the folder loses the folder, so that both can move together. Others stay.
std::filesystem::path relative_to_folder(const std::filesystem::path& p, const std::filesystem::path& folder);
} // namespace PSXTovelV4

// --- The executable's folder ---
std::filesystem::path exe_dir_from_argv(const char* argv0); // never empty
// Empty stays empty.
std::filesystem::path anchor_on_exe_dir(const char* argv0, const std::filesystem::path& p);
// Empty when it isn't there. Never in the folders above: what lies in those may be anybody's.
std::filesystem::path resolve_existing_runtime_path(const char* name, const char* argv0);

// --- BIOS images ---
// The file itself, else one of the same model ("1001" in scph-1001.bin) beside it or in a folder "bios" there; `p` when
// there is none.
std::filesystem::path resolve_bios_rom(const std::filesystem::path& p);
