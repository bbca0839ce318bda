// The program's own enhancements, which players turn on like mods. Each one is a plugin that requests something from the host
// when it is activated. The host reads these requests when it sets up picture, sound and rewind.
#pragma once

#include "common/types.h"

namespace PSXTovelV4 {
void register_builtin_plugins(); // call before the mods folder is read; repeated calls do no harm
}

// What the plugins have requested. The first member of each line tells whether the others on that line are valid.
struct PsxHostEnhRequests {
    i32 crt, screen_kind, scanlines, scanline_strength;
    i32 image, smoothing, texture_filter, fmv_filter;
    i32 audio;
    i32 rewind, rewind_depth, rewind_interval;
    i32 resolution_requested, resolution;
};
void psx_host_enh_reset();
void psx_host_enh_requests(PsxHostEnhRequests* out);

// --- Asking ---
void psx_host_enh_request_crt(int kind, int scanlines, int strength);
void psx_host_enh_request_image(int smoothing, int texture_filter, int fmv_filter);
void psx_host_enh_request_audio();
void psx_host_enh_request_rewind(int depth, int interval);
void psx_host_enh_request_resolution(int resolution);

// --- Changes while the game runs ---
// The host sets functions that apply the changes. If a change isn't possible, psx_host_enh_apply_... returns 0, and the option
// keeps its value.
void psx_host_enh_set_live_applier(void (*apply)()); // for requests that concern the picture
int psx_host_enh_apply_live();
void psx_host_enh_set_resolution_applier(int (*apply)(int resolution));
int psx_host_enh_apply_resolution_live(int resolution);

// --- Converting the texts of options ---
// Returns 1 for "crt", 2 for "composite", 3 for "trinitron", and -1 for any other text.
int psx_host_enh_parse_screen_kind(const char* text);
// Returns 1 for "on", 0 for "off", and -1 for any other text.
int psx_host_enh_parse_tristate(const char* text);
// Returns a number from 1 to 100. Other texts count as 50.
int psx_host_enh_parse_strength(const char* text);
// Returns 1 for "smooth", 0 for "sharp", and -1 for any other text.
int psx_host_enh_parse_smoothing(const char* text);
// Returns 0 for "nearest", 1 for "bilinear", 3 for "xbr", and -1 for any other text.
int psx_host_enh_parse_texture_filter(const char* text);
// Returns 0 for "nearest", 1 for "bilinear", 2 for "sharp", 3 for "bicubic", and -1 for any other text.
int psx_host_enh_parse_fmv_filter(const char* text);
// Returns 50, 100, 150 or 200 savestates. Other texts count as 50.
int psx_host_enh_parse_rewind_depth(const char* text);
// Returns 1, 4, 8, 12 or 15 frames. Other texts count as 15.
int psx_host_enh_parse_rewind_interval(const char* text);
// Returns the number of lines for a token of k_psx_ir_presets. Other texts count as 0.
int psx_host_enh_parse_internal_resolution(const char* text);

// Returns the vertical resolution that a title's plugin has requested with psx_mod_set_internal_resolution, or 0.
u32 psx_mod_internal_resolution_request();
void psx_mod_internal_resolution_reset();
