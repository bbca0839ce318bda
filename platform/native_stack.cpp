#include "platform/native_stack.h"
#include "platform/clock.h"
#include "platform/jump.h"
#include "platform/native_stack_local.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstring>
#include <execinfo.h>
#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <ucontext.h>
#include <unistd.h>

static constexpr int most_frames = 512;

size_t read_own_memory(u64 address, void* to, size_t count) {
    // Copies one page at a time, because a request that touches a bad page may fail as a whole.
    size_t done = 0;
    while (done < count) {
        const size_t piece = std::min<size_t>(count - done, 4096 - (address + done) % 4096);
        const iovec local = {static_cast<u8*>(to) + done, piece};
        const iovec remote = {reinterpret_cast<void*>(address + done), piece};
        const ssize_t got = process_vm_readv(getpid(), &local, 1, &remote, 1, 0);
        if (got > 0) done += got;
        if (got != static_cast<ssize_t>(piece)) break;
    }
    return done;
}

// Reads /proc/self/maps line by line, without allocating.
class MapsReader {
public:
    MapsReader() : file_(open("/proc/self/maps", O_RDONLY | O_CLOEXEC)) {}
    ~MapsReader() {
        if (file_ >= 0) close(file_);
    }
    // Cuts lines that are longer than `capacity`.
    bool next(char* line, size_t capacity) {
        size_t length = 0;
        for (;;) {
            if (at_ == filled_) {
                const ssize_t got = file_ < 0 ? 0 : read(file_, block_, sizeof block_);
                if (got <= 0) return false;
                at_ = 0;
                filled_ = got;
            }
            const char c = block_[at_++];
            if (c == '\n') break;
            if (length + 1 < capacity) line[length++] = c;
        }
        line[length] = 0;
        return true;
    }

private:
    int file_;
    char block_[4096];
    size_t at_ = 0, filled_ = 0;
};

static u64 take_hex(const char*& text) {
    u64 value = 0;
    for (;; ++text) {
        const char c = *text;
        if (c >= '0' && c <= '9')
            value = value * 16 + (c - '0');
        else if (c >= 'a' && c <= 'f')
            value = value * 16 + (c - 'a' + 10);
        else
            return value;
    }
}

int loaded_modules(LoadedModule* out, int capacity) {
    char program[sizeof out->path];
    const ssize_t length = readlink("/proc/self/exe", program, sizeof program - 1);
    program[std::max<ssize_t>(length, 0)] = 0;

    // Lines have the form "lo-hi rwxp offset device inode      /path". The mappings of a file are adjacent.
    int count = 0;
    MapsReader maps;
    char line[sizeof out->path + 100];
    while (maps.next(line, sizeof line)) {
        const char* path = strchr(line, '/');
        if (!path) continue;
        const char* at = line;
        const u64 lo = take_hex(at);
        const u64 hi = take_hex(++at);
        const bool executable = at[3] == 'x';

        if (count == 0 || strncmp(out[count - 1].path, path, sizeof out->path - 1) != 0) {
            if (count > 0 && out[count - 1].text_hi == 0) --count; // the previous file has no code
            if (count == capacity) break;
            out[count] = {lo, hi, 0, 0, {}};
            strncpy(out[count].path, path, sizeof out->path - 1);
            ++count;
        }
        LoadedModule& module = out[count - 1];
        module.end = hi;
        if (executable && module.text_hi == 0) module.text_lo = lo;
        if (executable) module.text_hi = hi;
    }
    if (count > 0 && out[count - 1].text_hi == 0) --count;

    for (int i = 1; i < count; ++i) {
        if (strcmp(out[i].path, program) == 0) std::swap(out[0], out[i]);
    }
    return count;
}

const LoadedModule* module_of(u64 address, const LoadedModule* modules, int count) {
    for (int i = 0; i < count; ++i) {
        if (address >= modules[i].text_lo && address < modules[i].text_hi) return &modules[i];
    }
    return nullptr;
}

// The unwinder follows whatever the frames contain, so it may fault after a wild jump or with an overwritten stack. The walk
// then ends, and keeps what it has found.
static thread_local JumpPoint s_walk_start;
static thread_local bool s_walking;

void leave_broken_stack_walk() {
    if (s_walking) jump_to(s_walk_start);
}

__attribute__((noinline)) static void walk(void** frames, int capacity) {
    s_walking = true;
    if (jump_set(s_walk_start) == 0) backtrace(frames, capacity);
    s_walking = false;
}

int own_stack(u64* out, int capacity) {
    sigset_t faults, before;
    sigemptyset(&faults);
    sigaddset(&faults, SIGSEGV);
    sigaddset(&faults, SIGBUS);
    pthread_sigmask(SIG_UNBLOCK, &faults, &before); // a blocked fault would end the program
    void* frames[most_frames] = {};
    walk(frames, most_frames);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);

    constexpr int own_frames = 2;
    int count = 0;
    while (count < capacity && count + own_frames < most_frames && frames[count + own_frames]) {
        out[count] = reinterpret_cast<u64>(frames[count + own_frames]);
        ++count;
    }
    return count;
}

int current_thread_id() { return static_cast<int>(syscall(SYS_gettid)); }

// The thread that is asked for its stack. Both that thread and the caller try to set this back to 0: if the thread is first, it
// answers; if the caller is, the request has timed out.
static std::atomic<int> s_asked_thread;
static std::atomic<int> s_answer; // number of frames found; -1 until the thread has answered
static u64 s_answer_frames[most_frames];

static void answer_stack_request(int, siginfo_t*, void* context) {
    int self = current_thread_id();
    if (!s_asked_thread.compare_exchange_strong(self, 0)) return; // too late: the caller has given up waiting
    const int saved_errno = errno;
    int count = own_stack(s_answer_frames, most_frames);

    // Drops this handler's own frames, which come before the interrupted instruction.
#if defined(__x86_64__)
    const u64 interrupted = static_cast<ucontext_t*>(context)->uc_mcontext.gregs[REG_RIP];
    const u64* first = std::find(s_answer_frames, s_answer_frames + count, interrupted);
    if (first != s_answer_frames + count) {
        count -= static_cast<int>(first - s_answer_frames);
        memmove(s_answer_frames, first, count * sizeof *first);
    }
#else
    (void)context;
#endif
    errno = saved_errno;
    s_answer = count;
}

int thread_stack(int thread_id, u64* out, int capacity) {
    const int request = SIGRTMIN + 5;
    struct sigaction action = {};
    action.sa_sigaction = answer_stack_request;
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
    sigfillset(&action.sa_mask);
    sigaction(request, &action, nullptr);

    u64 first_use[1];
    own_stack(first_use, 1); // loads the unwinder's library, which isn't possible in a handler

    s_answer = -1;
    s_asked_thread = thread_id;
    if (syscall(SYS_tgkill, getpid(), thread_id, request) != 0) {
        s_asked_thread = 0;
        return 0;
    }
    const u64 deadline = monotonic_ns() + 5'000'000'000; // on a busy machine, the thread may not run for a while
    while (s_answer < 0) {
        int expected = thread_id;
        if (monotonic_ns() > deadline && s_asked_thread.compare_exchange_strong(expected, 0)) return 0;
        sleep_ns(50000);
    }
    const int count = std::min<int>(s_answer, capacity);
    std::copy_n(s_answer_frames, count, out);
    return count;
}
