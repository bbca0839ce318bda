// A protocol of the first 300 frames after a savestate was loaded, for games that don't wake up again. It is written only
// while PSX_POST_LOAD_PROBE is 1, to standard error.
#pragma once

void post_load_probe_arm(); // a state was loaded
// The last step of every frame. `reached`: its picture was shown.
void post_load_probe_on_vblank(bool hurried, bool reached);
