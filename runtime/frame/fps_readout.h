// The frames-per-second readout: window title, screen and console, once a second.
#pragma once

void fps_telemetry_tick();  // once per frame
void fps_telemetry_reset(); // begins to count anew
