// What the desktop and the devices report between two frames.
#pragma once

// Takes everything that waits. False: the player wants the run to end.
bool drain_host_events();
