// How finely the renderer draws. Players and titles ask for lines of output; a renderer takes whole multiples of the
// console's picture.
#pragma once

// `target`: lines, IR_DISPLAY or IR_AUTO (config/runtime_config.h); anything else is 1. `ref_lines`: of the title's own
// picture. `display_lines`: 0 when unknown. `ss_milli`: so many thousandths of the lines, for a smoother picture; 1000 is
// off. `match_max_lines`: the most for a display's lines; 0: any. Returns 1 to max_scale.
int psx_resolve_internal_scale_ss_cap(int target, int ref_lines, int display_lines, int max_scale, int ss_milli,
                                      int match_max_lines);
