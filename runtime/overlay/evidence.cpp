#include "runtime/overlay/evidence.h"

#include "runtime/core/code_tables.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/capture.h"
#include "runtime/overlay/native_code.h"

#include <bitset>
#include <cstdlib>
#include <cstring>

bool g_code_evidence;

namespace {

enum : u32 { PAGE = 0x1000, PAGES = RAM_BYTES_MAX / PAGE, WORDS = RAM_BYTES_MAX / 4, USER_RAM = 0x10000 };
enum : u32 { KSEG0 = 0x80000000, BLOCK_WORDS = (1 << WATCH_SHIFT) / 4, RA = 31 };

// One bit for each word of RAM: blocks that the guest has reached, instructions that ran, and functions that were called.
std::bitset<WORDS> s_seen, s_executed, s_called;
std::bitset<PAGES> s_new_pages;
u32 s_news;
u64 s_learned;

// Hashes of the addresses and contents of all blocks that have been new. These blocks don't count as new again when the game
// reloads them.
enum : u32 { MOST_KNOWN = 1 << 16, SLOTS = 2 * MOST_KNOWN };
u64* s_known; // allocated while evidence is recorded
u32 s_known_count;

bool learn(u64 block) {
    u32 slot = (u32)(block * 0x9E3779B97F4A7C15ull >> 47);
    for (; s_known[slot]; slot = (slot + 1) % SLOTS)
        if (s_known[slot] == block) return false;
    if (s_known_count == MOST_KNOWN) return false;
    s_known[slot] = block;
    s_known_count++;
    return true;
}

u32 word_at(u32 word) {
    u32 value;
    memcpy(&value, memory_get_ram_ptr() + 4 * word, 4);
    return value;
}

// Returns whether the address belongs to a program. Programs run in KSEG0. The kernel doesn't count, because it has its own
// translation.
bool is_program_code(u32 pc) { return pc >> 29 == 4 && !(pc & (NOT_MAIN_RAM | 3)) && (pc & g_psx_ram_mask) >= USER_RAM; }
u32 word_of(u32 pc) { return (pc & g_psx_ram_mask) / 4; }

// Returns whether the guest got here by a call. The call and its delay slot are right before the return address.
bool is_call(const CPUState* ctx, u32 pc) {
    u32 call = ctx->gpr[RA] - 8, word;
    if (!psx_peek_word(call, &word)) return false;
    Instruction i = {word};
    if (i.opcode() == OP_JAL) return i.jump_target(call) == pc;
    return i.opcode() == OP_SPECIAL && i.function() == FN_JALR && ctx->gpr[i.rs()] == pc;
}

// Marks the instructions of a block, up to its branch and the delay slot, and returns a hash of them.
u64 mark_block(u32 first) {
    u64 hash = first;
    u32 end = g_psx_ram_size / 4, slot = 0;
    for (u32 word = first; word < end; word++) {
        hash = (hash ^ word_at(word)) * 0x100000001B3ull;
        s_executed.set(word);
        if (slot) break;
        slot = is_control_transfer({word_at(word)});
    }
    return hash | 1;
}

} // namespace

void code_evidence_start() {
    if (!s_known) s_known = (u64*)calloc(SLOTS, sizeof *s_known);
    g_code_evidence = s_known != nullptr;
    interpreter_forget_decoded_code();
}

void code_evidence_stop() {
    if (!g_code_evidence) return;
    g_code_evidence = false;
    interpreter_forget_decoded_code();
}

bool code_evidence_wants(u32 address) {
    return g_code_evidence && is_program_code(address | KSEG0) && !s_seen.test(word_of(address));
}

bool code_evidence_note(const CPUState* ctx, u32 pc) {
    if (!is_program_code(pc)) return false;
    const u32 word = word_of(pc);
    if (s_seen.test(word)) return false;
    s_seen.set(word);
    // Translated code doesn't count. The interpreter only runs a few of its instructions, when an event is due among them.
    if (program_code_covers(pc, ANY_SEGMENT) || overlay_code_covers(pc)) return true;
    const bool called = is_call(ctx, pc);
    if (called) s_called.set(word);
    if (s_executed.test(word) && !called) return true;
    if (learn(mark_block(word))) {
        s_news++;
        s_learned++;
        s_new_pages.set(4 * word / PAGE);
    }
    return true;
}

void code_evidence_drop(u32 block) {
    const u32 first = block * BLOCK_WORDS;
    bool has_any = false;
    for (u32 word = first; word < first + BLOCK_WORDS; word++) has_any |= s_seen.test(word) || s_executed.test(word);
    if (!has_any) return;
    if (s_news) overlay_capture_preserve();
    for (u32 word = first; word < first + BLOCK_WORDS; word++) {
        s_seen.reset(word);
        s_executed.reset(word);
        s_called.reset(word);
    }
}

void code_evidence_note_write(u32 offset) {
    if (s_executed.test(offset / 4)) code_evidence_drop(offset >> WATCH_SHIFT);
}

void code_evidence_drop_all() {
    s_seen.reset();
    s_executed.reset();
    s_called.reset();
    s_new_pages.reset();
    s_news = 0;
}

u32 code_evidence_new_blocks() { return s_news; }
u64 code_evidence_learned() { return s_learned; }

// --- Capturing ---

static bool page_has_code(u32 page) {
    for (u32 word = page * PAGE / 4; word < (page + 1) * PAGE / 4; word++)
        if (s_executed.test(word)) return true;
    return false;
}

// Returns the pages with code and their neighbors, because functions may extend beyond the part that ran.
static std::bitset<PAGES> pages_around_code() {
    std::bitset<PAGES> code;
    for (u32 page = USER_RAM / PAGE; page < g_psx_ram_size / PAGE; page++) code.set(page, page_has_code(page));
    return code | code << 1 | code >> 1;
}

static CapturedWindow read_window(u32 first_page, u32 end_page) {
    const u32 start = first_page * PAGE, end = end_page * PAGE;
    CapturedWindow window = {KSEG0 | start, end + 4 <= g_psx_ram_size ? 4u : 0u, {}, {}, {}};
    const u8* ram = memory_get_ram_ptr();
    window.bytes.assign(ram + start, ram + end + window.guard_bytes);
    for (u32 word = start / 4; word < end / 4; word++) {
        if (s_executed.test(word)) window.executed.push_back(KSEG0 | 4 * word);
        if (s_called.test(word)) window.entries.push_back(KSEG0 | 4 * word);
    }
    return window;
}

std::vector<CapturedWindow> code_evidence_capture() {
    std::vector<CapturedWindow> windows;
    const std::bitset<PAGES> code = pages_around_code();
    const u32 pages = g_psx_ram_size / PAGE, overlays = g_overlay_region_floor / PAGE;
    for (u32 first = USER_RAM / PAGE, end; first < pages; first = end) {
        bool is_new = false;
        for (end = first; end < pages && code.test(end) && (end == first || end != overlays); end++)
            is_new |= s_new_pages.test(end);
        if (is_new) windows.push_back(read_window(first, end));
        if (end == first) end++;
    }
    s_new_pages.reset();
    s_news = 0;
    return windows;
}
