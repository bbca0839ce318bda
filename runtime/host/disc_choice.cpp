#include "runtime/host/disc_choice.h"

#include "common/log.h"
#include "common/text.h"
#include "config/game_config.h"
#include "config/host_paths.h"
#include "platform/drives.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "runtime/host/boot_program.h"
#include "runtime/host/messages.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace fs = std::filesystem;

fs::path normalize_disc_path_for_launch(const fs::path& p) {
    const PSXTovelV4::DiscPathResolution found = PSXTovelV4::resolve_disc_path(p);
    static std::mutex s_lock;  // the launcher examines discs on a thread of its own
    static std::string s_told; // start-up asks several times
    std::lock_guard lock(s_lock);
    if (found.cue_fallback && found.note != s_told) log_warn("%s", found.note.c_str());
    s_told = found.note;
    return found.mount_path;
}

fs::path resolve_persisted_disc_path(const fs::path& p, const fs::path& base) {
    return p.empty() ? p : normalize_disc_path_for_launch(PSXTovelV4::host_resolve(base, p));
}

// --- Titles with several discs ---

static std::string disc_name(const fs::path& disc) { return uppered(disc.stem().string()); }

static std::map<std::string, std::string> s_disc_serials;
static fs::path s_title_program;

void set_disc_serials(const std::vector<fs::path>& discs, const std::vector<std::string>& serials, const fs::path& program) {
    s_title_program = program.filename();
    s_disc_serials.clear();
    for (size_t i = 0; i < std::min(discs.size(), serials.size()); i++)
        if (!serials[i].empty()) s_disc_serials[disc_name(discs[i])] = serials[i];
}

std::string expected_serial_for_disc(const fs::path& disc, const std::string& expected_id) {
    if (s_disc_serials.empty()) return expected_id;
    const auto found = s_disc_serials.find(disc_name(disc));
    return found == s_disc_serials.end() ? "" : found->second;
}

static std::string serial_in_roster(const fs::path& disc) {
    const auto told = s_disc_serials.find(disc_name(disc));
    return told != s_disc_serials.end() ? uppered(told->second) : PSXTovelV4::identify_disc(disc).serial;
}

int roster_index_for_disc(const std::vector<fs::path>& roster, const fs::path& disc, int number) {
    for (size_t i = 0; i < roster.size() && !disc.empty(); i++)
        if (disc_name(roster[i]) == disc_name(disc)) return int(i);
    if (roster.size() < 2 || !can_be_reached(disc)) return -1;
    const std::string serial = PSXTovelV4::identify_disc(disc).serial;
    for (size_t i = 0; i < roster.size() && !serial.empty(); i++)
        if (serial_in_roster(roster[i]) == serial) return int(i);
    const auto stands_for = [&](int listed) {
        if (listed < 1 || size_t(listed) > roster.size()) return false;
        const fs::path& image = roster[size_t(listed) - 1];
        const bool is_other = !serial.empty() && s_disc_serials.contains(disc_name(image));
        return !is_other && !can_be_reached(image);
    };
    const int named = PSXTovelV4::disc_number_in_name(disc);
    return stands_for(named) ? named - 1 : stands_for(number) ? number - 1 : -1;
}

std::vector<fs::path> discs_at_hand(const std::vector<fs::path>& roster, const fs::path& disc, int index) {
    std::vector<fs::path> discs;
    for (int i = 0; i < int(roster.size()); i++) {
        fs::path image = i == index ? disc : normalize_disc_path_for_launch(roster[size_t(i)]);
        const bool is_missing = index >= 0 && !can_be_reached(image);
        const fs::path own = is_missing ? PSXTovelV4::find_other_disc(disc, index + 1, i + 1) : fs::path();
        discs.push_back(own.empty() ? image : own);
    }
    return discs;
}

PSXTovelV4::NetplayDiscExpect netplay_expect_for_disc(const PSXTovelV4::GameConfig& title, const fs::path& disc) {
    PSXTovelV4::NetplayDiscExpect expect = {title.require_cue, title.required_tracks, title.has_required_leadout_lba,
                                            title.required_leadout_lba, title.required_disc_fp};
    const size_t number = size_t(roster_index_for_disc(title.discs, disc));
    if (number < title.required_disc_fps.size() && !title.required_disc_fps[number].empty())
        expect.required_disc_fp = title.required_disc_fps[number];
    return expect;
}

fs::path resolve_selected_disc(const std::vector<fs::path>& roster, int number, const fs::path& current) {
    if (roster.size() < 2 || number < 1 || size_t(number) > roster.size()) return current;
    return discs_at_hand(roster, current, roster_index_for_disc(roster, current, number))[size_t(number) - 1];
}

