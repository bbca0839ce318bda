#include "common/crc32.h"
#include "platform/files.h"
#include "platform/threads.h"
#include "runtime/include/console.h"
#include "runtime/overlay/manifest.h"
#include "translator/captures.h"
#include "translator/library.h"
#include "translator/text.h"
#include "translator/workshop.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// Number of instructions per library, which take a few seconds to compile. The game uses each library as soon as it is
// finished.
enum : u32 { LIBRARY_SIZE = 1536 };
// The name of the file that lists the finished libraries, and the capture files that are fully processed.
constexpr char DONE[] = "/captures.done";
using Names = std::set<std::string>;

// --- Existing libraries ---

class KnownFunctions {
public:
    Names libraries; // the undamaged libraries in the folder

    explicit KnownFunctions(const std::string& folder) {
        std::error_code unreadable;
        for (const fs::directory_entry& file : fs::directory_iterator(folder, unreadable)) {
            Manifest manifest;
            std::string error;
            if (file.path().extension() != ".so" || !parse_manifest(manifest_path(file.path().string()), manifest) ||
                !fits_manifest(file.path().string(), manifest, error))
                continue;
            libraries.insert(file.path().filename().string());
            for (const ManifestFunction& function : manifest.functions) functions_.emplace(function.entry, function);
        }
    }
    // Returns true if a library has this function, made from the same code as the image's.
    bool has(const Image& image, u32 entry) const {
        auto [first, last] = functions_.equal_range(entry);
        return std::any_of(first, last, [&](auto& known) { return is_in(image, known.second); });
    }
    void add(const Image& image, const Routine& routine) {
        const std::vector<PsxCodeRange> ranges = ranges_of(routine);
        ManifestFunction function = {routine.entry, hash_of(image, ranges.data(), (u32)ranges.size()), (u32)ranges.size(), {}};
        std::copy(ranges.begin(), ranges.end(), function.ranges);
        functions_.emplace(routine.entry, function);
    }

private:
    static bool is_in(const Image& image, const ManifestFunction& function) {
        for (u32 i = 0; i < function.range_count; i++) {
            const PsxCodeRange& range = function.ranges[i];
            if (!image.region_of(range.start) || !image.region_of(range.start + range.length - 1)) return false;
        }
        return hash_of(image, function.ranges, function.range_count) == function.crc;
    }
    std::multimap<u32, ManifestFunction> functions_;
};

// --- Choosing functions ---

// Returns the functions that ran, followed by those that they call, which are likely to run soon.
std::vector<const Routine*> choose(const Image& image, const std::vector<Routine>& routines) {
    const std::set<u32> executed(image.executed.begin(), image.executed.end());
    std::map<u32, const Routine*> at; // routines by the start addresses of their blocks
    for (const Routine& routine : routines)
        for (const Block& block : routine.blocks) at[block.start] = &routine;
    std::vector<const Routine*> chosen;
    std::set<const Routine*> seen;
    auto add = [&](const Routine* routine) {
        if (seen.insert(routine).second) chosen.push_back(routine);
    };
    for (const Routine& routine : routines)
        for (const Block& block : routine.blocks)
            if (block.count && executed.count(block.start)) add(&routine);
    for (size_t i = 0, run = chosen.size(); i < run; i++)
        for (const Block& block : chosen[i]->blocks)
            if (block.end == End::CALL && at.count(block.target)) add(at[block.target]);
    return chosen;
}

bool fits(const Routine& routine) {
    const size_t ranges = ranges_of(routine).size();
    return ranges && ranges <= MANIFEST_RANGES;
}

u32 size_of(const Routine& routine) {
    u32 size = 0;
    for (const Block& block : routine.blocks) size += block.count;
    return size;
}

struct Job {
    u32 region;
    LibrarySource source;
};

struct Tally {
    std::atomic<u32> ok = 0, failed = 0, skipped = 0;
    Names made;
};

