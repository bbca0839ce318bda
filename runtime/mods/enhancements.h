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

// --- Changes while the game runs, applied by functions of the host. 0: not possible, and the option keeps its value ---
void psx_host_enh_set_live_applier(void (*apply)()); // the function applies picture requests while the game runs
int psx_host_enh_apply_live();
void psx_host_enh_set_resolution_applier(int (*apply)(int resolution));
int psx_host_enh_apply_resolution_live(int resolution);

// --- Texts of options. Anything else gives the value after the semicolon, or -1 ---
int psx_host_enh_parse_screen_kind(const char* text);         // 1 crt, 2 composite, 3 trinitron
int psx_host_enh_parse_tristate(const char* text);            // on, off
int psx_host_enh_parse_strength(const char* text);            // 1 to 100; 50
int psx_host_enh_parse_smoothing(const char* text);           // 1 smooth, 0 sharp
int psx_host_enh_parse_texture_filter(const char* text);      // 0 nearest, 1 bilinear, 3 xbr
int psx_host_enh_parse_fmv_filter(const char* text);          // 0 nearest, 1 bilinear, 2 sharp, 3 bicubic
int psx_host_enh_parse_rewind_depth(const char* text);        // 50, 100, 150, 200; 50
int psx_host_enh_parse_rewind_interval(const char* text);     // 1, 4, 8, 12, 15; 15
int psx_host_enh_parse_internal_resolution(const char* text); // a token of k_psx_ir_presets; 0

// Returns the vertical resolution that a title's plugin has requested with psx_mod_set_internal_resolution, or 0.
u32 psx_mod_internal_resolution_request();
void psx_mod_internal_resolution_reset();
