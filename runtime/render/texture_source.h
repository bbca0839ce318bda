// Provides pictures from a texture pack, which replace the game's textures, and texture banks from mods. The provider registers
// with the renderer, which queries it while drawing.
#pragma once

#include "common/types.h"

// Which parts of a picture are see-through when the game draws with blending. The shader uses the same numbers.
enum GpuHdTextureMode : i32 {
    HD_TEXTURE_AS_PAGE = 1, // the same parts as in the game's texture
    HD_TEXTURE_OPAQUE,      // nothing is see-through
    HD_TEXTURE_BY_ALPHA,
    HD_TEXTURE_COMPOSED, // pixels with an alpha below 1
    HD_TEXTURE_INDEXED,  // the red channel holds indices into the palette
};
// A picture that replaces the part of a texture page that a primitive shows.
struct GpuHdTextureImage {
    u64 key_a, key_b;               // identify the pixels
    i32 src_x, src_y, src_w, src_h; // the part of the page that is replaced, in texels
    GpuHdTextureMode mode;
    const u8* pixels; // RGBA without gaps between rows; null until requested
    u32 width, height;
};
enum GpuTextureEvent { TEXTURE_SHOWN, TEXTURE_CACHED, TEXTURE_EVICTED }; // TEXTURE_CACHED: uploaded to the graphics card

// The functions of a provider. Those that it doesn't support are null.
struct GpuTextureSource {
    // Finds the picture that replaces the texture of a draw. The pixels aren't loaded yet. Returns false if there is none.
    bool (*match)(u16 texpage, u16 clut_x, u16 clut_y, const u8 limits[4], u32 window, bool see_through,
                  GpuHdTextureImage* out);
    // Gets the pixels of the latest match, if the graphics card doesn't have them yet. They are valid until the next match.
    // Returns false if they haven't been loaded yet.
    bool (*pixels)(GpuHdTextureImage* image);
    void (*note)(GpuTextureEvent event);

    // Returns the words of a texture bank, in VRAM's format, or null if the bank doesn't exist.
    const u16* (*bank)(u32 bank, int* width, int* height);
    // Returns true if half-transparent triangles that use this bank may be drawn in one batch.
    bool (*bank_batchable)(u32 bank, int mask_check, u32 blend);
};
