#include "runtime/host/regional.h"

#include "common/log.h"
#include "common/text.h"
#include "common/toml_text.h"
#include "platform/files.h"
#include "platform/process.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "runtime/host/file_hash.h"
#include "runtime/host/host_paths.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/core.h>
#include <stdexcept>
#include <vector>

namespace fs = std::filesystem;

namespace PSXTovelV4::regional {

namespace {

constexpr char CATALOG[] = "regional-launch.toml", SELECTION[] = "europe-selection.toml";
constexpr u64 LONGEST_FILE = 1 << 20;

struct Profile {
    std::string id;     // the disc's serial
    std::string sha256; // of its data file, lower-case digits
    i64 size;
    fs::path backend;
};

std::vector<Profile> profiles;
fs::path self, root; // this program; the folder with the catalog
bool disc_selection_locked;
std::vector<std::string> launch_flags; // for another region's program
const Profile* pending;
fs::path pending_disc;
std::string s_selected_disc;

// --- The catalog ---

bool is_same_file(const fs::path& a, const fs::path& b) {
    std::error_code error;
    return a == b || fs::equivalent(a, b, error);
}

fs::path backend_path(const std::string& name) {
    if (name.empty() || fs::path(name).is_absolute())
        throw std::runtime_error("Profile backend must be relative");
    const fs::path path = fs::weakly_canonical(root / name), inside = path.lexically_relative(root);
    if (inside.empty() || *inside.begin() == "..")
        throw std::runtime_error("Profile backend escapes package");
    return path;
}

void add_profile(const toml::value& row) {
    Profile profile = {toml::find<std::string>(row, "id"), toml::find<std::string>(row, "sha256"),
                       toml::find<i64>(row, "size"), backend_path(toml::find<std::string>(row, "backend"))};
    if (profile.id.empty() || profile.sha256.size() != 64 || profile.size <= 0)
        throw std::runtime_error("Invalid regional identity");
    for (const Profile& other : profiles)
        if (other.id == profile.id || is_same_file(other.backend, profile.backend))
            throw std::runtime_error("Duplicate regional profile");
    profiles.push_back(std::move(profile));
}

fs::path find_catalog() {
    constexpr int FOLDERS = 4;
    fs::path folder = self.parent_path();
    for (int i = 0; i < FOLDERS && !folder.empty(); i++, folder = folder.parent_path())
        if (file_exists(folder / CATALOG)) return folder;
    return {};
}

void load() {
    profiles.clear();
    self = fs::weakly_canonical(program_path());
    const fs::path folder = find_catalog();
    if (folder.empty()) return;
    root = fs::weakly_canonical(folder);
    std::string text, error;
    if (read_text_file(root / CATALOG, text, LONGEST_FILE, &error) != FileRead::ok)
        throw std::runtime_error(error);
    const toml::value catalog = parse_toml(text, CATALOG);
    disc_selection_locked = catalog.contains("disc_selection_locked") &&
                            catalog.at("disc_selection_locked").is_boolean() &&
                            catalog.at("disc_selection_locked").as_boolean();
    for (const toml::value& row : toml::find<toml::array>(catalog, "profile")) add_profile(row);
    const auto is_self = [](const Profile& profile) { return is_same_file(profile.backend, self); };
    if (std::none_of(profiles.begin(), profiles.end(), is_self))
        throw std::runtime_error("Executable not declared in regional catalog");
}

// --- The last disc ---

void remember(const Profile& profile, const fs::path& disc) {
    const auto text = [](const std::string& value) { return toml::format(toml::value(value)); };
    if (!is_utf8(disc)) throw std::runtime_error("Cannot save regional selection");
    const std::string lines = fmt::format("profile = {}\ndisc = {}\n", text(profile.id), text(disc));
    if (!write_file_atomic(root / SELECTION, lines.data(), lines.size()))
        throw std::runtime_error("Cannot save regional selection");
}

std::string remembered_disc() {
    std::string text;
    const FileRead result = read_text_file(root / SELECTION, text, LONGEST_FILE);
    if (result == FileRead::missing) return "";
    try {
        if (result == FileRead::ok) return toml::find<std::string>(parse_toml(text, SELECTION), "disc");
    } catch (const std::exception&) {
    }
    log_plain_error("Ignoring unreadable European selection record");
    return "";
}

// --- Whose disc is it ---

std::string data_digest(const fs::path& file) {
    u8 digest[32];
    return psx_sha256_file(file, digest) == FILE_HASH_OK ? hex_text(digest) : "";
}

const Profile* identify(const fs::path& disc) {
    const DiscIdentity identity = identify_disc(disc);
    if (!identity.opened || identity.serial.empty()) return nullptr;
    const fs::path data = resolve_disc_path(disc).data_path;
    for (const Profile& profile : profiles)
        if (profile.id == identity.serial && profile.size == ::file_size(data) &&
            data_digest(data) == profile.sha256 && file_exists(profile.backend))
            return &profile;
    return nullptr;
}

fs::path full_path(const fs::path& disc) { return fs::absolute(disc).lexically_normal(); }

// Takes this program's place, so that whoever waits for it waits for the game.
int spawn(const Profile& profile, const fs::path& disc) {
    std::vector<std::string> arguments = {profile.backend};
    arguments.insert(arguments.end(), launch_flags.begin(), launch_flags.end());
    arguments.insert(arguments.end(), {"--disc", disc});
    if (find_program(profile.backend).empty()) return EXIT_FAILURE;
    remember(profile, disc);
    log_error("%s couldn't be started: %s", profile.backend.c_str(), process_become(arguments, "").c_str());
    return EXIT_FAILURE;
}

// --- Start-up ---

struct Wishes {
    std::string disc;
    bool disc_given = false, probe = false, select_only = false, exec_probe = false, route_probe = false;
};

Wishes read_wishes(int argc, char** argv) {
    Wishes wishes;
    launch_flags.clear();
    for (int i = 1; i < argc; i++) {
        const std::string argument = argv[i];
        const bool has_next = i + 1 < argc;
        if (argument == "--disc" && has_next) {
            wishes.disc = argv[++i];
            wishes.disc_given = true;
        } else if (argument == "--game" && has_next) {
            i++;
        } else if (argument == "--regional-probe") {
            wishes.probe = true;
        } else if (argument == "--regional-select-only") {
            wishes.select_only = true;
        } else if (argument == "--regional-ui-route-probe") {
            wishes.route_probe = wishes.exec_probe = true;
            launch_flags.push_back("--regional-exec-probe");
        } else {
            wishes.exec_probe |= argument == "--regional-exec-probe";
            launch_flags.push_back(argument);
        }
    }
    return wishes;
}

int tell(const Profile& profile) {
    printf("regional profile=%s backend=%s\n", profile.id.c_str(), profile.backend.filename().c_str());
    return EXIT_SUCCESS;
}

int go_on_here(const Profile& profile, const fs::path& disc, bool exec_probe) {
    if (exec_probe) {
        printf("regional entered=%s\n", profile.id.c_str());
        return EXIT_SUCCESS;
    }
    s_selected_disc = disc;
    remember(profile, disc);
    return START_HERE;
}

int decide(const Wishes& wishes) {
    const std::string wanted = wishes.disc_given ? wishes.disc : remembered_disc();
    const bool only_asks = wishes.select_only || wishes.probe;
    if (wanted.empty()) return only_asks ? EXIT_FAILURE : START_HERE;
    const fs::path disc = full_path(wanted);
    const Profile* profile = identify(disc);
    if (!profile) {
        log_plain_error("Unsupported European disc or missing backend");
        return only_asks || wishes.disc_given ? EXIT_FAILURE : START_HERE;
    }
    if (wishes.select_only) remember(*profile, disc);
    if (only_asks) return tell(*profile);
    if (is_same_file(profile->backend, self)) return go_on_here(*profile, disc, wishes.exec_probe);
    if (wishes.route_probe) return picked(disc) == 1 ? handoff() : EXIT_FAILURE;
    return spawn(*profile, disc);
}

} // namespace

int startup(int argc, char** argv) {
    try {
        load();
        return profiles.empty() ? START_HERE : decide(read_wishes(argc, argv));
    } catch (const std::exception& error) {
        log_plain_error("regional launcher: %s", error.what());
        return EXIT_FAILURE;
    }
}

// --- The launcher ---

int picked(const fs::path& disc) {
    if (profiles.empty()) return 0;
    try {
        const fs::path path = full_path(disc);
        const Profile* profile = identify(path);
        if (!profile) return 0;
        if (is_same_file(profile->backend, self)) {
            remember(*profile, path);
            return 0;
        }
        pending = profile;
        pending_disc = path;
        return 1;
    } catch (const std::exception& error) {
        log_plain_error("regional selection: %s", error.what());
        return -1;
    }
}

int handoff() {
    if (!pending) return EXIT_FAILURE;
    try {
        return spawn(*pending, pending_disc);
    } catch (const std::exception& error) {
        log_plain_error("regional handoff: %s", error.what());
        return EXIT_FAILURE;
    }
}

const std::string& selected_disc() { return s_selected_disc; }
bool disc_selection_is_locked() { return disc_selection_locked; }
fs::path title_file() { return profiles.empty() ? fs::path() : self.parent_path() / "game.toml"; }
std::string artwork_folder() {
    std::error_code error;
    const fs::path folder = root / "artwork";
    return !profiles.empty() && fs::is_directory(folder, error) ? folder.string() : "";
}

} // namespace PSXTovelV4::regional