// --- Checks ---

bool is_expected_disc(const PSXTovelV4::DiscIdentity& disc, const fs::path& p) {
    if (!disc.has_expected_serial || disc.serial_match) return true;
    if (!disc.serial.empty() || s_title_program.empty()) return false;
    const BootProgram program = find_boot_program(normalize_disc_path_for_launch(p), s_title_program);
    const std::string name = program.file.substr(program.file.find_last_of("/\\") + 1);
    return !program.disc.empty() && same_in_any_case(name, s_title_program.string());
}

DiscImageCheck validate_disc_image(const fs::path& p, const std::string& usual_id) {
    const std::string expected_id = expected_serial_for_disc(p, usual_id);
    const PSXTovelV4::DiscIdentity disc = PSXTovelV4::identify_disc(p, expected_id);
    DiscImageCheck check = {disc.opened, disc.iso_found, is_expected_disc(disc, p), disc.message, disc.cut};
    if (check.found && check.header_readable && !check.id_matches && check.message.empty()) {
        check.message = "The disc header is readable, but it does not contain the expected game ID " + uppered(expected_id) +
                        " in the early disc metadata.";
    }
    return check;
}

bool validate_disc_for_launch(const fs::path& p, const std::string& expected_id) {
    const DiscImageCheck check = validate_disc_image(p, expected_id);
    if (!check.found)
        launcher_warning("Disc Image Not Found", check.message + "\n\nSelected path:\n" + p.string());
    else if (!check.header_readable || !check.id_matches)
        launcher_warning("Disc Image Warning", check.message + "\n\nThis may be the wrong game or a corrupt image. The "
                                                               "runtime will try to run it anyway.");
    return check.found;
}

// --- The choice ---

static fs::path find_configured(const fs::path& configured, const char* argv0) {
    if (configured.empty()) return {};
    const fs::path beside_program = anchor_on_exe_dir(argv0, configured);
    return normalize_disc_path_for_launch(can_be_reached(beside_program) ? beside_program : configured);
}

static fs::path pick_disc(const std::string& expected_id) {
    const std::vector<std::string> images = {"*.cue", "*.bin", "*.img", "*.iso", "*.car", "*.chd"};
    const std::vector<FileFilter> filters = {{"PS1 Disc Images (*.cue;*.bin;*.img;*.iso;*.car;*.chd)", images},
                                             {"All Files (*.*)", {"*"}}};
    const std::string title = std::string("Select ") + g_title_name + " disc image (.cue / .bin / .img / .iso / .car / .chd)";
    fs::path picked;
    while (pick_runtime_file(title, filters, picked, "--disc")) {
        picked = normalize_disc_path_for_launch(picked);
        if (validate_disc_for_launch(picked, expected_id)) return picked;
    }
    return {};
}

fs::path wanted_disc(const fs::path& configured, const std::string& named, const char* argv0) {
    return named.empty() ? find_configured(configured, argv0) : normalize_disc_path_for_launch(named);
}

fs::path resolve_disc_for_runtime(const fs::path& configured, const std::string& cli_disc, const std::string& expected_id,
                                  const char* argv0) {
    const fs::path disc = wanted_disc(configured, cli_disc, argv0);
    const bool is_gone = !disc.empty() && !can_be_reached(disc);
    if (is_gone && cli_disc.empty())
        launcher_warning("Disc Image Not Found",
                         std::string(g_title_name) + " has a disc that isn't there any more:\n\n" + disc.string());
    else if (!disc.empty() && validate_disc_for_launch(disc, expected_id))
        return disc;
    return cli_disc.empty() ? pick_disc(expected_id) : fs::path();
}

// --- The drive ---

bool mount_disc(const fs::path& disc) {
    cdrom_init(disc.c_str());
    if (cdrom_has_disc()) return true;
    const PSXTovelV4::DiscPathResolution resolved = PSXTovelV4::resolve_disc_path(disc);
    std::string text =
        std::string("The disc image was found") + (validate_disc_image(disc, "").header_readable ? " and verified" : "") +
        ", but the CD-ROM drive could not mount it, so the game would boot with an empty drive.\n\nSelected:\n" + disc.string();
    if (resolved.mount_path != disc) text += "\nMounted as:\n" + resolved.mount_path.string();
    if (!resolved.note.empty()) text += "\n\n" + resolved.note;
    text += "\n\nIf this is a .cue, check that every FILE line it names exists next to it; "
            "selecting the .bin directly also works.";
    launcher_warning("Disc Could Not Be Mounted", text);
    return false;
}
