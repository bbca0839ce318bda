#include "runtime/overlay/native_code.h"

#include "common/crc32.h"
#include "common/host_spans.h"
#include "runtime/core/events.h"
#include "runtime/core/translated_code.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/overlay_local.h"

#include <algorithm>

namespace {

struct NativeFunction {
    u32 address, crc, range_count;
    const PsxCodeRange* ranges;
    PsxCode code;     // null until its library is loaded
    Library* library; // null if compiled into the program
    enum { UNKNOWN, LOADED, OTHER } in_memory;
    u32 generation; // generation of the function's memory when it was last compared
    bool blocked;
    u32 found;
    u32 agreed = 0; // how often the shadow diff (shadow.h) found no difference

    Tier tier() const { return library ? library->tier : TIER_BUILT_IN; }
};
// All functions, sorted by address. Functions for the same address are in the order in which they are tried.
std::vector<NativeFunction> s_functions;
std::vector<NativeFunction> s_added; // functions that aren't in s_functions yet

bool s_runs = true;
std::vector<u32> s_blocked_addresses;
u64 s_blocked_hits;
OverlayCounters s_counters;
Ring<OverlayEntry> s_trace;

struct ByAddress {
    bool operator()(const NativeFunction& f, u32 address) const { return f.address < address; }
    bool operator()(u32 address, const NativeFunction& f) const { return address < f.address; }
};

bool is_tried_before(const NativeFunction& a, const NativeFunction& b) {
    return a.address != b.address ? a.address < b.address : a.tier() > b.tier();
}

// Adds functions to s_functions. New functions are tried before existing ones of the same tier.
void add_functions(std::vector<NativeFunction>& more) {
    std::stable_sort(more.begin(), more.end(), is_tried_before);
    std::vector<NativeFunction> all(s_functions.size() + more.size());
    std::merge(more.begin(), more.end(), s_functions.begin(), s_functions.end(), all.begin(), is_tried_before);
    s_functions.swap(all);
    code_tables_renew();
}

// --- Whether the guest's memory holds what a function was made from ---

bool is_branch_likely(Instruction i) { return i.opcode() >= 20 && i.opcode() <= 23; }
bool is_coprocessor_branch(Instruction i) { return i.opcode() >= 16 && i.opcode() <= 19 && i.rs() == 8; }

bool is_in_ranges(const NativeFunction& f, u32 address) {
    return std::any_of(f.ranges, f.ranges + f.range_count,
                       [&](const PsxCodeRange& r) { return address - physical_address(r.start) < r.length; });
}

// Returns whether the ranges hold only code that compilers produce, and also contain the delay slots of all branches.
bool ranges_delay_slots_hashed(const NativeFunction& f) {
    auto word = [](u32 address) {
        u32 value;
        memcpy(&value, memory_get_ram_ptr() + address, 4);
        return Instruction{value};
    };
    for (u32 r = 0; r < f.range_count; r++) {
        u32 start = physical_address(f.ranges[r].start);
        for (u32 at = start; at < start + f.ranges[r].length; at += 4) {
            Instruction i = word(at);
            bool is_odd_regimm = i.opcode() == OP_REGIMM && (i.rt() & ~17u);
            if (is_branch_likely(i) || is_coprocessor_branch(i) || is_odd_regimm) return false;
            if (!is_control_transfer(i)) continue;
            if (!is_in_ranges(f, at + 4)) return false;
            Instruction slot = word(at + 4);
            if (is_control_transfer(slot) || is_branch_likely(slot) || is_coprocessor_branch(slot)) return false;
        }
    }
    return true;
}

u32 crc_in_memory(const NativeFunction& f) {
    u32 crc = 0xFFFFFFFF;
    for (u32 i = 0; i < f.range_count; i++)
        crc = crc32_update(crc, memory_get_ram_ptr() + physical_address(f.ranges[i].start), f.ranges[i].length);
    return ~crc;
}

bool is_within_ram(const PsxCodeRange& r) {
    const u32 start = physical_address(r.start);
    return start < g_psx_ram_size && r.length <= g_psx_ram_size - start;
}

bool is_in_memory(NativeFunction& f) {
    u32 generation = 0;
    for (u32 i = 0; i < f.range_count; i++) {
        u32 start = physical_address(f.ranges[i].start), size = f.ranges[i].length;
        if (!is_within_ram(f.ranges[i]) || code_is_watched(start, size)) return false;
        code_tracking_watch_code(start, size);
        generation += overlay_watch_pagegen_sum(start, size);
    }
    if (f.in_memory != NativeFunction::UNKNOWN && f.generation == generation) return f.in_memory == NativeFunction::LOADED;
    s_counters.compared++;
    bool is_it = crc_in_memory(f) == f.crc && (!f.library || ranges_delay_slots_hashed(f));
    if (!is_it && f.in_memory == NativeFunction::LOADED) s_counters.replaced++;
    f.in_memory = is_it ? NativeFunction::LOADED : NativeFunction::OTHER;
    f.generation = generation;
    return is_it;
}

// --- Functions of libraries ---

bool is_blocked(u32 address) {
    return std::find(s_blocked_addresses.begin(), s_blocked_addresses.end(), physical_address(address)) !=
           s_blocked_addresses.end();
}

bool may_run(const NativeFunction& f) {
    return !f.blocked && (!f.library || (s_runs && f.library->state != Library::REFUSED && !is_blocked(f.address)));
}

// Calls a library's function that exists only in the common form (overlay_library.h).
PsxFlow call_plain_function(CPUState* ctx, i32 left, u64 next) {
    auto [first, last] = std::equal_range(s_functions.begin(), s_functions.end(), (u32)next, ByAddress());
    auto f = std::find_if(first, last, [](const NativeFunction& f) {
        return f.code == call_plain_function && may_run(f) && f.in_memory == NativeFunction::LOADED;
    });
    if (f == last) return {left, next};
    return translated_code_call_function(ctx, left, next, library_function(*f->library, f->address), f->library->flush_cycles);
}

// Sets the code of a library's functions once it is loaded.
void connect(Library* library) {
    for (NativeFunction& f : s_functions) {
        if (f.library != library) continue;
        f.code = library->code ? library->code(f.address) : call_plain_function;
        f.blocked = !f.code;
    }
}

bool load(Library* library) {
    if (library->state != Library::KNOWN) return library->state == Library::LOADED;
    const u64 start = host_span_begin();
    const bool is_open = library->handle || library_open_checked(*library);
    host_span_end(SPAN_LAZY_LOAD, start, library->region);
    if (!is_open) {
        library->state = Library::REFUSED;
        return false;
    }
    library_start(*library);
    library->state = Library::LOADED;
    connect(library);
    return true;
}

} // namespace

