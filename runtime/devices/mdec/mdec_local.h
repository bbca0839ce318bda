// Movie decoder: its state, and the steps from coefficients to pixels. Each step exists in a plain and a vectorized form,
// with equal results.
#pragma once

#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/mdec/mdec_debug.h"

// Eight rows of eight: coefficients, samples or the transform's matrix.
struct alignas(16) MdecBlock {
    i16 v[64];
};

// Blocks of a color macroblock, in stream order.
enum { MDEC_CR, MDEC_CB, MDEC_Y, MDEC_BLOCKS = MDEC_Y + 4 };

struct MdecPixelFormat {
    bool is_24bit; // else 15 bits
    bool is_signed;
    bool bit15; // set in 15-bit pixels
    u32 macroblock_bytes() const { return is_24bit ? 768 : 512; }
};

struct MdecPaths {
    // Coefficients to samples of -128..127, in place. `dc_only`: all coefficients but the first are 0.
    void (*transform)(MdecBlock& block, const MdecBlock& matrix, bool dc_only);
    // 16 x 16 pixels, row by row.
    void (*color)(const MdecBlock* blocks, MdecPixelFormat format, u8* out);
};

extern const MdecPaths MDEC_PLAIN, MDEC_FAST;
extern MdecPaths g_mdec_paths; // what decoding uses; chosen at the first block

// Whether both forms agree, on a fixed set of random input.
bool mdec_paths_agree(const MdecPaths& a, const MdecPaths& b);

// Input and results of the functions below.
struct MdecDecode {
    const u16* codes;
    u32 count;
    const u8* quant_y;
    const u8* quant_uv;
    const MdecBlock* matrix;
    // Results:
    u32 position;       // codes used
    u32 blocks_started; // 8 x 8 blocks
    u32 units_done;     // blocks, or macroblocks with color
    u32 result;         // 1 all done; 3..7 input ended before block 1..5 of a macroblock
};
// Decode what a command received. Return the bytes written to `out`, which must have room for MDEC_MAX_OUTPUT.
u32 mdec_decode_gray(MdecDecode& d, bool half_bytes, bool is_signed, u8* out);
u32 mdec_decode_color(MdecDecode& d, MdecPixelFormat format, u8* out);

// A command has at most 0xFFFF words, and no block takes less than two codes.
constexpr u32 MDEC_MAX_CODES = 0xFFFF * 2;
constexpr u32 MDEC_MAX_OUTPUT = MDEC_MAX_CODES / (2 * MDEC_BLOCKS) * 768;

// --- State ---

struct MdecState {
    u32 command;
    u32 codes_expected; // halfwords of parameters; 0 when no command collects any
    u32 codes_received;
    u32 out_len, out_pos; // bytes of pixels decoded, and of those read
    u8 depth;             // 0 4 bits gray, 1 8 bits gray, 2 24 bits, 3 15 bits
    bool out_signed, out_bit15;
    bool dma_in_enable, dma_out_enable;
};
struct MdecTables {
    u8 quant_y[64], quant_uv[64];
    MdecBlock matrix; // as uploaded, but transposed and divided by 8
};
struct MdecBuffers {
    u16 codes[MDEC_MAX_CODES];
    u8 out[MDEC_MAX_OUTPUT];
};
struct MdecColorDecode { // the latest
    bool happened;
    u64 cycle;
};
extern MdecState g_mdec;
extern MdecTables g_mdec_tables;
extern MdecBuffers g_mdec_buffers;
extern MdecReport g_mdec_report;
extern MdecColorDecode g_mdec_color_decode;

constexpr u32 MDEC_REPORTED_BLOCK = 4; // block number in the status: decoding is never seen half done
