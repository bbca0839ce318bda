// States that earlier versions left in the player's folder.
#include "common/bytes.h"
#include "common/log.h"
#include "platform/files.h"
#include "runtime/state/savestate_local.h"

#include <filesystem>
#include <fstream>
#include <regex>

namespace fs = std::filesystem;

// The header's first three words.
static bool is_of_built_in_bios(const fs::path& path, u32 openbios_wordsum) {
    constexpr u32 MAGIC = 0x50535842, OLDEST = 7, NEWEST = 9;
    u8 header[12] = {};
    std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(header), sizeof header);
    ByteReader in(header, sizeof header);
    const u32 magic = in.get_u32(), version = in.get_u32(), bios = in.get_u32();
    return magic == MAGIC && version >= OLDEST && version <= NEWEST && openbios_wordsum && bios == openbios_wordsum;
}

static std::vector<fs::path> files_named(const std::string& folder, const char* pattern) {
    std::vector<fs::path> found;
    std::error_code error;
    const std::regex name(pattern);
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
        if (at->is_regular_file(error) && std::regex_match(at->path().filename().string(), name))
            found.push_back(at->path());
    return found;
}

void move_old_states(const std::string& root, u32 openbios_wordsum) {
    const fs::path done = fs::path(root) / ".pst_bios_isolated";
    if (file_exists(done)) return;
    std::error_code error;
    fs::create_directories(root, error);
    int moved = 0, skipped = 0;
    for (const fs::path& file : files_named(root, "state_[0-9A-Fa-f]{1,8}_slot[0-9]{2}\\.pst")) {
        const fs::path folder = fs::path(root) / (is_of_built_in_bios(file, openbios_wordsum) ? "openbios" : "scph1001");
        fs::create_directories(folder, error);
        const fs::path to = folder / file.filename();
        if (!fs::exists(to, error)) fs::rename(file, to, error);
        else error = std::make_error_code(std::errc::file_exists);
        (error ? skipped : moved)++;
    }
    char note[80];
    const int length = snprintf(note, sizeof note, "psxtovel-pst-bios-isolated-v1\nmoved=%d\nskipped=%d\n", moved, skipped);
    write_file_atomic(done, note, size_t(length));
    log_info("savestate BIOS isolate — migrated %d legacy .pst (skipped %d) under %s", moved, skipped, root.c_str());
}

void report_states_without_disc(const std::string& folder) {
    const size_t count = files_named(folder, "state_[0-9A-F]{8}(_mods_[0-9a-f]{64})?_slot[0-9]{2}\\.pst").size();
    if (count)
        log_info("%zu savestate(s) in %s predate per-disc naming and are not listed; nothing in them says which disc "
                 "they were taken on, so rename with the disc token to use one.",
                 count, folder.c_str());
}
