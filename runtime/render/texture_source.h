// Pictures from a texture pack that replace the game's textures, and texture banks from mods. Their provider registers with the
// renderer, which queries it while drawing.
#pragma once

#include "common/types.h"

// Which parts of a picture are see-through when the game draws with blending. The shader uses the same numbers.
enum GpuHdTextureMode : i32 {
    HD_TEXTURE_AS_PAGE = 1, // the same as in the game's texture
    HD_TEXTURE_OPAQUE,      // none
    HD_TEXTURE_BY_ALPHA,
    HD_TEXTURE_COMPOSED, // those with an alpha below 1
    HD_TEXTURE_INDEXED,  // its red channel holds numbers of the palette's colors
};
// A picture that replaces the part of a texture page that a primitive shows.
struct GpuHdTextureImage {
    u64 key_a, key_b;               // of the pixels
    i32 src_x, src_y, src_w, src_h; // what it replaces, in texels of the page
    GpuHdTextureMode mode;
    const u8* pixels; // RGBA, rows without gaps; null until requested
    u32 width, height;
};
enum GpuTextureEvent { TEXTURE_SHOWN, TEXTURE_CACHED, TEXTURE_EVICTED }; // cached: uploaded to the card

// Functions that the provider doesn't support are null.
struct GpuTextureSource {
    // Finds the picture for a draw, without its pixels.
    bool (*match)(u16 texpage, u16 clut_x, u16 clut_y, const u8 limits[4], u32 window, bool see_through,
                  GpuHdTextureImage* out);
    // Gets the pixels of the latest match, if the card lacks them; valid until the next match. Returns false if not loaded yet.
    bool (*pixels)(GpuHdTextureImage* image);
    void (*note)(GpuTextureEvent event);

    const u16* (*bank)(u32 bank, int* width, int* height); // VRAM's words; null: there is no such bank
    // Whether half-transparent triangles of that bank may be drawn in one batch.
    bool (*bank_batchable)(u32 bank, int mask_check, u32 blend);
};
