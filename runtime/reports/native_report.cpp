// Adds the host's processor, stack and modules to the crash report.
#include "platform/crash_signals.h"
#include "platform/fibers.h"
#include "platform/native_stack.h"
#include "runtime/reports/crash_report_local.h"

#include <algorithm>
#include <csignal>
#include <cstring>

static LoadedModule s_modules[REPORTED_MODULES];
static int s_module_count;

using ull = unsigned long long;

// --- The fault ---

// Converts a signal to the exception code that readers of the report expect, on every operating system.
static u32 exception_code(int signal_number) {
    switch (signal_number) {
    case SIGSEGV: return 0xC0000005;
    case SIGBUS: return 0xC0000006;
    case SIGILL: return 0xC000001D;
    case SIGFPE: return 0xC0000094;
    default: return u32(signal_number);
    }
}

static const char* access_name(const CrashInfo& crash) {
    static const char* const NAMES[] = {"?", "read", "write", "execute"};
    return NAMES[int(crash.access)];
}

static const char* file_part(const char* path) {
    const char* slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

// Lists words near the stack pointer that point into the code of the program or of a library.
static void add_stack_scan(JsonText& out, u64 stack_pointer) {
    enum { WORDS = 512, MOST = 24 };
    u64 words[WORDS];
    const size_t count = read_own_memory(stack_pointer, words, sizeof words) / 8;
    out.raw("    \"stack_scan\": [");
    for (size_t i = 0, listed = 0; i < count && listed < MOST; i++) {
        const LoadedModule* module = module_of(words[i], s_modules, s_module_count);
        if (!module) continue;
        out.format("%s\n      {\"module\": ", listed++ ? "," : "");
        report_text(out, file_part(module->path), 520);
        out.format(", \"offset\": \"0x%llX\"}", ull(words[i] - module->base));
    }
    out.raw("\n    ]\n");
}

void report_fault(JsonText& out, const CrashInfo& crash) {
    s_module_count = loaded_modules(s_modules, REPORTED_MODULES);
    const u64 at = crash.instruction_pointer;
    const LoadedModule* module = module_of(at, s_modules, s_module_count);
    out.format("  \"seh\": {\n    \"code\": \"0x%08X\",\n    \"address\": \"0x%llx\",\n    \"access\": \"%s\",\n",
               exception_code(crash.signal), ull(at), access_name(crash));
    out.format("    \"fault_addr\": \"0x%llx\",\n    \"rip\": \"0x%llX\",\n    \"rsp\": \"0x%llX\",\n",
               ull(crash.signal == SIGSEGV ? crash.fault_address : 0), ull(at), ull(crash.stack_pointer));
    out.format("    \"stack_base\": \"0x%llX\",\n    \"stack_limit\": \"0x%llX\",\n    \"thread_id\": %d,\n",
               ull(crash.stack_end), ull(crash.stack_lowest), crash.thread_id);
    out.format("    \"registers\": {\"rax\": \"0x%llX\", \"rcx\": \"0x%llX\", \"rdx\": \"0x%llX\", "
               "\"r8\": \"0x%llX\", \"r9\": \"0x%llX\"},\n",
               ull(crash.rax), ull(crash.rcx), ull(crash.rdx), ull(crash.r8), ull(crash.r9));
    out.raw("    \"module\": ");
    report_text(out, module ? module->path : "", 520);
    const u64 base = module ? module->base : 0;
    out.format(",\n    \"module_base\": \"0x%llx\",\n    \"module_offset\": \"0x%llX\",\n", ull(base), ull(at - base));
    add_stack_scan(out, crash.stack_pointer);
    out.raw("  },\n");
}

// --- The stack ---

// Returns true if the instruction before `address` is a call. The address must be in the program's own code.
#if defined(__aarch64__)
static bool follows_call(u64 address) {
    u32 before;
    memcpy(&before, reinterpret_cast<const u8*>(address) - 4, 4);
    return (address & 3) == 0 && (before >> 26 == 0x25 || (before & 0xFFFFFC1F) == 0xD63F0000);
}
#else
static bool follows_call(u64 address) {
    const u8* next = reinterpret_cast<const u8*>(address);
    // A call to a fixed address, or through a table.
    if (next[-5] == 0xE8 || (next[-6] == 0xFF && next[-5] == 0x15)) return true;
    // A call through a pointer near the start of a record.
    if (next[-4] == 0xFF && (next[-3] & 0xF8) == 0x50) return true;
    const u8 operand = next[-2] & 0xF8;
    // A call through a register, or through the first field of a record.
    return next[-3] == 0xFF && (operand == 0xD0 || operand == 0x10);
}
#endif

namespace {

// The return addresses on the stack, innermost first. Equal addresses in a row form a run. The first few different addresses
// are also counted.
struct Frames {
    enum : u32 { MOST_RUNS = 256, MOST_KINDS = 24, MOST = 300000 };
    struct Entry {
        u32 offset, count;
    };
    Entry runs[MOST_RUNS], kinds[MOST_KINDS];
    u32 run_count, kind_count, total; // run_count keeps counting when the list is full
    u32 last;

    void add(u32 offset) {
        if (!total++ || offset != last) run_count++;
        last = offset;
        if (run_count <= MOST_RUNS) runs[run_count - 1] = {offset, runs[run_count - 1].count + 1};

        Entry* kind = std::find_if(kinds, kinds + kind_count, [&](const Entry& k) { return k.offset == offset; });
        if (kind != kinds + kind_count)
            kind->count++;
        else if (kind_count < MOST_KINDS)
            kinds[kind_count++] = {offset, 1};
    }
};

} // namespace

static void walk_stack(Frames& frames, const LoadedModule& program, u64 from, u64 end) {
    u64 words[512];
    for (u64 at = from & ~7ull; at < end;) {
        const size_t size = std::min<u64>(sizeof words, end - at);
        const size_t count = read_own_memory(at, words, size) / 8;
        for (size_t i = 0; i < count && frames.total < Frames::MOST; i++) {
            const bool ours = words[i] >= program.text_lo + 7 && words[i] < program.text_hi;
            if (ours && follows_call(words[i])) frames.add(u32(words[i] - program.base));
        }
        if (count * 8 < size || frames.total == Frames::MOST) return;
        at += size;
    }
}

static void add_frames(JsonText& out, const char* name, const Frames::Entry* entries, u32 count) {
    out.format("    \"%s\": [", name);
    for (u32 i = 0; i < count; i++)
        out.format("%s{\"rva\":\"0x%X\",\"n\":%u}", i ? "," : "", entries[i].offset, entries[i].count);
    out.raw("]");
}

void report_native_stack(JsonText& out, const CrashInfo* crash) {
    s_module_count = loaded_modules(s_modules, REPORTED_MODULES);
    const LoadedModule& program = s_modules[0];
    uintptr_t lowest, end;
    psx_fiber_stack_bounds(&lowest, &end);
    u64 from = reinterpret_cast<u64>(__builtin_frame_address(0));
    if (crash) from = crash->stack_pointer, end = crash->stack_end;

    static Frames s_frames;
    s_frames = {};
    if (s_module_count) walk_stack(s_frames, program, from, end);
    out.format("  \"native_stack\": {\n    \"module_base\": \"0x%llX\",\n    \"text_lo_rva\": \"0x%llX\",\n"
               "    \"text_hi_rva\": \"0x%llX\",\n",
               ull(program.base), ull(program.text_lo - program.base), ull(program.text_hi - program.base));
    const u32 runs = std::min<u32>(s_frames.run_count, Frames::MOST_RUNS);
    add_frames(out, "frames", s_frames.runs, runs);
    out.format(",\n    \"total_frames\": %u,\n    \"runs_emitted\": %u,\n", s_frames.total, runs);
    add_frames(out, "histogram", s_frames.kinds, s_frames.kind_count);
    out.raw("\n  },\n");
}
