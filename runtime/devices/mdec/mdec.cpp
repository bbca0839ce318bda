// Movie decoder: registers, commands and the two DMA ports.
#include "runtime/devices/mdec/mdec.h"

#include "common/bytes.h"
#include "common/log.h"
#include "runtime/devices/mdec/mdec_local.h"
#include "runtime/include/guest_cycles.h"

#include <algorithm>
#include <cstring>

namespace {

enum Command { DECODE = 1, SET_QUANT = 2, SET_SCALE = 3 }; // the others do nothing

struct Mdec {
    u32 command;
    u32 codes_expected; // halfwords of parameters; 0 when no command collects any
    u32 codes_received;
    u32 out_len, out_pos; // bytes of pixels decoded, and of those read
    u8 depth;             // 0 and 1 gray, 2 24 bits, 3 15 bits
    bool out_signed, out_bit15;
    bool dma_in_enable, dma_out_enable;
};

constexpr u32 REPORTED_BLOCK = 4; // block number in the status: decoding is never seen half done

Mdec s_mdec;
u8 s_quant_y[64], s_quant_uv[64];
MdecBlock s_matrix; // as uploaded, transposed, an eighth
u16 s_codes[MDEC_MAX_CODES];
u8 s_out[MDEC_MAX_OUTPUT];

MdecReport s_report;
u32 s_decode_count;
u64 s_last_color_decode;
bool s_color_decoded;

bool collecting() { return s_mdec.codes_expected != 0; }
bool output_waiting() { return s_mdec.out_pos < s_mdec.out_len; }

void decode() {
    MdecDecode d{};
    d.codes = s_codes;
    d.count = s_mdec.codes_received;
    d.quant_y = s_quant_y;
    d.quant_uv = s_quant_uv;
    d.matrix = &s_matrix;
    s_decode_count++;
    s_mdec.out_pos = 0;
    if (s_mdec.depth < 2) { // gray pixels take a byte each at both depths
        s_mdec.out_len = mdec_decode_gray(d, s_mdec.out_signed, s_out);
    } else {
        const MdecPixelFormat format = {s_mdec.depth == 2, s_mdec.out_signed, s_mdec.out_bit15};
        s_mdec.out_len = mdec_decode_color(d, format, s_out);
        s_last_color_decode = psx_cycle_count;
        s_color_decoded = true;
    }
    s_report = {d.count, d.position, d.blocks_started, d.units_done, d.result, 0, 0, s_report.dma_in_words};
}

void set_quant_tables() {
    const bool with_color = s_mdec.command & 1;
    memcpy(s_quant_y, s_codes, 64);
    memcpy(s_quant_uv, with_color ? s_codes + 32 : s_codes, 64);
}

void set_matrix() {
    for (int i = 0; i < 64; i++) s_matrix.v[i % 8 * 8 + i / 8] = i16(i16(s_codes[i]) >> 3);
}

void execute() {
    switch (s_mdec.command >> 29) {
    case DECODE: decode(); break;
    case SET_QUANT: set_quant_tables(); break;
    case SET_SCALE: set_matrix(); break;
    }
    s_mdec.codes_expected = 0;
}

void start_command(u32 word) {
    s_mdec.command = word;
    s_mdec.depth = word >> 27 & 3;
    s_mdec.out_signed = word >> 26 & 1;
    s_mdec.out_bit15 = word >> 25 & 1;
    s_mdec.codes_received = 0;
    switch (word >> 29) {
    case DECODE: s_mdec.codes_expected = (word & 0xFFFF) * 2; break;
    case SET_QUANT: s_mdec.codes_expected = word & 1 ? 64 : 32; break;
    case SET_SCALE: s_mdec.codes_expected = 64; break;
    }
}

u32 words_missing() { return (s_mdec.codes_expected - s_mdec.codes_received) / 2; }

u32 status() {
    u32 value = collecting() ? words_missing() - 1 : 0xFFFF;
    value |= REPORTED_BLOCK << 16;
    value |= u32(s_mdec.out_bit15) << 23;
    value |= u32(s_mdec.out_signed) << 24;
    value |= u32(s_mdec.depth) << 25;
    if (output_waiting()) {
        value |= u32(s_mdec.dma_out_enable) << 27; // wants to be read
        value |= 1u << 30;                         // takes no input
    } else {
        value |= u32(s_mdec.dma_in_enable) << 28; // wants to be fed
        value |= 1u << 31;                        // output empty
    }
    if (collecting() || s_mdec.out_len - s_mdec.out_pos > 128) value |= 1u << 29; // busy
    return value;
}

void control(u32 value) {
    if (value >> 31) {
        s_mdec = {};
        s_mdec.depth = 3;
        s_report = {};
    }
    s_mdec.dma_in_enable = value >> 30 & 1;
    s_mdec.dma_out_enable = value >> 29 & 1;
}

bool is_data_port(u32 address) { return (address & 7) == 0; }

} // namespace

