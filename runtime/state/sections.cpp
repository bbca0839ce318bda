#include "runtime/state/sections.h"

#include "common/bytes.h"
#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/core/icache.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gte/gte.h"
#include "runtime/memory/arenas.h"
#include "runtime/memory/changed_program.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/memory/text_memory.h"
#include "runtime/netplay/netplay.h"

#include <algorithm>
#include <cstring>

namespace {

// --- Processor ---

template <typename Io, typename Cpu> void cpu_fields(Io& io, Cpu& cpu) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(cpu.gpr, cpu.pc, cpu.hi, cpu.lo, cpu.cop0, cpu.gte_data, cpu.gte_ctrl);
}
constexpr u32 CPU_BYTES = 4 * (32 + 3 + 32 + 64), CPU_PC_OFFSET = 4 * 32;

void write_cpu(const CPUState& cpu, u8* out) {
    CPUState plain = cpu;
    gte_canonicalize_cpu_state(&plain); // some registers of the geometry engine depend on others
    ByteWriter writer(out, CPU_BYTES);
    cpu_fields(writer, plain);
}

void read_cpu(CPUState& cpu, const u8* data, u32 size) {
    ByteReader in(data, size);
    cpu_fields(in, cpu);
    cpu.gpr[0] = 0;
    gte_canonicalize_cpu_state(&cpu);
}

// --- Operations that take time: multiplier, geometry engine, the shadow of the last load ---

template <typename Io, typename Cpu> void load_fields(Io& io, Cpu& cpu) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(cpu.load_ready, cpu.load_cur, cpu.load_last, cpu.load_pending, cpu.load_latency);
}
constexpr u32 TIMING_BYTES = 48;

void write_timing(const CPUState& cpu, u8* out) {
    const auto wait = [](u64 ready) { return u32(std::max(ready, psx_cycle_count) - psx_cycle_count); };
    ByteWriter writer(out, TIMING_BYTES);
    writer.put_u32(wait(cpu.gte_ready_cycle));
    writer.put_u32(wait(cpu.muldiv_ready_cycle));
    // The interpreter and translated code leave different values in fields that no longer matter.
    CPUState plain = cpu;
    plain.load_last = NO_LOAD;
    if (plain.load_pending == NO_LOAD) plain.load_latency = 0;
    load_fields(writer, plain);
}

bool timing_is_valid(const u8* data, u32 size) {
    constexpr u32 LONGEST_WAIT = 4096; // cycles
    CPUState scratch;
    ByteReader in(data, size);
    const u32 gte_wait = in.get_u32(), muldiv_wait = in.get_u32();
    load_fields(in, scratch);
    return in.finished() && gte_wait <= LONGEST_WAIT && muldiv_wait <= LONGEST_WAIT && scratch.load_cur <= NO_LOAD &&
           scratch.load_last <= NO_LOAD && scratch.load_pending <= NO_LOAD && scratch.load_latency <= 0xFF;
}

void read_timing(CPUState& cpu, const u8* data, u32 size) {
    ByteReader in(data, size);
    cpu.gte_ready_cycle = psx_cycle_count + in.get_u32();
    cpu.muldiv_ready_cycle = psx_cycle_count + in.get_u32();
    load_fields(in, cpu);
}

// --- Interrupts ---

struct Interrupts {
    u32 stat, mask, since_vblank;
};
constexpr u32 INTERRUPT_BYTES = 12;

Interrupts parse_interrupts(const u8* data, u32 size) {
    ByteReader in(data, size);
    const u32 stat = in.get_u32(), mask = in.get_u32();
    return {stat, mask, size < INTERRUPT_BYTES ? 0 : in.get_u32()}; // old files end before the third word
}

void write_interrupts(const CPUState&, u8* out) {
    store_le32(out, i_stat);
    store_le32(out + 4, i_mask);
    store_le32(out + 8, interrupts_get_cycles_since_vblank());
}

bool interrupts_are_valid(const u8* data, u32 size) {
    constexpr u32 LONGEST_WAIT = 1 << 24; // in cycles; a vertical blank can be delayed by some frames
    return (size == 8 || size == INTERRUPT_BYTES) && parse_interrupts(data, size).since_vblank < LONGEST_WAIT;
}

