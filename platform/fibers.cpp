#include "platform/fibers.h"
#include "platform/sanitizers.h"
#include <cstdio>
#include <cstdlib>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#if defined(__x86_64__) && !defined(PORTABLE_STACK_SWITCH)
#define OWN_SWITCH 1
#else
#define OWN_SWITCH 0
#include <ucontext.h>
#endif

// More than one page, because a large stack frame could skip a single page.
static constexpr size_t guard_bytes = 64 * 1024;

struct PsxFiber {
    void (*entry)(void*);
    void* param;
    void* mapping; // memory of the guard and the stack; null for the thread's own stack
    size_t mapping_bytes;
    uintptr_t stack_lowest, stack_end;
#if OWN_SWITCH
    void* stack_pointer; // valid while the fiber is suspended
#else
    ucontext_t context;
#endif
#if BUILT_WITH_ASAN
    void* fake_stack;
#endif
#if BUILT_WITH_TSAN
    void* shadow;
#endif
};

static thread_local PsxFiber s_thread_fiber;
static thread_local PsxFiber* s_current;

// The first function on a new stack. It needs gnu::used, because some compilers don't see that the assembly code calls it.
extern "C" [[gnu::used]] void psx_fiber_main() {
#if BUILT_WITH_ASAN
    __sanitizer_finish_switch_fiber(nullptr, nullptr, nullptr);
#endif
    s_current->entry(s_current->param);
    fputs("psxtovel: a fiber's entry function returned\n", stderr);
    abort();
}

#if OWN_SWITCH

extern "C" void psx_fiber_swap_stacks(void** save_stack_pointer, void* load_stack_pointer);
extern "C" void psx_fiber_begin();

// A suspended stack contains, from its pointer up: floating-point modes, r15 to r12, rbx, rbp, the address to resume at. Stack
// walks end in these functions, which are too short to be worth describing to a debugger.
asm(R"(
    .text
    .p2align 4
    .globl psx_fiber_swap_stacks
    .type psx_fiber_swap_stacks, @function
psx_fiber_swap_stacks:
    .cfi_startproc
    .cfi_undefined rip
    push %rbp
    push %rbx
    push %r12
    push %r13
    push %r14
    push %r15
    sub $8, %rsp
    stmxcsr (%rsp)
    fnstcw 4(%rsp)
    mov %rsp, (%rdi)
    mov %rsi, %rsp
    ldmxcsr (%rsp)
    fldcw 4(%rsp)
    add $8, %rsp
    pop %r15
    pop %r14
    pop %r13
    pop %r12
    pop %rbx
    pop %rbp
    pop %rdx
    jmp *%rdx
    .cfi_endproc
    .size psx_fiber_swap_stacks, . - psx_fiber_swap_stacks

    .p2align 4
    .globl psx_fiber_begin
    .type psx_fiber_begin, @function
psx_fiber_begin:
    .cfi_startproc
    .cfi_undefined rip
    call psx_fiber_main
    ud2
    .cfi_endproc
    .size psx_fiber_begin, . - psx_fiber_begin
)");

static void prepare_stack(PsxFiber* fiber) {
    struct Suspended {
        u32 mxcsr;
        u32 x87_control;
        u64 r15, r14, r13, r12, rbx, rbp;
        void (*go_on_at)();
    };
    auto* top = reinterpret_cast<Suspended*>(fiber->stack_end) - 1;
    asm("stmxcsr %0" : "=m"(top->mxcsr));
    asm("fnstcw %0" : "=m"(top->x87_control));
    top->go_on_at = psx_fiber_begin;
    fiber->stack_pointer = top;
}

static void swap_stacks(PsxFiber* from, PsxFiber* to) { psx_fiber_swap_stacks(&from->stack_pointer, to->stack_pointer); }

#else

static void prepare_stack(PsxFiber* fiber) {
    getcontext(&fiber->context);
    fiber->context.uc_stack.ss_sp = reinterpret_cast<void*>(fiber->stack_lowest);
    fiber->context.uc_stack.ss_size = fiber->stack_end - fiber->stack_lowest;
    fiber->context.uc_link = nullptr;
    makecontext(&fiber->context, psx_fiber_main, 0);
}

static void swap_stacks(PsxFiber* from, PsxFiber* to) { swapcontext(&from->context, &to->context); }

#endif

PsxFiber* psx_fiber_convert_thread() {
    if (s_current) return s_current;

    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
        void* lowest = nullptr;
        size_t size = 0;
        pthread_attr_getstack(&attributes, &lowest, &size);
        pthread_attr_destroy(&attributes);
        s_thread_fiber.stack_lowest = reinterpret_cast<uintptr_t>(lowest);
        s_thread_fiber.stack_end = s_thread_fiber.stack_lowest + size;
    }
#if BUILT_WITH_TSAN
    s_thread_fiber.shadow = __tsan_get_current_fiber();
#endif
    return s_current = &s_thread_fiber;
}

PsxFiber* psx_fiber_current() { return s_current; }

PsxFiber* psx_fiber_create(size_t stack_bytes, void (*entry)(void*), void* param) {
    const size_t page = sysconf(_SC_PAGESIZE);
    if (stack_bytes > SIZE_MAX / 2) return nullptr;
    const size_t bytes = guard_bytes + (stack_bytes + page - 1) / page * page;

    auto* fiber = static_cast<PsxFiber*>(calloc(1, sizeof(PsxFiber)));
    if (!fiber) return nullptr;
    void* mapping = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    if (mapping == MAP_FAILED) {
        free(fiber);
        return nullptr;
    }
    fiber->entry = entry;
    fiber->param = param;
    fiber->mapping = mapping;
    fiber->mapping_bytes = bytes;
    fiber->stack_lowest = reinterpret_cast<uintptr_t>(mapping) + guard_bytes;
    fiber->stack_end = reinterpret_cast<uintptr_t>(mapping) + bytes;
    if (mprotect(mapping, guard_bytes, PROT_NONE) != 0) {
        munmap(mapping, bytes);
        free(fiber);
        return nullptr;
    }
#if BUILT_WITH_TSAN
    fiber->shadow = __tsan_create_fiber(0);
#endif
    prepare_stack(fiber);
    return fiber;
}

void psx_fiber_switch(PsxFiber* fiber) {
    PsxFiber* from = s_current;
    if (fiber == from) return;
    s_current = fiber;
#if BUILT_WITH_ASAN
    __sanitizer_start_switch_fiber(&from->fake_stack, reinterpret_cast<void*>(fiber->stack_lowest),
                                   fiber->stack_end - fiber->stack_lowest);
#endif
#if BUILT_WITH_TSAN
    __tsan_switch_to_fiber(fiber->shadow, 0);
#endif
    swap_stacks(from, fiber);
#if BUILT_WITH_ASAN
    __sanitizer_finish_switch_fiber(from->fake_stack, nullptr, nullptr);
#endif
}

void psx_fiber_destroy(PsxFiber* fiber) {
    if (!fiber || !fiber->mapping) return; // a thread's own record is freed with the thread
#if BUILT_WITH_ASAN
    __asan_unpoison_memory_region(fiber->mapping, fiber->mapping_bytes);
#endif
#if BUILT_WITH_TSAN
    __tsan_destroy_fiber(fiber->shadow);
#endif
    munmap(fiber->mapping, fiber->mapping_bytes);
    free(fiber);
}

void psx_fiber_stack_bounds(uintptr_t* lowest, uintptr_t* end) {
    *lowest = s_current ? s_current->stack_lowest : 0;
    *end = s_current ? s_current->stack_end : 0;
}
