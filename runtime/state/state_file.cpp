#include "runtime/state/state_file.h"

#include "common/bytes.h"
#include "common/log.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "runtime/board/vblank.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/gpu/gpu.h"
#include "runtime/include/console.h"
#include "runtime/memory/arenas.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/netplay/netplay.h"
#include "runtime/state/sections.h"
#include "runtime/widescreen/widescreen.h"

#include <cstdio>
#include <map>
#include <zlib.h>

namespace {

// --- Header ---

constexpr u32 MAGIC = 0x50535842; // "BXSP"
constexpr u32 CODEGEN_HASH = 0x67FB3A9E, ABI_TAG = 34, CODEGEN_VERSION = 18;
constexpr u32 LAYOUT = 0x9B1A660D, LAYOUT_8MB = 0x384D4252;
constexpr u32 MOST_SECTIONS = 256, MOST_BYTES = 64 << 20;

struct Header {
    u32 magic, version, bios_checksum, entry_pc, codegen_hash, abi_tag, codegen_version, section_count, layout;
};
constexpr u32 HEADER_BYTES = 36;

template <typename Io, typename H> void header_fields(Io& io, H& h) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(h.magic, h.version, h.bios_checksum, h.entry_pc, h.codegen_hash, h.abi_tag, h.codegen_version, h.section_count,
         h.layout);
}

u32 current_layout() { return psx_mod_memory_layout_cookie() ^ (psx_ram_8mb_active() ? LAYOUT_8MB : 0) ^ LAYOUT; }

// --- Sections ---

enum Packing : u32 { PLAIN, ZLIB }; // zlib data begins with its unpacked length
constexpr u32 SECTION_HEADER_BYTES = 16, LEAST_PACKED = 256;

struct SectionHeader {
    u32 tag, packing;
    u64 stored;
};
void put_section_header(StatePut put, void* to, SectionHeader header) {
    u8 bytes[SECTION_HEADER_BYTES];
    store_le32(bytes, header.tag);
    store_le32(bytes + 4, header.packing);
    store_le64(bytes + 8, header.stored);
    put(to, bytes, sizeof bytes);
}
SectionHeader get_section_header(ByteReader& in) {
    const u32 tag = in.get_u32(), packing = in.get_u32();
    return {tag, packing, in.get_u64()};
}

void append(void* to, const void* data, size_t size) {
    const u8* bytes = static_cast<const u8*>(data);
    static_cast<StateBytes*>(to)->insert(static_cast<StateBytes*>(to)->end(), bytes, bytes + size);
}

// Brings all devices up to date.
void settle() {
    psx_devices_service_to_now();
    spu_catch_up();
}

// --- Wide pictures in a match ---

// How the game is drawn in a wide picture also depends on the previous pictures, which aren't part of a state. In a match, some
// machines run a few frames again, and must then draw the same as the others. So what each of the latest states had seen of
// the pictures is kept here, by the state's cycle.
std::map<u64, WidescreenMoment> s_moments;
constexpr u64 KEPT_CYCLES = CYCLES_PER_SECOND;

void keep_moment() {
    if (!psx_netplay_active() || !g_ws_on) return;
    std::erase_if(s_moments, [](const auto& moment) { return moment.first + KEPT_CYCLES < psx_cycle_count; });
    ws_note_moment(s_moments[psx_cycle_count]);
}

// Call this after a state was loaded. `before` is the cycle at which the machine was until then.
void return_to_moment(u64 before) {
    if (!psx_netplay_active() || psx_cycle_count + KEPT_CYCLES < before) return;
    if (const auto moment = s_moments.find(psx_cycle_count); moment != s_moments.end()) ws_return_to(moment->second);
}

} // namespace

// --- Saving ---

void boot_state_visit(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, StatePut put, void* to) {
    settle();
    keep_moment();
    Header header = {MAGIC, STATE_VERSION,   bios_checksum, entry_pc, CODEGEN_HASH, ABI_TAG, CODEGEN_VERSION,
                     0,     current_layout()};
    for (const StateSection& section : state_sections()) header.section_count += section.bytes() != 0;
    u8 bytes[HEADER_BYTES];
    ByteWriter writer(bytes, sizeof bytes);
    header_fields(writer, header);
    put(to, bytes, sizeof bytes);

    static StateBytes s_section; // static, so that it keeps its memory
    for (const StateSection& section : state_sections()) {
        const u32 size = section.bytes();
        if (!size) continue;
        put_section_header(put, to, {section.tag, PLAIN, size});
        if (section.memory) {
            put(to, section.memory(), size);
            continue;
        }
        s_section.resize(size);
        section.write(*cpu, s_section.data());
        put(to, s_section.data(), size);
    }
}

void boot_state_save_raw(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, StateBytes& out) {
    out.clear();
    out.reserve(size_t{memory_get_ram_bytes()} + (2 << 20));
    boot_state_visit(cpu, bios_checksum, entry_pc, append, &out);
}

