// Services that plugins may call. They are for guest memory, commands, counters, the plugins' resources, the
// picture, and the processor's speed.
#include "runtime/core/cycle_scale.h"
#include "runtime/core/game_start.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gte/enhancements.h"
#include "runtime/hooks/draw_distance.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/arenas.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/views.h"
#include "runtime/widescreen/widescreen.h"

#include <cstring>
#include <mutex>

// --- Guest memory ---

using PSXTovelV4::changes_guest, PSXTovelV4::plugin_is_read_only;

static u32 look_at(u32 address) {
    u32 word = 0;
    psx_peek_word(address & ~3u, &word);
    return word >> 8 * (address & 3);
}

u32 psx_mod_read_word(u32 address) { return plugin_is_read_only() ? look_at(address & ~3u) : psx_read_word(address); }
u16 psx_mod_read_half(u32 address) { return u16(plugin_is_read_only() ? look_at(address & ~1u) : psx_read_half(address)); }
u8 psx_mod_read_byte(u32 address) { return u8(plugin_is_read_only() ? look_at(address) : psx_read_byte(address)); }
void psx_mod_write_word(u32 address, u32 value) {
    changes_guest([&] { psx_host_write_word(address, value); });
}
void psx_mod_write_half(u32 address, u16 value) {
    changes_guest([&] { psx_host_write_half(address, value); });
}
void psx_mod_write_byte(u32 address, u8 value) {
    changes_guest([&] { psx_host_write_byte(address, value); });
}
void psx_mod_write_code_word(u32 address, u32 word) {
    changes_guest([&] {
        psx_host_write_word(address, word);
        dirty_ram_mark_executable_range(physical_address(address), 4);
    });
}
u32 psx_mod_alloc_guest_memory(u32 size, u32 alignment) {
    return changes_guest([&] { return psx_mod_memory_alloc(size, alignment); });
}
u32 psx_mod_alloc_gpu_dma_memory(u32 size, u32 alignment) {
    return changes_guest([&] { return psx_mod_gpu_dma_memory_alloc(size, alignment); });
}

// --- Commands ---

namespace {

struct Command {
    char name[64];
    ModCommandFn handler;
};
Command g_mod_commands[16];
int g_mod_command_count;

std::mutex& mod_commands_lock() {
    static std::mutex lock;
    return lock;
}

Command* find_command(const char* name) {
    for (int i = 0; i < g_mod_command_count; i++)
        if (!strcmp(g_mod_commands[i].name, name)) return &g_mod_commands[i];
    return nullptr;
}

} // namespace

int psx_mod_register_command(const char* name, ModCommandFn handler) {
    if (!name || !*name || strlen(name) >= sizeof Command::name || !handler) return 0;
    const std::lock_guard held(mod_commands_lock());
    Command* command = find_command(name);
    if (!command) {
        if (g_mod_command_count == int(std::size(g_mod_commands))) return 0;
        command = &g_mod_commands[g_mod_command_count++];
        strcpy(command->name, name);
    }
    command->handler = handler;
    return 1;
}

int psx_mod_run_command(const char* name, const char* arguments, char* reply, int reply_size) {
    if (!reply || reply_size <= 0) return -1;
    *reply = 0;
    ModCommandFn handler = nullptr;
    {
        const std::lock_guard held(mod_commands_lock());
        if (const Command* command = name ? find_command(name) : nullptr) handler = command->handler;
    }
    if (!handler) return -1;
    const int result = handler(arguments ? arguments : "", reply, reply_size);
    reply[reply_size - 1] = 0;
    return result;
}

// --- Counters ---

u64 g_mod_vblanks;

namespace {

struct Counter {
    const char* name;
    u64 value, vblank;
};
Counter g_mod_counters[128];
int g_mod_counter_count;
u64 g_mod_counter_overflow;

} // namespace

void psx_mod_counter_add(const char* name, u32 delta) {
    if (!name || !*name) return;
    int i = 0;
    while (i < g_mod_counter_count && g_mod_counters[i].name != name && strcmp(g_mod_counters[i].name, name)) i++;
    if (i == int(std::size(g_mod_counters))) {
        g_mod_counter_overflow += delta;
        return;
    }
    if (i == g_mod_counter_count) g_mod_counters[g_mod_counter_count++] = {name, 0, 0};
    g_mod_counters[i].value += delta;
    g_mod_counters[i].vblank = g_mod_vblanks;
}

