// States that earlier versions left in the player's folder.
#include "common/bytes.h"
#include "common/log.h"
#include "platform/files.h"
#include "runtime/state/savestate_local.h"

#include <cstdio>
#include <filesystem>
#include <fstream>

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

static bool has_form(const std::string& name, const char* form) {
    unsigned entry, slot;
    int end = 0;
    return sscanf(name.c_str(), form, &entry, &slot, &end) == 2 && end == int(name.size());
}

// States whose names don't say which disc they are of.
static std::vector<fs::path> states_without_disc(const std::string& folder) {
    std::vector<fs::path> found;
    std::error_code error;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
        const std::string name = at->path().filename().string();
        const bool plain = has_form(name, "state_%8x_slot%2u.pst%n"),
                   modified = has_form(name, "state_%8x_mods_%*64[0-9a-f]_slot%2u.pst%n");
        if ((plain || modified) && at->is_regular_file(error)) found.push_back(at->path());
    }
    return found;
}

void move_old_states(const std::string& root, u32 openbios_wordsum) {
    const fs::path done = fs::path(root) / ".pst_bios_isolated";
    if (file_exists(done)) return;
    std::error_code error;
    fs::create_directories(root, error);
    int moved = 0, skipped = 0;
    for (const fs::path& file : states_without_disc(root)) {
        const fs::path folder = fs::path(root) / (is_of_built_in_bios(file, openbios_wordsum) ? "openbios" : "scph1001");
        fs::create_directories(folder, error);
        const fs::path to = folder / file.filename();
        const bool taken = fs::exists(to, error);
        if (!taken) fs::rename(file, to, error);
        (taken || error ? skipped : moved)++;
    }
    char note[80];
    const int length = snprintf(note, sizeof note, "psxtovel-pst-bios-isolated-v1\nmoved=%d\nskipped=%d\n", moved, skipped);
    write_file_atomic(done, note, size_t(length));
    log_info("savestate BIOS isolate — migrated %d legacy .pst (skipped %d) under %s", moved, skipped, root.c_str());
}

void report_states_without_disc(const std::string& folder) {
    const size_t count = states_without_disc(folder).size();
    if (count)
        log_info("%zu savestate(s) in %s predate per-disc naming and are not listed; nothing in them says which disc they were "
                 "taken on, so rename with the disc token to use one.",
                 count, folder.c_str());
}
