// Texture packs: pictures that replace the game's textures, and dumps of those textures for the artists who make such packs.
// Only one pack is in use at a time. Everything except the packs' own workers runs on the thread that draws.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// --- Choosing a pack ---
// Starts a session with the pack in `root`. If both switches are off and `root` is empty, ends the session. On failure, returns
// false with the reason in `message`, and the old session continues.
bool gpu_hd_textures_configure(const std::string& root, bool replacements, bool dump, std::string* message);
bool gpu_hd_textures_reload(std::string* message);
void gpu_hd_textures_shutdown();
void gpu_hd_textures_set_dump_enabled(bool on);
// Pauses dumping. Frame generation needs this, because VRAM has changed since the frame that it draws.
void gpu_hd_textures_suppress_dumps(bool on);
bool gpu_hd_textures_dump_enabled();
// Returns true if dumping has stopped since the last call because a file couldn't be written.
bool gpu_hd_textures_take_dump_failure();
extern bool g_gpu_hd_textures_on; // set if replacements, dumps or both are on
inline bool gpu_hd_textures_active() { return g_gpu_hd_textures_on; }

// Returns true if a folder holds a pack for the game and every picture is valid. `out_root` is then the folder to configure.
// The pictures of large packs are checked in the background, until a session begins. Call this again afterwards for the final
// answer.
bool gpu_hd_textures_validate_install(const std::string& folder, const std::string& game_id, std::string* out_root,
                                      std::string* message);
// Returns the folder to configure if the pictures needn't be checked: the chosen one, or the only pack below it. If there are
// several packs, returns the game's.
std::string gpu_hd_textures_find_pack(const std::string& chosen, const std::string& game_id);
bool gpu_hd_textures_is_validating();
void gpu_hd_textures_stop_validating();

// --- Changes to VRAM, reported by the renderer table. Coordinates may wrap around VRAM's edges. ---
void gpu_hd_textures_set_vram(const u16* vram);
// Called after an upload, and for all of VRAM after it was replaced, for example by a loaded state.
void gpu_hd_textures_track_upload(int x, int y, int w, int h);
// Called after an area was restored to what it was earlier, without the uploads that have filled it.
void gpu_hd_textures_restage(int x, int y, int w, int h);
void gpu_hd_textures_invalidate(int x, int y, int w, int h);
void gpu_hd_textures_begin_copy(int sx, int sy, int dx, int dy, int w, int h);
void gpu_hd_textures_end_copy();

// Reports what a textured primitive shows, so that renderers that can't replace textures can still dump them. `texels` contains
// the lowest u and v, then the highest u and v.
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
// Describes the uploads at a position as JSON objects, separated by commas. Returns their number. Only packs named by hash have
// this information; the result is 0 for others.
int gpu_hd_textures_debug_uploads_at(int x, int y, std::string* json);
