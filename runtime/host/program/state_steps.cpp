// Sets up savestates: where they are stored, which game they belong to, and the one that the run starts from.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "common/text.h"
#include "platform/environment.h"
#include "runtime/core/dispatch.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/memory/memory.h"
#include "runtime/openxr/ready_file.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "runtime/state/self_check.h"

#include <cstdlib>

namespace fs = std::filesystem;

struct GameDisc {
    fs::path image;
    BootProgram program;
};

// Returns the disc by which a game's states are found. That is its first one, because the run may start with any disc: the
// program remembers which one was inserted last.
static GameDisc disc_for_states(const Start& start) {
    if (cdrom_disc_selected() > 1) {
        const fs::path first = cdrom_disc_roster_path(1);
        const BootProgram program = program_on(start, first);
        if (!program.file.empty()) return {first, program};
    }
    return {start.disc, boot_program()};
}

// Returns a number that tells versions of a game apart. A state may remember where files are on the disc, and another version
// has other data there.
static u64 version_for_states(const GameDisc& disc) {
    const std::string program = boot_program_fingerprint(disc.program);
    const std::string version = sha256_text(program + PSXTovelV4::disc_files_fingerprint(disc.image));
    return program.empty() ? 0 : strtoull(version.substr(0, 16).c_str(), nullptr, 16);
}

// Configures savestates. PSX_LOAD_SLOT=N continues from a slot.
int prepare_savestates(Start& start) {
    const u32 bios = memory_get_bios_checksum();
    const std::string name = lowered(std::string(psx_bios_image.image_id));
    savestate_set_disc_scope(cdrom_disc_selected());
    const GameDisc disc = disc_for_states(start);
    savestate_set_program(version_for_states(disc));
    if (!start.owner.is_bundled) owner_path(start.owner, start.state_folder / "savestates" / name, "");
    savestate_configure(start.state_folder / "savestates", bios, disc.program.entry, name,
                        psx_bios_bundled()->image->image_wordsum, start.owner.is_bundled ? "" : start.owner.name);
    psx_rewind_configure(bios, disc.program.entry);
    psx_selfcheck_init();
    const char* slot = env_text("PSX_LOAD_SLOT");
    if (!*slot) return GO_ON;
    char* end;
    const long number = strtol(slot, &end, 10);
    const char* error = nullptr;
    if (*end || number < 0 || number >= STATE_SLOTS)
        error = "state_load_request_invalid";
    else if (!savestate_request_load(int(number)))
        error = "state_load_refused";
    openxr_ready_record_load_request(int(number), error);
    if (error) log_error("PSX_LOAD_SLOT=%s: that slot can't be loaded", slot);
    return GO_ON;
}
