// The movie decoder's state, and the steps from coefficients to pixels. Each step exists in a plain and in a vectorized form.
// Both give the same results.
#pragma once

#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/mdec/mdec_debug.h"

// Eight rows of eight values: coefficients, samples, or the matrix of the transform.
struct alignas(16) MdecBlock {
    i16 v[64];
};

// The blocks of a color macroblock, in the order of the stream.
enum { MDEC_CR, MDEC_CB, MDEC_Y, MDEC_BLOCKS = MDEC_Y + 4 };

struct MdecPixelFormat {
    bool is_24bit; // false means 15 bits
    bool is_signed;
    bool bit15; // whether this bit is set in 15-bit pixels
    u32 macroblock_bytes() const { return is_24bit ? 768 : 512; }
};

struct MdecPaths {
    // Turns coefficients into samples of -128 to 127, in place. `dc_only` means that all coefficients except the first are 0.
    void (*transform)(MdecBlock& block, const MdecBlock& matrix, bool dc_only);
    // Writes 16 x 16 pixels, row by row.
    void (*color)(const MdecBlock* blocks, MdecPixelFormat format, u8* out);
};

extern const MdecPaths MDEC_PLAIN, MDEC_FAST;
extern MdecPaths g_mdec_paths; // the form in use, which is chosen at the first block

// Returns whether both forms give the same results for a fixed set of random input.
bool mdec_paths_agree(const MdecPaths& a, const MdecPaths& b);

// Input and results of the functions below.
struct MdecDecode {
    const u16* codes;
    u32 count;
    const u8* quant_y;
    const u8* quant_uv;
    const MdecBlock* matrix;
    // Results:
    u32 position;       // number of codes that were used
    u32 blocks_started; // blocks of 8 x 8 pixels
    u32 units_done;     // number of finished blocks, or of finished macroblocks in color
    // 1 if everything was decoded. 3 to 7 if the input ended before block 1 to 5 of a macroblock.
    u32 result;
};
// Decode the data that a command received. Return the number of bytes written to `out`, which must have room for
// MDEC_MAX_OUTPUT bytes.
u32 mdec_decode_gray(MdecDecode& d, bool half_bytes, bool is_signed, u8* out);
u32 mdec_decode_color(MdecDecode& d, MdecPixelFormat format, u8* out);

// A command has at most 0xFFFF words, and no block takes less than two codes.
constexpr u32 MDEC_MAX_CODES = 0xFFFF * 2;
constexpr u32 MDEC_MAX_OUTPUT = MDEC_MAX_CODES / (2 * MDEC_BLOCKS) * 768;

// --- State ---

struct MdecState {
    u32 command;
    u32 codes_expected; // halfwords of parameters that the command needs; 0 if no command is waiting for any
    u32 codes_received;
    u32 out_len, out_pos; // number of decoded bytes, and how many of them were read
    u8 depth;             // 0: 4 bits gray, 1: 8 bits gray, 2: 24 bits, 3: 15 bits
    bool out_signed, out_bit15;
    bool dma_in_enable, dma_out_enable;
};
struct MdecTables {
    u8 quant_y[64], quant_uv[64];
    MdecBlock matrix; // the uploaded matrix, transposed and divided by 8
};
struct MdecBuffers {
    u16 codes[MDEC_MAX_CODES];
    u8 out[MDEC_MAX_OUTPUT];
};
// The latest decode of a color picture.
struct MdecColorDecode {
    bool happened;
    u64 cycle;
};
extern MdecState g_mdec;
extern MdecTables g_mdec_tables;
extern MdecBuffers g_mdec_buffers;
extern MdecReport g_mdec_report;
extern MdecColorDecode g_mdec_color_decode;

// Block number in the status register. It never changes, because the guest never sees a half-finished decode.
constexpr u32 MDEC_REPORTED_BLOCK = 4;
