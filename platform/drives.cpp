#include "platform/drives.h"

#include "platform/clock.h"
#include "platform/files.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <sys/mman.h>

// Loads the whole program into memory. The program itself may be on such a drive, and fetching code later could block the
// window or, after an error, end the program.
extern "C" char __executable_start[], edata[];
static void fetch_program() { madvise(__executable_start, size_t(edata - __executable_start), MADV_POPULATE_READ); }

static std::atomic<bool> s_must_answer;
void drives_must_answer() {
    fetch_program();
    s_must_answer = true;
}
bool drives_are_waited_for() { return !s_must_answer; }

static std::atomic<int> s_tenths_to_wake_up; // time left for disks to wake up, in tenths of a second
void drives_may_sleep(bool allowed) { s_tenths_to_wake_up = allowed ? 150 : 0; }
static bool has_time(int tenths) { return (s_tenths_to_wake_up -= tenths) >= 0; }

// --- Files that lead to another drive, like a cue sheet to its tracks, count as gone until that drive answers ---

static std::mutex s_given_up_mutex;
static std::map<std::string, DriveQuestion> s_given_up;

static void give_up(const std::string& path, DriveQuestion question) {
    std::lock_guard lock(s_given_up_mutex);
    s_given_up[path] = std::move(question);
}

static bool is_given_up(const std::string& path) {
    std::lock_guard lock(s_given_up_mutex);
    const auto found = s_given_up.find(path);
    return found != s_given_up.end() && found->second.is_open();
}

// --- Answers are kept by folder: the path alone names it, without asking the drive ---

static bool answers_at_once(const std::string& path) {
    constexpr u64 STILL_TRUE_MS = 1000;
    struct Folder {
        DriveQuestion question;
        u64 answered_ms = 0;
    };
    static std::mutex s_mutex;
    static std::map<std::string, Folder> s_folders;
    if (!s_must_answer) return true;
    if (is_given_up(path)) return false;
    std::lock_guard lock(s_mutex);
    Folder& folder = s_folders[path.substr(0, path.rfind('/') + 1)];
    if (folder.question.is_open()) return false;
    if (folder.answered_ms && psx_host_mono_ms() - folder.answered_ms < STILL_TRUE_MS) return true;
    const bool answers = folder.question.ask([path] { file_size_on_drive(path); });
    folder.answered_ms = answers ? psx_host_mono_ms() : 0;
    return answers;
}

bool drive_answers(const std::string& path) {
    constexpr u64 A_TENTH_NS = 100'000'000;
    while (!answers_at_once(path)) {
        if (!has_time(1)) return false;
        sleep_ns(A_TENTH_NS);
    }
    return true;
}

bool run_on_drive(const std::string& path, std::function<void()> work) {
    if (!drive_answers(path)) return false;
    DriveQuestion question;
    for (bool is_done = question.ask(std::move(work)); !is_done; is_done = question.wait()) {
        if (!drive_answers(path)) return false;
        if (question.is_blocked() && !has_time(10)) {
            give_up(path, std::move(question));
            return false;
        }
    }
    return true;
}

bool can_be_reached(const std::string& path) {
    bool exists = false;
    ask_drive(path, exists, [path](bool& found) {
        std::error_code ignored;
        found = std::filesystem::exists(path, ignored); // follows links, which may lead to another drive
    });
    return exists;
}
