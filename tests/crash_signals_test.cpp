// Tests the reports that a crashing process writes about itself, and safe access to stacks and memory that may be invalid.
//
// On an emulated processor, these tests need a full virtual machine, because qemu-user lacks process_vm_readv.
#include "platform/crash_signals.h"
#include "platform/fibers.h"
#include "platform/native_stack.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace {

// Writes the details in one line, without stdio's buffers.
void print_crash(const CrashInfo& crash) {
    static const char* const access[] = {"none", "read", "write", "execute"};
    static LoadedModule modules[200];
    u64 frames[64];
    char line[256];
    const LoadedModule* module = module_of(crash.instruction_pointer, modules, loaded_modules(modules, 200));
    const int length = snprintf(
        line, sizeof line, "signal %d %s at 0x%llx, stack %s, code %s, walk %s\n", crash.signal,
        access[static_cast<int>(crash.access)], static_cast<unsigned long long>(crash.fault_address),
        crash.stack_pointer + 70000 > crash.stack_lowest && crash.stack_pointer < crash.stack_end ? "known" : "unknown",
        module == &modules[0] ? "ours" : "elsewhere", own_stack(frames, 64) > 2 ? "done" : "failed");
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, line, length);
}

void* volatile s_bad = reinterpret_cast<void*>(0x10);
volatile int s_zero;

__attribute__((no_sanitize("undefined", "address"))) void write_badly() { *static_cast<volatile int*>(s_bad) = 1; }
__attribute__((no_sanitize("undefined", "address"))) void read_badly() {
    [[maybe_unused]] const int value = *static_cast<volatile int*>(s_bad);
}
[[maybe_unused]] __attribute__((no_sanitize("undefined"))) void divide_badly() { s_zero = 100 / s_zero; }
__attribute__((no_sanitize("undefined"))) void jump_badly() { reinterpret_cast<void (*)()>(s_bad)(); }
void illegal_instruction() { asm(".long -1"); } // undefined on x86-64 and ARM; __builtin_trap is a breakpoint on ARM
void sent_from_outside() { kill(getpid(), SIGSEGV), pause(); }

__attribute__((noinline, no_sanitize("undefined", "address"))) int run_away(int depth) {
    volatile char frame[1000];
    frame[depth % 1000] = 1;
    return depth < 0 ? 0 : run_away(depth + 1) + frame[0];
}
void overflow_a_fiber() {
    psx_fiber_convert_thread();
    psx_fiber_switch(psx_fiber_create(
        256 * 1024, [](void*) { run_away(0); }, nullptr));
}
void fail_on_a_thread() {
    std::thread([] {
        crash_signals_add_thread();
        write_badly();
    }).join();
}

TEST(CrashSignals, ReportThenDieOfTheSignal) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const struct {
        void (*fail)();
        int signal;
        const char* line;
    } cases[] = {
        {write_badly, SIGSEGV, "signal 11 write at 0x10, stack known, code ours, walk done"},
        {read_badly, SIGSEGV, "signal 11 read at 0x10, stack known, code ours, walk done"},
        {jump_badly, SIGSEGV, "signal 11 execute at 0x10, stack known, code elsewhere, walk done"},
#ifndef __aarch64__ // ARM returns 0 for a division by zero
        {divide_badly, SIGFPE, "signal 8 none at .*, stack known, code ours"},
#endif
        {illegal_instruction, SIGILL, "signal 4 none at .*, stack known, code ours"},
        {sent_from_outside, SIGSEGV, "signal 11 none"},
        {overflow_a_fiber, SIGSEGV, "signal 11 write at .*, stack known, code ours, walk done"},
        {fail_on_a_thread, SIGSEGV, "signal 11 write at 0x10, stack known, code ours"},
    };
    for (const auto& c : cases) {
        EXPECT_EXIT((crash_signals_install(print_crash), c.fail()), testing::KilledBySignal(c.signal), c.line);
    }
}

TEST(NativeStack, InvalidMemoryIsReadAsFarAsPossible) {
    const size_t page = sysconf(_SC_PAGESIZE);
    auto* memory = static_cast<u8*>(mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_NE(memory, MAP_FAILED);
    memory[page - 1] = 0x5A;
    mprotect(memory + page, page, PROT_NONE);
    u8 copy[100] = {};
    EXPECT_EQ(read_own_memory(reinterpret_cast<u64>(memory) + page - 10, copy, sizeof copy), 10u);
    EXPECT_EQ(copy[9], 0x5A);
    EXPECT_EQ(read_own_memory(0, copy, sizeof copy), 0u);
    EXPECT_EQ(read_own_memory(0xFFFFFFFFFFFFFFF8, copy, sizeof copy), 0u);
    munmap(memory, 2 * page);
}

std::atomic<int> s_worker;
std::atomic<bool> s_done;

// Runs until the test is done, on a fiber like the guest's threads.
void spin(void* home) {
    s_worker = current_thread_id();
    while (!s_done) {
    }
    psx_fiber_switch(static_cast<PsxFiber*>(home));
}
void spin_on_a_fiber() {
    PsxFiber* fiber = psx_fiber_create(256 * 1024, spin, psx_fiber_convert_thread());
    psx_fiber_switch(fiber);
    psx_fiber_destroy(fiber);
}

TEST(NativeStack, AnotherThreadsStackIsWalkedWhileItRuns) {
    s_done = false;
    std::thread worker(spin_on_a_fiber);
    while (s_worker == 0) {
    }
    const u64 function = reinterpret_cast<u64>(&spin);
    for (int i = 0; i < 20; ++i) {
        u64 frames[128];
        const int count = thread_stack(s_worker, frames, 128);
        EXPECT_GT(count, 1);
        EXPECT_TRUE(std::any_of(frames, frames + count, [&](u64 at) { return at - function < 4096; }));
    }
    s_done = true;
    worker.join();
    u64 frames[4];
    EXPECT_EQ(thread_stack(s_worker, frames, 4), 0) << "a thread that has ended";
}

} // namespace
