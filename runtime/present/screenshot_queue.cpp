#include "runtime/present/screenshot_queue.h"

#include <atomic>
#include <cstring>
#include <mutex>

static std::mutex s_present_shot_mtx;
static char s_present_shot_path[SHOT_PATH_BYTES]; // empty if there is no request
// True while a presenter handles the request, which may take several pictures.
static std::atomic<bool> s_present_shot_taken;
static std::atomic<u32> s_present_shot_seq;
static std::atomic<int> s_present_shot_ok;

int present_shot_queue(const char* path) {
    if (!path || !*path || strlen(path) >= SHOT_PATH_BYTES) return 0;
    std::lock_guard lock(s_present_shot_mtx);
    strcpy(s_present_shot_path, path);
    return 1;
}

bool present_shot_wanted() {
    std::lock_guard lock(s_present_shot_mtx);
    return *s_present_shot_path || s_present_shot_taken;
}

int present_shot_take(char* path, int size) {
    if (!path || size <= 0) return 0;
    std::lock_guard lock(s_present_shot_mtx);
    if (!*s_present_shot_path) return 0;
    strncpy(path, s_present_shot_path, size_t(size));
    path[size - 1] = 0;
    *s_present_shot_path = 0;
    s_present_shot_taken = true;
    return 1;
}

void present_shot_done(int ok) {
    s_present_shot_ok = ok != 0;
    s_present_shot_taken = false;
    s_present_shot_seq++;
}

u32 present_shot_seq() { return s_present_shot_seq; }
int present_shot_ok() { return s_present_shot_ok; }
