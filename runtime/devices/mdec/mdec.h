// The movie decoder, which turns run-length coded DCT blocks into pixels. A command is decoded as a whole when its last word
// arrives. Guest time only passes in the DMA channels that feed and drain the decoder.
#pragma once

#include "common/types.h"

void mdec_init();

// Registers 0x1F801820 (commands and data, pixels) and 0x1F801824 (control, status).
u32 mdec_read(u32 address);
void mdec_write(u32 address, u32 value);

// DMA channel 0 writes words to the decoder, and channel 1 reads them. The functions for several words return how many of them
// were accepted or delivered.
void mdec_dma_write_word(u32 word);
u32 mdec_dma_write_words(const u8* words, u32 count);
u32 mdec_dma_read_word();
u32 mdec_dma_read_words(u8* words, u32 count);

// Return how many words can move before the decoder's readiness may change.
u32 mdec_dma_write_run();
u32 mdec_dma_read_run();

// These tell other modules whether a movie is playing.
u32 mdec_get_decode_count();
bool mdec_recently_active(u32 n); // true if a color picture was decoded within the last 10 n + 5 ms of guest time
i64 mdec_color_age_cycles();      // cycles since the last color picture; -1 if there was none

// --- Savestates. A section that is refused changes nothing. ---
u32 mdec_snapshot_bytes();
void mdec_snapshot_write(u8* out);
bool mdec_snapshot_validate(const u8* data, u32 size);
bool mdec_snapshot_read(const u8* data, u32 size);

// The latest decode, for reports.
struct MdecReport {
    u32 codes, codes_used;
    u32 blocks_started; // blocks of 8 x 8 pixels
    u32 blocks_done;    // finished macroblocks, or finished blocks of a gray picture
    // 1 if everything was decoded. 3 to 7 if the input ended before block 1 to 5 of a macroblock.
    u32 result;
    u32 words_read, underflows; // words that were to be read from the output, and how many were missing
    u32 dma_in_words;           // words received by DMA since the last reset
};
const MdecReport& mdec_report();
