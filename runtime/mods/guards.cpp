// Checks whether a plan fits the disc. Each of the plan's writes names the bytes that it expects. Before the game starts, these
// bytes are compared with the disc and the program, so that the player learns which mods don't fit. They are compared again
// when a sector is read, and when the program starts.
#include "common/launch_timing.h"
#include "platform/drives.h"
#include "runtime/disc/disc_path.h"
#include "runtime/disc/exe_file.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/include/console.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/disc_choice.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace PSXTovelV4 {

namespace fs = std::filesystem;
using Write = ModResolution::Write;

namespace {

struct Misfit {
    std::string package, feature, why;
};

struct Comparison {
    std::string problem = DRIVE_IS_SILENT; // why the comparison wasn't possible; empty if it was
    std::vector<Misfit> misfits;           // at most one for each feature
};

struct Sectors {
    u64 first, last;
};

} // namespace

static bool is_of(const Write& write, const Misfit& misfit) {
    return write.package == misfit.package && write.feature == misfit.feature;
}

static Sectors sectors_of(ModPatchTarget target, u64 offset, u64 bytes) {
    const u64 size = target == ModPatchTarget::disc_user ? USER_DATA_SIZE : RAW_SECTOR_SIZE;
    return {offset / size, (offset + std::max<u64>(bytes, 1) - 1) / size};
}

// --- The disc ---

static std::string fault_on_disc(const Write& write, PS1::ISOReader& disc) {
    const bool is_user = write.target == ModPatchTarget::disc_user;
    const u32 sector = u32(sectors_of(write.target, write.address, 1).first);
    const u64 at = write.address % (is_user ? USER_DATA_SIZE : RAW_SECTOR_SIZE);
    u8 data[RAW_SECTOR_SIZE];
    if (!(is_user ? disc.ReadSector(sector, data) : disc.ReadRawSector(sector, data)))
        return fmt::format("cannot read what it changes on the disc (sector {})", sector);
    if (std::ranges::equal(write.expected, std::span(data + at, write.expected.size()))) return "";
    return fmt::format("made for another revision of the disc (sector {} differs)", sector);
}

// --- The program ---

// Returns whether the plan also changes the program's file on the disc. If so, the bytes that the game will start with are only
// known once they are in memory.
static bool is_changed_on_disc(const ModResolution& plan, const BootProgram& program) {
    PS1::ISOReader disc;
    PS1::ISOFileEntry file;
    if (program.disc.empty() || !disc.Open(program.disc.string()) || !disc.FindFile(program.file, file)) return false;
    const Sectors its = sectors_of(ModPatchTarget::disc_user, u64(file.lba) * USER_DATA_SIZE, file.size);
    const auto meets = [&](const Sectors& other) { return other.first <= its.last && its.first <= other.last; };
    return std::ranges::any_of(plan.overlays,
                               [&](const auto& o) { return meets(sectors_of(o.target, o.offset, o.bytes->size())); }) ||
           std::ranges::any_of(plan.writes, [&](const Write& w) {
               return !is_program_write(w) && meets(sectors_of(w.target, w.address, w.expected.size()));
           });
}

// Returns why the write doesn't fit, or "". Bytes outside the file belong to the game's variables, whose
// values aren't known yet.
static std::string fault_in_program(const Write& write, u32 load_address, std::span<const u8> file) {
    for (size_t i = 0; i < write.expected.size(); i++) {
        const u64 at = physical_address(write.address + i - load_address) + EXE_HEADER_BYTES;
        if (at < file.size() && file[at] != write.expected[i])
            return fmt::format("made for another revision of the game (0x{:08X} differs)", write.address + i);
    }
    return "";
}

// --- Both ---

BootProgram program_for_mods(const fs::path& image) {
    return find_boot_program(image, title_for(mods().game.title, image).exe_path);
}

static std::vector<Misfit> compare(const ModResolution& plan, const BootProgram& program, PS1::ISOReader& disc) {
    std::vector<u8> file;
    if (!is_changed_on_disc(plan, program)) file = read_boot_program(program);
    std::vector<Misfit> misfits;
    for (const Write& write : plan.writes) {
        const bool is_told = std::ranges::any_of(misfits, [&](const Misfit& m) { return is_of(write, m); });
        if (is_told) continue;
        const std::string why =
            is_program_write(write) ? fault_in_program(write, program.load_address, file) : fault_on_disc(write, disc);
        if (!why.empty()) misfits.push_back({write.package, write.feature, why});
    }
    return misfits;
}

static Comparison compare_with(const fs::path& image, const ModResolution& plan) {
    // The changes are copied, because the drive may only respond when the plan no longer exists.
    ModResolution changes;
    changes.writes = plan.writes;
    changes.overlays = plan.overlays;
    Comparison found;
    ask_drive(image, found, [image, changes, program = program_for_mods(image)](Comparison& its) {
        PS1::ISOReader disc;
        its.problem = disc.Open(image.string()) ? "" : "cannot open disc: " + image.string();
        if (its.problem.empty()) its.misfits = compare(changes, program, disc);
    });
    return found;
}

bool writes_fit(const ModResolution& plan, const fs::path& image, std::string* error) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::overlay_verify);
    if (plan.writes.empty() || image.empty()) return timing.ok = true;
    const Comparison found = compare_with(image, plan);
    if (!found.problem.empty()) {
        const bool is_needed = !std::ranges::all_of(plan.writes, is_program_write);
        return (timing.ok = !is_needed) || set_error(error, found.problem);
    }
    std::string all;
    for (const Misfit& misfit : found.misfits)
        all += (all.empty() ? "" : "\n") + misfit.package + "/" + misfit.feature + ": " + misfit.why;
    return (timing.ok = all.empty()) || set_error(error, all);
}

// --- Titles with several discs ---

std::vector<FeatureKey> features_of_other_discs(const fs::path& image) {
    std::vector<FeatureKey> found;
    const RuntimeMods& state = mods();
    const GameConfig& title = state.game.title;
    if (title.discs.size() < 2) return found;
    // Mods for different discs may change the same place, so conflicts can only be checked without the other discs' mods.
    const ModResolution plan = state.catalog().collect(state.game.id, state.exe_sha256, state.disc_sha256, false);
    if (plan.writes.empty()) return found;
    const std::vector<fs::path> all = find_discs_of_title(title.discs, image, roster_index_for_disc(title, image));
    for (const Misfit& misfit : compare_with(image, plan).misfits) {
        ModResolution feature_changes; // only this feature's writes
        std::ranges::copy_if(plan.writes, std::back_inserter(feature_changes.writes),
                             [&](const Write& w) { return is_of(w, misfit); });
        const bool fits_another = std::ranges::any_of(all, [&](const fs::path& other) {
            if (other == image) return false;
            const Comparison fit = compare_with(other, feature_changes);
            return fit.problem.empty() && fit.misfits.empty();
        });
        if (fits_another) found.push_back({misfit.package, misfit.feature});
    }
    return found;
}

} // namespace PSXTovelV4
