#include "runtime/hooks/data_shards.h"

#include "common/bytes.h"
#include "common/crc32.h"
#include "platform/files.h"
#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/hooks/overrides.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <vector>

namespace fs = std::filesystem;

namespace {

// The memory that functions work on: RAM, followed by the scratchpad.
enum : u32 { SCRATCHPAD = RAM_BYTES_MAX, WINDOW = SCRATCHPAD + SCRATCHPAD_BYTES, PAGE = 4096 };
enum : u32 { NO_PLACE = ~0u, MAGIC = 0x31534450, MOST_BYTES = 4 << 20, STACK_BYTES = 0x8000, LONGEST_CALL = 1 << 28 };

struct Stats {
    u64 enters, replays, armed, ok, poisoned, misses, bytes, cycles;
    u32 last_key, last_poison_key;
    u32 by_device, by_dma, by_thread, by_size;
};
Stats s_stats;
bool s_enabled;
fs::path s_folder; // folder for the remembered calls; empty if they aren't stored

// --- What a call did ---

struct Range {
    u32 start, length;
};
struct Bytes {
    std::vector<Range> ranges;
    std::vector<u8> data;

    void add(u32 place, u8 byte) {
        if (ranges.empty() || ranges.back().start + ranges.back().length != place) ranges.push_back({place, 0});
        ranges.back().length++;
        data.push_back(byte);
    }
};

// Arguments are a0 to a3. Results are all registers that a call may change, and sp.
enum : u32 { ARGUMENTS = 4, RESULTS = 19 };
struct Shard {
    u32 key; // the function's physical address
    u64 cycles;
    u32 arguments[ARGUMENTS], results[RESULTS];
    Bytes read, written;
};
std::vector<Shard> s_shards;
std::vector<u32> s_loaded_keys;

enum : u32 { SP = 29, SP_RESULT = RESULTS - 1 };
u32* result_register(CPUState* ctx, u32 i) {
    static const u8 registers[] = {2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 24, 25};
    if (i < sizeof registers) return &ctx->gpr[registers[i]];
    return i == 16 ? &ctx->hi : i == 17 ? &ctx->lo : &ctx->gpr[SP];
}

u8* host_byte(u32 place) {
    return place < SCRATCHPAD ? memory_get_ram_ptr() + place : memory_get_scratchpad_ptr() + (place - SCRATCHPAD);
}

// --- Recording ---

enum Touch : u8 { WAS_READ = 1, WAS_WRITTEN = 2 };
u8 *s_touch, *s_before; // for each byte of the window: its Touch flags, and its value when first read
u8 s_pages[WINDOW / PAGE + 1];
u32 s_bytes_read;
CPUState* s_recorded; // null if no call is being recorded
// The counter for the reason why the call can't be remembered. Null if it can.
u32* s_poison;

u32 place_of(u32 address) {
    u32 p = physical_address(address);
    if (!(address & NOT_MAIN_RAM)) return p & g_psx_ram_mask;
    return p - 0x1F800000 < SCRATCHPAD_BYTES ? SCRATCHPAD + (p & 0x3FF) : NO_PLACE;
}

void poison(u32& why) {
    if (!s_poison) s_poison = &why;
}

void note(u32 address, u32 size, bool is_store) {
    u32 place = place_of(address);
    if (place == NO_PLACE) {
        if (physical_address(address) < 0x1FC00000) poison(s_stats.by_device);
        return;
    }
    s_pages[place / PAGE] = 1;
    for (u32 i = place; i < place + size; i++) {
        if (is_store) {
            s_touch[i] |= WAS_WRITTEN;
        } else if (!s_touch[i]) {
            s_touch[i] = WAS_READ;
            s_before[i] = *host_byte(i);
            if (++s_bytes_read > MOST_BYTES) poison(s_stats.by_size);
        }
    }
}

template <typename T, u32 (*READ)(u32)> u32 noted_read(u32 address) {
    note(address, sizeof(T), false);
    return READ(address);
}
template <typename T, void (*WRITE)(u32, u32)> void noted_write(u32 address, u32 value) {
    note(address, sizeof(T), true);
    WRITE(address, value);
}

void record_accesses(CPUState* ctx, bool on) {
    s_recorded = on ? ctx : nullptr;
    ctx->read_word = on ? noted_read<u32, psx_read_word> : psx_read_word;
    ctx->read_half = on ? noted_read<u16, psx_read_half> : psx_read_half;
    ctx->read_byte = on ? noted_read<u8, psx_read_byte> : psx_read_byte;
    ctx->write_word = on ? noted_write<u32, psx_write_word> : psx_write_word;
    ctx->write_half = on ? noted_write<u16, psx_write_half> : psx_write_half;
    ctx->write_byte = on ? noted_write<u8, psx_write_byte> : psx_write_byte;
    g_psx_slow_access = on ? g_psx_slow_access | SLOW_DATA_SHARDS : g_psx_slow_access & ~SLOW_DATA_SHARDS;
}

// Calls visit(place) for every byte that was touched, and clears its flags.
template <typename Visit> void take_touched_bytes(Visit visit) {
    for (u32 page = 0; page < sizeof s_pages; page++) {
        if (!s_pages[page]) continue;
        s_pages[page] = 0;
        for (u32 i = page * PAGE; i < std::min<u32>((page + 1) * PAGE, WINDOW); i++) {
            if (s_touch[i]) visit(i);
            s_touch[i] = 0;
        }
    }
}

bool begin_recording(CPUState* ctx) {
    if (!s_touch) s_touch = (u8*)calloc(WINDOW, 1);
    if (!s_before) s_before = (u8*)calloc(WINDOW, 1);
    if (!s_touch || !s_before || ctx->read_word != psx_read_word) return false; // something else watches memory accesses
    s_poison = nullptr;
    s_bytes_read = 0;
    s_stats.armed++;
    if (dma_transfer_in_progress()) poison(s_stats.by_dma);
    record_accesses(ctx, true);
    return true;
}

// Ends the recording. Returns whether the call can be remembered.
bool end_recording() {
    record_accesses(s_recorded, false);
    if (!s_poison) return true;
    ++*s_poison;
    s_stats.poisoned++;
    s_stats.last_poison_key = s_stats.last_key;
    take_touched_bytes([](u32) {});
    return false;
}

// --- Files ---

template <typename Io> void header_fields(Io& io, Shard& shard, u32 (&sizes)[4]) {
    u32 magic = MAGIC;
    io.value(magic);
    io.value(shard.key);
    io.value(shard.cycles);
    io.value(sizes);
    io.value(shard.arguments);
    io.value(shard.results);
}

void keep(Shard& shard) {
    if (s_folder.empty()) return;
    std::error_code error;
    fs::create_directories(s_folder, error);
    std::vector<u8> file(256 + 8 * (shard.read.ranges.size() + shard.written.ranges.size()) + shard.read.data.size() +
                         shard.written.data.size());
    ByteWriter out(file.data(), file.size());
    u32 sizes[4] = {(u32)shard.read.ranges.size(), (u32)shard.written.ranges.size(), (u32)shard.read.data.size(),
                    (u32)shard.written.data.size()};
    header_fields(out, shard, sizes);
    for (const Bytes* bytes : {&shard.read, &shard.written}) {
        for (Range range : bytes->ranges) out.put_u32(range.start), out.put_u32(range.length);
        out.bytes(bytes->data.data(), bytes->data.size());
    }
    char name[32];
    snprintf(name, sizeof name, "%08X_%08X.dss", shard.key, crc32_compute(shard.read.data.data(), shard.read.data.size()));
    write_file_atomic(s_folder / name, file.data(), out.size());
}

bool read_bytes(ByteReader& in, u32 ranges, u32 size, Bytes& bytes) {
    u64 sum = 0;
    if (ranges > in.remaining() / 8) return false;
    for (u32 i = 0; i < ranges; i++) {
        Range range = {in.get_u32(), in.get_u32()};
        const u32 end = range.start < SCRATCHPAD ? SCRATCHPAD : WINDOW; // no range extends from RAM into the scratchpad
        if (range.start >= end || range.length > end - range.start) return false;
        bytes.ranges.push_back(range);
        sum += range.length;
    }
    const u8* data = in.take(size);
    if (!data || sum != size) return false;
    bytes.data.assign(data, data + size);
    return true;
}

bool read_shard(const std::vector<u8>& file, u32 key, Shard& shard) {
    ByteReader in(file.data(), file.size());
    u32 sizes[4];
    bool is_ours = file.size() >= 8 && load_le32(file.data()) == MAGIC && load_le32(file.data() + 4) == key;
    if (is_ours) header_fields(in, shard, sizes);
    return is_ours && !in.failed() && shard.cycles <= LONGEST_CALL && read_bytes(in, sizes[0], sizes[2], shard.read) &&
           read_bytes(in, sizes[1], sizes[3], shard.written) && in.finished();
}

void ds_load_key(u32 key) {
    if (std::find(s_loaded_keys.begin(), s_loaded_keys.end(), key) != s_loaded_keys.end()) return;
    s_loaded_keys.push_back(key);
    char prefix[16];
    snprintf(prefix, sizeof prefix, "%08X_", key);
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(s_folder, error)) {
        std::vector<u8> file;
        Shard shard = {};
        if (entry.path().filename().string().rfind(prefix, 0) != 0 || entry.path().extension() != ".dss") continue;
        if (read_file(entry.path(), file, 16 << 20) == FileRead::ok && read_shard(file, key, shard))
            s_shards.push_back(std::move(shard));
    }
}

