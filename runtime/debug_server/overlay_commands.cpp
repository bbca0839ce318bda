// Native code for what the game loads: which there is, whether it runs, and the compiler that makes more of it.
#include "common/crc32.h"
#include "platform/files.h"
#include "runtime/debug_server/commands.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/capture.h"
#include "runtime/overlay/compiler.h"
#include "runtime/overlay/overlay.h"

#include <filesystem>

static void tell_loader(const DebugRequest&, DebugReply& reply) {
    const OverlayCounters c = overlay_loader_get_counters();
    reply.text("abi", overlay_loader_arch_abi()).hex("codegen_hash", overlay_loader_codegen_hash());
    reply.text("last_msg", overlay_loader_last_msg()).number("native_exec", overlay_loader_get_native_exec());
    reply.number("libraries", overlay_loader_library_count(false))
        .number("libraries_loaded", overlay_loader_library_count(true));
    reply.number("functions", i64(c.functions)).number("functions_loaded", i64(c.loaded));
    reply.number("dispatch_native", i64(c.found))
        .number("compared", i64(c.compared))
        .number("invalidations", i64(c.replaced));
    reply.number("candidate_overflow", i64(c.left_out));
}

// Why a function runs natively, or doesn't.
static void list_candidates(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (!request.word("pc", &address)) return reply.fail("missing pc");
    reply.hex("pc", address).array("candidates");
    for (const OverlayFunction& f : overlay_loader_functions_at(address)) {
        reply.object().text("library", f.library.c_str()).hex("crc32", f.crc).flag("in_memory", f.in_memory);
        reply.flag("may_run", f.may_run).close();
    }
}

static void rescan(const DebugRequest&, DebugReply&) { overlay_loader_rescan(); }

template <int ON> static void run_natively(const DebugRequest&, DebugReply& reply) {
    overlay_loader_set_native_exec(ON);
    reply.number("native_exec", ON);
}
template <int ON> static void compare_engines(const DebugRequest&, DebugReply& reply) {
    ls_set_window(0, ON ? ~0u : 0);
    reply.number("diff_mode", ON);
}

static void block(const DebugRequest& request, DebugReply& reply) {
    if (request.flag("clear") == 1) overlay_loader_native_block_clear();
    u32 address;
    if (request.word("addr", &address) && overlay_loader_native_block_add(address) < 0)
        return reply.fail("too many functions");
    const std::vector<u32>& blocked = overlay_loader_native_blocked();
    reply.number("count", i64(blocked.size())).array("blocked");
    for (const u32 function : blocked) reply.hex(nullptr, function);
}

// --- What there is to compile -----------------------------------------------------------------------------------------

static void capture(const DebugRequest&, DebugReply& reply) {
    reply.flag("written", overlay_capture_write_json()).number("capture_entries", overlay_capture_count());
}

static void compile(const DebugRequest&, DebugReply& reply) { reply.flag("started", autocompile_request()); }

static void tell_compiler(const DebugRequest&, DebugReply& reply) {
    char text[4096];
    autocompile_status_json(text, sizeof text);
    reply.number("captures", overlay_capture_count()).flag("capture_active", overlay_capture_is_writing());
    reply.members((std::string("\"compile\":") + text).c_str());
}

// Each stretch of pages that hold loaded code, as a file named by its contents.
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
    for (u32 page = (low & 0x1FFFFFFF) / PAGE, end = g_psx_ram_size / PAGE; page < end; page++) {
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
                                          {"overlay_native_on", run_natively<1>},
                                          {"overlay_native_off", run_natively<0>},
                                          {"overlay_diff_on", compare_engines<1>},
                                          {"overlay_diff_off", compare_engines<0>},
                                          {"overlay_native_block", block},
                                          {"overlay_capture_dump", capture},
                                          {"overlay_dump", save_code},
                                          {"autocompile_run", compile},
                                          {"autocompile_status", tell_compiler}};
const DebugFamily OVERLAY_COMMANDS = s_commands;
