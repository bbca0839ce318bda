// Debug commands for the native code of overlays: what there is, whether it runs, and the compiler that makes more of it.
#include "common/crc32.h"
#include "platform/files.h"
#include "runtime/core/cycles.h"
#include "runtime/debug_server/commands.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/capture.h"
#include "runtime/overlay/compiler.h"
#include "runtime/overlay/evidence.h"
#include "runtime/overlay/overlay.h"
#include "runtime/overlay/shadow.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

static void tell_loader(const DebugRequest&, DebugReply& reply) {
    const OverlayCounters c = overlay_loader_get_counters();
    reply.text("abi", overlay_loader_arch_abi()).hex("codegen_hash", overlay_loader_codegen_hash());
    reply.text("cache_dir", overlay_loader_cache_root().c_str()).text("game_id", overlay_loader_game_id().c_str());
    reply.text("last_msg", overlay_loader_last_msg()).number("active", overlay_loader_get_native_exec());
    reply.number("libraries", overlay_loader_library_count(false)).number("loads", overlay_loader_library_count(true));
    reply.number("registered", i64(c.functions)).number("functions_loaded", i64(c.loaded));
    reply.number("dispatch_native", i64(c.found)).number("dispatch_interp_fallback", i64(c.unfit));
    reply.number("regions_checked", i64(c.compared)).number("revalidations", i64(c.compared));
    reply.number("unregistered_funcs", i64(code_evidence_learned())).number("stale_blocked", i64(c.unfit));
    reply.number("invalidations", i64(c.replaced)).number("candidate_overflow", i64(c.left_out));
    reply.number("image_warm_loaded", overlay_images_warm());
    reply.number("image_warm_pending", overlay_images_pending());
}

// Lists functions, and for each of them whether it runs natively, and if not, why.
static void list_candidates(const DebugRequest& request, DebugReply& reply) {
    enum { MATCHED, STALE, BLOCKED };
    u32 address;
    const bool has_address = request.word("pc", &address);
    if (has_address) reply.hex("pc", address);
    reply.array("candidates");
    for (const OverlayFunction& f : has_address ? overlay_loader_functions_at(address) : overlay_loader_functions()) {
        if (reply.is_full()) break;
        reply.object().hex("addr", f.address).text("library", f.library.c_str());
        reply.hex("crc", f.crc).hex("live", f.live_crc).number("match", f.live_crc == f.crc);
        reply.flag("in_memory", f.in_memory).flag("may_run", f.may_run);
        reply.number("state", !f.may_run ? BLOCKED : f.live_crc == f.crc ? MATCHED : STALE);
        reply.number("nranges", f.ranges).number("diff_passes", f.agreed).close();
    }
}

// Reports which of the functions for an address would run now.
static void probe_candidates(const DebugRequest& request, DebugReply& reply) {
    static u32 s_address;
    request.word("addr", &s_address);
    const std::vector<OverlayFunction> functions = overlay_loader_functions_at(s_address);
    u64 found = 0, in_memory = 0;
    int chosen = -1;
    for (size_t i = 0; i < functions.size(); i++) {
        found += functions[i].found;
        in_memory += functions[i].in_memory;
        if (chosen < 0 && functions[i].in_memory && functions[i].may_run) chosen = int(i);
    }
    reply.hex("probe_pc", s_address).number("count", i64(found));
    reply.hex("chosen_addr", chosen < 0 ? 0 : functions[size_t(chosen)].address).number("ci", chosen);
    reply.number("chosen_nranges", chosen >= 0).number("cands_in_range", i64(functions.size()));
    reply.number("crc_matched", i64(in_memory)).number("outcome", chosen >= 0);
}

// Writes a file with the address, checksum and library of each function.
static void save_fingerprints(const DebugRequest& request, DebugReply& reply) {
    char path[512] = "overlay_fp.json";
    request.text("path", path, sizeof path);
    const std::vector<OverlayFunction> functions = overlay_loader_functions();
    DebugReply file;
    file.begin_plain();
    file.array("functions");
    for (const OverlayFunction& f : functions)
        file.object().hex("addr", f.address).hex("crc32", f.crc).text("library", f.library.c_str()).close();
    const std::string& text = file.finish();
    if (!write_file_fast(path, text.data(), text.size())) return reply.fail("open failed");
    reply.text("file", path).number("entries", i64(functions.size()));
}

