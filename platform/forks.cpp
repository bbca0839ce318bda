#include "platform/forks.h"

#include <csignal>
#include <initializer_list>
#include <pthread.h>
#include <sys/prctl.h>

static thread_local bool t_tied;

// Runs in the new process, where our own handlers would only set a flag.
static void tie() {
    if (!t_tied) return;
    for (int number : {SIGINT, SIGTERM, SIGHUP}) signal(number, SIG_DFL);
    prctl(PR_SET_PDEATHSIG, SIGKILL);
}

TiedForks::TiedForks() {
    [[maybe_unused]] static const int s_registered = pthread_atfork(nullptr, nullptr, tie);
    t_tied = true;
}
TiedForks::~TiedForks() { t_tied = false; }