// --- Calls ---

bool inputs_match(CPUState* ctx, const Shard& shard, u32 key) {
    if (shard.key != key || shard.results[SP_RESULT] != ctx->gpr[SP]) return false;
    if (!std::equal(shard.arguments, shard.arguments + ARGUMENTS, ctx->gpr + 4)) return false;
    const u8* data = shard.read.data.data();
    for (Range range : shard.read.ranges) {
        if (memcmp(host_byte(range.start), data, range.length) != 0) return false;
        data += range.length;
    }
    return true;
}

void replay(CPUState* ctx, const Shard& shard) {
    const u8* data = shard.written.data.data();
    for (Range range : shard.written.ranges) {
        u32 address = range.start < SCRATCHPAD ? 0x80000000 + range.start : 0x1F800000 + range.start - SCRATCHPAD;
        psx_host_write_block(address, data, range.length);
        data += range.length;
    }
    for (u32 i = 0; i < RESULTS; i++) *result_register(ctx, i) = shard.results[i];
    s_stats.replays++;
    s_stats.bytes += shard.written.data.size();
    s_stats.cycles += shard.cycles;
    psx_advance_cycles((u32)shard.cycles);
}

bool replay_known(CPUState* ctx, u32 key) {
    ds_load_key(key);
    bool has_any = false;
    for (const Shard& shard : s_shards) {
        if (inputs_match(ctx, shard, key)) {
            replay(ctx, shard);
            return true;
        }
        has_any |= shard.key == key;
    }
    s_stats.misses += has_any;
    return false;
}

