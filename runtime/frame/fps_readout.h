// The frames-per-second readout. Once a second it updates the window title, the screen and the console.
#pragma once

// Call once per frame.
void fps_telemetry_tick();
// Starts counting from zero again.
void fps_telemetry_reset();
