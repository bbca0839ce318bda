#include "runtime/overlay/compiler.h"

#include "common/host_spans.h"
#include "common/json.h"
#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/threads.h"
#include "runtime/overlay/overlay_local.h"

#include <algorithm>
#include <cctype>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <mutex>
#include <thread>

namespace fs = std::filesystem;

namespace {

// --- The command ---

enum : size_t { LONGEST_COMMAND = 8191, TAIL = 8192, LONGEST_LINE = 1023 };

std::vector<std::string> s_command;
std::string s_folder, s_cache_root, s_captures;
std::string s_degraded; // the first reason why nothing could be compiled
OverlayBackend s_backend = BACKEND_GCC;

__attribute__((format(printf, 1, 2))) void degrade(const char* format, ...) {
    char reason[600];
    va_list args;
    va_start(args, format);
    vsnprintf(reason, sizeof reason, format, args);
    va_end(args);
    log_warn("WARNING: %s", reason);
    if (s_degraded.empty()) s_degraded = reason;
}

std::vector<std::string> split(const std::string& command) {
    std::vector<std::string> arguments;
    bool is_quoted = false, begins = true;
    for (const char c : command) {
        if (c == '"') is_quoted = !is_quoted;
        if (!is_quoted && isspace((u8)c)) {
            begins = true;
            continue;
        }
        if (begins) arguments.emplace_back();
        begins = false;
        if (c != '"') arguments.back() += c;
    }
    return arguments;
}

// Checks that the paths after --toveliler and --runtime-include exist. Otherwise every run would fail.
void check_paths(const std::vector<std::string>& command) {
    for (size_t i = 0; i < command.size(); i++)
        for (const std::string flag : {"--toveliler", "--runtime-include"}) {
            std::string value;
            if (command[i] == flag && i + 1 < command.size()) value = command[i + 1];
            if (command[i].rfind(flag + "=", 0) == 0) value = command[i].substr(flag.size() + 1);
            const fs::path path = s_folder.empty() ? fs::path(value) : fs::path(s_folder) / value;
            std::error_code error;
            if (!value.empty() && !fs::exists(path, error))
                degrade(
                    "overlay autocompile cannot start: %s \"%s\" does not exist (resolved to \"%s\"). Every compile will fail "
                    "and overlay execution will stay in the interpreter. Fix the path in [runtime] overlay_autocompile_cmd, "
                    "or build the toveliler where it points.",
                    flag.c_str(), value.c_str(), path.c_str());
        }
}

std::string library_folder() { return overlay_tier_folder(overlay_backend_name(s_backend)); }

std::vector<std::string> own_command() {
    const std::string tool = autocompile_own_tool();
    if (tool.empty()) return {};
    const u32 jobs = std::max(1u, std::thread::hardware_concurrency() / 2);
    std::vector<std::string> command = {tool,     "--captures",        s_captures, "--libraries", library_folder(),
                                        "--jobs", std::to_string(jobs)};
    if (s_backend == BACKEND_TCC) command.insert(command.end(), {"--compiler", "tcc"});
    return command;
}

// --- One run, on a thread of its own ---

struct Run {
    std::string tail; // end of the tool's output
    bool has_result = false;
    u32 ok = 0, failed = 0, skipped = 0; // as reported by the tool
    u32 refused = 0;                     // libraries that were refused, and lines that couldn't be parsed
    int exit_code = -1;
};

// Statistics of the libraries that the tool has reported in all runs.
struct Publications {
    u32 most_ready, prepared, retried, given_up;
    bool is_preparing;
    u64 total_us, longest_us, last_us;
};

std::mutex s_lock; // protects the variables up to s_publications
Run s_run;
std::deque<Library*> s_ready;
bool s_is_over, s_is_stopping;
Publications s_publications;

std::thread s_thread;
Process s_process;
bool s_is_running;
u32 s_runs, s_fails, s_consecutive_fails, s_published, s_failed_total;
u64 s_retry_at_ms;

u64 now_ms() { return monotonic_ns() / 1'000'000; }

bool read_result(const std::string& line) {
    Run r;
    int end = 0;
    if (sscanf(line.c_str(), "PSX_SHARD_RESULT ok=%u failed=%u skipped=%u%n", &r.ok, &r.failed, &r.skipped, &end) != 3 || !end)
        return false;
    for (const char* at = line.c_str() + end; *at; at++)
        if (!isalnum((u8)*at) && !strchr(" \t_=", *at)) return false;
    std::lock_guard lock(s_lock);
    s_run.ok = r.ok;
    s_run.failed = r.failed;
    s_run.skipped = r.skipped;
    s_run.has_result = true;
    return true;
}

// Tries more than once, because a player's own command may report a library a moment before its files are complete.
void prepare_library(const char* path) {
    constexpr int TRIES = 3;
    constexpr std::chrono::milliseconds PAUSE(100);
    Library* library = nullptr;
    std::unique_lock lock(s_lock);
    s_publications.is_preparing = true;
    for (int tries = 0; !library && tries < TRIES && !s_is_stopping; tries++) {
        lock.unlock();
        if (tries) std::this_thread::sleep_for(PAUSE);
        const u64 start = monotonic_ns(), span = host_span_begin();
        library = overlay_loader_prepare_published(path);
        host_span_end(SPAN_LIBRARY_PREPARE, span, 0);
        const u64 time_us = (monotonic_ns() - start) / 1000;
        lock.lock();
        s_publications.retried += tries > 0;
        s_publications.last_us = time_us;
        s_publications.total_us += time_us;
        s_publications.longest_us = std::max(s_publications.longest_us, time_us);
    }
    s_publications.is_preparing = false;
    s_publications.prepared++;
    if (library) s_ready.push_back(library);
    s_publications.most_ready = std::max(s_publications.most_ready, (u32)s_ready.size());
    s_publications.given_up += !library;
    s_run.refused += !library;
}

void read_line(const std::string& line) {
    constexpr std::string_view PUBLISHED = "PSX_SHARD_PUBLISHED ";
    if (read_result(line) || line.rfind(PUBLISHED, 0) != 0 || line.size() == PUBLISHED.size()) return;
    prepare_library(line.c_str() + PUBLISHED.size());
}

void refuse_output() {
    std::lock_guard lock(s_lock);
    s_run.refused++;
}

// Splits the tool's output into lines. `line` is the part of the current line that has been read.
struct Lines {
    std::string line;
    bool is_cut = false;

