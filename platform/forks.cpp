#include "platform/forks.h"

#include <csignal>
#include <initializer_list>
#include <pthread.h>
#include <sys/prctl.h>

static thread_local bool t_tied;

// Runs in the forked process. Restores the default action of signals, because the program's handlers would only set a flag. Has
// the kernel end the process when its parent ends.
static void end_with_parent() {
    if (!t_tied) return;
    for (int number : {SIGINT, SIGTERM, SIGHUP}) signal(number, SIG_DFL);
    prctl(PR_SET_PDEATHSIG, SIGKILL);
}

TiedForks::TiedForks() {
    [[maybe_unused]] static const int s_registered = pthread_atfork(nullptr, nullptr, end_with_parent);
    t_tied = true;
}
TiedForks::~TiedForks() { t_tied = false; }
