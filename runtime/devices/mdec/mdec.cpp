// The movie decoder's registers and commands, and its two DMA ports.
#include "runtime/devices/mdec/mdec.h"

#include "common/bytes.h"
#include "runtime/devices/mdec/mdec_local.h"
#include "runtime/include/console.h"
#include "runtime/include/guest_cycles.h"

#include <algorithm>
#include <cstring>

MdecState g_mdec;
MdecTables g_mdec_tables;
MdecBuffers g_mdec_buffers;
MdecReport g_mdec_report;
MdecColorDecode g_mdec_color_decode;

namespace {

enum Command { DECODE = 1, SET_QUANT = 2, SET_SCALE = 3 }; // all other commands do nothing

u32 s_decode_count;

bool collecting() { return g_mdec.codes_expected != 0; }
bool output_waiting() { return g_mdec.out_pos < g_mdec.out_len; }

void decode() {
    MdecDecode d{};
    d.codes = g_mdec_buffers.codes;
    d.count = g_mdec.codes_received;
    d.quant_y = g_mdec_tables.quant_y;
    d.quant_uv = g_mdec_tables.quant_uv;
    d.matrix = &g_mdec_tables.matrix;
    s_decode_count++;
    g_mdec.out_pos = 0;
    if (g_mdec.depth < 2) {
        g_mdec.out_len = mdec_decode_gray(d, g_mdec.depth == 0, g_mdec.out_signed, g_mdec_buffers.out);
    } else {
        const MdecPixelFormat format = {g_mdec.depth == 2, g_mdec.out_signed, g_mdec.out_bit15};
        g_mdec.out_len = mdec_decode_color(d, format, g_mdec_buffers.out);
        g_mdec_color_decode.cycle = psx_cycle_count;
        g_mdec_color_decode.happened = true;
    }
    g_mdec_report = {d.count, d.position, d.blocks_started, d.units_done, d.result, 0, 0, g_mdec_report.dma_in_words};
    mdec_trace(MDEC_DECODED, g_mdec.out_len);
}

void set_quant_tables() {
    const bool with_color = g_mdec.command & 1;
    memcpy(g_mdec_tables.quant_y, g_mdec_buffers.codes, 64);
    memcpy(g_mdec_tables.quant_uv, with_color ? g_mdec_buffers.codes + 32 : g_mdec_buffers.codes, 64);
}

void set_matrix() {
    for (int i = 0; i < 64; i++) g_mdec_tables.matrix.v[i % 8 * 8 + i / 8] = i16(i16(g_mdec_buffers.codes[i]) >> 3);
}

void execute() {
    switch (g_mdec.command >> 29) {
    case DECODE: decode(); break;
    case SET_QUANT: set_quant_tables(); break;
    case SET_SCALE: set_matrix(); break;
    }
    g_mdec.codes_expected = 0;
    mdec_trace(MDEC_COMMAND_DONE, g_mdec.command);
}

void start_command(u32 word) {
    g_mdec.command = word;
    g_mdec.depth = word >> 27 & 3;
    g_mdec.out_signed = word >> 26 & 1;
    g_mdec.out_bit15 = word >> 25 & 1;
    g_mdec.codes_received = 0;
    switch (word >> 29) {
    case DECODE: g_mdec.codes_expected = (word & 0xFFFF) * 2; break;
    case SET_QUANT: g_mdec.codes_expected = word & 1 ? 64 : 32; break;
    case SET_SCALE: g_mdec.codes_expected = 64; break;
    }
    mdec_trace(MDEC_COMMAND_BEGINS, word);
}

u32 words_missing() { return (g_mdec.codes_expected - g_mdec.codes_received) / 2; }

u32 status() {
    u32 value = collecting() ? words_missing() - 1 : 0xFFFF;
    value |= MDEC_REPORTED_BLOCK << 16;
    value |= u32(g_mdec.out_bit15) << 23;
    value |= u32(g_mdec.out_signed) << 24;
    value |= u32(g_mdec.depth) << 25;
    if (output_waiting()) {
        value |= u32(g_mdec.dma_out_enable) << 27; // asks DMA to read the output
        value |= 1u << 30;                         // the decoder takes no input
    } else {
        value |= u32(g_mdec.dma_in_enable) << 28; // asks DMA for input
        value |= 1u << 31;                        // the output is empty
    }
    if (collecting() || g_mdec.out_len - g_mdec.out_pos > 128) value |= 1u << 29; // busy
    return value;
}

void control(u32 value) {
    if (value >> 31) {
        g_mdec = {};
        g_mdec.depth = 3;
        g_mdec_report = {};
    }
    g_mdec.dma_in_enable = value >> 30 & 1;
    g_mdec.dma_out_enable = value >> 29 & 1;
    mdec_trace(value >> 31 ? MDEC_RESET : MDEC_CONTROL, value);
}

// Returns where the processor finds the word at `position`. Only DMA gets a macroblock's pixels in rows of 16. The processor
// gets four blocks of 8 x 8 pixels instead.
u32 place_in_rows(u32 position) {
    if (g_mdec.depth < 2) return position; // gray blocks don't form macroblocks
    const u32 row = g_mdec.depth == 2 ? 8 * 3 : 8 * 2, block = 8 * row, macroblock = 4 * block;
    const u32 number = position % macroblock / block, line = position % block / row;
    return position / macroblock * macroblock + (number / 2 * 8 + line) * 2 * row + number % 2 * row + position % row;
}

// A command may have changed the depth since the pixels were decoded, so the output buffer has to fit both depths.
static_assert(MDEC_MAX_OUTPUT % (16 * 16 * 3) == 0 && MDEC_MAX_OUTPUT % (16 * 16 * 2) == 0, "no place is past the end");

u32 read_from_blocks() {
    const u32 pixels = output_waiting() ? load_le32(g_mdec_buffers.out + place_in_rows(g_mdec.out_pos)) : 0;
    mdec_dma_read_word();
    return pixels;
}

bool is_data_port(u32 address) { return (address & 7) == 0; }

} // namespace