    void take(char c) {
        if (c == '\n')
            end();
        else if (line.size() == LONGEST_LINE)
            is_cut = true;
        else if (c != '\r')
            line += c;
    }
    void end() {
        if (is_cut)
            refuse_output();
        else
            read_line(line);
        line.clear();
        is_cut = false;
    }
};

void keep_output(const char* text, size_t size) {
    std::lock_guard lock(s_lock);
    s_run.tail.append(text, size);
    if (s_run.tail.size() > TAIL) s_run.tail.erase(0, s_run.tail.size() - TAIL);
}

// Starts the tool while holding the lock. So when a run is stopped, there is either a process to kill, or the process isn't
// started anymore.
bool start_tool(const ProcessStart& start, std::string& error) {
    std::lock_guard lock(s_lock);
    return !s_is_stopping && s_process.start(start, &error);
}

// Runs on a thread of its own, because the process is killed when the thread that started it ends.
void run_tool(const ProcessStart start) {
    std::string error;
    Lines lines;
    int exit_code = -1;
    const u64 span = host_span_begin();
    if (start_tool(start, error)) {
        char buffer[1024];
        for (int count; (count = s_process.read(buffer, sizeof buffer)) != 0;) {
            if (count < 0) continue;
            keep_output(buffer, (size_t)count);
            for (int i = 0; i < count; i++) lines.take(buffer[i]);
        }
        if (!lines.line.empty()) refuse_output();
        s_process.wait();
        exit_code = s_process.exit_code();
        host_span_end(SPAN_COMPILER_RUN, span, u32(exit_code));
    } else {
        keep_output(error.data(), error.size());
    }
    std::lock_guard lock(s_lock);
    s_run.exit_code = exit_code;
    s_is_over = true;
}

// --- The result of a run ---

// After this many failures in a row, the tool doesn't run again until there is something new to compile.
enum : u32 { MOST_FAILS = 3 };

void note_failure() {
    enum : u64 { FIRST_PAUSE_MS = 1000, LONGEST_PAUSE_MS = 300000 };
    s_fails++;
    s_retry_at_ms = now_ms() + std::min<u64>(FIRST_PAUSE_MS << std::min(s_consecutive_fails, 20u), LONGEST_PAUSE_MS);
    if (++s_consecutive_fails != MOST_FAILS) return;
    degrade(
        "overlay autocompile failed %u consecutive runs (last exit %d); nothing is being compiled to native code, so overlay "
        "execution stays in the interpreter. Check [runtime] overlay_autocompile_cmd in game.toml: every path in it must "
        "resolve from the process working directory.",
        s_consecutive_fails, s_run.exit_code);
    log_plain_error("%s", s_run.tail.empty() ? "    (no output captured)" : s_run.tail.c_str());
}

void finish_run() {
    const u64 span = host_span_begin();
    s_thread.join();
    s_process.close();
    host_span_end(SPAN_COMPILER_END, span, 0);
    s_is_running = false;
    s_failed_total += s_run.failed;
    overlay_loader_rescan();
    const bool went_well = s_run.has_result && !s_run.failed && !s_run.refused && !s_run.exit_code;
    if (!went_well) return note_failure();
    s_consecutive_fails = 0;
    s_retry_at_ms = 0;
}

} // namespace

