// Pictures in place of the game's textures, from a pack, and texture banks that mods bring. Whoever has them registers with the
// renderer, which asks while it draws.
#pragma once

#include "common/types.h"

// Where a picture lets through. The shader knows them by number.
enum GpuHdTextureMode : i32 {
    HD_TEXTURE_AS_PAGE = 1, // as the game's texture does
    HD_TEXTURE_OPAQUE,      // nowhere
    HD_TEXTURE_BY_ALPHA,
    HD_TEXTURE_COMPOSED, // where it isn't opaque
    HD_TEXTURE_INDEXED,  // its red channel holds numbers of the palette's colours
};
// A picture in place of what a primitive shows of its texture page.
struct GpuHdTextureImage {
    u64 key_a, key_b;               // of the pixels
    i32 src_x, src_y, src_w, src_h; // what it stands for, in texels of the page
    GpuHdTextureMode mode;
    const u8* pixels; // RGBA, rows without gaps; null until somebody asks for them
    u32 width, height;
};
enum GpuTextureEvent { TEXTURE_SHOWN, TEXTURE_CACHED, TEXTURE_EVICTED }; // cached: it came to the card

// Null functions: whoever registers has nothing of the kind.
struct GpuTextureSource {
    // Which picture a draw shows, without its pixels.
    bool (*match)(u16 texpage, u16 clut_x, u16 clut_y, const u8 limits[4], u32 window, bool see_through,
                  GpuHdTextureImage* out);
    // They, if the card lacks them: of the latest match, until the next one. False: they aren't there yet.
    bool (*pixels)(GpuHdTextureImage* image);
    void (*note)(GpuTextureEvent event);

    const u16* (*bank)(u32 bank, int* width, int* height); // VRAM's words; null: there is no such bank
    // Whether half-transparent triangles of that bank may be drawn together.
    bool (*bank_batchable)(u32 bank, int mask_check, u32 blend);
};
