// The pack in use, as this folder's session files share it.
#pragma once

#include "runtime/render/texture_source.h"
#include "textures/duck_pack.h"
#include "textures/hash_pack.h"
#include "textures/textures.h"

// A picture put together from the game's texture and several replacements.
struct Composition {
    std::vector<u64> key;
    u64 ready_mask; // parts that were there when it was made
    u64 serial, last_use;
    TextureImage image;
};
using SharedComposition = std::shared_ptr<const Composition>;

// What the renderer was told to show last.
struct MatchedPicture {
    ImageCache* images; // where to find `image`; null: it is there
    u64 key;
    const std::string* path;
    SharedImage image;
    bool asked; // for its pixels: the card lacked them
};

struct GpuHdTextureSession {
    std::string root;
    std::unique_ptr<HdTexturePack> hash_pack;
    std::unique_ptr<DuckTexturePack> duck_pack; // always there: it writes the dumps
    bool replacements = false, dump = false;
    std::string dump_error; // of the last failure; there are no dumps until someone switches them on again
    std::vector<std::shared_ptr<Composition>> compositions;
    u64 composition_bytes = 0, clock = 0;
    MatchedPicture matched = {};
    GpuHdTextureDiag diag = {};
};
extern std::unique_ptr<GpuHdTextureSession> g_textures;
extern const u16* g_textures_vram;
extern u64 g_textures_generation; // pictures of an earlier session never match the card's

void textures_check_dumps(GpuHdTextureSession& s); // stops them when one couldn't be written, and says why

// What the renderer asks (draws.cpp).
extern const GpuTextureSource TEXTURE_SOURCE;

// What all parts of a draw's match make together; null: nothing is ready, or it would be too large.
SharedComposition compose_texture(const HdTextureDrawQuery& query, const std::vector<DuckTexturePack::Part>& parts);