OverlayBackend overlay_backend_resolve(const std::string& requested, bool has_gcc) {
    static constexpr struct {
        const char* name;
        OverlayBackend with_gcc, without;
    } CHOICES[] = {{"auto", BACKEND_GCC, BACKEND_TCC},
                   {"gcc", BACKEND_GCC, BACKEND_GCC},
                   {"tcc", BACKEND_TCC, BACKEND_TCC},
                   {"auto-no-gcc", BACKEND_TCC, BACKEND_TCC}};
    const auto* choice = CHOICES;
    for (const std::string& wish : {requested, std::string(env_text("PSX_OVERLAY_BACKEND"))}) {
        const auto* const known = std::ranges::find(CHOICES, wish, [](const auto& one) { return std::string_view(one.name); });
        if (known != std::end(CHOICES))
            choice = known;
        else if (!wish.empty())
            log_warn("overlay_backend must be auto, gcc, tcc or auto-no-gcc, not \"%s\"", wish.c_str());
    }
    s_backend = has_gcc ? choice->with_gcc : choice->without;
    set_loader_message("backend resolved: want=%s effective=%s (gcc_toolchain=%d)", choice->name,
                       overlay_backend_name(s_backend), has_gcc);
    return s_backend;
}
OverlayBackend overlay_backend_active() { return s_backend; }
const char* overlay_backend_name(OverlayBackend backend) { return backend == BACKEND_TCC ? "tcc" : "gcc"; }
bool overlay_backend_is_available() {
    return s_backend == BACKEND_TCC ? !find_program("tcc").empty() : autocompile_toolchain_available();
}

void autocompile_set_cache_paths(const std::string& cache_root, const std::string& captures) {
    s_cache_root = cache_root;
    s_captures = captures;
}

void autocompile_configure(const std::string& command, const std::string& folder) {
    s_command.clear();
    s_folder = folder;
    if (command.size() > LONGEST_COMMAND)
        return log_error("overlay autocompile command is %zu chars, over the %zu-char limit; autocompile DISABLED. Shorten the "
                         "command (an @file for long --force-interior lists) instead of relying on truncation.",
                         command.size(), (size_t)LONGEST_COMMAND);
    s_command = command.empty() ? own_command() : split(command);
    if (s_command.empty()) return;
    if (find_program(s_command[0]).empty())
        degrade("overlay autocompile interpreter \"%s\" does not resolve on PATH; every compile run will fail and overlay "
                "execution will stay in the interpreter.",
                s_command[0].c_str());
    check_paths(s_command);
}

std::string autocompile_own_tool() {
    const std::string tool = program_folder() + "/translate";
    return file_exists(tool) ? tool : "";
}

bool autocompile_configured() { return !s_command.empty(); }

bool autocompile_toolchain_available() {
    static const bool s_has_one = !(find_program("gcc") + find_program("cc") + find_program("clang")).empty();
    return s_has_one;
}

bool autocompile_busy() { return s_is_running; }

