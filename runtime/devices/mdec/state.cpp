// The movie decoder's section of a savestate. It includes pixels that haven't been read yet, and the parameters that a command
// has received so far.
#include "common/bytes.h"
#include "runtime/devices/mdec/mdec_local.h"
#include "runtime/include/guest_cycles.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr u32 VERSION = 2, OLD_VERSION = 1;
constexpr i64 NO_DECODE = -1, NO_DECODE_IN_OLD_VERSION = 1000;

struct Section {
    MdecState state;
    MdecTables tables;
    MdecReport report;
    i64 color_age;
    const u8 *codes, *out; // point into the section
};

template <typename Io, typename State, typename Tables, typename Report>
void fields(Io& io, State& s, Tables& tables, Report& report) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    u32 unused[2] = {}, status = 0;
    u8 block = MDEC_REPORTED_BLOCK, busy = s.codes_expected != 0, reserved = 0;
    each(s.command, s.codes_expected, status, report.blocks_done, report.blocks_started, report.result, report.codes_used,
         report.codes, report.dma_in_words, report.words_read, report.underflows, s.out_pos, unused);
    each(s.out_bit15, s.out_signed, s.depth, block, busy, reserved, s.dma_in_enable, s.dma_out_enable);
    each(tables.quant_y, tables.quant_uv, tables.matrix.v);
    each(s.codes_received, s.out_len);
}

// Checks numbers that index buffers, which are accessed a word at a time. If no command is in progress, codes_received may
// still be that of the last command.
bool is_valid(const MdecState& s) {
    return s.codes_expected <= MDEC_MAX_CODES && s.codes_expected % 2 == 0 && s.codes_received % 2 == 0 &&
           s.codes_received < (s.codes_expected ? s.codes_expected : MDEC_MAX_CODES + 1) && s.out_len <= MDEC_MAX_OUTPUT &&
           s.out_pos <= s.out_len && (s.out_len | s.out_pos) % 4 == 0 && s.depth < 4;
}

// Checks the matrix, which holds an eighth of the values that the guest uploaded. With larger values, the sums of the transform
// could overflow.
bool is_valid(const MdecBlock& matrix) {
    return std::all_of(matrix.v, matrix.v + 64, [](i16 factor) { return factor >= -0x1000 && factor < 0x1000; });
}

bool parse(const u8* data, u32 size, Section& section) {
    ByteReader in(data, size);
    const u32 version = in.get_u32();
    if (version != VERSION && version != OLD_VERSION) return false;
    fields(in, section.state, section.tables, section.report);
    in.value(section.color_age);
    if (version == OLD_VERSION && section.color_age == NO_DECODE_IN_OLD_VERSION) section.color_age = NO_DECODE;
    if (!is_valid(section.state) || !is_valid(section.tables.matrix)) return false;
    section.codes = in.take(2 * size_t{section.state.codes_received});
    section.out = in.take(section.state.out_len);
    if (!section.state.codes_expected) section.state.codes_received = 0;
    return in.finished();
}

u32 write_section(u8* out, u32 capacity) {
    ByteWriter writer(out, capacity);
    MdecState state = g_mdec;
    if (!state.codes_expected) state.codes_received = 0; // the last command's codes are no longer needed
    writer.put_u32(VERSION);
    fields(writer, state, g_mdec_tables, g_mdec_report);
    writer.value(mdec_color_age_cycles());
    writer.bytes(g_mdec_buffers.codes, 2 * size_t{state.codes_received});
    writer.bytes(g_mdec_buffers.out, state.out_len);
    return u32(writer.size());
}

} // namespace

u32 mdec_snapshot_bytes() { return write_section(nullptr, 0); }
void mdec_snapshot_write(u8* out) { write_section(out, ~0u); }

bool mdec_snapshot_validate(const u8* data, u32 size) {
    Section scratch;
    return parse(data, size, scratch);
}

bool mdec_snapshot_read(const u8* data, u32 size) {
    Section loaded;
    if (!parse(data, size, loaded)) return false;
    g_mdec = loaded.state;
    g_mdec_tables = loaded.tables;
    g_mdec_report = loaded.report;
    const bool known = loaded.color_age >= 0 && u64(loaded.color_age) <= psx_cycle_count;
    g_mdec_color_decode = {known, known ? psx_cycle_count - u64(loaded.color_age) : 0};
    memcpy(g_mdec_buffers.codes, loaded.codes, 2 * size_t{loaded.state.codes_received});
    memcpy(g_mdec_buffers.out, loaded.out, loaded.state.out_len);
    return true;
}