void read_interrupts(CPUState&, const u8* data, u32 size) {
    const Interrupts in = parse_interrupts(data, size);
    i_stat = in.stat & 0x7FF;
    i_mask = in.mask & 0x7FF;
    interrupts_set_cycles_since_vblank(in.since_vblank);
}

// --- Time ---

template <typename Io, typename Timers> void timer_fields(Io& io, Timers& t) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(t.counts, t.modes, t.targets, t.toggles, t.remainders);
}
constexpr u32 TIMER_BYTES = 48;

void write_timers(const CPUState&, u8* out) {
    TimersSnapshot timers;
    timers_get_snapshot(&timers);
    ByteWriter writer(out, TIMER_BYTES);
    timer_fields(writer, timers);
}
void read_timers(CPUState&, const u8* data, u32 size) {
    TimersSnapshot timers;
    ByteReader in(data, size);
    timer_fields(in, timers);
    timers_set_snapshot(timers);
}

void write_cycles(const CPUState&, u8* out) { store_le64(out, psx_cycle_count); }
bool cycles_are_valid(const u8* data, u32 size) {
    constexpr u64 CENTURIES = u64{1} << 60;
    return size == 8 && load_le64(data) < CENTURIES;
}
void read_cycles(CPUState&, const u8* data, u32) { psx_cycle_count = load_le64(data); }

void write_scale(const CPUState&, u8* out) {
    const CycleScaleSnapshot scale = psx_guest_cycle_scale_snapshot();
    store_le32(out, scale.fraction);
    store_le32(out + 4, scale.mod_gate_open);
    store_le32(out + 8, scale.ram_gate_open);
}
void read_scale(CPUState&, const u8* data, u32) {
    psx_guest_cycle_scale_restore({load_le32(data), load_le32(data + 4), load_le32(data + 8)});
}

// Used for states that were saved at the console's own speed, which leaves no fractions of cycles.
void forget_fraction() {
    CycleScaleSnapshot scale = psx_guest_cycle_scale_snapshot();
    scale.fraction = 0;
    psx_guest_cycle_scale_restore(scale);
}

// --- Memory ---

void read_ram(CPUState&, const u8* data, u32 size) {
    memcpy(memory_get_ram_ptr(), data, size);
    psx_kernel_bless_note_range(0, size);
}
void read_scratchpad(CPUState&, const u8* data, u32 size) { memcpy(memory_get_scratchpad_ptr(), data, size); }
void read_sound_ram(CPUState&, const u8* data, u32 size) { memcpy(spu_get_ram_ptr(), data, size); }
void read_vram(CPUState&, const u8* data, u32) { gpu_vram_snapshot_read(data); }

void write_icache(const CPUState&, u8* out) { psx_icache_snapshot_write(out); }
void read_icache(CPUState&, const u8* data, u32) { psx_icache_snapshot_read(data); }

// --- Which code may run natively ---

u32 code_map_bytes() { return 4 * dirty_ram_get_bitmap_word_count(); }
void write_code_map(const CPUState&, u8* out) {
    for (u32 i = 0; i < dirty_ram_get_bitmap_word_count(); i++) store_le32(out + 4 * i, dirty_ram_get_bitmap_word(i));
}
bool code_map_is_valid(const u8*, u32 size) { return size % 4 == 0; }
void read_code_map(CPUState&, const u8* data, u32 size) {
    u32 words[RAM_BYTES_MAX >> 17] = {}; // one bit per page
    ByteReader in(data, size);
    for (u32 i = 0; i < size / 4; i++) words[i] = in.get_u32();
    dirty_ram_set_bitmap_words(words, size / 4);
}

void write_game_started(const CPUState&, u8* out) { store_le32(out, game_has_started()); }
bool game_started_is_valid(const u8* data, u32 size) { return size == 4 && load_le32(data) <= 1; }
void read_game_started(CPUState&, const u8* data, u32) { game_start_restore(load_le32(data) != 0); }

// --- Memory control: only saved if it differs from what every kernel sets ---

constexpr MemoryControl USUAL_CONTROL = {
    {0x1F000000, 0x1F802000, 0x0013243F, 0x00003022, 0x0013243F, 0x200931E1, 0x00020843, 0x00070777, 0x00031125},
    0x00000B88,
    0x0001E988};

template <typename Io, typename Control> void control_fields(Io& io, Control& control) {
    io.value(control.delays);
    io.value(control.ram_size);
    io.value(control.cache);
}
constexpr u32 CONTROL_BYTES = sizeof(MemoryControl);

