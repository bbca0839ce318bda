#include "runtime/media/disc_choice.h"

#include "common/log.h"
#include "common/text.h"
#include "config/game_config.h"
#include "config/host_paths.h"
#include "platform/drives.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/raw_dump.h"
#include "runtime/window/message_boxes.h"

#include <algorithm>
#include <mutex>

namespace fs = std::filesystem;
using namespace PSXTovelV4;

fs::path normalize_disc_path_for_launch(const fs::path& p) {
    const DiscPathResolution found = resolve_disc_path(p);
    static std::mutex s_lock; // the launcher examines discs on a thread of its own
    // The last note that was logged. It isn't logged again when start-up resolves the same disc several times.
    static std::string s_last_note;
    std::lock_guard lock(s_lock);
    if (found.cue_fallback && found.note != s_last_note) log_warn("%s", found.note.c_str());
    s_last_note = found.note;
    return found.mount_path;
}

fs::path resolve_persisted_disc_path(const fs::path& p, const fs::path& base) {
    return p.empty() ? p : normalize_disc_path_for_launch(host_resolve(base, p));
}

// --- A title's discs ---

static std::string disc_name(const fs::path& disc) { return uppered(disc.stem().string()); }

static std::string listed_serial(const GameConfig& title, size_t index) {
    return index < title.disc_serials.size() ? uppered(title.disc_serials[index]) : "";
}

static bool lists_serials(const GameConfig& title) {
    for (size_t i = 0; i < title.discs.size(); i++)
        if (!listed_serial(title, i).empty()) return true;
    return false;
}

std::string expected_serial_for_disc(const fs::path& disc, const GameConfig& title) {
    const std::string only = lists_serials(title) ? "" : title.id; // the serial of the first disc
    for (size_t i = 0; i < title.discs.size(); i++)
        if (disc_name(title.discs[i]) == disc_name(disc)) return i == 0 && !only.empty() ? only : listed_serial(title, i);
    return only;
}

static bool boots_program_of(const GameConfig& title, const fs::path& disc) {
    const fs::path expected = title.exe_path.filename();
    if (expected.empty()) return false;
    const BootProgram program = find_boot_program(normalize_disc_path_for_launch(disc), expected);
    const std::string name = program.file.substr(program.file.find_last_of("/\\") + 1);
    return !program.disc.empty() && same_in_any_case(name, expected.string());
}

// Returns what the title requires of every player's copy of the disc during netplay.
static NetplayDiscExpect netplay_expect_for_disc(const GameConfig& title, const fs::path& disc) {
    NetplayDiscExpect expect = {title.require_cue, title.required_tracks, title.has_required_leadout_lba,
                                title.required_leadout_lba, title.required_disc_fp};
    const size_t number = size_t(roster_index_for_disc(title, disc));
    if (number < title.required_disc_fps.size() && !title.required_disc_fps[number].empty())
        expect.required_disc_fp = title.required_disc_fps[number];
    return expect;
}

DiscIdentity identify_for_title(const GameConfig& title, const fs::path& disc, bool over_net, bool with_checksum,
                                std::stop_token stop) {
    const std::string expected = expected_serial_for_disc(disc, title);
    const NetplayDiscExpect everyones = over_net ? netplay_expect_for_disc(title, disc) : NetplayDiscExpect();
    with_checksum &= roster_index_for_disc(title, disc) < 1; // the title's checksums are those of its first disc
    DiscIdentity identity = identify_disc(disc, expected, title.disc_crc, with_checksum && title.has_disc_crc, with_checksum,
                                          over_net ? &everyones : nullptr, std::move(stop), title.disc_sha1);
    // The title's author has no other way to find out the fingerprint.
    if (!identity.netplay_ok && identity.toc_available)
        log_info("netplay: this disc has %d track(s), lead-out %u and fingerprint %s", identity.track_count,
                 identity.leadout_lba, identity.toc_fingerprint.c_str());
    // A disc belongs to the title if it has the right serial. Without serials, its place among the listed discs decides,
    // and then the program on it.
    if (expected.empty()) identity.serial_match = !lists_serials(title) || roster_index_for_disc(title, disc) >= 0;
    if (!identity.serial_match && identity.serial.empty()) identity.serial_match = boots_program_of(title, disc);
    return identity;
}

bool is_disc_of_title(const GameConfig& title, const fs::path& disc) { return identify_for_title(title, disc).serial_match; }

int roster_index_for_disc(const GameConfig& title, const fs::path& disc, int number) {
    const std::vector<fs::path>& roster = title.discs;
    for (size_t i = 0; i < roster.size() && !disc.empty(); i++)
        if (disc_name(roster[i]) == disc_name(disc)) return int(i);
    if (roster.size() < 2 || !can_be_reached(disc)) return -1;
    const std::string serial = identify_disc(disc).serial;
    for (size_t i = 0; i < roster.size() && !serial.empty(); i++) {
        const std::string listed = listed_serial(title, i);
        if ((listed.empty() ? identify_disc(roster[i]).serial : listed) == serial) return int(i);
    }
    const auto stands_for = [&](int listed) {
        if (listed < 1 || size_t(listed) > roster.size()) return false;
        const size_t i = size_t(listed) - 1;
        const bool is_other = !serial.empty() && !listed_serial(title, i).empty();
        return !is_other && !can_be_reached(roster[i]);
    };
    const int named = disc_number_in_name(disc);
    return stands_for(named) ? named - 1 : stands_for(number) ? number - 1 : -1;
}

