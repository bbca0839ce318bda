#include "runtime/overlay/capture.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/threads.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/overlay/capture_file.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <unistd.h>
#include <utility>

namespace {

// --- Writing ---

struct Capture {
    std::vector<CapturedWindow> windows;
    const char* reason;

    size_t bytes() const {
        size_t sum = 0;
        for (const CapturedWindow& w : windows) sum += w.bytes.size() + 4 * (w.executed.size() + w.entries.size());
        return sum;
    }
};

enum : size_t { LONGEST_PATH = 767, MOST_WAITING = 4, MOST_WAITING_BYTES = 64 << 20 };

std::string s_path = "overlay_captures.json";
CaptureHistory s_history; // must only be used by the writer thread while that runs
std::thread s_writer;
std::mutex s_lock;
std::condition_variable s_changed;
std::deque<Capture> s_waiting;
bool s_writes, s_stops;
std::atomic<bool> s_failed;
// Number of captures that were written so far, and at the last call of overlay_autocapture_tick().
u32 s_written, s_reported;

void write_all() {
    std::unique_lock lock(s_lock);
    while (true) {
        s_changed.wait(lock, [] { return s_stops || !s_waiting.empty(); });
        if (s_waiting.empty()) return;
        const Capture capture = std::move(s_waiting.front());
        s_waiting.pop_front();
        s_writes = true;
        lock.unlock();
        const bool is_written = capture_file_write(s_path, capture.windows, capture.reason, s_history);
        lock.lock();
        s_writes = false;
        s_written += is_written;
        if (is_written) continue;
        s_failed = true; // the reason has been logged, and another try would fail, too
        s_waiting.clear();
    }
}

// Returns whether there is room for another pending capture. A game that constantly changes its code would produce more
// captures than any disk can write. Code that is left out still counts as new.
bool has_room() {
    std::lock_guard lock(s_lock);
    size_t bytes = 0;
    for (const Capture& capture : s_waiting) bytes += capture.bytes();
    return !s_failed && s_waiting.size() < MOST_WAITING && bytes < MOST_WAITING_BYTES;
}

// --- Taking ---

// The pause between checks for new code or captures. It ends after `frames` or `milliseconds`, whichever comes first.
struct Pause {
    u64 frames, milliseconds;
    u64 since_frame, since_ms;

    bool is_over() const {
        return interrupts_vblank_count() - since_frame >= frames || monotonic_ns() / 1'000'000 - since_ms >= milliseconds;
    }
    void begin() {
        since_frame = interrupts_vblank_count();
        since_ms = monotonic_ns() / 1'000'000;
    }
};
Pause s_between_looks = {120, 2000, 0, 0}, s_between_captures = {300, 5000, 0, 0};
bool s_enabled;
OverlayCaptureCounts s_counts;
u64 s_interpreted; // interpreted blocks up to the last check

bool take(const char* reason) {
    Capture capture = {code_evidence_capture(), reason};
    if (capture.windows.empty()) return false;
    s_counts.captures++;
    s_counts.windows += u32(capture.windows.size());
    std::lock_guard lock(s_lock);
    if (!s_writer.joinable()) start_thread(s_writer, write_all); // if that fails, the next capture tries again
    s_waiting.push_back(std::move(capture));
    s_changed.notify_all();
    return true;
}

} // namespace

bool overlay_capture_set_path(const std::string& path) {
    if (path.size() > LONGEST_PATH) {
        log_error("overlay capture path is too long (%zu bytes)", path.size());
        return false;
    }
    s_path = path.empty() ? "overlay_captures.json" : path;
    return true;
}

void overlay_capture_configure_history(bool enabled, const std::string& folder, const std::string& game_id) {
    char started[24];
    utc_stamp(wall_clock_seconds(), started);
    std::string session, game = game_id.substr(0, 63);
    for (const char* c = started; *c; c++)
        if (*c != '-' && *c != ':') session += *c;
    for (char& c : game)
        if (!isalnum((u8)c) && c != '-') c = '_';
    s_history = {enabled, folder, game.empty() ? "UNKNOWN" : game, session + "-p" + std::to_string(getpid()), 0, 0};
    if (enabled)
        log_info("durable overlay capture history enabled (%s%s%s)", s_path.c_str(),
                 folder.empty() ? "" : "; immutable dir=", folder.c_str());
}

void overlay_capture_set_enabled(bool on) {
    s_enabled = on;
    if (on) s_failed = false;
    if (!on) code_evidence_stop();
}

// Recording starts with the game. Until then only the kernel's code runs, which is the same for everyone.
bool overlay_autocapture_tick() {
    if (!s_enabled) return false;
    if (!g_code_evidence && game_has_started()) code_evidence_start();
    if (s_between_looks.is_over()) {
        s_between_looks.begin();
        s_counts.pace = g_dirty_ram_blocks_run - std::exchange(s_interpreted, g_dirty_ram_blocks_run);
        if (code_evidence_new_blocks() && s_between_captures.is_over() && !cdrom_load_in_progress() && has_room()) {
            s_between_captures.begin();
            take("autocap");
        }
    }
    std::unique_lock lock(s_lock);
    const bool has_news = s_written != s_reported, has_failed = s_failed;
    s_reported = s_written;
    lock.unlock();
    if (has_failed) overlay_capture_set_enabled(false);
    return has_news;
}

void overlay_capture_preserve() {
    if (has_room()) take("preserve-outgoing");
}
bool overlay_capture_write_json() { return !s_failed && take("shutdown-or-manual"); }

bool overlay_capture_is_writing() {
    std::lock_guard lock(s_lock);
    return s_writes || !s_waiting.empty();
}

void overlay_capture_wait_pending() {
    {
        std::lock_guard lock(s_lock);
        while (s_waiting.size() > 1) s_waiting.pop_front(); // writing all of them would delay the end of the program
        s_stops = true;
        s_changed.notify_all();
    }
    s_writer.joinable() ? s_writer.join() : write_all();
    s_stops = false;
}

OverlayCaptureCounts overlay_capture_counts() { return s_counts; }
bool overlay_capture_is_enabled() { return s_enabled; }
u64 overlay_autocapture_ms_since_sample() {
    return s_between_looks.since_ms ? monotonic_ns() / 1'000'000 - s_between_looks.since_ms : 0;
}