// Returns whether the place is below the stack pointer. Memory there is no longer in use.
bool is_dead_stack(u32 place, u32 sp) { return place < SCRATCHPAD && place_of(sp) - place - 1 < STACK_BYTES; }

void remember(CPUState* ctx, const CPUState& before, u64 cycles) {
    Shard shard = {};
    shard.key = s_stats.last_key;
    shard.cycles = cycles;
    std::copy_n(before.gpr + 4, +ARGUMENTS, shard.arguments);
    for (u32 i = 0; i < RESULTS; i++) shard.results[i] = *result_register(ctx, i);
    take_touched_bytes([&](u32 place) {
        if (s_touch[place] & WAS_READ) shard.read.add(place, s_before[place]);
        if ((s_touch[place] & WAS_WRITTEN) && !is_dead_stack(place, ctx->gpr[SP])) shard.written.add(place, *host_byte(place));
    });
    keep(shard);
    s_shards.push_back(std::move(shard));
    s_stats.ok++;
}

bool used_coprocessors(const CPUState* ctx, const CPUState& before) {
    return memcmp(ctx->cop0, before.cop0, sizeof ctx->cop0 + sizeof ctx->gte_data + sizeof ctx->gte_ctrl) != 0;
}

// Runs in place of each function whose calls are remembered.
int call_function(CPUState* ctx) {
    if (!s_enabled || s_recorded) return 0;     // a call inside a recorded one runs normally
    if (psx_guest_cycle_scale() != 1) return 0; // the cycles of a shard are those of a console at normal speed
    u32 key = func_override_physical();
    s_stats.enters++;
    s_stats.last_key = key;
    if (replay_known(ctx, key)) return 1;
    if (!begin_recording(ctx)) return 0;
    CPUState before = *ctx;
    u64 start = psx_cycle_count;
    func_override_call_original(ctx);
    if (used_coprocessors(ctx, before)) poison(s_stats.by_device);
    if (end_recording()) remember(ctx, before, psx_cycle_count - start);
    return 1;
}

} // namespace

void ds_init(const char* cache, const char* game_id) {
    s_folder.clear();
    s_shards.clear();
    s_loaded_keys.clear();
    if (!cache || !game_id) return;
    s_folder = fs::path(cache) / game_id / "datashards";
}

void ds_set_enabled(i32 on) { s_enabled = on != 0; }

bool ds_remember_function(u32 address) {
    int result = func_override_add("data shards", address, call_function, -1);
    func_override_install();
    return result == OVERRIDE_ADDED;
}

void ds_note_thread_switch() {
    if (!s_recorded) return;
    poison(s_stats.by_thread);
    end_recording();
}

int ds_stats_json(char* buffer, i32 size) {
    using ull = unsigned long long;
    const Stats& s = s_stats;
    return snprintf(buffer, size > 0 ? (size_t)size : 0,
                    "\"enabled\":%d,\"enters\":%llu,\"replays\":%llu,\"captures_armed\":%llu,\"captures_ok\":%llu,"
                    "\"captures_poisoned\":%llu,\"verify_fail\":%llu,\"shards\":%zu,\"bytes_replayed\":%llu,"
                    "\"cyc_credited\":%llu,\"recording\":%d,\"last_key\":\"0x%08X\",\"last_poison_key\":\"0x%08X\","
                    "\"poison_mmio\":%u,\"poison_dma\":%u,\"poison_thread\":%u,\"poison_budget\":%u,\"poison_stale\":0",
                    s_enabled, (ull)s.enters, (ull)s.replays, (ull)s.armed, (ull)s.ok, (ull)s.poisoned, (ull)s.misses,
                    s_shards.size(), (ull)s.bytes, (ull)s.cycles, s_recorded != nullptr, s.last_key, s.last_poison_key,
                    s.by_device, s.by_dma, s.by_thread, s.by_size);
}
