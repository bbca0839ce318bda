// Logs the first 300 frames after a savestate was loaded to standard error, to examine games that hang at that point. Set
// PSX_POST_LOAD_PROBE=1 to turn this on.
#pragma once

// Call after a savestate was loaded.
void post_load_probe_arm();
// Call at the end of every frame. `reached` says whether the frame's picture was shown.
void post_load_probe_on_vblank(bool hurried, bool reached);
