#include "runtime/host/program/regional.h"

#include "common/file_hash.h"
#include "common/log.h"
#include "common/text.h"
#include "common/toml_text.h"
#include "config/host_paths.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/process.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "runtime/host/start_args.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/core.h>
#include <stdexcept>
#include <vector>

namespace fs = std::filesystem;

namespace PSXTovelV4::regional {

namespace {

constexpr char CATALOG[] = "regional-launch.toml", SELECTION[] = "europe-selection.toml";
constexpr char PACKAGE[] = "PSXTOVEL_PACKAGE"; // environment variable with the catalog's folder
constexpr u64 LONGEST_FILE = 1 << 20;

struct Profile {
    std::string id;     // the disc's serial
    std::string sha256; // hash of its data file, in lower-case digits
    i64 size;
    fs::path backend;
};

std::vector<Profile> s_profiles;
fs::path s_self, s_root; // path of this program, and the folder with the catalog
bool s_disc_selection_locked;
std::vector<std::string> s_launch_flags; // options for the program of another region
const Profile* s_pending;
fs::path s_pending_disc;
std::string s_selected_disc;

// --- The catalog ---

bool is_same_file(const fs::path& a, const fs::path& b) {
    std::error_code error;
    return a == b || fs::equivalent(a, b, error);
}

fs::path backend_path(const std::string& name) {
    if (name.empty() || fs::path(name).is_absolute()) throw std::runtime_error("Profile backend must be relative");
    const fs::path path = fs::weakly_canonical(s_root / name), inside = path.lexically_relative(s_root);
    if (inside.empty() || *inside.begin() == "..") throw std::runtime_error("Profile backend escapes package");
    return path;
}

void add_profile(const toml::value& row) {
    Profile profile = {toml::find<std::string>(row, "id"), toml::find<std::string>(row, "sha256"), toml::find<i64>(row, "size"),
                       backend_path(toml::find<std::string>(row, "backend"))};
    if (profile.id.empty() || profile.sha256.size() != 64 || profile.size <= 0)
        throw std::runtime_error("Invalid regional identity");
    for (const Profile& other : s_profiles)
        if (other.id == profile.id || is_same_file(other.backend, profile.backend))
            throw std::runtime_error("Duplicate regional profile");
    s_profiles.push_back(std::move(profile));
}

// Returns the folder with the catalog. Doesn't search the folders above, where the file could be anyone's. A program in another
// folder gets the path from the program that starts it.
fs::path find_catalog() {
    const fs::path own = s_self.parent_path();
    return file_exists(own / CATALOG) ? own : fs::path(env_text(PACKAGE));
}

void load() {
    s_profiles.clear();
    s_self = fs::weakly_canonical(program_path());
    const fs::path folder = find_catalog();
    if (folder.empty()) return;
    s_root = fs::weakly_canonical(folder);
    std::string text, error;
    if (read_text_file(s_root / CATALOG, text, LONGEST_FILE, &error) != FileRead::ok) throw std::runtime_error(error);
    const toml::value catalog = parse_toml(text, CATALOG);
    s_disc_selection_locked = catalog.contains("disc_selection_locked") && catalog.at("disc_selection_locked").is_boolean() &&
                              catalog.at("disc_selection_locked").as_boolean();
    for (const toml::value& row : catalog.at("profile").as_array()) add_profile(row);
    const auto is_self = [](const Profile& profile) { return is_same_file(profile.backend, s_self); };
    if (std::none_of(s_profiles.begin(), s_profiles.end(), is_self))
        throw std::runtime_error("Executable not declared in regional catalog");
}

// --- The last disc ---

void remember(const Profile& profile, const fs::path& disc) {
    const auto text = [](const std::string& value) { return toml::format(toml::value(value)); };
    if (!is_utf8(disc)) throw std::runtime_error("Cannot save regional selection");
    const std::string lines = fmt::format("profile = {}\ndisc = {}\n", text(profile.id), text(disc));
    if (!write_file_atomic(s_root / SELECTION, lines.data(), lines.size()))
        throw std::runtime_error("Cannot save regional selection");
}

std::string remembered_disc() {
    std::string text;
    const FileRead result = read_text_file(s_root / SELECTION, text, LONGEST_FILE);
    if (result == FileRead::missing) return "";
    try {
        if (result == FileRead::ok) return toml::find<std::string>(parse_toml(text, SELECTION), "disc");
    } catch (const std::exception&) {
    }
    log_plain_error("Ignoring unreadable European selection record");
    return "";
}

// --- Which program a disc belongs to ---

// Returns the file's hash. The last hash is remembered, because the launcher asks again about the disc that the program started
// with, and reading a whole disc takes a while.
std::string data_digest(const fs::path& file) {
    static fs::path s_file;
    static fs::file_time_type s_time;
    static std::string s_digest;
    std::error_code error;
    const fs::file_time_type time = fs::last_write_time(file, error);
    if (error || file != s_file || time != s_time) {
        u8 digest[32];
        s_digest = psx_sha256_file(file, digest) == FILE_HASH_OK ? hex_text(digest) : "";
        s_file = file;
        s_time = time;
    }
    return s_digest;
}

const Profile* identify(const fs::path& disc) {
    const DiscIdentity identity = identify_disc(disc);
    if (!identity.opened || identity.serial.empty()) return nullptr;
    const fs::path data = resolve_disc_path(disc).data_path;
    for (const Profile& profile : s_profiles)
        if (profile.id == identity.serial && profile.size == ::file_size(data) && data_digest(data) == profile.sha256 &&
            file_exists(profile.backend))
            return &profile;
    return nullptr;
}

fs::path full_path(const fs::path& disc) { return fs::absolute(disc).lexically_normal(); }

// Starts the program for another edition. That replaces this process, so that a caller that waits for this process waits for
// the game. Only returns on failure.
int spawn(const Profile& profile, const fs::path& disc) {
    std::vector<std::string> arguments = {profile.backend};
    arguments.insert(arguments.end(), s_launch_flags.begin(), s_launch_flags.end());
    arguments.insert(arguments.end(), {"--disc", disc});
    if (find_program(profile.backend).empty()) return EXIT_FAILURE;
    remember(profile, disc);
    setenv(PACKAGE, s_root.c_str(), 1);
    log_error("can't start %s: %s", profile.backend.c_str(), process_become(arguments, "").c_str());
    return EXIT_FAILURE;
}

// --- Start-up ---

struct Wishes {
    std::string disc;
    bool disc_given = false, probe = false, select_only = false, exec_probe = false, route_probe = false;
};

Wishes read_wishes(int argc, char** argv) {
    Wishes wishes;
    s_launch_flags.clear();
    for (int i = 1; i < argc; i++) {
        const std::string argument = argv[i];
        const bool has_next = i + 1 < argc;
        if (argument == "--disc" && has_next) {
            wishes.disc = take_path(argc, argv, ++i);
            wishes.disc_given = true;
        } else if (argument == "--game" && has_next) {
            take_path(argc, argv, ++i);
        } else if (argument == "--regional-probe") {
            wishes.probe = true;
        } else if (argument == "--regional-select-only") {
            wishes.select_only = true;
        } else if (argument == "--regional-ui-route-probe") {
            wishes.route_probe = wishes.exec_probe = true;
            s_launch_flags.push_back("--regional-exec-probe");
        } else {
            wishes.exec_probe |= argument == "--regional-exec-probe";
            s_launch_flags.push_back(argument);
        }
    }
    return wishes;
}

int print_profile(const Profile& profile) {
    printf("regional profile=%s backend=%s\n", profile.id.c_str(), profile.backend.filename().c_str());
    return EXIT_SUCCESS;
}

int continue_here(const Profile& profile, const fs::path& disc, bool exec_probe) {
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
    if (only_asks) return print_profile(*profile);
    if (is_same_file(profile->backend, s_self)) return continue_here(*profile, disc, wishes.exec_probe);
    if (wishes.route_probe) return picked(disc) == 1 ? handoff() : EXIT_FAILURE;
    return spawn(*profile, disc);
}

} // namespace

int startup(int argc, char** argv) {
    try {
        load();
        return s_profiles.empty() ? START_HERE : decide(read_wishes(argc, argv));
    } catch (const std::exception& error) {
        log_plain_error("regional launcher: %s", error.what());
        return EXIT_FAILURE;
    }
}

// --- The launcher ---

int picked(const fs::path& disc) {
    if (s_profiles.empty()) return 0;
    try {
        const fs::path path = full_path(disc);
        const Profile* profile = identify(path);
        if (!profile) return 0;
        if (is_same_file(profile->backend, s_self)) {
            remember(*profile, path);
            return 0;
        }
        s_pending = profile;
        s_pending_disc = path;
        return 1;
    } catch (const std::exception& error) {
        log_plain_error("regional selection: %s", error.what());
        return -1;
    }
}

int handoff() {
    if (!s_pending) return EXIT_FAILURE;
    try {
        return spawn(*s_pending, s_pending_disc);
    } catch (const std::exception& error) {
        log_plain_error("regional handoff: %s", error.what());
        return EXIT_FAILURE;
    }
}

const std::string& selected_disc() { return s_selected_disc; }
bool disc_selection_is_locked() { return s_disc_selection_locked; }
fs::path title_file() { return s_profiles.empty() ? fs::path() : s_self.parent_path() / "game.toml"; }
std::string artwork_folder() {
    std::error_code error;
    const fs::path folder = s_root / "artwork";
    return !s_profiles.empty() && fs::is_directory(folder, error) ? folder.string() : "";
}

} // namespace PSXTovelV4::regional
