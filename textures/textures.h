// Texture packs: pictures that replace the game's textures, and dumps of those textures for the artists who make such packs.
// One pack at a time. Everything but the packs' own workers runs on the thread that draws.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// --- Choosing a pack ---
// Both switches off and no folder: ends the session. On failure, returns false with the reason in `message`, and the old
// session goes on.
bool gpu_hd_textures_configure(const std::string& root, bool replacements, bool dump, std::string* message);
bool gpu_hd_textures_reload(std::string* message);
void gpu_hd_textures_shutdown();
void gpu_hd_textures_set_dump_enabled(bool on);
void gpu_hd_textures_suppress_dumps(bool on); // for frame generation: VRAM has changed since the frame it draws
bool gpu_hd_textures_dump_enabled();
bool gpu_hd_textures_take_dump_failure(); // whether dumping has stopped since the last call, because a file couldn't be written
extern bool g_gpu_hd_textures_on;         // replacements, dumps, or both
inline bool gpu_hd_textures_active() { return g_gpu_hd_textures_on; }

// Whether a folder holds a pack for the game, with every picture valid. `out_root` is then the folder to configure. The
// pictures of large packs are checked in the background, until a session begins; call this again afterwards for the final
// answer.
bool gpu_hd_textures_validate_install(const std::string& folder, const std::string& game_id, std::string* out_root,
                                      std::string* message);
// The folder to configure if the pictures needn't be checked: the chosen one, or the only pack below it. If there are several,
// the game's.
std::string gpu_hd_textures_find_pack(const std::string& chosen, const std::string& game_id);
bool gpu_hd_textures_is_validating();
void gpu_hd_textures_stop_validating();

// --- Changes to VRAM, reported by the renderer table. Coordinates may wrap around VRAM's edges. ---
void gpu_hd_textures_set_vram(const u16* vram);
void gpu_hd_textures_track_upload(int x, int y, int w, int h); // after an upload; all of VRAM after loading a state
void gpu_hd_textures_invalidate(int x, int y, int w, int h);
void gpu_hd_textures_begin_copy(int sx, int sy, int dx, int dy, int w, int h);
void gpu_hd_textures_end_copy();

// Reports what a textured primitive shows, for dumps with renderers that can't replace textures. `texels`: lowest u and v,
// highest u and v.
void gpu_hd_textures_observe_draw(u16 texpage, u16 clut_x, u16 clut_y, const int texels[4], u32 window, bool semi);

// --- Savestates: which textures are where, valid only for this VRAM and pack. Empty: nothing to save ---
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