StateBytes boot_state_compress(const StateBytes& raw) {
    StateBytes out, packed;
    out.reserve(1 << 20);
    ByteReader in(raw.data(), raw.size());
    append(&out, in.take(HEADER_BYTES), HEADER_BYTES);
    while (in.remaining()) {
        const SectionHeader header = get_section_header(in);
        const u32 size = u32(header.stored);
        const u8* data = in.take(size);
        uLongf packed_size = compressBound(size);
        packed.resize(packed_size + 4);
        store_le32(packed.data(), size);
        const bool is_packed =
            size >= LEAST_PACKED && compress2(packed.data() + 4, &packed_size, data, size, Z_BEST_SPEED) == Z_OK;
        if (!is_packed) {
            put_section_header(append, &out, header);
            append(&out, data, size);
            continue;
        }
        put_section_header(append, &out, {header.tag, ZLIB, packed_size + 4});
        append(&out, packed.data(), packed_size + 4);
    }
    return out;
}

StateBytes boot_state_save_buffer(const CPUState* cpu, u32 bios_checksum, u32 entry_pc) {
    StateBytes raw;
    boot_state_save_raw(cpu, bios_checksum, entry_pc, raw);
    return boot_state_compress(raw);
}

bool boot_state_save(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, const char* path) {
    const StateBytes state = boot_state_save_buffer(cpu, bios_checksum, entry_pc);
    std::string error;
    if (write_file_atomic(path, state.data(), state.size(), &error)) return true;
    log_plain_error("boot_state: cannot save: %s", error.c_str());
    return false;
}

// --- Checking ---

static Header read_header(ByteReader& in) {
    Header header;
    header_fields(in, header);
    return header;
}

u32 boot_state_entry_pc(const void* data, size_t size) {
    ByteReader in(data, size);
    const Header header = read_header(in);
    return header.magic == MAGIC ? header.entry_pc : 0;
}

u64 boot_state_program(const void* data, size_t size) {
    ByteReader in(data, size);
    if (read_header(in).magic != MAGIC) return 0;
    while (in.remaining() >= SECTION_HEADER_BYTES) {
        const SectionHeader header = get_section_header(in);
        if (header.stored > in.remaining()) break;
        const u8* content = in.take(header.stored);
        if (header.tag == SECTION_PROGRAM && header.packing == PLAIN && header.stored == 8) return load_le64(content);
    }
    return 0;
}

bool boot_state_check_buffer(const void* data, size_t size, u32 bios_checksum, u32 entry_pc, std::string* reason) {
    bool accepted = true;
    const auto refuse = [&](const char* format, auto... values) {
        accepted = false;
        if (!reason) return;
        char text[96];
        if constexpr (sizeof...(values) == 0)
            snprintf(text, sizeof text, "%s", format);
        else
            snprintf(text, sizeof text, format, values...);
        if (!reason->empty()) *reason += ',';
        *reason += text;
    };
    if (reason) reason->clear();
    if (!data || size < HEADER_BYTES) {
        refuse("missing_or_truncated");
        return false;
    }
    if (size > MOST_BYTES) {
        refuse("too_large");
        return false;
    }
    ByteReader in(data, size);
    const Header h = read_header(in);

    if (h.magic != MAGIC) refuse("magic=%08X(want %08X)", h.magic, MAGIC);
    if (const u32 layout = current_layout(); h.layout != layout) {
        const bool is_8mb = psx_ram_8mb_active();
        if ((h.layout ^ layout) == LAYOUT_8MB)
            refuse("main_ram=%uMiB(want %uMiB)", is_8mb ? 2u : 8u, is_8mb ? 8u : 2u);
        else
            refuse("enhancement_memory_layout_or_execution_profile");
        return false;
    }
    if (h.version < OLDEST_STATE_VERSION || h.version > STATE_VERSION)
        refuse("version=%u(want %u..%u)", h.version, u32{OLDEST_STATE_VERSION}, u32{STATE_VERSION});
    if (h.bios_checksum != bios_checksum) refuse("bios=%08X(want %08X)", h.bios_checksum, bios_checksum);
    if (h.entry_pc != entry_pc) refuse("entry=%08X(want %08X)", h.entry_pc, entry_pc);
    if (h.codegen_hash != CODEGEN_HASH) refuse("codegen_hash=%08X(want %08X)", h.codegen_hash, CODEGEN_HASH);
    if (h.abi_tag != ABI_TAG) refuse("abi_tag=%d(want %d)", int(h.abi_tag), int(ABI_TAG));
    if (h.codegen_version != CODEGEN_VERSION) refuse("codegen_ver=%u(want %u)", h.codegen_version, CODEGEN_VERSION);
    return accepted;
}

// --- Reading ---

struct CheckedState::Sections {
    struct Section {
        const u8* data = nullptr; // null if the section is missing
        u32 size = 0;
    };
    std::vector<Section> found{state_sections().size()}; // in the order of state_sections()
    std::vector<StateBytes> unpacked;
    u32 version = 0, pc = 0;

