// The texture pack in use.
#pragma once

#include "runtime/render/texture_source.h"
#include "textures/duck_pack.h"
#include "textures/hash_pack.h"
#include "textures/textures.h"

// A picture that is composed of the game's texture and several replacements.
struct Composition {
    std::vector<u64> key;
    u64 ready_mask; // parts whose pictures were decoded when this was composed, one bit each
    u64 serial, last_use;
    TextureImage image;
};
using SharedComposition = std::shared_ptr<const Composition>;

// The picture that the renderer got last. Draws without a picture don't change it.
struct MatchedPicture {
    ImageCache* images; // the cache that has the picture; null if `image` is already set
    u64 key;
    const std::string* path;
    SharedImage image;
    bool asked; // set once the renderer has asked for the pixels, because the card lacked them
};

struct GpuHdTextureSession {
    std::string root;
    std::unique_ptr<HdTexturePack> hash_pack;
    std::unique_ptr<DuckTexturePack> duck_pack; // never null, because this pack writes the dumps
    bool replacements = false, dump = false;
    // Why a dump has failed. If set, nothing is dumped until dumps are switched on again.
    std::string dump_error;
    std::vector<std::shared_ptr<Composition>> compositions;
    u64 composition_bytes = 0, clock = 0;
    MatchedPicture matched = {};
    GpuHdTextureDiag diag = {};
};
extern std::unique_ptr<GpuHdTextureSession> g_textures;
extern const u16* g_textures_vram;
// Changes with the session, so that the graphics card's copies of earlier pictures aren't used.
extern u64 g_textures_generation;

// Stops dumping if a file couldn't be written, and logs the reason.
void textures_check_dumps(GpuHdTextureSession& s);

// The functions that the renderer calls (draws.cpp).
extern const GpuTextureSource TEXTURE_SOURCE;

// Combines all parts of a draw's match into one picture. Returns null if none is decoded yet, or the result would be too large.
SharedComposition compose_texture(const HdTextureDrawQuery& query, const std::vector<DuckTexturePack::Part>& parts);