u32 control_bytes() { return g_memory_control == USUAL_CONTROL ? 0 : CONTROL_BYTES; }
void write_control(const CPUState&, u8* out) {
    ByteWriter writer(out, CONTROL_BYTES);
    control_fields(writer, g_memory_control);
}
void read_control(CPUState&, const u8* data, u32 size) {
    ByteReader in(data, size);
    control_fields(in, g_memory_control);
}

// --- Memory cards ---

// Does nothing during netplay. A session goes back a few frames and repeats them, with everything that they write to the cards.
void read_known_cards(CPUState&, const u8* data, u32 size) {
    if (!psx_netplay_active()) memcard_snapshot_read(data, size);
}
void forget_known_cards() {
    if (!psx_netplay_active()) memcard_snapshot_missing();
}

// --- The program ---

// The program isn't restored with a state. boot_state_program reads this section before a load.
void write_program(const CPUState&, u8* out) { store_le64(out, g_state_program); }
void read_program(CPUState&, const u8*, u32) {}

// --- Rows of sections that need less than the full set ---

template <u32 SIZE> u32 always() { return SIZE; }
// Checks only the size, for sections in which any content is valid.
template <u32 SIZE> bool has_size(const u8*, u32 size) { return size == SIZE; }
template <auto bytes> bool has_current_size(const u8*, u32 size) { return size == bytes(); }

constexpr StateSection memory_section(u32 tag, const char* name, u32 (*bytes)(), const u8* (*memory)(),
                                      bool (*is_valid)(const u8*, u32), void (*read)(CPUState&, const u8*, u32)) {
    return {tag, name, OLDEST_STATE_VERSION, bytes, memory, nullptr, 0, is_valid, read, nullptr};
}

constexpr StateSection core_section(u32 tag, const char* name, u32 (*bytes)(), void (*write)(const CPUState&, u8*),
                                    bool (*is_valid)(const u8*, u32), void (*read)(CPUState&, const u8*, u32)) {
    return {tag, name, OLDEST_STATE_VERSION, bytes, nullptr, write, 0, is_valid, read, nullptr};
}

// Makes a row from the functions of a device, which don't take a CPUState.
template <auto bytes, auto write_section, auto validate, auto read_section>
constexpr StateSection device_section(u32 tag, const char* name, u32 most_bytes = 0) {
    return {tag,        name,     OLDEST_STATE_VERSION,
            bytes,      nullptr,  [](const CPUState&, u8* out) { write_section(out); },
            most_bytes, validate, [](CPUState&, const u8* data, u32 size) { read_section(data, size); },
            nullptr};
}

// These functions change fields that have the same value in most rows of the table below.
constexpr StateSection since(u32 version, StateSection section) {
    section.needed_since = version;
    return section;
}
constexpr StateSection optional(StateSection section, void (*do_without)() = nullptr) {
    section.needed_since = NEVER_NEEDED;
    section.do_without = do_without;
    return section;
}

constexpr u32 MOVIE_BYTES = 16 << 20, CD_AUDIO_BYTES = 4 + 8 * SOUND_RATE * 4;

