#include "platform/process.h"
#include "platform/clock.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "platform/files.h"
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// Everything that the child process needs. It is prepared in advance, because the child may neither allocate nor lock between
// vfork and exec.
struct Launch {
    char** arguments;
    char** environment;
    const char* folder; // null for the current folder
    int output, errors; // descriptors; -1 for the parent's own
    int failure;        // pipe that reports why the program couldn't start
    int nice;
    u64 largest_file; // 0 for no limit
    bool has_group;
    pid_t parent;
    sigset_t signals;
};

static void reset_signals(const sigset_t& mask) {
    for (int signal = 1; signal < NSIG; ++signal) {
        struct sigaction action;
        if (sigaction(signal, nullptr, &action) != 0 || action.sa_handler == SIG_IGN) continue;
        action.sa_handler = SIG_DFL;
        action.sa_flags = 0;
        sigaction(signal, &action, nullptr);
    }
    signal(SIGPIPE, SIG_DFL);
    sigprocmask(SIG_SETMASK, &mask, nullptr);
}

[[noreturn]] static void run_child(const Launch& launch) {
    if (launch.has_group) setpgid(0, 0);
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != launch.parent) _exit(127); // the parent ended before prctl could tie the child to it
    if (launch.nice) setpriority(PRIO_PROCESS, 0, launch.nice);
    const rlimit file_size = {launch.largest_file, launch.largest_file};
    if (launch.largest_file) {
        setrlimit(RLIMIT_FSIZE, &file_size);
        signal(SIGXFSZ, SIG_DFL); // otherwise the program could inherit that the signal is ignored
    }

    const int nothing = open("/dev/null", O_RDONLY);
    bool ready = nothing >= 0 && dup2(nothing, 0) == 0;
    ready = ready && (launch.output < 0 || dup2(launch.output, 1) == 1);
    ready = ready && (launch.errors < 0 || dup2(launch.errors, 2) == 2);
    ready = ready && (!launch.folder || chdir(launch.folder) == 0);
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    if (ready) {
        reset_signals(launch.signals);
        execvpe(launch.arguments[0], launch.arguments, launch.environment);
    }
    const int reason = errno;
    [[maybe_unused]] const ssize_t told = write(launch.failure, &reason, sizeof reason);
    _exit(127);
}

static void end_group(int number) {
    signal(number, SIG_DFL);
    kill(0, number);
}

void process_end_all_with_starter() {
    // The signal that the kernel sends when the starter ends, or 0 if this tool was started by hand.
    int number = 0;
    if (prctl(PR_GET_PDEATHSIG, &number) != 0 || !number || getpgrp() != getpid()) return;
    signal(SIGTERM, end_group);
    prctl(PR_SET_PDEATHSIG, SIGTERM);
}

std::string find_program(const std::string& name) {
    if (name.find('/') != name.npos) return file_exists(name) ? name : "";
    const std::string folders = env_text("PATH");
    for (size_t at = 0, end; at <= folders.size(); at = end + 1) {
        end = std::min(folders.find(':', at), folders.size());
        const std::string file = folders.substr(at, end - at) + "/" + name;
        if (end > at && file_exists(file) && access(file.c_str(), X_OK) == 0) return file;
    }
    return "";
}

// Replaces this process. Returns only on failure, with the reason.
static std::string become(const std::string& program, char** arguments) {
    fflush(nullptr);
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    sigset_t none;
    sigemptyset(&none);
    reset_signals(none);
    // exec waits for all other threads, but some may hang on a drive. If they don't finish in time, the program forks, because
    // the new process has no other threads. This is the last resort: the parent process sees the program end.
    constexpr int PATIENCE_MS = 1000, STEP_MS = 20;
    for (int waited_ms = 0; DriveWait::count && waited_ms < PATIENCE_MS; waited_ms += STEP_MS) psx_host_sleep_ms(STEP_MS);
    if (DriveWait::count && fork() > 0) _exit(0);
    execv(program.c_str(), arguments);
    return strerror(errno);
}

