// Finds and moves states that earlier versions have left in the player's folder.
#include "common/bytes.h"
#include "common/log.h"
#include "platform/files.h"
#include "runtime/state/savestate_local.h"
#include "runtime/state/sections.h"
#include "runtime/state/state_file.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

// Returns true if the state was saved with the built-in BIOS, according to the first three words of its header.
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

// Finds the states whose names contain `disc` between the entry address and the mods. If `disc` is "", finds those without a
// disc.
static std::vector<fs::path> states_with(const std::string& disc, const std::string& folder) {
    const std::string plain_form = "state_%8x" + disc + "_slot%2u.pst%n",
                      modified_form = "state_%8x" + disc + "_mods_%*64[0-9a-f]_slot%2u.pst%n";
    std::vector<fs::path> found;
    std::error_code error;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
        const std::string name = at->path().filename().string();
        const bool has_name = has_form(name, plain_form.c_str()) || has_form(name, modified_form.c_str());
        if (has_name && at->is_regular_file(error)) found.push_back(at->path());
    }
    return found;
}

void move_old_states(const std::string& root, u32 openbios_wordsum) {
    const fs::path done = fs::path(root) / ".pst_bios_isolated";
    if (file_exists(done)) return;
    std::error_code error;
    fs::create_directories(root, error);
    int moved = 0, skipped = 0;
    for (const fs::path& file : states_with("", root)) {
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

void share_states_of_first_disc(const std::string& folder, bool has_others) {
    const std::string first = "_disc1";
    int unknown = 0;
    for (const fs::path& state : states_with(has_others ? "" : first, folder)) {
        std::string name = state.filename();
        const size_t at = name.find('_', strlen("state_"));
        has_others ? name.insert(at, first) : name.erase(at, first.size());
        fs::path shared = state.parent_path() / name;
        if (file_exists(shared)) continue;
        const std::vector<u8> start = state_file_start(state);
        const u64 program = boot_state_program(start.data(), start.size());
        if (!program || program != g_state_program) {
            unknown++;
            continue;
        }
        for (const char* kind : {"thumb", "hdres", "pst"}) {
            const fs::path file = fs::path(state).replace_extension(kind);
            if (file_exists(file)) copy_whole(file, shared.replace_extension(kind));
        }
    }
    if (unknown && has_others)
        log_info("%d savestate(s) in %s predate per-disc naming and are not listed; nothing in them says which disc they were "
                 "taken on, so rename with the disc token to use one.",
                 unknown, folder.c_str());
}