constexpr StateSection SECTIONS[] = {
    core_section(SECTION_CPU, "processor", always<CPU_BYTES>, write_cpu, has_size<CPU_BYTES>, read_cpu),
    optional(core_section(
        SECTION_PROGRAM, "program", [] { return g_state_program ? 8u : 0u; }, write_program, has_size<8>, read_program)),
    memory_section(
        2, "RAM", memory_get_ram_bytes, [] { return (const u8*)memory_get_ram_ptr(); }, has_current_size<memory_get_ram_bytes>,
        read_ram),
    memory_section(
        3, "scratchpad", always<SCRATCHPAD_BYTES>, [] { return (const u8*)memory_get_scratchpad_ptr(); },
        has_size<SCRATCHPAD_BYTES>, read_scratchpad),
    device_section<psx_mod_memory_snapshot_bytes, psx_mod_memory_snapshot_write, psx_mod_memory_snapshot_validate,
                   psx_mod_memory_snapshot_read>(17, "mods' memory"),
    core_section(4, "interrupts", always<INTERRUPT_BYTES>, write_interrupts, interrupts_are_valid, read_interrupts),
    core_section(5, "timers", always<TIMER_BYTES>, write_timers, has_size<TIMER_BYTES>, read_timers),
    core_section(6, "cycle counter", always<8>, write_cycles, cycles_are_valid,
                 read_cycles), // must come before the sections that depend on the cycle counter
    device_section<gpu_snapshot_bytes, gpu_snapshot_write, gpu_snapshot_validate, gpu_snapshot_read>(7, "GPU"),
    memory_section(8, "VRAM", gpu_get_vram_bytes, gpu_vram_snapshot, has_current_size<gpu_get_vram_bytes>, read_vram),
    device_section<spu_snapshot_bytes, spu_snapshot_write, spu_snapshot_validate, spu_snapshot_read>(9, "sound chip", 1 << 16),
    memory_section(
        10, "sound RAM", spu_get_ram_bytes, [] { return (const u8*)spu_get_ram_ptr(); }, has_current_size<spu_get_ram_bytes>,
        read_sound_ram),
    device_section<cdrom_snapshot_bytes, cdrom_snapshot_write, cdrom_snapshot_validate, cdrom_snapshot_read>(11, "disc drive"),
    device_section<dma_snapshot_bytes, dma_snapshot_write, dma_snapshot_validate, dma_snapshot_read>(12, "DMA"),
    device_section<sio_snapshot_bytes, sio_snapshot_write, sio_snapshot_validate, sio_snapshot_read>(13, "serial port"),
    optional(core_section(
                 SECTION_KNOWN_CARDS, "known memory cards", memcard_snapshot_bytes,
                 [](const CPUState&, u8* out) { memcard_snapshot_write(out); }, memcard_snapshot_validate, read_known_cards),
             forget_known_cards),
    device_section<mdec_snapshot_bytes, mdec_snapshot_write, mdec_snapshot_validate, mdec_snapshot_read>(15, "movie decoder",
                                                                                                         MOVIE_BYTES),
    optional(core_section(16, "instruction cache", always<ICACHE_SNAPSHOT_BYTES>, write_icache, has_size<ICACHE_SNAPSHOT_BYTES>,
                          read_icache),
             psx_icache_reset),
    core_section(14, "code map", code_map_bytes, write_code_map, code_map_is_valid, read_code_map),
    since(9, core_section(18, "game started", always<4>, write_game_started, game_started_is_valid, read_game_started)),
    optional(device_section<spu_cd_snapshot_bytes, spu_cd_snapshot_write, spu_cd_snapshot_validate, spu_cd_snapshot_read>(
                 21, "CD audio", CD_AUDIO_BYTES),
             spu_cd_audio_reset),
    optional(
        core_section(SECTION_CPU_TIMING, "processor timing", always<TIMING_BYTES>, write_timing, timing_is_valid, read_timing)),
    optional(core_section(
                 19, "processor speed", [] { return psx_guest_cycle_scale_config() == 1 ? 0u : 12u; }, write_scale,
                 has_size<12>, read_scale),
             forget_fraction),
    optional(core_section(22, "memory control", control_bytes, write_control, has_size<CONTROL_BYTES>, read_control),
             [] { g_memory_control = USUAL_CONTROL; }),
    optional(device_section<changed_program_snapshot_bytes, changed_program_snapshot_write, changed_program_snapshot_validate,
                            changed_program_snapshot_read>(26, "what mods have changed", CHANGED_PROGRAM_BYTES),
             changed_program_forget),
    // This section must be the last one, because it grows. Rewinding only keeps what differs from the previous state, and
    // everything after this section would be shifted.
    optional(device_section<text_memory_snapshot_bytes, text_memory_snapshot_write, text_memory_snapshot_validate,
                            text_memory_snapshot_read>(25, "texts", TEXT_MEMORY_BYTES),
             text_memory_clear),
};

constexpr bool tags_are_unique() {
    for (const StateSection& a : SECTIONS)
        for (const StateSection& b : SECTIONS)
            if (&a != &b && a.tag == b.tag) return false;
    return true;
}
static_assert(tags_are_unique(), "a state finds its sections by them");

} // namespace

u64 g_state_program;

std::span<const StateSection> state_sections() { return SECTIONS; }
u32 state_pc(const u8* cpu_section) { return load_le32(cpu_section + CPU_PC_OFFSET); }