int psx_mod_counters_snapshot(const char** names, u64* values, u64* vblanks, int capacity, u64* overflow) {
    for (int i = 0; i < g_mod_counter_count && i < capacity; i++) {
        names[i] = g_mod_counters[i].name;
        values[i] = g_mod_counters[i].value;
        vblanks[i] = g_mod_counters[i].vblank;
    }
    if (overflow) *overflow = g_mod_counter_overflow;
    return g_mod_counter_count;
}

// --- Resources ---

static const PSXTovelV4::ModResolution::Resource* current_resource(const char* id) {
    const auto* plugin = PSXTovelV4::mods().scope.plugin;
    if (!id || !*id || !plugin || !PSXTovelV4::has_plan()) return nullptr;
    for (const auto& resource : PSXTovelV4::mods().plan.resources)
        if (resource.id == id && resource.package == plugin->package && resource.feature == plugin->feature) return &resource;
    return nullptr;
}

int psx_mod_current_resource_path(const char* id, char* out, int size) {
    if (!out || size <= 0) return 0;
    *out = 0;
    const auto* resource = current_resource(id);
    const std::string path = resource ? resource->path.string() : "";
    if (path.empty() || path.size() >= size_t(size)) return 0;
    memcpy(out, path.c_str(), path.size() + 1);
    return 1;
}

int psx_mod_current_resource_bytes(const char* id, const u8** data, u64* size) {
    *data = nullptr;
    *size = 0;
    const auto* resource = current_resource(id);
    if (!resource || !resource->data) return 0;
    *data = resource->data->data();
    *size = resource->data->size();
    return 1;
}

// --- The picture ---

static GpuDisplayInfo display() {
    GpuDisplayInfo info;
    gpu_get_display_info(&info);
    return info;
}
u32 psx_mod_display_width() { return u32(display().width); }
u32 psx_mod_display_height() { return u32(display().height); }
int psx_mod_game_started() { return game_has_started(); }
int psx_mod_set_draw_distance_clamp(i32 on) {
    return changes_guest([&] { return psx_draw_distance_enable_clamp(on != 0); });
}

// --- The processor's speed ---

void psx_mod_set_guest_cycle_scale_gate(int open) {
    changes_guest([&] { psx_guest_cycle_scale_gate_open(open); });
}
u32 psx_mod_guest_cycle_scale() { return psx_guest_cycle_scale(); }

// --- In a wider picture ---

void gte_ws_set_suppress(int on) {
    changes_guest([&] { gte_suppress_widening(on != 0); });
}
void gpu_ws_set_local_view_only(int on) {
    changes_guest([&] { ws_widen_only_local_view(on != 0); });
}
int psx_mod_widescreen_x_margin() { return psx_ws_x_margin(); }
int psx_mod_widescreen_view_x_margin() { return ws_nw_configured_offset(); }
void psx_mod_set_widescreen_view_anchor(int on, int anchor) { gpu_ws_set_manual_view_anchor(on, anchor); }
void psx_mod_tag_hud_primitive(u32 node, int anchor) { gpu_ws_tag_hud_primitive(node, anchor); }
void psx_mod_anchor_hud_primitive(u32 node, int anchor) { gpu_ws_tag_hud_prim(node, anchor); }
void psx_mod_tag_world_primitive(u32 node, int world) { gpu_ws_tag_world_primitive(node, world); }
void psx_mod_tag_screen_mask_quad(u32 node) { gpu_ws_tag_screen_mask_quad(node); }
void psx_mod_tag_radial_screen_mask_quad(u32 node, float scale) { gpu_ws_tag_radial_screen_mask_quad(node, scale); }
void psx_mod_tag_feedback_rect(u32 node) { gpu_ws_tag_feedback_rect(node); }
int psx_mod_set_adaptive_backdrop_preload(int on) { return gpu_ws_set_adaptive_backdrop_preload(on); }
void psx_mod_set_native_wide_near_clip() {}
