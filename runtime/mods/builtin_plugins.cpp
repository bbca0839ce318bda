// The program's own enhancements, as plugins. Each plugin reads its options and requests the matching features from the host.
#include "common/log.h"
#include "mods/plugins.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/enhancements.h"
#include "runtime/mods/halvering.h"
#include "runtime/mods/netplay_plan.h"
#include "runtime/mods/options.h"
#include "runtime/precision/precision.h"

#include <charconv>
#include <cstdio>
#include <cstring>

// --- Options of the running plugin. Values that are too long count as empty ---

namespace {

struct Option {
    char text[16];
    explicit Option(const char* id) { psx_mod_current_option_value(id, text, sizeof text); }
    bool is_true() const { return !strcmp(text, "true"); }
    u32 positive_or(u32 otherwise) const {
        int value = 0;
        const char* end = text + strlen(text);
        const auto [next, problem] = std::from_chars(text, end, value);
        return problem == std::errc() && next == end && value > 0 ? u32(value) : otherwise;
    }
};

} // namespace

// --- Less waiting ---

static void request_cd_speed() {
    constexpr u32 USUAL_BUDGET = 32, USUAL_SPEED = 4;
    if (Option("instant").is_true())
        psx_mod_set_disc_speed(0, Option("instant_budget").positive_or(USUAL_BUDGET));
    else
        psx_mod_set_disc_speed(Option("multiplier").positive_or(USUAL_SPEED), 0);
}

static void request_fast_loading() {
    constexpr u32 USUAL_SPEED = 4;
    psx_mod_set_load_acceleration(Option("uncapped").is_true() ? 0 : Option("multiplier").positive_or(USUAL_SPEED), 0);
}

// --- What the host reads ---

static void request_crt_filter() {
    psx_host_enh_request_crt(psx_host_enh_parse_screen_kind(Option("screen_model").text),
                             psx_host_enh_parse_tristate(Option("scanlines").text),
                             psx_host_enh_parse_strength(Option("scanline_strength").text));
}
static void request_image_filtering() {
    psx_host_enh_request_image(psx_host_enh_parse_smoothing(Option("smoothing").text),
                               psx_host_enh_parse_texture_filter(Option("texture_filtering").text),
                               psx_host_enh_parse_fmv_filter(Option("fmv_filtering").text));
}
static void request_steady_geometry() { pgxp_mod_request(1, Option("cpu_mode").is_true(), Option("culling").is_true()); }
static void request_bezel() {
    char path[4096];
    if (psx_mod_current_resource_path("artwork", path, sizeof path))
        psx_mod_set_bezel_artwork(path);
    else
        log_error("bezel artwork enabled with no image selected");
}
static void request_textures() {
    const Option replacements("replacements");
    psx_mod_set_hd_texture_pack("pack", !*replacements.text || replacements.is_true(), Option("dump").is_true());
}
static void request_rewind() {
    psx_host_enh_request_rewind(psx_host_enh_parse_rewind_depth(Option("buffer").text),
                                psx_host_enh_parse_rewind_interval(Option("interval").text));
}
// Only sets the picture's shape. The title's game.toml determines how the game fills it.
static void request_wide_picture() {
    const Option shape("shape");
    unsigned num = 16, den = 9;
    const bool is_fixed = sscanf(shape.text, "%u:%u", &num, &den) == 2;
    const bool is_match = !PSXTovelV4::mod_runtime_session_plan_fp().empty(); // all players of a session need the same shape
    if (is_fixed || is_match)
        psx_mod_set_fixed_display_aspect(num, den);
    else
        psx_mod_set_adaptive_display_aspect(0, 0); // no limit: the picture gets the shape of the window
}
static void request_resolution() {
    psx_host_enh_request_resolution(psx_host_enh_parse_internal_resolution(Option("resolution").text));
}

static int crt_filter_changed(const char*, const char*) {
    request_crt_filter();
    return psx_host_enh_apply_live();
}
static int image_filtering_changed(const char*, const char*) {
    request_image_filtering();
    return psx_host_enh_apply_live();
}
static int resolution_changed(const char*, const char*) {
    request_resolution();
    return psx_host_enh_apply_resolution_live(psx_host_enh_parse_internal_resolution(Option("resolution").text));
}

// --- Registration ---

void PSXTovelV4::register_builtin_plugins() {
    static constexpr struct {
        const char* id;
        ModActivationFn activate;
        ModOptionChangedFn changed; // null if the option can't change while the game runs
    } PLUGINS[] = {
        {"psx.fast-loading", request_fast_loading, nullptr},
        {"psx.cd-speed", request_cd_speed, nullptr},
        {"psx.pgxp", request_steady_geometry, nullptr},
        {"psx.bezel", request_bezel, nullptr},
        {"psx.hd-textures", request_textures, nullptr},
        {"psx.8mb-ram", [] { psx_mod_set_main_ram_8mb(1); }, nullptr},
        {"psx.crt-filter", request_crt_filter, crt_filter_changed},
        {"psx.image-filtering", request_image_filtering, image_filtering_changed},
        {"psx.enhanced-audio", psx_host_enh_request_audio, nullptr},
        {"psx.rewind", request_rewind, nullptr},
        {"psx.internal-resolution", request_resolution, resolution_changed},
        {"psx.widescreen", request_wide_picture, nullptr},
    };
    for (const auto& plugin : PLUGINS) {
        mod_register_activation_plugin(plugin.id, plugin.activate);
        if (plugin.changed) psx_mod_register_option_changed_plugin(plugin.id, plugin.changed);
    }
    register_halvering_mouse();
    register_halvering_widescreen();
}