    bool unpack(const u8* stored, u32 stored_size, u32 most, Section& out);
    bool take(ByteReader& in);
    const char* missing_section() const;
};

CheckedState::CheckedState() = default;
CheckedState::~CheckedState() = default;

bool CheckedState::Sections::unpack(const u8* stored, u32 stored_size, u32 most, Section& out) {
    if (stored_size < 4) return false;
    const u32 size = load_le32(stored);
    if (size == 0 || size > most) return false;
    StateBytes& bytes = unpacked.emplace_back(size);
    uLongf got = size;
    if (uncompress(bytes.data(), &got, stored + 4, stored_size - 4) != Z_OK || got != size) return false;
    out = {bytes.data(), size};
    return true;
}

// Reads the next section. Unknown sections, which later versions may have written, are skipped.
bool CheckedState::Sections::take(ByteReader& in) {
    const SectionHeader header = get_section_header(in);
    const u8* stored = header.stored <= MOST_BYTES ? in.take(header.stored) : nullptr;
    if (!stored || header.packing > ZLIB) return false;
    const auto rows = state_sections();
    size_t i = 0;
    while (i < rows.size() && rows[i].tag != header.tag) i++;
    if (i == rows.size()) return true;

    const StateSection& row = rows[i];
    Section& section = found[i];
    // Size limit for a section that is empty now, but may have had content when the state was saved.
    constexpr u32 SMALL = 4096;
    const u32 now = row.bytes(), most = row.most_bytes ? row.most_bytes : now ? now : SMALL, size = u32(header.stored);
    if (section.data || (header.packing == PLAIN && size > most)) return false;
    section = {stored, size};
    if (header.packing == ZLIB && !unpack(stored, size, most, section)) return false;
    return row.is_valid(section.data, section.size);
}

const char* CheckedState::Sections::missing_section() const {
    const auto rows = state_sections();
    for (size_t i = 0; i < rows.size(); i++)
        if (!found[i].data && rows[i].needed_since <= version && rows[i].bytes()) return rows[i].name;
    return nullptr;
}

bool CheckedState::read(const void* data, size_t size, u32 bios_checksum, u32 entry_pc) {
    std::string reason;
    sections_.reset();
    if (!boot_state_check_buffer(data, size, bios_checksum, entry_pc, &reason)) {
        log_plain_error("boot_state: reject — %s", reason.c_str());
        return false;
    }
    ByteReader in(data, size);
    const Header header = read_header(in);
    auto sections = std::make_unique<Sections>();
    sections->version = header.version;
    if (header.section_count == 0 || header.section_count > MOST_SECTIONS) {
        log_plain_error("boot_state: reject — %u sections", header.section_count);
        return false;
    }
    for (u32 i = 0; i < header.section_count; i++) {
        const size_t at = in.position();
        if (sections->take(in)) continue;
        log_plain_error("boot_state: reject — damaged section at byte %zu", at);
        return false;
    }
    if (const char* missing = sections->missing_section()) {
        log_plain_error("boot_state: reject — no section for %s", missing);
        return false;
    }
    sections->pc = state_pc(sections->found[0].data);
    sections_ = std::move(sections);
    return true;
}

u32 CheckedState::pc() const { return sections_->pc; }

void CheckedState::apply(CPUState* cpu) const {
    const auto rows = state_sections();
    const u64 before = psx_cycle_count;
    bool timing_restored = false;
    for (size_t i = 0; i < rows.size(); i++) {
        const Sections::Section& section = sections_->found[i];
        if (section.data)
            rows[i].read(*cpu, section.data, section.size);
        else if (rows[i].do_without)
            rows[i].do_without();
        if (rows[i].tag == SECTION_CPU_TIMING) timing_restored = section.data != nullptr;
    }
    // A state doesn't contain the number of frames since power-on, so it is estimated from the cycles.
    interrupts_set_vblank_count(psx_cycle_count / g_psx_vblank_cycles);
    psx_cycles_resync_after_restore(cpu, timing_restored);
    interrupts_resync_after_restore();
    vblank_resync();
    gpu_vblank_clear_deferred_present();
    overlay_watch_invalidate_after_ram_restore();
    return_to_moment(before);
}

bool boot_state_load_buffer(const void* data, size_t size, u32 bios_checksum, u32 entry_pc, CPUState* cpu) {
    CheckedState state;
    if (!state.read(data, size, bios_checksum, entry_pc)) return false;
    state.apply(cpu);
    return true;
}

bool boot_state_load(const char* path, u32 bios_checksum, u32 entry_pc, CPUState* cpu) {
    StateBytes file;
    std::string error;
    switch (read_file(path, file, MOST_BYTES, &error)) {
    case FileRead::ok: return boot_state_load_buffer(file.data(), file.size(), bios_checksum, entry_pc, cpu);
    case FileRead::missing: log_plain_error("boot_state: reject — missing %s", path); break;
    case FileRead::failed: log_plain_error("boot_state: reject — %s", error.c_str()); break;
    }
    return false;
}