bool autocompile_request() {
    if (s_command.empty() || s_is_running || now_ms() < s_retry_at_ms) return false;
    const u64 span = host_span_begin();
    s_run = {};
    s_is_over = false;
    ProcessStart start;
    start.arguments = s_command;
    start.folder = s_folder;
    start.environment = {"PSX_OVERLAY_CACHE_DIR=" + s_cache_root,
                         "PSX_OVERLAY_CAPTURES=" + s_captures,
                         "PSX_OVERLAY_LIBRARY_DIR=" + library_folder(),
                         std::string("PSX_OVERLAY_ARCH_ABI=") + overlay_loader_arch_abi(),
                         overlay_codegen_variable(),
                         "PSX_OVERLAY_FLAVOR=0",
                         "PSX_OVERLAY_LIVE_AUTOCOMPILE=1"};
    const std::string temporary = s_cache_root + "/tmp";
    std::error_code error;
    fs::create_directories(temporary, error);
    if (!error)
        for (const char* name : {"TMPDIR=", "TEMP=", "TMP="}) start.environment.push_back(name + temporary);
    start.low_priority = true;
    s_runs++;
    if (!start_thread(s_thread, [start] { run_tool(start); })) {
        s_run.tail = "can't start a thread for it";
        note_failure();
        return false;
    }
    s_is_running = true;
    host_span_end(SPAN_COMPILER_START, span, 0);
    return true;
}

bool autocompile_poll_main() {
    if (!s_is_running) return false;
    std::unique_lock lock(s_lock);
    if (!s_ready.empty()) { // only one library per frame
        Library* library = s_ready.front();
        s_ready.pop_front();
        lock.unlock();
        const u64 start = host_span_begin();
        s_published += overlay_loader_commit_published(library) > 0;
        host_span_end(SPAN_PUBLISH_COMMIT, start, 0);
        return false;
    }
    const bool is_over = s_is_over;
    lock.unlock();
    if (is_over) finish_run();
    return is_over && s_consecutive_fails && s_consecutive_fails < MOST_FAILS;
}

void autocompile_shutdown() {
    if (!s_is_running) return;
    // The tool's temporary folder. The tool can't remove it when it is killed.
    std::string work = library_folder() + "/work.";
    {
        std::lock_guard lock(s_lock);
        s_is_stopping = true;
        work += std::to_string(s_process.id());
        s_process.kill();
    }
    s_thread.join();
    std::error_code error;
    fs::remove_all(work, error);
    s_is_stopping = false;
    s_process.close();
    for (Library* library : s_ready) overlay_loader_discard_prepared(library);
    s_ready.clear();
    s_is_running = false;
}

const char* autocompile_degraded_reason() { return s_degraded.empty() ? nullptr : s_degraded.c_str(); }

int autocompile_status_json(char* buffer, size_t size) {
    enum : size_t { SHOWN = 900 };
    std::lock_guard lock(s_lock);
    const u64 now = now_ms();
    JsonText json(buffer, size);
    json.format("{\"degraded\":%d,\"degraded_reason\":", !s_degraded.empty());
    json.string(s_degraded.c_str());
    json.format(",\"configured\":%d,\"state\":\"%s\",\"runs\":%u,\"fails\":%u,\"rescans\":%u,\"last_exit\":%d,"
                "\"consecutive_fails\":%u,\"retry_ms\":%llu",
                !s_command.empty(),
                !s_is_running ? "idle"
                : s_is_over   ? "done"
                              : "running",
                s_runs, s_fails, s_published + s_runs - s_is_running, s_run.exit_code, s_consecutive_fails,
                (unsigned long long)(s_retry_at_ms > now ? s_retry_at_ms - now : 0));
    json.format(",\"shard_ok\":%u,\"shard_fail\":%u,\"shard_skipped\":%u,\"shard_fail_total\":%u,\"shard_result_seen\":%d",
                s_run.ok, s_run.failed, s_run.skipped, s_failed_total, s_run.has_result);
    const Publications& p = s_publications;
    json.format(",\"publish_ready\":%zu,\"publish_ready_highwater\":%u,\"publish_preparing\":%d", s_ready.size(), p.most_ready,
                p.is_preparing);
    json.format(",\"publish_prepare_count\":%u,\"publish_prepare_fail\":%u,\"publish_prepare_retry\":%u,"
                "\"publish_prepare_giveup\":%u",
                p.prepared, s_run.refused, p.retried, p.given_up);
    json.format(",\"publish_prepare_total_us\":%llu,\"publish_prepare_max_us\":%llu,"
                "\"publish_prepare_last_us\":%llu,\"output_tail\":",
                (unsigned long long)p.total_us, (unsigned long long)p.longest_us, (unsigned long long)p.last_us);
    json.string(s_run.tail.substr(s_run.tail.size() - std::min(s_run.tail.size(), (size_t)SHOWN)).c_str());
    json.raw("}");
    return (int)json.length();
}
