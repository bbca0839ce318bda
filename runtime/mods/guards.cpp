// A plan's writes say what they expect to find. Before the game starts they are held against its disc and the program on it, so
// that the player is told whose don't fit. The drive and the program's start compare again.
#include "common/launch_timing.h"
#include "runtime/disc/exe_file.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/host/boot_program.h"
#include "runtime/host/disc_choice.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace PSXTovelV4 {

namespace fs = std::filesystem;
using Write = ModResolution::Write;

namespace {

struct Misfit {
    std::string whose, why;
};

struct Sectors {
    u64 first, last;
};

} // namespace

static Sectors sectors_of(ModPatchTarget target, u64 offset, u64 bytes) {
    const u64 size = target == ModPatchTarget::disc_user ? PS1::USER_DATA_SIZE : PS1::RAW_SECTOR_SIZE;
    return {offset / size, (offset + std::max<u64>(bytes, 1) - 1) / size};
}

// --- The disc ---

static std::string fault_on_disc(const Write& write, PS1::ISOReader& disc) {
    const bool is_user = write.target == ModPatchTarget::disc_user;
    const u32 sector = u32(sectors_of(write.target, write.address, 1).first);
    const u64 at = write.address % (is_user ? PS1::USER_DATA_SIZE : PS1::RAW_SECTOR_SIZE);
    u8 data[PS1::RAW_SECTOR_SIZE];
    if (!(is_user ? disc.ReadSector(sector, data) : disc.ReadRawSector(sector, data)))
        return fmt::format("cannot read what it changes on the disc (sector {})", sector);
    if (std::ranges::equal(write.expected, std::span(data + at, write.expected.size()))) return "";
    return fmt::format("made for another revision of the disc (sector {} differs)", sector);
}

// --- The program ---

// Then only memory tells what the game will start with.
static bool is_changed_on_disc(const ModResolution& plan, const BootProgram& program) {
    PS1::ISOReader disc;
    PS1::ISOFileEntry file;
    if (program.disc.empty() || !disc.Open(program.disc.string()) || !disc.FindFile(program.file, file)) return false;
    const Sectors its = sectors_of(ModPatchTarget::disc_user, u64(file.lba) * PS1::USER_DATA_SIZE, file.size);
    const auto meets = [&](const Sectors& other) { return other.first <= its.last && its.first <= other.last; };
    return std::ranges::any_of(plan.overlays,
                               [&](const auto& o) { return meets(sectors_of(o.target, o.offset, o.bytes->size())); }) ||
           std::ranges::any_of(plan.writes, [&](const Write& w) {
               return !is_program_write(w) && meets(sectors_of(w.target, w.address, w.expected.size()));
           });
}

// What lies outside the file is the game's memory, of which nothing is known yet.
static std::string fault_in_program(const Write& write, u32 load_address, std::span<const u8> file) {
    for (size_t i = 0; i < write.expected.size(); i++) {
        const u64 at = ((write.address + i - load_address) & 0x1FFFFFFF) + EXE_HEADER_BYTES;
        if (at < file.size() && file[at] != write.expected[i])
            return fmt::format("made for another revision of the game (0x{:08X} differs)", write.address + i);
    }
    return "";
}

// --- Both ---

bool writes_fit(const ModResolution& plan, const fs::path& image, std::string* error) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::overlay_verify);
    if (plan.writes.empty() || image.empty()) return timing.ok = true;
    PS1::ISOReader disc;
    if (!disc.Open(image.string())) {
        const bool is_needed = !std::ranges::all_of(plan.writes, is_program_write);
        return (timing.ok = !is_needed) || set_error(error, "cannot open disc: " + image.string());
    }
    const bool is_titles = validate_disc_image(image, mods().game_id).id_matches;
    const BootProgram program = find_boot_program(image, is_titles ? mods().executable : "");
    std::vector<u8> file;
    if (!is_changed_on_disc(plan, program)) file = read_boot_program(program);

    std::vector<Misfit> misfits;
    for (const Write& write : plan.writes) {
        const Misfit found = {write.package + "/" + write.feature, is_program_write(write)
                                                                       ? fault_in_program(write, program.load_address, file)
                                                                       : fault_on_disc(write, disc)};
        const bool is_told = std::ranges::count(misfits, found.whose, &Misfit::whose);
        if (!found.why.empty() && !is_told) misfits.push_back(found);
    }
    std::string all;
    for (const Misfit& misfit : misfits) all += (all.empty() ? "" : "\n") + misfit.whose + ": " + misfit.why;
    return (timing.ok = misfits.empty()) || set_error(error, all);
}

} // namespace PSXTovelV4
