#include "runtime/core/traps.h"
#include "runtime/reports/crash_report.h"

#include "common/log.h"
#include "platform/crash_signals.h"
#include "platform/native_stack.h"
#include "runtime/reports/freeze_watch.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <initializer_list>
#include <new>
#include <unistd.h>

void (*g_psx_post_mortem)(const char* reason);

void psx_crash_trace_halt(const char* reason) {
    psx_crash_trace_dump(reason);
    freeze_heartbeat_fatal_dump(false);
    if (g_psx_post_mortem) g_psx_post_mortem(reason);
}

// --- Exit requests ---

static volatile sig_atomic_t s_exit_asked, s_exit_begun;
enum { PATIENCE_SECONDS = 2, DEVICES_SECONDS = 5 };

// Seconds until the program is ended; 0 if it may take any time. They are counted one by one, so that the program still has time
// to react after it couldn't run for a while, because the machine or its disk was busy.
static std::atomic<int> s_seconds_left;
static void give_time(int seconds) {
    s_seconds_left = seconds;
    alarm(seconds > 0);
}

static void psx_soft_exit_handler(int number) {
    psx_crash_trace_set_exit_origin(number == SIGINT    ? "signal_sigint"
                                    : number == SIGTERM ? "signal_sigterm"
                                                        : "console_close");
    s_exit_asked = 1;
    if (s_exit_begun) return;
    give_time(PATIENCE_SECONDS);
    if (s_exit_begun) give_time(0); // another thread has just begun the exit, which may take any time
}

static void second_has_passed(int) {
    int left = s_seconds_left;
    if (!left || !s_seconds_left.compare_exchange_strong(left, left - 1)) return;
    if (left > 1) {
        alarm(1);
        return;
    }
    if (!g_psx_fatal_reason) psx_crash_trace_dump("no reaction");
    _exit(0);
}

void psx_exit_begins() {
    s_exit_begun = 1;
    give_time(0);
}

void psx_exit_needs_only_devices() { give_time(DEVICES_SECONDS); }

bool psx_exit_requested() {
    if (s_exit_asked && !s_exit_begun) psx_exit_begins();
    return s_exit_asked;
}

// --- Faults ---

static int s_main_thread;
static char s_abort_reason[256]; // empty if only the signal is known

static void report_crash(const CrashInfo& crash) {
    static const char TEXT[] = "psxtovel: the program has crashed; see psx_last_run_report.json\n";
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, TEXT, sizeof TEXT - 1);
    psx_crash_trace_dump("seh", &crash);
    if (!g_psx_fatal_reason) g_psx_fatal_reason = "seh";
    freeze_heartbeat_fatal_dump(true);
}

static void psx_signal_handler(int number) {
    if (!*s_abort_reason) snprintf(s_abort_reason, sizeof s_abort_reason, "signal_%d", number);
    psx_crash_trace_dump(s_abort_reason);
    if (!g_psx_fatal_reason) g_psx_fatal_reason = s_abort_reason;
    freeze_heartbeat_fatal_dump(true);
    signal(number, SIG_DFL);
    raise(number);
}

// Reports an uncaught exception. The usual cause is that the computer has run out of memory.
static void report_exception() {
    try {
        if (const std::exception_ptr exception = std::current_exception()) std::rethrow_exception(exception);
    } catch (const std::bad_alloc&) {
        snprintf(s_abort_reason, sizeof s_abort_reason, "out of memory");
    } catch (const std::exception& e) {
        snprintf(s_abort_reason, sizeof s_abort_reason, "%s", e.what());
    } catch (...) {
    }
    if (!*s_abort_reason) abort();
    if (current_thread_id() == s_main_thread) psx_fatal_halt(s_abort_reason, HALT_PROGRAM_FAILED);
    log_error("%s", s_abort_reason);
    g_psx_fatal_reason = s_abort_reason;
    psx_crash_trace_dump(s_abort_reason);
    if (g_psx_show_halt) g_psx_show_halt(HALT_PROGRAM_FAILED); // the game may continue or end while this is shown
    abort();
}

static void psx_atexit_handler() {
    psx_exit_begins(); // there must be no timeout while files may still have to be written
    if (!g_psx_fatal_reason) psx_crash_trace_dump("atexit");
}

// --- Start-up ---

static void handle(int number, void (*handler)(int)) {
    struct sigaction action = {};
    sigaction(number, nullptr, &action);
    if (action.sa_handler == SIG_IGN) return; // the parent process wants this signal to be ignored
    action = {};
    action.sa_handler = handler;
    action.sa_flags = SA_RESTART;
    sigaction(number, &action, nullptr);
}

void psx_crash_trace_install_handlers() {
    s_main_thread = current_thread_id();
    std::set_terminate(report_exception);
    g_psx_report_halt = psx_crash_trace_halt;
    for (int number : {SIGINT, SIGTERM, SIGHUP}) handle(number, psx_soft_exit_handler);
    handle(SIGALRM, second_has_passed);
    handle(SIGABRT, psx_signal_handler);
    crash_signals_install(report_crash);
    atexit(psx_atexit_handler);
}
