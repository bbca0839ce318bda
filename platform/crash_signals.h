// Calls a function of the program after a fatal fault, such as a bad address, a bad instruction or a division by zero.
#pragma once

#include "common/types.h"

enum class FaultAccess { none, read, write, execute };

struct CrashInfo {
    int signal; // SIGSEGV, SIGBUS, SIGILL or SIGFPE
    FaultAccess access;
    u64 fault_address; // for SIGSEGV and SIGBUS, the address that was accessed
    u64 instruction_pointer;
    u64 stack_pointer;
    u64 stack_lowest, stack_end; // bounds of the stack of the faulting thread or fiber
    u64 rax, rcx, rdx, r8, r9;   // 0 on processors other than x86-64
    int thread_id;
};

// Called on the faulting thread, with a separate stack of 128 KiB, while the other threads continue. The handler may only do
// what signal handlers may: no allocation, no stdio, no locks. When it returns, the signal ends the program as usual. A fault
// inside the handler ends the program at once. If several threads fault, the first one reports, and the others wait.
using CrashHandler = void (*)(const CrashInfo& crash);

// Installs the handler. Call this once, early, on the main thread.
void crash_signals_install(CrashHandler handler);

// Gives the calling thread a stack for the handler, which is freed when the thread ends. Without it, a stack overflow on that
// thread ends the program without a report. crash_signals_install does this for the main thread.
void crash_signals_add_thread();
