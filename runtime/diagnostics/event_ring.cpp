#include "runtime/diagnostics/event_ring.h"

#include "platform/files.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdio>

Ring<PsxEventRecord> g_event_ring;

enum : int { LONGEST_RECORD = 600 }; // bytes of JSON

void event_ring_arm(u32 records) {
    if (!g_event_ring.armed()) g_event_ring.arm(records);
}
void event_ring_clear() {
    if (g_event_ring.armed()) g_event_ring.arm(g_event_ring.capacity());
}

void event_ring_push(u32 kind, u32 detail, u32 aux) {
    const u32 native = g_guest_place.interpreted ? 0 : loaded_function(g_guest_place.function);
    const u8 mode = g_guest_place.interpreted ? 3 : native ? 2 : 1;
    g_event_ring.push({g_event_ring.total(), psx_cycle_count, g_debug_last_store_pc, g_guest_place.function, native, i_stat,
                       i_mask, aux, (u32)interrupts_vblank_count(), (u16)kind, mode, (u8)detail});
}

static int print_event(char* out, size_t size, const PsxEventRecord& e) {
    static const char* const modes[] = {"UNKNOWN", "STATIC", "NATIVE_OVERLAY", "INTERP"};
    static const char* const kinds[] = {"NONE",     "IRQ_DELIVER", "IRQ_GATE", "ISTAT_RAISE", "ISTAT_CHANGE", "DMA_KICK",
                                        "DMA_DONE", "NONE",        "NONE",     "ENQ",         "DEQ"};
    return snprintf(out, size,
                    "{\"seq\":%llu,\"cycle\":%llu,\"kind\":\"%s\",\"mode\":\"%s\",\"pc\":\"0x%08X\",\"func\":\"0x%08X\","
                    "\"ovl\":\"0x%08X\",\"istat\":\"0x%08X\",\"imask\":\"0x%08X\",\"detail\":%u,\"aux\":\"0x%08X\"}",
                    (unsigned long long)e.seq, (unsigned long long)e.cycle, kinds[e.kind], modes[e.mode], e.pc, e.func, e.ovl,
                    e.istat, e.imask, e.detail, e.aux);
}

int event_ring_dump_file(const char* path) {
    PrintedReport file;
    int count = 0;
    fputc('[', file);
    for (u64 n = g_event_ring.oldest(); n < g_event_ring.total(); n++) {
        char text[LONGEST_RECORD];
        print_event(text, sizeof text, *g_event_ring.get(n));
        fprintf(file, "%s%s", count++ ? ",\n" : "", text);
    }
    fputs("]\n", file);
    return file.write(path ? path : "event_ring.json") ? count : -1;
}

int event_ring_dump_json(char* buffer, i32 size, i32 count) {
    if (size < LONGEST_RECORD) return 0;
    u64 total = g_event_ring.total(), wanted = count > 0 ? (u64)count : 256;
    int at = snprintf(buffer, (size_t)size, "{\"total\":%llu,\"events\":[", (unsigned long long)total);
    for (u64 n = std::max(g_event_ring.oldest(), total - std::min(total, wanted)); n < total; n++) {
        if (at > size - LONGEST_RECORD) break;
        if (buffer[at - 1] == '}') buffer[at++] = ',';
        at += print_event(buffer + at, (size_t)(size - at), *g_event_ring.get(n));
    }
    return at + snprintf(buffer + at, (size_t)(size - at), "]}");
}
