#include "runtime/resolution/resolution.h"

#include "common/log.h"
#include "config/runtime_config.h"
#include "platform/environment.h"
#include "runtime/render/features.h"
#include "runtime/resolution/resolution_local.h"
#include "runtime/resolution/scale_for_lines.h"
#include "runtime/window/window.h"

#include <algorithm>

static ResolutionRules s_rules;

int resolution_wanted() { return s_rules.wanted; }
bool resolution_is_dynamic() { return s_rules.dynamic; }
int resolution_supersample() { return s_rules.supersample; }
int resolution_reference_lines() { return s_rules.reference_lines; }

// --- Dynamic or not ---

static bool wants_dynamic() { return env_on("PSX_DYNRES", s_rules.dynamic || s_rules.wanted == IR_AUTO); }

static int display_lines() {
    const int lines = psx_sdl_display_pixel_height(g_sdl_window);
    return s_rules.match_max_lines > 0 ? std::min(lines, s_rules.match_max_lines) : lines;
}

static int lowest_lines() {
    int lines = s_rules.dynamic_min;
    if (lines == IR_DISPLAY && s_rules.wanted) lines = s_rules.wanted;
    return lines == IR_DISPLAY || lines == IR_AUTO ? display_lines() : lines;
}

static void choose_driver() {
    const GpuLiveScale* renderer = gr_features().live_scale;
    if (!renderer) return;
    const bool dynamic = wants_dynamic();
    const int ceiling = renderer->set_dynamic(dynamic);
    if (!dynamic) return dynres_stop();
    if (ceiling > 1) return dynres_setup(lowest_lines(), s_rules.reference_lines);
    dynres_stop();
    log_info("dynamic resolution off: the internal scale is fixed here (1x, the high-resolution window, or dual raster)");
}

void resolution_start(const ResolutionRules& rules) {
    s_rules = rules;
    choose_driver();
}

// --- Changes ---

bool resolution_can_change() { return gr_features().live_scale && gr_features().live_scale->can_change(); }

bool video_resolution_apply_live(int wanted, bool dynamic, int supersample) {
    ResolutionRules rules = s_rules;
    rules.wanted = wanted;
    rules.dynamic = dynamic;
    if (supersample >= 1000 && supersample <= 4000) rules.supersample = supersample;
    const int scale = psx_resolve_internal_scale_ss_cap(wanted, rules.reference_lines, display_lines(),
                                                        gr_features().most_scale, rules.supersample, rules.match_max_lines);
    const u32 now = resolution_can_change() ? gr_features().live_scale->set(scale) : 0;
    if (!now) {
        log_info("internal resolution change needs a relaunch (live change unavailable)");
        return false;
    }
    log_info("internal scale %ux (live)", now);
    s_rules = rules;
    choose_driver();
    return true;
}