bool native_code_add(Library* library) {
    const std::vector<ManifestFunction>& functions = library->manifest.functions;
    const size_t room = MAX_FUNCTIONS - std::min<size_t>(MAX_FUNCTIONS, s_functions.size() + s_added.size());
    if (functions.size() > room) {
        s_counters.left_out += functions.size();
        set_loader_message(
            "*** CANDIDATE TABLE SHORTFALL (%d): suppressing %s (%d manifest candidates, %d slots remain); native "
            "coverage is falling back to the interpreter",
            MAX_FUNCTIONS, library->path.c_str(), (int)functions.size(), (int)room);
        return false;
    }
    for (const ManifestFunction& f : functions)
        if (man_structurally_valid(f))
            s_added.push_back(
                {f.entry, f.crc, f.range_count, f.ranges, nullptr, library, NativeFunction::UNKNOWN, 0, false, 0});
    return true;
}

void native_code_added() {
    if (s_added.empty()) return;
    // Later libraries come first, because they were made from more of the guest's code.
    std::reverse(s_added.begin(), s_added.end());
    add_functions(s_added);
    s_added.clear();
}

void overlay_code_use_built_in(const PsxOverlayTables* const* overlays) {
    std::erase_if(s_functions, [](const NativeFunction& f) { return !f.library; });
    std::vector<NativeFunction> more;
    for (; overlays && *overlays; overlays++) {
        const PsxOverlayTables& overlay = **overlays;
        for (const PsxOverlayEntry* row = overlay.rows; row < overlay.rows + overlay.row_count; row++)
            more.push_back({row->address, row->code_hash, row->range_count, overlay.ranges + row->first_range, row->function,
                            nullptr, NativeFunction::UNKNOWN, 0, false, 0});
    }
    add_functions(more);
}

