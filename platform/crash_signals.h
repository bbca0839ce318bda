// A host fault (bad address, bad instruction, division) calls one function of ours before the program dies.
#pragma once

#include "common/types.h"

enum class FaultAccess { none, read, write, execute };

struct CrashInfo {
    int signal; // SIGSEGV, SIGBUS, SIGILL or SIGFPE
    FaultAccess access;
    u64 fault_address; // for SIGSEGV and SIGBUS the address that was touched
    u64 instruction_pointer;
    u64 stack_pointer;
    u64 stack_lowest, stack_end; // of the faulting thread or fiber
    u64 rax, rcx, rdx, r8, r9;   // 0 on other processors
    int thread_id;
};

// Runs on the faulting thread, on a stack of its own (128 KiB), while other threads go on. May only do what
// signal handlers may: no allocation, no stdio, no locks. When it returns, the signal ends the program as if
// unhandled; a fault inside it ends the program at once. If several threads fault, the first one reports and
// the others wait.
using CrashHandler = void (*)(const CrashInfo& crash);

// Call once, early, on the main thread.
void crash_signals_install(CrashHandler handler);

// Gives the calling thread a stack for the handler; without one, a stack overflow there ends the program without a report.
// crash_signals_install does this for the main thread. Freed when the thread ends.
void crash_signals_add_thread();