void plan(const Image& image, KnownFunctions& known, std::vector<Job>& jobs, Tally& tally) {
    const std::vector<Routine> routines = discover(image);
    std::vector<const Routine*> batch;
    u32 size = 0;
    auto finish = [&] {
        if (!batch.empty()) jobs.push_back({physical_address(image.regions[0].start), write_library(image, batch)});
        batch.clear();
        size = 0;
    };
    for (const Routine* routine : choose(image, routines)) {
        if (!fits(*routine) || known.has(image, routine->entry)) {
            tally.skipped++;
            continue;
        }
        known.add(image, *routine);
        batch.push_back(routine);
        size += size_of(*routine);
        if (size >= LIBRARY_SIZE) finish();
    }
    finish();
}

// --- Compiling ---

std::mutex s_lock; // protects the output, and Tally::made

void make(const Job& job, Workshop& workshop, const std::string& folder, Tally& tally) {
    const std::string& manifest = job.source.manifest;
    const std::string name = format("%08X_%08X", job.region, crc32_compute(manifest.data(), manifest.size()));
    std::string error;
    const bool is_made = workshop.make(name, {{name + ".c", job.source.code}}, manifest, 1, error);
    (is_made ? tally.ok : tally.failed)++;
    std::lock_guard lock(s_lock);
    if (!is_made) {
        fprintf(stderr, "translate: %s: %s\n", name.c_str(), error.c_str());
        return;
    }
    tally.made.insert(name + ".so");
    printf("PSX_SHARD_PUBLISHED %s/%s.so\n", folder.c_str(), name.c_str());
}

// --- Capture files ---

// Returns the captures that aren't done yet. The newest come first, because the game is running their code right now. The game
// may delete old captures in the meantime.
std::vector<fs::path> find_captures(const std::string& captures, const Names& done) {
    std::vector<std::pair<fs::file_time_type, fs::path>> found;
    std::vector<fs::path> files;
    std::error_code error;
    for (const fs::directory_entry& file : fs::directory_iterator(captures + ".d", error))
        if (file.path().extension() == ".json" && !done.contains(file.path().filename().string()))
            found.emplace_back(fs::last_write_time(file.path(), error), file.path());
    std::sort(found.rbegin(), found.rend());
    for (const auto& [time, path] : found) files.push_back(path);
    if (files.empty() && !fs::exists(captures + ".d", error) && file_exists(captures)) files.push_back(captures);
    return files;
}

// Returns the captures that are fully processed. If libraries have since gone missing or been damaged, perhaps by a power cut,
// returns an empty set, so that each capture is processed again.
Names read_done(const std::string& folder, const Names& libraries) {
    std::string text;
    read_text_file(folder + DONE, text, 1 << 24);
    Names done, its_libraries;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) (line.ends_with(".so") ? its_libraries : done).insert(line);
    return its_libraries == libraries ? done : Names();
}

void write_done(const std::string& folder, const Names& libraries, const Names& done) {
    std::string text;
    for (const Names* names : {&libraries, &done})
        for (const std::string& name : *names) text += name + "\n";
    write_file_fast(folder + DONE, text.data(), text.size());
}

} // namespace

int compile_captures(const std::string& captures, const std::string& folder, const std::string& compiler, u32 threads) {
    std::error_code failed;
    fs::create_directories(folder, failed);
    std::string error;
    setvbuf(stdout, nullptr, _IOLBF, 0);
    Tally tally;
    KnownFunctions known(folder);
    Names done = read_done(folder, known.libraries);
    Workshop workshop(folder, compiler);
    for (const fs::path& file : find_captures(captures, done)) {
        std::vector<Image> images;
        std::vector<Job> jobs;
        if (read_captures(file.string(), images, error)) {
            for (const Image& image : images) plan(image, known, jobs, tally);
        } else {
            fprintf(stderr, "translate: %s\n", error.c_str());
        }
        const u32 failed_before = tally.failed;
        share_work(jobs.size(), threads, [&](size_t i) { make(jobs[i], workshop, folder, tally); });
        known.libraries.merge(tally.made);
        if (tally.failed != failed_before) continue; // the next run tries this capture again
        done.insert(file.filename().string());
        write_done(folder, known.libraries, done);
    }
    printf("PSX_SHARD_RESULT ok=%u failed=%u skipped=%u\n", tally.ok.load(), tally.failed.load(), tally.skipped.load());
    return tally.failed ? 1 : 0;
}