void mdec_init() {
    control(1u << 31);
    memset(g_mdec_tables.quant_y, 1, sizeof g_mdec_tables.quant_y);
    memset(g_mdec_tables.quant_uv, 1, sizeof g_mdec_tables.quant_uv);
    g_mdec_tables.matrix = {};
    s_decode_count = 0;
    g_mdec_color_decode.happened = false;
}

u32 mdec_read(u32 address) { return is_data_port(address) ? read_from_blocks() : status(); }

void mdec_write(u32 address, u32 value) {
    if (is_data_port(address))
        mdec_dma_write_word(value);
    else
        control(value);
}

// --- Input ---

u32 mdec_dma_write_run() {
    if (output_waiting()) return 0;
    return collecting() ? words_missing() : 1;
}

void mdec_dma_write_word(u32 word) {
    if (!collecting()) return start_command(word);
    g_mdec_buffers.codes[g_mdec.codes_received++] = u16(word);
    g_mdec_buffers.codes[g_mdec.codes_received++] = u16(word >> 16);
    if (g_mdec.codes_received == g_mdec.codes_expected) execute();
}

u32 mdec_dma_write_words(const u8* words, u32 count) {
    u32 done = 0;
    while (done < count && !output_waiting()) {
        if (!collecting()) {
            start_command(load_le32(words + 4 * done++));
            continue;
        }
        const u32 run = std::min(count - done, words_missing());
        memcpy(g_mdec_buffers.codes + g_mdec.codes_received, words + 4 * done, 4 * run);
        g_mdec.codes_received += 2 * run;
        done += run;
        if (g_mdec.codes_received == g_mdec.codes_expected) execute();
    }
    g_mdec_report.dma_in_words += done;
    return done;
}

// --- Output ---

u32 mdec_dma_read_run() { return (g_mdec.out_len - g_mdec.out_pos + 3) / 4; }

u32 mdec_dma_read_words(u8* words, u32 count) {
    // Decoded output is always a whole number of words.
    const u32 run = std::min(count, mdec_dma_read_run());
    memcpy(words, g_mdec_buffers.out + g_mdec.out_pos, 4 * run);
    g_mdec.out_pos += 4 * run;
    g_mdec_report.words_read += count;
    g_mdec_report.underflows += count - run;
    if (run < count) mdec_trace(MDEC_UNDERFLOW, count - run);
    if (!output_waiting()) {
        g_mdec.out_pos = g_mdec.out_len = 0;
        if (run) mdec_trace(MDEC_DRAINED, run);
    }
    return run;
}

u32 mdec_dma_read_word() {
    u8 bytes[4] = {};
    mdec_dma_read_words(bytes, 1);
    return load_le32(bytes);
}

// --- Activity ---

const MdecReport& mdec_report() { return g_mdec_report; }
u32 mdec_get_decode_count() { return s_decode_count; }

i64 mdec_color_age_cycles() {
    if (!g_mdec_color_decode.happened || psx_cycle_count < g_mdec_color_decode.cycle) return -1;
    return i64(psx_cycle_count - g_mdec_color_decode.cycle);
}

bool mdec_recently_active(u32 n) {
    constexpr i64 TEN_MILLISECONDS = CYCLES_PER_SECOND / 100;
    const i64 age = mdec_color_age_cycles();
    return age >= 0 && age <= n * TEN_MILLISECONDS + TEN_MILLISECONDS / 2;
}