void mdec_init() {
    control(1u << 31);
    memset(s_quant_y, 1, sizeof s_quant_y);
    memset(s_quant_uv, 1, sizeof s_quant_uv);
    s_matrix = {};
    s_decode_count = 0;
    s_color_decoded = false;
    g_mdec_paths = MDEC_FAST;
    if (!mdec_paths_agree(MDEC_FAST, MDEC_PLAIN)) {
        log_warn("movie decoder: vector code gives other pixels than plain code on this machine; using the "
                 "plain code");
        g_mdec_paths = MDEC_PLAIN;
    }
}

u32 mdec_read(u32 address) { return is_data_port(address) ? mdec_dma_read_word() : status(); }

void mdec_write(u32 address, u32 value) {
    if (is_data_port(address))
        mdec_dma_write_word(value);
    else
        control(value);
}

// --- Input ----------------------------------------------------------------------------------------------

bool mdec_dma_write_ready() { return !output_waiting(); }

u32 mdec_dma_write_run() {
    if (output_waiting()) return 0;
    return collecting() ? words_missing() : 1;
}

void mdec_dma_write_word(u32 word) {
    if (!collecting()) return start_command(word);
    s_codes[s_mdec.codes_received++] = u16(word);
    s_codes[s_mdec.codes_received++] = u16(word >> 16);
    if (s_mdec.codes_received == s_mdec.codes_expected) execute();
}

u32 mdec_dma_write_words(const u8* words, u32 count) {
    u32 done = 0;
    while (done < count && !output_waiting()) {
        if (!collecting()) {
            start_command(load_le32(words + 4 * done++));
            continue;
        }
        const u32 run = std::min(count - done, words_missing());
        memcpy(s_codes + s_mdec.codes_received, words + 4 * done, 4 * run);
        s_mdec.codes_received += 2 * run;
        done += run;
        if (s_mdec.codes_received == s_mdec.codes_expected) execute();
    }
    s_report.dma_in_words += done;
    return done;
}

// --- Output ---------------------------------------------------------------------------------------------

bool mdec_dma_read_ready() { return output_waiting(); }

u32 mdec_dma_read_run() { return (s_mdec.out_len - s_mdec.out_pos + 3) / 4; }

u32 mdec_dma_read_words(u8* words, u32 count) {
    // Every picture is made of whole words.
    const u32 run = std::min(count, mdec_dma_read_run());
    memcpy(words, s_out + s_mdec.out_pos, 4 * run);
    s_mdec.out_pos += 4 * run;
    s_report.words_read += count;
    s_report.underflows += count - run;
    if (!output_waiting()) s_mdec.out_pos = s_mdec.out_len = 0;
    return run;
}

u32 mdec_dma_read_word() {
    u8 bytes[4] = {};
    mdec_dma_read_words(bytes, 1);
    return load_le32(bytes);
}

// --- Activity -------------------------------------------------------------------------------------------

const MdecReport& mdec_report() { return s_report; }
u32 mdec_get_decode_count() { return s_decode_count; }

i64 mdec_color_age_cycles() {
    if (!s_color_decoded || psx_cycle_count < s_last_color_decode) return -1;
    return i64(psx_cycle_count - s_last_color_decode);
}

bool mdec_recently_active(u32 n) {
    constexpr i64 TEN_MILLISECONDS = 338688;
    const i64 age = mdec_color_age_cycles();
    return age >= 0 && age <= n * TEN_MILLISECONDS + TEN_MILLISECONDS / 2;
}
