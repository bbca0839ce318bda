// Savestates: whose they are, where they lie, and the one that the run begins with.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "common/text.h"
#include "config/host_paths.h"
#include "platform/environment.h"
#include "runtime/core/dispatch.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/host/disc_choice.h"
#include "runtime/memory/memory.h"
#include "runtime/openxr/ready_file.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "runtime/state/self_check.h"

#include <cstdlib>

namespace fs = std::filesystem;

static bool is_disc_of_title(const Start& start) {
    const std::string expected = expected_serial_for_disc(start.disc, start.title.id);
    if (expected.empty()) return !start.title.config_path.empty() && start.title.id.empty() && start.title.disc_serials.empty();
    return same_in_any_case(start.disc_serial, expected) ||
           (start.disc_serial.empty() && PSXTovelV4::identify_disc(start.disc, expected).serial_match);
}

struct GameDisc {
    fs::path image;
    std::string serial;
    BootProgram program;
};

// A game's states are the same whichever of its discs the run begins with: the one inserted last is remembered.
static GameDisc disc_for_states(const Start& start) {
    if (cdrom_disc_selected() > 1) {
        const fs::path first = cdrom_disc_roster_path(1);
        const BootProgram program = program_on(start, first);
        if (!program.file.empty()) return {first, PSXTovelV4::identify_disc(first).serial, program};
    }
    return {start.disc, start.disc_serial, boot_program()};
}

// The folder of a game's savestates among those of others; "" for the title that this program comes with.
static std::string name_for_states(const Start& start, const GameDisc& disc) {
    if (start.disc.empty() || boot_program_is_own_title()) return "";
    if (is_disc_of_title(start)) {
        std::error_code error;
        const fs::path own_title = resolve_existing_runtime_path("game.toml", start.argv[0]);
        if (fs::equivalent(start.title.config_path, own_title, error)) return "";
        if (!start.title.id.empty()) return uppered(start.title.id); // one for all of its discs
    }
    if (!disc.serial.empty()) return disc.serial;
    const std::string program = boot_program_fingerprint(disc.program);
    return program.empty() ? PSXTovelV4::identify_disc(disc.image).toc_fingerprint.substr(0, 16) : program;
}

// A guest may remember where files lie on its disc, and would run whatever another version has there.
static u64 version_for_states(const GameDisc& disc) {
    const std::string program = boot_program_fingerprint(disc.program);
    const std::string version = sha256_text(program + PSXTovelV4::disc_files_fingerprint(disc.image));
    return program.empty() ? 0 : strtoull(version.substr(0, 16).c_str(), nullptr, 16);
}

// PSX_LOAD_SLOT=N continues from a slot.
int prepare_savestates(Start& start) {
    const u32 bios = memory_get_bios_checksum();
    const std::string name = lowered(std::string(psx_bios_image.image_id));
    savestate_set_disc_scope(cdrom_disc_selected());
    const GameDisc disc = disc_for_states(start);
    savestate_set_program(version_for_states(disc));
    savestate_configure(start.state_folder / "savestates", bios, disc.program.entry, name,
                        psx_bios_bundled()->image->image_wordsum, name_for_states(start, disc));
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
    if (error) log_error("PSX_LOAD_SLOT=%s names no slot that could be loaded", slot);
    return GO_ON;
}