std::string process_restart(const std::vector<std::string>& without, const std::string& with) {
    std::string line;
    if (FILE* file = fopen("/proc/self/cmdline", "rb")) {
        for (int c; (c = getc(file)) != EOF;) line += char(c);
        fclose(file);
    }
    std::vector<char*> arguments;
    for (size_t at = 0; at < line.size(); at += strlen(&line[at]) + 1)
        if (std::find(without.begin(), without.end(), &line[at]) == without.end()) arguments.push_back(&line[at]);
    if (arguments.empty()) return "can't read the program's command line";
    if (!with.empty()) arguments.push_back(const_cast<char*>(with.c_str()));
    arguments.push_back(nullptr);
    return become(program_path(), arguments.data());
}

std::string process_become(const std::vector<std::string>& arguments, const std::string& folder) {
    std::vector<char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);
    const std::string program = find_program(arguments[0]);
    if (program.empty()) return arguments[0] + " not found";
    if (!folder.empty() && chdir(folder.c_str()) != 0) return strerror(errno);
    return become(program, pointers.data());
}

// Opens a pipe whose descriptors are above 2, because the child replaces the standard ones.
static bool open_pipe(int (&ends)[2]) {
    int made[2];
    if (pipe2(made, O_CLOEXEC) != 0) return false;
    for (int i = 0; i < 2; ++i) {
        ends[i] = made[i] > 2 ? made[i] : fcntl(made[i], F_DUPFD_CLOEXEC, 3);
        if (made[i] <= 2) close(made[i]);
    }
    return true;
}

static std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> list;
    for (std::string& text : texts) list.push_back(text.data());
    list.push_back(nullptr);
    return list;
}

static std::vector<std::string> merged_environment(const std::vector<std::string>& additions) {
    std::vector<std::string> result = additions;
    for (char** variable = environ; *variable; ++variable) {
        const size_t name = strcspn(*variable, "=") + 1;
        const bool replaced = std::any_of(additions.begin(), additions.end(), [&](const std::string& addition) {
            return strncmp(addition.c_str(), *variable, name) == 0;
        });
        if (!replaced) result.emplace_back(*variable);
    }
    return result;
}

static int child_stream(ProcessOutput where, int pipe_end, int nothing) {
    if (where == ProcessOutput::captured) return pipe_end;
    return where == ProcessOutput::discarded ? nothing : -1;
}

// Uses vfork, because fork would copy the page tables of the whole program, and cause faults at its next writes.
static pid_t spawn(const Launch& launch) {
    const pid_t pid = vfork();
    if (pid == 0) run_child(launch);
    return pid;
}

bool Process::start(const ProcessStart& what, std::string* error) {
    close();
    const auto fail = [&](int reason) {
        if (error) *error = "can't start " + (what.arguments.empty() ? "" : what.arguments[0]) + ": " + strerror(reason);
        return false;
    };
    if (what.arguments.empty()) return fail(EINVAL);

    std::vector<std::string> arguments = what.arguments;
    std::vector<std::string> environment = merged_environment(what.environment);
    const std::vector<char*> argument_list = pointers(arguments), environment_list = pointers(environment);

    int output[2] = {-1, -1}, failure[2] = {-1, -1};
    const int nothing = open("/dev/null", O_WRONLY | O_CLOEXEC);
    const bool ready = nothing >= 0 && open_pipe(output) && open_pipe(failure);
    int reason = errno;

    Launch launch = {};
    launch.arguments = const_cast<char**>(argument_list.data());
    launch.environment = const_cast<char**>(environment_list.data());
    launch.folder = what.folder.empty() ? nullptr : what.folder.c_str();
    launch.output = child_stream(what.output, output[1], nothing);
    launch.errors = child_stream(what.errors, output[1], nothing);
    launch.failure = failure[1];
    launch.has_group = has_group_ = !what.stays_with_us;
    launch.nice = what.low_priority ? 10 : 0;
    launch.largest_file = what.largest_file;
    launch.parent = getpid();

    pid_t pid = -1;
    if (ready) {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &launch.signals); // our handlers mustn't run in the child
        pid = spawn(launch);
        reason = errno;
        pthread_sigmask(SIG_SETMASK, &launch.signals, nullptr);
    }
    for (int end : {nothing, output[1], failure[1]}) {
        if (end >= 0) ::close(end);
    }
    // If the program starts, the pipe closes without having reported anything.
    const bool started = pid > 0 && ::read(failure[0], &reason, sizeof reason) == 0;
    if (failure[0] >= 0) ::close(failure[0]);
    if (!started) {
        if (output[0] >= 0) ::close(output[0]);
        if (pid > 0) waitpid(pid, nullptr, 0);
        return fail(reason);
    }
    pid_ = pid;
    output_ = output[0];
    exit_code_ = -1;
    return true;
}

