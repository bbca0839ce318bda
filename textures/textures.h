// Texture packs: pictures that stand in for the game's textures, and the game's textures written out for those who paint such
// packs. One pack at a time. Everything but the packs' own workers runs on the thread that draws.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// --- Choosing a pack ---
// Both switches off and no folder ends the session. False: `message` says why, and the old session goes on.
bool gpu_hd_textures_configure(const std::string& root, bool replacements, bool dump, std::string* message);
bool gpu_hd_textures_reload(std::string* message);
void gpu_hd_textures_shutdown();
void gpu_hd_textures_set_dump_enabled(bool on);
void gpu_hd_textures_suppress_dumps(bool on); // for frames that never were
bool gpu_hd_textures_dump_enabled();
bool gpu_hd_textures_take_dump_failure(); // whether dumping ended since the last question, because a file couldn't be written
extern bool g_gpu_hd_textures_on;         // either of the two
inline bool gpu_hd_textures_active() { return g_gpu_hd_textures_on; }

// Whether a folder holds a pack for the game, with every picture in order. `out_root` is then what to configure. The pictures of
// large packs are looked at in the background, until a session begins; whoever asks again afterwards gets the final answer.
bool gpu_hd_textures_validate_install(const std::string& folder, const std::string& game_id, std::string* out_root,
                                      std::string* message);
// The folder to configure where no game is named: the chosen one, or the one pack below it. With several, the game's.
std::string gpu_hd_textures_find_pack(const std::string& chosen, const std::string& game_id);
bool gpu_hd_textures_is_validating();
void gpu_hd_textures_stop_validating();

// --- What happens to VRAM: the renderer table tells. Coordinates may reach around VRAM's edges. ---
void gpu_hd_textures_set_vram(const u16* vram);
void gpu_hd_textures_track_upload(int x, int y, int w, int h); // it is there now; all of VRAM: a loaded state
void gpu_hd_textures_invalidate(int x, int y, int w, int h);
void gpu_hd_textures_begin_copy(int sx, int sy, int dx, int dy, int w, int h);
void gpu_hd_textures_end_copy();

// What a textured primitive shows, for dumps with renderers that replace nothing. `texels`: lowest u and v, highest u and v.
void gpu_hd_textures_observe_draw(u16 texpage, u16 clut_x, u16 clut_y, const int texels[4], u32 window, bool semi);

// --- Savestates: which textures lie where, valid for just this VRAM and pack. Empty: nothing to keep ---
std::vector<u8> gpu_hd_textures_residency_save();
bool gpu_hd_textures_residency_load(const u8* data, size_t size);

// --- Diagnostics ---
struct GpuHdTextureDiag {
    std::string root, diagnostic;
    bool active, replacements, dump;
    int format; // 1: files named by hash; 2: files named by what they replace
    u64 draw_queries, matched_draws, ready_draws, applied_draws, dumped_textures, replacement_count, pending_dump_sources;
    u64 composition_hits, composition_builds, composition_pixels, gl_uploads, gl_evictions;
    u64 decoded_images, decode_evictions, decoded_bytes;
};
void gpu_hd_textures_get_diag(GpuHdTextureDiag* out);
int gpu_hd_textures_debug_uploads_at(int x, int y, std::string* json); // objects separated by commas
