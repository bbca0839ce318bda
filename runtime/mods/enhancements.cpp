#include "runtime/mods/enhancements.h"

#include "common/log.h"
#include "config/runtime_config.h"
#include "runtime/include/plugin_api.h"

#include <charconv>
#include <cstring>

// --- Requests ---

static PsxHostEnhRequests s_requests;

void psx_host_enh_reset() { s_requests = {}; }
void psx_host_enh_requests(PsxHostEnhRequests* out) {
    if (out) *out = s_requests;
}

void psx_host_enh_request_crt(int kind, int scanlines, int strength) {
    s_requests.crt = 1;
    s_requests.screen_kind = kind;
    s_requests.scanlines = scanlines;
    s_requests.scanline_strength = strength;
}
void psx_host_enh_request_image(int smoothing, int texture_filter, int fmv_filter) {
    s_requests.image = 1;
    s_requests.smoothing = smoothing;
    s_requests.texture_filter = texture_filter;
    s_requests.fmv_filter = fmv_filter;
}
void psx_host_enh_request_audio() { s_requests.audio = 1; }
void psx_host_enh_request_rewind(int depth, int interval) {
    s_requests.rewind = 1;
    s_requests.rewind_depth = depth;
    s_requests.rewind_interval = interval;
}
void psx_host_enh_request_resolution(int resolution) {
    s_requests.resolution_requested = 1;
    s_requests.resolution = resolution;
}

// --- Live changes ---

static void (*s_live_applier)();
static int (*s_resolution_applier)(int);

void psx_host_enh_set_live_applier(void (*apply)()) { s_live_applier = apply; }
int psx_host_enh_apply_live() {
    if (!s_live_applier) return 0;
    s_live_applier();
    return 1;
}
void psx_host_enh_set_resolution_applier(int (*apply)(int)) { s_resolution_applier = apply; }
int psx_host_enh_apply_resolution_live(int resolution) { return s_resolution_applier && s_resolution_applier(resolution); }

// --- Texts ---

namespace {

struct Word {
    const char* text;
    int value;
};

} // namespace

// Logs a value that a package offers but its plugin doesn't support. Returns `otherwise`.
static int not_known(const char* text, int otherwise) {
    if (text && *text) log_warn("a mod's option is \"%s\", which its plugin doesn't support", text);
    return otherwise;
}

template <size_t N> static int look_up(const char* text, const Word (&words)[N], int otherwise) {
    for (const Word& word : words)
        if (text && !strcmp(text, word.text)) return word.value;
    return not_known(text, otherwise);
}

int psx_host_enh_parse_screen_kind(const char* text) {
    return look_up(text, {{"crt", 1}, {"composite", 2}, {"trinitron", 3}}, -1);
}
int psx_host_enh_parse_tristate(const char* text) { return look_up(text, {{"on", 1}, {"off", 0}}, -1); }
int psx_host_enh_parse_smoothing(const char* text) { return look_up(text, {{"smooth", 1}, {"sharp", 0}}, -1); }
int psx_host_enh_parse_texture_filter(const char* text) {
    return look_up(text, {{"nearest", 0}, {"bilinear", 1}, {"xbr", 3}}, -1);
}
int psx_host_enh_parse_fmv_filter(const char* text) {
    return look_up(text, {{"nearest", 0}, {"bilinear", 1}, {"sharp", 2}, {"bicubic", 3}}, -1);
}
int psx_host_enh_parse_rewind_depth(const char* text) {
    return look_up(text, {{"50", 50}, {"100", 100}, {"150", 150}, {"200", 200}}, 50);
}
int psx_host_enh_parse_rewind_interval(const char* text) {
    return look_up(text, {{"1", 1}, {"4", 4}, {"8", 8}, {"12", 12}, {"15", 15}}, 15);
}
int psx_host_enh_parse_strength(const char* text) {
    constexpr int USUAL = 50;
    int value = 0;
    if (!text) return USUAL;
    const char* end = text + strlen(text);
    const auto [next, problem] = std::from_chars(text, end, value);
    return problem == std::errc() && next == end && value >= 1 && value <= 100 ? value : USUAL;
}

int psx_host_enh_parse_internal_resolution(const char* text) {
    for (const PsxIrPreset& preset : k_psx_ir_presets)
        if (text && !strcmp(text, preset.token)) return preset.lines;
    return text && !strcmp(text, "default") ? 0 : not_known(text, 0);
}

// --- For titles ---

static u32 s_internal_resolution;

int psx_mod_set_internal_resolution(u32 lines) {
    if (lines && (lines < 120 || lines > 8192)) return 0;
    s_internal_resolution = lines;
    return 1;
}
u32 psx_mod_internal_resolution_request() { return s_internal_resolution; }
void psx_mod_internal_resolution_reset() { s_internal_resolution = 0; }
