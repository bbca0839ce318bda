// Chooses the renderer's scale. Players and titles request lines of output, but renderers only support whole multiples of the
// console's resolution.
#pragma once

// `target`: lines, IR_DISPLAY or IR_AUTO (config/runtime_config.h); anything else is 1. `ref_lines`: of the title's own
// picture. `display_lines`: 0 if unknown. `ss_milli`: supersampling, in thousandths of the lines; 1000 is off.
// `match_max_lines`: limit for the display's lines; 0: none. Returns 1 to max_scale.
int psx_resolve_internal_scale_ss_cap(int target, int ref_lines, int display_lines, int max_scale, int ss_milli,
                                      int match_max_lines);
