#include "runtime/overlay/capture.h"

#include "common/log.h"
#include "platform/clock.h"
#include "runtime/core/events.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/overlay/capture_file.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace {

// --- Writing ------------------------------------------------------------------------------------------------------

struct Capture {
    std::vector<CapturedWindow> windows;
    const char* reason;
};

enum { ATTEMPTS = 5, LONGEST_PATH = 767 };

std::string s_path = "overlay_captures.json";
CaptureHistory s_history; // the writer's, once it runs
std::thread s_writer;
std::mutex s_lock;
std::condition_variable s_changed;
std::deque<Capture> s_queue; // the first one is being written
bool s_stops;
u32 s_written, s_reported; // captures

bool write(const Capture& capture) {
    for (int attempt = 1; attempt <= ATTEMPTS; attempt++) {
        if (capture_file_write(s_path, capture.windows, capture.reason, s_history)) return true;
        sleep_ns((u64)attempt * 100'000'000);
    }
    log_error("ERROR: outgoing overlay snapshot could not be retained after shutdown retries");
    return false;
}

void write_all() {
    std::unique_lock lock(s_lock);
    while (true) {
        s_changed.wait(lock, [] { return s_stops || !s_queue.empty(); });
        if (s_queue.empty()) return;
        const Capture& capture = s_queue.front(); // others only append
        lock.unlock();
        const bool is_written = write(capture);
        lock.lock();
        s_written += is_written;
        s_queue.pop_front();
        s_changed.notify_all();
    }
}

// --- Taking -------------------------------------------------------------------------------------------------------

// Between looks for news, and between captures: whatever comes first, frames or time.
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
u32 s_count;

bool take(const char* reason) {
    Capture capture = {code_evidence_capture(), reason};
    if (capture.windows.empty()) return false;
    s_count++;
    std::lock_guard lock(s_lock);
    if (!s_writer.joinable()) s_writer = std::thread(write_all);
    s_queue.push_back(std::move(capture));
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
        log_info("durable overlay capture history enabled (%s%s%s)", s_path.c_str(), folder.empty() ? "" : "; immutable dir=",
                 folder.c_str());
}

void overlay_capture_set_enabled(bool on) {
    s_enabled = on;
    if (!on) code_evidence_stop();
}

// What runs before the game is the kernel's and the same for everybody.
bool overlay_autocapture_tick() {
    if (!s_enabled) return false;
    if (!g_code_evidence && fntrace_is_game_started()) code_evidence_start();
    if (s_between_looks.is_over()) {
        s_between_looks.begin();
        if (code_evidence_news() && s_between_captures.is_over() && !cdrom_load_in_progress()) {
            s_between_captures.begin();
            take("autocap");
        }
    }
    std::lock_guard lock(s_lock);
    const bool has_news = s_written != s_reported;
    s_reported = s_written;
    return has_news;
}

void overlay_capture_preserve() { take("preserve-outgoing"); }
bool overlay_capture_write_json() { return take("shutdown-or-manual"); }

bool overlay_capture_is_writing() {
    std::lock_guard lock(s_lock);
    return !s_queue.empty();
}

void overlay_capture_wait_pending() {
    {
        std::lock_guard lock(s_lock);
        s_stops = true;
        s_changed.notify_all();
    }
    if (s_writer.joinable()) s_writer.join();
    s_stops = false;
}

u32 overlay_capture_count() { return s_count; }
bool overlay_capture_is_enabled() { return s_enabled; }
u64 overlay_autocapture_ms_since_sample() {
    return s_between_looks.since_ms ? monotonic_ns() / 1'000'000 - s_between_looks.since_ms : 0;
}
