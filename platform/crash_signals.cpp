#include "platform/crash_signals.h"
#include "platform/fibers.h"
#include "platform/native_stack.h"
#include "platform/native_stack_local.h"
#include <atomic>
#include <csignal>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>

static constexpr int fault_signals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE};
static constexpr size_t report_stack_bytes = 128 * 1024;

static CrashHandler s_handler;

// The thread's stack for signal handlers. The previous one is restored when the thread ends.
struct ReportStack {
    void* memory = nullptr;
    stack_t previous = {};

    ~ReportStack() {
        if (!memory) return;
        sigaltstack(&previous, nullptr);
        munmap(memory, report_stack_bytes);
    }
};
static thread_local ReportStack s_report_stack;

void crash_signals_add_thread() {
    psx_fiber_convert_thread(); // finds the stack's bounds, which isn't possible in a handler
    if (s_report_stack.memory) return;
    void* memory = mmap(nullptr, report_stack_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) return;
    stack_t stack = {};
    stack.ss_sp = memory;
    stack.ss_size = report_stack_bytes;
    if (sigaltstack(&stack, &s_report_stack.previous) != 0) {
        munmap(memory, report_stack_bytes);
        return;
    }
    s_report_stack.memory = memory;
}

#if defined(__x86_64__)

static void read_registers(const mcontext_t& machine, CrashInfo& crash) {
    const auto& registers = machine.gregs;
    crash.instruction_pointer = registers[REG_RIP];
    crash.stack_pointer = registers[REG_RSP];
    crash.rax = registers[REG_RAX];
    crash.rcx = registers[REG_RCX];
    crash.rdx = registers[REG_RDX];
    crash.r8 = registers[REG_R8];
    crash.r9 = registers[REG_R9];

    constexpr int page_fault = 14, was_write = 2, was_fetch = 16;
    if (registers[REG_TRAPNO] != page_fault) return;
    crash.access = registers[REG_ERR] & was_fetch   ? FaultAccess::execute
                   : registers[REG_ERR] & was_write ? FaultAccess::write
                                                    : FaultAccess::read;
}

#elif defined(__aarch64__)

// Returns ESR_EL1, the processor's description of the fault, from the records that the kernel adds to the registers. Returns 0
// if there is no such record, as for signals that aren't faults.
static u64 fault_syndrome(const u8* records) {
    for (;;) {
        const auto* record = reinterpret_cast<const esr_context*>(records);
        if (record->head.magic == ESR_MAGIC) return record->esr;
        if (record->head.magic == 0) return 0; // the end of the list
        records += record->head.size;
    }
}

static void read_registers(const mcontext_t& machine, CrashInfo& crash) {
    crash.instruction_pointer = machine.pc;
    crash.stack_pointer = machine.sp;

    constexpr int instruction_abort = 0x20, data_abort = 0x24, was_write = 0x40;
    const u64 syndrome = fault_syndrome(machine.__reserved);
    const int reason = syndrome >> 26 & 0x3F;
    if (reason == instruction_abort) crash.access = FaultAccess::execute;
    if (reason == data_abort) crash.access = syndrome & was_write ? FaultAccess::write : FaultAccess::read;
}

#else

static void read_registers(const mcontext_t&, CrashInfo&) {}

#endif

static void handle_fault(int signal_number, siginfo_t* info, void* context) {
    leave_broken_stack_walk();
    static std::atomic<bool> s_reporting;
    while (s_reporting.exchange(true)) pause(); // another thread is reporting and will end the program

    CrashInfo crash = {};
    crash.signal = signal_number;
    crash.thread_id = current_thread_id();
    crash.fault_address = reinterpret_cast<u64>(info->si_addr);
    read_registers(static_cast<ucontext_t*>(context)->uc_mcontext, crash);
    uintptr_t lowest, end;
    psx_fiber_stack_bounds(&lowest, &end);
    crash.stack_lowest = lowest;
    crash.stack_end = end;
    s_handler(crash);

    signal(signal_number, SIG_DFL);
    raise(signal_number); // stays pending until this handler returns
}

void crash_signals_install(CrashHandler handler) {
    s_handler = handler;
    crash_signals_add_thread();
    u64 first_use[4];
    own_stack(first_use, 4); // loads the unwinder's library, which isn't possible in a handler

    struct sigaction action = {};
    action.sa_sigaction = handle_fault;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigemptyset(&action.sa_mask);
    for (int number : fault_signals) sigaddset(&action.sa_mask, number);
    for (int number : fault_signals) sigaction(number, &action, nullptr);
}
