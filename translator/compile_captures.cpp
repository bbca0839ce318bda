#include "common/crc32.h"
#include "platform/files.h"
#include "platform/process.h"
#include "runtime/overlay/manifest.h"
#include "translator/captures.h"
#include "translator/library.h"
#include "translator/text.h"

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Instructions in a library: some seconds of a compiler's time. The game goes on with each as soon as it is there.
enum : u32 { LIBRARY_SIZE = 1536 };
enum { COMPILER_TIMEOUT_MS = 600000 };
constexpr char DONE[] = "/captures.done"; // names of the capture files that nothing is left to make of

// --- What there is already ---

class KnownFunctions {
public:
    explicit KnownFunctions(const std::string& folder) {
        std::error_code error;
        for (const fs::directory_entry& file : fs::directory_iterator(folder, error)) {
            Manifest manifest;
            if (file.path().extension() != ".ranges" || !parse_manifest(file.path().string(), manifest)) continue;
            for (const ManifestFunction& function : manifest.functions) functions_.emplace(function.entry, function);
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

class Workshop {
public:
    explicit Workshop(const std::string& folder) : folder_(folder), work_(folder + format("/work.%d", getpid())) {
        clean_up_after_others();
        for (const LibraryHeader* header = LIBRARY_HEADERS; header->path; header++) {
            const std::string path = work_ + "/" + header->path;
            std::error_code error;
            fs::create_directories(fs::path(path).parent_path(), error);
            write_file_fast(path, header->text, strlen(header->text));
        }
    }
    ~Workshop() {
        std::error_code error;
        fs::remove_all(work_, error);
    }

    void make(const Job& job, Tally& tally) {
        const std::string name = format("%08X_%08X", job.region, crc32_compute(job.source.manifest.data(), job.source.manifest.size()));
        std::string error;
        if (compile(name, job.source.code, error) && publish(name, job.source.manifest, error)) {
            tally.ok++;
            std::lock_guard lock(output_);
            printf("PSX_SHARD_PUBLISHED %s/%s.so\n", folder_.c_str(), name.c_str());
            return;
        }
        tally.failed++;
        std::lock_guard lock(output_);
        fprintf(stderr, "translate: %s: %s\n", name.c_str(), error.c_str());
    }

private:
    // A tool that was killed leaves its folder behind.
    void clean_up_after_others() {
        std::error_code error;
        for (const fs::directory_entry& entry : fs::directory_iterator(folder_, error)) {
            const std::string name = entry.path().filename().string();
            if (name.rfind("work.", 0) == 0 && !fs::exists("/proc/" + name.substr(5))) fs::remove_all(entry.path(), error);
        }
    }

    bool compile(const std::string& name, const std::string& code, std::string& error) {
        const std::string source = work_ + "/" + name + ".c";
        if (!write_file_fast(source, code.data(), code.size(), &error)) return false;
        for (const char* compiler : {"gcc", "cc", "clang"}) {
            ProcessStart start;
            start.arguments = {compiler, "-O2", "-w", "-fPIC", "-shared", "-fvisibility=hidden", "-s", "-I", work_, source, "-o",
                               work_ + "/" + name + ".so"};
            start.stays_with_us = true;
            const ProcessResult result = process_run(start, COMPILER_TIMEOUT_MS, 4096);
            error = result.started ? result.output : result.error;
            if (result.started) return result.exit_code == 0;
        }
        return false;
    }

    // The manifest first: whoever finds the library finds it complete.
    bool publish(const std::string& name, std::string manifest, std::string& error) {
        enum : u32 { LARGEST = 256 << 20 };
        const std::string made = work_ + "/" + name + ".so";
        std::vector<u8> library;
        if (read_file(made, library, LARGEST, &error) != FileRead::ok) return false;
        manifest += format("# psxtovel overlay library %zX %08X\n", library.size(), crc32_compute(library.data(), library.size()));
        if (!write_file_fast(folder_ + "/" + name + ".ranges", manifest.data(), manifest.size(), &error)) return false;
        std::error_code failed;
        fs::rename(made, folder_ + "/" + name + ".so", failed);
        error = failed.message();
        return !failed;
    }

    std::string folder_, work_;
    std::mutex output_;
};

void make_all(const std::vector<Job>& jobs, Workshop& workshop, u32 threads, Tally& tally) {
    std::atomic<size_t> next = 0;
    std::vector<std::thread> workers;
    for (u32 i = 0; i < threads && i < jobs.size(); i++)
        workers.emplace_back([&] {
            for (size_t job; (job = next++) < jobs.size();) workshop.make(jobs[job], tally);
        });
    for (std::thread& worker : workers) worker.join();
}

// --- Capture files ---

// The newest first: the game is just running that code.
std::vector<fs::path> find_captures(const std::string& captures, const std::string& done) {
    std::vector<fs::path> files;
    std::error_code error;
    for (const fs::directory_entry& file : fs::directory_iterator(captures + ".d", error))
        if (file.path().extension() == ".json" && done.find(file.path().filename().string() + "\n") == done.npos)
            files.push_back(file.path());
    std::sort(files.begin(), files.end(), [&](const fs::path& a, const fs::path& b) {
        return fs::last_write_time(a, error) > fs::last_write_time(b, error);
    });
    if (files.empty() && !fs::exists(captures + ".d", error) && file_exists(captures)) files.push_back(captures);
    return files;
}

} // namespace

int compile_captures(const std::string& captures, const std::string& folder, u32 threads) {
    std::error_code failed;
    fs::create_directories(folder, failed);
    std::string done, error;
    read_text_file(folder + DONE, done, 1 << 24);
    setvbuf(stdout, nullptr, _IOLBF, 0);
    Tally tally;
    KnownFunctions known(folder);
    Workshop workshop(folder);
    for (const fs::path& file : find_captures(captures, done)) {
        std::vector<Image> images;
        std::vector<Job> jobs;
        if (read_captures(file.string(), images, error)) {
            for (const Image& image : images) plan(image, known, jobs, tally);
        } else {
            fprintf(stderr, "translate: %s\n", error.c_str());
        }
        const u32 failed_before = tally.failed;
        make_all(jobs, workshop, threads, tally);
        if (tally.failed != failed_before) continue; // the next run tries again
        done += file.filename().string() + "\n";
        write_file_fast(folder + DONE, done.data(), done.size());
    }
    printf("PSX_SHARD_RESULT ok=%u failed=%u skipped=%u\n", tally.ok.load(), tally.failed.load(), tally.skipped.load());
    return tally.failed ? 1 : 0;
}