int Process::read(void* to, size_t capacity, int timeout_ms) {
    pollfd ready = {output_, POLLIN, 0};
    const int count = poll(&ready, 1, timeout_ms);
    if (count < 0 && errno != EINTR) return 0;
    if (count <= 0) return -1;
    const ssize_t got = ::read(output_, to, std::min<size_t>(capacity, 1 << 30));
    return got > 0 ? static_cast<int>(got) : 0;
}

// Leaves the ended program as a zombie until close(). Its pid can't be reused before that, so kill() never hits another one.
bool Process::wait(int timeout_ms) {
    if (pid_ == 0 || exit_code_ >= 0) return true;
    const u64 deadline = monotonic_ns() + static_cast<u64>(std::max(timeout_ms, 0)) * 1000000;
    for (u64 pause = 200000;; pause = std::min<u64>(pause * 2, 10000000)) {
        siginfo_t info = {};
        const int result = waitid(P_PID, pid_, &info, WEXITED | WNOWAIT | (timeout_ms < 0 ? 0 : WNOHANG));
        if (result == 0 && info.si_pid == pid_) {
            exit_code_ = info.si_code == CLD_EXITED ? info.si_status : 128 + info.si_status;
            return true;
        }
        if (result != 0 && errno != EINTR) return true; // other code has already waited for it
        if (timeout_ms >= 0 && monotonic_ns() >= deadline) return false;
        if (timeout_ms >= 0) sleep_until_ns(std::min(deadline, monotonic_ns() + pause));
    }
}

void Process::kill() {
    if (pid_) ::kill(has_group_ ? -pid_ : pid_, SIGKILL);
}

void Process::close() {
    if (!pid_) return;
    kill();
    waitpid(pid_, nullptr, 0);
    ::close(output_);
    pid_ = 0;
    output_ = -1;
}

ProcessResult process_run(const ProcessStart& what, int timeout_ms, size_t output_limit) {
    ProcessResult result;
    Process process;
    result.started = process.start(what, &result.error);
    if (!result.started) return result;

    const u64 deadline = monotonic_ns() + static_cast<u64>(std::max(timeout_ms, 0)) * 1000000;
    const auto time_left = [&] { return timeout_ms < 0 || monotonic_ns() < deadline; };

    // Reads until the stream or the program ends. Other processes that the program has started may keep the stream open.
    char block[16384];
    for (bool ended = false;;) {
        const int count = process.read(block, sizeof block, ended ? 0 : 20);
        if (count > 0) {
            result.output.append(block, std::min<size_t>(count, output_limit - result.output.size()));
        } else if (count == 0 || ended) {
            break;
        } else {
            ended = process.wait(0);
        }
        if (!time_left()) break;
    }
    const u64 now = monotonic_ns();
    const int rest_ms = deadline > now ? static_cast<int>((deadline - now) / 1000000) + 1 : 0;
    result.timed_out = !process.wait(timeout_ms < 0 ? -1 : rest_ms);
    if (result.timed_out) {
        process.kill();
        process.wait();
    }
    result.exit_code = process.exit_code();
    return result;
}

int process_run_lines(const ProcessStart& what, const std::function<void(const std::string&)>& take, std::string& error) {
    constexpr size_t LONGEST_LINE = 16383;
    Process process;
    if (!process.start(what, &error)) return -1;
    std::string line;
    char block[1024];
    for (int count; (count = process.read(block, sizeof block)) != 0;)
        for (const char c : std::string_view(block, size_t(std::max(count, 0)))) {
            if (c == '\n') {
                take(line);
                line.clear();
            } else if (c != '\r' && line.size() < LONGEST_LINE) {
                line += c;
            }
        }
    if (!line.empty()) take(line);
    process.wait();
    return process.exit_code();
}

ProcessFigures process_figures() {
    constexpr long BLOCKS_PER_KIB = 2;
    struct rusage usage;
    if (getrusage(RUSAGE_SELF, &usage) != 0) return {};
    return {u32(usage.ru_minflt + usage.ru_majflt), u32(usage.ru_inblock / BLOCKS_PER_KIB)};
}
