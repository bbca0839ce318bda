// Makes a disc from the player's own disc and a delta file. An external program decodes the delta, and the result is cached.
#include "common/log.h"
#include "common/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/process.h"
#include "runtime/disc/cue_sheet.h"
#include "runtime/disc/disc_path.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <unistd.h>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

// Returns the path of xdelta3. The environment variable comes first, then the program's own copy beside the mods folder,
// then that of the system.
static fs::path find_decoder() {
    const char* named = env_text("PSXTOVEL_XDELTA3");
    if (*named) return named;
    const fs::path own = mods().catalog().root.parent_path() / "xdelta3";
    const fs::path systems = "/usr/bin/xdelta3";
    return file_exists(own) || !file_exists(systems) ? own : systems;
}

static bool decode(const ModResolution::DerivedDisc& disc, const fs::path& output, std::string* error) {
    const fs::path decoder = find_decoder();
    if (!file_exists(decoder))
        return set_error(error, disc.package + ": this mod needs the trusted xdelta3 decoder, but it is missing: " +
                                    decoder.string() + ". Install the package xdelta3.");
    const fs::path source = resolve_disc_path(mods().measured_disc).data_path;
    log_info("building derived disc for %s...", disc.package.c_str());
    ProcessStart start;
    start.arguments = {fs::absolute(decoder), "-f", "-n", "-d", "-s", source, disc.patch, output};
    start.output = start.errors = ProcessOutput::discarded;
    constexpr u64 LONGEST_DISC = u64{100 * 60 * 75} * RAW_SECTOR_SIZE;
    // The size is limited because a patch of a few bytes could produce a file of any size.
    start.largest_file = std::min(disc.output_size, LONGEST_DISC);
    Process process;
    std::string why;
    if (!process.start(start, &why))
        return set_error(error, disc.package + ": cannot start trusted xdelta3 decoder (" + why + ")");
    while (!process.wait(100))
        if (!preparation_continues(-1, "Building the changed disc", error)) return false;
    if (process.exit_code() == 128 + SIGXFSZ)
        return set_error(error, disc.package + ": derived disc has the wrong output size");
    if (process.exit_code() != 0)
        return set_error(error, disc.package + ": trusted xdelta3 decoder failed with exit code " +
                                    std::to_string(process.exit_code()) + ". The mod may be for another image of the disc.");
    return true;
}

static bool build(const ModResolution::DerivedDisc& disc, const fs::path& output, std::string* error) {
    if (!decode(disc, output, error)) return false;
    if (file_size(output.string()) != i64(disc.output_size))
        return set_error(error, disc.package + ": derived disc has the wrong output size");
    std::string digest;
    if (!sha256_file(output, digest, error)) return false;
    return digest == disc.output_sha256 || set_error(error, disc.package + ": derived disc checksum failed");
}

static fs::path cache_folder() { return mods().catalog().root / "cache"; }

void remove_unfinished_discs() {
    const fs::path cache = cache_folder();
    std::error_code problem;
    for (fs::directory_iterator at(cache, problem), end; !problem && at != end; at.increment(problem)) {
        const std::string name = at->path().filename();
        int process = 0, length = 0;
        sscanf(name.c_str(), "%*64[0-9a-f].tmp.%d%n", &process, &length);
        const bool is_unfinished = length && length == int(name.size());
        if (is_unfinished && kill(process, 0) != 0 && errno == ESRCH) unlink(at->path().c_str());
    }
}

// Removes old images, each of which is as large as a disc. The newest ones stay, so that switching
// between two mods takes no time.
static void remove_old_images(const fs::path& cache) {
    constexpr size_t KEPT = 2, NAME = 64; // NAME is the length of a digest
    std::vector<std::pair<fs::file_time_type, fs::path>> images;
    std::error_code problem;
    for (fs::directory_iterator at(cache, problem), end; !problem && at != end; at.increment(problem))
        if (at->path().extension() == ".bin" && at->path().stem().string().size() == NAME)
            images.emplace_back(fs::last_write_time(at->path(), problem), at->path());
    std::ranges::sort(images, std::greater());
    for (size_t i = KEPT; i < images.size(); i++) {
        fs::remove(images[i].second, problem);
        for (const char* beside : {".cue", ".music"}) fs::remove(images[i].second.replace_extension(beside), problem);
    }
}

bool materialize_derived_disc(const ModResolution& plan, fs::path& result, std::string* error) {
    result.clear();
    if (plan.derived_discs.empty()) return true;
    const ModResolution::DerivedDisc& disc = plan.derived_discs[0];
    // A compressed image is refused even if the derived disc is cached, because that disc takes its music from the image.
    if (path_has_extension_ci(resolve_disc_path(mods().measured_disc).data_path, ".chd"))
        return set_error(error, disc.package + ": this mod changes the whole disc, which can't be done with a "
                                               "compressed image (.chd). Choose the disc's .cue or .bin.");
    std::string digest;
    if (!sha256_file(disc.patch, digest, error)) return false;
    if (digest != disc.patch_sha256) return set_error(error, disc.package + ": derived-disc patch checksum failed");

    const std::string name = sha256_text(mods().disc_sha256 + disc.patch_sha256 + disc.output_sha256);
    const fs::path cache = cache_folder(), image = cache / (name + ".bin");
    if (file_size(image.string()) != i64(disc.output_size)) {
        std::error_code problem, ignored;
        fs::create_directories(cache, problem);
        if (problem) return set_error(error, "cannot create derived-disc cache: " + problem.message());
        const fs::path output = cache / (name + ".tmp." + std::to_string(getpid()));
        const bool built = build(disc, output, error);
        if (built) fs::rename(output, image, problem);
        if (!built || problem) fs::remove(output, ignored);
        if (!built) return false;
        if (problem) return set_error(error, "cannot publish derived-disc cache: " + problem.message());
        log_info("cached derived disc %s", image.c_str());
        remove_old_images(cache);
    }
    std::error_code ignored;
    // Marks the image as the newest one, because remove_old_images() keeps the newest images.
    fs::last_write_time(image, fs::file_time_type::clock::now(), ignored);
    result = image;
    return add_stock_tracks(result, error);
}

} // namespace PSXTovelV4