FoundCode overlay_code_find(u32 address) {
    auto [first, last] = std::equal_range(s_functions.begin(), s_functions.end(), address, ByAddress());
    for (auto f = first; f != last; ++f)
        if (may_run(*f) && is_in_memory(*f) && (f->code || (f->library && load(f->library) && f->code))) {
            s_counters.found++;
            f->found++;
            s_trace.push({f->address, f->crc, (u32)interrupts_vblank_count()});
            return {FoundCode::CAN_RUN, f->code};
        }
    if (first == last) return {};
    s_counters.unfit++;
    return {FoundCode::NOT_NOW};
}

bool overlay_code_covers(u32 address) {
    return std::any_of(s_functions.begin(), s_functions.end(), [&](NativeFunction& f) {
        return is_in_ranges(f, physical_address(address)) && may_run(f) && is_in_memory(f);
    });
}

bool overlay_code_refused(u32 address) {
    s_blocked_hits += is_blocked(address);
    if (s_runs) return false;
    auto [first, last] = std::equal_range(s_functions.begin(), s_functions.end(), address, ByAddress());
    s_counters.would_run += std::any_of(first, last, [](NativeFunction& f) { return f.library && is_in_memory(f); });
    return false;
}

void overlay_code_for_each_address(void (*visit)(u32 address)) {
    for (const NativeFunction& f : s_functions) visit(f.address);
}

// --- Functions that went wrong ---

static bool runs_at(const NativeFunction& f, u32 address) {
    return f.in_memory == NativeFunction::LOADED && is_in_ranges(f, physical_address(address));
}

bool native_code_forbid(u32 address) {
    bool found = false;
    for (NativeFunction& f : s_functions)
        if (runs_at(f, address)) f.blocked = found = true;
    if (found) translated_code_forbid_all();
    return found;
}

static NativeFunction* running_from(u32 entry) {
    auto [first, last] = std::equal_range(s_functions.begin(), s_functions.end(), entry, ByAddress());
    for (auto f = first; f != last; ++f)
        if (f->in_memory == NativeFunction::LOADED && may_run(*f)) return &*f;
    return nullptr;
}

bool native_code_needs_check(u32 entry, u32 place) {
    enum { ENOUGH = 31 };
    const NativeFunction* f = running_from(entry);
    return f && (place ? is_in_ranges(*f, physical_address(place)) : f->agreed < ENOUGH);
}
void native_code_agreed(u32 entry) {
    if (NativeFunction* f = running_from(entry)) f->agreed++;
}

// --- Switches and figures ---

void overlay_loader_set_native_exec(int on) {
    s_runs = on != 0;
    translated_code_forbid_all();
}
int overlay_loader_get_native_exec() { return s_runs; }

int overlay_loader_native_block_add(u32 address) {
    enum : size_t { MOST = 64 };
    std::vector<u32>& list = s_blocked_addresses;
    if (is_blocked(address)) return (int)list.size();
    if (list.size() == MOST) return -1;
    list.push_back(physical_address(address));
    translated_code_forbid_all();
    return (int)list.size();
}
const std::vector<u32>& overlay_loader_native_blocked() { return s_blocked_addresses; }
u64 overlay_loader_native_block_hits() { return s_blocked_hits; }
void overlay_loader_native_block_clear() {
    s_blocked_addresses.clear();
    s_blocked_hits = 0;
    translated_code_forbid_all();
}

template <typename F> static std::vector<OverlayFunction> describe(F first, F last) {
    std::vector<OverlayFunction> functions;
    for (auto f = first; f != last; ++f)
        functions.push_back({f->library ? f->library->path : "", f->address, f->crc,
                             std::all_of(f->ranges, f->ranges + f->range_count, is_within_ram) ? crc_in_memory(*f) : 0,
                             f->found, f->in_memory == NativeFunction::LOADED, may_run(*f), f->range_count, f->agreed});
    return functions;
}
std::vector<OverlayFunction> overlay_loader_functions_at(u32 address) {
    auto [first, last] = std::equal_range(s_functions.begin(), s_functions.end(), address, ByAddress());
    return describe(first, last);
}
std::vector<OverlayFunction> overlay_loader_functions() { return describe(s_functions.begin(), s_functions.end()); }
Ring<OverlayEntry>& overlay_loader_trace() { return s_trace; }

OverlayCounters overlay_loader_get_counters() {
    OverlayCounters counters = s_counters;
    for (const NativeFunction& f : s_functions) {
        counters.functions += f.library != nullptr;
        counters.loaded += f.library && f.in_memory == NativeFunction::LOADED && f.code;
    }
    return counters;
}
