// With PSX_POST_LOAD_PROBE=1, the first 300 frames after loading a savestate are logged on standard error, to examine games
// that hang then.
#pragma once

void post_load_probe_arm(); // after a state was loaded
// Call at the end of every frame. `reached`: its picture was shown.
void post_load_probe_on_vblank(bool hurried, bool reached);
