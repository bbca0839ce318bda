// Watches the first 300 frames after a savestate was loaded, to examine games that hang at that point. Logs some of them to
// standard error, including all in which nothing is drawn. Set PSX_POST_LOAD_PROBE=1 to turn this on.
#pragma once

// Call after a savestate was loaded.
void post_load_probe_arm();
// Call at the end of every frame. `reached` says whether the frame's picture was shown.
void post_load_probe_on_vblank(bool hurried, bool reached);