std::vector<fs::path> find_discs_of_title(const std::vector<fs::path>& roster, const fs::path& disc, int index) {
    std::vector<fs::path> discs;
    for (int i = 0; i < int(roster.size()); i++) {
        fs::path image = i == index ? disc : normalize_disc_path_for_launch(roster[size_t(i)]);
        const bool is_missing = index >= 0 && !can_be_reached(image);
        const fs::path own = is_missing ? find_other_disc(disc, index + 1, i + 1) : fs::path();
        discs.push_back(own.empty() ? image : own);
    }
    return discs;
}

fs::path resolve_selected_disc(const GameConfig& title, int number, const fs::path& current) {
    if (title.discs.size() < 2 || number < 1 || size_t(number) > title.discs.size()) return current;
    return find_discs_of_title(title.discs, current, roster_index_for_disc(title, current, number))[size_t(number) - 1];
}

// --- Checks ---

DiscImageCheck validate_disc_image(const fs::path& p, const GameConfig& title) {
    const DiscIdentity disc = identify_for_title(title, p);
    DiscImageCheck check = {disc.opened, disc.iso_found, disc.serial_match, disc.message};
    if (check.header_readable && !check.id_matches && disc.has_expected_serial && check.message.empty()) {
        check.message = "The disc header is readable, but it does not contain the expected game ID " +
                        uppered(expected_serial_for_disc(p, title)) + " in the early disc metadata.";
    }
    return check;
}

bool validate_disc_for_launch(const fs::path& p, const GameConfig& title) {
    const DiscImageCheck check = validate_disc_image(p, title);
    if (!check.found)
        launcher_warning("Disc Image Not Found", check.message + "\n\nSelected path:\n" + p.string());
    else if (!check.header_readable || (!check.id_matches && !check.message.empty())) {
        const bool is_dump = !check.header_readable && dump_converter_exists() && has_size_of_dump(p);
        launcher_warning("Disc Image Warning",
                         check.message +
                             "\n\nThis may be the wrong game or a corrupt image. The runtime will try to run it anyway." +
                             (is_dump ? "\n\nIt looks like a raw dump with 2448 bytes per sector. The launcher can convert "
                                        "it: start with --launcher."
                                      : ""));
    }
    return check.found;
}

// --- The choice ---

static fs::path find_configured(const fs::path& configured, const char* argv0) {
    if (configured.empty()) return {};
    const fs::path beside_program = anchor_on_exe_dir(argv0, configured);
    return normalize_disc_path_for_launch(can_be_reached(beside_program) ? beside_program : configured);
}

static fs::path pick_disc(const GameConfig& title) {
    const std::vector<std::string> images = {"*.cue", "*.bin", "*.img", "*.iso", "*.car", "*.chd"};
    const std::vector<FileFilter> filters = {{"PS1 Disc Images (*.cue;*.bin;*.img;*.iso;*.car;*.chd)", images},
                                             {"All Files (*.*)", {"*"}}};
    const std::string text = std::string("Select ") + g_title_name + " disc image (.cue / .bin / .img / .iso / .car / .chd)";
    fs::path picked;
    while (pick_runtime_file(text, filters, picked, "--disc")) {
        picked = normalize_disc_path_for_launch(picked);
        if (validate_disc_for_launch(picked, title)) return picked;
    }
    return {};
}

fs::path wanted_disc(const fs::path& configured, const std::string& named, const char* argv0) {
    const fs::path disc = named.empty() ? find_configured(configured, argv0) : normalize_disc_path_for_launch(named);
    const fs::path converted = converted_dump(disc);
    return converted.empty() ? disc : converted;
}

fs::path resolve_disc_for_runtime(const fs::path& configured, const std::string& cli_disc, const GameConfig& title,
                                  const char* argv0) {
    const fs::path disc = wanted_disc(configured, cli_disc, argv0);
    const bool is_gone = !disc.empty() && !can_be_reached(disc);
    if (is_gone && cli_disc.empty())
        launcher_warning("Disc Image Not Found",
                         "The disc of " + std::string(g_title_name) + " can't be found:\n\n" + disc.string());
    else if (!disc.empty() && validate_disc_for_launch(disc, title))
        return disc;
    return cli_disc.empty() ? pick_disc(title) : fs::path();
}

// --- The drive ---

bool mount_disc(const fs::path& disc) {
    cdrom_init(disc.c_str());
    if (cdrom_has_disc()) return true;
    const DiscPathResolution resolved = resolve_disc_path(disc);
    std::string text = std::string("The disc image was found") + (identify_disc(disc).iso_found ? " and verified" : "") +
                       ", but the CD-ROM drive could not mount it, so the game would boot with an empty drive.\n\nSelected:\n" +
                       disc.string();
    if (resolved.mount_path != disc) text += "\nMounted as:\n" + resolved.mount_path.string();
    if (!resolved.note.empty()) text += "\n\n" + resolved.note;
    text += "\n\nIf this is a .cue, check that every FILE line it names exists next to it; "
            "selecting the .bin directly also works.";
    launcher_warning("Disc Could Not Be Mounted", text);
    return false;
}