// Lists the functions that were compiled into the program. An address may have several functions, for different code.
static void list_built_in(const DebugRequest& request, DebugReply& reply) {
    struct Place {
        u32 address, variants, hits;
    };
    std::vector<Place> places;
    for (const OverlayFunction& f : overlay_loader_functions()) {
        if (!f.library.empty()) continue;
        if (places.empty() || places.back().address != f.address) places.push_back({f.address, 0, 0});
        places.back().variants++;
        places.back().hits += f.found;
    }
    const size_t count = places.size();
    i64 total = 0, variants = 0, hits = 0;
    for (const Place& place : places) total += place.hits;

    u32 low = 0, high = 0x20000000;
    request.word("addr_lo", &low);
    request.word("addr_hi", &high);
    std::erase_if(places,
                  [&](const Place& p) { return physical_address(p.address) < low || physical_address(p.address) >= high; });
    for (const Place& place : places) {
        variants += place.variants;
        hits += place.hits;
    }
    reply.number("entries", i64(count)).number("total_hits", total).hex("range_lo", low);
    reply.hex("range_hi", high).number("range_entries", i64(places.size()));
    reply.number("range_variants", variants).number("range_hits", hits);

    std::erase_if(places, [](const Place& place) { return !place.hits; });
    std::stable_sort(places.begin(), places.end(), [](const Place& a, const Place& b) { return a.hits > b.hits; });
    reply.number("range_hit_entries", i64(places.size())).array("top");
    places.resize(std::min(places.size(), size_t(request.number("limit", 64, 0, 1024))));
    for (const Place& place : places) {
        reply.object().hex("addr", place.address).number("variants", place.variants);
        reply.number("hits", place.hits).close();
    }
}

static void list_entries_to_native(const DebugRequest&, DebugReply& reply) {
    Ring<OverlayEntry>& ring = overlay_loader_trace();
    if (!ring.armed()) ring.arm(OVERLAY_ENTRIES);
    reply.object("ring").number("native_exec", overlay_loader_get_native_exec());
    reply.number("calls_total", i64(ring.total()));
    reply.number("would_run", i64(overlay_loader_get_counters().would_run)).array("recent");
    for (u64 n = ring.total(); n-- > ring.oldest();) {
        const OverlayEntry& entry = *ring.get(n);
        reply.object().hex("addr", entry.address).hex("crc", entry.crc).number("frame", entry.frame);
        reply.number("seq", i64(n)).close();
    }
}

static void choose_event_steps(const DebugRequest& request, DebugReply& reply) {
    char mode[16];
    if (!request.text("mode", mode, sizeof mode)) return reply.fail("missing mode (conservative|normal)");
    const bool is_conservative = !strcmp(mode, "conservative");
    psx_set_single_steps(is_conservative);
    reply.text("event_granularity", is_conservative ? "conservative" : "normal");
}

static void rescan(const DebugRequest&, DebugReply&) { overlay_loader_rescan(); }

template <int ON> static void run_natively(const DebugRequest&, DebugReply& reply) {
    overlay_loader_set_native_exec(ON);
    reply.number("native_exec", ON);
}
template <int ON> static void compare_engines(const DebugRequest&, DebugReply& reply) {
    overlay_loader_set_diff_mode(ON);
    reply.number("diff_mode", ON);
}

static void list_divergences(const DebugRequest&, DebugReply& reply) {
    const ShadowReport& report = overlay_loader_shadow_report();
    const LockstepCounters counters = lockstep_counters();
    reply.object("shadow").number("diff_mode", overlay_loader_get_diff_mode());
    reply.number("shadow_calls", i64(counters.checked)).number("divergences", i64(report.divergences));
    reply.number("skipped_device", i64(counters.skipped));
    reply.number("native_exec", overlay_loader_get_native_exec()).array("records");
    for (const Divergence& d : report.records) {
        const bool is_register = d.kind == DIFFERENT_REGISTER, is_store = d.kind == DIFFERENT_STORE;
        reply.object().number("seq", i64(d.sequence)).hex("addr", d.address).number("kind", d.kind);
        reply.number("index", d.index).number("reg", is_register ? int(d.index) : -1);
        reply.hex("reg_native", u32(d.native)).hex("reg_interp", u32(d.interpreted));
        reply.flag("hi", d.kind == DIFFERENT_HI).flag("lo", d.kind == DIFFERENT_LO);
        reply.number("cycle_native", i64(d.native_cycles)).number("cycle_interp", i64(d.interpreter_cycles));
        reply.number("trace_ops", d.interpreter_stores).number("replay_ops", d.native_stores);
        reply.hex("trace_pc", d.pc).hex("trace_addr", d.store_address);
        reply.hex("trace_expected", is_store ? u32(d.interpreted) : 0);
        reply.hex("trace_actual", is_store ? u32(d.native) : 0).close();
    }
}

static void compare_registers(const DebugRequest&, DebugReply& reply) {
    const ShadowReport& report = overlay_loader_shadow_report();
    const ShadowRegisters &native = report.native, &interpreted = report.interpreted;
    reply.object("detail").flag("captured", report.divergences != 0);
    reply.hex("addr", report.records.empty() ? 0 : report.records[0].address).array("regs");
    for (int r = 0; r < 32; r++)
        if (native.gpr[r] != interpreted.gpr[r]) {
            reply.object().number("r", r).text("name", REGISTER_NAMES[r]);
            reply.hex("native", native.gpr[r]).hex("interp", interpreted.gpr[r]).close();
        }
    reply.close().object("hi").hex("native", native.hi).hex("interp", interpreted.hi).close();
    reply.object("lo").hex("native", native.lo).hex("interp", interpreted.lo);
}

