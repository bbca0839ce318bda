#include "common/crc32.h"
#include "platform/files.h"
#include "platform/threads.h"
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

namespace fs = std::filesystem;

namespace {

// Instructions in a library: some seconds of a compiler's time. The game goes on with each as soon as it is there.
enum : u32 { LIBRARY_SIZE = 1536 };
constexpr char DONE[] = "/captures.done"; // names of the capture files that nothing is left to make of

// --- What there is already ---

class KnownFunctions {
public:
    bool misses_some = false; // whose library is gone or damaged, after a power cut perhaps

    explicit KnownFunctions(const std::string& folder) {
        std::error_code unreadable;
        for (const fs::directory_entry& file : fs::directory_iterator(folder, unreadable)) {
            Manifest manifest;
            if (file.path().extension() != ".ranges" || !parse_manifest(file.path().string(), manifest)) continue;
            std::string error;
            if (fits_manifest(fs::path(file.path()).replace_extension(".so"), manifest, error))
                for (const ManifestFunction& function : manifest.functions) functions_.emplace(function.entry, function);
            else
                misses_some = true;
        }
    }
    // Whether one of them was made from the code that the image holds.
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

// --- What is worth making ---

// Functions that were run, and behind them those that they call: soon their turn will come.
std::vector<const Routine*> choose(const Image& image, const std::vector<Routine>& routines) {
    const std::set<u32> executed(image.executed.begin(), image.executed.end());
    std::map<u32, const Routine*> at; // its blocks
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
};

void plan(const Image& image, KnownFunctions& known, std::vector<Job>& jobs, Tally& tally) {
    const std::vector<Routine> routines = discover(image);
    std::vector<const Routine*> batch;
    u32 size = 0;
    auto finish = [&] {
        if (!batch.empty()) jobs.push_back({image.regions[0].start & 0x1FFFFFFF, write_library(image, batch)});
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

// --- Making it ---

std::mutex s_output;

void make(const Job& job, Workshop& workshop, const std::string& folder, Tally& tally) {
    const std::string& manifest = job.source.manifest;
    const std::string name = format("%08X_%08X", job.region, crc32_compute(manifest.data(), manifest.size()));
    std::string error;
    const bool is_made = workshop.make(name, {{name + ".c", job.source.code}}, manifest, 1, error);
    (is_made ? tally.ok : tally.failed)++;
    std::lock_guard lock(s_output);
    if (is_made)
        printf("PSX_SHARD_PUBLISHED %s/%s.so\n", folder.c_str(), name.c_str());
    else
        fprintf(stderr, "translate: %s: %s\n", name.c_str(), error.c_str());
}

// --- Capture files ---

// The newest first: the game is just running that code, and may remove old captures meanwhile.
std::vector<fs::path> find_captures(const std::string& captures, const std::string& done) {
    std::vector<std::pair<fs::file_time_type, fs::path>> found;
    std::vector<fs::path> files;
    std::error_code error;
    for (const fs::directory_entry& file : fs::directory_iterator(captures + ".d", error))
        if (file.path().extension() == ".json" && done.find(file.path().filename().string() + "\n") == done.npos)
            found.emplace_back(fs::last_write_time(file.path(), error), file.path());
    std::sort(found.rbegin(), found.rend());
    for (const auto& [time, path] : found) files.push_back(path);
    if (files.empty() && !fs::exists(captures + ".d", error) && file_exists(captures)) files.push_back(captures);
    return files;
}

} // namespace

int compile_captures(const std::string& captures, const std::string& folder, const std::string& compiler, u32 threads) {
    std::error_code failed;
    fs::create_directories(folder, failed);
    std::string done, error;
    read_text_file(folder + DONE, done, 1 << 24);
    setvbuf(stdout, nullptr, _IOLBF, 0);
    Tally tally;
    KnownFunctions known(folder);
    if (known.misses_some) done.clear();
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
        if (tally.failed != failed_before) continue; // the next run tries again
        done += file.filename().string() + "\n";
        write_file_fast(folder + DONE, done.data(), done.size());
    }
    printf("PSX_SHARD_RESULT ok=%u failed=%u skipped=%u\n", tally.ok.load(), tally.failed.load(), tally.skipped.load());
    return tally.failed ? 1 : 0;
}
