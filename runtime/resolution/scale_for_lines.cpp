#include "runtime/resolution/scale_for_lines.h"

#include "common/types.h"
#include "config/runtime_config.h"

#include <algorithm>

static i64 rounded_up(i64 value, i64 unit) { return (value + unit - 1) / unit; }

int psx_resolve_internal_scale_ss_cap(int target, int ref_lines, int display_lines, int max_scale, int ss_milli,
                                      int match_max_lines) {
    constexpr int CONSOLE_LINES = 240, OFF = 1000, MOST = 4000;
    const i64 ref = ref_lines > 0 ? ref_lines : CONSOLE_LINES;
    const bool match = target == IR_DISPLAY || target == IR_AUTO;
    const i64 lines = match ? display_lines : target;
    i64 scale = rounded_up(rounded_up(std::max<i64>(lines, 1) * std::clamp(ss_milli, OFF, MOST), OFF), ref);
    if (match && match_max_lines > 0) scale = std::min(scale, rounded_up(match_max_lines, ref));
    return int(std::clamp<i64>(scale, 1, std::max(max_scale, 1)));
}