// --- Interrupt checks in native code ---

static void leave_out_checks(const DebugRequest&, DebugReply& reply) {
    overlay_loader_set_irq_suppress(1, 0);
    reply.number("irq_suppress", 1);
}
static void leave_out_most_checks(const DebugRequest& request, DebugReply& reply) {
    const int rate = std::max(1, request.number("n", 1));
    overlay_loader_set_irq_suppress(1, u32(rate));
    reply.number("irq_suppress", 1).number("ratelimit", rate);
}
static void make_all_checks(const DebugRequest&, DebugReply& reply) {
    reply.number("irq_suppress", 0).number("was_suppressed", i64(overlay_loader_irq_checks_left_out()));
    overlay_loader_set_irq_suppress(0, 0);
}

static void block(const DebugRequest& request, DebugReply& reply) {
    if (request.flag("clear") == 1) overlay_loader_native_block_clear();
    u32 address;
    if (request.word("addr", &address) && overlay_loader_native_block_add(address) < 0) return reply.fail("too many functions");
    const std::vector<u32>& blocked = overlay_loader_native_blocked();
    reply.number("count", i64(blocked.size())).number("hits", i64(overlay_loader_native_block_hits())).array("blocked");
    for (const u32 function : blocked) reply.hex(nullptr, function);
}

// --- What there is to compile ---

static void capture(const DebugRequest&, DebugReply& reply) {
    reply.flag("written", overlay_capture_write_json()).number("capture_entries", overlay_capture_counts().windows);
}

static void compile(const DebugRequest&, DebugReply& reply) {
    reply.flag("started", autocompile_request());
    reply.text("backend", overlay_backend_name(overlay_backend_active()));
}

static void tell_compiler(const DebugRequest&, DebugReply& reply) {
    char text[4096];
    autocompile_status_json(text, sizeof text);
    enum : u64 { LONGEST_PAUSE_MS = 30000 };
    const u64 pause = overlay_autocapture_ms_since_sample();
    const bool is_enabled = overlay_capture_is_enabled();
    reply.flag("autocapture_enabled", is_enabled).number("triggers", overlay_capture_counts().captures);
    reply.object("autocapture").flag("wedged", is_enabled && pause > LONGEST_PAUSE_MS);
    reply.number("ms_since_sample", i64(pause)).flag("capture_active", overlay_capture_is_writing()).close();
    reply.members((std::string("\"compile\":") + text).c_str());
}

// Writes each run of pages with loaded code to a file that is named after the checksum of the code.
static void save_code(const DebugRequest& request, DebugReply& reply) {
    enum : u32 { PAGE = 4096, FIRST = 0x98000 };
    char folder[512] = "overlays";
    request.text("dir", folder, sizeof folder);
    u32 low = FIRST;
    request.word("lo", &low);
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    const auto has_code = [](u32 page) { return dirty_ram_get_bitmap_word(page / 32) >> (page % 32) & 1; };
    reply.array("regions");
    for (u32 page = physical_address(low) / PAGE, end = g_psx_ram_size / PAGE; page < end; page++) {
        const u32 first = page;
        while (page < end && has_code(page)) page++;
        if (page == first) continue;
        const u8* bytes = g_psx_ram + first * PAGE;
        const u32 size = (page - first) * PAGE, crc = crc32_compute(bytes, size);
        char name[16];
        snprintf(name, sizeof name, "%08X.bin", crc);
        const bool written = write_file_fast(std::filesystem::path(folder) / name, bytes, size);
        reply.object().hex("addr", first * PAGE).number("size", size).hex("crc32", crc).text("file", name);
        reply.flag("written", written).close();
    }
}

static const DebugCommand s_commands[] = {{"overlay_loader_status", tell_loader},
                                          {"overlay_rescan", rescan},
                                          {"overlay_candidates", list_candidates},
                                          {"overlay_cps_probe", probe_candidates},
                                          {"overlay_fp_dump", save_fingerprints},
                                          {"overlay_native_on", run_natively<1>},
                                          {"overlay_native_off", run_natively<0>},
                                          {"overlay_diff_on", compare_engines<1>},
                                          {"overlay_diff_off", compare_engines<0>},
                                          {"overlay_static_entries", list_built_in},
                                          {"overlay_native_ring", list_entries_to_native},
                                          {"overlay_native_event_granularity", choose_event_steps},
                                          {"overlay_shadow_dump", list_divergences},
                                          {"overlay_shadow_detail", compare_registers},
                                          {"overlay_irq_suppress_on", leave_out_checks},
                                          {"overlay_irq_suppress_off", make_all_checks},
                                          {"overlay_irq_ratelimit", leave_out_most_checks},
                                          {"overlay_native_block", block},
                                          {"overlay_capture_dump", capture},
                                          {"overlay_dump", save_code},
                                          {"autocompile_run", compile},
                                          {"autocompile_status", tell_compiler}};
const DebugFamily OVERLAY_COMMANDS = s_commands;
