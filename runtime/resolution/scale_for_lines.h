// Chooses the renderer's scale. Players and titles request lines of output, but renderers only support whole multiples of the
// console's resolution.
#pragma once

// Returns the scale to use, from 1 to max_scale.
//
// `target` is a number of lines, IR_DISPLAY or IR_AUTO (config/runtime_config.h). Anything else results in a scale of 1.
// `ref_lines` is the height of the title's own picture. `display_lines` is the height of the display, or 0 if it is unknown.
// `ss_milli` is the supersampling factor in thousandths, so 1000 means none. `match_max_lines` limits the display's lines,
// unless it is 0.
int psx_resolve_internal_scale_ss_cap(int target, int ref_lines, int display_lines, int max_scale, int ss_milli,
                                      int match_max_lines);
